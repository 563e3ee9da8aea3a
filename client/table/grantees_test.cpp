/*
 * Checks the public grantee functions against a scripted peer: each test writes down the commands
 * and SQL the client has to send, in order, with the answer to each, then calls the functions and
 * compares what they give. pretend() writes the DBMS into the connection's state, so one
 * connection can play several DBMSs in turn while its script simply goes on. A question that is
 * not in the script therefore counts as much as one that is: where a test expects no further SQL,
 * the script just has no step for it.
 */
#include "kob/grantees.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <map>

#include "base/system/dbms.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::Pair;

// Chooses the DBMS by its description alone. The naming rules are put in and marked as known
// because no script here has a step in which the client would ask for them.
void pretend(ScriptedConnection& connection, const WChar* dbms) {
  put(connection.state().release.desc, dbms);
  connection.state().naming_rules = NamingRules::from(6, u"...");
  connection.state().naming_rules.known = true;
}

// Copies the two parallel lists into a map before both are freed, each by its own function. The
// map sorts by name, so tests expect names in byte order and not in the order of the rows.
std::map<std::string, int32_t> privileges(GX_CONNECTION* handle, const char* table) {
  int32_t count = 0, *masks = nullptr;
  char** names = nullptr;
  EXPECT_EQ(GX_table_get_grantee_privilege_list(handle, table, &count, &masks, &names), 0);
  std::map<std::string, int32_t> all;
  for (int32_t i = 0; i < count; ++i) all[names[i]] = masks[i];
  GX_table_free_grantee_list(count, names);
  GX_table_free_privilege_list(masks);
  return all;
}

// A statement that the DBMS refuses, as functions that keep its reason run it.
ScriptedPeer::Steps refuses(const Text& sql, int32_t status, bool is_asked_why = true) {
  // The refusal answers the prepare, so no execution follows. The close at the end leaves the
  // stream usable: TargetsAreAllOrNone goes on with another statement after a refusal and has no
  // second makes_stream().
  ScriptedPeer::Steps steps =
      expects(Command::PrepareSql, kScriptedStream, sql.c_str(), int16_t{0});
  const auto add = [&](const ScriptedPeer::Steps& more) {
    steps.insert(steps.end(), more.begin(), more.end());
  };
  add(sends(status));
  // Both scripts that pass false refuse with GXE_TABLE_NOT_FOUND, a failure after which the client
  // goes on by another way; there it does not fetch the reason.
  if (is_asked_why) {
    add(expects(Command::GetstreamError, kScriptedStream));
    add(sends(0));  // it has nothing more to say
  }
  add(expects(Command::CloseStream, kScriptedStream, 1));
  add(sends(0));
  return steps;
}

// What stands in quotes is compared to the letter, anything else in capitals. Between the questions
// for the number and for the list rights can be given and taken.
TEST(Grantees, RightsAreReadFromTheCatalogue) {
  // `begin` and `end` enclose the condition on the names, the one part that differs between the
  // calls. The doubled and trailing blanks belong to the SQL that is expected.
  const Text begin =
      u"SELECT COUNT (DISTINCT grantee) FROM GRANTED_PRIVILEGES GP WHERE  GP.SCHEMA_NAME = ";
  const Text end = u" AND GP.privilege IN ('SELECT', 'UPDATE', 'INSERT', 'DELETE') ";
  // The mask is a sum of rights: SELECT 2, UPDATE 4, INSERT 8, DELETE 16. So 30 for the second
  // grantee below is all four, and 2 for the first is SELECT alone.
  const Text list =
      u"SELECT   grantee, SUM (priv) FROM   (SELECT  DISTINCT GP.grantee, GP.SCHEMA_NAME, SUM(MAP "
      u"(privilege,'SELECT', 2,'UPDATE', 4,'INSERT', 8,'DELETE', 16, NULL)) priv FROM   (SELECT "
      u"DISTINCT grantee,SCHEMA_NAME,OBJECT_NAME,privilege FROM   GRANTED_PRIVILEGES) GP WHERE  "
      u"GP.SCHEMA_NAME = upper('gis') AND GP.OBJECT_NAME = upper('city') AND GP.privilege "
      u"IN('SELECT', 'UPDATE', 'INSERT', 'DELETE') GROUP BY GP.grantee, GP.SCHEMA_NAME) GROUP BY "
      u"grantee, priv";
  // The number and the list disagree on purpose: 1 is followed by two rows, then 2 by a single
  // row, and the rows decide both times. The third number is 0, and after it no list is asked for
  // at all.
  ScriptedConnection connection(
      {makes_stream(),
       answers(begin + u"upper('gis') AND GP.OBJECT_NAME = upper('city')" + end, {{1}}),
       answers(list, {{u"anna", int64_t{2}}, {u"jörg", int64_t{30}}}),
       answers(begin + u"upper('gis') AND GP.OBJECT_NAME = upper('city')" + end, {{2}}),
       answers(list, {{u"anna", int64_t{2}}}),
       answers(begin + u"'o''x' AND GP.OBJECT_NAME = 'My Table'" + end, {{0}}),
       expects(Command::CloseStream, kScriptedStream, 1), sends(0)});
  pretend(connection, u"SAP HANA");
  EXPECT_THAT(privileges(connection.handle(), "gis.city"),
              ElementsAre(Pair("anna", 2), Pair("jörg", 30)));
  EXPECT_THAT(privileges(connection.handle(), "gis.city"), ElementsAre(Pair("anna", 2)));
  // Quoted parts lose their quotes and keep their case, and the apostrophe is doubled for the SQL
  // literal: "o'x" arrives as 'o''x', without upper().
  EXPECT_TRUE(privileges(connection.handle(), "\"o'x\".\"My Table\"").empty());
}

