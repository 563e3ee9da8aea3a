#include "own/lock_store.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "client/base/system/text.h"
#include "kob/status.h"
#include "own/server_tables.h"
#include "own/table_path.h"
#include "own/versioned_tables.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

constexpr char kTake[] =
    "INSERT INTO kob_locks VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, to_regclass(?)) ON CONFLICT "
    "(kind, object, number, session) DO UPDATE SET owner = excluded.owner, mode = excluded.mode, "
    "is_exclusive = excluded.is_exclusive, minx = excluded.minx, miny = excluded.miny, maxx = "
    "excluded.maxx, maxy = excluded.maxy, table_id = excluded.table_id";
// The mode of a claim is their number.
constexpr char kClaimOnce[] =
    "INSERT INTO kob_locks VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (kind, object, "
    "number, session) DO UPDATE SET mode = kob_locks.mode + 1, is_exclusive = "
    "kob_locks.is_exclusive OR excluded.is_exclusive";
constexpr char kIsThis[] = " WHERE kind = ? AND object = ? AND number = ? AND session = ?";
// Rows of a table are locked by the thousand: the others like the first.
constexpr char kTakeLikeFirst[] =
    "INSERT INTO kob_locks SELECT kind, object, id, session, owner, mode, is_exclusive, minx, "
    "miny, maxx, maxy, table_id FROM kob_locks, (SELECT DISTINCT unnest(?5::bigint[])) rows (id) "
    "WHERE kind = ?1 AND object = ?2 AND number = ?3 AND session = ?4 AND id <> number ON CONFLICT "
    "(kind, object, number, session) DO UPDATE SET owner = excluded.owner, mode = excluded.mode, "
    "is_exclusive = excluded.is_exclusive, table_id = excluded.table_id";
// The first that somebody else has, by its place in the list, and the first that nobody has here.
constexpr char kFirstOfOthers[] =
    "SELECT place FROM unnest(?4::bigint[]) WITH ORDINALITY wanted (id, place) JOIN kob_locks ON "
    "kind = ?1 AND object = ?2 AND number = id WHERE session <> ?3 AND ";
constexpr char kFirstMissing[] =
    "SELECT place FROM (SELECT id, place, row_number() OVER (PARTITION BY id ORDER BY place) AS "
    "time FROM unnest(?4::bigint[]) WITH ORDINALITY given (id, place)) given WHERE time > 1 OR NOT "
    "EXISTS (SELECT 1 FROM kob_locks WHERE kind = ?1 AND object = ?2 AND number = id AND session = "
    "?3) ORDER BY place LIMIT 1";
constexpr char kColumns[] =
    "SELECT kind, object, number, session, owner, mode, is_exclusive, minx, miny, maxx, maxy FROM "
    "kob_locks WHERE ";

Statement& bind_object(Statement& statement, const Lock& lock) {
  return statement.bind(1, number(lock.kind)).bind(2, lock.object).bind(3, lock.row);
}

// Rows of one table, all to be locked in the same way?
bool are_rows_of_one(const std::vector<Lock>& locks) {
  return locks.size() > 1 && std::ranges::all_of(locks, [&](const Lock& lock) {
           return lock.kind == LockKind::kRow && lock.object == locks[0].object &&
                  lock.mode == locks[0].mode && lock.is_exclusive && lock.is_whole();
         });
}
std::string ids_of(const std::vector<Lock>& rows) {
  Line ids;
  for (const Lock& row : rows) ids.push_back(row.row);
  return as_array(ids);
}

Statement& bind_lock(Statement& entry, const Lock& lock, const Presence& presence) {
  entry.reset();
  bind_object(entry, lock).bind(4, int64_t{presence.place()});
  entry.bind(5, view(presence.user().user_name)).bind(6, int64_t{lock.mode});
  entry.bind(7, int64_t{lock.is_exclusive}).bind(8, lock.area.minx).bind(9, lock.area.miny);
  return entry.bind(10, lock.area.maxx).bind(11, lock.area.maxy);
}

