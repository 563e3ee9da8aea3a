// A file that is made under another name, and gets its own when it is whole.
#ifndef KOB_CLIENT_FILES_WORK_FILE_H_
#define KOB_CLIENT_FILES_WORK_FILE_H_

#include <string>

#include "kob/types.h"

namespace kob {

class WorkFile {
 public:
  WorkFile() = default;
  ~WorkFile();  // it goes, with what SQLite has left beside it
  WorkFile(const WorkFile&) = delete;

  // With the contents of another file, or empty when there is none. GXE_EXTERNAL_FILE_EXISTS for a
  // file that is there: somebody else is at work, or was interrupted.
  int32_t make(const std::string& path, const std::string& contents_of);
  const std::string& path() const { return path_; }

  // To be called when nobody has it open any more. It is on the disk then, and in nobody's place.
  int32_t publish(const std::string& name);

 private:
  std::string path_;  // empty: there is none
};

}  // namespace kob

#endif  // KOB_CLIENT_FILES_WORK_FILE_H_
