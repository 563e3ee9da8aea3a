#include "own/session/catalogue.h"

#include <cstdlib>
#include <optional>
#include <utility>

#include "own/guards/guards.h"
#include "own/session/catch_up.h"
#include "own/session/server_tables.h"
#include "server/store/database/texts.h"
#include "server/store/session/more_tables.h"

namespace kob::store {

// Its functions run for all who use it. So a superuser doesn't, when they belong to somebody who
// came first and had the right to create schemas, also if only the schema was taken from him. The
// owner of the database may be trusted.
std::optional<bool> has_store(Database& database) {
  const Answer answer = database.ask_once(
      "SELECT to_regclass('kob_store.kob_formats') IS NOT NULL, (SELECT rolname FROM "
      "pg_catalog.pg_namespace n LEFT JOIN pg_catalog.pg_proc ON pronamespace = n.oid AND proname "
      "= 'kob_owns_store' JOIN pg_catalog.pg_roles r ON r.oid IN (nspowner, proowner) WHERE "
      "nspname = 'kob_store' AND NOT rolsuper AND r.oid <> (SELECT datdba FROM "
      "pg_catalog.pg_database WHERE datname = current_database()) AND (SELECT rolsuper FROM "
      "pg_catalog.pg_roles WHERE rolname = current_user) LIMIT 1)");
  if (!answer) return {};
  const std::string owner = value_in(answer.get(), 1);
  if (owner.empty()) return value_in(answer.get(), 0) == "t";
  database.note({sqlstate("42501"), u"the store belongs to " + from_utf8(owner) +
                                        u", who is no superuser and doesn't own the database: a "
                                        u"superuser connects as another role, or gives him that"});
  return {};
}

bool has_catalogue(Session& s) {
  auto& store = s.database.store;
  if (store.is_there && store.num_undone == s.num_undone) return true;
  const Moment now = s.database.moment();
  const bool is_known = std::exchange(store.since, now) == now && !store.is_there;
  if (is_known) return false;
  store.num_undone = s.num_undone;
  const std::optional<bool> is_usable = has_store(s.database);
  if (!is_usable) store.since = {};  // a failure is no answer, so the next one asks again
  return store.is_there = is_usable.value_or(false);
}

int32_t check_store(Session& s) {
  auto& store = s.database.store;
  if (!store.shows_rows) {
    Statement row = ask_catalogue(s, "SELECT 1 FROM kob_formats");
    store.shows_rows = row.ok() && row.step();
  }
  if (store.shows_rows) return GXE_SUCCESS;
  return s.has_failed ? s.error_status
                      : s.error(GXE_DEADLOCK_VICTIM, sqlstate("40001"),
                                u"the transaction doesn't see the store, which is newer: begin it "
                                u"anew");
}

void forget_failure(Session& s) {
  s.has_failed = false;
  s.forget_error();
  s.database.forget_failure();
}

// Everybody works in a store of the newest format, so nobody needs to ask which it has.
static int32_t check_format(Session& s, int32_t format, bool may_change, bool lacks_rights) {
  const auto refuse = [&s](std::u16string_view why) {
    return s.error(GXE_RELEASE_UNSUPPORTED, kMisuse, std::u16string(why));
  };
  if (format > newest_format()) return refuse(u"the store was made or changed by a later release");
  if (format < kFirstFormat)
    return refuse(
        u"the store was made by a build before the first release: take its tables along by "
        u"pg_dump, and register them in a new one");
  if (format == newest_format() && !(lacks_rights && may_change)) return GXE_SUCCESS;
  return may_change ? complete_store(s)
                    : refuse(
                          u"the store gets the format of this release first: its owner must "
                          u"connect once");
}

int32_t open_catalogue(Session& s) {
  if (is_settled(s.presence.seen_at_login())) {
    s.database.store = {true, s.database.moment(), s.num_undone};
    return GXE_SUCCESS;
  }
  if (!has_catalogue(s)) {
    const int32_t status = s.heed(GXE_SUCCESS);
    return status ? s.error(GXE_DBMS_ERROR, s.error_number, s.error_message) : status;
  }
  const Answer answer = s.database.ask_once(
      std::string("SELECT (SELECT max(release) FROM kob_formats), NOT rolsuper, "
                  "pg_has_role(nspowner, 'USAGE'), NOT ") +
      kHasRights +
      " FROM pg_catalog.pg_namespace JOIN pg_catalog.pg_roles r ON r.oid = nspowner WHERE nspname "
      "= 'kob_store'");
  if (!answer || !PQntuples(answer.get())) return s.dbms_error();
  const auto value = [&](int column) { return value_in(answer.get(), column); };
  const bool needs_rights = value(1) == "t",  // its owner, for what belongs to others
      owns_store = value(2) == "t", may_change = owns_store && !s.database.is_read_only(),
             lacks_rights = value(3) == "t";
  if (value(0).empty()) {
    if (!may_change)
      return s.error(GXE_RELEASE_UNSUPPORTED, kMisuse,
                     u"the store has come without its rows, as by pg_dump -s: its owner must "
                     u"connect once");
    const int32_t failed = write_first_rows(s);
    return failed ? failed : open_catalogue(s);
  }
  const int32_t status = check_format(s, std::atoi(value(0).c_str()), may_change, lacks_rights);
  if (!status && !s.database.is_read_only() && catch_up_with_others(s, needs_rights, owns_store))
    note_settled(s.presence.seen_at_login());
  return status;
}

// What is remembered of a table may be older than the failure.
void look_anew(Session& s) {
  s.database.looks().renew();
}

namespace {

// Over a connection of its own: the client's transaction may go on for long, and until then neither
// others nor the locks of this session (lock_store.h) would have the tables. When it is undone they
// stay, without an entry.
bool make_tables_for_all(const Database& of_session) {
  Database other;
  return !other.open_like(of_session) && other.run("BEGIN") && make_server_tables(other) &&
         other.run("COMMIT");
}

}  // namespace

// Within Session::alone(): else two sessions would make them at once, and one of them fail.
int32_t make_catalogue(Session& s) {
  if (has_catalogue(s)) return GXE_SUCCESS;
  if (s.database.has_failure()) return s.heed(GXE_SUCCESS);
  // A name is looked up as of the transaction's begin, which may lie before the end of whoever was
  // alone before and has made them. A question to the table of schemas sees them.
  Statement row = s.database.prepare(
      "SELECT EXISTS (SELECT 1 FROM pg_catalog.pg_class WHERE relnamespace = n.oid AND relname = "
      "'kob_formats') FROM pg_catalog.pg_namespace n WHERE nspname = 'kob_store'");
  bool are_there = row.step();
  if (are_there && !row.number(0))
    return s.error(
        GXE_DBMS_ERROR, kIsDamaged,
        u"the schema kob_store lacks the tables of a store, as when a restore broke off: "
        u"restore it in one transaction, or, when nobody needs what is there, DROP "
        u"SCHEMA IF EXISTS kob, kob_store CASCADE");
  row.reset();
  // Somebody may have made it since the session has last looked, whoever he is.
  if (are_there && !has_store(s.database)) return s.dbms_error();
  are_there = are_there || make_tables_for_all(s.database);
  // Of what comes by another connection the session hears later.
  if (are_there) s.database.store = {true, s.database.moment(), s.num_undone};
  return are_there || make_server_tables(s.database) ? GXE_SUCCESS : s.dbms_error();
}

int32_t make_more_tables(Session&, const char* /* sql */) {
  return GXE_SUCCESS;
}

Statement ask_catalogue(Session& s, std::string_view sql) {
  // What is temporary is there without a store. Most sessions have nothing of the kind, and each
  // statement that fails leaves a line in the log of PostgreSQL.
  const bool is_of_session = sql.find("kob_temp_") != sql.npos || sql.find("temp.kob_") != sql.npos;
  if (is_of_session) {
    Statement schema = s.database.prepare("SELECT pg_my_temp_schema() <> 0");
    if (!schema.step() || !schema.number(0)) return {};
  } else if (!has_catalogue(s)) {
    return {};
  }
  Statement statement = s.database.prepare(sql);
  if (!statement.ok() && !statement.lacks_table()) s.note_dbms_error();
  return statement;
}

int32_t why_not_found(const Session& s, int32_t status) {
  return s.has_failed ? s.error_status : status;
}

}  // namespace kob::store
