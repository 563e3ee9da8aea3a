/*
 * Keeps locks in step with a transaction that drops, renames or makes what they are on. Functions
 * that make such a change claim the thing where locks are in use, deal with the session's own
 * locks at once, and leave works for a commit and for an undoing with LockChanges::add(). settle()
 * learns from the rows of temp.kob_lock_changes which changes still stand, queues the works that
 * have become due and runs them. Since others know tables by their committed names, by_others()
 * and Taken translate a name before the locks of others are looked at.
 */
#include "server/store/versions/lock_changes.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "server/store/session/session.h"

namespace kob::store {
namespace {

Lock on_table(std::u16string_view table) {
  Lock lock;
  lock.object = table;
  lock.is_exclusive = true;
  return lock;
}
Lock on_id(LockKind kind, int64_t id) {
  Lock lock;
  lock.kind = kind;
  lock.row = id;
  lock.is_exclusive = true;
  return lock;
}

// Yes also when nobody can know.
bool is_there(Session& s, const Lock& lock) {
  const auto finds = [&](const char* sql, const auto& which) {
    Statement row = s.database.prepare(sql);
    // An error other than a missing table counts as found, and so does a step that fails:
    // free_lost() then leaves the lock alone.
    if (!row.ok()) return !row.lacks_table();
    return row.bind(1, which).step() || !row.is_done();
  };
  switch (lock.kind) {
    case LockKind::kLayer:
      return lock.row < 0 || finds("SELECT 1 FROM kob_layers WHERE layer_id = ?", lock.row);
    case LockKind::kVersion:  // DEFAULT needs no table
      return lock.row == 1 || finds("SELECT 1 FROM kob_versions WHERE version_id = ?", lock.row);
    case LockKind::kState:
      return lock.row == 0 || finds("SELECT 1 FROM kob_states WHERE state_id = ?", lock.row);
    case LockKind::kObject:
      return true;  // only applications know theirs
    default:
      return finds(
          (std::string("SELECT 1 FROM ") + kAllTables + " WHERE name = ? COLLATE NOCASE").c_str(),
          lock.object);
  }
}

// What a lock is on, as all others know it: their locks go by that.
struct Taken {
  // After A was renamed to B, a lock on B has A as theirs.object. A lock on a new A made after
  // that has an empty one, and `since` is the number of the renaming.
  Taken(const Session& s, const Lock& taken) : lock(taken), theirs(taken) {
    if (!is_table()) return;
    LockChanges::Known known = s.lock_changes.by_others(lock.object);
    theirs.object = std::move(known.name);
    since = known.since;
  }
  bool is_table() const { return lock.kind == LockKind::kTable || lock.kind == LockKind::kRow; }

