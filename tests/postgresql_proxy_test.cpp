// One login that works as other roles of PostgreSQL, one after the other.
#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "kob/connection_pool.h"
#include "kob/connection_settings.h"
#include "kob/connection_user.h"
#include "kob/instance.h"
#include "kob/table_lock.h"
#include "tests/support/store.h"
#include "tests/support/users.h"

namespace kob::test {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// The tests switch `login_`, the connection of the service, between roles, and use `handle_` and
// psql to look at it from outside. The service is a member of anna and berta with NOINHERIT, so it
// has their rights only while it acts as one of them. anna may use `notes` and the service
// `plans`, so which table can be used tells whose rights are in force.
class PostgresqlProxies : public Store {
 protected:
  // "service" logs in, has nothing of its own but `plans`, and may act as anna and berta.
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE notes (name varchar(40))"), 0);
    ASSERT_EQ(run("CREATE TABLE plans (name varchar(40))"), 0);
    // The last argument lets it have edits at states, which the tests with versions need. `plans`
    // goes without.
    ASSERT_EQ(register_table(handle_, "notes", "id", GX_ROWID_ENGINE, true), 0);
    ASSERT_EQ(register_table(handle_, "plans", "id"), 0);
    // PostgreSQL asks members of with_password for theirs, also those who have it by another role.
    store_.psql("CREATE ROLE " + anna_ + "; CREATE ROLE " + berta_ +
                " LOGIN PASSWORD 'geheim' IN ROLE with_password; CREATE ROLE " + carl_ +
                "; CREATE ROLE " + service_ + " LOGIN PASSWORD 'dienst' NOINHERIT IN ROLE " +
                anna_ + ", " + berta_ + "; GRANT SELECT, INSERT, UPDATE, DELETE ON notes TO " +
                anna_ + "; GRANT SELECT, INSERT, UPDATE, DELETE ON plans TO " + service_);
    log_in();
  }
  void TearDown() override {
    // The session of the service has to end before its role is dropped.
    GX_connection_free(login_);
    Store::TearDown();
    const std::string all = anna_ + ", " + berta_ + ", " + carl_ + ", " + service_;
    store_.psql("DROP OWNED BY " + all + "; DROP ROLE " + all);
  }
  // Stands apart from SetUp() because a test of the pool logs in a second time. The error goes to
  // a variable of its own, as there is no connection yet that could be asked for it.
  void log_in() {
    GX_ERROR_A error{};
    ASSERT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, service_.c_str(),
                                   "dienst", &error, &login_),
              0)
        << error.err_msg1 << error.err_msg2;
  }
  // Without a password the service's membership in the role decides. With one, PostgreSQL checks
  // it as it would for a login of that user.
  int32_t act_as(const std::string& user, const char* password = nullptr) {
    return GX_connection_switch_to_proxy_session(login_, user.c_str(), password, nullptr, 0,
                                                 nullptr);
  }
  // Joins both messages, so that a test finds a text in whichever of them it stands.
  std::string why() {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(login_, &error);
    return std::string(error.err_msg1) + error.err_msg2;
  }
  std::string user() {
    char name[130] = "";
    EXPECT_EQ(GX_connection_get_user_name(login_, name), 0);
    return name;
  }
  // Asks through `handle_`, so it shows whom others take `login_` for. The names are copied before
  // the library frees its list.
  std::vector<std::string> users_here() {
    int32_t count = 0;
    GX_INSTANCE_USER_A* list = nullptr;
    EXPECT_EQ(GX_connection_get_instance_users(handle_, &list, &count), 0);
    std::vector<std::string> names;
    for (int32_t i = 0; i < count; ++i) names.emplace_back(list[i].user_name);
    GX_instance_free_users(list, count);
    return names;
  }

  // These are set when the fixture is constructed, before SetUp() runs, so they need a store_ that
  // already knows its database.
  const std::string anna_ = store_.database() + "_anna", berta_ = store_.database() + "_berta",
                    carl_ = store_.database() + "_carl", service_ = store_.database() + "_service";
  GX_CONNECTION* login_ = nullptr;
};