Lock read_lock(const Statement& row) {
  Lock lock;
  lock.kind = static_cast<LockKind>(row.number(0));
  lock.object = row.text(1);
  lock.row = row.number(2);
  lock.place = lock.session = static_cast<int32_t>(row.number(3));
  lock.owner = row.text(4);
  lock.mode = static_cast<int32_t>(row.number(5));
  lock.is_exclusive = row.number(6) != 0;
  lock.area = {row.real(7), row.real(8), row.real(9), row.real(10)};
  return lock;
}

}  // namespace

bool LockStore::is_in_use() const {
  if (locks_) return true;
  if (!session_->store.is_there && !has_store(*session_).value_or(false)) return false;
  Statement any = session_->prepare("SELECT 1 FROM kob_locks LIMIT 1");
  if (!any.ok()) return false;
  if (any.step()) return true;
  any.reset();
  return !session_->sees_commits();  // the first lock may be newer than what this session sees
}

// --- The second connection ----------------------------------------------------------------------

int32_t LockStore::failure(Failure failure) {
  if (failure.is("55P03") || failure.is("40P01")) return GXE_LOCK_CONFLICT;
  if (failure.is("25006")) return GXE_READ_ONLY;
  const int32_t status = status_of(failure);
  failure_ = std::move(failure);
  return status;
}

// Over this connection, so that others see it, whatever becomes of the client's transaction.
bool LockStore::make_table(Database& locks) {
  const auto is_there = [&] { return locks.prepare("SELECT 1 FROM kob_locks").ok(); };
  if (is_there()) return true;
  const bool is_made = locks.run("BEGIN") && locks.keep_others_off() &&
                       (is_there() || make_server_tables(locks)) && locks.run("COMMIT");
  if (!is_made) locks.roll_back();
  return is_made;
}

// A lock counts while others see its session. They never do when that has lost its own connection,
// or when this one leads to another server.
int32_t LockStore::check_presence(Database& locks) {
  const std::string sql =
      "SELECT " + Presence::is_there_sql(std::to_string(presence_->place()) + "::oid");
  const auto is_seen = [&] {
    Statement row = locks.prepare(sql);
    return row.step() && row.number(0);
  };
  // The client may have freed all locks that PostgreSQL has of his, with that of his presence.
  if (is_seen() || (presence_->hold_place() && is_seen())) return GXE_SUCCESS;
  return failure(locks.has_failure()
                     ? locks.take_failure()
                     : Failure{kConnectionLost, u"the session has ended, and its locks with it"});
}

int32_t LockStore::open() {
  if (locks_ && !locks_->backend().is_lost()) return GXE_SUCCESS;
  auto made = std::make_unique<Database>();
  if (Failure refused = made->open_like(*session_)) return failure(std::move(refused));
  if (!has_store(*made)) return failure(made->take_failure());
  // The table is empty most of the time. Plans that were made for that would read all of it for
  // each lock when there are many. They look costly without it, and to compile them takes longer
  // than all the rest.
  bool is_open = made->run("SET lock_timeout = '2s'; SET enable_seqscan = off; SET jit = off");
  // A user whose sessions only read may have told this one to write.
  if (is_open && !session_->is_read_only())
    is_open = made->run("SET default_transaction_read_only = off");
  if (!is_open || !make_table(*made)) return failure(made->take_failure());
  if (int32_t status = check_presence(*made)) return status;
  // What a session has left that had the same number, and was killed, is none of this one's.
  if (!has_been_open_) {
    Statement left = made->prepare("DELETE FROM kob_locks WHERE session = ?");
    if (!left.bind(1, int64_t{presence_->place()}).run()) return failure(left.take_failure());
  }
  has_been_open_ = true;
  locks_ = std::move(made);
  return GXE_SUCCESS;
}

// That a connection was cut while it rested is found out when it is used. Then nothing has been
// done yet, and a new one serves as well: the locks are those of the session.
int32_t LockStore::on_connection(const std::function<int32_t()>& work) {
  const bool has_rested = locks_ != nullptr;
  if (int32_t status = open()) return status;
  const int32_t status = work();
  if (!status || !has_rested || !locks_->backend().is_lost()) return status;
  failure_ = {};
  const int32_t opened = open();
  return opened ? opened : work();
}

