// What clients ask of the DBMS behind their connection.
#include <algorithm>
#include <array>
#include <chrono>

#include "own/session/catalogue.h"
#include "own/session/patience.h"
#include "own/session/release.h"
#include "own/tables/privileges.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/session/transactions.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

// Clouds have roles of their own in place of a superuser.
void get_dbms_info(Session& s) {
  constexpr int64_t kLowerCaseNames = int64_t{1} << 25, kHasPostgis = int64_t{1} << 26,
                    kHasRdsRole = int64_t{1} << 27, kHasCloudRole = int64_t{1} << 38,
                    kSearchesText = int64_t{1} << 45;
  int64_t properties = kLowerCaseNames | kSearchesText;
  if (s.database.has_shapes()) properties |= kHasPostgis;
  const Answer roles =
      s.database.ask_once("SELECT to_regrole('rds_superuser'), to_regrole('cloudsqlsuperuser')");
  if (roles && !PQgetisnull(roles.get(), 0, 0)) properties |= kHasRdsRole;
  if (roles && !PQgetisnull(roles.get(), 0, 1)) properties |= kHasCloudRole;
  s.answer(GXE_SUCCESS, kPostgresql, properties);
}

// Who may bring the store to a new format, or make one.
void is_administrator(Session& s) {
  Statement row = s.database.prepare(
      "SELECT coalesce((SELECT pg_has_role(nspowner, 'USAGE') FROM pg_catalog.pg_namespace WHERE "
      "nspname = 'kob_store'), has_database_privilege(current_database(), 'CREATE'))");
  s.write(int32_t{row.step() && row.number(0)});
}

void set_property(Session& s) {
  s.read_dynamic_text();
  s.read_dynamic_text();
}

void list_keywords(Session& s) {
  std::vector<std::u16string> words;
  Statement row = s.database.prepare(
      "SELECT upper(word COLLATE \"C\") FROM pg_get_keywords() WHERE catcode = 'R' ORDER BY word");
  while (row.step()) words.push_back(row.text(0));
  s.answer(GXE_SUCCESS, static_cast<int32_t>(words.size()));
  for (const std::u16string& word : words) s.write(word.c_str());
}

// The connected one first: clients take that for theirs.
void list_databases(Session& s) {
  std::vector<std::u16string> names;
  Statement row = s.database.prepare(
      "SELECT datname FROM pg_catalog.pg_database WHERE datallowconn AND NOT datistemplate ORDER "
      "BY datname <> current_database(), datname");
  while (row.step()) names.push_back(row.text(0));
  s.answer(GXE_SUCCESS, static_cast<int32_t>(names.size()));
  for (const std::u16string& name : names) s.write(name.c_str());
}

// PostgreSQL has a connection of its own for each.
int32_t use_database(Session& s, const Text& name) {
  Statement row = s.database.prepare("SELECT current_database() = ?::text");
  if (!row.bind(1, name).step()) return s.dbms_error();
  return row.number(0) ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}

// Owner and table before a column, and no database.
void get_naming_rules(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{0x35}, u" ..");
}

void update_statistics(Session& s) {
  s.read_dynamic_text();
  s.answer(s.run("ANALYZE"));
}

void get_user(Session& s) {
  Statement row = s.database.prepare("SELECT current_user");
  s.write(row.step() ? row.text(0).c_str() : u"");
}
void get_engine_schema(Session& s) {
  s.write(u"kob");
}

void get_owner(Session& s, const TableName& table) {
  Statement row = s.database.prepare("SELECT to_regclass(?) IS NOT NULL");
  const bool is_there = row.bind(1, quoted_table(table)).step() && row.number(0);
  s.answer(is_there ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND, path_of(table).schema.c_str());
}

// --- The session ---

int64_t ask_number(Session& s, const char* sql) {
  Statement row = s.database.prepare(sql);
  return row.step() ? row.number(0) : 0;
}

constexpr char kNow[] = "SELECT floor(date_part('epoch', clock_timestamp()))::bigint";
void get_server_time(Session& s) {
  s.write(static_cast<int32_t>(ask_number(s, kNow) & INT32_MAX));
}
void get_database_time(Session& s) {
  s.answer(GXE_SUCCESS, ask_number(s, kNow));
}
void get_session_id(Session& s) {
  s.write(s.presence.place());
}

// --- The pool ---

// Is the server still there?
int32_t test_connection(Session& s) {
  return s.run("SELECT");
}

// Whatever he asks next, names mean what they did when he got the connection.
bool has_kept_names(Session& s, const Database::Names& before) {
  return s.database.changes_of_tables() == s.rest.changes_of_tables &&
         s.rest.beginning.left_by_client == before && s.rest.beginning.names == before;
}

// Whoever would take the connection finds it broken, and gets a new one.
int32_t end_in_pool(Session& s) {
  s.database.forget_failure();
  s.database.backend().break_off();
  return GXE_SUCCESS;
}