// The application runs SQL of its own, and may leave the role by it. It is back with the next call.
TEST_F(PostgresqlProxies, HaveTheRightsOfTheirRole) {
  // NOINHERIT is what makes this fail: with inheritance the service could read `notes` without
  // acting as anna.
  EXPECT_EQ(run(login_, "SELECT * FROM notes"), GXE_NO_PERMISSION);
  // By SQL alone he has them for rows, and not for locks.
  ASSERT_EQ(run(login_, "SET ROLE " + anna_), 0);
  EXPECT_EQ(run(login_, "SELECT * FROM notes"), 0);
  EXPECT_EQ(GX_table_lock(login_, "notes", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_NO_PERMISSION);
  EXPECT_THAT(why(), testing::HasSubstr("GX_connection_switch_to_proxy_session"));
  // Back to the service, so that the switch below starts from the login and not from a role set by
  // SQL.
  ASSERT_EQ(run(login_, "RESET ROLE"), 0);
  ASSERT_EQ(act_as(anna_), 0) << why();
  // Ways to leave a role by SQL, some of them hidden in a function call or a block, where the text
  // of the statement doesn't begin with RESET or SET. The empty one runs nothing and shows the
  // plain case.
  const char* const kLeaves[] = {"",
                                 "RESET ROLE",
                                 "SET ROLE NONE",
                                 "SELECT set_config('role', 'none', false)",
                                 "DO 'BEGIN RESET ROLE; END'",
                                 "DISCARD ALL"};
  for (const std::string leave : kLeaves)
    for (const bool in_transaction : {false, true}) {
      // PostgreSQL doesn't allow DISCARD ALL in a transaction.
      if (in_transaction && leave == "DISCARD ALL") continue;
      SCOPED_TRACE(leave + (in_transaction ? " in a transaction" : ""));
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(login_), 0);
      if (!leave.empty()) EXPECT_EQ(run(login_, leave), 0) << why();
      EXPECT_EQ(user(), anna_);
      // The service may write to `plans` and anna may not, so success here would mean that the
      // role had been lost.
      EXPECT_EQ(run(login_, "INSERT INTO plans VALUES ('taken')"), GXE_NO_PERMISSION);
      EXPECT_EQ(names_in(login_, "notes"), "");
      // PostgreSQL refuses VACUUM in a transaction. That it works outside of one shows that the
      // role isn't brought back by wrapping the statement in a transaction. That anna doesn't own
      // the table brings only a warning.
      EXPECT_EQ(run(login_, "VACUUM notes"), in_transaction ? GXE_DBMS_ERROR : 0);
      if (in_transaction) EXPECT_EQ(GX_connection_rollback_transaction(login_), 0);
      // Asked again because a rollback also takes back what SET ROLE did within the transaction,
      // so the role has to hold after it too.
      EXPECT_EQ(run(login_, "INSERT INTO plans VALUES ('taken')"), GXE_NO_PERMISSION);
    }
  // A right that is taken back is gone at once.
  store_.psql("REVOKE " + anna_ + " FROM " + service_);
  EXPECT_EQ(run(login_, "SELECT * FROM notes"), GXE_NO_PERMISSION);
  // The way back to the login has to work even when the role may no longer be used.
  ASSERT_EQ(GX_connection_restore_primary_session(login_), 0) << why();
  EXPECT_EQ(user(), service_);
  EXPECT_EQ(run(login_, "INSERT INTO plans VALUES ('mine')"), 0);
}