// A failure is the session's, too: nobody goes on as if there were no locks, and the client hears
// why.
int32_t LockStore::tell(int32_t status) {
  Failure failure = std::exchange(failure_, {});
  if (status && failure) session_->note(std::move(failure));
  return status;
}

int32_t LockStore::alone(const std::function<int32_t()>& work) {
  return is_together_ ? work() : tell(on_connection(work));
}

int32_t LockStore::together(const std::function<int32_t()>& work) {
  if (is_together_) return work();
  const int32_t begun = on_connection([this]() -> int32_t {
    locks_->forget_failure();
    if (locks_->run("BEGIN; LOCK TABLE kob_locks IN SHARE ROW EXCLUSIVE MODE")) return GXE_SUCCESS;
    const int32_t status = failure();
    locks_->roll_back();
    return status;
  });
  if (begun) return tell(begun);
  struct Open {
    ~Open() {
      store.is_together_ = false;
      store.locks_->roll_back();
    }
    LockStore& store;
  } const open{*this};
  is_together_ = true;
  int32_t status = work();
  if (!status && (locks_->has_failure() || !locks_->run("COMMIT"))) status = failure();
  return tell(status);
}

// --- Locks --------------------------------------------------------------------------------------

int32_t LockStore::find_conflict_with(const Lock& wanted) {
  Statement other =
      prepare(std::string(kColumns) +
              "kind = ?1 AND object IN (?2, ?6) AND number = ?3 AND session <> ?4 AND "
              "(is_exclusive OR ?5) AND " +
              Presence::is_there_sql("session::oid"));
  bind_object(other, wanted).bind(4, int64_t{presence_->place()});
  other.bind(5, int64_t{wanted.is_exclusive});
  // On a state, locks with and without an object are in each other's way.
  other.bind(6, wanted.kind == LockKind::kState && wanted.object.empty() ? kAutomatic : u"");
  while (other.step())
    if (touch(read_lock(other), wanted)) return GXE_LOCK_CONFLICT;
  return other.is_done() ? GXE_SUCCESS : failure();
}

int32_t LockStore::find_conflict(const Lock& lock) {
  const int32_t status = find_conflict_with(claimed(lock));
  return status ? status : find_conflict_with(lock);
}

int32_t LockStore::check(const Lock& lock) {
  return is_in_use() ? alone([&] { return find_conflict(lock); }) : GXE_SUCCESS;
}

int32_t LockStore::find_first(const std::string& sql, const std::vector<Lock>& rows, int32_t status,
                              size_t* failed) {
  Statement first = prepare(sql);
  first.bind(1, number(LockKind::kRow)).bind(2, rows[0].object);
  first.bind(3, int64_t{presence_->place()}).bind(4, std::string_view(ids_of(rows)));
  if (!first.step()) return first.is_done() ? GXE_SUCCESS : failure();
  if (failed) *failed = static_cast<size_t>(first.number(0)) - 1;
  return status;
}

int32_t LockStore::take_rows(const std::vector<Lock>& rows, size_t* failed) {
  if (failed) *failed = 0;
  if (int32_t status = find_conflict_with(claimed(rows[0]))) return status;
  const std::string others = kFirstOfOthers + Presence::is_there_sql("session::oid");
  if (int32_t status =
          find_first(others + " ORDER BY place LIMIT 1", rows, GXE_LOCK_CONFLICT, failed))
    return status;
  Statement first = prepare(kTake);
  if (!bind_lock(first, rows[0], *presence_).bind(12, rows[0].object).run()) return failure();
  Statement all = prepare(kTakeLikeFirst);
  bind_object(all, rows[0])
      .bind(4, int64_t{presence_->place()})
      .bind(5, std::string_view(ids_of(rows)));
  return all.run() ? GXE_SUCCESS : failure();
}

