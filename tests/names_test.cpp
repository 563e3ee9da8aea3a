// Names that tables can have, through the functions that take one.
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

std::string in_sql(const std::string& name) {
  char* text = sqlite3_mprintf("\"%w\"", name.c_str());
  const std::string result = text;
  sqlite3_free(text);
  return result;
}

class Names : public kob::test::Store {
 protected:
  int32_t create(const char* table) {
    GX_COLUMN_DEF_A column{};
    strcpy(column.column_name, "id");
    column.kob_type = GX_INT32_TYPE;
    return GX_table_create(handle_, table, 1, &column, nullptr);
  }
  std::vector<std::string> list() {
    int32_t count = 0;
    char** tables = nullptr;
    EXPECT_EQ(GX_table_list(handle_, GX_SELECT_PRIVILEGE, &count, &tables), GXE_SUCCESS);
    const std::vector<std::string> names(tables, tables + count);
    GX_table_free_list(count, tables);
    return names;
  }
  int32_t number(const std::string& sql) {
    int32_t value = -1;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &value), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return value;
  }
};

// Those that another program may have given.
constexpr const char* kNames[] = {"t",     "x.y",       "main.t", "\"t\"",    "\"t\" WHERE 1 --\"",
                                  "it's",  "two words", "(a)",    "a\"b.c\"", "[t]",
                                  "t; --", "select"};

}  // namespace

TEST_F(Names, OfListedTablesHitTheirOwnTable) {
  for (const char* name : kNames) {
    const std::string table = in_sql(name);
    ASSERT_EQ(run(("CREATE TABLE " + table + " (id int32, b int32)").c_str()), GXE_SUCCESS);
    ASSERT_EQ(run(("INSERT INTO " + table + " VALUES (1, 1), (2, 2)").c_str()), GXE_SUCCESS);
  }
  const std::vector<std::string> names = list();
  ASSERT_EQ(names.size(), std::size(kNames));
  size_t left = names.size();
  for (const std::string& name : names) {
    SCOPED_TRACE(name);
    const char* table = name.c_str();
    int16_t count = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    EXPECT_EQ(GX_table_describe(handle_, table, &count, &columns), GXE_SUCCESS);
    EXPECT_EQ(count, 2);
    GX_table_free_descriptions(columns);
    EXPECT_EQ(GX_table_drop_column(handle_, table, "b"), GXE_SUCCESS);
    EXPECT_EQ(number("SELECT count(*) FROM pragma_table_list l, pragma_table_info(l.name) WHERE "
                     "l.name NOT GLOB 'sqlite_*' AND l.schema = 'main' AND l.type = 'table'"),
              static_cast<int32_t>(2 * left - 1));
    EXPECT_EQ(GX_table_truncate(handle_, table), GXE_SUCCESS);
    EXPECT_EQ(GX_table_rename(handle_, table, "renamed"), GXE_SUCCESS);
    EXPECT_EQ(number("SELECT count(*) FROM renamed"), 0);
    EXPECT_EQ(GX_table_delete(handle_, "\"main\".\"renamed\""), GXE_SUCCESS);
    EXPECT_EQ(list().size(), --left);
  }
}

TEST_F(Names, InQuotesAndBehindTheSchemaAreTheSameTable) {
  ASSERT_EQ(create("main.plain"), GXE_SUCCESS);
  EXPECT_EQ(create("\"plain\""), GXE_TABLE_EXISTS);
  ASSERT_EQ(create("\"two \"\"words\"\"\""), GXE_SUCCESS);
  EXPECT_THAT(list(), testing::ElementsAre("plain", "two \"words\""));
  for (const WChar* name : {u"plain", u"MAIN.plain", u"\"Plain\"", u"main.\"plain\""})
    EXPECT_EQ(GX_table_set_comment(handle_, name, u"found"), GXE_SUCCESS);
}

TEST_F(Names, WithHalfACharacterAreRefused) {
  ASSERT_EQ(create("t"), GXE_SUCCESS);
  GX_COLUMN_DEF column{};
  std::u16string_view(u"caf\xD83D").copy(column.column_name, 128);
  column.kob_type = GX_INT32_TYPE;
  column.nulls_allowed = 1;
  EXPECT_EQ(GX_table_createW(handle_, u"u", 1, &column, nullptr), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_table_add_columnW(handle_, u"t", &column), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_table_renameW(handle_, u"t", u"caf\xD83D"), GXE_CODEPAGE_CONVERSION);
}

TEST_F(Names, OfTheServersOwnTablesAreNotForOthers) {
  ASSERT_EQ(create("t"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_set_comment(handle_, u"t", u"kept"), GXE_SUCCESS);
  for (const char* own :
       {"kob_comments", "KOB_comments", "main.\"kob_comments\"", "sqlite_schema"}) {
    SCOPED_TRACE(own);
    EXPECT_EQ(GX_table_delete(handle_, own), GXE_TABLE_NOT_FOUND);
    EXPECT_EQ(GX_table_truncate(handle_, own), GXE_TABLE_NOT_FOUND);
    EXPECT_EQ(GX_table_rename(handle_, own, "mine"), GXE_TABLE_NOT_FOUND);
    EXPECT_EQ(GX_table_drop_column(handle_, own, "comment"), GXE_TABLE_NOT_FOUND);
  }
  for (const char* own : {"kob_layers", "Kob_mine", "\"sqlite_x\"", "main.MVL_fts_t"}) {
    SCOPED_TRACE(own);
    EXPECT_EQ(create(own), GXE_INVALID_PARAMETER);
    EXPECT_EQ(GX_table_rename(handle_, "t", own), GXE_INVALID_PARAMETER);
  }
  WChar comment[5000];
  EXPECT_EQ(GX_table_get_comment(handle_, u"t", comment), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(comment), u"kept");
}
