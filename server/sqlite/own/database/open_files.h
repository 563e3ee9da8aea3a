// The store files that this process has open.
//
// SQLite keeps in memory which locks its process has on a file. A process that is forked inherits
// this memory, but not the locks: it would write as if it had them, and both would lose rows. Where
// locks can last it knows nothing of them (lasting_locks.h), but that depends on the drive.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_OPEN_FILES_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_OPEN_FILES_H_

#include <sys/types.h>

#include <atomic>
#include <thread>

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

  // --- Between two calls of a client ---
  // What he has open may still read in the file, and goes on with his next call.
  void leave_reading() {
    reader_ = client();
    is_left_reading_ = true;
  }
  void go_on() {
    if (is_left_reading_.load(std::memory_order_relaxed)) is_left_reading_ = false;
  }
  // May the client who has called wait for those who read? Not when another session of his was left
  // so: he would wait for himself.
  bool may_wait_for_readers() const;

 private:
  // His thread is known while he carries the server on (base/protocol/turn.h).
  std::thread::id client() const {
    const std::thread::id caller = std::this_thread::get_id();
    return caller == home_ ? std::thread::id() : caller;
  }

  const std::thread::id home_ = std::this_thread::get_id();  // the server's own thread
  std::atomic<bool> is_left_reading_{false};
  std::atomic<std::thread::id> reader_;
  bool is_on_list_ = false, is_first_ = false;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_OPEN_FILES_H_
