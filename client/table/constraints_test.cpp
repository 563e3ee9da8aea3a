/*
 * Runs the constraint calls and the lookup of storage parameters against a scripted connection. A
 * script lists the requests and SQL expected from the client, in order, with the reply to each, so
 * a request more or less in the client's code needs a change in the scripts too. The helpers at
 * the top build such steps for a table with a registration, for one without, and for a keyword's
 * parameter. The fixture holds the connection, and begin() replaces it, so one test can pass
 * through several databases. Results are checked twice: by the status returned and by the text of
 * the SQL in the script.
 */
#include "client/table/constraints.h"

#include <gtest/gtest.h>

#include "base/protocol/dizova_record.h"
#include "base/protocol/registration_record.h"
#include "client/layer/registration.h"
#include "kob.h"
#include "kob/table_constraint.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

constexpr int32_t kSome = 2;

// A registered table takes one round trip: the registration itself tells whether there are
// versions, so no question about permissions follows as in is_unknown().
ScriptedPeer::Steps has_versions(const Text& table, bool yes) {
  return steps_of({expects(Command::RegistrationGetByName, table.c_str()),
                   sends(0, by([=](CHANLSYS* channel) {
                           GX_REGINFO info = new_registration();
                           GX_reginfo_set_multiversion(&info, yes);
                           return CH_write_registration(channel, &info);
                         }))});
}
// A table without a registration takes two round trips. The first answer is a failure that the
// client must not pass on, and the second shows that the table is there all the same.
ScriptedPeer::Steps is_unknown(const Text& table) {
  return steps_of({expects(Command::RegistrationGetByName, table.c_str()),
                   sends(GXE_TABLE_NOT_REGISTERED),
                   expects(Command::TableGetPermissions, table.c_str()), sends(0, kSome)});
}

class Constraints : public testing::Test {
 protected:
  // The old connection goes, along with what is left of its script and its state. The database's
  // name must be set before the first call, as the SQL depends on it.
  void begin(const WChar* dbms, std::initializer_list<ScriptedPeer::Steps> script) {
    connection_ = std::make_unique<ScriptedConnection>(script);
    put(connection_->state().release.desc, dbms);
    connection_->state().column_names = {128, 128};
  }
  // The count is the size of the vector, so empty and null columns are counted and reach the
  // client as they are.
  int32_t create_key(const WChar* table, std::vector<const WChar*> columns, const WChar* name,
                     const WChar* keyword = u"k") {
    return GX_table_create_primarykey_constraintW(connection_->handle(), table,
                                                  static_cast<int16_t>(columns.size()),
                                                  columns.data(), name, keyword);
  }
  std::unique_ptr<ScriptedConnection> connection_;
};

TEST_F(Constraints, AreMadeAsTheDatabaseHasThem) {
  // The empty column of the first case is left out, so three columns give (a,b), and Informix has
  // the constraint's name after the key instead of before it. Names get quotes where they need
  // them, with the closing sign doubled inside: c"d becomes "c""d" in PostgreSQL and a] becomes
  // [a]]] in SQL Server. A part that comes in quotes, such as "a.b", is not quoted again.
  const struct {
    const WChar *dbms, *table;
    std::vector<const WChar*> columns;
    const WChar *name, *sql;
  } cases[] = {
      {u"Informix",
       u"t",
       {u"a", u"", u"b"},
       u"pk1",
       u"ALTER TABLE t ADD CONSTRAINT PRIMARY KEY (a,b) CONSTRAINT pk1"},
      {u"PostgreSQL",
       u"gis.t",
       {u"a", u"b"},
       u"pk1",
       u"ALTER TABLE gis.t ADD CONSTRAINT pk1 PRIMARY KEY (a,b)"},
      {u"PostgreSQL",
       u"gis.\"a.b\"",
       {u"a b", u"c\"d"},
       u"p k'",
       u"ALTER TABLE gis.\"a.b\" ADD CONSTRAINT \"p k'\" PRIMARY KEY (\"a b\",\"c\"\"d\")"},
      {u"SQL Server",
       u"gis.o'x",
       {u"a]"},
       u"pk1",
       u"ALTER TABLE gis.[o'x] ADD CONSTRAINT pk1 PRIMARY KEY ([a]]])"},
  };
  for (const auto& c : cases) {
    begin(c.dbms, {is_unknown(c.table), makes_stream(), runs(c.sql)});
    EXPECT_EQ(create_key(c.table, c.columns, c.name), GXE_SUCCESS) << &c - cases;
  }
  // One stream serves both statements. Dropping a constraint asks nothing about the table, and the
  // condition of the check goes into the SQL untouched, doubled quote included.
  begin(u"SAP HANA", {has_versions(u"t", false), makes_stream(),
                      runs(u"ALTER TABLE t ADD CONSTRAINT c CHECK (a > 'x''y')"),
                      runs(u"ALTER TABLE t DROP CONSTRAINT gis.c")});
  EXPECT_EQ(GX_table_create_check_constraintW(connection_->handle(), u"t", u"c", u"a > 'x''y'"),
            GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete_constraint(connection_->handle(), "t", "gis.c"), GXE_SUCCESS);
}

// A storage parameter as a keyword has it, or as it has not, for null.
ScriptedPeer::Steps has_parameter(const WChar* keyword, const WChar* value) {
  return steps_of({expects(Command::TableDIZovaGetInfo, keyword, u"B_INDEX_USER"),
                   sends(0, by([=](CHANLSYS* channel) {
                           GX_DIZOVAPARAM parameter{};
                           put(parameter.parameter_name, u"B_INDEX_USER");
                           parameter.config_string = const_cast<WChar*>(value);
                           GX_DIZOVAKEYWORD known{};
                           put(known.keyword, keyword);
                           known.num_parameters = 1;
                           known.parameters = &parameter;
                           // Null sends an empty list, which is a keyword the server doesn't know.
                           // An empty text sends the parameter with nothing in it. The tests below
                           // rely on this difference.
                           return CH_write_dizovaKeywordInfo_list(channel, &known, value ? 1 : 0);
                         }))});
}

