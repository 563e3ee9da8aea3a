#include "own/versions/lock_table.h"

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <utility>

#include "base/system/system_reason.h"
#include "base/thread/at_fork.h"
#include "kob/status.h"
#include "own/database/beside_store.h"
#include "own/database/confined.h"
#include "own/database/kept_locks.h"
#include "own/database/sql_function.h"
#include "own/database/store_files.h"
#include "server/store/versions/lock_store.h"

namespace kob::store {
namespace {

// Earlier releases may have the same file open. `place` is that of the session (presence.h), and
// `session` its number for clients.
constexpr char kTable[] =
    "CREATE TABLE IF NOT EXISTS locks (kind INTEGER, object TEXT COLLATE NOCASE, row INTEGER, "
    "place INTEGER, session INTEGER, owner TEXT, mode INTEGER, is_exclusive INTEGER, minx REAL, "
    "miny REAL, maxx REAL, maxy REAL, PRIMARY KEY (kind, object, row, place)) WITHOUT ROWID";
// Who comes and who goes frees his own, however many others have.
constexpr char kPlaces[] = "CREATE INDEX IF NOT EXISTS places ON locks (place)";
constexpr char kStoredTables[] =  // see locked_tables.cpp
    "CREATE TABLE IF NOT EXISTS tables (name TEXT, place INTEGER, version INTEGER)";

constexpr std::chrono::milliseconds kBusy{10'000};

// A thousand locks may have one session, which is looked for once in each run of a statement: for
// so long SQLite keeps what belongs to a constant, the second argument.
void is_there(sqlite3_context* context, int, sqlite3_value** arguments) {
  using Known = std::unordered_map<int32_t, bool>;
  if (!sqlite3_get_auxdata(context, 1))
    sqlite3_set_auxdata(context, 1, new Known,
                        [](void* known) { delete static_cast<Known*>(known); });
  auto* const known = static_cast<Known*>(sqlite3_get_auxdata(context, 1));
  if (!known) return sqlite3_result_error_nomem(context);
  const auto [found, is_new] = known->try_emplace(sqlite3_value_int(arguments[0]));
  if (is_new)
    found->second =
        static_cast<const Presence*>(sqlite3_user_data(context))->is_there(found->first);
  sqlite3_result_int(context, found->second);
}

// Who opens a file of locks; see make_beside_for_sqlite().
struct OnlyOne : std::mutex {
  OnlyOne() { prepare_keeping_locks(); }  // which has an inner lock
};
OnlyOne& only_one() {
  return of_process<OnlyOne>();
}
// With the library, or a fork could come between.
[[maybe_unused]] const OnlyOne& locks_at_start = only_one();

}  // namespace

std::string LockTable::word(std::string_view word) const {
  if (word == "is_there") return "is_there(place, 0)";
  if (word == "detail") return "session";
  if (word == "its_detail") return std::to_string(presence_->user().server_id);
  if (word == "is_given") return "IN (SELECT value FROM json_each(?3))";
  if (word == "rows") return "(SELECT value AS id, key + 1 AS nth FROM json_each(?3))";
  return std::string(word);  // locks, row and place
}

std::string LockTable::as_rows(const std::vector<int64_t>& ids) {
  std::string list;
  for (const int64_t id : ids) list.append(list.empty() ? "[" : ",").append(std::to_string(id));
  return list + "]";
}

LockTable::~LockTable() {
  cache_.clear();
  sqlite3_close_v2(database_);
}

void LockTable::begin(Presence& presence, std::function<int32_t(Failure)> explain) {
  presence_ = &presence;
  explain_ = std::move(explain);
}

// Whoever makes the file has read it already, and two who do it at once would wait for each other:
// SQLite gives up at once, whatever its timeout is. In WAL mode nobody waits to read, and the file
// stays sound when a process is killed. After a crash of the machine its entries are worth nothing.
bool LockTable::make_file() {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + kBusy;
  while (!prepare("PRAGMA journal_mode = WAL").run()) {
    if (!is_busy() || steady_clock::now() > end) return false;
    cache_.results.take_failure();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return prepare("PRAGMA synchronous = OFF").run() && prepare(kTable).run() &&
         prepare(kPlaces).run() && prepare(kStoredTables).run();
}

// Elsewhere than on a medium that nobody can write, others who may do more can have locks there.
int32_t LockTable::refuse(int reason) const {
  const bool may_not = reason == EACCES || reason == EPERM;
  if (reason == EROFS || (may_not && access(path().c_str(), F_OK) != 0)) return GXE_READ_ONLY;
  return explain_({SQLITE_CANTOPEN, from_utf8("the locks in " + path() +
                                              " can't be looked at: " + system_reason(reason))});
}

int32_t LockTable::open() {
  if (database_) return GXE_SUCCESS;
  constexpr int kFlags =
      SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_NOFOLLOW | SQLITE_OPEN_PRIVATECACHE;
  const bool in_memory = presence_->store().empty();
  if (presence_->why_alone()) return refuse(presence_->why_alone());
  const std::lock_guard guard(only_one());
  if (!in_memory && !make_beside_for_sqlite(path(), presence_->store())) return refuse(errno);
  const std::string file = in_memory ? ":memory:" : path();
  const bool is_open =
      sqlite3_open_v2(file.c_str(), &database_, kFlags, store_files()) == SQLITE_OK;
  if (database_) {  // not without memory
    confine(database_);
    sqlite3_busy_timeout(database_, kBusy.count());
  }
  if (is_open && make_file()) {
    add_function<is_there>(database_, "is_there", 2, SQLITE_UTF8 | SQLITE_DIRECTONLY, presence_);
    return GXE_SUCCESS;
  }
  const int32_t status = failure();
  cache_.clear();
  sqlite3_close_v2(std::exchange(database_, nullptr));
  return status;
}

// What was noted first says why: behind it nothing is written, and SQLite has no error of its own.
int32_t LockTable::failure() {
  Failure why = cache_.results.take_failure();
  if (!why) why = failure_of(database_, path());
  if (why.kind() == SQLITE_BUSY) return GXE_LOCK_CONFLICT;
  // That there is such a file, though not for this user, is no sign that there are no locks.
  if (why.kind() == SQLITE_READONLY) why.number = SQLITE_PERM;
  return explain_(std::move(why));
}

bool LockStore::is_in_use() const {
  return database_ || (!presence_->store().empty() && presence_->why_alone() != EROFS &&
                       access(path().c_str(), F_OK) == 0);
}

int32_t LockStore::together(const std::function<int32_t()>& work) {
  if (is_together_) return work();
  if (int32_t status = open()) return status;
  cache_.results.take_failure();  // of what came before
  if (!LockTable::prepare("BEGIN IMMEDIATE").run()) return failure();
  struct Open {
    ~Open() {
      store.is_together_ = false;
      if (!sqlite3_get_autocommit(store.database_)) store.LockTable::prepare("ROLLBACK").run();
    }
    LockStore& store;
  } const open{*this};
  is_together_ = true;
  int32_t status = work();
  if (!status && (cache_.results.has_failure() || !LockTable::prepare("COMMIT").run()))
    status = failure();
  return status;
}

int32_t LockStore::alone(const std::function<int32_t()>& work) {
  if (is_together_) return work();
  if (int32_t status = open()) return status;
  cache_.results.take_failure();
  return work();
}

// Most have none, and then nobody has to be waited for.
int32_t LockStore::free_all() {
  if (!is_in_use() || presence_->why_alone()) return GXE_SUCCESS;  // who is alone has none
  return alone([&]() -> int32_t {
    const int64_t place = presence_->place();
    Statement any = prepare({"SELECT 1 FROM locks WHERE place = ? LIMIT 1"});
    if (!any.bind(1, place).step()) return any.is_done() ? GXE_SUCCESS : failure();
    any.reset();
    return run(prepare({"DELETE FROM locks WHERE place = ?"}).bind(1, place));
  });
}

int32_t LockStore::know_tables() {
  return GXE_SUCCESS;
}

}  // namespace kob::store
