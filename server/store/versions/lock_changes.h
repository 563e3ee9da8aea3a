// What becomes of locks when the transaction at work has ended.
//
// Locks lie beside the store: neither its commits nor its rollbacks reach them. A table that gets
// another name keeps its locks, and what is gone has none any more; but only if the transaction is
// committed, and a part of it may be undone before, by a savepoint of whomever. So each change has
// a row in a temporary table, which is undone with it. Whatever still has its row at the end was
// committed.
#ifndef KOB_SERVER_STORE_VERSIONS_LOCK_CHANGES_H_
#define KOB_SERVER_STORE_VERSIONS_LOCK_CHANGES_H_

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "server/store/versions/lock_store.h"

namespace kob::store {

class Session;

class LockChanges {
 public:
  // Of the locks' file, in which all that is due is one transaction. Either may be null.
  using Work = std::function<int32_t(Session&)>;
  int32_t add(Session& s, Work when_committed, Work when_undone);
  // The same for a table that gets another name, or goes: then it has none.
  int32_t add(Session& s, std::u16string_view from, std::u16string_view to, Work when_committed,
              Work when_undone);
  // How all others call a table of this transaction. One that was made anew has no name for them,
  // and is the present one of its name only while the change `since` stands, by which that became
  // free.
  struct Known {
    std::u16string name;
    int64_t since = 0;
  };
  Known by_others(std::u16string name) const;
  bool has(int64_t number) const;
  // The other way round: empty for a table that this transaction has dropped.
  std::u16string present_name(std::u16string by_others) const;

  // To be called when a command has done its work, before the client hears of it. What fails, since
  // others hold the locks too long or the way to them is cut, is tried again with the next command:
  // else tables and versions would stay claimed until the session ends.
  void settle(Session& s);
  bool are_settled() const { return changes_.empty() && due_.empty(); }

 private:
  struct Change {
    int64_t number;
    std::u16string from, to;
    Work when_committed, when_undone;
  };
  bool sort_out(Session& s, bool is_over);

  std::vector<Change> changes_;
  std::vector<Work> due_;
  int64_t last_number_ = 0;
  int64_t seen_undone_ = 0;  // of Session::num_undone
};

// Each within the transaction that makes the change. Nobody else gets a lock there until its end.

// GXE_LOCK_CONFLICT when somebody else has a lock that `change` would be in the way of.
int32_t keep_others_off(Session& s, const Lock& change);
int32_t lose_table_locks(Session& s, std::u16string_view table);
int32_t rename_table_locks(Session& s, std::u16string_view from, std::u16string_view to);
// Versions, states or layers that are about to go, by their ids.
int32_t lose_locks(Session& s, LockKind kind, const std::vector<int64_t>& ids);
// What a client asks for outlives a rollback, but not on what was made in that transaction.
int32_t take_locks(Session& s, const std::vector<Lock>& locks, size_t* failed = nullptr);
// As LockStore::list(), by the names that tables have in this transaction.
int32_t list_locks(Session& s, LockKind kind, const Lock* on, std::vector<Lock>* locks);

// --- What each database does in its own way ---

// Locks on a table go by its name. They follow it when another program has given it another one.
void follow_locked_tables(Session& s);
// After a change of this session, which has moved the locks itself.
void remember_locked_tables(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_LOCK_CHANGES_H_