// A bare name leads to another schema than that of the user.
TEST(Grantees, AreThoseOfTheTableThatTheNameMeans) {
  // The owner that the peer names, Public, must appear in the condition with its capital letter,
  // as the catalogue compares it exactly.
  const Text count =
      u"SELECT COUNT (DISTINCT grantee)::INTEGER FROM pg_catalog.pg_class t JOIN "
      u"pg_catalog.pg_namespace n ON n.oid = relnamespace CROSS JOIN aclexplode(relacl) LEFT JOIN "
      u"pg_catalog.pg_roles r ON r.oid = grantee WHERE nspname = 'Public' AND relname = "
      u"'city' AND privilege_type IN ('SELECT','UPDATE','INSERT','DELETE') AND grantee <> "
      u"relowner AND rolsuper IS NOT TRUE";
  // The owner is asked for before any stream is made, since the name has no schema of its own. The
  // count of 0 then ends the call without a list question.
  ScriptedConnection connection(
      {expects(Command::DbmsTableGetOwner, u"city"), sends(0, u"Public"), makes_stream(),
       answers(count, {{0}}), expects(Command::CloseStream, kScriptedStream, 1), sends(0)},
      {.server = 101000});
  pretend(connection, u"PostgreSQL");
  EXPECT_TRUE(privileges(connection.handle(), "city").empty());
}

// The table may lie in another database. The connection is then back in its own, also after a
// failure.
TEST(Grantees, OfSqlServerAreThoseOfTheTablesDatabase) {
  // Both sums are over distinct values, so a right that two grantors gave to the same principal
  // counts once: SELECT given twice stays 2 and does not become 4, which would read as UPDATE.
  const auto question = [](const Text& table) {
    return u"SELECT  distinct grantee, sum(distinct priv) FROM (SELECT USER_NAME("
           u"grantee_principal_id) grantee, priv = CASE type  WHEN 'SL' THEN 2  WHEN 'UP' THEN 4  "
           u"WHEN 'IN' THEN 8  WHEN 'DL' THEN 16 END FROM  sys.database_permissions where class = "
           u"1 AND  major_id = OBJECT_ID(" +
           table +
           u") AND type in ('SL','UP','DL','IN') AND state IN ('G', 'W')) p GROUP BY grantee";
  };
  const Text version = u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ProductVersion'))";
  // The version is asked for in each call. The second call changes to `sales` before its question,
  // and the reason for the refusal is fetched before the connection goes back to `main`.
  ScriptedConnection connection({makes_stream(), answers(version, {{u"15.0.2"}}),
                                 answers(question(u"'dbo.city'"), {{u"anna", 6}, {u"O'Neil", 2}}),
                                 answers(version, {{u"15.0.2"}}),
                                 expects(Command::DatabaseUse, u"sales"), sends(0),
                                 refuses(question(u"'dbo.[o''x]'"), GXE_DBMS_ERROR),
                                 expects(Command::DatabaseUse, u"main"), sends(0)});
  pretend(connection, u"SQL Server");
  connection.state().dbms_id = kSqlServer;
  // This is the database that the connection has to return to, and the one in which "dbo.city"
  // needs no change.
  connection.state().databases.current = u"main";
  // Capitals sort before small letters, so O'Neil comes first although the peer sent anna first. 6
  // is SELECT and UPDATE, 2 + 4.
  EXPECT_THAT(privileges(connection.handle(), "dbo.city"),
              ElementsAre(Pair("O'Neil", 2), Pair("anna", 6)));
  // Starting from 7 shows that a failing call resets the count itself.
  int32_t count = 7, *masks = nullptr;
  char** names = nullptr;
  EXPECT_EQ(GX_table_get_grantee_privilege_list(connection.handle(), "sales.dbo.\"o'x\"", &count,
                                                &masks, &names),
            GXE_DBMS_ERROR);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(masks, nullptr);
}

