// The store files that this process has open.
//
// SQLite keeps in memory which locks its process has on a file. A process that is forked inherits
// this memory, but not the locks: it would write as if it had them, and both would lose rows.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_OPEN_FILES_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_OPEN_FILES_H_

#include <sys/types.h>

#include <string>

namespace kob::store {

// A file is on the list while this object holds it.
class OpenFile {
 public:
  OpenFile() = default;
  ~OpenFile();
  OpenFile(const OpenFile&) = delete;

  // False when the process that forked this one had the file open at that time. A path that leads
  // nowhere is that of a database without a file.
  bool enter(const char* path);
  // No other session of this process had it open then.
  bool is_first() const { return is_first_; }

 private:
  dev_t device_ = 0;
  ino_t inode_ = 0;
  pid_t process_ = 0;  // 0: not on the list
  bool is_first_ = false;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_OPEN_FILES_H_
