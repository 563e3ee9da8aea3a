#include "own/database/database.h"

#include <chrono>
#include <cstdlib>
#include <set>
#include <utility>

#include "own/database/table_path.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// The number of the lock by which one session at a time changes what all users share.
constexpr int64_t kRightToChange = 0x6b6f62;

// The time-out is as long as one waits for a store in a file. Moments have no zone, and texts are
// read as SQL has them, whatever the database is set to. To compile the long statements of states
// and branches takes seconds, and to run them mostly less.
constexpr char kSettings[] =
    "SET lock_timeout = 10000; SET TimeZone = 'UTC'; SET DateStyle = 'ISO, YMD'; SET "
    "standard_conforming_strings = on; SET bytea_output = 'hex'; SET extra_float_digits = 1; SET "
    "client_min_messages = warning; SET jit = off; SET array_nulls = on; SET IntervalStyle = "
    "'postgres'; SET xmloption = content; SET quote_all_identifiers = off;";

// Work for a program that was killed ends by itself, where the system of the server can tell: that
// of Windows can't, and the server refuses the setting there.
constexpr char kLookAfterClient[] = "SET client_connection_check_interval = 5000;";

// A schema with the name of the user comes first in the usual path. Whoever else has made it, now
// or while he is there, could put his functions before all others. So it is looked up once.
constexpr char kOwnSchema[] =
    "SELECT set_config('search_path', CASE WHEN has_own THEN replace(path, '\"$user\"', "
    "quote_ident(current_user)) ELSE rtrim(regexp_replace(path, '\"[$]user\" *,? *', ''), ', ') "
    "END, false) FROM (SELECT current_setting('search_path') AS path, EXISTS (SELECT 1 FROM "
    "pg_catalog.pg_namespace JOIN pg_catalog.pg_roles o ON o.oid = nspowner JOIN "
    "pg_catalog.pg_roles me ON me.rolname = nspname WHERE nspname = current_user AND (o.rolsuper "
    "OR o.oid = me.oid OR NOT me.rolsuper AND pg_has_role(o.oid, 'USAGE') OR nspowner = (SELECT "
    "datdba FROM pg_catalog.pg_database WHERE datname = current_database()))) AS has_own) given "
    "WHERE strpos(path, '$user') > 0";
// Mostly there is no such schema, and to plan the long question would take a fifth of a login.
constexpr char kWithoutSchema[] =
    "SELECT set_config('search_path', rtrim(regexp_replace(current_setting('search_path'), "
    "'\"[$]user\" *,? *', ''), ', '), false) WHERE "
    "pg_catalog.strpos(current_setting('search_path'), "
    "'$user') > 0 AND pg_catalog.to_regnamespace(quote_ident(current_user)) IS NULL";
// The functions of PostGIS are called by their names alone, also where nobody has put its schema
// into the path.
constexpr char kWithPostgis[] =
    "SELECT set_config('search_path', concat_ws(', ', nullif(current_setting('search_path'), ''), "
    "quote_ident(nspname)), false) FROM pg_catalog.pg_extension JOIN pg_catalog.pg_namespace n ON "
    "n.oid = extnamespace WHERE extname = 'postgis' AND nspname <> ALL (current_schemas(true))";

// By what names are understood. Nobody's functions fit better, whatever the path is.
constexpr char kPresentNames[] =
    "SELECT pg_catalog.current_setting('search_path'), pg_catalog.current_setting('role'), "
    "session_user";

// What DISCARD ALL takes away, but for the statements that the server has prepared: the next client
// wants them as well. The role comes first, since others may not do the rest.
constexpr char kForget[] =
    "RESET SESSION AUTHORIZATION; RESET ROLE; RESET ALL; CLOSE ALL; UNLISTEN *; DISCARD TEMP; "
    "DISCARD SEQUENCES;";

// What setseed() has left would tell the next client's random numbers in advance.
constexpr char kOtherRandomNumbers[] =
    "pg_catalog.setseed(pg_catalog.hashtextextended(pg_catalog.gen_random_uuid()::"
    "pg_catalog.text, '0'::pg_catalog.int8)::pg_catalog.float8 OPERATOR(pg_catalog./) "
    "'9223372036854775808'::pg_catalog.float8)";

// Never prepared itself, since it finds out who has laid hands on that.
constexpr char kPrepared[] = "SELECT name, from_sql FROM pg_catalog.pg_prepared_statement();";

std::string_view without_blanks(std::string_view text) {
  const size_t start = text.find_first_not_of("; \t\r\n");
  return start == text.npos ? "" : text.substr(start);
}