// The rows come in another order than the names and without one of them, so each type has to be
// matched by name: DB2 sends O'NEIL before STAFF, yet the group is expected first, and the name
// without a row gets 0.
TEST(Grantees, KindsAreToldInTheOrderOfTheNames) {
  ScriptedConnection connection(
      {makes_stream(),
       answers(u"SELECT RTRIM(AUTHID), AUTHIDTYPE FROM SYSIBMADM.AUTHORIZATIONIDS WHERE AUTHID IN "
               u"( 'staff', 'o''neil', 'nobody')",
               {{u"O'NEIL", u"U"}, {u"STAFF", u"G"}}),
       answers(u"SELECT au.username FROM all_users au WHERE au.username IN ( 'Anna', 'anna') ",
               {{u"Anna"}})});
  const auto kinds = [&](std::vector<const char*> names) {
    int16_t* types = nullptr;
    const auto count = static_cast<int32_t>(names.size());
    EXPECT_EQ(GX_table_get_grantee_types(connection.handle(), count, names.data(), &types), 0);
    // For SQLite the call succeeds with no list while `count` is 1. Without the test for null the
    // range would run from a null pointer to one element behind it.
    const std::vector<int16_t> all(types, types ? types + count : types);
    GX_table_free_grantee_type_list(types);
    return all;
  };
  pretend(connection, u"DB2");
  EXPECT_THAT(kinds({"staff", "o'neil", "nobody"}),
              ElementsAre(GX_GRANTEE_GROUP, GX_GRANTEE_USER, 0));
  pretend(connection, u"Oracle");
  // Oracle is asked for users only, and a name without a row is taken for a role. The comparison
  // is exact here: the row Anna makes the quoted name a user and leaves the plain anna a role.
  EXPECT_THAT(kinds({"\"Anna\"", "anna"}), ElementsAre(GX_GRANTEE_USER, GX_GRANTEE_ROLE));
  pretend(connection, u"PostgreSQL");
  EXPECT_THAT(kinds({"public"}), ElementsAre(GX_GRANTEE_ROLE));  // nobody is asked
  pretend(connection, u"SQLite");
  EXPECT_TRUE(kinds({"anna"}).empty());
}

