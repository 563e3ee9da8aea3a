// Whether the log in which a session works is still the one that others find.
//
// Somebody who tidies up may remove `STORE-wal` or `STORE-shm` while people work. SQLite goes on
// with what it has open: rows would be written where nobody ever finds them, while others begin a
// log of their own.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_USED_LOG_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_USED_LOG_H_

#include <sys/types.h>

#include <cstdint>
#include <string>

namespace kob::store {

class UsedLog {
 public:
  explicit UsedLog(const std::string& store)
      : store_(store), log_{store + "-wal"}, index_{store + "-shm"} {}

  // When SQLite has just opened the log, and then its index; and when it has closed them.
  void note_log() { log_.note(); }
  void note_index();
  void forget();
  bool is_used() const { return index_.used.inode != 0; }
  // Another one for each log, also for one that has another index.
  uint64_t number() const;

  // The path of the one that was removed or replaced. Null when both are there.
  const char* removed() const;
  // Have others changed the store since, by another log? What this one has would destroy that. Who
  // has only read leaves an empty one behind.
  bool is_outdated() const;
  bool has_files() const;

 private:
  struct File {
    struct Identity {
      dev_t device = 0;
      ino_t inode = 0;  // 0: there is none
      bool operator==(const Identity&) const = default;
    };
    enum State { kGone, kReplaced, kThere };

    std::string path;
    Identity used{};

    void note() { used = found(); }
    Identity found() const;
    State state() const;
  };
  const std::string store_;
  File log_, index_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_USED_LOG_H_