// What is known of tables is good for the next client, too, unless the one before may have given
// names another meaning.
int32_t end_beginning(Session& s) {
  if (!std::exchange(s.rest.is_beginning, false)) return GXE_SUCCESS;
  const Database::Names before = s.rest.beginning.names;
  if (!s.database.has_begun_anew(&s.rest.beginning)) return s.dbms_error();
  if (s.rest.beginning.is_forged) return end_in_pool(s);
  const bool knows_tables = has_kept_names(s, before);
  if (!knows_tables) s.database.note_changed_table();
  if (!knows_tables || s.rest.has_undone) s.forget_tables();
  s.rest.changes_of_tables = s.database.changes_of_tables();
  return GXE_SUCCESS;
}

// The connection rests until somebody else takes it, who must find nothing of this user. Nobody
// waits for that but those whom his locks may keep waiting.
int32_t release_connection(Session& s) {
  if (s.database.backend().acts_for_other()) return GXE_NOT_ALLOWED;
  // Rows that were refused while nobody could be told.
  if (s.loads.failure && !s.database.in_transaction()) return std::exchange(s.loads.failure, 0);
  s.rest.has_undone = s.database.in_transaction();
  end_transaction(s);
  // Else they would bring back locks that are free.
  if (!s.lock_changes.are_settled()) return GXE_LOCK_CONFLICT;
  if (int32_t status = s.locks.free_all()) {
    // Somebody holds the entries. They count only while this session lives.
    return status == GXE_LOCK_CONFLICT ? end_in_pool(s) : status;
  }
  s.rest.is_beginning = !s.database.is_like_new(s.rest.beginning);
  // Nobody waits for the answer, so this is the last moment to tell that the connection has gone.
  if (s.rest.is_beginning && !s.database.backend().is_quiet())
    if (int32_t status = test_connection(s)) return status;
  const std::string listen = s.database.is_standby() ? "" : "LISTEN kob_store;";
  if (!s.rest.is_beginning)
    s.rest.changes_of_tables = s.database.changes_of_tables();
  else if (!s.database.begin_anew(listen, s.presence.hold_again_sql(), &s.rest.beginning))
    return s.dbms_error();
  s.forget_client();
  s.rest.since = std::chrono::steady_clock::now();
  s.database.looks().end();
  return s.database.may_hold_locks() ? end_beginning(s) : GXE_SUCCESS;
}

// The database may have gone while nobody looked. Mostly it has said so; where a network was cut it
// can't.
int32_t acquire_connection(Session& s) {
  if (int32_t status = end_beginning(s)) return status;
  constexpr std::chrono::seconds kShort(1);
  const bool has_just_answered = std::chrono::steady_clock::now() - s.rest.since < kShort;
  return has_just_answered && s.database.backend().is_quiet() ? GXE_SUCCESS : test_connection(s);
}

// --- The sessions of others ---

// PostgreSQL's own rights say who may. It only asks the process to end, and the caller wants to
// find it gone.
int32_t end_process(Session& s, int32_t process) {
  constexpr int64_t kPatience = 5000;  // milliseconds
  Statement end = s.database.prepare("SELECT pg_terminate_backend(?::integer, ?)");
  return end.bind(1, int64_t{process}).bind(2, kPatience).run() ? GXE_SUCCESS : s.dbms_error();
}

// Who may end some sessions ends these, and hears that there are others.
void terminate(Session& s) {
  const Termination wanted = read_termination(s);
  const bool is_one = wanted.option == Termination::kOne;
  if (!is_one && wanted.option != Termination::kAll) return s.answer(GXE_DBMS_UNSUPPORTED);
  int32_t status = is_one ? GXE_NOT_A_SERVER_PROCESS : GXE_SUCCESS;
  for (const GX_INSTANCE_USER& session : s.presence.everybody()) {
    const int32_t process = session.server_process_id;
    if (is_one ? process != wanted.process : process == s.presence.place()) continue;
    const int32_t ended = end_process(s, process);
    if (is_one || ended) status = ended;
  }
  s.answer(status);
}

void may_terminate(Session& s) {
  s.answer(GXE_SUCCESS,
           static_cast<int32_t>(ask_number(s, "SELECT pg_has_role('pg_signal_backend', 'USAGE')")));
}

// --- Locks ---

// PostgreSQL's own lock, so that edits wait for it, too. A shared one is that of an edit: several
// may have it, and change rows. Edits in states and branches don't touch the table itself.
int32_t lock_in_transaction(Session& s, const TableName& table, int32_t mode,
                            const Text& /* row_filter */, int32_t seconds) {
  constexpr int32_t kExclusive = 2;
  if (!exists(s, table)) return GXE_TABLE_NOT_FOUND;
  if (!s.database.in_transaction()) return GXE_NEEDS_TRANSACTION;
  const VersionedPtr versioned = versioned_table(s, table);
  const std::string sql =
      "LOCK TABLE " + quoted_table(table) + (versioned ? ", " + versioned->changes() : "") +
      " IN " + (mode == kExclusive ? "" : "ROW ") + "EXCLUSIVE MODE" + (seconds ? "" : " NOWAIT");
  const auto lock = [&] {
    const int32_t status = s.run(sql.c_str());
    // He may have got his rights by SQL.
    const bool may_be_late = status == GXE_NO_PERMISSION && versioned;
    return may_be_late && let_rights_follow(s, table) ? s.run(sql.c_str()) : status;
  };
  return seconds ? with_patience(s, seconds * int64_t{1000}, lock) : lock();
}

