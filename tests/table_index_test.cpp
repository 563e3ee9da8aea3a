// Indexes and privileges of tables on SQLite.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::ElementsAre;

// Each test starts with a table that has no index yet. Its name holds a space and one column name
// holds a comma, so a call that fails to quote names, or splits them at the comma, fails here. The
// helpers turn descriptions into short texts, so one comparison covers order, direction and
// uniqueness.
class TableIndexes : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE \"my order\" (id INTEGER PRIMARY KEY, \"a,b\" text, name text, n "
                  "int32)"),
              GXE_SUCCESS);
  }
  // "name(column, column-)", with "!" before it when it is unique; "-" is for descending.
  std::vector<std::string> indexes(const char* table = "my order") {
    // Starts below zero, so if the call fails without writing it, the loop runs no times and the
    // result is empty.
    int16_t count = -1;
    GX_INDEX_DEF_A* list = nullptr;
    EXPECT_EQ(GX_table_describe_indexes(handle_, table, &count, &list), GXE_SUCCESS);
    std::vector<std::string> result;
    for (int16_t i = 0; i < count; ++i) {
      // A unique index "by name" over the ascending column name becomes "!by name(name)".
      std::string text = (list[i].unique ? "!" : "") + std::string(list[i].index_name) + "(";
      for (int16_t c = 0; c < list[i].num_columns; ++c)
        text += (c ? ", " : "") + std::string(list[i].column_names[c]) +
                (list[i].ascending[c] ? "" : "-");
      result.push_back(text + ")");
    }
    // Everything needed has been copied into result, so the descriptions can go.
    GX_table_free_index_descriptions(count, list);
    return result;
  }
  // The columns come as one text separated by commas, while unique and ascending apply to the
  // whole index. Mixed directions need an index info instead.
  int32_t create(const char* columns, int32_t unique, int32_t ascending, const char* index) {
    return GX_table_create_index(handle_, "my order", columns, unique, ascending, index, nullptr);
  }
};

