// Locks that programs ask for: on tables, rows, layers, versions, states and objects.
//
// They are rows of kob_locks, each with the session that has it, and count only while that lives
// (presence.h). A transaction of the client must neither hide nor undo them, so they are written
// over a second connection, which is opened with the first lock, and anew when it was cut: the
// locks stay, since they are those of the session. PostgreSQL can't see it when two sessions wait
// for each other across two connections: so whoever writes here waits for a short time only.
//
// Locks hold among those who ask for them; edits don't ask. Only versions and states look at
// theirs.
//
// What a transaction is about to take away, to rename or to move, it claims. A claim is no lock and
// stands in no list, but nobody else gets a lock there until the transaction has ended: he would
// have one on what is gone a moment later.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LOCK_STORE_H_
#define KOB_SERVER_POSTGRESQL_OWN_LOCK_STORE_H_

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "own/presence.h"
#include "server/store/versions/lock.h"

namespace kob::store {

// Each call is one transaction. One that can't reach the locks has failed, for whatever reason, and
// the session has its failure, as that of any question of its own. GXE_READ_ONLY is none: there
// nobody can lock.
class LockStore {
 public:
  void begin(Database& session, Presence& presence) {
    session_ = &session;
    presence_ = &presence;
  }

  // Has anybody a lock? If not, nothing is to be done for them.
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
  // The session's locks on tables that were new when it took them are on these very tables from now
  // on: to be called when they are committed.
  int32_t know_tables();
  // GXE_NO_LOCKS with the number of the first that the session hasn't.
  int32_t free(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // All of a kind that the session has.
  int32_t free_all(LockKind kind);
  // When the connection rests for another user, and at its end.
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
  // Tables with locks that SQL has renamed, as the session sees them: the name that the locks have,
  // and the present one, which is empty when the table is gone.
  std::vector<std::pair<std::u16string, std::u16string>> find_renamed_tables() const;

 private:
  int32_t open();
  int32_t on_connection(const std::function<int32_t()>& work);
  int32_t check_presence(Database& locks);
  static bool make_table(Database& locks);
  // One statement, which is a transaction by itself unless it belongs to several calls.
  int32_t alone(const std::function<int32_t()>& work);
  int32_t tell(int32_t status);
  Statement prepare(std::string_view sql) { return locks_->prepare(sql); }
  int32_t failure() { return failure(locks_->take_failure()); }
  int32_t failure(Failure failure);
  int32_t find_conflict(const Lock& lock);
  int32_t find_conflict_with(const Lock& lock);
  int32_t take_rows(const std::vector<Lock>& rows, size_t* failed);
  int32_t free_rows(const std::vector<Lock>& rows, size_t* failed);
  // The place of the first row that `sql` finds, and the status for that.
  int32_t find_first(const std::string& sql, const std::vector<Lock>& rows, int32_t status,
                     size_t* failed);

  Database* session_ = nullptr;
  Presence* presence_ = nullptr;
  std::unique_ptr<Database> locks_;  // also when it was cut, until the next one is open
  Failure failure_;                  // of the present call, unless its status says all
  bool is_together_ = false, has_been_open_ = false;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LOCK_STORE_H_