// Means the same whatever a client has set for backslashes.
std::string literal(std::string_view text) {
  std::string sql = "E'";
  for (const char c : text) sql.append(c == '\'' || c == '\\' ? 2 : 1, c);
  return sql + "'";
}

Oid type_in(const PGresult* answer, int column) {
  return static_cast<Oid>(std::strtoul(PQgetvalue(answer, 0, column), nullptr, 10));
}

}  // namespace

Failure Database::open(const Parameters& parameters, const Database* like) {
  return backend().open(parameters, like ? &like->backend() : nullptr, [this] { return greet(); });
}

Failure Database::greet() {
  // libpq takes from the socket what its buffer has room for, and that grows with the longest
  // message and stays so. Long results come with a quarter of the calls then.
  static const auto& facts = *new std::string(
      as_own_sql(
          "SELECT coalesce(max(t.oid) FILTER (WHERE typname = 'geometry'), 0), "
          "coalesce(max(t.oid) FILTER (WHERE typname = 'geography'), 0), pg_is_in_recovery(), "
          "pg_catalog.strpos(current_setting('search_path'), '$user') > 0, "
          "max(quote_ident(nspname)) FILTER (WHERE has_schema_privilege(n.oid, 'USAGE')), "
          "repeat(' ', 60000) FROM pg_catalog.pg_type t JOIN pg_catalog.pg_extension ON "
          "extnamespace = typnamespace AND extname = 'postgis' JOIN pg_catalog.pg_namespace n ON "
          "n.oid = extnamespace WHERE typname IN ('geometry', 'geography')")
          .sql);
  static const auto& path =
      *new std::string(as_own_sql(kWithoutSchema).sql + ";" + as_own_sql(kWithPostgis).sql);
  std::vector<Answer> answers;
  if (!backend().run_together(kSettings + path + ";" + facts, &answers)) return take_failure();
  const PGresult* const fact = answers.back().get();
  around_.shapes = {type_in(fact, 0), type_in(fact, 1)};
  take_postgis(value_in(fact, 4));
  is_standby_ = value_in(fact, 2) == "t";
  if (value_in(fact, 3) == "t" && !backend().run_together(settings(""))) return take_failure();
  looks_after_client_ = backend().run(kLookAfterClient, Act::kAlone);
  return backend().is_lost() ? take_failure() : Failure();
}

Failure Database::open_like(const Database& other) {
  return open(other.backend().parameters(), &other);
}

Failure Database::test_login(const std::string& user, const std::string& password) const {
  Parameters parameters = backend().parameters();
  std::erase_if(parameters, [](const Parameter& parameter) {
    const std::string_view name = parameter.name;
    return name == "user" || name == "password";
  });
  parameters.emplace_back("user", user);
  parameters.emplace_back("password", password);
  Backend login;
  return login.open(parameters, &backend());
}

// The schema may get another name, and who may not use it has no PostGIS: then its functions are
// missing, which is no failure where there are no shapes.
std::string Database::present_postgis() const {
  return "(SELECT typnamespace::pg_catalog.regnamespace FROM pg_catalog.pg_type WHERE oid "
         "OPERATOR(pg_catalog.=) '" +
         std::to_string(around_.shapes.geometry) +
         "'::pg_catalog.oid AND pg_catalog.has_schema_privilege(typnamespace, 'USAGE'))";
}
void Database::take_postgis(const std::string& schema) {
  const std::string present = schema.empty() ? ShapeTypes().schema : schema;
  if (std::exchange(around_.shapes.schema, present) != present) note_changed_table();
}

bool Database::go_on_as(const std::string& role) {
  const std::string take = role.empty() ? "" : "SET ROLE " + quoted(from_utf8(role)) + ";";
  std::vector<Answer> answers;
  bool is_done =
      backend().run_together(std::string(kForget) + take + settings_of_login() + "SELECT " +
                                 kOtherRandomNumbers + ", " + present_postgis() + ";" + kPrepared,
                             &answers);
  if (is_done) {
    take_postgis(value_in(answers[answers.size() - 2].get(), 1));
    backend().note_kept_plans(false);
    backend().act_as(role);
    bool is_forged = false;
    is_done = forget_prepared(answers.back().get(), &is_forged) &&
              (!is_forged || backend().run("DEALLOCATE ALL", Act::kAlone));
  }
  note_changed_table();
  return is_done;
}

std::string Database::settings_of_login() const {
  return settings("") + isolation_ + (is_standby_ ? "" : "LISTEN kob_store;");
}

bool Database::has_lost_settings() {
  const bool may_have = std::exchange(around_.may_have_reset, false);
  if (std::exchange(around_.has_reset_all, false)) {
    backend().note_kept_plans(false);
    backend().run_together(settings_of_login());
  }
  return may_have;
}

