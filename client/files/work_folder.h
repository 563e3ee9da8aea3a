// A folder in which a file is made, until it is whole and gets its own place.
//
// A process that is killed leaves its folder behind, but not the lock on it. So the next one that
// wants the same folder knows that nobody is at work there, and begins anew.
#ifndef KOB_CLIENT_FILES_WORK_FOLDER_H_
#define KOB_CLIENT_FILES_WORK_FOLDER_H_

#include <string>

#include "kob/types.h"

namespace kob {

class GX_CLASS WorkFolder {
 public:
  WorkFolder() = default;
  ~WorkFolder();  // it goes with all that is in it
  WorkFolder(const WorkFolder&) = delete;

  // GXE_EXTERNAL_FILE_EXISTS when somebody is at work there, or has something else of that name: a
  // folder into which others may write could hold their links.
  int32_t make(const std::string& path);
  static bool is_in_use(const std::string& path);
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

// A file that gets its name when it is whole. Until then it lies in a folder NAME_work.
class GX_CLASS NewFile {
 public:
  // GXE_EXTERNAL_FILE_EXISTS also while somebody else writes one of this name.
  int32_t begin(const std::string& name);
  std::string path() const { return folder_.file("file"); }  // where it is to be written
  int32_t finish() { return folder_.publish("file", name_); }
  // One that is being written counts.
  static bool exists(const std::string& name);

 private:
  std::string name_;
  WorkFolder folder_;
};

}  // namespace kob

#endif  // KOB_CLIENT_FILES_WORK_FOLDER_H_
