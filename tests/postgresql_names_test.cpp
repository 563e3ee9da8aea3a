// Names with capitals: PostgreSQL has "Name" beside name, and small letters for what SQL says
// without quotes.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::ElementsAre;

class PostgresqlNames : public kob::test::Store {
 protected:
  // Writes one row. The first status that is not zero ends the work and is returned, but the
  // stream is closed in any case, so the next call can use it. The status of closing counts only
  // when nothing failed before.
  int32_t write(const char* table, std::vector<const char*> columns,
                const std::vector<int32_t>& values) {
    int32_t status = GX_stream_insert_table(stream_, table, static_cast<int16_t>(columns.size()),
                                            columns.data());
    for (size_t i = 0; i < values.size() && !status; ++i)
      status = GX_stream_set_integer(stream_, static_cast<int16_t>(i + 1), &values[i]);
    if (!status) status = GX_stream_execute(stream_);
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  // By a query that the library makes of names, of the first row.
  int32_t read(const char* table, const char* column) {
    GX_SQL_CONSTRUCT_A* construct = nullptr;
    EXPECT_EQ(GX_sql_construct_alloc(1, &construct), GXE_SUCCESS);
    strcpy(construct->tables[0], table);
    // Stays -1 if no row is fetched. The expectations below don't return early, so the stream is
    // closed and the construct freed even after a failure.
    int32_t value = -1;
    EXPECT_EQ(GX_stream_query(stream_, 1, &column, construct), GXE_SUCCESS) << column;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &value), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    GX_sql_construct_free(construct);
    return value;
  }
  // Reads the last error of handle_, so it must be asked right after the call that failed. Behind
  // << it runs only when the expectation has failed.
  std::string why_failed() {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(handle_, &error);
    return std::string(error.err_msg1) + "; " + error.err_msg2;
  }
  int32_t create_index(const char* table, const char* columns, const char* index) {
    return GX_table_create_index(handle_, table, columns, 0, 1, index, nullptr);
  }
};

TEST_F(PostgresqlNames, MeanTheColumnWithTheseVeryLettersFirst) {
  store_.psql("CREATE TABLE towns (\"Name\" int, name int, \"AREA\" int, \"GRÖSSE\" int)");
  // Area has neither a column of these very letters nor one called area, and still finds "AREA".
  // Four different values show in the next line that each went to its own column.
  ASSERT_EQ(write("towns", {"Name", "name", "Area", "GRÖSSE"}, {1, 2, 3, 4}), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT * FROM towns"), "1|2|3|4");
  EXPECT_EQ(read("towns", "Name"), 1);
  EXPECT_EQ(read("towns", "towns.Name"), 1);
  EXPECT_EQ(read("towns", "\"Name\""), 1);
  EXPECT_EQ(read("towns", "name"), 2);
  EXPECT_EQ(read("towns", "NAME"), 2);  // as SQL takes it
  EXPECT_EQ(read("towns", "Area"), 3);
  EXPECT_EQ(read("towns", "GRÖSSE"), 4);
  // There is no "NAME", so both mean the column name, and a column can't be given twice.
  EXPECT_EQ(write("towns", {"name", "NAME"}, {1, 2}), GXE_INVALID_PARAMETER);
}

// PostgreSQL would find a syntax error at "order" before it looks for the table.
TEST_F(PostgresqlNames, OfTablesThatAreMissingAreToldBeforeThoseOfTheirColumns) {
  const char *names[] = {"order", "size in m"}, *prefix = "WITH twns AS (SELECT 1 AS \"order\")";
  char table[] = "twns", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
  for (const bool in_transaction : {false, true}) {
    // After an error PostgreSQL refuses further statements until the transaction ends or is rolled
    // back to a savepoint. The second round asks for the same status and message under this
    // condition.
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_query(stream_, 2, names, &construct), GXE_TABLE_NOT_FOUND);
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
    EXPECT_THAT(error.err_msg1, testing::HasSubstr("no such table: "));
    EXPECT_THAT(error.err_msg1, testing::HasSubstr("twns"));
  }
  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_columns(query, 1, &names[1]), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_prefixclause(query, prefix), GXE_SUCCESS);
  // The prefix makes twns a name within the query, with "order" as its one column. So what fails
  // is "size in m", and a status about a missing table would mislead.
  EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_DBMS_ERROR);  // it is no table's
  GX_queryinfo_free(query);
}