bool Database::isolate(const std::string& level) {
  const std::string set = "SET default_transaction_isolation = " + level + ";";
  if (!run(set.c_str())) return false;
  isolation_ = set;
  return true;
}

// With this search path, or the one that is looked up.
std::string Database::settings(const std::string& path) const {
  static const auto& own_path =
      *new std::string(as_own_sql(kOwnSchema).sql + ";" + as_own_sql(kWithPostgis).sql);
  return std::string(kSettings) + (looks_after_client_ ? kLookAfterClient : "") +
         (path.empty()
              ? own_path
              : "SELECT pg_catalog.set_config('search_path', " + literal(path) + ", false)") +
         ";";
}

static Database::Names names_in(const Answer& answer) {
  return {value_in(answer.get(), 0), value_in(answer.get(), 1), value_in(answer.get(), 2)};
}

// To have PostgreSQL read these anew for each client takes as long as all the rest.
bool Database::prepare_beginnings(const std::string& hold) {
  if (beginnings_made_for_ == backend().num_purges()) return true;
  if (!backend().prepare("kob_names", kPresentNames + (", " + present_postgis())) ||
      !backend().prepare("kob_hold", "SELECT " + hold + ", " + kOtherRandomNumbers))
    return false;
  beginnings_made_for_ = backend().num_purges();
  return true;
}

// To look the path up takes longer than all the rest, and who goes on with a connection for himself
// has that of his login for days.
static bool knows_path(const Database::Beginning& last) {
  return std::chrono::steady_clock::now() - last.path_since < std::chrono::seconds(1);
}

bool Database::is_like_new(const Beginning& last) const {
  return !backend().is_used() && knows_path(last);
}

bool Database::begin_anew(const std::string& listen, const std::string& hold, Beginning* last) {
  const std::string path = knows_path(*last) ? last->names.path : "";
  if (path.empty()) last->path_since = std::chrono::steady_clock::now();
  cache_.begin_client();
  isolation_.clear();
  around_.may_have_reset = around_.has_reset_all = false;
  // How the client wants his transactions could let this one wait for others.
  return prepare_beginnings(hold) &&
         beginning_.send(
             "SET LOCAL TRANSACTION ISOLATION LEVEL READ COMMITTED; EXECUTE kob_names;" +
             std::string(kForget) + settings(path) + listen + "EXECUTE kob_hold;" + kPrepared +
             "EXECUTE kob_names");
}

bool Database::has_begun_anew(Beginning* last) {
  may_hold_locks_ = false;
  const std::vector<Answer>* const answers = beginning_.take();
  // Whoever has taken away what is prepared may have put something else there, too.
  last->is_forged = beginning_.failure().is("26000");
  if (!answers) return last->is_forged;
  backend().note_kept_plans(false);
  last->left_by_client = names_in((*answers)[1]);
  last->names = names_in(answers->back());
  take_postgis(value_in(answers->back().get(), 3));
  const bool is_done = forget_prepared((*answers)[answers->size() - 2].get(), &last->is_forged);
  if (is_done) backend().note_new_use();
  return is_done;
}

// Functions that others have put into tables run in whosever session it is. There they could
// prepare something else under a name of the server's, and the next clients would be sent to other
// tables.
bool Database::forget_prepared(const PGresult* prepared, bool* is_forged) {
  std::set<std::string_view> own;
  std::string forgotten;
  for (int row = 0; row < PQntuples(prepared); ++row) {
    const std::string_view name = PQgetvalue(prepared, row, 0);
    if (*PQgetvalue(prepared, row, 1) == 'f') {
      own.insert(name);
    } else {
      *is_forged |= name.starts_with("kob_");
      forgotten += "DEALLOCATE " + quoted(from_utf8(name)) + ";";
    }
  }
  *is_forged |= !backend().has_all_prepared(own);
  return *is_forged || forgotten.empty() || backend().run_together(forgotten);
}

// Calls `use` for one after the other, until it gives false.
template <class Use>
static bool for_each_statement(std::string_view sql, std::string_view postgis, Use&& use) {
  for (std::string_view rest = without_blanks(sql); !rest.empty();) {
    Tokens token(rest);
    while (token && *token != ";") token.next();
    const std::string_view first = rest.substr(0, token ? token.begin() : rest.size());
    if (!use(as_own_sql(first, postgis))) return false;
    rest = without_blanks(rest.substr(first.size()));
  }
  return true;
}

