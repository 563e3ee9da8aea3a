// Locks that programs ask for: on tables, rows, layers, versions, states and objects.
//
// They are rows of one table, which a transaction of the client neither hides nor undoes, and count
// only while their session lives. own/versions/lock_table.h tells where it lies.
//
// Locks hold among those who ask for them; edits don't ask. Only versions and states look at
// theirs.
//
// What a transaction is about to take away, to rename or to move, it claims. A claim is no lock and
// stands in no list, but nobody else gets a lock there until the transaction has ended: he would
// have one on what is gone a moment later.
#ifndef KOB_SERVER_STORE_VERSIONS_LOCK_STORE_H_
#define KOB_SERVER_STORE_VERSIONS_LOCK_STORE_H_

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "own/versions/lock_table.h"
#include "server/store/versions/lock.h"

namespace kob::store {

// Each call is one transaction. One that can't reach the locks fails, for whatever reason. But
// GXE_READ_ONLY means that there are none, since nobody can lock there.
class LockStore : public LockTable {
 public:
  // Takes all locks or none, or changes those that the session has. GXE_LOCK_CONFLICT with the
  // number of the first that somebody else is in the way of.
  int32_t take(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // Would take() be refused?
  int32_t check(const Lock& lock);
  // Takes a lock that nobody can be in the way of.
  int32_t enter(const Lock& lock);
  // GXE_NO_LOCKS with the number of the first that the session hasn't.
  int32_t free(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // All of a kind that the session has.
  int32_t free_all(LockKind kind);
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

  // --- What each database does in its own way ---

  // May anybody have a lock? If not, nothing is to be done for them.
  bool is_in_use() const;
  // Several calls as one transaction, which is undone when the work gives another status than 0.
  // Nobody else takes or frees a lock meanwhile, so it must be short.
  int32_t together(const std::function<int32_t()>& work);
  // A single statement, which is a transaction by itself unless it belongs to several calls. It may
  // be run again.
  int32_t alone(const std::function<int32_t()>& work);
  // When the connection rests for another user, and at its end. Nothing happens without a lock.
  int32_t free_all();
  // The session's locks on tables that were new when it took them are on these very tables from now
  // on: to be called when they are committed.
  int32_t know_tables();

  // SQL in which a word behind "@" stands for what the database says there (LockTable::word).
  Statement prepare(std::initializer_list<std::string_view> parts);

 private:
  int32_t find_conflict(const Lock& lock);
  int32_t find_conflict_with(const Lock& lock);
  int32_t take_rows(const std::vector<Lock>& rows, size_t* failed);
  int32_t free_rows(const std::vector<Lock>& rows, size_t* failed);
  int32_t find_first(Statement row, const std::vector<Lock>& rows, int32_t status, size_t* failed);
  Statement& bind(Statement& statement, const Lock& lock) const;
  static Statement& bind_rows(Statement& statement, const std::vector<Lock>& rows);
  Statement& bind_all(Statement& entry, const Lock& lock) const;
  int32_t run(Statement& statement);
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_LOCK_STORE_H_
