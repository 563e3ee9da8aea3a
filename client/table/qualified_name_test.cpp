#include <gtest/gtest.h>

#include "base/system/dbms.h"
#include "client/table/column_parts.h"
#include "kob/table.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(QualifiedName, IsMadeByTheRulesOfTheDbms) {
  const Text longest(128, u'x');
  struct Case {
    int32_t options;
    bool no_database;
    Text database, owner, table, column;
    int32_t status;
    Text name;
  };
  const Case cases[] = {
      {0x5, false, u"prod", u" gis\t", u"parcels", u"", 0, u"gis.parcels"},
      {0x7, false, u"prod", u"gis", u"parcels", u"", 0, u"prod.gis.parcels"},
      {0x7, true, u"prod", u"gis", u"parcels", u"", 0, u"gis.parcels"},
      {0x7, false, u"prod", u"  ", u"parcels", u"", 0, u"parcels"},
      {0x3, true, u"prod", u"gis", u"parcels", u"", 0, u"prod.parcels"},
      {0x7, false, u"prod", u"gis", u"", u"", 0, u""},
      {0x21, false, u"", u"gis", u"parcels", u"area", 0, u"parcels:area"},
      {0x37, false, u"prod", u"gis", u"parcels", u"area", 0, u"prod.gis.parcels:area"},
      {0x37, false, u"prod", u"gis", u"", u"area", 0, u"area"},
      {0x5, false, u"", u"", Text(159, u't'), u"", 0, Text(159, u't')},
      {0x5, false, u"", u"", Text(160, u't'), u"", GXE_INVALID_PARAMETER, u"?"},
      {0x37, false, longest, longest, longest, longest, GXE_QUALIFIED_NAME_TOO_LONG, u"?"},
  };
  for (const Case& c : cases) {
    ScriptedConnection connection({});
    connection.state().naming_rules = {
        true, static_cast<uint32_t>(c.options), u'.', u'.', u':', c.no_database};
    WChar name[420] = u"?";
    EXPECT_EQ(
        GX_table_make_qualified_nameW(connection.handle(), c.database.c_str(), c.owner.c_str(),
                                      c.table.c_str(), c.column.c_str(), name),
        c.status);
    EXPECT_EQ(view(name), c.name);
  }
}

TEST(QualifiedName, TheRulesAreAskedForUntilAllOfThemAreKnown) {
  const int64_t only_owners = int64_t{1} << 32;
  ScriptedConnection connection({
      expects(Command::DbmsQualifyRules),
      sends(GXE_DBMS_ERROR, int32_t{7}, u".."),
      expects(Command::DbmsQualifyRules),
      sends(0, int32_t{7}, u".."),
      expects(Command::GetDbmsInfo),
      sends(GXE_DBMS_ERROR),
      expects(Command::DbmsQualifyRules),
      sends(0, int32_t{7}, u".."),
      expects(Command::GetDbmsInfo),
      sends(0, int32_t{kDb2}, only_owners),
  });
  connection.state().dbms_id = kDb2;
  char name[420] = "";
  const auto make = [&] {
    return GX_table_make_qualified_name(connection.handle(), "prod", "gis", "größe", nullptr, name);
  };
  EXPECT_EQ(make(), GXE_DBMS_ERROR);
  EXPECT_EQ(make(), GXE_DBMS_ERROR);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(make(), GXE_SUCCESS);
    EXPECT_STREQ(name, "gis.größe");
  }
}

TEST(QualifiedName, IsTakenApart) {
  ScriptedConnection connection({});
  connection.state().naming_rules = {true, 0x37, u'.', u'.', u'.', false};
  struct Case {
    std::string name;
    int32_t is_column, status;
    std::string database, owner, table, column;
  };
  const Case cases[] = {
      {"prod.gis.parcels", 0, 0, "prod", "gis", "parcels", ""},
      {"gis.parcels.area", 1, 0, "", "gis", "parcels", "area"},
      {"a.b..c", 1, 0, "", "", "a", "b..c"},
      {"area", 1, 0, "", "", "", "area"},
      {"parcels.\"a.b\"", 1, 0, "", "", "parcels", "\"a.b\""},
      {"a.b.c.d", 0, GXE_INVALID_PARAMETER, "", "", "", ""},
      {"t." + std::string(129, 'c'), 1, GXE_INVALID_PARAMETER, "", "", "", ""},
      {"t." + std::string(100, 'b') + ".." + std::string(100, 'c'), 1, GXE_INVALID_PARAMETER, "",
       "", "", ""},
      {std::string(420, 't'), 0, GXE_QUALIFIED_NAME_TOO_LONG, "", "", "", ""},
      {"", 0, 0, "", "", "", ""},
  };
  for (const Case& c : cases) {
    char database[129] = "", owner[129] = "", table[160] = "", column[129] = "";
    EXPECT_EQ(GX_table_parse_qualified_name(connection.handle(), c.name.c_str(), database, owner,
                                            table, column, c.is_column),
              c.status)
        << c.name;
    EXPECT_EQ(database, c.database) << c.name;
    EXPECT_EQ(owner, c.owner) << c.name;
    EXPECT_EQ(table, c.table) << c.name;
    EXPECT_EQ(column, c.column) << c.name;
  }
}

TEST(ColumnNames, AreInCapitalsAsTheirDatabaseKnowsThem) {
  for (const auto& [dbms, expected] : {std::pair{kOracle, u"HÖHE"}, {kPostgresql, u"HöHE"}}) {
    ScriptedConnection connection({});
    connection.state().dbms_id = dbms;
    WChar database[130], owner[130], table[160], column[130];
    ASSERT_EQ(GXS_split_column_name(connection.handle(), u"t.höhe", u"anna", database, owner, table,
                                    column),
              0);
    EXPECT_EQ(view(column), expected);
    EXPECT_EQ(view(table), u"T");
  }
}

}  // namespace
}  // namespace kob
