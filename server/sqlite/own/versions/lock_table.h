// Where the locks of a SQLite store lie (lock_store.h).
//
// They can't lie in the store: within a transaction others would not see them, and a rollback would
// free them. So they are in a small SQLite file beside it, `<store>-locks`, where an entry counts
// only while its session lives (presence.h). A store in memory has them in memory.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_LOCK_TABLE_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_LOCK_TABLE_H_

#include <functional>
#include <string>
#include <vector>

#include "own/database/statement.h"
#include "own/session/presence.h"

namespace kob::store {

struct Lock;

class LockTable {
 public:
  LockTable() = default;
  ~LockTable();
  LockTable(const LockTable&) = delete;

  // After the session has entered its store. `explain` takes the reason of each failure, and gives
  // the status for it.
  void begin(Presence& presence, std::function<int32_t(Failure)> explain);
  int32_t failure();

 protected:
  int32_t open();
  Statement prepare(std::string_view sql) { return {database_, &cache_, sql}; }
  int64_t num_changed() const { return sqlite3_changes64(database_); }
  std::string path() const { return presence_->store() + "-locks"; }

  // What the SQL for locks says in place of "@" and a word.
  std::string word(std::string_view word) const;
  static std::string as_rows(const std::vector<int64_t>& ids);  // for "@rows"
  // Locks on tables go by names alone.
  static Statement& bind_table(Statement& entry, const Lock&) { return entry; }

  Presence* presence_ = nullptr;
  sqlite3* database_ = nullptr;
  StatementCache cache_;
  bool is_together_ = false;

 private:
  int32_t refuse(int reason) const;
  bool make_file();
  bool is_busy() const { return (sqlite3_errcode(database_) & 0xff) == SQLITE_BUSY; }

  std::function<int32_t(Failure)> explain_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_LOCK_TABLE_H_