TEST_F(TableIndexes, AreMadeAndDescribed) {
  EXPECT_THAT(indexes(), ElementsAre());
  EXPECT_EQ(create("name", 1, 1, "by name"), GXE_SUCCESS);
  // The comma inside the quotes belongs to a name and the one outside separates, so this makes two
  // columns, "a,b" and "n". The single 0 for ascending makes both descending.
  EXPECT_EQ(create("\"a,b\" , n", 0, 0, "größe"), GXE_SUCCESS);
  // Index names are compared without regard to case, so this clashes with "by name" although it
  // covers another column.
  EXPECT_EQ(create("n", 0, 0, "BY NAME"), GXE_INDEX_EXISTS);
  EXPECT_EQ(create("missing", 0, 0, "x"), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(create("n", 0, 0, std::string(129, 'x').c_str()), GXE_INDEX_NAME_TOO_LONG);
  // The three refused calls have left nothing behind.
  EXPECT_THAT(indexes(), ElementsAre("!by name(name)", "größe(a,b-, n-)"));

  // What one connection describes another can make.
  int16_t count = 0;
  // These descriptions belong to the caller and stay usable after the indexes they came from are
  // deleted below, until they are freed.
  GX_INDEX_DEF_A* list = nullptr;
  ASSERT_EQ(GX_table_describe_indexes(handle_, "my order", &count, &list), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE copy (name text, \"a,b\" text, n int32)"), GXE_SUCCESS);
  // An index name is taken for the whole database, not for one table, so the indexes of "my order"
  // block those of "copy".
  EXPECT_EQ(GX_table_create_indexes(handle_, "copy", count, list, nullptr), GXE_INDEX_EXISTS);
  // The index exists, but on the other table; a given table name has to match.
  EXPECT_EQ(GX_table_delete_index(handle_, "copy", "by name"), GXE_INDEX_NOT_FOUND);
  EXPECT_EQ(GX_table_delete_index(handle_, "my order", "by name"), GXE_SUCCESS);
  // "by name" is free by now and "größe" is not. The first index could be made and the second
  // fails, so the first has to be taken back.
  EXPECT_EQ(GX_table_create_indexes(handle_, "copy", count, list, nullptr), GXE_INDEX_EXISTS);
  EXPECT_THAT(indexes("copy"), ElementsAre());  // all of them or none
  // Without a table the index is found by its own name.
  EXPECT_EQ(GX_table_delete_index(handle_, nullptr, "größe"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_indexes(handle_, "copy", count, list, nullptr), GXE_SUCCESS);
  EXPECT_THAT(indexes("copy"), ElementsAre("!by name(name)", "größe(a,b-, n-)"));
  GX_table_free_index_descriptions(count, list);

  EXPECT_EQ(GX_table_describe_indexes(handle_, "missing", &count, &list), GXE_TABLE_NOT_FOUND);
}

// A client has room for the beginning of a longer name.
TEST_F(TableIndexes, AreDescribedWhateverTheirColumnsAreCalled) {
  KOB_ONLY_SQLITE("names in PostgreSQL are shorter");
  const std::string name(200, 'n');
  ASSERT_EQ(run(("CREATE TABLE t (" + name + " int32)").c_str()), GXE_SUCCESS);
  ASSERT_EQ(run(("CREATE INDEX i ON t (" + name + ")").c_str()), GXE_SUCCESS);
  // Describing has to work inside an open transaction and leave it open, or the commit below would
  // fail.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // Of the 200 letters the first 128 are told; the index itself keeps the whole name.
  EXPECT_THAT(indexes("t"), ElementsAre("i(" + name.substr(0, 128) + ")"));
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
}

TEST_F(TableIndexes, CanLeaveRowsOutAndIgnoreCase) {
  GX_INDEXINFO* index = nullptr;
  ASSERT_EQ(GX_indexinfo_create(&index), GXE_SUCCESS);
  const WChar* names[] = {u"name", u"a,b"};
  const int32_t ascending[] = {1, 0};
  ASSERT_EQ(GX_indexinfo_set_columns(index, 2, names, ascending), GXE_SUCCESS);
  ASSERT_EQ(GX_indexinfo_set_index_name(index, u"some"), GXE_SUCCESS);
  // Whatever is not zero means unique, as the refused insert below shows.
  ASSERT_EQ(GX_indexinfo_set_unique(index, 5), GXE_SUCCESS);
  ASSERT_EQ(GX_indexinfo_set_filter_expression(index, u"n > 5"), GXE_SUCCESS);
  // Takes index by reference, so each call sends what has been set by then.
  const auto create = [&] {
    return GX_table_create_indexes_with_info(handle_, u"my order", 1, &index);
  };
  // With the filter set, two columns of opposite direction are refused. The same info with the
  // first column alone is accepted.
  EXPECT_EQ(create(), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_indexinfo_set_columns(index, 1, names, ascending), GXE_SUCCESS);
  EXPECT_EQ(create(), GXE_SUCCESS);
  // All three rows have the name 'x', but only the one with n = 6 meets n > 5 and enters the
  // index. The row with n = 7 is the second to enter and is refused.
  ASSERT_EQ(run("INSERT INTO \"my order\" (name, n) VALUES ('x', 1), ('x', 2), ('x', 6)"),
            GXE_SUCCESS);
  EXPECT_NE(run("INSERT INTO \"my order\" (name, n) VALUES ('x', 7)"), GXE_SUCCESS);
  EXPECT_NE(create(), GXE_SUCCESS);  // it is there
  // The message is that of the failed create just above, so it is read before any other call can
  // fail.
  GX_ERROR error{};
  EXPECT_EQ(GX_connection_get_ext_errorW(handle_, &error), GXE_SUCCESS);
  EXPECT_NE(std::u16string(error.err_msg1).find(u"already exists"), std::u16string::npos);
  GX_indexinfo_free(index);

  if (!kob::test::TestStore::is_sqlite()) return;
  // With if_missing 0 an index that is there already is an error; with 1 it counts as success.
  const auto create_folded = [&](int32_t if_missing) {
    return GX_table_create_index_with_collation(handle_, u"my order", u"a,b", 1, 1, u"icufoldcase",
                                                u"folded", if_missing);
  };
  // The rows inserted so far have NULL in "a,b", and SQLite lets NULL repeat in a unique index, so
  // they don't stand in the way.
  EXPECT_EQ(create_folded(0), GXE_SUCCESS);
  EXPECT_NE(create_folded(0), GXE_SUCCESS);
  EXPECT_EQ(create_folded(1), GXE_SUCCESS);
  // Folding turns "ß" into "ss" and "Ä" into "ä", so both texts become "strasse ä". These rows
  // have no n and stay out of the filtered index, so only "folded" can refuse the second one.
  ASSERT_EQ(run("INSERT INTO \"my order\" (\"a,b\") VALUES ('STRASSE Ä')"), GXE_SUCCESS);
  EXPECT_NE(run("INSERT INTO \"my order\" (\"a,b\") VALUES ('straße ä')"), GXE_SUCCESS);
}

TEST_F(TableIndexes, AreBuiltAnew) {
  // Asking for all indexes succeeds though the table has none, while asking for the spatial one by
  // itself is refused on a table without a shape column.
  EXPECT_EQ(GX_table_rebuild_index(handle_, "my order", GX_REBUILD_ALL_INDEXES), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rebuild_index(handle_, "my order", GX_REBUILD_SPATIAL_INDEX),
            GXE_INVALID_REBUILD_MASK);
  EXPECT_EQ(GX_table_rebuild_index(handle_, "my order", 32), GXE_INVALID_REBUILD_MASK);
  EXPECT_EQ(GX_table_rebuild_index(handle_, "missing", GX_REBUILD_ALL_INDEXES),
            GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_create_recursive_indexes(handle_, u"my order", 0), GXE_DBMS_UNSUPPORTED);
}

// However an index was asked for: the changes of a table with versions have it, too, and none lets
// a value be there only once.
TEST_F(TableIndexes, OfTablesWithVersionsAreOnTheirChanges) {
  ASSERT_EQ(run("CREATE TABLE roads (id INTEGER PRIMARY KEY, name varchar(20))"), GXE_SUCCESS);
  // Registered before any index is made, so each index below is asked of a table that has versions
  // already.
  ASSERT_EQ(register_table(handle_, "roads", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  // Counts in the catalog of the database the indexes on tables whose names begin with kob_v. The
  // name is matched anywhere, so a copy may have more around the name that was asked for.
  const auto num_copies = [&] {
    return number(kob::test::TestStore::is_sqlite()
                      ? "SELECT count(*) FROM sqlite_schema WHERE type = 'index' AND name LIKE "
                        "'%by_%' AND tbl_name LIKE 'kob_v%'"
                      : "SELECT count(*) FROM pg_indexes WHERE indexname LIKE '%by_%' AND "
                        "tablename LIKE 'kob_v%'");
  };
  GX_INDEXINFO* index = nullptr;
  ASSERT_EQ(GX_indexinfo_create(&index), GXE_SUCCESS);
  const WChar* names[] = {u"name"};
  const int32_t ascending[] = {1};
  ASSERT_EQ(GX_indexinfo_set_columns(index, 1, names, ascending), GXE_SUCCESS);
  ASSERT_EQ(GX_indexinfo_set_index_name(index, u"by_info"), GXE_SUCCESS);
  ASSERT_EQ(GX_indexinfo_set_unique(index, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_indexes_with_info(handle_, u"roads", 1, &index),
            GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
  // Only this flag differs from the refused call.
  ASSERT_EQ(GX_indexinfo_set_unique(index, 0), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_indexes_with_info(handle_, u"roads", 1, &index), GXE_SUCCESS);
  GX_indexinfo_free(index);
  EXPECT_EQ(num_copies(), 1);
  // The leading comment matters: a check that looked only at the first characters of the statement
  // would let the unique index through.
  EXPECT_EQ(run("-- mine\nCREATE UNIQUE INDEX by_sql ON \"roads\" (name)"),
            GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION);
  EXPECT_EQ(run("CREATE INDEX by_sql ON \"roads\" (name)"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_index(handle_, "roads", "name", 0, 1, "by_call", nullptr), GXE_SUCCESS);
  // One copy for each way of asking: by info, by SQL and by call.
  EXPECT_EQ(num_copies(), 3);
  EXPECT_EQ(GX_table_delete_index(handle_, "roads", "by_sql"), GXE_SUCCESS);
  // Deleting the index takes its copy along.
  EXPECT_EQ(num_copies(), 2);
}

using TablePrivileges = TableIndexes;
TEST_F(TablePrivileges, AreThoseOfEverybody) {
  KOB_ONLY_SQLITE("PostgreSQL has users");
  int32_t permissions = 0;
  EXPECT_EQ(GX_table_get_permissions(handle_, "my order", &permissions), GXE_SUCCESS);
  EXPECT_EQ(permissions, 30);
  // A view in SQLite can't be written to directly, so reading is all that is told of it, whatever
  // the user is called.
  ASSERT_EQ(run("CREATE VIEW v AS SELECT 1 AS one"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_get_user_permissions(handle_, "anybody", "v", &permissions), GXE_SUCCESS);
  EXPECT_EQ(permissions, GX_SELECT_PRIVILEGE);
  EXPECT_EQ(GX_table_get_permissions(handle_, "missing", &permissions), GXE_TABLE_NOT_FOUND);
  // The names are still checked: blanks alone count as no table and as no user.
  EXPECT_EQ(GX_table_grant_access(handle_, "my order", 2, 0, "anybody"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_grant_access(handle_, "  ", 2, 0, "anybody"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_grant_access(handle_, "my order", 2, 0, " "), GXE_BAD_LOGIN_USER);
  EXPECT_EQ(GX_table_revoke_access(handle_, "my order", 2, "anybody"), GXE_DBMS_UNSUPPORTED);
  const char* targets[] = {"a", "b"};
  // Neither "a" nor "b" exists. With a count of 0 below, the same targets are not looked at and
  // the call succeeds.
  EXPECT_EQ(GX_table_duplicate_privileges(handle_, nullptr, "my order", 2, targets),
            GXE_TABLE_NOT_FOUND);
  const char* view[] = {"v"};
  EXPECT_EQ(GX_table_duplicate_privileges(handle_, nullptr, "my order", 1, view), GXE_SUCCESS);
  EXPECT_EQ(GX_table_duplicate_privileges(handle_, nullptr, "my order", 0, targets), GXE_SUCCESS);
  EXPECT_EQ(GX_table_duplicate_privileges(handle_, nullptr, "my order", -1, targets),
            GXE_INVALID_PARAMETER);
  // Filled beforehand, so the empty owner must have been written by the call.
  char owner[129] = "x";
  EXPECT_EQ(GX_table_get_owner(handle_, "my order", owner), GXE_SUCCESS);
  EXPECT_STREQ(owner, "");
}

}  // namespace