bool Database::run(const char* sql) {
  return for_each_statement(sql, around_.shapes.schema, [&](const OwnSql& own) {
    around_.hear(own.effects);
    if (own.sql.empty() || backend().run(own.sql, own.effects.act)) return true;
    const Failure failure = around_.explained(backend().failure(), own.sql);
    if (!is_mistake(failure.number)) note(failure);
    return false;
  });
}

bool Database::define(const std::string& sql) {
  std::string all;
  for_each_statement(sql, around_.shapes.schema, [&](const OwnSql& own) {
    around_.hear(own.effects);
    all += own.sql + ";";
    return true;
  });
  if (backend().run_together(all)) return true;
  if (!is_mistake(backend().failure().number)) note(backend().failure());
  return false;
}

Answer Database::ask_once(std::string_view sql, const std::string& settings) {
  std::vector<Answer> answers;
  if (backend().run_together(settings + own_sql(sql).sql, &answers))
    return std::move(answers.back());
  note(backend().failure());
  return nullptr;
}

std::string Database::fits_plan(int32_t registration, const std::string& rows,
                                const std::string& edits) {
  PlannedSizes& planned = around_.planned_sizes;
  if (!planned.knows(registration)) {
    Statement sizes = prepare("SELECT " + size_sql(rows) + ", " + size_sql(edits));
    sizes.leave_nothing();
    if (sizes.step()) planned.note(registration, {sizes.number(0), sizes.number(1)});
  }
  return planned.condition(registration, rows, edits);
}

bool Database::sees_commits() {
  if (!in_transaction()) return true;
  Statement level = prepare(
      "SELECT current_setting('transaction_isolation') IN ('repeatable read', "
      "'serializable')");
  return level.step() && !level.number(0);
}

bool Database::keep_others_off() {
  Statement lock = prepare("SELECT pg_advisory_xact_lock(?)");
  return lock.bind(1, kRightToChange).run();
}
bool Database::keeps_others_off() {
  Statement lock = prepare(
      "SELECT 1 FROM pg_catalog.pg_locks WHERE pid = pg_catalog.pg_backend_pid() AND locktype = "
      "'advisory' AND classid = '0'::oid AND objid = ?::oid AND objsubid = '1'::smallint");
  return lock.bind(1, kRightToChange).step();
}

// Whoever makes a layer of a table, or deletes one, has changed its columns as well.
void Database::listen() {
  backend().listen();
  const int64_t heard = backend().num_heard();
  around_.changes_of_tables += std::exchange(num_heard_, heard) != heard;
}

Moment Database::moment() {
  // A standby hears nothing.
  using namespace std::chrono;
  const int64_t others =
      is_standby_ ? duration_cast<seconds>(steady_clock::now().time_since_epoch()).count()
                  : backend().num_heard();
  return {others, around_.changes};
}

// What others have committed until now has come for sure when PostgreSQL has answered something.
int64_t Database::commits_of_others() {
  Statement answer = prepare("SELECT 1");
  answer.leave_nothing();
  answer.step();
  answer.reset();
  return moment().others;
}

void Database::distrust_tables() {
  ++around_.changes;
  store = {};
}

Failure Database::take_failure() {
  if (Failure noted = backend().take_noted()) return noted;
  return backend().last_failure();
}

void Database::roll_back() {
  if (!in_transaction()) return backend().forget_loss();
  if (backend().run("ROLLBACK", Act::kRollback)) around_.hear(as_own_sql("ROLLBACK").effects);
}

int64_t Database::last_id() {
  Statement last = prepare("SELECT lastval()");
  return last.step() ? last.number(0) : 0;
}

Database::KeyColumn Database::key_column(std::u16string_view table, std::u16string_view column) {
  Statement row = prepare(
      "SELECT EXISTS (SELECT 1 FROM pg_catalog.pg_index WHERE indrelid = to_regclass(?1) AND "
      "indisprimary AND indkey[0] = attnum), attidentity <> '' OR pg_get_serial_sequence(?1, ?2) "
      "IS NOT NULL FROM pg_catalog.pg_attribute WHERE attrelid = to_regclass(?1) AND attname = "
      "?2::text");
  row.bind(1, path_of(table).sql()).bind(2, column);
  return row.step() ? KeyColumn{static_cast<int>(row.number(0)), static_cast<int>(row.number(1))}
                    : KeyColumn();
}

static bool is_on(const Backend& backend, const char* setting) {
  const char* value = PQparameterStatus(backend.get(), setting);
  return value && std::string_view(value) == "on";
}
bool Database::is_read_only() const {
  return is_on(backend(), "in_hot_standby") || is_on(backend(), "default_transaction_read_only");
}
bool Database::is_superuser() const {
  return is_on(backend(), "is_superuser");
}

}  // namespace kob::store
