/*
 * Keeps locks and claims as rows of a small SQLite database, and decides whether a new lock is in
 * the way of another session's. begin() has to come first, since the other calls take the
 * session's place from its Presence; the connection is opened only when a call needs it. Changes
 * run through together(), so that looking for conflicts and writing are one transaction, and a
 * status other than 0 undoes it. An entry of another session counts only while Presence says that
 * this session is there. Claims share the table with locks, under kinds of their own, and are
 * counted.
 */
#include "own/lock_store.h"

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <mutex>
#include <system_error>
#include <thread>
#include <unordered_map>
#include <utility>

#include "client/base/system/text.h"
#include "kob/status.h"
#include "own/beside_store.h"

namespace kob::store {
namespace {

// The place is part of the key, so several sessions can each have an entry on the same object, but
// one session has only one per kind, object and row. NOCASE makes "Roads" and "roads" the same
// object in each comparison below.
constexpr char kTable[] =
    "CREATE TABLE IF NOT EXISTS locks (kind INTEGER, object TEXT COLLATE NOCASE, row INTEGER, "
    "place INTEGER, session INTEGER, owner TEXT, mode INTEGER, is_exclusive INTEGER, minx REAL, "
    "miny REAL, maxx REAL, maxy REAL, PRIMARY KEY (kind, object, row, place)) WITHOUT ROWID";
// Who comes and who goes frees his own, however many others have.
constexpr char kPlaces[] = "CREATE INDEX IF NOT EXISTS places ON locks (place)";
// The version is repeated in each row, so any row tells it.
constexpr char kStoredTables[] =
    "CREATE TABLE IF NOT EXISTS tables (name TEXT, place INTEGER, version INTEGER)";
// Replacing is what lets a session change the mode or area of a lock it already has: its old entry
// has the same key.
constexpr char kTake[] = "INSERT OR REPLACE INTO locks VALUES (?,?,?,?,?,?,?,?,?,?,?,?)";
// The mode of a claim is their number.
constexpr char kClaimOnce[] =
    "INSERT INTO locks VALUES (?,?,?,?,?,?,?,?,?,?,?,?) ON CONFLICT DO UPDATE SET mode = mode + 1, "
    "is_exclusive = max(is_exclusive, excluded.is_exclusive)";
// Only the count goes down. A claim that has become exclusive stays so until the last one has
// ended.
constexpr char kEndClaim[] =
    "UPDATE locks SET mode = mode - 1 WHERE kind = ? AND object = ? AND row = ? AND place = ?";
// Runs after kEndClaim. After two claims on the same thing, the first end leaves a count of 1 and
// the row stays; the second leaves 0 and it goes.
constexpr char kEndLastClaim[] =
    "DELETE FROM locks WHERE kind = ? AND object = ? AND row = ? AND place = ? AND mode < 1";

// How long SQLite waits for another connection, and how long make_file() tries again.
constexpr std::chrono::milliseconds kBusy{10'000};

// Fills the first three parameters, so a statement that uses it must have kind, object and row
// there, in this order.
Statement& bind_object(Statement& statement, const Lock& lock) {
  return statement.bind(1, number(lock.kind)).bind(2, lock.object).bind(3, lock.row);
}

// Binds in the column order of kTable. Place, session and owner come from the presence and not
// from the lock, so an entry is written in the name of this session whatever the lock says. The
// reset at the start lets callers run one statement in a loop.
bool run_for(Statement& entry, const Lock& lock, const Presence& presence) {
  entry.reset();
  bind_object(entry, lock).bind(4, int64_t{presence.place()});
  entry.bind(5, int64_t{presence.user().server_id}).bind(6, view(presence.user().user_name));
  entry.bind(7, int64_t{lock.mode}).bind(8, int64_t{lock.is_exclusive});
  entry.bind(9, lock.area.minx).bind(10, lock.area.miny);
  return entry.bind(11, lock.area.maxx).bind(12, lock.area.maxy).run();
}

// Expects the twelve columns in the order in which find_conflict() and list() select them.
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

// The kept statements go first: sqlite3_close_v2() leaves a connection open as long as it has
// statements that aren't finalized.
LockStore::~LockStore() {
  cache_.clear();
  sqlite3_close_v2(database_);
}

// Keeps only a pointer, so the presence has to outlive the calls made here.
int32_t LockStore::begin(const Presence& presence) {
  presence_ = &presence;
  return free_all();
}

// Whoever makes the file has read it already, and two who do it at once would wait for each other:
// SQLite gives up at once, whatever its timeout is. In WAL mode nobody waits to read, and the file
// stays sound when a process is killed. After a crash of the machine its entries are worth nothing.
bool LockStore::make_file() {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + kBusy;
  // Only a busy file is worth another try, after a millisecond each time; other errors end the
  // loop at once.
  while (!prepare("PRAGMA journal_mode = WAL").run()) {
    if (!is_busy() || steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return prepare("PRAGMA synchronous = OFF").run() && prepare(kTable).run() &&
         prepare(kPlaces).run() && prepare(kStoredTables).run();
}

// Elsewhere than on a medium that nobody can write, others who may do more can have locks there.
int32_t LockStore::refuse(int reason) const {
  // Missing rights mean "no locks" only if the file isn't there. If it is, others may have locks
  // in it, and the call has to fail with an explanation.
  const bool may_not = reason == EACCES || reason == EPERM;
  if (reason == EROFS || (may_not && access(path().c_str(), F_OK) != 0)) return GXE_READ_ONLY;
  return explain_({SQLITE_CANTOPEN, from_utf8("the locks in " + path() + " can't be looked at: " +
                                              std::generic_category().message(reason))});
}

int32_t LockStore::open() {
  if (database_) return GXE_SUCCESS;
  // Without SQLITE_OPEN_CREATE SQLite makes no file itself, so make_beside_for_sqlite() has to
  // come before. SQLITE_OPEN_NOMUTEX means that two threads must not use the connection at once.
  constexpr int kFlags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_NOFOLLOW;
  const bool in_memory = presence_->store().empty();
  if (presence_->why_alone()) return refuse(presence_->why_alone());
  static std::mutex only_one;  // see make_beside_for_sqlite()
  const std::lock_guard guard(only_one);
  if (!in_memory && !make_beside_for_sqlite(path(), presence_->store())) return refuse(errno);
  const std::string file = in_memory ? ":memory:" : path();
  const bool is_open = sqlite3_open_v2(file.c_str(), &database_, kFlags, nullptr) == SQLITE_OK;
  if (database_) sqlite3_busy_timeout(database_, kBusy.count());  // not without memory
  if (is_open && make_file()) return GXE_SUCCESS;
  // Read before closing, since failure() gets the error from the connection.
  const int32_t status = failure();
  cache_.clear();
  sqlite3_close_v2(std::exchange(database_, nullptr));
  return status;
}

int32_t LockStore::failure() const {
  if (is_busy()) return GXE_LOCK_CONFLICT;
  Failure why = failure_of(database_, path());
  // That there is such a file, though not for this user, is no sign that there are no locks.
  if (why.kind() == SQLITE_READONLY) why.number = SQLITE_PERM;
  return explain_(std::move(why));
}

// Looks without opening or making anything. A store in memory has no file to look for, so there
// only an open connection counts.
bool LockStore::is_in_use() const {
  return database_ || (!presence_->store().empty() && presence_->why_alone() != EROFS &&
                       access(path().c_str(), F_OK) == 0);
}

// A call made within the work joins the transaction that is already open, and only the outermost
// one commits. So take() or remember() can be used inside a longer piece of work.
int32_t LockStore::together(const std::function<int32_t()>& work) {
  if (is_together_) return work();
  if (int32_t status = open()) return status;
  cache_.results.take_failure();  // of what came before
  // IMMEDIATE takes the right to write at the start. With a plain BEGIN two sessions could both
  // find no conflict before either had written its lock.
  if (!prepare("BEGIN IMMEDIATE").run()) return failure();
  // Cleans up however the work ends, by an exception too. After a COMMIT the connection is in
  // autocommit mode again and nothing is rolled back; after a failure, also one of COMMIT itself,
  // an open transaction is undone.
  struct Open {
    ~Open() {
      store.is_together_ = false;
      if (!sqlite3_get_autocommit(store.database_)) store.prepare("ROLLBACK").run();
    }
    LockStore& store;
  } const open{*this};
  is_together_ = true;
  int32_t status = work();
  // A failure noted in the cache prevents the COMMIT even if the work returned 0. The status is
  // fetched here, before the ROLLBACK can replace the error.
  if (!status && (cache_.results.has_failure() || !prepare("COMMIT").run())) status = failure();
  return status;
}

// Two locks collide if they are on the same thing, at least one is exclusive, their areas touch
// and the other session is still there. The claim over the lock is looked for first, then the lock
// itself. `last` is the lock checked just before in the same transaction, or null.
int32_t LockStore::find_conflict(const Lock& lock, const Lock* last) {
  // A shared lock (?5 is 0) meets only exclusive entries, an exclusive one meets both sorts. The
  // session's own place is left out, so it never hinders itself.
  Statement other = prepare(
      "SELECT kind, object, row, place, session, owner, mode, is_exclusive, minx, miny, maxx, maxy "
      "FROM locks WHERE kind = ?1 AND object IN (?2, ?6) AND row = ?3 AND place <> ?4 AND "
      "(is_exclusive OR ?5)");
  const auto find = [&](const Lock& wanted) -> int32_t {
    other.reset();
    bind_object(other, wanted).bind(4, int64_t{presence_->place()});
    other.bind(5, int64_t{wanted.is_exclusive});
    // On a state, locks with and without an object are in each other's way.
    other.bind(6, wanted.kind == LockKind::kState && wanted.object.empty() ? kAutomatic : u"");
    while (other.step()) {
      const Lock theirs = read_lock(other);
      if (touch(theirs, wanted) && presence_->is_there(theirs.place)) return GXE_LOCK_CONFLICT;
    }
    // step() is false at the end and on an error alike; only the code tells them apart, and an
    // error must not pass for "no conflict".
    return other.code() == SQLITE_DONE ? GXE_SUCCESS : failure();
  };
  // Rows of one table share the claim on it, so it is looked up once per run of them: 500 rows of
  // a table need 501 searches instead of 1000.
  const bool is_same_claim =
      last && lock.kind == LockKind::kRow && last->kind == lock.kind && last->object == lock.object;
  const int32_t status = is_same_claim ? GXE_SUCCESS : find(claimed(lock));
  return status ? status : find(lock);
}

// Takes no transaction, so the answer holds only for the moment; take() looks again.
int32_t LockStore::check(const Lock& lock) {
  if (!is_in_use()) return GXE_SUCCESS;
  const int32_t status = open();
  return status ? status : find_conflict(lock, nullptr);
}

int32_t LockStore::take(const std::vector<Lock>& locks, size_t* failed) {
  return together([&]() -> int32_t {
    // Only the first lock decides whether this is called. It runs inside the transaction and
    // before the first search, so changes it makes to the entries are seen by find_conflict().
    if (!locks.empty() && is_on_table(locks[0]) && table_calls_.before_lock)
      table_calls_.before_lock();
    Statement entry = prepare(kTake);
    const Lock* last = nullptr;
    for (const Lock& lock : locks) {
      // Set before each try, so on a refusal it is the number of the refused lock. After success
      // it is that of the last one.
      if (failed) *failed = &lock - locks.data();
      if (int32_t status = find_conflict(lock, std::exchange(last, &lock))) return status;
      if (!run_for(entry, lock, *presence_)) return failure();
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free(const std::vector<Lock>& locks, size_t* failed) {
  return together([&]() -> int32_t {
    Statement entry =
        prepare("DELETE FROM locks WHERE kind = ? AND object = ? AND row = ? AND place = ?");
    for (const Lock& lock : locks) {
      if (failed) *failed = &lock - locks.data();
      entry.reset();
      if (!bind_object(entry, lock).bind(4, int64_t{presence_->place()}).run()) return failure();
      // Nothing deleted means that the session has no such lock. This status also rolls back the
      // deletions before it, so either all are freed or none.
      if (sqlite3_changes(database_) == 0) return GXE_NO_LOCKS;
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free_all(LockKind kind) {
  return together([&]() -> int32_t {
    Statement entry = prepare("DELETE FROM locks WHERE kind = ? AND place = ?");
    entry.bind(1, number(kind)).bind(2, int64_t{presence_->place()});
    return entry.run() ? GXE_SUCCESS : failure();
  });
}

int32_t LockStore::free_all() {
  // Also keeps a session that never used locks from making the file.
  if (!is_in_use() || presence_->why_alone()) return GXE_SUCCESS;  // who is alone has none
  if (int32_t status = open()) return status;
  const int64_t place = presence_->place();
  // Most have none, and then nobody has to be waited for.
  Statement any = prepare("SELECT 1 FROM locks WHERE place = ? LIMIT 1");
  if (!any.bind(1, place).step()) return any.code() == SQLITE_DONE ? GXE_SUCCESS : failure();
  // Ends the reading before the DELETE. A statement still reading would hold its old snapshot, and
  // SQLite refuses at once to write from one if another connection has written since.
  any.reset();
  return prepare("DELETE FROM locks WHERE place = ?").bind(1, place).run() ? GXE_SUCCESS
                                                                           : failure();
}

// Appends to `locks` without clearing it, and may have added some before an error. Entries of
// sessions that are gone are skipped but not deleted.
int32_t LockStore::list(LockKind kind, const Lock* on, std::vector<Lock>* locks) {
  if (!is_in_use()) return GXE_SUCCESS;
  if (int32_t status = open()) return status;
  std::string sql =
      "SELECT kind, object, row, place, session, owner, mode, is_exclusive, minx, miny, maxx, maxy "
      "FROM locks WHERE kind = ?1";
  if (on) sql += " AND object = ?2";
  // A row of 0 stands for all rows of the object. The conditions here must match those of the
  // bindings below.
  if (on && on->row) sql += " AND row = ?3";
  Statement row = prepare(sql);
  row.bind(1, number(kind));
  if (on) row.bind(2, on->object);
  if (on && on->row) row.bind(3, on->row);
  // Each place is asked about once, however many locks it has.
  std::unordered_map<int32_t, bool> is_there;
  while (row.step()) {
    Lock lock = read_lock(row);
    const auto [known, is_new] = is_there.try_emplace(lock.place);
    if (is_new) known->second = presence_->is_there(lock.place);
    if (known->second) locks->push_back(std::move(lock));
  }
  return row.code() == SQLITE_DONE ? GXE_SUCCESS : failure();
}

int32_t LockStore::enter(const Lock& lock) {
  return together([&]() -> int32_t {
    Statement entry = prepare(kTake);
    return run_for(entry, lock, *presence_) ? GXE_SUCCESS : failure();
  });
}

// Looks for no conflicts: locks that others already have don't prevent a claim, which only hinders
// new ones.
int32_t LockStore::claim(const std::vector<Lock>& on) {
  return together([&]() -> int32_t {
    Statement entry = prepare(kClaimOnce);
    for (const Lock& lock : on)
      if (!run_for(entry, claimed(lock), *presence_)) return failure();
    return GXE_SUCCESS;
  });
}

int32_t LockStore::end_claims(const std::vector<Lock>& on) {
  return together([&]() -> int32_t {
    // One statement goes through the whole list before the next, so the counts are all lowered
    // before rows are deleted.
    for (const char* sql : {kEndClaim, kEndLastClaim}) {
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

// The place is not compared, so the entries of all sessions go. Each kind is deleted together with
// that of its claims, kClaim higher; the object of the given lock is ignored.
int32_t LockStore::forget(const std::vector<Lock>& gone) {
  return together([&]() -> int32_t {
    Statement entry = prepare(
        "DELETE FROM locks WHERE kind IN (?1, ?2) AND object IN ('', 'automatic') AND row = ?3");
    for (const Lock& lock : gone) {
      entry.reset();
      entry.bind(1, number(lock.kind)).bind(2, kClaim + number(lock.kind)).bind(3, lock.row);
      if (!entry.run()) return failure();
    }
    return GXE_SUCCESS;
  });
}

int64_t LockStore::version_of_tables() {
  // A file that can't be opened gives the same -1 as an empty list.
  if (open()) return -1;
  Statement row = prepare("SELECT version FROM tables LIMIT 1");
  return row.step() ? row.number(0) : -1;
}
// Doesn't open the file itself, so a call that does must come before, such as version_of_tables().
// With an empty list `known` stays as it was.
int32_t LockStore::recall(KnownTables* known) {
  Statement row = prepare("SELECT name, place, version FROM tables");
  while (row.step()) {
    known->names[row.number(1)] = row.text(0);
    known->version = row.number(2);
  }
  return row.is_done() ? GXE_SUCCESS : failure();
}
// Replaces the whole list in one transaction, so a reader sees the old or the new one. Without
// names no version is stored either.
int32_t LockStore::remember(const KnownTables& known) {
  return together([&]() -> int32_t {
    if (!prepare("DELETE FROM tables").run()) return failure();
    Statement entry = prepare("INSERT INTO tables VALUES (?, ?, ?)");
    for (const auto& [place, name] : known.names) {
      entry.reset();
      entry.bind(1, name).bind(2, place).bind(3, known.version);
      if (!entry.run()) return failure();
    }
    return GXE_SUCCESS;
  });
}

// Called within the transaction of the change, so what the callback does through this store is
// committed or undone with it.
int32_t LockStore::end_change(Whose whose) {
  if (whose == kOthers && table_calls_.after_change) table_calls_.after_change();
  return GXE_SUCCESS;
}

int32_t LockStore::forget_table(std::u16string_view table, Whose whose) {
  return together([&]() -> int32_t {
    // The comparison of the place gives 1 or 0: compared with 1 it picks this session's entries,
    // with 0 those of all others.
    Statement entry =
        prepare("DELETE FROM locks WHERE kind IN (1, 2) AND object = ? AND (place = ?) = ?");
    entry.bind(1, table).bind(2, int64_t{presence_->place()}).bind(3, int64_t{whose == kOwn});
    return entry.run() ? end_change(whose) : failure();
  });
}

int32_t LockStore::rename_table(std::u16string_view from, std::u16string_view to, Whose whose) {
  return together([&]() -> int32_t {
    // REPLACE matters when a session already has an entry under the new name: with row 7 locked in
    // both "a" and "b", renaming "a" would break the primary key, so the entry from "a" takes the
    // place of that in "b".
    Statement entry = prepare(
        "UPDATE OR REPLACE locks SET object = ?1 WHERE kind IN (1, 2) AND object = ?2 AND (place = "
        "?3) = ?4");
    entry.bind(1, to).bind(2, from).bind(3, int64_t{presence_->place()});
    return entry.bind(4, int64_t{whose == kOwn}).run() ? end_change(whose) : failure();
  });
}

}  // namespace kob::store