TEST_F(PostgresqlNames, MeanTheTableWithTheseVeryLettersFirst) {
  store_.psql("CREATE TABLE towns AS SELECT 1 AS n; CREATE TABLE \"Towns\" AS SELECT 2 AS n");
  // TOWNS has no table of its very letters and is folded to towns, which gives 1, while Towns is
  // found as it stands and gives 2. The schema is looked up by the same rule, as Public finds
  // public.
  for (const auto& [table, n] : {std::pair("towns", 1),
                                 {"TOWNS", 1},
                                 {"Towns", 2},
                                 {"\"Towns\"", 2},
                                 {"public.Towns", 2},
                                 {"Public.TOWNS", 1}})
    EXPECT_EQ(read(table, "n"), n) << table;
  EXPECT_THAT(tables(), ElementsAre("\"Towns\"", "towns"));
  ASSERT_EQ(GX_table_delete(handle_, "Towns"), GXE_SUCCESS);
  // With "Towns" gone the same name falls back to towns. That it gives 1 also shows that the right
  // one of the two was deleted.
  EXPECT_EQ(read("Towns", "n"), 1);
}

// Its schema says nothing of the letters of the table.
TEST_F(PostgresqlNames, MeanTheSameTableWithItsSchema) {
  store_.psql(
      "CREATE TABLE haus AS SELECT 1 AS n; CREATE TABLE \"HAUS\" AS SELECT 2 AS n;"
      "CREATE SCHEMA \"Alt\"; CREATE TABLE \"Alt\".haus AS SELECT 3 AS n;"
      "CREATE TABLE \"Alt\".\"HOF\" AS SELECT 4 AS n");
  // Schema and table are matched each by itself. PUBLIC.HAUS folds the schema and still keeps the
  // capitals of the table, which gives 2. Alt.HAUS finds no "HAUS" within "Alt" and falls back to
  // the haus there, which gives 3, and not to the "HAUS" of public.
  for (const auto& [table, n] : {std::pair("HAUS", 2),
                                 {"PUBLIC.HAUS", 2},
                                 {"public.HAUS", 2},
                                 {"PUBLIC.haus", 1},
                                 {"PUBLIC.Haus", 1},
                                 {"Alt.HAUS", 3},
                                 {"Alt.HOF", 4}})
    EXPECT_EQ(read(table, "n"), n) << table;
}

