// Locks that programs ask for: on tables, rows, layers, versions, states and objects.
//
// They can't lie in the store: within a transaction others would not see them, and a rollback would
// free them. So they are in a small SQLite file beside it, `<store>-locks`, where an entry counts
// only while its session lives (presence.h). A store in memory has them in memory.
//
// Locks hold among those who ask for them; edits don't ask. Only versions and states look at
// theirs.
//
// What a transaction is about to take away, to rename or to move, it claims. A claim is no lock and
// stands in no list, but nobody else gets a lock there until the transaction has ended: he would
// have one on what is gone a moment later.
#ifndef KOB_SERVER_SQLITE_OWN_LOCK_STORE_H_
#define KOB_SERVER_SQLITE_OWN_LOCK_STORE_H_

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "own/presence.h"
#include "own/statement.h"
#include "server/store/versions/lock.h"

namespace kob::store {

// The tables of a store, each with its place there (locked_tables.h).
struct KnownTables {
  int64_t version = -1;  // Database::version_of_tables()
  std::map<int64_t, std::u16string> names;
};

// Each call is one transaction. GXE_READ_ONLY where nobody can write beside the store, so that
// there are no locks. Where there may be some that can't be looked at now, each call fails.
class LockStore {
 public:
  LockStore() = default;
  ~LockStore();
  LockStore(const LockStore&) = delete;

  // After the session has entered its store. What is left of one that had its place must go, or
  // this session would have it.
  int32_t begin(const Presence& presence);
  // Takes the reason of each failure, and gives the status for it.
  void explain_by(std::function<int32_t(Failure)> explain) { explain_ = std::move(explain); }

  // Has anybody asked for a lock since the store was opened? If not, nothing is to be done for
  // them.
  bool is_in_use() const;

  // Several calls as one transaction, which is undone when the work gives another status than 0.
  // Nobody else takes or frees a lock meanwhile, so it must be short.
  int32_t together(const std::function<int32_t()>& work);

  // Takes all locks or none, or changes those that the session has. GXE_LOCK_CONFLICT with the
  // number of the first that somebody else is in the way of.
  int32_t take(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // Would take() be refused?
  int32_t check(const Lock& lock);
  // Takes a lock that nobody can be in the way of.
  int32_t enter(const Lock& lock);
  int32_t know_tables() { return 0; }  // they go by names alone
  // GXE_NO_LOCKS with the number of the first that the session hasn't.
  int32_t free(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // All of a kind that the session has.
  int32_t free_all(LockKind kind);
  // When the connection rests for another user. Nothing happens without a lock.
  int32_t free_all();
  // All locks of a kind, or only those on one object; on all of its rows when `on` has none. Nobody
  // has to be waited for.
  int32_t list(LockKind kind, const Lock* on, std::vector<Lock>* locks);

  // Others still get shared locks where the claim is not exclusive. A claim on a table holds for
  // its rows, too. As many claims as there were have to end.
  int32_t claim(const std::vector<Lock>& on);
  int32_t end_claims(const std::vector<Lock>& on);

  // Versions, states and layers that are gone have no locks any more, whoever had them, nor claims.
  int32_t forget(const std::vector<Lock>& gone);
  // A session sees what itself does to tables, and so its own locks follow at once; those of others
  // when it is committed.
  enum Whose { kOwn, kOthers };
  int32_t forget_table(std::u16string_view table, Whose whose);
  int32_t rename_table(std::u16string_view from, std::u16string_view to, Whose whose);

  // To be called before a lock is taken on a table or its rows, and when the server itself has
  // renamed or dropped a table, with the locks of others.
  struct TableCalls {
    std::function<void()> before_lock, after_change;
  };
  void tell_of_tables(TableCalls calls) { table_calls_ = std::move(calls); }
  int64_t version_of_tables();  // -1 when nobody has remembered them
  int32_t recall(KnownTables* known);
  int32_t remember(const KnownTables& known);

 private:
  int32_t open();
  int32_t refuse(int reason) const;
  bool make_file();
  Statement prepare(std::string_view sql) { return {database_, &cache_, sql}; }
  std::string path() const { return presence_->store() + "-locks"; }
  bool is_busy() const { return (sqlite3_errcode(database_) & 0xff) == SQLITE_BUSY; }
  int32_t failure() const;
  int32_t end_change(Whose whose);
  int32_t find_conflict(const Lock& lock, const Lock* last);

  const Presence* presence_ = nullptr;
  sqlite3* database_ = nullptr;
  StatementCache cache_;
  bool is_together_ = false;
  TableCalls table_calls_;
  std::function<int32_t(Failure)> explain_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LOCK_STORE_H_
