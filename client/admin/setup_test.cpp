// Set-up checks against DBMSs that are not here: what they answer, and what must come of it.
#include "kob/setup.h"

#include <gtest/gtest.h>

#include "base/protocol/instance_record.h"
#include "base/system/dbms.h"
#include "base/system/host.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"
#include "tests/support/temp_folder.h"

namespace kob {
namespace {

using Steps = ScriptedPeer::Steps;

// Plays the scripts one after the other. An empty script adds no step, so optional parts can be
// joined without a special case.
Steps join(std::initializer_list<Steps> all) {
  Steps joined;
  for (const Steps& steps : all) joined.insert(joined.end(), steps.begin(), steps.end());
  return joined;
}

// A statement that holds these words.
Steps prepares(const Text& words) {
  // The words are captured by value because the step runs later, when the client's request arrives
  // and the argument may be gone. A statement without them fails the test with both texts in the
  // output, and GXE_FAILED then stops the script from going on as if the right question had been
  // asked.
  const auto read = by([words](CHANLSYS* channel) {
    WChar* sql = nullptr;
    const int32_t status = CH_read_dynamic_string(channel, &sql);
    const bool is_there = !status && view(sql).find(words) != TextView::npos;
    EXPECT_TRUE(is_there) << *narrow(words) << " is not in: " << *narrow(view(sql));
    std::free(sql);
    return is_there ? GXE_SUCCESS : GXE_FAILED;
  });
  return expects(Command::PrepareSql, kScriptedStream, read, int16_t{0});
}
// The client closes its stream after a question, whether it was answered or refused, so scripts
// that don't use says or refuses must end with this themselves.
Steps ends() {
  return join({expects(Command::CloseStream, kScriptedStream, 1), sends(0)});
}
// Takes the whole exchange from answers but swaps in the reading step of prepares, so that a part
// of the statement is enough to match. Index 2 is the step after the command and the stream in
// expects. If either script gets another step before it, this index has to move as well.
Steps says(const Text& words, const std::vector<ScriptedRow>& rows) {
  Steps steps = answers(words, rows);
  steps[2] = prepares(words)[2];
  return steps;
}
// The order is that of a failed question in the client: the prepare fails, the reason is fetched
// from the stream, and only then is the stream closed. 942 is the DBMS's own error number, which
// tests find again in messages and in the connection's error record. A state is needed only where
// the check tells failures apart by it.
Steps refuses(const Text& words, const WChar* message = u"no", const WChar* state = u"") {
  return join({prepares(words), sends(GXE_DBMS_ERROR),
               expects(Command::GetstreamError, kScriptedStream),
               sends(GXE_DBMS_ERROR, 942, message, state), ends()});
}
Steps names(Command question, const WChar* name) {
  return join({expects(question), sends(name)});
}

// A connection whose stream rests already, and whose user is the engine's administrator.
class Dbms : public ScriptedConnection {
 public:
  // The stream is made and freed in the body, so the questions of a script need no steps for
  // making one. The DBMS's id and properties follow as the first answer, which means that a check
  // has to ask for them before anything in the script.
  Dbms(int32_t id, int64_t properties, const Steps& script)
      : ScriptedConnection({makes_stream(), ends(), expects(Command::GetDbmsInfo),
                            sends(0, id, properties), script}) {
    GX_STREAM* stream = nullptr;
    EXPECT_EQ(GX_stream_create(handle(), &stream), 0);
    EXPECT_EQ(GX_stream_free(stream), 0);
    // These are set in the client directly, so that no script has to answer for them. Tests that
    // need another user or database change the state after construction.
    state().dbms_id = id;
    state().is_admin = 1;
    state().facts.administrator = u"KOB";
    state().databases = {u"kob", u"kob", u"kob"};
    state().naming_rules.known = true;
  }
};

// Both numbers start at 99, so that an output which a check never writes can't pass for a 0, 1 or
// -1.
struct Answer {
  int32_t status = 99, answer = 99;
  std::string message;
};
// The options go between the connection and the two outputs, so one helper serves checks with an
// option and those without. The message is copied before it is freed, which lets an Answer outlive
// its connection. A check that gives no message leaves the text empty.
template <class Check, class... Options>
Answer ask(const Dbms& dbms, Check&& check, Options... options) {
  Answer a;
  char* message = nullptr;
  a.status = check(dbms.handle(), options..., &a.answer, &message);
  if (message) a.message = message;
  GX_connection_free_infoMessage(message);
  return a;
}

// The 1 is widened before the shift because properties go beyond 32 bits, as in bit(47). The count
// starts at 0, as in DbmsInfo::has_any.
constexpr int64_t bit(int n) {
  return int64_t{1} << n;
}

// --- Privileges ---

TEST(SetupPrivileges, AreWhatTheDbmsSays) {
  // With this script a check has to decide from the id and the properties alone, as any further
  // question would find no step.
  const Steps nothing;
  // The start of an upgrade check that goes down to single tables. The owner o'neil comes from the
  // DBMS and returns in later statements as 'o''neil', so these steps fail if a name is put into
  // SQL without doubling its quotes.
  const Steps hana = join(
      {says(u"'CATALOG READ'", {{1}}), says(u"'DATA ADMIN'", {{1}}),
       says(u"SELECT DISTINCT owner", {{u"o'neil"}}),
       says(u"table_name FROM KOB.MVL_TABLE_REGISTRY WHERE owner = 'o''neil'", {{u"t'1"}, {u"t2"}}),
       says(u"schema_name = 'o''neil'", {{3}})});
  struct Case {
    int32_t dbms;
    int64_t properties;
    int32_t option;
    Steps script;
    int32_t status;
    const char* message;
  };
  // A refused question gives no message on either DBMS, because it doesn't prove that a privilege
  // is missing; PostgreSQL then reports GXE_FAILED, while HANA passes GXE_DBMS_ERROR on. In the
  // HANA upgrade, table t'1 has 4 privileges and passes, t2 has 3 and is the one named in the
  // advice. For the schema of anna, 10 are too few, whereas 11 are enough in the test of broken
  // links below.
  const Case cases[] = {
      {kPostgresql, 0, 1, says(u"rolname = current_user", {{1}}), 0, ""},
      {kPostgresql, 0, 1, says(u"rolsuper", {{0}}), GXE_ADMIN_NEEDS_PRIVILEGES, "super user"},
      {kPostgresql, 0, 1, refuses(u"rolsuper"), GXE_FAILED, ""},
      {kPostgresql, bit(38), 1, nothing, 0, ""},
      {kDb2, 0, 4, says(u"SYSCAT.DBAUTH", {{0}}), GXE_ADMIN_NEEDS_PRIVILEGES, "DBADM"},
      {kInformix, 0, 1, says(u"'extend'", {{0}}), GXE_ADMIN_NEEDS_PRIVILEGES, "EXTEND role"},
      {kInformix, 0, 2, says(u"usertype = 'D'", {{0}}), GXE_ADMIN_NEEDS_PRIVILEGES, "DBA "},
      {kInformix, 0, 3, nothing, 0, ""},
      {kHana, 0, 1, says(u"'CATALOG READ'", {{0}}), GXE_ADMIN_NEEDS_PRIVILEGES, "CATALOG READ"},
      {kHana, 0, 1, refuses(u"'CATALOG READ'"), GXE_DBMS_ERROR, ""},
      {kHana, bit(47), 1,
       join({says(u"'CATALOG READ'", {{1}}), says(u"'ACQUIRE_APP", {{1}}),
             says(u"'RELEASE_APP", {{0}})}),
       GXE_ADMIN_NEEDS_PRIVILEGES, "GRANT EXECUTE"},
      {kHana, 0, 2, join({hana, says(u"object_name = 't''1'", {{4}}), says(u"'t2'", {{3}})}),
       GXE_ADMIN_NEEDS_PRIVILEGES, "privileges on table o'neil.t2 for"},
      {kHana, bit(46), 2,
       join({says(u"'CATALOG READ'", {{1}}), says(u"SELECT DISTINCT owner", {{u"anna"}}),
             says(u"object_type = 'SCHEMA'", {{10}})}),
       GXE_ADMIN_NEEDS_PRIVILEGES, "privileges on Schema anna for"},
      {kTeradata, 0, 1, nothing, GXE_NOT_IMPLEMENTED, ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(std::to_string(c.dbms) + ", " + c.message);
    const Dbms dbms(c.dbms, c.properties, c.script);
    const Answer a = ask(dbms, GX_connection_has_setup_privileges, c.option);
    EXPECT_EQ(a.status, c.status);
    // The answer is 1 just when the status is 0, so a missing privilege and a failed question both
    // give 0 and differ by status alone.
    EXPECT_EQ(a.answer, !c.status);
    // An empty expected text is found in any message, so the next check is the one that demands
    // silence for those cases.
    EXPECT_NE(a.message.find(c.message), std::string::npos) << a.message;
    EXPECT_EQ(a.message.empty(), !*c.message);
  }
}

TEST(SetupPrivileges, OracleTellsWhatToGrant) {
  const Steps anna = names(Command::GetDbUserName, u"ANNA"),
              kob = names(Command::GetDbUserName, u"KOB");
  {
    // The advice lists seven privileges and the DBMS counts 6. A count doesn't tell which one is
    // missing, so all seven are named, even those the user has. The parenthesis after 'UTL_RAW' in
    // the expected words makes it the last package in the list, so DBMS_CRYPTO isn't asked for
    // here.
    const Dbms dbms(kOracle, bit(37),
                    join({anna, says(u"user_sys_privs", {{6}}), says(u"'UTL_RAW')", {{6}})}));
    EXPECT_EQ(ask(dbms, GX_connection_has_setup_privileges, 1).message,
              "To create a mapvault in Oracle, the following additional permissions need to be "
              "granted to the ANNA user:\n\nGRANT CREATE SESSION,\n  CREATE VIEW,\n  CREATE "
              "TABLE,\n  CREATE TRIGGER,\n  CREATE PROCEDURE,\n  CREATE SEQUENCE,\n  CREATE TYPE "
              "\nTO ANNA;\n\n");
  }
  {  // all but a package, which only the administrator needs
    // The 20 system privileges are enough, so the message starts with the packages and has no part
    // about the others. Of the packages 6 are too few, and since the count doesn't say which is
    // missing, the grants for public and for kob are all listed.
    const Dbms dbms(kOracle, 0,
                    join({kob, says(u"'CREATE LIBRARY'", {{20}}), says(u"'DBMS_CRYPTO'", {{6}})}));
    const Answer a = ask(dbms, GX_connection_has_setup_privileges, 2);
    EXPECT_EQ(a.status, GXE_ADMIN_NEEDS_PRIVILEGES);
    EXPECT_TRUE(a.message.starts_with("To create a mapvault in Oracle, grant EXECUTE"))
        << a.message;
    EXPECT_TRUE(
        a.message.ends_with("ON UTL_RAW TO public;\n  GRANT EXECUTE ON DBMS_CRYPTO TO kob;\n\n"));
  }
  {  // types need no library where the DBMS brings it
    // The expected words hold two neighbours of the list, so a CREATE LIBRARY between them would
    // break the match. With this property, counts of 12 and 5 are enough.
    const Dbms dbms(kOracle, bit(37),
                    join({anna, says(u"'CREATE INDEXTYPE','CREATE PUBLIC", {{12}}),
                          says(u"'DBMS_CRYPTO'", {{5}})}));
    EXPECT_EQ(ask(dbms, GX_connection_has_setup_privileges, 5).status, 0);
  }
  {  // a question that fails says nothing about packages
    // With 7 the system privileges are complete, so the status comes from the refused question
    // alone. Advice here would send the user to grant what may be there already.
    const Dbms dbms(kOracle, 0,
                    join({anna, says(u"user_sys_privs", {{7}}), refuses(u"all_tab_privs")}));
    const Answer a = ask(dbms, GX_connection_has_setup_privileges, 1);
    EXPECT_EQ(a.status, GXE_FAILED);
    EXPECT_EQ(a.message, "");
  }
  // The name is the only step, so the check has to stop at the wrong owner before it asks about
  // privileges.
  const Dbms dbms(kOracle, 0, anna);  // the tables are those of kob
  EXPECT_EQ(ask(dbms, GX_connection_has_setup_privileges, 2).status, GXE_BAD_LOGIN_USER);
}

TEST(SetupPrivileges, OfSqlServer) {
  // Named by what the DBMS answers: member and none for the server's administrators, no_owner for
  // the owners of the database. The cases join them in the order in which the check asks, from the
  // strongest right to the weakest.
  const Steps member = says(u"'sysadmin'", {{1}}), none = says(u"'sysadmin'", {{0}}),
              no_owner = says(u"'db_owner'", {{0}}), kob = names(Command::GetDbUserName, u"kob");
  struct Case {
    int64_t properties;
    int32_t option;
    Steps script;
    int32_t status;
    const char* message;
  };
  // A member of sysadmin may install at once, but for an upgrade the login counts as well: KOB is
  // turned down and sa is not. Without sysadmin, an upgrade depends on the registries found: 2
  // give GXE_FAILED, while with 1 the owner of the database may do it. An installation by somebody
  // else needs the user kob with a login mapped to it, and then the single permissions; anna is
  // turned down by name before those are asked for.
  const Case cases[] = {
      {0, 1, member, 0, ""},
      {0, 2, join({member, says(u"ORIGINAL_LOGIN", {{u"KOB"}})}), GXE_ADMIN_NEEDS_PRIVILEGES,
       "to upgrade"},
      {0, 2, join({member, says(u"ORIGINAL_LOGIN", {{u"sa"}})}), 0, ""},
      {0, 2, join({none, says(u"KOB_table_registry", {{2}})}), GXE_FAILED, "to upgrade"},
      {0, 2, join({none, says(u"KOB_table_registry", {{1}}), says(u"'db_owner'", {{1}})}), 0, ""},
      {0, 1, join({none, no_owner, kob, says(u"N'kob'", {{0}})}), GXE_KOB_LOGIN_NOT_MAPPED, ""},
      {0, 1,
       join({none, no_owner, kob, says(u"N'kob'", {{1}}), says(u"snapshot", {{0}}),
             says(u"IN ('ALTER')", {{0}})}),
       GXE_ADMIN_NEEDS_PRIVILEGES, "GRANT ALTER \nTO kob;"},
      {bit(23), 1,
       join({none, no_owner, kob, says(u"N'kob'", {{1}}), says(u"VIEW DATABASE STATE", {{5}})}), 0,
       ""},
      {0, 1, join({none, no_owner, names(Command::GetDbUserName, u"anna")}),
       GXE_ADMIN_NEEDS_PRIVILEGES, "to install"},
  };
  for (const Case& c : cases) {
    const Dbms dbms(kSqlServer, c.properties, c.script);
    const Answer a = ask(dbms, GX_connection_has_setup_privileges, c.option);
    EXPECT_EQ(a.status, c.status);
    EXPECT_NE(a.message.find(c.message), std::string::npos) << a.message;
    EXPECT_EQ(a.message.empty(), !*c.message);
  }
}

// --- Configuration ---

TEST(SetupConfiguration, OfOracle) {
  // Written out because this statement is only prepared, never fetched from. The answer to the
  // prepare has to describe its one column, a string of 64, and the stream is closed right after.
  const Steps package =
      join({prepares(u"ST_GEOM_UTIL"), sends(0, by([](CHANLSYS* c) {
                                               GX_COLUMN_DEF column{};
                                               column.kob_type = GX_STRING_TYPE;
                                               column.size = 64;
                                               return CH_write_column_def(c, 1, &column);
                                             })),
            ends()});
  const Steps is_set_up = join({expects(Command::ConnectionIsMVL, 1), sends(0, 1)});
  {
    // The library's own complaint and the missing row in SERVER_CONFIG are both findings, so the
    // check goes on after the first and numbers them in one message. The status stays 0, since the
    // check itself worked; the answer of 1 says that there is something to read.
    const Dbms dbms(kOracle, 0,
                    join({package, says(u"ST_GEOM_UTIL", {{u"Incompatible. Old"}}), is_set_up,
                          says(u"KOB.SERVER_CONFIG", {})}));
    const Answer a = ask(dbms, GX_connection_check_setup_configuration, 1);
    EXPECT_EQ(a.status, 0);
    EXPECT_EQ(a.answer, 1);
    EXPECT_TRUE(a.message.starts_with("1. Incompatible. Old \n 2. The value of")) << a.message;
  }
  {
    // Each refusal leads to the next question: the package, then the library's version, then the
    // path under which the library is registered, which the message quotes. The connection isn't
    // set up yet, so SERVER_CONFIG isn't asked for.
    const Dbms dbms(kOracle, 0,
                    join({refuses(u"ST_GEOM_UTIL"), refuses(u"getLibraryVersion"),
                          says(u"FILE_SPEC", {{u"/lib/x.so"}}),
                          expects(Command::ConnectionIsMVL, 1), sends(0, 0)}));
    const Answer a = ask(dbms, GX_connection_check_setup_configuration, 1);
    EXPECT_EQ(a.answer, 1);
    EXPECT_NE(a.message.find("set to \"/lib/x.so\". Refer"), std::string::npos) << a.message;
  }
  {  // nothing is made, and nothing told, after the connection was lost
    // Other refusals make the check try the next question, but this status has to end it at once.
    // The answer of -1 says that nothing was found out, as opposed to 0 for no findings.
    const Dbms dbms(kOracle, 0,
                    join({prepares(u"ST_GEOM_UTIL"), sends(GXE_DBMS_UNREACHABLE),
                          expects(Command::GetstreamError, kScriptedStream),
                          sends(GXE_DBMS_UNREACHABLE, 3113, u"end-of-file", u""), ends()}));
    const Answer a = ask(dbms, GX_connection_check_setup_configuration, 1);
    EXPECT_EQ(a.status, GXE_DBMS_UNREACHABLE);
    EXPECT_EQ(a.answer, -1);
    EXPECT_EQ(a.message, "");
  }
  // With this property the library isn't looked at, so the first step is already the question
  // whether the connection is set up.
  const Dbms dbms(kOracle, bit(33), join({expects(Command::ConnectionIsMVL, 1), sends(0, 0)}));
  EXPECT_EQ(ask(dbms, GX_connection_check_setup_configuration, 1).answer, 0);
}

TEST(SetupConfiguration, OfPostgresql) {
  struct Case {
    int64_t properties;
    int32_t option;
    Steps script;
    int32_t status, state;
    const char* message;
  };
  // The pieces of a trial: no C function is known and the name is free in public, so the check
  // makes one there, calls it and drops it. Making and dropping are each prepared and executed on
  // a stream of their own.
  const Steps missing = join({says(u"lanname = 'c'", {}), says(u"'public'", {{0}})}),
              made = join({prepares(u"CREATE FUNCTION public"), sends(0, int16_t{0}),
                           expects(Command::ExecuteSql, kScriptedStream), sends(0), ends()}),
              dropped = join({prepares(u"DROP FUNCTION public"), sends(0, int16_t{0}),
                              expects(Command::ExecuteSql, kScriptedStream), sends(0), ends()});
  const Case cases[] = {
      {0, 7, says(u"'geometry' AND typtype = 'b'", {{1}}), 0, 0, "Creating PostGIS-only"},
      {0, 7, says(u"'geometry'", {}), 0, 0, "not enabled"},
      {bit(27), 1, says(u"'geometry'", {}), 0, 0, "Creating PostGIS extension and"},
      {0, 7, refuses(u"'geometry'", u"gone", u"now"), GXE_DBMS_ERROR, -1,
       "kob_err=-51, ext_err=942 \n [gone]\n [now]"},
      {0, 1,
       join({says(u"lanname = 'c'", {{u"kob"}}), says(u"SELECT \"kob\".ST_Geo", {{u"1.30.5.12"}})}),
       0, 0, ""},
      {0, 1,
       join({says(u"lanname = 'c'", {{u"My types"}}),
             says(u"SELECT \"My types\".ST_Geo", {{u"1.30.5.11"}})}),
       0, GXE_ST_GEOMETRY_OTHER_RELEASE, "expected: 1.30.5.12, found: 1.30.5.11"},
      // Somebody's own: it is neither called nor replaced.
      {0, 1, join({says(u"lanname = 'c'", {}), says(u"'public'", {{1}})}), 0,
       GXE_ST_GEOMETRY_CHECK_FAILED, ""},
      {0, 1,
       join({missing, made, refuses(u"SELECT public.", u"a version mismatch", u"SQLSTATE=XX000"),
             dropped}),
       0, GXE_ST_GEOMETRY_OTHER_DATABASE, ""},
      {0, 1,
       join({missing, refuses(u"CREATE FUNCTION", u"no file \"ST_Geometry\"", u"SQLSTATE=58P01")}),
       0, GXE_ST_GEOMETRY_NO_ACCESS, ""},
      {0, 3, join({says(u"'kob'", {{1}}), says(u"kob.st_pixgrid", {{101000}})}), 0, 0, ""},
      {0, 3, join({says(u"'kob'", {{0}}), refuses(u"CREATE FUNCTION kob.")}), 0, 1,
       "You must copy"},
  };
  for (const Case& c : cases) {
    // The index is the only name these cases have, as many of them share an empty message. It is
    // right only while c is a reference into the array.
    SCOPED_TRACE(std::to_string(&c - cases));
    const Dbms dbms(kPostgresql, c.properties, c.script);
    const Answer a = ask(dbms, GX_connection_check_setup_configuration, c.option);
    EXPECT_EQ(a.status, c.status);
    EXPECT_EQ(a.answer, c.state);
    EXPECT_NE(a.message.find(c.message), std::string::npos) << a.message;
    EXPECT_EQ(a.message.empty(), !*c.message);
  }
}

// The check succeeds, and what it has found is a failure whose reason can be asked for.
TEST(SetupConfiguration, OfPostgresqlTellsTheDbmssReason) {
  // The reason was given on a stream that is closed by the time the test asks for it. 942 and the
  // text can therefore come only from the connection, where the check has to leave them although
  // it returns 0.
  const Dbms dbms(kPostgresql, 0,
                  join({says(u"lanname = 'c'", {}), says(u"'public'", {{0}}),
                        refuses(u"CREATE FUNCTION", u"no file \"st_geometry\"", u"SQLSTATE=58P01"),
                        expects(Command::GetConnectionError), sends(0)}));
  const Answer a = ask(dbms, GX_connection_check_setup_configuration, 1);
  EXPECT_EQ(a.status, 0);
  EXPECT_EQ(a.answer, GXE_ST_GEOMETRY_NO_ACCESS);
  GX_ERROR error{};
  EXPECT_EQ(GX_connection_get_ext_errorW(dbms.handle(), &error), 0);
  EXPECT_EQ(error.ext_error, 942);
  EXPECT_EQ(view(error.err_msg1), u"no file \"st_geometry\"");
}

TEST(SetupConfiguration, OfOraclesSingleUsers) {
  const Steps anna = names(Command::GetDbUserName, u"anna"),
              kob = names(Command::GetDbUserName, u"KOB");
  const auto check = GX_connection_check_user_schema_configuration;
  {
    // The columns are major, minor, bugfix and release, in the order ask_release_of reads them.
    // The release packs the other three: 12.0.3 is 12 * 10000 + 0 * 1000 + 3 = 120003. It is too
    // old for a user's schema to be upgraded, while 12.1.0 in the next block is accepted.
    const Dbms dbms(kOracle, 0, join({anna, says(u"FROM KOB.version", {{12, 0, 3, 120003}})}));
    const Answer a = ask(dbms, check, 1);
    EXPECT_EQ(a.answer, -1);
    EXPECT_TRUE(a.message.starts_with("Cannot upgrade a user schema")) << a.message;
  }
  {
    const Dbms dbms(kOracle, 0, join({anna, says(u"FROM KOB.version", {{12, 1, 0, 121000}})}));
    EXPECT_EQ(ask(dbms, check, 1).answer, 0);
  }
  {  // who doesn't own the tables is told so, and that is the answer
    // GX_connection_has_setup_privileges returns GXE_BAD_LOGIN_USER for the same user. Here the
    // status is 0, and only the answer and the message tell of it.
    const Dbms dbms(kOracle, 0, anna);
    const Answer a = ask(dbms, check, 2);
    EXPECT_EQ(a.status, 0);
    EXPECT_EQ(a.answer, -1);
    EXPECT_EQ(a.message, "User must be schema owner \"kob\" to upgrade a mapvault.");
  }
  // Whoever sets up a schema of his own chooses its name.
  GX_INSTANCEINFO instances[2]{};
  // The second name would end the identifier at its dot and turn the rest of the statement into a
  // comment if it weren't quoted. The main schema KOB is in the list too, but no step answers a
  // question about its release, so the check has to pass over it.
  put(instances[0].name, u"KOB");
  put(instances[1].name, u"x.version --");
  instances[1].instance_id = 7;
  // The step that writes the list refers to instances, so they are declared before the connection
  // and outlive it.
  const Dbms dbms(
      kOracle, 0,
      join({kob, expects(Command::InstanceGetList),
            sends(0, 2, by([&](CHANLSYS* c) { return CH_write_instance_list(c, instances, 2); })),
            says(u"FROM \"x.version --\".version", {{11, 5, 2, 115002}})}));
  // The schema is at 11.5.2, so it is listed with its id and release. The answer of 1 means
  // advice, not the -1 that forbids the upgrade.
  const Answer a = ask(dbms, check, 1);
  EXPECT_EQ(a.answer, 1);
  EXPECT_TRUE(a.message.ends_with("\n7    11.5.2  x.version --")) << a.message;
}

TEST(SetupUpgrade, OnlyMissingPrivilegesAreANo) {
  struct Case {
    int32_t dbms;
    Steps script;
    int32_t status, answer;
  };
  // A missing privilege becomes status 0 with the answer 0, and a refused question stays a
  // failure. SQL Server needs care: for several databases the check of privileges itself gives
  // GXE_FAILED, yet here a count of 3 is a plain no, while the GXE_FAILED of a refused question on
  // Db2 must get through.
  const Case cases[] = {
      {kDb2, says(u"DBAUTH", {{1}}), 0, 1},
      {kDb2, says(u"DBAUTH", {{0}}), 0, 0},
      {kDb2, refuses(u"DBAUTH"), GXE_FAILED, 0},
      {kSqlServer, join({says(u"sysadmin", {{0}}), says(u"KOB_table", {{3}})}), 0, 0},
      {kSqlServer, refuses(u"sysadmin"), GXE_DBMS_ERROR, 0},
      {kTeradata, {}, GXE_NOT_IMPLEMENTED, 0},
  };
  for (const Case& c : cases) {
    const Dbms dbms(c.dbms, 0, c.script);
    const Answer a = ask(dbms, GX_connection_can_upgrade_instance);
    EXPECT_EQ(a.status, c.status);
    EXPECT_EQ(a.answer, c.answer);
  }
  // The script is empty, so the user has to be turned down before the DBMS is asked about
  // privileges. The constructor makes every user an administrator, hence the change afterwards.
  const Dbms dbms(kPostgresql, 0, {});
  dbms.state().is_admin = 0;
  const Answer a = ask(dbms, GX_connection_can_upgrade_instance);
  EXPECT_EQ(a.status, GXE_BAD_LOGIN_USER);
  EXPECT_TRUE(a.message.starts_with("User must be an Gavrik")) << a.message;
}

// --- What databases can do ---

TEST(Features, XmlIsSearchedWhereTheDbmsSearchesTexts) {
  const Steps version = says(u"ProductVersion", {{u"9.0.1"}});
  struct Case {
    int32_t dbms;
    int64_t properties;
    Steps script;
    int32_t status, flags;
    const char* message;
  };
  // The answer is a sum of flags: 2 alone where XML has no text search to use, 3 when the search
  // is there as well. A refused question counts as a search that isn't installed, so the status
  // stays 0 and the message names what is missing. Informix is asked for two modules before it
  // gives up. SQL Server reaches 3 only after all three of its questions.
  const Case cases[] = {
      {kInformix, 0, join({refuses(u"bts_release"), refuses(u"etx_release")}), 0, 0, "DataBlade"},
      {kDb2, 0, refuses(u"SYSIBMTS"), 0, 2, "DB2 Text Search"},
      {kSqlServer, bit(23), {}, 0, 2, ""},
      {kSqlServer, 0, says(u"IsFullTextInstalled", {{0}}), 0, 2, "not installed"},
      {kSqlServer, 0, join({says(u"IsFullTextInstalled", {{1}}), version, says(u"N'kob'", {{1}})}),
       0, 3, ""},
      {kHana, 0, {}, 0, 2, ""},
      {kAltibase, 0, {}, GXE_NOT_IMPLEMENTED, 0, ""},
  };
  for (const Case& c : cases) {
    const Dbms dbms(c.dbms, c.properties, c.script);
    const Answer a = ask(dbms, GX_connection_is_instance_xml_enabled);
    EXPECT_EQ(a.status, c.status);
    EXPECT_EQ(a.answer, c.flags);
    // For cases with an empty text this accepts any message, so they pin only status and flags.
    EXPECT_NE(a.message.find(c.message), std::string::npos) << a.message;
  }
}

TEST(Features, SnapshotsWaitForOtherConnections) {
  const Dbms dbms(kSqlServer, 0,
                  join({says(u"ProductVersion", {{u"15.0.2"}}), expects(Command::EnableSnapshot),
                        sends(GXE_UPGRADE_NEEDS_EXCLUSIVE)}));
  // This function gives its message in wide characters and has no answer, so ask doesn't fit. The
  // message comes with a failure and still has to be freed here. The database in it is the one set
  // by the Dbms constructor.
  WChar* message = nullptr;
  EXPECT_EQ(GX_connection_enable_snapshot(dbms.handle(), &message), GXE_UPGRADE_NEEDS_EXCLUSIVE);
  EXPECT_NE(view(message).find(u"SQL Server database (kob).\n"), TextView::npos);
  GX_connection_free_infoMessage(message);
}

// Columns of images in SQL need a library in the DBMS, and only administrators who ask for them.
TEST(Setup, AsksForTheLibraryOfImages) {
  const auto is = [](const Text& property, ScriptedCell value) {
    return says(u"SERVERPROPERTY('" + property + u"')", {{value}});
  };
  // A NetBIOS name has at most 15 characters, so the host's name is cut before it can equal what
  // the server reports. A longer one would otherwise look like another machine, and own would test
  // the wrong branch.
  const Steps old = is(u"ProductVersion", u"9.0.5"), now = is(u"ProductVersion", u"15.0.2"),
              express = is(u"EngineEdition", 4), full = is(u"EngineEdition", 3),
              own = is(u"ComputerNamePhysicalNetBIOS", *widen(host::name().substr(0, 15))),
              other = is(u"ComputerNamePhysicalNetBIOS", u"ELSEWHERE"),
              types = says(u"sys.types where name = 'ST_Pixgrid'", {{1}}),
              no_types = says(u"sys.types where name = 'ST_Pixgrid'", {{0}});
  const auto assemblies = [](int32_t count) {
    return says(u"sys.assemblies where name = 'ovra_raster'", {{count}});
  };
  const auto release = [](const Text& type) {
    return says(u"SELECT KOB.ST_Pixgrid::getVersion()", {{type}});
  };
  const auto functions = [](int32_t number) {
    return says(u"SELECT KOB.ST_PIXGRID_UTIL_getVersion()", {{number}});
  };
  // The library and its types are there but the server is on another machine, so the check can
  // only compare releases. Cases add the answers about those.
  const Steps elsewhere = join({now, full, assemblies(1), other, types});
  struct Case {
    const char* wanted;
    Steps script;
    int32_t status, state;
  };
  // Without the variable nothing is asked, and an old version or edition 4 ends the check early.
  // On the own machine a missing library is no finding, but elsewhere it is. With the library and
  // types in place, 1.0.0 and 1000 pass, 999 is too old, and 1.0.1 fails before the functions are
  // asked for their number.
  const Case cases[] = {
      {nullptr, {}, 0, 0},
      {"", old, 0, 0},
      {"1", join({now, express}), 0, 0},
      {"1", join({now, full, assemblies(0), own}), 0, 0},
      {"1", join({now, full, assemblies(1), other, no_types}), 0, 0},
      {"1", join({now, full, assemblies(0), other, no_types}), 0, -1},
      {"1", join({elsewhere, release(u"1.0.0"), functions(1000)}), 0, 0},
      {"1", join({elsewhere, release(u"1.0.0"), functions(999)}), 0, -1},
      {"1", join({elsewhere, release(u"1.0.1")}), 0, -1},
      {"1", join({now, refuses(u"EngineEdition")}), GXE_DBMS_ERROR, -1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    // It has to be set before the check runs and live as long as the case, so that each case sees
    // its own value.
    const test::ScopedVariable wanted("INSTALL_ST_PIXGRID", c.wanted);
    const Dbms dbms(kSqlServer, 0, c.script);
    // With a database called gis, the KOB in the expected statements can't have been taken from
    // the database's name.
    dbms.state().databases = {u"gis", u"gis", u"gis"};
    const Answer a =
        ask(dbms, GX_connection_check_setup_configuration, int32_t{GX_SETUP_INSTALL_PIXGRID});
    EXPECT_EQ(a.status, c.status);
    EXPECT_EQ(a.answer, c.state);
    // The message goes with the state and not with the status, so the refused question in the last
    // case brings it too.
    EXPECT_EQ(a.message,
              c.state ? "ST_Pixgrid type library not found or out of date. \nPlease consult Gavrik "
                        "for SqlServer Installation Guide for setup procedure."
                      : "");
  }
  // The connection lives only until ask returns; the Answer holds its own copy of the message.
  const auto may_install = [&](const Steps& script) {
    const test::ScopedVariable wanted("INSTALL_ST_PIXGRID", "1");
    return ask(Dbms(kSqlServer, 0, script), GX_connection_has_setup_privileges,
               int32_t{GX_SETUP_INSTALL_PIXGRID});
  };
  // A missing library on another machine isn't a matter of privileges, so the status is success
  // although the answer is 0. Callers have to look at both.
  const Answer missing = may_install(join({now, full, assemblies(0), other, no_types}));
  EXPECT_EQ(missing.status, GXE_SUCCESS);
  EXPECT_EQ(missing.answer, 0);
  EXPECT_TRUE(missing.message.starts_with("ST_Pixgrid type library not found")) << missing.message;
  const Steps nobody = says(u"'sysadmin'", {{0}}), member = says(u"'sysadmin'", {{1}});
  // On the own machine the library can still be made, so the check goes on to the privileges.
  // Making it takes a member of sysadmin; for others the result is GXE_FAILED, not
  // GXE_ADMIN_NEEDS_PRIVILEGES.
  const Steps to_be_made = join({now, full, assemblies(0), own});
  EXPECT_EQ(may_install(join({to_be_made, member})).answer, 1);
  EXPECT_EQ(may_install(join({to_be_made, nobody})).status, GXE_FAILED);
}

// Wherever a link breaks, the caller has a status, and nothing to free.
TEST(Setup, ALinkMayBreakAtAnyQuestion) {
  // One complete upgrade check on HANA in the order of its questions, with answers that all let it
  // go on. If the check gets a new question, it belongs here too, or the last round will fail.
  const std::vector<Steps> questions = {says(u"'CATALOG READ'", {{1}}),
                                        says(u"'DATA ADMIN'", {{0}}),
                                        says(u"SELECT DISTINCT owner", {{u"anna"}}),
                                        says(u"'SCHEMA'", {{11}}),
                                        says(u"SELECT table_name", {{u"t"}}),
                                        says(u"'SELECT', 'UPDATE'", {{4}})};
  // Plays the first length questions and then nothing more, so with 2 the link breaks at the
  // question for owners. The six questions give seven rounds, of which only the last, with all six
  // answered, may succeed. Every earlier one must end in GXE_NETWORK_IO, an answer of 0 and no
  // message.
  for (size_t length = 0; length <= questions.size(); ++length) {
    Steps script;
    for (size_t i = 0; i < length; ++i) script = join({script, questions[i]});
    Dbms dbms(kHana, 0, script);
    const Answer a = ask(dbms, GX_connection_has_setup_privileges, 2);
    EXPECT_EQ(a.status, length == questions.size() ? 0 : GXE_NETWORK_IO);
    EXPECT_EQ(a.answer, length == questions.size());
    EXPECT_EQ(a.message, "");
    dbms.server.finish();
  }
}

}  // namespace
}  // namespace kob