// SYS, sysman, DBA and SYSSSO are sent by the peer and must not come out, whatever their case.
// PUBLIC is the opposite case on Oracle: no row has it, and it is in the list all the same.
TEST(Grantees, TargetsLeaveOutTheDbmsItself) {
  ScriptedConnection connection(
      {makes_stream(),
       answers(u"SELECT USERNAME FROM ALL_USERS", {{u"ANNA"}, {u"SYS"}, {u"sysman"}}),
       answers(u"SELECT ROLE FROM DBA_ROLES", {{u"READER"}, {u"DBA"}}),
       answers(u"SELECT name, subtype$  FROM sysobjects WHERE type$ = 'UR'",
               {{u"ANNA", u"USER"}, {u"PUBLIC", u"ROLE"}, {u"SYSSSO", u"USER"}, {u"X", u"?"}})});
  const auto targets = [&] {
    char** names = nullptr;
    int32_t *types = nullptr, count = 0;
    EXPECT_EQ(GX_connection_get_grantee_targets(connection.handle(), &names, &types, &count), 0);
    std::map<std::string, int32_t> all;
    for (int32_t i = 0; i < count; ++i) all[names[i]] = types[i];
    GX_connection_free_grantee_targets(count, names, types);
    return all;
  };
  pretend(connection, u"Oracle");
  EXPECT_THAT(targets(), ElementsAre(Pair("ANNA", 1), Pair("PUBLIC", 6), Pair("READER", 2)));
  pretend(connection, u"Dameng");
  // PUBLIC is sent as a ROLE but told as 6, not as the 2 of other roles. The subtype "?" is none
  // that is known, and its name stays in the list as 7.
  EXPECT_THAT(targets(), ElementsAre(Pair("ANNA", 1), Pair("PUBLIC", 6), Pair("X", 7)));
  pretend(connection, u"SQLite");
  // An unsupported DBMS sends nothing, so the script needs no step for this call; the 3 must still
  // become 0.
  WChar** names = nullptr;
  int32_t *types = nullptr, count = 3;
  EXPECT_EQ(GX_connection_get_grantee_targetsW(connection.handle(), &names, &types, &count),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(count, 0);
}

// Catalogues that a user may not see tell nobody, but any other failure leaves no half a list.
TEST(Grantees, TargetsAreAllOrNone) {
  const auto db2 = [](const char* catalogue) {
    return u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT." + *widen(catalogue);
  };
  // DBA_ROLES is refused as not found, so the client turns to the two narrower questions and
  // collects from both. For DB2 two catalogues answer before the third fails for another reason,
  // so there are already names that must be thrown away.
  ScriptedConnection connection(
      {makes_stream(), answers(u"SELECT USERNAME FROM ALL_USERS", {{u"ANNA"}}),
       refuses(u"SELECT ROLE FROM DBA_ROLES", GXE_TABLE_NOT_FOUND, false),
       answers(u"SELECT GRANTED_ROLE FROM USER_ROLE_PRIVS", {{u"READER"}}),
       answers(u"SELECT DISTINCT grantee FROM   user_tab_privs utp, all_users au WHERE  "
               u"utp.grantee <> 'PUBLIC' AND utp.grantee = au.username(+) AND au.username IS NULL",
               {{u"READER"}, {u"EDITOR"}}),
       answers(db2("COLAUTH"), {{u"STAFF  ", u"G"}, {u"PUBLIC *", u" "}}),
       answers(db2("DBAUTH"), {{u"STAFF", u"G"}, {u"STAFF", u"R"}}),
       refuses(db2("INDEXAUTH"), GXE_DBMS_ERROR)});
  WChar** names = nullptr;
  int32_t *types = nullptr, count = 0;
  const auto ask = [&] {
    return GX_connection_get_grantee_targetsW(connection.handle(), &names, &types, &count);
  };
  pretend(connection, u"Oracle");
  ASSERT_EQ(ask(), GXE_SUCCESS);
  std::map<Text, int32_t> all;
  for (int32_t i = 0; i < count; ++i) all[names[i]] = types[i];
  // The map would hide a name that is listed twice, so the count is compared too. READER comes
  // from both of the narrower questions, yet ANNA, EDITOR, PUBLIC and READER make 4.
  EXPECT_EQ(count, 4);
  EXPECT_THAT(all, ElementsAre(Pair(u"ANNA", 1), Pair(u"EDITOR", 2), Pair(u"PUBLIC", 6),
                               Pair(u"READER", 2)));
  GX_connection_free_grantee_targetsW(count, names, types);
  pretend(connection, u"DB2");
  // `names` and `types` still hold the addresses of the freed Oracle lists, so the null pointers
  // expected below also show that the call overwrites them.
  EXPECT_EQ(ask(), GXE_DBMS_ERROR);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(names, nullptr);
  EXPECT_EQ(types, nullptr);
}

// On SQL Server a table that the engine's procedure fills has the principals. Where it could not,
// no table stays that would tell the next caller of nobody.
TEST(Grantees, TargetsComeFromTheUserList) {
  // The name carries process, thread, host, instance and database, so the calls must run on the
  // thread that builds it here. In brackets a closing bracket is doubled: the instance in]st
  // becomes in]]st. The leading ## makes it a global temporary table on SQL Server.
  const Text table = u"[##GX_user_list_" +
                     *widen(std::to_string(getpid()) + "_" + std::to_string(gettid())) +
                     u"_db-host/in]]st_my-gis]";
  const auto instance =
      answers(u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('InstanceName'))", {{u"in]st"}});
  const auto no_list = refuses(u"SELECT user_name, type from " + table, GXE_TABLE_NOT_FOUND, false);
  const auto makes_list =
      runs(u"CREATE TABLE " + table + u" (user_name NVARCHAR(128), type varchar(1))");
  const Text fill = u"INSERT INTO " + table + u" EXECUTE [my-kob].KOB_get_user_list";
  // The first call finds no table, makes one, cannot fill it and drops it. The second therefore
  // starts from the beginning, with the instance and the missing table, and reads the rows only
  // after the fill has succeeded.
  ScriptedConnection connection(
      {makes_stream(), instance, no_list, makes_list, refuses(fill, GXE_DBMS_ERROR),
       runs(u"DROP TABLE " + table), instance, no_list, makes_list, runs(fill),
       answers(u"select user_name, type from " + table,
               {{u"anna", u"S"}, {u"staff", u"G"}, {u"public", u"R"}, {u"##agent", u"S"}})});
  pretend(connection, u"SQL Server");
  Connection& state = connection.state();
  state.dbms_id = kSqlServer;
  state.has_engine_tables = true;
  state.instance_release.release = 104012;
  // The database and the host go into the table's name, and the administrator is the schema in
  // front of the procedure.
  state.databases.current = u"my-gis";
  state.facts.dbms_host = u"db-host";
  state.facts.administrator = u"my-kob";
  WChar** names = nullptr;
  int32_t *types = nullptr, count = 0;
  const auto ask = [&] {
    return GX_connection_get_grantee_targetsW(connection.handle(), &names, &types, &count);
  };
  EXPECT_EQ(ask(), GXE_DBMS_ERROR);
  // The DROP that succeeds after the failed fill must not wipe out the error of the fill.
  EXPECT_EQ(state.error.kob_error, GXE_DBMS_ERROR);
  ASSERT_EQ(ask(), 0);
  ASSERT_EQ(count, 3);
  // S is a user, G a group, and public is 6 again. ##agent was sent as a fourth row and is left
  // out, hence the count of 3.
  EXPECT_THAT(std::vector<int32_t>(types, types + count), ElementsAre(1, 4, 6));
  GX_connection_free_grantee_targetsW(count, names, types);
}

