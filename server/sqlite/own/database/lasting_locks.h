// The locks that SQLite has on a store, so that they last until it gives them back.
//
// To the system a lock belongs to the process, and goes as soon as that closes any descriptor of
// the file. So a program that copies the store which it has open, or only reads in it, would drop
// all that SQLite has there: the next one who leaves takes himself for the last, removes the log
// into which that program goes on writing, and rows are lost. A lock can also belong to the
// descriptor with which it was asked for. To others it is the same, and it ends with that
// descriptor alone. A child that is forked has none of these locks, and its SQLite knows nothing of
// them.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_LASTING_LOCKS_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_LASTING_LOCKS_H_

#include <sqlite3.h>

#include <cstdint>
#include <string>

namespace kob::store {

// Before any file is opened by these. Where SQLite can't be changed so, all stays as it is.
void prepare_lasting_locks(sqlite3_vfs* files);

// SQLite has a lock on the index of a log for as long as that is open, and all who open the store
// in a process share it. True when it only believes so, as in a child whose parent had the store
// open: others may have taken the log away, or be writing there. `file` has the index by these
// functions.
bool lacks_locks_on_log(sqlite3_file* file, const sqlite3_io_methods& usual);

// While it lives, the files that SQLite locks for the first time on this thread get lasting locks,
// if they `can_last`.
class GivesLastingLocks {
 public:
  explicit GivesLastingLocks(bool can_last);
  ~GivesLastingLocks();
  GivesLastingLocks(const GivesLastingLocks&) = delete;
  // The descriptor of the last one, or -1.
  int file() const;
};

// Those on the store's own file, by which sessions are told apart, also within one process. SQLite
// counts the ones that it takes there by itself, and has any of its descriptors ask for them.
class LocksOnStore {
 public:
  // SQLite has just opened it.
  explicit LocksOnStore(sqlite3_file* file);
  ~LocksOnStore();
  LocksOnStore(const LocksOnStore&) = delete;
  // Not every system has them. Then SQLite's own are to be used.
  bool can_last() const { return file_ >= 0; }

  // As sqlite3_io_methods have them (https://sqlite.org/lockingv3.html).
  int lock(int level);
  int unlock(int level);
  int is_reserved(int* is) const;

  // --- The log ---
  // Who works in a log says so by a lock that only this library knows, on a byte that stands for
  // this log. False when others are in another one.
  bool enter_log(uint64_t number);
  void leave_log();
  bool is_somebody_in_log() const;

 private:
  int set(short type, off_t first, off_t size) const;
  bool is_taken(off_t first, off_t size) const;

  int file_ = -1;
  int level_ = SQLITE_LOCK_NONE;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_LASTING_LOCKS_H_
