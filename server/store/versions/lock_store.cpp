/*
 * Reads and writes the table of locks, where claims are rows like the locks themselves, only with
 * kClaim added to their kind. prepare() puts the words of the database at hand into the shared
 * SQL, bind() and its relatives fill in the numbered values, and the methods run the result within
 * together() or alone(). Taking a lock looks for claims and locks of other places first and enters
 * it afterwards; long lists of similar rows go through single statements instead of a loop. The
 * later methods let LockChanges claim things, end claims, and forget or rename what locks are on.
 */
#include "server/store/versions/lock_store.h"

#include <algorithm>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "base/system/text.h"
#include "kob/status.h"

namespace kob::store {
namespace {

// "@row" and its like stand for what each database says there (LockTable::word). A lock is found by
// the first four values: kind, object, row and place.
constexpr char kSelectLocks[] =
    "SELECT kind, object, @row, @place, session, owner, mode, is_exclusive, minx, miny, maxx, maxy "
    "FROM @locks WHERE ";
constexpr char kInsertLock[] =
    "INSERT INTO @locks (kind, object, @row, @place, owner, mode, is_exclusive, minx, miny, maxx, "
    "maxy, @detail) ";
constexpr char kOfOne[] = "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, @its_detail)";
// An id given twice must come once, as PostgreSQL refuses to update a row twice in one ON
// CONFLICT. Without the WHERE, SQLite would take the ON that follows for a join condition.
constexpr char kOfEachRow[] =
    "SELECT ?1, ?2, id, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, @its_detail FROM (SELECT DISTINCT id "
    "FROM @rows) given WHERE true";
constexpr char kOrReplace[] =
    " ON CONFLICT (kind, object, @row, @place) DO UPDATE SET owner = excluded.owner, mode = "
    "excluded.mode, is_exclusive = excluded.is_exclusive, minx = excluded.minx, miny = "
    "excluded.miny, maxx = excluded.maxx, maxy = excluded.maxy, @detail = excluded.@detail";
// The mode of a claim is their number.
constexpr char kOrCount[] =
    " ON CONFLICT (kind, object, @row, @place) DO UPDATE SET mode = @locks.mode + 1, is_exclusive "
    "= @locks.is_exclusive OR excluded.is_exclusive";
constexpr char kIsThis[] = " WHERE kind = ?1 AND object = ?2 AND @row = ?3 AND @place = ?4";

// Goes by the order of the columns in kSelectLocks.
Lock read_lock(const Statement& row) {
  Lock lock;
  lock.kind = static_cast<LockKind>(row.number(0));
  lock.object = row.text(1);
  lock.row = row.number(2);
  lock.place = static_cast<int32_t>(row.number(3));
  lock.session = static_cast<int32_t>(row.number(4));
  lock.owner = row.text(5);
  lock.mode = static_cast<int32_t>(row.number(6));
  lock.is_exclusive = row.number(7) != 0;
  lock.area = {row.real(8), row.real(9), row.real(10), row.real(11)};
  return lock;
}

}  // namespace

Statement LockStore::prepare(std::initializer_list<std::string_view> parts) {
  std::string sql;
  for (std::string_view part : parts) {
    // A word ends at a space, comma, dot or closing parenthesis, or with its part: of
    // "@locks.mode" only "locks" is replaced. Parts are read one by one, so a word can't run on
    // into the next.
    for (size_t at; (at = part.find('@')) != part.npos;) {
      const size_t end = std::min(part.find_first_of(" ,.)", at), part.size());
      sql.append(part.substr(0, at)).append(word(part.substr(at + 1, end - at - 1)));
      part.remove_prefix(end);
    }
    sql.append(part);
  }
  return LockTable::prepare(sql);
}

// The session's lock on the same.
Statement& LockStore::bind(Statement& statement, const Lock& lock) const {
  // Values 1 to 4 are those that kIsThis looks for. The place is the session's own, whatever
  // lock.place says.
  statement.reset();
  statement.bind(1, number(lock.kind)).bind(2, lock.object).bind(3, lock.row);
  return statement.bind(4, int64_t{presence_->place()});
}
Statement& LockStore::bind_all(Statement& entry, const Lock& lock) const {
  bind(entry, lock).bind(5, view(presence_->user().user_name)).bind(6, int64_t{lock.mode});
  entry.bind(7, int64_t{lock.is_exclusive}).bind(8, lock.area.minx).bind(9, lock.area.miny);
  return entry.bind(10, lock.area.maxx).bind(11, lock.area.maxy);
}
int32_t LockStore::run(Statement& statement) {
  return statement.run() ? GXE_SUCCESS : failure();
}

// --- Who is in the way --------------------------------------------------------------------------

int32_t LockStore::find_conflict_with(const Lock& wanted) {
  // Two shared locks get along. If either is exclusive the row comes back, and touch() then passes
  // over areas that lie apart.
  Statement other = prepare({kSelectLocks,
                             "kind = ?1 AND object IN (?2, ?6) AND @row = ?3 AND @place <> ?4 AND "
                             "(is_exclusive OR ?5) AND @is_there"});
  bind(other, wanted).bind(5, int64_t{wanted.is_exclusive});
  // On a state, locks with and without an object are in each other's way.
  other.bind(6, wanted.kind == LockKind::kState && wanted.object.empty() ? kAutomatic : u"");
  while (other.step())
    if (touch(read_lock(other), wanted)) return GXE_LOCK_CONFLICT;
  return other.is_done() ? GXE_SUCCESS : failure();
}

int32_t LockStore::find_conflict(const Lock& lock) {
  // A lock on a table and one on its row 7 differ in kind, so the second search doesn't bring them
  // together. Both turn into the same claim, though, and the first search finds it for either.
  const int32_t status = find_conflict_with(claimed(lock));
  return status ? status : find_conflict_with(lock);
}

int32_t LockStore::check(const Lock& lock) {
  return is_in_use() ? alone([&] { return find_conflict(lock); }) : GXE_SUCCESS;
}

// --- Rows of one table, which come by the thousand ----------------------------------------------

namespace {

// ... and are locked in the same way?
bool are_rows_of_one(const std::vector<Lock>& locks) {
  // The statements for many rows take all but the id from the first lock. They ask neither for
  // is_exclusive nor for areas, which suits only exclusive locks on the whole: any lock of another
  // place is in their way.
  return locks.size() > 1 && std::ranges::all_of(locks, [&](const Lock& lock) {
           return lock.kind == LockKind::kRow && lock.object == locks[0].object &&
                  lock.mode == locks[0].mode && lock.is_exclusive && lock.is_whole();
         });
}

// Each row is looked up by itself. Without the OFFSET PostgreSQL compares all of them with all
// locks on the table, since it takes for granted that there are hardly any.
constexpr char kIsLocked[] =
    " EXISTS (SELECT 1 FROM @locks WHERE kind = ?1 AND object = ?2 AND @row = id";
// Closes the parenthesis that kIsLocked opens; a condition on the place goes between them. The
// lowest nth wins, so the caller hears of the first row in its own order.
constexpr char kForEachRow[] = " LIMIT 1 OFFSET 0) ORDER BY nth LIMIT 1";

}  // namespace

// In place of a single row. @rows has the id of each, and which one of the list it is.
Statement& LockStore::bind_rows(Statement& statement, const std::vector<Lock>& rows) {
  std::vector<int64_t> ids;
  for (const Lock& row : rows) ids.push_back(row.row);
  return statement.bind(3, std::string_view(as_rows(ids)));
}

// The status if there is one, with its place in the list.
int32_t LockStore::find_first(Statement row, const std::vector<Lock>& rows, int32_t status,
                              size_t* failed) {
  // bind() sets value 3 to a single row, and bind_rows() must come after it to put the list there.
  // nth counts from 1: 3 means index 2.
  if (!bind_rows(bind(row, rows[0]), rows).step()) return row.is_done() ? GXE_SUCCESS : failure();
  if (failed) *failed = static_cast<size_t>(row.number(0)) - 1;
  return status;
}

int32_t LockStore::take_rows(const std::vector<Lock>& rows, size_t* failed) {
  if (failed) *failed = 0;
  // All rows of a table share one claim, so one look is enough.
  if (int32_t status = find_conflict_with(claimed(rows[0]))) return status;
  Statement of_others = prepare(
      {"SELECT nth FROM @rows WHERE", kIsLocked, " AND @place <> ?4 AND @is_there", kForEachRow});
  if (int32_t status = find_first(std::move(of_others), rows, GXE_LOCK_CONFLICT, failed))
    return status;
  Statement entries = prepare({kInsertLock, kOfEachRow, kOrReplace});
  return run(bind_rows(bind_table(bind_all(entries, rows[0]), rows[0]), rows));
}

int32_t LockStore::free_rows(const std::vector<Lock>& rows, size_t* failed) {
  Statement missing =
      prepare({"SELECT nth FROM @rows WHERE NOT", kIsLocked, " AND @place = ?4", kForEachRow});
  // A row that this session has no lock on is found before anything is deleted.
  if (int32_t status = find_first(std::move(missing), rows, GXE_NO_LOCKS, failed)) return status;
  Statement entries = prepare(
      {"DELETE FROM @locks WHERE kind = ?1 AND object = ?2 AND @place = ?4 AND @row @is_given"});
  if (int32_t status = run(bind_rows(bind(entries, rows[0]), rows))) return status;
  if (num_changed() == static_cast<int64_t>(rows.size())) return GXE_SUCCESS;
  // One that is given twice is free the second time.
  std::unordered_set<int64_t> freed;
  // With rows 4, 9 and 4 only two entries go for three given. The search stops at index 2, where
  // freeing them one by one would fail too.
  const auto again =
      std::ranges::find_if(rows, [&](const Lock& lock) { return !freed.insert(lock.row).second; });
  if (failed) *failed = static_cast<size_t>(again - rows.begin());
  return GXE_NO_LOCKS;
}

// --- Locks --------------------------------------------------------------------------------------

int32_t LockStore::take(const std::vector<Lock>& locks, size_t* failed) {
  return together([&]() -> int32_t {
    if (are_rows_of_one(locks)) return take_rows(locks, failed);
    Statement entry = prepare({kInsertLock, kOfOne, kOrReplace});
    for (const Lock& lock : locks) {
      // Set before each try, so it points to the lock at fault when a status comes back; after
      // success it means nothing.
      if (failed) *failed = &lock - locks.data();
      if (int32_t status = find_conflict(lock)) return status;
      if (int32_t status = run(bind_table(bind_all(entry, lock), lock))) return status;
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::enter(const Lock& lock) {
  return together([&] {
    // Looks for no conflicts: take_by_their_names() has done so before, and an undoing puts back
    // what the session had. An entry that is already there gets the new values.
    Statement entry = prepare({kInsertLock, kOfOne, kOrReplace});
    return run(bind_all(entry, lock));
  });
}

int32_t LockStore::free(const std::vector<Lock>& locks, size_t* failed) {
  return together([&]() -> int32_t {
    if (are_rows_of_one(locks)) return free_rows(locks, failed);
    Statement entry = prepare({"DELETE FROM @locks", kIsThis});
    for (const Lock& lock : locks) {
      if (failed) *failed = &lock - locks.data();
      if (int32_t status = run(bind(entry, lock))) return status;
      if (num_changed() == 0) return GXE_NO_LOCKS;
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free_all(LockKind kind) {
  return together([&] {
    // Claims of this kind have another number and stay.
    Statement entries = prepare({"DELETE FROM @locks WHERE kind = ? AND @place = ?"});
    return run(entries.bind(1, number(kind)).bind(2, int64_t{presence_->place()}));
  });
}

int32_t LockStore::list(LockKind kind, const Lock* on, std::vector<Lock>* locks) {
  if (!is_in_use()) return GXE_SUCCESS;
  const size_t before = locks->size();
  return alone([&]() -> int32_t {
    // What the caller had in the list stays, and the work starts from there even if it runs again.
    locks->resize(before);
    // Row 0 in `on` stands for all rows: with kRow and a table's name, the locks on each of its
    // rows are listed.
    Statement row = prepare({kSelectLocks, "kind = ?1", on ? " AND object = ?2" : "",
                             on && on->row ? " AND @row = ?3" : "", " AND @is_there"});
    row.bind(1, number(kind));
    if (on) row.bind(2, on->object);
    if (on && on->row) row.bind(3, on->row);
    while (row.step()) locks->push_back(read_lock(row));
    std::ranges::sort(locks->begin() + static_cast<ptrdiff_t>(before), locks->end(), {},
                      [](const Lock& lock) { return std::tie(lock.object, lock.row, lock.place); });
    return row.is_done() ? GXE_SUCCESS : failure();
  });
}

// --- Claims -------------------------------------------------------------------------------------

int32_t LockStore::claim(const std::vector<Lock>& on) {
  return together([&]() -> int32_t {
    // Claims are counted in `mode`, from the 1 that claimed() gives. Two on one table make 2, each
    // end takes one off, and at 0 the entry goes. So several changes to one table can each have
    // their claim, and others are kept off until the last has ended.
    Statement entry = prepare({kInsertLock, kOfOne, kOrCount});
    for (const Lock& lock : on)
      if (int32_t status = run(bind_all(entry, claimed(lock)))) return status;
    return GXE_SUCCESS;
  });
}

int32_t LockStore::end_claims(const std::vector<Lock>& on) {
  return together([&]() -> int32_t {
    Statement one = prepare({"UPDATE @locks SET mode = mode - 1", kIsThis}),
              last = prepare({"DELETE FROM @locks", kIsThis, " AND mode < 1"});
    for (Statement* entry : {&one, &last})
      for (const Lock& lock : on)
        if (int32_t status = run(bind(*entry, claimed(lock)))) return status;
    return GXE_SUCCESS;
  });
}

// --- What locks are on changes ------------------------------------------------------------------

int32_t LockStore::forget(const std::vector<Lock>& gone) {
  return together([&]() -> int32_t {
    // Whoever has them, locks go together with claims: version 8 loses kinds 4 and 104. The second
    // literal has to match kAutomatic; locks with other objects stay.
    Statement entries = prepare(
        {"DELETE FROM @locks WHERE kind IN (?1, ?2) AND object IN ('', 'automatic') AND @row = "
         "?3"});
    for (const Lock& lock : gone) {
      entries.reset();
      entries.bind(1, number(lock.kind)).bind(2, kClaim + number(lock.kind)).bind(3, lock.row);
      if (int32_t status = run(entries)) return status;
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::forget_table(std::u16string_view table, Whose whose) {
  return together([&] {
    // The last comparison picks the side: 1 for the session's own place, 0 for all others. Claims,
    // of kind 101, stay until end_claims().
    Statement entries =
        prepare({"DELETE FROM @locks WHERE kind IN (1, 2) AND object = ? AND (@place = ?) = ?"});
    entries.bind(1, table).bind(2, int64_t{presence_->place()});
    return run(entries.bind(3, int64_t{whose == kOwn}));
  });
}

// What a session had on the new name was on a table that is gone. But the new name may be the old
// one in capitals.
int32_t LockStore::rename_table(std::u16string_view from, std::u16string_view to, Whose whose) {
  return together([&]() -> int32_t {
    // Entries are unique by kind, object, row and place. If a session has row 7 under both names,
    // the one under the new name must go first, or the update would collide with it. When only
    // capitals differ, "object <> ?2" keeps an entry from being deleted as its own double.
    Statement gone = prepare(
                  {"DELETE FROM @locks AS gone WHERE kind IN (1, 2) AND object = ?1 AND object <> "
                   "?2 AND EXISTS (SELECT 1 FROM @locks l WHERE l.kind = gone.kind AND l.object = "
                   "?2 AND l.@row = gone.@row AND l.@place = gone.@place AND (l.@place = ?3) = "
                   "?4)"}),
              moved = prepare(
                  {"UPDATE @locks SET object = ?1 WHERE kind IN (1, 2) AND object = ?2 AND (@place "
                   "= ?3) = ?4"});
    for (Statement* entries : {&gone, &moved}) {
      entries->bind(1, to).bind(2, from).bind(3, int64_t{presence_->place()});
      if (int32_t status = run(entries->bind(4, int64_t{whose == kOwn}))) return status;
    }
    return GXE_SUCCESS;
  });
}

}  // namespace kob::store
