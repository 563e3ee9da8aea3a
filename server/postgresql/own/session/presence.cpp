#include "own/session/presence.h"

#include <cstdlib>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// The first half of the numbers of these locks.
constexpr char kSessions[] = "7040866";
// The same for the roles as which sessions act, by the numbers of these. Others see of a session
// only who has logged in.
constexpr char kRoles[] = "7040867";

GX_INSTANCE_USER describe(int64_t number, std::u16string_view name, int64_t start) {
  GX_INSTANCE_USER user{};
  user.server_id = user.server_process_id = static_cast<int32_t>(number);
  user.start_time = static_cast<int32_t>(start);
  user.direct_connect = 1;
  put(user.user_name, name);
  return user;
}

}  // namespace

// Only a session itself holds the lock with its number: others could keep up the locks of one that
// has gone. `number` stands within a question to pg_locks, whose columns come first.
std::string Presence::is_there_sql(const std::string& number) {
  return std::string(
             "EXISTS (SELECT 1 FROM pg_catalog.pg_locks WHERE locktype = 'advisory' AND classid "
             "= ") +
         kSessions + " AND objid = " + number +
         " AND pid::oid = objid AND database = (SELECT oid FROM pg_catalog.pg_database WHERE "
         "datname = current_database()))";
}

bool Presence::enter(Database& database, const std::string& store, std::u16string* user) {
  database_ = &database;
  store_ = store;
  std::vector<Answer> answers;
  if (!database.backend().run_together(
          std::string(database.is_standby() ? "" : "LISTEN kob_store;") +
              "SELECT pg_catalog.pg_backend_pid(), floor(date_part('epoch', now()))::bigint, "
              "current_user, pg_catalog.pg_advisory_lock(" +
              kSessions + ", pg_catalog.pg_backend_pid()), " + kSeenSql,
          &answers))
    return false;
  const auto number = [&](int column) {
    return std::atoll(PQgetvalue(answers.back().get(), 0, column));
  };
  *user = from_utf8(PQgetvalue(answers.back().get(), 0, 2));
  user_ = describe(number(0), *user, number(1));
  const PGconn* const server = database.backend().get();
  seen_ = {PQhost(server), PQhostaddr(server), PQport(server)};
  constexpr int kBefore = 4;
  for (int i = kBefore; i < PQnfields(answers.back().get()); ++i)
    seen_.push_back(value_in(answers.back().get(), i));
  return true;
}

bool Presence::go_on_as(const std::u16string& role, bool is_login) {
  std::string sql = "SELECT " + hold_again_sql();
  // Locks have numbers with a sign.
  if (!is_login)
    sql += std::string(", pg_advisory_lock_shared(") + kRoles +
           ", (oid::bigint - (oid::bigint >> 31 << 32))::integer) FROM pg_catalog.pg_roles WHERE "
           "rolname = current_user";
  if (!database_->ask_once(sql)) return false;
  put(user_.user_name, role);
  seen_.clear();
  return true;
}

bool Presence::hold_place() {
  Statement lock = database_->prepare(std::string("SELECT pg_advisory_lock(") + kSessions + ", ?)");
  return lock.bind(1, int64_t{place()}).run();
}

std::string Presence::hold_again_sql() const {
  return std::string("pg_catalog.pg_advisory_unlock_all(), pg_catalog.pg_advisory_lock(") +
         kSessions + ", " + std::to_string(place()) + ")";
}

// PostgreSQL tells when somebody has come, and from where, only to himself.
std::vector<GX_INSTANCE_USER> Presence::everybody() const {
  std::vector<GX_INSTANCE_USER> all;
  Statement row = database_->prepare(
      "SELECT pid, coalesce((SELECT rolname FROM pg_catalog.pg_locks l JOIN pg_catalog.pg_roles r "
      "ON "
      "r.oid = objid WHERE l.pid = pg_stat_activity.pid AND locktype = 'advisory' AND classid = " +
      std::string(kRoles) +
      " AND pg_has_role(usesysid, r.oid, 'MEMBER') LIMIT 1), usename), "
      "coalesce(floor(date_part('epoch', backend_start))::bigint, 0), CASE "
      "client_port WHEN -1 THEN 'localhost' ELSE coalesce(client_hostname, host(client_addr), '') "
      "END FROM pg_catalog.pg_stat_activity WHERE " +
      is_there_sql("pg_stat_activity.pid::oid") + " ORDER BY pid");
  while (row.step()) {
    all.push_back(describe(row.number(0), row.text(1), row.number(2)));
    put(all.back().node_name, row.text(3));
  }
  return all;
}

}  // namespace kob::store
