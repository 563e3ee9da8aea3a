// A log that has grown long, since there was no moment at which nobody read in it.
//
// SQLite copies the log into the store behind commits, and begins it anew once nobody reads in it
// any more. While requests overlap that moment never comes. So whoever is about to read in a long
// log keeps all others out who want to, by a door that all processes see, until those who read
// there have ended, and then empties it. That takes some milliseconds, or as long as the longest
// request under way. A result that stays open for longer is not waited for a second time.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_LONG_LOG_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_LONG_LOG_H_

#include <sqlite3.h>

#include <cstdint>

#include "own/database/open_files.h"
#include "own/database/queue.h"

namespace kob::store {

// How far a log went when it could not be emptied, and how often it was tried.
struct FailedTries {
  uint32_t log = 0;  // another number whenever it has begun anew
  uint32_t pages = 0, count = 0;
};

// Where all processes that have the store open can see it.
class LogDoor : public Door {
 public:
  virtual FailedTries failed_tries() const = 0;
  virtual void note(const FailedTries& tries) = 0;

 protected:
  ~LogDoor() = default;
};

// Writes what a log has into its store, while others write on. False when somebody still reads as
// of a former moment: then some of it has to stay.
bool write_log(sqlite3* database, const char* name);
// Behind that, if all who read do so in the store by now.
bool begin_log_anew(sqlite3* database, const char* name);

class LongLog {
 public:
  // `index` is that of the log, which all processes share, or null while there is none.
  LongLog(const OpenFile& file, const volatile uint32_t* const& index)
      : file_(file), index_(index) {}
  void stand_at(LogDoor* door) { door_ = door; }

  // Would who reads now keep it from beginning anew? Who comes while all of it is copied reads in
  // the store. Where much is left to copy, whoever writes next does that.
  bool is_in_need() const {
    if (!index_ || !is_long() || !door_) return false;
    const uint32_t pages = num_pages(), copied = num_copied();
    return copied < pages && pages - copied < kMostToCopy;
  }
  // Before a session begins to read. SQLite must wait for nobody meanwhile.
  void let_begin_anew(sqlite3* database);

 private:
  static constexpr uint32_t kLong = 6000, kVeryLong = 12'000, kMostToCopy = 20'000;  // pages

  // By their places in the index (https://sqlite.org/walformat.html).
  uint32_t num_pages() const { return index_[4]; }
  uint32_t salt() const { return index_[8]; }
  uint32_t num_copied() const { return index_[24]; }
  bool is_long() const { return num_pages() > kLong; }
  bool is_hopeless(const FailedTries& before) const;

  const OpenFile& file_;
  const volatile uint32_t* const& index_;
  LogDoor* door_ = nullptr;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_LONG_LOG_H_
