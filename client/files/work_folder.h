// A folder in which a file is made, until it is whole and gets its own place.
//
// A process that is killed leaves its folder behind, but not the lock on it. So the next one that
// wants the same folder knows that nobody is at work there, and begins anew.
#ifndef KOB_CLIENT_FILES_WORK_FOLDER_H_
#define KOB_CLIENT_FILES_WORK_FOLDER_H_

#include <string>

#include "kob/types.h"

namespace kob {

class WorkFolder {
 public:
  WorkFolder() = default;
  ~WorkFolder();  // it goes with all that is in it
  WorkFolder(const WorkFolder&) = delete;

  // GXE_EXTERNAL_FILE_EXISTS when somebody is at work there, or has something else of that name.
  int32_t make(const std::string& path);
  // A new file.
  bool add(const std::string& name, const std::string& contents);
  std::string file(const std::string& name) const;
  // When nobody has the file open any more. It is on the disk then, and in nobody's place.
  int32_t publish(const std::string& name, const std::string& destination);

 private:
  int32_t take(bool* is_gone);
  bool clear() const;

  std::string path_;
  int lock_ = -1;
};

}  // namespace kob

#endif  // KOB_CLIENT_FILES_WORK_FOLDER_H_