// Where Oracle keeps the index of a key is a storage parameter. It is SQL, as the keyword has it.
TEST_F(Constraints, HaveTheirIndexWhereTheKeywordSays) {
  const auto keyword = [](const WChar* value) { return has_parameter(u"roads", value); };
  const char* columns[] = {"a"};
  const auto create = [&] {
    return GX_table_create_unique_constraint(connection_->handle(), "t", 1, columns, "u", "roads");
  };
  // The keyword is asked for before the table. In the second round its value is empty, so the SQL
  // ends without USING INDEX, and the stream of the first round is used again.
  begin(u"Oracle",
        {keyword(u"TABLESPACE fast"), is_unknown(u"t"), makes_stream(),
         runs(u"ALTER TABLE t ADD CONSTRAINT u UNIQUE (a) USING INDEX TABLESPACE fast"),
         keyword(u""), is_unknown(u"t"), runs(u"ALTER TABLE t ADD CONSTRAINT u UNIQUE (a)")});
  EXPECT_EQ(create(), GXE_SUCCESS);
  EXPECT_EQ(create(), GXE_SUCCESS);
}

// Servers before 92000 are asked by SQL.
TEST_F(Constraints, FindTheKeywordsOwnValueBeforeTheDefault) {
  const Text sql =
      u"select KEYWORD, CONFIG_STRING from \"my-kob\".DIZOVA where \"my-kob\".DIZOVA."
      u"PARAMETER_NAME = 'P'   and (\"my-kob\".DIZOVA.KEYWORD = 'o''k'    or  "
      u"\"my-kob\".DIZOVA.KEYWORD = 'DEFAULTS')";
  // The default comes first and in small letters, so neither the order of the rows nor the case of
  // DEFAULTS may decide: the row of o'k must win.
  const std::vector<ScriptedRow> both = {{u"defaults", u"TABLESPACE all"}, {u"o'k", u"mine"}};
  const std::vector<ScriptedRow> one = {{u"DEFAULTS", u"TABLESPACE all"}};
  const auto answer = [&](const std::vector<ScriptedRow>& rows) {
    ScriptedPeer::Steps steps = answers(sql, rows);
    // The position counts the steps that answers() makes, so it has to move if those change.
    steps.erase(steps.begin() + 3);  // such a server is told of no markers
    return steps;
  };
  ScriptedConnection connection({makes_stream(), answer(both), answer(one)},
                                {.server = 91000, .client = 89000});
  put(connection.state().release.desc, u"Oracle");
  connection.state().dbms_id = 1;
  connection.state().owner = u"my-kob";
  for (const WChar* expected : {u"mine", u"TABLESPACE all"}) {
    WChar* found = nullptr;
    ASSERT_EQ(GXS_dizova_get_config_string(connection.handle(), u"o'k", u"P", &found, 1),
              GXE_SUCCESS);
    EXPECT_EQ(view(found), expected);
    free(found);
  }
}

// A keyword that sets a parameter to nothing does not get the default.
TEST_F(Constraints, FallBackOnTheDefaultOfAnUnknownKeyword) {
  // Two calls, three questions: roads is known and its empty value is final, while rails is not,
  // which leads to a second question for DEFAULTS.
  begin(u"Oracle", {has_parameter(u"roads", u""), has_parameter(u"rails", nullptr),
                    has_parameter(u"DEFAULTS", u"TABLESPACE all")});
  const auto ask = [&](const WChar* keyword) {
    WChar* found = nullptr;
    EXPECT_EQ(
        GXS_dizova_get_config_string(connection_->handle(), keyword, u"B_INDEX_USER", &found, 1),
        GXE_SUCCESS);
    const Text value(view(found));
    free(found);
    return value;
  };
  EXPECT_EQ(ask(u"roads"), u"");
  EXPECT_EQ(ask(u"rails"), u"TABLESPACE all");
}

// Nothing is sent for what is refused, but for the question whether the table has versions.
TEST_F(Constraints, AreRefusedWhereTheyCantHold) {
  begin(u"PostgreSQL", {has_versions(u"t", true)});
  EXPECT_EQ(GX_table_create_check_constraintW(connection_->handle(), u"t", u"c", u"a > 1"),
            GXE_NOT_ON_MULTIVERSION);
  // The script answers for the table once, so at most one of the four calls below may get as far
  // as asking about it.
  begin(u"PostgreSQL", {is_unknown(u"t")});
  EXPECT_EQ(create_key(u"t", {u"", nullptr}, u"p"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(create_key(u" ", {u"a"}, u"p"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(create_key(u"t", {u"a"}, Text(160, u'p').c_str()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(create_key(u"t", {u"a"}, u"p", nullptr), GXE_NULL_POINTER);
  // With an empty script a request of any kind would be unexpected, so both databases must be
  // refused before anything is sent.
  begin(u"Teradata", {});
  EXPECT_EQ(GX_table_create_check_constraintW(connection_->handle(), u"t", u"c", u"a > 1"),
            GXE_NOT_IMPLEMENTED);
  begin(u"SQLite", {});
  EXPECT_EQ(create_key(u"t", {u"a"}, u"p"), GXE_DBMS_UNSUPPORTED);
}

}  // namespace
}  // namespace kob