  Lock lock, theirs;
  int64_t since = 0;  // see LockChanges::Known
};

}  // namespace

int32_t LockChanges::add(Session& s, Work when_committed, Work when_undone) {
  return add(s, u"", u"", std::move(when_committed), std::move(when_undone));
}

int32_t LockChanges::add(Session& s, std::u16string_view from, std::u16string_view to,
                         Work when_committed, Work when_undone) {
  constexpr const char* kAdd = "INSERT INTO temp.kob_lock_changes VALUES (?)";
  Statement row = s.database.prepare(kAdd);
  // The table is missing before the session's first change, and again after a rollback that undid
  // its making.
  if (!row.ok()) {
    if (int32_t status =
            s.run("CREATE TEMP TABLE IF NOT EXISTS kob_lock_changes (number INTEGER PRIMARY KEY)"))
      return status;
    row = s.database.prepare(kAdd);
  }
  changes_.push_back({++last_number_, std::u16string(from), std::u16string(to),
                      std::move(when_committed), std::move(when_undone)});
  if (row.ok() && row.bind(1, last_number_).run()) return GXE_SUCCESS;
  // Without its row the change would later pass for undone. Its number stays used up.
  changes_.pop_back();
  return s.dbms_error();
}

// Goes back from the newest change. With A to B as change 1 and B to C as change 2, C leads to B
// and then to A. A name met as a `from` was given up by that change, so the table that bears it
// now was made later: a new A gives an empty name and since = 1.
LockChanges::Known LockChanges::by_others(std::u16string name) const {
  for (const Change& change : std::views::reverse(changes_)) {
    if (is_same_name(change.to, name))
      name = change.from;
    else if (is_same_name(change.from, name))
      return {u"", change.number};
  }
  return {std::move(name)};
}

bool LockChanges::has(int64_t number) const {
  return std::ranges::find(changes_, number, &Change::number) != changes_.end();
}

std::u16string LockChanges::present_name(std::u16string by_others) const {
  // Oldest first, so that A to B and B to C end at C. A drop leaves the name empty, and no later
  // change matches that.
  for (const Change& change : changes_)
    if (!change.from.empty() && is_same_name(change.from, by_others)) by_others = change.to;
  return by_others;
}

// What was undone, and at the end of the transaction all the rest, becomes due. False when nobody
// can know what was undone.
bool LockChanges::sort_out(Session& s, bool is_over) {
  std::unordered_set<int64_t> kept;
  {
    Statement row = s.database.prepare("SELECT number FROM temp.kob_lock_changes");
    while (row.step()) kept.insert(row.number(0));
    // Without the table, which is undone with the first of them, there are none.
    if (!row.is_done() && !row.lacks_table()) return false;
  }
  const auto is_kept = [&](const Change& change) { return kept.contains(change.number); };
  // Newest first. If A was dropped, made again and locked, the locks on the new A must be
  // forgotten before those on the old A come back, or the old ones would go with them.
  for (Change& change : std::views::reverse(changes_))
    if (!is_kept(change) && change.when_undone) due_.push_back(std::move(change.when_undone));
  std::erase_if(changes_, std::not_fn(is_kept));
  if (!is_over) return true;
  // Here the oldest comes first: with A to B and B to C, the locks of others have to arrive at B
  // before they can go on to C.
  for (Change& change : changes_)
    if (change.when_committed) due_.push_back(std::move(change.when_committed));
  changes_.clear();
  if (!kept.empty()) s.database.run("DELETE FROM temp.kob_lock_changes");  // no number comes again
  return true;
}

void LockChanges::settle(Session& s) {
  if (changes_.empty() && due_.empty()) return;
  const bool is_over = !s.database.in_transaction();
  // Within a transaction the rows are read again only if num_undone has changed since the last
  // look that succeeded, so a failed look is repeated.
  if (!changes_.empty() && (is_over || seen_undone_ != s.num_undone)) {
    const bool is_known = sort_out(s, is_over);
    s.database.forget_failure();  // of the command it is none
    if (!is_known) return;
    seen_undone_ = s.num_undone;
  }
  if (!s.locks.is_in_use()) due_.clear();
  if (due_.empty()) return;
  // The first failure ends the loop, and due_ keeps the whole list for the next try, including
  // works that ran before it.
  const int32_t status = s.locks.together([&] {
    for (const Work& work : due_)
      if (int32_t failed = work(s)) return failed;
    return int32_t{GXE_SUCCESS};
  });
  s.database.forget_failure();  // the next command tries again, and this one has done its work
  if (!status || status == GXE_READ_ONLY) due_.clear();
}

int32_t keep_others_off(Session& s, const Lock& change) {
  const int32_t status = s.locks.together([&] {
    // The check has to come before the claim and in the same together(), or a lock taken in
    // between would be missed. The claim ends in the same way after a commit and an undoing.
    int32_t failed = s.locks.check(change);
    if (!failed) failed = s.locks.claim({change});
    const auto end = [change](Session& s) { return s.locks.end_claims({change}); };
    return failed ? failed : s.lock_changes.add(s, end, end);
  });
  return status == GXE_READ_ONLY ? GXE_SUCCESS : status;  // there can't be any locks
}

namespace {

// Nothing is to be claimed where nobody has asked for a lock yet.
template <class Work>
int32_t with_locks(Session& s, Work&& work) {
  return s.locks.is_in_use() ? s.locks.together([&] { return work(true); }) : work(false);
}

}  // namespace

int32_t lose_table_locks(Session& s, std::u16string_view table) {
  // Row 0 makes list() below give the locks on all rows. The session's own go at once and are kept
  // for an undoing; those of others stay until the commit, since for them the table is still
  // there.
  const Lock lost = on_table(table);
  return with_locks(s, [&](bool is_in_use) {
    std::vector<Lock> own;  // which come back when it is undone
    int32_t status = is_in_use ? s.locks.claim({lost}) : GXE_SUCCESS;
    for (const LockKind kind : {LockKind::kTable, LockKind::kRow})
      if (!status) status = s.locks.list(kind, &lost, &own);
    std::erase_if(own, [&](const Lock& lock) { return lock.place != s.presence.place(); });
    // There may be a new table of that name at once.
    if (!status && is_in_use) status = s.locks.forget_table(table, LockStore::kOwn);
    if (status) return status;
    return s.lock_changes.add(
        s, table, u"",
        [lost](Session& s) {
          const int32_t failed = s.locks.forget_table(lost.object, LockStore::kOthers);
          if (!failed) remember_locked_tables(s);
          return failed ? failed : s.locks.end_claims({lost});
        },
        [lost, own = std::move(own)](Session& s) {
          int32_t failed = s.locks.end_claims({lost});
          for (const Lock& lock : own)
            if (!failed) failed = s.locks.enter(lock);
          const bool is_over = !s.database.in_transaction();
          return failed || !is_over ? failed : s.locks.know_tables();
        });
  });
}

int32_t rename_table_locks(Session& s, std::u16string_view from, std::u16string_view to) {
  // Both names are claimed, as others still know the table by the old one and the locks are to
  // arrive under the new one. Own locks move now, those of others at the commit, so an undoing has
  // only own ones to move back.
  const std::vector<Lock> names = {on_table(from), on_table(to)};
  const auto move = [&](size_t here, size_t there, LockStore::Whose whose) {
    // Copies the names, since the work runs after this function has returned.
    return [=](Session& s) {
      const int32_t status = s.locks.rename_table(names[here].object, names[there].object, whose);
      if (!status && whose == LockStore::kOthers) remember_locked_tables(s);
      return status ? status : s.locks.end_claims(names);
    };
  };
  return with_locks(s, [&](bool is_in_use) {
    int32_t status = is_in_use ? s.locks.claim(names) : GXE_SUCCESS;
    if (!status && is_in_use) status = s.locks.rename_table(from, to, LockStore::kOwn);
    return status ? status
                  : s.lock_changes.add(s, from, to, move(0, 1, LockStore::kOthers),
                                       move(1, 0, LockStore::kOwn));
  });
}

int32_t lose_locks(Session& s, LockKind kind, const std::vector<int64_t>& ids) {
  if (ids.empty()) return GXE_SUCCESS;
  std::vector<Lock> lost;
  for (const int64_t id : ids) lost.push_back(on_id(kind, id));
  const auto add = [&](bool is_claimed) {
    // forget() removes the claims along with the locks, so only the work for an undoing has to end
    // them.
    const int32_t status = is_claimed ? s.locks.claim(lost) : GXE_SUCCESS;
    return status ? status
                  : s.lock_changes.add(
                        s, [lost](Session& s) { return s.locks.forget(lost); },
                        [lost](Session& s) { return s.locks.end_claims(lost); });
  };
  // Others ask for a state just because it is about to go, and may be the first who do.
  return kind == LockKind::kState ? s.locks.together([&] { return add(true); })
                                  : with_locks(s, add);
}

namespace {

// All rows are of one table.
std::vector<Taken> what_is_locked(const Session& s, const std::vector<Lock>& locks) {
  // A thousand rows share one entry, since their table has one name for others. Locks of other
  // kinds get one each, in the order of the list.
  std::vector<Taken> taken;
  for (const Lock& lock : locks)
    if (taken.empty() || lock.kind != LockKind::kRow) taken.emplace_back(s, lock);
  return taken;
}

// Where this transaction has made or renamed a table, which others know by another name, or not
// yet.
int32_t take_by_their_names(Session& s, const std::vector<Lock>& locks,
                            const std::vector<Taken>& taken, size_t* failed) {
  for (size_t i = 0; i < locks.size(); ++i) {
    if (failed) *failed = i;
    const Taken& on = taken[std::min(i, taken.size() - 1)];
    Lock theirs = locks[i];
    theirs.object = on.theirs.object;
    // Others can't have locks on a table that was made in this transaction. Any other is checked
    // by the name they know, but entered by the present one.
    int32_t status = on.since ? GXE_SUCCESS : s.locks.check(theirs);
    if (!status) status = s.locks.enter(locks[i]);
    if (status) return status;
  }
  return GXE_SUCCESS;
}

// After a rollback: what the locks are on may have gone with it.
int32_t free_lost(Session& s, const std::vector<Taken>& taken) {
  for (const Taken& on : taken) {
    // For a table made anew its name proves nothing, as the old table may bear it again after a
    // rollback. What counts is whether the change that freed the name still stands.
    if (on.since ? s.lock_changes.has(on.since) : is_there(s, on.theirs)) continue;
    if (int32_t status = on.is_table() ? s.locks.forget_table(on.lock.object, LockStore::kOwn)
                                       : s.locks.forget({on.lock}))
      return status;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t list_locks(Session& s, LockKind kind, const Lock* on, std::vector<Lock>* locks) {
  if (int32_t status = s.locks.list(kind, on, locks); status || !on) return status;
  const Lock theirs = Taken(s, *on).theirs;
  if (theirs.object == on->object) return GXE_SUCCESS;
  const auto is_own = [&s](const Lock& lock) { return lock.place == s.presence.place(); };
  // What others have under the present name is on another table. With A renamed to B, own locks
  // come from B and those of others from A. Filter and sort go over the whole list, so it has to
  // be empty at the call.
  std::erase_if(*locks, std::not_fn(is_own));
  std::vector<Lock> of_others;
  if (int32_t status = s.locks.list(kind, &theirs, &of_others)) return status;
  std::ranges::copy_if(of_others, std::back_inserter(*locks), std::not_fn(is_own));
  std::ranges::sort(*locks, {}, [](const Lock& lock) { return std::tie(lock.row, lock.place); });
  return GXE_SUCCESS;
}

int32_t take_locks(Session& s, const std::vector<Lock>& locks, size_t* failed) {
  const auto take_all = [&] {
    if (!locks.empty() && is_on_table(locks[0])) follow_locked_tables(s);
    return s.locks.take(locks, failed);
  };
  // Outside a transaction nothing can be undone, so no change is noted.
  if (locks.empty() || !s.database.in_transaction()) return s.locks.together(take_all);
  std::vector<Taken> taken = what_is_locked(s, locks);
  const bool have_their_names = std::ranges::all_of(
      taken, [](const Taken& on) { return on.theirs.object == on.lock.object; });
  return s.locks.together([&] {
    const int32_t status =
        have_their_names ? take_all() : take_by_their_names(s, locks, taken, failed);
    if (status) return status;
    const auto keep = [](Session& s) { return s.locks.know_tables(); };
    return s.lock_changes.add(
        s, keep, [taken = std::move(taken)](Session& s) { return free_lost(s, taken); });
  });
}

}  // namespace kob::store
