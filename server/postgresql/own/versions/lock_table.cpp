#include "own/versions/lock_table.h"

#include <utility>

#include "base/system/text.h"
#include "kob/status.h"
#include "own/database/table_path.h"
#include "own/session/server_tables.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/session.h"

namespace kob::store {

std::string LockTable::word(std::string_view word) {
  if (word == "locks") return "kob_locks";
  if (word == "row") return "number";
  if (word == "place") return "session";
  if (word == "is_there") return Presence::is_there_sql("session::oid");
  if (word == "detail") return "table_id";
  if (word == "its_detail") return "to_regclass(?12)";
  if (word == "is_given") return "= ANY (?3::bigint[])";
  return "pg_catalog.unnest(?3::bigint[]) WITH ORDINALITY given (id, nth)";  // rows
}

std::string LockTable::as_rows(const std::vector<int64_t>& ids) {
  return as_array(ids);
}

Statement& LockTable::bind_table(Statement& entry, const Lock& lock) {
  return is_on_table(lock) ? entry.bind(12, lock.object) : entry.bind_null(12);
}

// --- The second connection ----------------------------------------------------------------------

int32_t LockTable::failure(Failure failure) {
  has_waited_ |= failure.is(kWaitedTooLong);
  if (failure.is(kWaitedTooLong) || failure.is("40P01")) return GXE_LOCK_CONFLICT;
  if (failure.is("25006")) return GXE_READ_ONLY;
  const int32_t status = status_of(failure);
  failure_ = std::move(failure);
  return status;
}

bool LockTable::is_held_up() {
  if (!has_waited_) return false;
  Statement holder = prepare(
      "SELECT 1 FROM pg_catalog.pg_locks WHERE granted AND relation = "
      "'kob_store.kob_locks'::regclass AND mode <> 'AccessShareLock' AND pid <> "
      "pg_catalog.pg_backend_pid() AND database = (SELECT oid FROM pg_catalog.pg_database WHERE "
      "datname = current_database()) LIMIT 1");
  return has_waited_ = holder.step();
}

// Over this connection, so that others see it, whatever becomes of the client's transaction.
bool LockTable::make_table(Database& locks) {
  const auto is_there = [&] { return locks.prepare("SELECT 1 FROM kob_locks").ok(); };
  if (is_there()) return true;
  const bool is_made = locks.run("BEGIN") && locks.keep_others_off() &&
                       (is_there() || make_server_tables(locks)) && locks.run("COMMIT");
  if (!is_made) locks.roll_back();
  return is_made;
}

// A lock counts while others see its session. They never do when that has lost its own connection,
// or when this one leads to another server.
int32_t LockTable::check_presence(Database& locks) {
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

int32_t LockTable::open() {
  // Made for a session that only reads it can't take locks when that writes after all.
  const bool is_enough = may_have_locks_ || session_->is_read_only();
  if (locks_ && is_enough && !locks_->backend().is_lost()) return GXE_SUCCESS;
  auto made = std::make_unique<Database>();
  if (Failure refused = made->open_like(*session_)) return failure(std::move(refused));
  if (!has_store(*made)) return failure(made->take_failure());
  // The table is empty most of the time. Plans that were made for that would read all of it for
  // each lock when there are many. They look costly without it, and to compile them takes longer
  // than all the rest.
  bool is_open = made->run(
      "SET lock_timeout = '2s'; SET enable_seqscan = off; SET jit = off; SET "
      "default_transaction_isolation = 'read committed'");
  // A user whose sessions only read may have told this one to write.
  if (is_open && !session_->is_read_only())
    is_open = made->run("SET default_transaction_read_only = off");
  if (!is_open || !make_table(*made)) return failure(made->take_failure());
  if (int32_t status = check_presence(*made)) return status;
  // What a session has left that had the same number, and was killed, is none of this one's. Who
  // only reads has no locks, but wants to see those of others.
  if (!may_have_locks_ && !session_->is_read_only()) {
    Statement left = made->prepare("DELETE FROM kob_locks WHERE session = ?");
    if (!left.bind(1, int64_t{presence_->place()}).run()) return failure(left.take_failure());
    may_have_locks_ = true;
  }
  locks_ = std::move(made);
  return GXE_SUCCESS;
}

// That a connection was cut while it rested is found out when it is used. Then nothing has been
// done yet, and a new one serves as well: the locks are those of the session.
int32_t LockTable::on_connection(const std::function<int32_t()>& work) {
  const bool has_rested = locks_ != nullptr;
  if (int32_t status = open()) return status;
  const int32_t status = work();
  if (!status || !has_rested || !locks_->backend().is_lost()) return status;
  failure_ = {};
  const int32_t opened = open();
  return opened ? opened : work();
}

// SET ROLE changes the user of the session alone.
std::u16string LockTable::tell_taker() {
  constexpr char kUser[] = "SELECT current_user";
  Statement worker = session_->prepare(kUser), taker = prepare(kUser);
  if (!worker.step() || !taker.step() || worker.text(0) == taker.text(0)) return u"";
  return u". " + taker.text(0) + u" takes the locks for " + worker.text(0) +
         u" here: GX_connection_switch_to_proxy_session changes that, and SET ROLE doesn't";
}

// A failure is the session's, too: nobody goes on as if there were no locks, and the client hears
// why.
int32_t LockTable::tell(int32_t status) {
  Failure failure = std::exchange(failure_, {});
  if (status && locks_ && failure.is("42501")) failure.message += tell_taker();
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
    const std::string patience = is_held_up() ? "SET LOCAL lock_timeout = 50;" : "";
    if (locks_->run(
            ("BEGIN;" + patience + "LOCK TABLE kob_locks IN SHARE ROW EXCLUSIVE MODE").c_str()))
      return GXE_SUCCESS;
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

bool LockStore::is_in_use() const {
  if (locks_) return true;
  if (!session_->store.is_there && !has_store(*session_).value_or(false)) return false;
  Statement any = session_->prepare("SELECT 1 FROM kob_locks LIMIT 1");
  if (!any.ok()) return false;
  if (any.step()) return true;
  any.reset();
  return !session_->sees_commits();  // the first lock may be newer than what this session sees
}

// Without the second connection the session has none, and without its own one none that counts.
// What one has left that had its number, and was killed, goes with the next lock that somebody
// frees so. Whoever has entered it may hold it by SELECT FOR UPDATE, and nobody waits for that.
int32_t LockStore::free_all() {
  if (!may_have_locks_ || session_->backend().is_lost()) return GXE_SUCCESS;
  return alone([&] {
    Statement entries = prepare(
        {"DELETE FROM @locks WHERE @place = ? OR ctid = ANY (ARRAY(SELECT ctid FROM @locks WHERE "
         "NOT @is_there FOR UPDATE SKIP LOCKED))"});
    return run(entries.bind(1, int64_t{presence_->place()}));
  });
}

// --- Tables with other names --------------------------------------------------------------------

int32_t LockStore::know_tables() {
  return together([&] {
    Statement entries = prepare(
        {"UPDATE kob_locks SET table_id = to_regclass(object) WHERE session = ? AND kind IN (1, 2) "
         "AND coalesce(table_id, 0) = 0"});
    return run(entries.bind(1, int64_t{presence_->place()}));
  });
}

std::vector<LockTable::Table> LockTable::find_tables() const {
  std::vector<Table> tables;
  Statement row = session_->prepare(
      std::string("SELECT DISTINCT object, name, session = ?1 FROM kob_locks held LEFT JOIN "
                  "(SELECT c.oid, ") +
      kTableNameSql +
      " AS name FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace) "
      "present ON present.oid = table_id WHERE kind IN (1, 2) AND table_id <> 0 AND NOT EXISTS "
      "(SELECT 1 FROM kob_locks claim WHERE claim.kind = 101 AND claim.object = held.object AND "
      "claim.session <> ?1)");
  row.bind(1, int64_t{presence_->place()});
  while (row.step())
    tables.push_back({row.text(0), row.is_null(1) ? u"" : row.text(1), row.number(2) != 0});
  return tables;
}

int32_t LockTable::follow_tables() {
  return prepare("SELECT kob_store.kob_follow_locks()").step() ? GXE_SUCCESS : failure();
}

// The store knows them by their numbers, and foreign_changes.cpp follows them.
void follow_locked_tables(Session&) {}
void remember_locked_tables(Session&) {}

}  // namespace kob::store
