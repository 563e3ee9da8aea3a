#include "server/sqlite/versions/lock_store.h"

#include <unistd.h>

#include <mutex>
#include <utility>

#include "client/base/system/text.h"
#include "kob/status.h"
#include "server/sqlite/session/beside_store.h"
#include "server/sqlite/versions/held_states.h"

namespace kob::sqlite {
namespace {

constexpr char kTable[] =
    "CREATE TABLE IF NOT EXISTS locks (kind INTEGER, object TEXT COLLATE NOCASE, row INTEGER, "
    "place INTEGER, session INTEGER, owner TEXT, mode INTEGER, is_exclusive INTEGER, minx REAL, "
    "miny REAL, maxx REAL, maxy REAL, PRIMARY KEY (kind, object, row, place)) WITHOUT ROWID";

Statement& bind_object(Statement& statement, const Lock& lock) {
  return statement.bind(1, static_cast<int64_t>(lock.kind)).bind(2, lock.object).bind(3, lock.row);
}

Lock read_row(const Statement& row) {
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

LockStore::~LockStore() {
  cache_.clear();
  sqlite3_close_v2(database_);
}

void LockStore::begin(const Presence& presence) {
  presence_ = &presence;
  free_all();
}

bool LockStore::open() {
  if (database_) return true;
  constexpr int kFlags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_NOFOLLOW;
  constexpr int kBusyMilliseconds = 10'000;
  const bool in_memory = presence_->store().empty();
  if (!in_memory && !presence_->place()) return false;
  const std::string path = in_memory ? ":memory:" : presence_->store() + "-locks";
  static std::mutex only_one;  // see make_beside_for_sqlite()
  const std::lock_guard guard(only_one);
  if (!in_memory && !make_beside_for_sqlite(path, presence_->store())) return false;
  const bool is_open = sqlite3_open_v2(path.c_str(), &database_, kFlags, nullptr) == SQLITE_OK;
  if (database_) sqlite3_busy_timeout(database_, kBusyMilliseconds);  // not without memory
  // The entries are worth nothing once the machine goes down.
  if (is_open && prepare("PRAGMA synchronous = OFF").run() &&
      prepare("PRAGMA journal_mode = MEMORY").run() && prepare(kTable).run())
    return true;
  cache_.clear();
  sqlite3_close_v2(std::exchange(database_, nullptr));
  return false;
}

int32_t LockStore::failure() const {
  return (sqlite3_errcode(database_) & 0xff) == SQLITE_BUSY ? GXE_LOCK_CONFLICT : GXE_DBMS_ERROR;
}

void LockStore::drop_dead() {
  std::vector<int64_t> dead;
  Statement place = prepare("SELECT DISTINCT place FROM locks");
  while (place.step())
    if (!presence_->is_there(static_cast<int32_t>(place.number(0))))
      dead.push_back(place.number(0));
  for (const int64_t gone : dead) prepare("DELETE FROM locks WHERE place = ?").bind(1, gone).run();
}

bool LockStore::may_have_locks() const {
  return database_ ||
         (presence_->place() && access((presence_->store() + "-locks").c_str(), F_OK) == 0);
}

LockStore::Hold::Hold(LockStore& store) : store_(store) {
  if (!store.may_have_locks() || !store.open()) return;
  store.cache_.results.take_failure();  // of what came before
  store.is_held_ = store.prepare("BEGIN IMMEDIATE").run();
  if (store.is_held_) store.drop_dead();
}
LockStore::Hold::~Hold() {
  if (std::exchange(store_.is_held_, false)) store_.prepare("COMMIT").run();
}

int32_t LockStore::transaction(const std::function<int32_t()>& work) {
  if (is_held_) return work();
  if (!open()) return GXE_READ_ONLY;
  cache_.results.take_failure();  // of what came before
  if (!prepare("BEGIN IMMEDIATE").run()) return failure();
  drop_dead();
  int32_t status = work();
  if (!status && cache_.results.has_failure()) status = failure();
  if (!status && prepare("COMMIT").run()) return GXE_SUCCESS;
  const int32_t failed = status ? status : failure();
  prepare("ROLLBACK").run();
  return failed;
}

bool LockStore::conflicts(const Lock& lock) {
  Statement other = prepare(
      "SELECT kind, object, row, place, session, owner, mode, is_exclusive, minx, miny, maxx, maxy "
      "FROM locks WHERE kind = ?1 AND object IN (?2, ?6) AND row = ?3 AND place <> ?4 AND "
      "(is_exclusive OR ?5)");
  bind_object(other, lock).bind(4, int64_t{presence_->place()}).bind(5, int64_t{lock.is_exclusive});
  // On a state, locks with and without an object are in each other's way.
  other.bind(6, lock.kind == LockKind::kState && lock.object.empty() ? kAutomatic : u"");
  while (other.step()) {
    const Lock theirs = read_row(other);
    const GX_ENVELOPE &a = theirs.area, &b = lock.area;
    if (theirs.is_whole() || lock.is_whole() ||
        (a.minx <= b.maxx && b.minx <= a.maxx && a.miny <= b.maxy && b.miny <= a.maxy))
      return true;
  }
  return false;
}

int32_t LockStore::take(const std::vector<Lock>& locks, size_t* failed) {
  return transaction([&]() -> int32_t {
    const GX_INSTANCE_USER& user = presence_->user();
    Statement entry = prepare("INSERT OR REPLACE INTO locks VALUES (?,?,?,?,?,?,?,?,?,?,?,?)");
    for (const Lock& lock : locks) {
      if (failed) *failed = &lock - locks.data();
      if (conflicts(lock)) return GXE_LOCK_CONFLICT;
      entry.reset();
      bind_object(entry, lock).bind(4, int64_t{presence_->place()});
      entry.bind(5, int64_t{user.server_id}).bind(6, view(user.user_name));
      entry.bind(7, int64_t{lock.mode}).bind(8, int64_t{lock.is_exclusive});
      entry.bind(9, lock.area.minx).bind(10, lock.area.miny);
      if (!entry.bind(11, lock.area.maxx).bind(12, lock.area.maxy).run()) return failure();
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free(const std::vector<Lock>& locks, size_t* failed) {
  return transaction([&]() -> int32_t {
    Statement entry =
        prepare("DELETE FROM locks WHERE kind = ? AND object = ? AND row = ? AND place = ?");
    for (const Lock& lock : locks) {
      if (failed) *failed = &lock - locks.data();
      entry.reset();
      if (!bind_object(entry, lock).bind(4, int64_t{presence_->place()}).run()) return failure();
      if (sqlite3_changes(database_) == 0) return GXE_NO_LOCKS;
    }
    return GXE_SUCCESS;
  });
}

int32_t LockStore::free_all(LockKind kind) {
  return transaction([&]() -> int32_t {
    Statement entry = prepare("DELETE FROM locks WHERE kind = ? AND place = ?");
    entry.bind(1, static_cast<int64_t>(kind)).bind(2, int64_t{presence_->place()});
    return entry.run() ? GXE_SUCCESS : failure();
  });
}

int32_t LockStore::list(LockKind kind, const Lock* on, std::vector<Lock>* locks) {
  if (!may_have_locks()) return GXE_SUCCESS;
  const int32_t status = transaction([&]() -> int32_t {
    Statement row = prepare(
        "SELECT kind, object, row, place, session, owner, mode, is_exclusive, minx, miny, maxx, "
        "maxy "
        "FROM locks WHERE kind = ?1 AND (?2 IS NULL OR object = ?2) AND (?3 IS NULL OR row = ?3)");
    row.bind(1, static_cast<int64_t>(kind));
    if (on) row.bind(2, on->object);
    if (on && on->row) row.bind(3, on->row);
    while (row.step()) locks->push_back(read_row(row));
    return row.code() == SQLITE_DONE ? GXE_SUCCESS : failure();
  });
  return status == GXE_READ_ONLY ? GXE_SUCCESS : status;
}

void LockStore::free_all() {
  if (may_have_locks())
    transaction([&]() -> int32_t {
      Statement entry = prepare("DELETE FROM locks WHERE place = ?");
      return entry.bind(1, int64_t{presence_->place()}).run() ? GXE_SUCCESS : failure();
    });
}

}  // namespace kob::sqlite