// What is asked once for each login: names, and who has locks, versions and log files.
TEST_F(PostgresqlProxies, AreTheRoleForOthersAndForNames) {
  // The schema gets the name of the role, and PostgreSQL's default search path begins with the
  // schema named like the current user. So a plain `own` is found by anna and not by the service.
  store_.psql("CREATE SCHEMA AUTHORIZATION " + anna_ + "; CREATE TABLE " + anna_ +
              ".own (name text); INSERT INTO " + anna_ + ".own VALUES ('hers'); ALTER TABLE " +
              anna_ + ".own OWNER TO " + anna_ + "; GRANT TEMPORARY ON DATABASE " +
              store_.database() + " TO " + anna_);
  int32_t log = 0;
  char table[420] = "plans";
  // This log, the lock and the temporary table below are left by the service on purpose, to see
  // what becomes of them when it switches.
  ASSERT_EQ(GX_log_open(login_, "found", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0)
      << why();
  ASSERT_EQ(GX_table_lock(login_, "plans", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0) << why();
  ASSERT_EQ(run(login_, "CREATE TEMPORARY TABLE left_here (n integer)"), 0);

  ASSERT_EQ(act_as(anna_), 0) << why();
  EXPECT_THAT(users_here(), Contains(anna_));
  EXPECT_THAT(users_here(), Not(Contains(service_)));
  EXPECT_EQ(names_in(login_, "own"), "hers");
  EXPECT_EQ(run(login_, "SELECT * FROM left_here"), GXE_TABLE_NOT_FOUND);
  // Would be refused if the service's exclusive lock on `plans` had outlived the switch.
  EXPECT_EQ(GX_table_lock(handle_, "plans", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0);
  char notes[420] = "notes";
  // The same name for a log as above, now for anna and another table. It must not run into the one
  // that the service has opened.
  ASSERT_EQ(GX_log_open(login_, "found", notes, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0)
      << why();
  EXPECT_EQ(GX_log_close(login_, log), 0);
  ASSERT_EQ(make_version(login_, "draft", 2), 0) << why();
  EXPECT_EQ(number("SELECT count(*) FROM kob_store.kob_versions WHERE owner = '" + anna_ + "'"), 1);
  EXPECT_EQ(edit(login_, "notes", anna_ + ".draft"), 0) << why();
  // The same call was refused after a mere SET ROLE. After the switch the library knows the role
  // too, and the lock is entered under anna's name.
  EXPECT_EQ(GX_table_lock(login_, "notes", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0) << why();
  EXPECT_GT(number("SELECT count(*) FROM kob_store.kob_locks WHERE owner = '" + anna_ + "'"), 0);

  ASSERT_EQ(GX_connection_restore_primary_session(login_), 0) << why();
  EXPECT_THAT(users_here(), Contains(service_));
  EXPECT_EQ(run(login_, "SELECT * FROM own"), GXE_TABLE_NOT_FOUND);
  // Going back gives up anna's locks, as the switch to her gave up those of the service.
  EXPECT_EQ(number("SELECT count(*) FROM kob_store.kob_locks WHERE owner = '" + anna_ + "'"), 0);
}

// What one of them has left by SQL, the next one and the login don't find: rows of a cursor, say,
// or a setting by which the policies of a table choose rows. What the application has chosen stays.
TEST_F(PostgresqlProxies, LeaveNothingToTheNextOne) {
  // `is_gone` divides by a condition turned into a number: 1 / 1 when the thing is gone, and 1 /
  // 0, an error, while it is there. A setting that was never made reads as null, hence IS DISTINCT
  // FROM. from_sql counts only what was prepared by PREPARE, and not statements prepared through
  // the protocol.
  const struct {
    const char *left, *is_gone;  // the latter fails as long as it is there
  } kLeft[] = {{"SET app.tenant = '7'",
                "SELECT 1 / (current_setting('app.tenant', true) IS DISTINCT FROM "
                "'7')::integer"},
               {"SET statement_timeout = 5000",
                "SELECT 1 / (current_setting('statement_timeout') = "
                "'0')::integer"},
               {"SET default_transaction_read_only = on",
                "SELECT 1 / (current_setting('default_transaction_"
                "read_only') = 'off')::integer"},
               {"DECLARE c CURSOR WITH HOLD FOR SELECT 1",
                "SELECT 1 / (count(*) = 0)::integer FROM "
                "pg_cursors WHERE is_holdable"},
               {"PREPARE p AS SELECT 1",
                "SELECT 1 / (count(*) = 0)::integer FROM pg_prepared_statements "
                "WHERE from_sql"},
               {"PREPARE kob_p AS SELECT 1",
                "SELECT 1 / (count(*) = 0)::integer FROM pg_prepared_statements "
                "WHERE from_sql"},
               {"LISTEN news",
                "SELECT 1 / (count(*) = 0)::integer FROM pg_listening_channels() c WHERE c = "
                "'news'"}};
  // Chosen through the library and not by SQL, so it has to survive all the switches below. It is
  // checked at the end.
  ASSERT_EQ(GX_connection_set_isolation_level(login_, 5), 0) << why();
  for (const auto& [left, is_gone] : kLeft) {
    SCOPED_TRACE(left);
    ASSERT_EQ(act_as(anna_), 0) << why();
    ASSERT_EQ(run(login_, left), 0) << why();
    // Shows that the question can fail at all. Without this, a query that always succeeds would
    // pass for a clean session.
    EXPECT_NE(run(login_, is_gone), 0);
    ASSERT_EQ(act_as(berta_), 0) << why();
    EXPECT_EQ(run(login_, is_gone), 0) << why();
    ASSERT_EQ(act_as(anna_), 0) << why();
    // Left a second time to try the other way out, back to the login. A cursor or statement of the
    // same name can only be made again because the first one is gone.
    ASSERT_EQ(run(login_, left), 0) << why();
    ASSERT_EQ(GX_connection_restore_primary_session(login_), 0) << why();
    EXPECT_EQ(run(login_, is_gone), 0) << why();
  }
  int32_t level = 0;
  EXPECT_EQ(GX_connection_get_current_isolation_level(login_, &level), 0);
  EXPECT_EQ(level, 5);
}

// Streams stay, and so does what they are set to: for the next one, and whatever SQL takes away.
TEST_F(PostgresqlProxies, GoOnWithAStreamAtAState) {
  // anna was given her rights in SetUp(). berta needs SELECT of her own, since the stream will run
  // with her rights.
  store_.psql("GRANT SELECT ON notes TO " + berta_);
  ASSERT_EQ(act_as(anna_), 0) << why();
  ASSERT_EQ(make_version(login_, "draft", 0), 0) << why();
  ASSERT_EQ(edit(login_, "notes", anna_ + ".draft"), 0) << why();
  GX_VERSIONINFO* version = nullptr;
  ASSERT_EQ(GX_versioninfo_create(&version), 0);
  ASSERT_EQ(GX_version_get_info(login_, (anna_ + ".draft").c_str(), version), 0) << why();
  // The state of the draft after the edit. The row is there and not in DEFAULT, so a stream that
  // lost its state would find nothing.
  int64_t state = 0;
  GX_versioninfo_get_state_id64(version, &state);
  GX_versioninfo_free(version);
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(login_, &stream), 0);
  ASSERT_EQ(GX_stream_set_state64(stream, state, -1, 0), 0);
  char table[] = "notes";
  char* tables[] = {table};
  const GX_SQL_CONSTRUCT_A from = {1, tables, nullptr};
  const char* columns[] = {"name"};
  ASSERT_EQ(GX_stream_query(stream, 1, columns, &from), 0) << why();
  // The query is set up once and only executed again for each role. That fetching gives a row
  // shows that the stream is still at the state.
  for (const std::string& user : {anna_, berta_, anna_}) {
    ASSERT_EQ(act_as(user), 0) << why();
    ASSERT_EQ(GX_stream_execute(stream), 0) << user;
    EXPECT_EQ(GX_stream_fetch(stream), 0) << user;
  }
  // All three take away settings of the session, and DISCARD ALL also its advisory locks. What the
  // stream needs of them has to be back when it is executed next.
  for (const char* sql : {"RESET ALL", "DISCARD ALL", "DO 'BEGIN RESET ALL; END'"}) {
    ASSERT_EQ(run(login_, sql), 0) << why();
    ASSERT_EQ(GX_stream_execute(stream), 0) << sql;
    EXPECT_EQ(GX_stream_fetch(stream), 0) << sql;
    // Looks for the advisory lock that carries the number of the session's own process, which has
    // to be held again after each statement. The session is found by the service's name, because
    // pg_stat_activity shows who has logged in and not the role acted as.
    EXPECT_EQ(number("SELECT count(*) FROM pg_locks WHERE locktype = 'advisory' AND classid = "
                     "7040866 AND objid = pid::oid AND pid IN (SELECT pid FROM pg_stat_activity "
                     "WHERE usename = '" +
                     service_ + "')") > 0,
              true)
        << sql;
  }
  EXPECT_EQ(GX_stream_free(stream), 0);
}

// Rows in a block travel later than they were given.
TEST_F(PostgresqlProxies, WriteWithTheRightsOfWhoHasGivenTheRows) {
  // Now berta and the service may write to `plans` and anna may not. So anna's row would get in if
  // it were sent with the rights of whoever comes next.
  store_.psql("GRANT INSERT ON plans TO " + berta_);
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(login_, &stream), 0);
  const char* columns[] = {"name"};
  // In this write mode a row is only collected, so executing succeeds even for anna, who has no
  // right to insert. The refusal comes when the rows are sent.
  const auto give = [&](const char* name) {
    EXPECT_EQ(GX_stream_insert_table(stream, "plans", 1, columns), 0) << why();
    EXPECT_EQ(GX_stream_set_write_mode(stream, 1), 0);
    EXPECT_EQ(GX_stream_set_string(stream, 1, name), 0);
    EXPECT_EQ(GX_stream_execute(stream), 0) << why();
  };
  const auto restore = [&](const std::string&) {
    // Takes a user only to have the same form as `change`, so that the loop can try both ways of
    // leaving with the same steps.
    return GX_connection_restore_primary_session(login_);
  };
  const auto change = [&](const std::string& user) { return act_as(user); };
  const std::function<int32_t(const std::string&)> kChanges[] = {change, restore};
  for (const auto& leave : kChanges) {
    ASSERT_EQ(act_as(anna_), 0) << why();
    give("hers");
    // Leaving sends the collected rows first, with anna's rights. That fails, and she stays who
    // she is. The second attempt succeeds because the refused row is no longer waiting.
    EXPECT_EQ(leave(berta_), GXE_NO_PERMISSION);
    EXPECT_EQ(user(), anna_);
    EXPECT_EQ(leave(berta_), 0) << why();
    EXPECT_EQ(GX_stream_close(stream, 1), 0);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM plans"), "0");
  }
  ASSERT_EQ(act_as(berta_), 0) << why();
  give("bertas");
  // berta's row is written as she leaves, with her rights. Nothing is left for freeing the stream
  // under anna, who couldn't write it.
  ASSERT_EQ(act_as(anna_), 0) << why();
  EXPECT_EQ(GX_stream_free(stream), 0);
  EXPECT_EQ(store_.psql("SELECT name FROM plans"), "bertas");
}

TEST_F(PostgresqlProxies, AreForWhoMay) {
  const std::string login = user();
  // carl exists, but the service isn't a member of him. "none" can't be a role, as SET ROLE NONE
  // means to have none. For berta a wrong password is refused although the service may act as her
  // without one: a password that is given has to be right.
  const struct {
    std::string user;
    const char* password;
    int32_t status;
    std::string why;
  } refused[] = {{carl_, nullptr, GXE_NO_PERMISSION, "may not act as"},
                 {"none", nullptr, GXE_BAD_LOGIN_USER, "no role"},
                 {"nobody_here", nullptr, GXE_BAD_LOGIN_USER, "no role"},
                 {berta_, "geraten", GXE_DBMS_ERROR, "password authentication failed"}};
  for (const auto& [name, password, status, text] : refused) {
    EXPECT_EQ(act_as(name, password), status) << name;
    EXPECT_THAT(why(), HasSubstr(text));
    // A refused switch has to leave the connection with the user it had.
    EXPECT_EQ(user(), login);
  }
  const char* roles[] = {"reader"};
  // A list of roles and a distinguished name, as in the call below, are other ways to name a proxy
  // that the interface has. For PostgreSQL they are refused and not ignored.
  EXPECT_EQ(
      GX_connection_switch_to_proxy_session(login_, anna_.c_str(), nullptr, roles, 1, nullptr),
      GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_connection_switch_to_proxy_session(login_, nullptr, nullptr, nullptr, 0, "cn=anna"),
            GXE_DBMS_UNSUPPORTED);
  ASSERT_EQ(GX_connection_start_transaction(login_), 0);
  // Refused even for a role that the service may act as. After the rollback switching works again.
  EXPECT_EQ(act_as(anna_), GXE_TRANSACTION_IN_PROGRESS);
  ASSERT_EQ(GX_connection_rollback_transaction(login_), 0);
  EXPECT_EQ(act_as(berta_, "geheim"), 0) << why();
  EXPECT_EQ(user(), berta_);
  EXPECT_EQ(act_as(anna_), 0) << why();  // from one to the next
  EXPECT_EQ(user(), anna_);
}

TEST_F(PostgresqlProxies, LeaveThePool) {
  ASSERT_EQ(GX_connpool_enable(300, 5), 0);
  // The connection of SetUp() was made before the pool was enabled, so the test needs one that is
  // made after it.
  GX_connection_free(login_);
  log_in();
  ASSERT_EQ(act_as(anna_), 0) << why();
  EXPECT_EQ(GX_connection_release_to_pool(login_), GXE_BAD_CONNECTION);
  ASSERT_EQ(GX_connection_restore_primary_session(login_), 0) << why();
  // Being the login again isn't enough: a connection that has acted as somebody else isn't taken
  // into the pool, where the next user would get it.
  EXPECT_EQ(GX_connection_release_to_pool(login_), GXE_BAD_CONNECTION);
  EXPECT_EQ(GX_connpool_disable(), 0);
}

}  // namespace
}  // namespace kob::test