TEST_F(PostgresqlNames, FindIndexesAndTheirColumns) {
  store_.psql(
      "CREATE TABLE towns (id int PRIMARY KEY, \"Name\" text, name text, n int);"
      "CREATE SCHEMA old CREATE TABLE towns (n int); CREATE INDEX taken ON old.towns (n)");
  // Lists the indexes of public.towns without that of its primary key, sorted by their text, so
  // that the comparisons don't depend on the order in which they were made.
  const auto indexes = [&] {
    return store_.psql(
        "SELECT pg_get_indexdef(indexrelid) FROM pg_index WHERE indrelid = "
        "'towns'::regclass AND NOT indisprimary ORDER BY 1");
  };
  // Each column in the list is matched by itself: Name finds "Name", while N falls back to n. The
  // name of a new index is folded, so By_Name becomes by_name.
  EXPECT_EQ(create_index("towns", "Name, N", "By_Name"), GXE_SUCCESS);
  // No "Towns" exists here, so this is towns again, where by_name is already in use.
  EXPECT_EQ(create_index("Towns", "name", "by_name"), GXE_INDEX_EXISTS);
  EXPECT_EQ(create_index("towns", "name", "taken"), GXE_SUCCESS);  // in another schema
  EXPECT_EQ(indexes(),
            "CREATE INDEX by_name ON public.towns USING btree (\"Name\", n)\n"
            "CREATE INDEX taken ON public.towns USING btree (name)");
  store_.psql("CREATE INDEX \"Taken\" ON towns (n)");
  // Now taken and "Taken" stand side by side on this table. The one with these very letters goes,
  // and the list below still has taken.
  EXPECT_EQ(GX_table_delete_index(handle_, "towns", "Taken"), GXE_SUCCESS);
  // Without a table the index is found by its own name, here after folding.
  EXPECT_EQ(GX_table_delete_index(handle_, nullptr, "BY_NAME"), GXE_SUCCESS);
  EXPECT_EQ(indexes(), "CREATE INDEX taken ON public.towns USING btree (name)");
  EXPECT_EQ(create_index("old.towns", "n", "again"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete_index(handle_, "old.towns", "Again"), GXE_SUCCESS);  // no search path
}

// Some questions and changes are SQL that the client writes by itself.
TEST_F(PostgresqlNames, MeanTheSameWhereTheClientWritesSql) {
  // There is no towns in small letters yet, so a statement that folds the name would miss the
  // table. ANALYZE gives the server its statistics on the two rows before the estimate is asked
  // for.
  store_.psql(
      "CREATE TABLE \"Towns\" (\"Id\" int PRIMARY KEY, \"Global Id\" varchar(38), \"Name\" text);"
      "INSERT INTO \"Towns\" VALUES (1, 'a', 'Bern'), (2, 'a', 'Thun'); ANALYZE \"Towns\"");
  // is_empty starts at 1, so the check below fails if the call leaves it untouched.
  int32_t is_empty = 1, count = 0, *privileges = nullptr, is_indexed = 0;
  int64_t rows = 0;
  ASSERT_EQ(GX_table_is_empty(handle_, u"Towns", &is_empty), GXE_SUCCESS);
  EXPECT_FALSE(is_empty);
  ASSERT_EQ(GX_table_estimated_row_count(handle_, u"public.Towns", &rows), GXE_SUCCESS);
  EXPECT_EQ(rows, 2);

  GX_INDEXINFO* index = nullptr;
  const WChar *columns[] = {u"Name", u"Global Id"}, *unique[] = {u"ID", u"Name"};
  const int32_t ascending[] = {1, 1};
  ASSERT_EQ(GX_indexinfo_create(&index), GXE_SUCCESS);
  ASSERT_EQ(GX_indexinfo_set_columns(index, 2, columns, ascending), GXE_SUCCESS);
  ASSERT_EQ(GX_indexinfo_set_index_name(index, u"by_name"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_indexes_with_info(handle_, u"Towns", 1, &index), GXE_SUCCESS);
  GX_indexinfo_free(index);
  // Takes unique by reference, so the new value of unique[0] below changes what the second call
  // asks for.
  const auto add_key = [&] {
    return GX_table_create_unique_constraintW(handle_, u"Towns", 2, unique, u"once", u"");
  };
  EXPECT_EQ(add_key(), GXE_COLUMN_NOT_FOUND);  // neither "ID" nor id
  unique[0] = u"Id";
  EXPECT_EQ(add_key(), GXE_SUCCESS) << why_failed();
  EXPECT_EQ(GX_table_delete_constraint(handle_, "Towns", "once"), GXE_SUCCESS);

  ASSERT_EQ(register_table(handle_, "Towns", "Id", GX_ROWID_USER), GXE_SUCCESS);
  // Used for three answers in turn. Each has to be freed by the call that belongs to it, with its
  // own count, before the next one overwrites both.
  WChar** list = nullptr;
  ASSERT_EQ(GX_table_validate_objectid_to_globalid_mapping(handle_, u"Towns", u"Id", u"Global Id",
                                                           &count, &list),
            GXE_SUCCESS);
  // Both rows have the Global Id 'a', so neither of them has one to itself.
  EXPECT_EQ(count, 2);
  GX_free_string_arrayW(count, list);
  store_.psql("CREATE VIEW seen AS SELECT * FROM \"Towns\"");
  ASSERT_EQ(register_table(handle_, "seen", "Id", GX_ROWID_USER), GXE_SUCCESS);
  ASSERT_EQ(GX_table_get_registered_views_of_table(handle_, u"Towns", &count, &list), GXE_SUCCESS);
  EXPECT_EQ(count, 1);
  GX_table_free_registered_views(count, list);

  GX_FULLTEXTINDEXINFO* words = nullptr;
  ASSERT_EQ(GX_fulltextindexinfo_create(&words), GXE_SUCCESS);
  ASSERT_EQ(GX_fulltextindexinfo_set_index_name(words, u"words"), GXE_SUCCESS);
  // The count of 1 takes just the first of the columns, Name.
  ASSERT_EQ(GX_fulltextindexinfo_set_columns(words, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"Towns", words), GXE_SUCCESS);
  GX_fulltextindexinfo_free(words);
  ASSERT_EQ(GX_table_is_fulltext_indexed(handle_, u"Towns", &is_indexed), GXE_SUCCESS);
  EXPECT_TRUE(is_indexed);

  // Made only now, as a decoy with one grant. If Towns were folded on the way, the answer would be
  // the grant to pg_monitor instead of none.
  store_.psql("CREATE TABLE towns (n int); GRANT SELECT ON towns TO pg_monitor");
  ASSERT_EQ(GX_table_get_grantee_privilege_listW(handle_, u"Towns", &count, &privileges, &list),
            GXE_SUCCESS);
  EXPECT_EQ(count, 0);  // those are of another table
  GX_table_free_grantee_listW(count, list);
  GX_table_free_privilege_list(privileges);

  // What has branches is asked whether it has rows.
  store_.psql("CREATE TABLE \"Roads\" (id serial PRIMARY KEY)");
  ASSERT_EQ(register_table(handle_, "Roads", "id", GX_ROWID_ENGINE), GXE_SUCCESS);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  // The registration is filled with what is stored before the branches are switched on, so the
  // change starts from the present state.
  ASSERT_EQ(GX_registration_get_info(handle_, "Roads", registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "Roads"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_multibranch(registration, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_alter(handle_, registration), GXE_SUCCESS) << why_failed();
  GX_reginfo_free(registration);
}

// All others in the server's SQL are PostgreSQL's own.
TEST_F(PostgresqlNames, OfFunctionsAndTypesAreFoundWhereTheClientWritesSql) {
  store_.psql(
      "CREATE FUNCTION twice(n int) RETURNS int LANGUAGE sql AS 'SELECT 2 * n'; CREATE TABLE t "
      "(id int GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, n int DEFAULT twice(1))");
  EXPECT_EQ(write("t", {"n"}, {5}), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO t (n) VALUES (6), (7)"), GXE_SUCCESS);
  int64_t id = 0;
  EXPECT_EQ(GX_stream_get_last_autoincrement_id64(stream_, "t", "id", &id), GXE_SUCCESS);
  // The row with 5 got the id 1, and the statement with two rows took 2 and 3.
  EXPECT_EQ(id, 3);
  // twice(6) is 12, so the row with 6 goes and those with 5 and 7 remain. The function is from
  // public and the type from PostgreSQL, and both must be found in one condition.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "t", "twice(n)::numeric(4, 1) = 12"), GXE_SUCCESS)
      << why_failed();
  EXPECT_EQ(number("SELECT count(*) FROM t"), 2);
  int32_t count = 0, facts[6];
  GX_COLUMN_DEF_A* columns = nullptr;
  EXPECT_EQ(GX_query_get_properties(handle_, "SELECT twice(n) FROM t", &count, &columns, &facts[0],
                                    &facts[1], &facts[2], &facts[3], nullptr, &facts[4], &facts[5]),
            GXE_SUCCESS)
      << why_failed();
  GX_table_free_descriptions(columns);
}

// Where a letter has one byte SQL writes all of them small, and elsewhere only A to Z.
TEST_F(PostgresqlNames, AreFoldedAsInSqlWhereALetterHasOneByte) {
  const std::string database = store_.database() + "_latin";
  // PostgreSQL allows another encoding or locale than that of the template only with template0.
  store_.psql("CREATE DATABASE " + database +
              " TEMPLATE template0 ENCODING LATIN5 LOCALE 'tr_TR.ISO-8859-9'");
  // The instance ends with the name of the database, so the suffix leads to the new one.
  GX_CONNECTION* const user = connect(store_.instance() + "_latin", "");
  GX_COLUMN_DEF_A column{}, *columns = nullptr;
  strcpy(column.column_name, "ÖLÇÜ");
  column.kob_type = GX_INT32_TYPE;
  EXPECT_EQ(GX_table_create(user, "ŞUBE", 1, &column, nullptr), 0);
  // Here the server itself folds the names. It finds the table only if the call above folded them
  // to the same letters.
  EXPECT_EQ(run(user, "INSERT INTO ŞUBE (ÖLÇÜ) VALUES (1)"), 0);

  // Without quotes ÖLÇÜ becomes ölçü, so the two columns differ in their first letter alone.
  EXPECT_EQ(run(user, "CREATE TABLE ÇARŞI (ÖLÇÜ integer, \"Ölçü\" integer)"), 0);
  EXPECT_EQ(run(user, "CREATE INDEX ÇARŞI_ÖLÇÜ ON ÇARŞI (ÖLÇÜ)"), 0);
  int16_t count = 0;
  ASSERT_EQ(GX_table_describe(user, "ÇARŞI", &count, &columns), 0);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(columns[0].column_name, "ölçü");
  GX_table_free_descriptions(columns);
  EXPECT_EQ(GX_table_drop_column(user, "ÇARŞI", "Ölçü"), 0);  // the one with these very letters
  // Must come before the column is dropped, since PostgreSQL drops the index along with its
  // column.
  EXPECT_EQ(GX_table_delete_index(user, "ÇARŞI", "ÇARŞI_ÖLÇÜ"), 0);
  EXPECT_EQ(GX_table_drop_column(user, "ÇARŞI", "ÖLÇÜ"), 0);
  GX_connection_free(user);
  store_.psql("DROP DATABASE " + database + " WITH (FORCE)");
}

// Programs ask which words they can't use as names. In a Turkish database upper() makes LİMİT of
// one.
TEST_F(PostgresqlNames, AreNoneOfTheseWords) {
  int32_t count = 0;
  char** words = nullptr;
  ASSERT_EQ(GX_connection_get_keyword_info(handle_, &count, &words), GXE_SUCCESS);
  // Copies the words, because the client's array is freed in the next line.
  const std::vector<std::string> list(words, words + count);
  GX_connection_free_keyword_info(count, words);
  EXPECT_THAT(list, testing::IsSupersetOf({"LIMIT", "UNION", "SELECT"}));
}

// PostgreSQL has room for 63 bytes, and cuts what is longer without a word.
TEST_F(PostgresqlNames, AreNeverCut) {
  // Both are 62 bytes long, but the second has only 31 letters of two bytes each. It shows whether
  // bytes are counted where a count of letters would let the name pass.
  const std::string latin = std::string(62, 'a'), cyrillic = [] {
    std::string name;
    for (int i = 0; i < 31; ++i) name += "д";
    return name;
  }();
  for (const std::string& start : {latin, cyrillic}) {
    // fits has exactly 63 bytes, cut and other have 64. Cut to 63 bytes, both would become fits,
    // which is a column of the table, so a silent cut would hit the wrong one.
    const std::string fits = start + "b", cut = fits + "c", other = fits + "d";
    const auto declared = [](const std::string& name) {
      GX_COLUMN_DEF_A column{};
      // copy writes no zero at the end. The column was zeroed above, and the names have at most 64
      // bytes, so one follows.
      name.copy(column.column_name, 128);
      column.kob_type = GX_INT32_TYPE;
      column.nulls_allowed = 1;
      return column;
    };
    GX_COLUMN_DEF_A columns[] = {declared(start), declared(fits)}, too_long = declared(cut);
    // The client counts letters, and has its own statuses for what is wrong by them.
    const auto refused = [&](int32_t status, int32_t wanted) {
      EXPECT_TRUE(status == wanted || (start == latin && status < 0)) << status << " " << wanted;
      const bool is_by_server =
          start != latin && (wanted == GXE_INVALID_PARAMETER || wanted == GXE_INDEX_NAME_TOO_LONG);
      if (is_by_server) EXPECT_THAT(why_failed(), testing::HasSubstr(start));
    };
    refused(GX_table_create(handle_, "wrong", 1, &too_long, nullptr), GXE_INVALID_PARAMETER);
    if (start == latin) EXPECT_THAT(why_failed(), testing::HasSubstr(cut + ": "));
    ASSERT_EQ(GX_table_create(handle_, "t", 2, columns, nullptr), 0) << why_failed();
    // The names of the columns as the catalog has them, without the system's own, whose numbers
    // are below 1. They are compared again after the refusals, to show that none of those changed
    // anything.
    const std::string named = store_.psql(
        "SELECT string_agg(attname, ',') FROM pg_attribute WHERE "
        "attrelid = 't'::regclass AND attnum > 0");
    EXPECT_EQ(named, start + "," + fits);

    refused(GX_table_add_column(handle_, "t", &too_long), GXE_INVALID_PARAMETER);
    refused(GX_table_drop_column(handle_, "t", cut.c_str()), GXE_COLUMN_NOT_FOUND);
    refused(GX_table_rename_column(handle_, "t", cut.c_str(), "n"), GXE_COLUMN_NOT_FOUND);
    // The old name is right here, and the new one is a byte too long.
    refused(GX_table_rename_column(handle_, "t", start.c_str(), other.c_str()),
            GXE_INVALID_PARAMETER);
    refused(write("t", {cut.c_str()}, {1}), GXE_COLUMN_NOT_FOUND);
    refused(create_index("t", cut.c_str(), "i"), GXE_COLUMN_NOT_FOUND);
    refused(create_index("t", fits.c_str(), cut.c_str()), GXE_INDEX_NAME_TOO_LONG);
    EXPECT_EQ(store_.psql("SELECT string_agg(attname, ',') FROM pg_attribute WHERE "
                          "attrelid = 't'::regclass AND attnum > 0"),
              named);

    // Names of 62 and 63 bytes must work in full, so the limit is not drawn too early either.
    EXPECT_EQ(write("t", {start.c_str(), fits.c_str()}, {1, 2}), 0) << why_failed();
    EXPECT_EQ(read("t", fits.c_str()), 2);
    EXPECT_EQ(create_index("t", fits.c_str(), fits.c_str()), 0) << why_failed();
    // The index called fits exists at this point and must not be taken for this one. The next line
    // can delete it only if it was spared.
    EXPECT_EQ(GX_table_delete_index(handle_, "t", cut.c_str()), GXE_INDEX_NOT_FOUND);
    EXPECT_EQ(GX_table_delete_index(handle_, "t", fits.c_str()), 0);
    EXPECT_EQ(GX_table_rename_column(handle_, "t", start.c_str(), "n"), 0);
    EXPECT_EQ(GX_table_drop_column(handle_, "t", fits.c_str()), 0);
    // The value 1 was written under the name start, so the rename kept the data and the drop took
    // the other column.
    EXPECT_EQ(read("t", "n"), 1);
    // The next round creates t again.
    EXPECT_EQ(GX_table_delete(handle_, "t"), 0);
  }
}

// The client writes these statements itself. What is called by the beginning of a name is another.
TEST_F(PostgresqlNames, AreNeverCutWhereTheClientWritesSql) {
  // role is longer than 63 bytes, and other is what would be left of it after a cut. As other is
  // created below, a cut name would reach a role that exists.
  const std::string fits(63, 'n'),
      cut = fits + "x", role = store_.database() + std::string(63, 'r'), other = role.substr(0, 63);
  const char *column = cut.c_str(), *id = "id";
  // A table, a column in each of two tables, and a constraint all bear the name fits. Whichever
  // name below were cut, it would meet one of them instead of failing by itself.
  store_.psql("CREATE TABLE \"" + fits + "\" (id int, \"" + fits +
              "\" int DEFAULT 1); CREATE TABLE "
              "t (id int, \"" +
              fits + "\" int DEFAULT 1, CONSTRAINT \"" + fits +
              "\" CHECK (id > 0)); CREATE ROLE \"" + other + "\"");
  // Widening byte by byte is right only because the name is plain ASCII.
  const std::u16string wide(cut.begin(), cut.end());
  // The calls run in this order while the array is filled, and their statuses are checked
  // afterwards. So one wrong answer does not keep the others from being tried.
  const std::pair<const char*, int32_t> refusals[] = {
      {"drop", GX_table_delete_constraint(handle_, "t", column)},
      {"drop in a table", GX_table_delete_constraint(handle_, column, "c")},
      {"check", GX_table_create_check_constraintW(handle_, u"t", wide.c_str(), u"id > 1")},
      {"unique", GX_table_create_unique_constraint(handle_, "t", 1, &column, "c", "")},
      {"key", GX_table_create_primarykey_constraint(handle_, "t", 1, &id, column, "")},
      {"default", GX_table_set_column_default_value(handle_, u"t", wide.c_str(), u"2")},
      {"default in a table", GX_table_set_column_default_value(handle_, wide.c_str(), u"id", u"2")},
      {"new role", GX_connection_create_role(handle_, (role + "x").c_str(), nullptr)},
      {"no role", GX_connection_drop_role(handle_, role.c_str())}};
  for (const auto& [what, status] : refusals)  // letters are counted before bytes
    EXPECT_TRUE(status == GXE_IRREGULAR_NAME || status == GXE_INVALID_PARAMETER) << what << status;
  const char* grantee = role.c_str();
  EXPECT_EQ(GX_connection_grant_role(handle_, "pg_monitor", 1, &grantee, 0), GXE_IRREGULAR_NAME);
  // The one constraint from the start is still there under its name, and no check, unique or
  // primary key has joined it.
  EXPECT_EQ(store_.psql("SELECT count(*), min(conname) FROM pg_constraint WHERE conrelid IN "
                        "('t'::regclass, '" +
                        fits + "'::regclass)"),
            "1|" + fits);
  // Both defaults are still 1, so neither attempt to set 2 got through to a column or table with
  // the shorter name.
  EXPECT_EQ(store_.psql("SELECT string_agg(pg_get_expr(adbin, adrelid), ',') FROM pg_attrdef WHERE "
                        "adrelid IN ('t'::regclass, '" +
                        fits + "'::regclass)"),
            "1,1");
  // The grant must not have reached the role with the shorter name. That role is dropped in the
  // same call, since it would outlive the database.
  EXPECT_EQ(store_.psql("SELECT pg_has_role('" + other +
                        "', 'pg_monitor', 'MEMBER'); DROP ROLE \"" + other + "\""),
            "f");
}

// A database is called by any user, and may have capitals.
TEST_F(PostgresqlNames, OfDatabasesAreThoseWithTheseLettersFirst) {
  const std::string small = store_.database() + "_kataster",
                    capitals = store_.database() + "_KATASTER",
                    host = store_.instance().substr(0, store_.instance().rfind(':'));
  // Gives the name of the database that a connection really ends up in, or "none" if it can't be
  // made. The server is asked, because the name given may differ from the one found.
  const auto database = [&](const std::string& name) -> std::string {
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    if (GX_connection_create(nullptr, host.c_str(), name.c_str(), nullptr, nullptr, &error,
                             &handle))
      return "none";
    char text[200] = "";
    GX_STREAM* stream = nullptr;
    EXPECT_EQ(GX_stream_create(handle, &stream), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_prepare_sql(stream, "SELECT current_database()::text"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_string(stream, 1, text), GXE_SUCCESS);
    GX_stream_free(stream);
    GX_connection_free(handle);
    return text;
  };
  store_.psql("CREATE DATABASE " + small);
  // Only the small one exists yet, so the capitals are folded. Once both exist, the same name
  // leads to the other.
  EXPECT_EQ(database(capitals), small);
  store_.psql("CREATE DATABASE \"" + capitals + "\"");
  EXPECT_EQ(database(capitals), capitals);
  EXPECT_EQ(database(small), small);
  EXPECT_EQ(database(capitals + "x"), "none");
  store_.psql("DROP DATABASE " + small + " WITH (FORCE)");
  // The one with capitals is still there, but small letters don't lead to it.
  EXPECT_EQ(database(small), "none");
  store_.psql("DROP DATABASE \"" + capitals + "\" WITH (FORCE)");
}

// A layer, row ids and states go by names, too.
TEST_F(PostgresqlNames, TellTheColumnsOfTheEngineFromOthers) {
  // Two pairs of columns differ only in a capital, and in each pair just one has a special
  // meaning: id for the row ids, shape for the geometry.
  store_.psql(
      "CREATE TABLE towns (id int NOT NULL, \"Id\" int, \"Shape\" int, shape "
      "geometry(Point, 4326))");
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS)
      << why_failed();
  // id is not given, so the engine fills it in with 1. The 7 must stay in "Id" and not be taken
  // for the id of the row.
  ASSERT_EQ(write("towns", {"Id", "Shape"}, {7, 8}), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT id, \"Id\", \"Shape\" FROM towns"), "1|7|8");
  int16_t count = 0;
  GX_COLUMN_DEF_A* columns = nullptr;
  ASSERT_EQ(GX_table_describe(handle_, "towns", &count, &columns), GXE_SUCCESS);
  std::vector<int32_t> types, ids;
  for (int16_t i = 0; i < count; ++i) {
    types.push_back(columns[i].kob_type);
    ids.push_back(columns[i].row_id_type);
  }
  // If letters were ignored, "Shape" would be reported as a geometry too, and "Id" as a second row
  // id.
  EXPECT_THAT(types, ElementsAre(GX_INT32_TYPE, GX_INT32_TYPE, GX_INT32_TYPE, GX_SHAPE_TYPE));
  EXPECT_THAT(ids, ElementsAre(GX_ROWID_ENGINE, GX_ROWID_NONE, GX_ROWID_NONE, GX_ROWID_NONE));
  GX_table_free_descriptions(columns);
}

// What gives names another meaning need not say so, nor last longer than its transaction.
TEST_F(PostgresqlNames, MeanWhatTheSearchPathSays) {
  // go_north hides the setting in its body, so the statement that calls it has no search_path in
  // its text.
  store_.psql(
      "CREATE SCHEMA north; CREATE SCHEMA south; CREATE TABLE north.plots (n int); CREATE TABLE "
      "south.plots (n int); CREATE FUNCTION go_north(for_now boolean) RETURNS text LANGUAGE sql AS "
      "$$ SELECT set_config('search_path', 'north, public', for_now) $$");
  constexpr char kNorth[] = "SET search_path = north, public",
                 kSouth[] = "SET search_path = south, public",
                 kSouthForNow[] = "SET LOCAL search_path = south, public";
  // Each way passes through south and ends with north in force: by a function or a block, or
  // because a setting for the transaction ends with COMMIT, or because ROLLBACK takes it back,
  // also to a savepoint.
  const std::vector<std::vector<const char*>> ways = {
      {kSouth, "SELECT set_config('search_path', 'north, public', false)"},
      {kSouth, "SELECT public.go_north(false)"},
      {kSouth, "DO $$ BEGIN PERFORM set_config('search_path', 'north, public', false); END $$"},
      {kNorth, "BEGIN", kSouthForNow, "COMMIT"},
      {kNorth, "BEGIN", "SELECT set_config('search_path', 'south, public', true)", "COMMIT"},
      {kNorth, "BEGIN", kSouth, "ROLLBACK"},
      {kNorth, "BEGIN", "SAVEPOINT a", kSouth, "ROLLBACK TO a", "COMMIT"}};
  for (const auto& way : ways) {
    for (int round = 0; round < 10; ++round) {  // a look at a name is good for a moment
      for (const char* sql : way) {
        ASSERT_EQ(run(sql), GXE_SUCCESS) << sql;
        const char* columns[] = {"n"};
        // Looks plots up under the path of this moment and closes without executing, so no row is
        // written. If the table found here were kept too long, the write after the loop would go
        // to south.
        ASSERT_EQ(GX_stream_insert_table(stream_, "plots", 1, columns), GXE_SUCCESS) << sql;
        ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
      }
      ASSERT_EQ(write("plots", {"n"}, {round}), GXE_SUCCESS) << why_failed();
    }
    // The ten rounds write one row each, and all ten belong in north. Both tables are named with
    // their schemas, so these counts don't depend on a search path.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM south.plots"), "0") << way.back();
    EXPECT_EQ(store_.psql("SELECT count(*) FROM north.plots"), "10") << way.back();
    store_.psql("TRUNCATE north.plots, south.plots");
  }
}

// By this name clients know the ids of rows, while no column has it.
TEST_F(PostgresqlNames, MeanAColumnBeforeTheIdsOfRows) {
  store_.psql("CREATE TABLE towns (id int NOT NULL, rowid int)");
  ASSERT_EQ(register_table(handle_, "towns", "id"), GXE_SUCCESS) << why_failed();
  // Were rowid taken for the id of the row, 900 would land in id. It goes to the real column, and
  // the engine gives id its 1.
  ASSERT_EQ(write("towns", {"rowid"}, {900}), GXE_SUCCESS) << why_failed();
  // Here both are given. If RowId meant the id of the row, the same column would be named twice;
  // instead it is folded to rowid and takes 901.
  ASSERT_EQ(write("towns", {"id", "RowId"}, {70, 901}), GXE_SUCCESS) << why_failed();
  EXPECT_EQ(store_.psql("SELECT * FROM towns ORDER BY rowid"), "1|900\n70|901");
}

}  // namespace