int32_t LockStore::free_rows(const std::vector<Lock>& rows, size_t* failed) {
  if (int32_t status = find_first(kFirstMissing, rows, GXE_NO_LOCKS, failed)) return status;
  Statement all = prepare(
      "DELETE FROM kob_locks WHERE kind = ? AND object = ? AND session = ? AND number = ANY "
      "(?::bigint[])");
  all.bind(1, number(LockKind::kRow)).bind(2, rows[0].object);
  all.bind(3, int64_t{presence_->place()}).bind(4, std::string_view(ids_of(rows)));
  return all.run() ? GXE_SUCCESS : failure();
}

int32_t LockStore::take(const std::vector<Lock>& locks, size_t* failed) {
  return together([&]() -> int32_t {
    if (are_rows_of_one(locks)) return take_rows(locks, failed);
    Statement entry = prepare(kTake);
    for (const Lock& lock : locks) {
      if (failed) *failed = &lock - locks.data();
      if (int32_t status = find_conflict(lock)) return status;
      bind_lock(entry, lock, *presence_);
      if (!(is_on_table(lock) ? entry.bind(12, lock.object) : entry.bind_null(12)).run())
        return failure();
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free(const std::vector<Lock>& locks, size_t* failed) {
  return together([&]() -> int32_t {
    if (are_rows_of_one(locks)) return free_rows(locks, failed);
    Statement entry = prepare(std::string("DELETE FROM kob_locks") + kIsThis);
    for (const Lock& lock : locks) {
      if (failed) *failed = &lock - locks.data();
      entry.reset();
      if (!bind_object(entry, lock).bind(4, int64_t{presence_->place()}).run()) return failure();
      if (locks_->num_changed() == 0) return GXE_NO_LOCKS;
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free_all(LockKind kind) {
  return together([&]() -> int32_t {
    Statement entry = prepare("DELETE FROM kob_locks WHERE kind = ? AND session = ?");
    entry.bind(1, number(kind)).bind(2, int64_t{presence_->place()});
    return entry.run() ? GXE_SUCCESS : failure();
  });
}

// Without the second connection the session has none, and without its own one none that counts.
// What one has left that had its number, and was killed, goes with the next lock that somebody
// frees so.
int32_t LockStore::free_all() {
  if (!locks_ || session_->backend().is_lost()) return GXE_SUCCESS;
  return alone([&] {
    Statement entry = prepare("DELETE FROM kob_locks WHERE session = ? OR NOT " +
                              Presence::is_there_sql("session::oid"));
    return entry.bind(1, int64_t{presence_->place()}).run() ? GXE_SUCCESS : failure();
  });
}

int32_t LockStore::list(LockKind kind, const Lock* on, std::vector<Lock>* locks) {
  if (!is_in_use()) return GXE_SUCCESS;
  std::string sql =
      std::string(kColumns) + "kind = ?1 AND " + Presence::is_there_sql("session::oid");
  if (on) sql += " AND object = ?2";
  if (on && on->row) sql += " AND number = ?3";
  return alone([&] {
    std::vector<Lock> found;
    Statement row = prepare(sql);
    row.bind(1, number(kind));
    if (on) row.bind(2, on->object);
    if (on && on->row) row.bind(3, on->row);
    while (row.step()) found.push_back(read_lock(row));
    if (!row.is_done()) return failure();
    std::ranges::move(found, std::back_inserter(*locks));
    return int32_t{GXE_SUCCESS};
  });
}

int32_t LockStore::enter(const Lock& lock) {
  return together([&]() -> int32_t {
    Statement entry = prepare(kTake);
    // The name may be that of another table for this connection, so the lock goes by it alone.
    return bind_lock(entry, lock, *presence_).bind_null(12).run() ? GXE_SUCCESS : failure();
  });
}

int32_t LockStore::know_tables() {
  return together([&]() -> int32_t {
    Statement entry = prepare(
        "UPDATE kob_locks SET table_id = to_regclass(object) WHERE session = ? AND kind IN (1, 2) "
        "AND coalesce(table_id, 0) = 0");
    return entry.bind(1, int64_t{presence_->place()}).run() ? GXE_SUCCESS : failure();
  });
}

int32_t LockStore::claim(const std::vector<Lock>& on) {
  return together([&]() -> int32_t {
    Statement entry = prepare(kClaimOnce);
    for (const Lock& lock : on)
      if (!bind_lock(entry, claimed(lock), *presence_).run()) return failure();
    return GXE_SUCCESS;
  });
}

int32_t LockStore::end_claims(const std::vector<Lock>& on) {
  return together([&]() -> int32_t {
    const std::string is_this = kIsThis;
    for (const std::string& sql : {"UPDATE kob_locks SET mode = mode - 1" + is_this,
                                   "DELETE FROM kob_locks" + is_this + " AND mode < 1"}) {
      Statement entry = prepare(sql);
      for (const Lock& lock : on) {
        entry.reset();
        if (!bind_object(entry, claimed(lock)).bind(4, int64_t{presence_->place()}).run())
          return failure();
      }
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::forget(const std::vector<Lock>& gone) {
  return together([&]() -> int32_t {
    Statement entry = prepare(
        "DELETE FROM kob_locks WHERE kind IN (?1, ?2) AND object IN ('', 'automatic') AND number = "
        "?3");
    for (const Lock& lock : gone) {
      entry.reset();
      entry.bind(1, number(lock.kind)).bind(2, kClaim + number(lock.kind)).bind(3, lock.row);
      if (!entry.run()) return failure();
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::forget_table(std::u16string_view table, Whose whose) {
  return together([&]() -> int32_t {
    Statement entry =
        prepare("DELETE FROM kob_locks WHERE kind IN (1, 2) AND object = ? AND (session = ?) = ?");
    entry.bind(1, table).bind(2, int64_t{presence_->place()}).bind(3, int64_t{whose == kOwn});
    return entry.run() ? GXE_SUCCESS : failure();
  });
}

// Who has claimed a name sees to the locks himself when his transaction ends. Those of tables that
// are gone come first: others may have their names now.
std::vector<std::pair<std::u16string, std::u16string>> LockStore::find_renamed_tables() const {
  std::vector<std::pair<std::u16string, std::u16string>> renamed;
  Statement row = session_->prepare(
      std::string("SELECT DISTINCT object, name FROM kob_locks held LEFT JOIN (SELECT c.oid, ") +
      kTableNameSql +
      " AS name FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace) "
      "present ON present.oid = table_id WHERE kind IN (1, 2) AND table_id <> 0 AND object COLLATE "
      "\"C\" IS DISTINCT FROM name AND NOT EXISTS (SELECT 1 FROM kob_locks claim WHERE claim.kind "
      "= "
      "101 AND claim.object = held.object) ORDER BY name NULLS FIRST");
  while (row.step()) renamed.emplace_back(row.text(0), row.is_null(1) ? u"" : row.text(1));
  return renamed;
}

// What a session had on the new name was on a table that is gone.
int32_t LockStore::rename_table(std::u16string_view from, std::u16string_view to, Whose whose) {
  return together([&]() -> int32_t {
    const std::string others = " kind IN (1, 2) AND object = ?2 AND (session = ?3) = ?4";
    Statement gone = prepare(
        "DELETE FROM kob_locks gone WHERE kind IN (1, 2) AND object = ?1 AND EXISTS (SELECT 1 FROM "
        "kob_locks l WHERE l.kind = gone.kind AND l.number = gone.number AND l.session = "
        "gone.session AND l.object = ?2 AND (l.session = ?3) = ?4)");
    Statement entry = prepare("UPDATE kob_locks SET object = ?1 WHERE" + others);
    for (Statement* statement : {&gone, &entry}) {
      statement->bind(1, to).bind(2, from).bind(3, int64_t{presence_->place()});
      if (!statement->bind(4, int64_t{whose == kOwn}).run()) return failure();
    }
    return GXE_SUCCESS;
  });
}

}  // namespace kob::store
