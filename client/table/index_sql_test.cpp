#include <gtest/gtest.h>

#include "kob.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(IndexSql, LeavesRowsOutInTheWayOfTheDatabase) {
  const WChar *column = u"c", *odd_column = u"c d";
  const int32_t descending = 0;
  const struct {
    const WChar *dbms, *name, *filter, *sql;
  } cases[] = {
      {u"IBM DB2", column, u"f",
       u"CREATE UNIQUE INDEX n ON s.t (CASE WHEN (f) THEN c ELSE NULL END)"
       u" EXCLUDE NULL KEYS"},
      {u"Oracle", column, u"f",
       u"CREATE UNIQUE INDEX n ON s.t (CASE WHEN ((f) AND 1=1) THEN c END) "},
      {u"PostgreSQL", column, u"f", u"CREATE UNIQUE INDEX n ON s.t (c) WHERE (f)"},
      {u"Microsoft SQL Server", odd_column, nullptr, u"CREATE UNIQUE INDEX n ON s.t ([c d] DESC) "},
  };
  for (const auto& c : cases) {
    ScriptedConnection connection({expects(Command::CreateStream), sends(7, 1000, 1000, 10, 0),
                                   expects(Command::PrepareSql, 7, c.sql), sends(GXE_INDEX_EXISTS),
                                   expects(Command::GetstreamError, 7), sends(0),
                                   expects(Command::CloseStream, 7, 1), sends(0)},
                                  {.server = 94000});
    put(connection.state().release.desc, c.dbms);
    connection.state().column_names = {128, 128};
    GX_INDEXINFO* index = nullptr;
    ASSERT_EQ(GX_indexinfo_create(&index), GXE_SUCCESS);
    EXPECT_EQ(GX_indexinfo_set_columns(index, 1, &c.name, &descending), GXE_SUCCESS);
    EXPECT_EQ(GX_indexinfo_set_index_name(index, u"n"), GXE_SUCCESS);
    EXPECT_EQ(GX_indexinfo_set_unique(index, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_indexinfo_set_filter_expression(index, c.filter), GXE_SUCCESS);
    EXPECT_EQ(GX_table_create_indexes_with_info(connection.handle(), u"s.t", 1, &index),
              GXE_INDEX_EXISTS);
    GX_indexinfo_free(index);
  }
}

TEST(Indexes, HaveNamesThatTheDatabaseTakes) {
  ScriptedConnection connection(
      {expects(Command::TableCreateIndex, u"t", u"c", 1, 0, Text(64, u'n').c_str(), u""),
       sends(GXE_INDEX_EXISTS)},
      {.server = 81000});
  const auto create = [&](const Text& columns, size_t length) {
    return GX_table_create_indexW(connection.handle(), u"t", columns.c_str(), 1, 0,
                                  Text(length, u'n').c_str(), nullptr);
  };
  put(connection.state().release.desc, u"PostgreSQL");
  EXPECT_EQ(create(u"c", 64), GXE_INDEX_NAME_TOO_LONG);
  put(connection.state().release.desc, u"Oracle");
  EXPECT_EQ(create(u"c", 129), GXE_INDEX_NAME_TOO_LONG);
  EXPECT_EQ(create(Text(33, u'c'), 64), GXE_INVALID_PARAMETER);  // of an old server
  EXPECT_EQ(create(u"c", 64), GXE_INDEX_EXISTS);
}

TEST(IndexInfo, LosesItsColumnsWithNamesThatAreNone) {
  GX_INDEXINFO* index = nullptr;
  ASSERT_EQ(GX_indexinfo_create(&index), GXE_SUCCESS);
  const Text too_long(129, u'c');
  const WChar *good[] = {u"a", u"b"}, *bad[] = {u"a", too_long.c_str()};
  const int32_t ascending[] = {1, 7};
  ASSERT_EQ(GX_indexinfo_set_columns(index, 2, good, ascending), GXE_SUCCESS);
  EXPECT_EQ(index->ascending[1], 1);
  EXPECT_EQ(GX_indexinfo_set_columns(index, 2, bad, ascending), GXE_INVALID_PARAMETER);
  EXPECT_EQ(index->num_columns, 0);
  EXPECT_EQ(GX_indexinfo_set_index_name(index, Text(303, u'n').c_str()), GXE_INVALID_PARAMETER);
  GX_indexinfo_free(index);
  GX_INDEXINFO never_created{};
  EXPECT_EQ(GX_indexinfo_set_unique(&never_created, 1), GXE_NOT_INITIALIZED);
}

TEST(Privileges, OfACopyComeFromTheOwnerOfTheSource) {
  ScriptedConnection connection({
      expects(Command::TableDuplicatePrivileges, u"ann", u"t", 2, u"a", u"b.c"),
      sends(0),
  });
  const WChar* targets[] = {u"a", u"b.c"};
  EXPECT_EQ(GX_table_duplicate_privilegesW(connection.handle(), u"ann", u"t", 2, targets),
            GXE_SUCCESS);
}

}  // namespace
}  // namespace kob