// Each question ends with the link, wherever it breaks, and gives nothing.
TEST(Grantees, AreNobodyOnALostLink) {
  // The number is answered with 1, so the client goes on to ask for the list, for which there is
  // no step. That makes even the uncut script end in a lost link.
  const ScriptedPeer::Steps whole = [] {
    ScriptedPeer::Steps steps = makes_stream();
    for (const ScriptedPeer::Step& step :
         answers(u"SELECT COUNT (DISTINCT grantee) FROM GRANTED_PRIVILEGES GP WHERE  "
                 u"GP.SCHEMA_NAME = upper('g') AND GP.OBJECT_NAME = upper('t') AND GP.privilege IN "
                 u"('SELECT', 'UPDATE', 'INSERT', 'DELETE') ",
                 {{1}}))
      steps.push_back(step);
    return steps;
  }();
  // Each round keeps only the first `length` steps, from none at all up to the whole script, so
  // the link breaks once at every point. `<=` includes the round without a cut.
  for (size_t length = 0; length <= whole.size(); ++length) {
    ScriptedConnection connection({{whole.begin(), whole.begin() + static_cast<long>(length)}});
    pretend(connection, u"SAP HANA");
    int32_t count = 7, *masks = nullptr;
    WChar** names = nullptr;
    EXPECT_LT(
        GX_table_get_grantee_privilege_listW(connection.handle(), u"g.t", &count, &masks, &names),
        0)
        << length;
    EXPECT_EQ(count, 0);
    EXPECT_EQ(names, nullptr);
    connection.server.finish();
  }
}

}  // namespace
}  // namespace kob