// --- Locks by a name, on which applications agree ---

// Of type and name. They outlive a transaction, and end with the connection.
constexpr char kKey[] = "(hashtextextended(?1::text || ' ' || ?2, '0'::bigint))";
constexpr int32_t kShared = 1;

// The time-out is in milliseconds; -1 waits for ever.
int32_t lock_name(Session& s, int32_t type, int32_t mode, int32_t timeout, const Text& name) {
  const std::string shared = mode == kShared ? "_shared" : "";
  s.database.note_lock();
  const auto lock = [&] {
    Statement lock = s.database.prepare("SELECT pg" + std::string(timeout ? "" : "_try") +
                                        "_advisory_lock" + shared + kKey);
    if (!lock.bind(1, int64_t{type}).bind(2, name).step()) return s.dbms_error();
    return !timeout && !lock.number(0) ? int32_t{GXE_LOCK_CONFLICT} : int32_t{GXE_SUCCESS};
  };
  return timeout ? with_patience(s, std::max(timeout, 0), lock) : lock();
}
int32_t unlock_name(Session& s, int32_t type, int32_t mode, const Text& name) {
  const std::string shared = mode == kShared ? "_shared" : "";
  Statement lock = s.database.prepare("SELECT pg_advisory_unlock" + shared + kKey);
  if (!lock.bind(1, int64_t{type}).bind(2, name).step()) return s.dbms_error();
  return lock.number(0) ? GXE_SUCCESS : GXE_NO_LOCKS;
}

// --- Isolation ---

struct Level {
  int32_t number;
  std::u16string_view name;
};
constexpr std::array<Level, 4> kLevels = {{{1, u"read committed"},
                                           {2, u"read uncommitted"},
                                           {5, u"repeatable read"},
                                           {6, u"serializable"}}};

void get_isolation_level(Session& s) {
  Statement row = s.database.prepare("SELECT current_setting('transaction_isolation')");
  const std::u16string name = row.step() ? row.text(0) : u"";
  const auto found = std::ranges::find(kLevels, name, &Level::name);
  s.answer(GXE_SUCCESS, found == kLevels.end() ? 1 : found->number);
}
// From the next transaction on.
int32_t set_isolation_level(Session& s, int32_t level) {
  const auto found = std::ranges::find(kLevels, level, &Level::number);
  if (found == kLevels.end()) return GXE_DBMS_UNSUPPORTED;
  return s.database.isolate(as_value(found->name)) ? GXE_SUCCESS : s.dbms_error();
}
void is_isolation_allowed(Session& s) {
  const auto level = s.read<int32_t>();
  s.answer(GXE_SUCCESS, int32_t{std::ranges::count(kLevels, level, &Level::number) > 0});
}

}  // namespace

const Commands kCommands = {
    {Command::GetDbmsInfo, served<get_dbms_info>},
    {Command::IsConnectionAdmin, served<is_administrator>},
    {Command::SetConnectionProperty, served<set_property>},
    {Command::GetDbmsResKeyword, served<list_keywords>},
    {Command::DatabaseList, served<list_databases>},
    {Command::DatabaseUse, served<use_database>},
    {Command::DbmsQualifyRules, served<get_naming_rules>},
    {Command::UpdateTableStats, served<update_statistics>},
    {Command::GetDbUserName, served<get_user>},
    {Command::GetKobdbaName, served<get_engine_schema>},
    {Command::DbmsTableGetOwner, served<get_owner>},
    {Command::GetCurrentIsolationLevel, served<get_isolation_level>},
    {Command::SetIsolationLevel, served<set_isolation_level>},
    {Command::IsIsolationAllowed, served<is_isolation_allowed>},
    {Command::GetServerTime, served<get_server_time>},
    {Command::GetDatabaseTime, served<get_database_time>},
    {Command::GetSessionId, served<get_session_id>},
    {Command::ServerTest, served<test_connection>},
    {Command::ReleaseConnection, served<release_connection>},
    {Command::AcquireConnection, served<acquire_connection>},
    {Command::TerminateProcess, served<terminate>},
    {Command::ProcessTermntPriv, served<may_terminate>},
    {Command::TableLockWait, served<lock_in_transaction>},
    {Command::GetAppLock, served<lock_name>},
    {Command::ReleaseAppLock, served<unlock_name>},
    {Command::PurgeUnusedConnections, allow<>},  // what they had ends with them
};

}  // namespace kob::store
