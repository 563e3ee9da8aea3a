// A file that another program has made, with all that SQLite allows and this library never writes:
// it is listed, described, read to its last row, changed and renamed.
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <array>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>

#include "tests/support/places.h"

namespace {

using testing::ElementsAre;

// SetUp runs these statements one by one through plain SQLite, so a later one may build on an
// earlier one: child refers to strictly, and the last DROP takes away what broken shows and,
// through it, above. IsReadToItsLastRow compares the complete list of names and the number of rows
// in each, so a table or view added here needs its entry there, too.
constexpr const char* kTables[] = {
    // Values that don't fit their columns.
    "CREATE TABLE loose (i integer, s varchar(5), d datetime, b blob, n numeric(8, 2), anything)",
    "INSERT INTO loose VALUES (1, 'short', '2024-02-29 12:00:00', x'00ff', 1.5, NULL),"
    "('many', 'much longer than five', 'yesterday', 'text', 'none', 1), (5000000000, x'ff', 0, 7, "
    "-1, 'x'), (2, 'last', 2460000.5, NULL, 2, x'01')",
    // Names.
    "CREATE TABLE \"x.y\" (\"Area (km2)\" real, \"select\" int, \"a\"\"b\" text, \"größe\" int)",
    "INSERT INTO \"x.y\" VALUES (1.5, 2, 'three', 4)",
    "CREATE TABLE \"t\"\" WHERE 1 --\" (id integer primary key, \"two words\" text)",
    "INSERT INTO \"t\"\" WHERE 1 --\" VALUES (1, 'a'), (2, 'b')",
    "CREATE TABLE [in brackets] (`in backquotes` int)",
    "INSERT INTO [in brackets] VALUES (1)",
    // Kinds of tables.
    "CREATE TABLE keyed (k text PRIMARY KEY, v int) WITHOUT ROWID",
    "INSERT INTO keyed VALUES ('a', 1), ('b', 2)",
    "CREATE TABLE strictly (id integer primary key, v any) STRICT",
    "INSERT INTO strictly VALUES (1, 'x'), (2, 2)",
    "CREATE TABLE computed (a int, b int AS (a * 2), c text AS (a || 'x') STORED, CHECK (a > 0))",
    "INSERT INTO computed VALUES (1), (2)",
    "CREATE TABLE child (id integer primary key, parent int REFERENCES strictly (id))",
    "INSERT INTO child VALUES (1, 1)",
    "CREATE VIRTUAL TABLE words USING fts5(body)",
    "INSERT INTO words VALUES ('some text')",
    // Views, of which some have lost what they show.
    "CREATE TABLE lost (a int)",
    "CREATE VIEW sound AS SELECT k, v * 1.5 AS more FROM keyed",
    "CREATE VIEW broken AS SELECT a FROM lost",
    "CREATE VIEW above AS SELECT a FROM broken",
    "DROP TABLE lost",
};

// The file exists before the engine sees it: plain SQLite fills it first, and the library opens it
// afterwards. The helpers take names as they are, without SQL quotes, and give a failure back in
// place of the result, so that a test can expect either.
class ForeignStore : public kob::test::Places {
 protected:
  // The order matters. The foreign tables are written and their connection is closed before
  // Places::SetUp opens the same path through the library. An ASSERT inside a called function
  // leaves that function alone, hence ASSERT_NO_FATAL_FAILURE around the base's SetUp.
  void SetUp() override {
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    for (const char* sql : kTables)
      ASSERT_EQ(sqlite3_exec(other, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sql;
    sqlite3_close(other);
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    // The base fixture's own table goes away, so that tables() tells what kTables has made and
    // nothing else. KeepsItsLayers makes it anew.
    ASSERT_EQ(GX_table_delete(handle_, "places"), GXE_SUCCESS);
  }
  // A failed description comes back as a list of one text, the status as a number. A comparison
  // with the expected names then fails and shows that status, but a caller that takes the first
  // element as a column must know that the table can be described.
  std::vector<std::string> columns_of(const std::string& table) {
    int16_t count = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    const int32_t status = GX_table_describe(handle_, table.c_str(), &count, &columns);
    if (status) return {std::to_string(status)};
    std::vector<std::string> names;
    for (int16_t i = 0; i < count; ++i) names.emplace_back(columns[i].column_name);
    GX_table_free_descriptions(columns);
    return names;
  }
  // The number of rows, or the status that keeps them.
  int32_t read(const std::string& table) {
    // These are pointers into the strings of columns, which therefore has to live until the query
    // is done with them.
    std::vector<const char*> names;
    const std::vector<std::string> columns = columns_of(table);
    for (const std::string& column : columns) names.push_back(column.c_str());
    // The construct wants char* and not const char*, so it gets a copy that may be written.
    std::string name = table;
    char* tables[] = {name.data()};
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    int32_t rows = 0;
    int32_t status =
        GX_stream_query(stream_, static_cast<int16_t>(names.size()), names.data(), &construct);
    // Rows are counted as long as a fetch gives zero. The normal end is GXE_STREAM_FINISHED, which
    // is turned into the count below, while whatever stopped the query, the execution or a fetch
    // earlier is returned as it is. For loose that means four fetches with success and a fifth
    // that finishes.
    if (!status) status = GX_stream_execute(stream_);
    while (!status && !(status = GX_stream_fetch(stream_))) ++rows;
    // The stream belongs to the fixture and serves the next read as well, so it is closed after a
    // failure, too.
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status == GXE_STREAM_FINISHED ? rows : status;
  }
};

}  // namespace

// Values that don't fit their columns must not end a read early: loose has a text in its integer
// column and 5000000000, which is more than 32 bits hold, and still all four rows are expected.
// The two views that lost their table are listed, but reading them gives GXE_TABLE_NOT_FOUND.
TEST_F(ForeignStore, IsReadToItsLastRow) {
  const std::map<std::string, int32_t> rows = {{"loose", 4},
                                               {"x.y", 1},
                                               {"t\" WHERE 1 --", 2},
                                               {"in brackets", 1},
                                               {"keyed", 2},
                                               {"strictly", 2},
                                               {"computed", 2},
                                               {"child", 1},
                                               {"words", 1},
                                               {"sound", 2},
                                               {"broken", GXE_TABLE_NOT_FOUND},
                                               {"above", GXE_TABLE_NOT_FOUND}};
  const std::vector<std::string> names = tables();
  // The sizes are compared because the loop below finds names that nobody expected, but not those
  // that are missing.
  EXPECT_EQ(names.size(), rows.size());
  for (const std::string& name : names) {
    ASSERT_TRUE(rows.contains(name)) << name;
    EXPECT_EQ(read(name), rows.at(name)) << name;
  }
  EXPECT_THAT(columns_of("x.y"), ElementsAre("Area (km2)", "select", "a\"b", "größe"));
  EXPECT_THAT(columns_of("computed"), ElementsAre("a", "b", "c"));
}

// Each table goes through the same steps and ends by being deleted, which the next one needs,
// because all of them are renamed to the same name. The broken views stay in the file until the
// loop is over, so the renaming has to succeed in spite of them, where SQLite's own ALTER TABLE
// would stop at the first.
TEST_F(ForeignStore, IsChangedAndRenamed) {
  for (const std::string& name : tables()) {
    if (name == "broken" || name == "above" || name == "sound") continue;
    SCOPED_TRACE(name);
    // Taken before anything is changed, to be compared after the column and the table have their
    // new names.
    const int32_t rows = read(name);
    const std::string column = columns_of(name)[0];
    // A column more, under a new name, in a table that has one, too.
    const bool is_virtual = name == "words", has_its_own_types = name == "strictly";
    GX_COLUMN_DEF_A added{"added", GX_STRING_TYPE, 20, 0, 1, GX_ROWID_NONE};
    // SQLite alters no virtual table, and a STRICT one accepts just a few names of types, so the
    // new column is refused in words and in strictly. In the others it must succeed.
    EXPECT_EQ(GX_table_add_column(handle_, name.c_str(), &added) == 0,
              !is_virtual && !has_its_own_types);
    // A new name needs no type, so strictly takes this one, and words alone refuses.
    EXPECT_EQ(GX_table_rename_column(handle_, name.c_str(), column.c_str(), "first") == 0,
              !is_virtual);
    EXPECT_EQ(GX_table_rename(handle_, name.c_str(), "renamed"), GXE_SUCCESS);
    // The refused change must have left the virtual table's column as it was: it is still body,
    // under the table's new name.
    EXPECT_EQ(columns_of("renamed")[0], is_virtual ? column : "first");
    EXPECT_EQ(read("renamed"), rows);
    EXPECT_EQ(GX_table_truncate(handle_, "renamed"), GXE_SUCCESS);
    EXPECT_EQ(GX_table_delete(handle_, "renamed"), GXE_SUCCESS);
  }
  // The views were left out above, since they can't go through those steps. Deleting must work
  // even for the two that SQLite can no longer prepare.
  for (const char* view : {"sound", "broken", "above"})
    EXPECT_EQ(GX_table_delete(handle_, view), GXE_SUCCESS) << view;
  EXPECT_THAT(tables(), testing::IsEmpty());
}

// Another program has renamed a table with shapes and their column, and dropped one of two layers.
TEST_F(ForeignStore, KeepsItsLayers) {
  // Both tables begin with nothing but a key. Creating the layers gives them the shape column that
  // the other program renames below.
  ASSERT_EQ(run("CREATE TABLE gone (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE places (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  insert(1, "POINT (1 1)");
  GX_LAYERINFO other = layer_;
  // Ten bytes are the four letters and the closing zero, at two bytes each.
  memcpy(other.table, u"gone", 10);
  ASSERT_EQ(GX_layer_create(handle_, &other, 0, 0), GXE_SUCCESS);
  sqlite3* program = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &program), SQLITE_OK);
  // Done by plain SQLite, so the library hears of none of it while it happens. Its records still
  // name places, shape and gone, and it has to match them with the file later.
  for (const char* sql :
       {"DROP VIEW above", "DROP VIEW broken",  // SQLite renames nothing past them
        "ALTER TABLE places RENAME TO \"my places\"",
        "ALTER TABLE \"my places\" RENAME COLUMN shape TO \"the shape\"", "DROP TABLE gone",
        "DELETE FROM keyed"})
    EXPECT_EQ(sqlite3_exec(program, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sql;
  sqlite3_close(program);
  // The calls name Store on purpose. Through Places the tables of that fixture would be set up
  // again, and the test is about those that are already in the file.
  Store::TearDown();  // the next connection finds them again
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  int32_t count = 0;
  GX_LAYERINFO** layers = nullptr;
  ASSERT_EQ(GX_layer_get_info_list(handle_, &layers, &count), GXE_SUCCESS);
  // The layer of the dropped table must be gone from the list, and the renamed one must have been
  // kept and not counted twice.
  ASSERT_EQ(count, 1);
  char table[420], column[129];
  EXPECT_EQ(GX_layerinfo_get_spatial_column(layers[0], table, column), GXE_SUCCESS);
  EXPECT_STREQ(table, "my places");
  EXPECT_STREQ(column, "the shape");
  GX_layer_free_info_list(count, layers);
  // The row inserted before the renaming is still there and can be read under the new names.
  EXPECT_EQ(read("my places"), 1);
}

// Each is made of two others, so SQLite takes hours to prepare all of them.
TEST_F(ForeignStore, IsListedWhateverItsViewsAre) {
  const std::vector<std::string> before = tables();
  sqlite3* program = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &program), SQLITE_OK);
  // One transaction for all hundred views spares a write to the disk for each of them.
  std::string sql = "BEGIN; CREATE VIEW v0 AS SELECT 1 AS a;";
  constexpr int kViews = 100;
  for (int i = 1; i < kViews; ++i) {
    const std::string last = std::to_string(i - 1);
    sql +=
        "CREATE VIEW v" + std::to_string(i) + " AS SELECT v.a FROM v" + last + " v, v" + last + ";";
  }
  EXPECT_EQ(sqlite3_exec(program, (sql + "COMMIT").c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(program);
  const auto start = std::chrono::steady_clock::now();
  // v0 and the 99 views of the loop make kViews together.
  EXPECT_EQ(tables().size(), before.size() + kViews);
  // k is a text, so the refusal is the right answer. It stands inside the measured time because
  // registering a table must not prepare the views, either.
  EXPECT_EQ(register_table(handle_, "keyed", "k"), GXE_INVALID_ROW_ID_COLUMN);
  // The limit covers both calls above. The steady clock isn't moved when somebody sets the time.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

// GeoPackage and SpatiaLite name their tables there, so it is asked about each one.
TEST_F(ForeignStore, HasNoEndlessCatalogues) {
  sqlite3* program = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &program), SQLITE_OK);
  for (const char* view : {"gpkg_contents AS SELECT x AS table_name",
                           "gpkg_geometry_columns AS SELECT x AS table_name, x AS column_name",
                           "geometry_columns AS SELECT x AS f_table_name, x AS f_geometry_column",
                           "views_geometry_columns AS SELECT x AS view_name"})
    EXPECT_EQ(sqlite3_exec(program,
                           ("CREATE VIEW " + std::string(view) +
                            " FROM (WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM "
                            "c) SELECT x FROM c)")
                               .c_str(),
                           nullptr, nullptr, nullptr),
              SQLITE_OK);
  sqlite3_close(program);
  // Each step takes the name that the one before it has given: parent becomes mother, child
  // becomes children, then the column and the table go. Every one of these calls has a reason to
  // look into the catalogues.
  EXPECT_THAT(columns_of("child"), ElementsAre("id", "parent"));
  EXPECT_EQ(GX_table_rename_column(handle_, "child", "parent", "mother"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename(handle_, "child", "children"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "children", "mother"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete(handle_, "children"), GXE_SUCCESS);
}

// The server would run it at every opening, for ever.
TEST_F(ForeignStore, HasNothingThatRunsByItselfInTheServersTables) {
  // The library has to let go of the file before it is copied and overwritten. With a connection
  // still open, a part of the contents could stand in the log beside it.
  Store::TearDown();
  // The column is called release so that the query can stand in for kob_formats, which has a
  // column of that name.
  const std::string endless =
      "WITH RECURSIVE c(release) AS (SELECT 1 UNION ALL SELECT 1 FROM c) SELECT release FROM c";
  // Each part puts something of which SQLite runs the contents by itself where a plain table of
  // the engine should be, or on one: a view, a virtual table over a view, a trigger, a generated
  // column, an index on an expression. The reason is a piece of the message that must name the
  // culprit. KOB_Formats is written in mixed case because SQLite takes names without regard to
  // case.
  const struct {
    std::string sql;
    const char* reason;
  } kParts[] = {
      {"DROP TABLE kob_formats; CREATE VIEW KOB_Formats AS " + endless, "KOB_Formats is a view"},
      {"DROP TABLE kob_formats; CREATE VIEW rows AS SELECT 1 AS rowid, release FROM (" + endless +
           "); CREATE VIRTUAL TABLE kob_formats USING fts5(release, content = 'rows')",
       "table kob_formats"},
      {"CREATE TRIGGER changed AFTER UPDATE ON kob_layers BEGIN SELECT count(*) FROM (" + endless +
           "); END",
       "trigger changed on kob_layers"},
      {"DROP TABLE kob_formats; CREATE TABLE kob_formats (a, release AS (a LIKE '%a%a%a%b'))",
       "table kob_formats"},
      {"PRAGMA writable_schema = ON; UPDATE sqlite_schema SET sql = replace(sql, 'realdate', "
       "'realdate, a \uFEFFAS (description LIKE ''%a%a%b'')'), tbl_name = CAST(tbl_name AS BLOB) "
       "WHERE name = 'kob_formats'",
       "table kob_formats"},
      {"CREATE INDEX likes ON kob_layers (table_name LIKE '%a%a%a%b')", "index likes"},
      {"CREATE TABLE z (a); CREATE TRIGGER far AFTER UPDATE ON kob_registry BEGIN UPDATE z SET a = "
       "1; END",
       "trigger far on kob_registry"},
  };
  // Every round starts from this copy, so the parts don't add up and each message belongs to one
  // cause.
  std::filesystem::copy_file(path_, path_ + ".sound");
  for (const auto& [sql, reason] : kParts) {
    SCOPED_TRACE(sql);
    std::filesystem::copy_file(path_ + ".sound", path_,
                               std::filesystem::copy_options::overwrite_existing);
    sqlite3* program = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &program), SQLITE_OK);
    ASSERT_EQ(sqlite3_exec(program, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(program);
    sqlite3_close(program);
    // A handle of its own, because the fixture's connection is closed here and this one must not
    // come about.
    GX_CONNECTION* handle = nullptr;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &handle),
              GXE_DBMS_ERROR);
    // The status is the same for all parts. The text alone shows that the opening was refused for
    // the expected reason and not for some other damage to the file.
    EXPECT_THAT(error.err_msg1, testing::HasSubstr(reason));
  }
  // The unchanged file takes its place again and must open, which also shows that the copies were
  // refused for what the parts had added.
  std::filesystem::rename(path_ + ".sound", path_);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
}

// Nor does SQL that runs through this library make anything there that would lock everybody out.
TEST_F(ForeignStore, IsOpenedAgainWhateverSqlHasMadeThere) {
  // An ordinary name may have a CHECK. It becomes a problem with the last statement below, which
  // would bring the table with its CHECK among the names that begin with kob_.
  ASSERT_EQ(run("CREATE TABLE large (a integer CHECK (a > 9))"), GXE_SUCCESS);
  // All five would leave something that the opening refuses, so they have to fail when they are
  // run. The prefix counts in capitals, too, and renaming is no way around it.
  for (const char* sql : {"CREATE TABLE KOB_orders (a integer CHECK (a > 0))",
                          "CREATE VIEW kob_view AS SELECT * FROM kob_layers",
                          "CREATE INDEX i ON kob_layers (lower(table_name))",
                          "CREATE TRIGGER log AFTER INSERT ON kob_layers BEGIN DELETE FROM large; "
                          "END",
                          "ALTER TABLE large RENAME TO kob_large"})
    EXPECT_EQ(run(sql), GXE_DBMS_ERROR) << sql;
  // The prefix alone is not forbidden, and neither is a view that merely reads an engine's table.
  // What counts is whether there is something to run under such a name or on such a table.
  EXPECT_EQ(run("CREATE TABLE kob_plain (a integer)"), GXE_SUCCESS);
  EXPECT_EQ(run("CREATE VIEW plain AS SELECT * FROM kob_layers"), GXE_SUCCESS);
  // Opening once more proves that what was allowed above locks nobody out.
  Store::TearDown();
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
}

namespace {

// A file of which the engine has made nothing.
class StrangersFile : public kob::test::Store {
 protected:
  void SetUp() override {}
  void TearDown() override {}
  // Several statements may stand in one text. The connection that runs them is closed before the
  // library opens the file.
  void make(const char* sql) {
    ask(sql);
    Store::SetUp();
  }
  // Another program's first value.
  std::string ask(const char* sql) {
    std::string value;
    sqlite3* program = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &program), SQLITE_OK);
    // SQLite refuses load_extension() until a connection allows it, and the tests with SpatiaLite
    // load it by SQL.
    sqlite3_enable_load_extension(program, 1);
    // It compares no more than the lengths, which is enough to give the collation a meaning. It is
    // registered for this connection alone, so the library meets a name that it doesn't know.
    const auto compare = [](void*, int a, const void*, int b, const void*) { return a - b; };
    sqlite3_create_collation(program, "LOCALIZED", SQLITE_UTF8, nullptr, compare);
    const auto keep = [](void* to, int, char** values, char**) {
      *static_cast<std::string*>(to) = values[0] ? values[0] : "NULL";
      // Anything but zero would make sqlite3_exec stop and report an error.
      return 0;
    };
    // SQLite sets it when something fails. Otherwise it stays null, which sqlite3_free accepts.
    char* message = nullptr;
    EXPECT_EQ(sqlite3_exec(program, sql, keep, &value, &message), SQLITE_OK) << message;
    sqlite3_free(message);
    sqlite3_close(program);
    return value;
  }
};

// Made into whole numbers, these keys would change: '007' would be 7, '1e3' would be 1000, '08001'
// would be 8001, and 1.5 would lose its half. So they are refused as row ids, whether the engine
// or the user gives them, and the file must be as before.
TEST_F(StrangersFile, KeepsItsKeys) {
  make(
      "CREATE TABLE parcels (code text PRIMARY KEY, n) WITHOUT ROWID; INSERT INTO parcels VALUES "
      "('007', 1), ('1e3', 2); CREATE TABLE loose (k, n int); INSERT INTO loose VALUES ('08001', "
      "1); CREATE TABLE halves (k real); INSERT INTO halves VALUES (1.5); CREATE TABLE whole (k "
      "bigint PRIMARY KEY); INSERT INTO whole VALUES (12)");
  GX_ERROR_A error{};
  for (const int32_t type : {GX_ROWID_ENGINE, GX_ROWID_USER}) {
    EXPECT_EQ(register_table(handle_, "parcels", "code", type), GXE_INVALID_ROW_ID_COLUMN);
    ASSERT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
    // The two messages are joined, because the phrase may stand in either or run from one into the
    // other.
    EXPECT_THAT(std::string(error.err_msg1) + error.err_msg2,
                testing::HasSubstr("the column code of the table parcels"));
    EXPECT_EQ(register_table(handle_, "loose", "k", type), GXE_INVALID_ROW_ID_COLUMN);
    EXPECT_EQ(register_table(handle_, "halves", "k", type), GXE_INVALID_ROW_ID_COLUMN);
  }
  // A bigint key isn't SQLite's own rowid, but its values are whole numbers, so nothing is lost
  // when it is registered.
  EXPECT_EQ(register_table(handle_, "whole", "k"), GXE_SUCCESS);
  Store::TearDown();
  // quote() puts a text into quotes and leaves a number bare, so '007' shows both the zeros and
  // that it is still a text.
  EXPECT_EQ(ask("SELECT group_concat(quote(code)) FROM parcels"), "'007','1e3'");
  EXPECT_EQ(ask("SELECT quote(k) FROM loose"), "'08001'");
  EXPECT_EQ(ask("SELECT k FROM whole"), "12");
}

// ... until somebody writes.
TEST_F(StrangersFile, KeepsItsJournal) {
  make("CREATE TABLE t (n int); INSERT INTO t VALUES (5)");
  EXPECT_EQ(number("SELECT n FROM t"), 5);
  Store::TearDown();
  EXPECT_EQ(ask("PRAGMA journal_mode"), "delete");
  Store::SetUp();
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO t VALUES (6)"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  Store::TearDown();
  EXPECT_EQ(ask("PRAGMA journal_mode"), "wal");
  // 5 was there and 6 was written, so the log was carried over and nothing is missing.
  EXPECT_EQ(ask("SELECT sum(n) FROM t"), "11");
}

// Their buffers begin with less.
TEST_F(StrangersFile, TakesTextsAsLongAsItsColumnsSay) {
  make("CREATE TABLE t (s varchar(2147483647), n nvarchar(1000000000))");
  const std::string narrow(3'000'000, 'x');
  const std::u16string wide(3'000'000, u'\u00e9');
  const char* columns[] = {"s", "n"};
  // One row is written with its text copied by a call, the other with it bound to the program's
  // own buffer, so there are two rows to read below.
  for (const bool is_bound : {false, true}) {
    // The stream keeps the address of this for the bound column, so it has to exist until the
    // execution.
    uint16_t there = GX_VALUE_PRESENT;
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
    EXPECT_EQ(
        is_bound ? GX_stream_bind_input_column(stream_, 1, const_cast<char*>(narrow.data()), &there)
                 : GX_stream_set_string(stream_, 1, narrow.c_str()),
        GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_nstring(stream_, 2, wide.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  const char* tables[] = {"t"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 2, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  for (int row = 0; row < 2; ++row) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    // One place more, for the zero that the library writes at the end.
    std::string read(narrow.size() + 1, '\0');
    std::u16string wide_read(wide.size() + 1, u'\0');
    EXPECT_EQ(GX_stream_get_string(stream_, 1, read.data()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_nstring(stream_, 2, wide_read.data()), GXE_SUCCESS);
    // c_str() cuts off that zero: read itself is one letter longer than narrow and would not be
    // equal. EXPECT_TRUE also keeps millions of letters out of the report when it fails.
    EXPECT_TRUE(read.c_str() == narrow && wide_read.c_str() == wide);
  }
  Store::TearDown();
}

// The tests of this class run twice, with either order of the bytes, since SQLite keeps the texts
// of such a file, and the names in its schema, in that encoding.
class FileInUtf16 : public StrangersFile, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Both, FileInUtf16, testing::Values("UTF-16le", "UTF-16be"));

TEST_P(FileInUtf16, HasLayers) {
  GX_COORDREF* degrees = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), GXE_SUCCESS);
  // The encoding has to be set before the first table is made. After that SQLite keeps what the
  // file has.
  make((std::string("PRAGMA encoding = '") + GetParam() +
        "'; CREATE TABLE trees (id integer primary key)")
           .c_str());
  EXPECT_EQ(make_layer(u"trees", GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, degrees),
            GXE_SUCCESS);
  GX_SHAPE* shape = nullptr;
  ASSERT_EQ(GX_shape_create(degrees, &shape), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (1 2)", shape), GXE_SUCCESS);
  const char* columns[] = {"shape"};
  EXPECT_EQ(GX_stream_insert_table(stream_, "trees", 1, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, shape), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  GX_shape_free(shape);
  Store::TearDown();
  // count(shape) leaves out NULL, so 1 means that the row has its shape and not merely that there
  // is a row.
  EXPECT_EQ(ask("SELECT count(shape) FROM trees"), "1");
  GX_coordref_free(degrees);
}

// SQLite would rename no table then, nor make one anew.
TEST_F(StrangersFile, MayHaveACollationOfItsOwn) {
  make(
      "CREATE TABLE contacts (n text COLLATE LOCALIZED); CREATE INDEX by_name ON contacts (n); "
      "INSERT INTO contacts VALUES ('b'), ('a'); CREATE TABLE trees (id integer primary key, n "
      "mediumint); INSERT INTO trees VALUES (3, 7)");
  EXPECT_EQ(number("SELECT n FROM trees"), 7);
  EXPECT_EQ(register_table(handle_, "trees", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename(handle_, "trees", "forest"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename_column(handle_, "forest", "n", "height"), GXE_SUCCESS);
  // This row would have to be sorted into by_name, which can't be done without the collation. A
  // refusal is right, since an index in a wrong order would be worse.
  EXPECT_NE(run("INSERT INTO contacts VALUES ('c')"), GXE_SUCCESS);
  Store::TearDown();
  EXPECT_EQ(ask("SELECT id FROM forest"), "3");
  // The check goes through ask(), which has the collation and can therefore compare the order of
  // the index, too.
  EXPECT_EQ(ask("PRAGMA integrity_check"), "ok");
}

// A GeoPackage names its tables in catalogues, in the names of its index and triggers, and inside
// the SQL of those triggers. A table that is renamed must be renamed in all of these places. The
// new name has an apostrophe, which has to be doubled where it stands in a text and not where it
// is an identifier.
TEST_F(StrangersFile, NamesItsTablesInAGeoPackage) {
  make(
      "CREATE TABLE gpkg_contents (table_name TEXT PRIMARY KEY, identifier TEXT UNIQUE); CREATE "
      "TABLE gpkg_geometry_columns (table_name TEXT REFERENCES gpkg_contents (table_name), "
      "column_name TEXT); CREATE TABLE gpkg_ogr_contents (table_name TEXT, feature_count INTEGER); "
      "CREATE TABLE pts (fid INTEGER PRIMARY KEY, shape POINT, n int); CREATE VIRTUAL TABLE "
      "rtree_pts_shape USING rtree (id, minx, maxx, miny, maxy); CREATE TRIGGER "
      "rtree_pts_shape_insert AFTER INSERT ON pts BEGIN INSERT INTO rtree_pts_shape VALUES "
      "(NEW.fid, 1, 1, 1, 1); END; CREATE TRIGGER trigger_insert_feature_count_pts AFTER INSERT ON "
      "pts BEGIN UPDATE gpkg_ogr_contents SET feature_count = feature_count + 1 WHERE "
      "lower(table_name) = lower('pts'); END; INSERT INTO gpkg_contents VALUES ('pts', 'pts'); "
      "INSERT INTO gpkg_geometry_columns VALUES ('pts', 'shape'); INSERT INTO gpkg_ogr_contents "
      "VALUES ('pts', 0)");
  EXPECT_EQ(make_layer(u"pts"), GXE_INVALID_COLUMN_TYPE);  // whose shapes nobody else could read
  ASSERT_EQ(register_table(handle_, "pts", "fid"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename(handle_, "pts", "it's"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename_column(handle_, "it's", "shape", "geom"), GXE_SUCCESS);
  // Renaming makes triggers anew, which would put them behind the engine's own. The newest entry
  // must still be kob_table_1.
  EXPECT_EQ(
      ask("SELECT name FROM sqlite_schema WHERE type = 'trigger' ORDER BY rowid DESC LIMIT 1"),
      "kob_table_1");  // SQLite runs the newest first
  // Its programs know the types of new columns, where they have a word for them.
  for (const int32_t type : {GX_INT16_TYPE, GX_INT32_TYPE, GX_INT64_TYPE, GX_FLOAT64_TYPE,
                             GX_STRING_TYPE, GX_DATE_TYPE}) {
    // The rest of the name is zero from the braces, so each type has a column named by a single
    // letter of its own.
    GX_COLUMN_DEF_A column{};
    column.column_name[0] = static_cast<char>('a' + type);
    column.kob_type = type;
    column.size = 20;
    column.nulls_allowed = 1;
    ASSERT_EQ(GX_table_add_column(handle_, "it's", &column), GXE_SUCCESS) << type;
  }
  ASSERT_EQ(make_layer(u"it's"), GXE_SUCCESS);
  // The first three are the columns that the file came with, the next six are those of the loop in
  // its order, and the BLOB at the end is the shape column of the layer.
  EXPECT_EQ(ask("SELECT group_concat(type) FROM pragma_table_info('it''s')"),
            "INTEGER,POINT,INT,SMALLINT,MEDIUMINT,int64(20),DOUBLE,TEXT(20),realdate,BLOB");
  // Written through the library, this row has to set off the GeoPackage's triggers: the count goes
  // from 0 to 1, and the index gets an entry.
  ASSERT_EQ(run("INSERT INTO \"it's\" (n) VALUES (5)"), GXE_SUCCESS);
  // The joins make one text of all three catalogues: it's, it's, geom and 1 for the one table. If
  // any of them had kept the old name there would be no common row, and the answer would be NULL.
  const auto names = [&] {
    return ask(
        "SELECT group_concat(table_name || identifier || column_name || feature_count) FROM "
        "gpkg_contents JOIN gpkg_geometry_columns USING (table_name) JOIN gpkg_ogr_contents "
        "USING (table_name)");
  };
  // What belongs to the index and the triggers, without the engine's own triggers and without the
  // tables that SQLite's rtree keeps for itself.
  const char* const kParts =
      "SELECT group_concat(name) FROM (SELECT name FROM sqlite_schema WHERE (name LIKE 'rtree%' OR "
      "type = 'trigger' AND name NOT GLOB 'kob_*') AND name NOT LIKE '%_node' AND name NOT LIKE "
      "'%_parent' AND name NOT LIKE "
      "'%_rowid' ORDER BY name)";
  EXPECT_EQ(names(), "it'sit'sgeom1");
  EXPECT_EQ(ask(kParts),
            "rtree_it's_geom,rtree_it's_geom_insert,trigger_insert_feature_count_it's");
  EXPECT_EQ(ask("SELECT count(*) FROM \"rtree_it's_geom\""), "1");
  ASSERT_EQ(GX_table_delete(handle_, "it's"), GXE_SUCCESS);
  EXPECT_EQ(names(), "NULL");
  // names() gives NULL as soon as one of the three catalogues lacks the table, so the first of
  // them is counted by itself.
  EXPECT_EQ(ask("SELECT count(*) FROM gpkg_contents"), "0");
  EXPECT_EQ(ask(kParts), "NULL");
  Store::TearDown();
}

// The trigger calls ST_IsEmpty, ST_MinX and others, which SQLite doesn't have. A row can therefore
// be written only if the library brings these functions to its connection. The shape is read as
// bytes from one table and written to another.
TEST_F(StrangersFile, MayBeAGeoPackage) {
  constexpr char kPoint[] = "47500001E61000000101000000000000000000004000000000000008C0";  // 2, -3
  make(("CREATE TABLE places (fid INTEGER PRIMARY KEY, geom POINT, note text); CREATE TABLE "
        "extents (id, a, b, c, d); CREATE TRIGGER entered AFTER INSERT ON places WHEN NEW.geom NOT "
        "NULL AND NOT ST_IsEmpty(NEW.geom) BEGIN INSERT INTO extents VALUES (NEW.fid, "
        "ST_MinX(NEW.geom), ST_MaxX(NEW.geom), ST_MinY(NEW.geom), ST_MaxY(NEW.geom)); END; CREATE "
        "TABLE old (g POINT, t text); INSERT INTO old VALUES (x'" +
        std::string(kPoint) + "', x'47500001')")
           .c_str());
  const char *columns[] = {"g", "t"}, *tables[] = {"old"}, *geometry[] = {"geom"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 2, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  GX_BLOB_INFO blob{};
  ASSERT_EQ(GX_stream_get_blob(stream_, 1, &blob), GXE_SUCCESS);
  char text[100];  // a piece of it would be taken for all
  EXPECT_EQ(GX_stream_get_string(stream_, 2, text), GXE_INVALID_COLUMN_VALUE);
  // The library leaves its buffer to the caller, who has to free it, so the bytes are copied
  // first.
  const std::string bytes(blob.blob_buffer, static_cast<size_t>(blob.blob_length));
  std::free(blob.blob_buffer);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, geometry), GXE_SUCCESS);
  // It borrows the bytes, which must stay as they are until the stream has been executed.
  const GX_BLOB_INFO written{static_cast<int32_t>(bytes.size()), const_cast<char*>(bytes.data())};
  ASSERT_EQ(GX_stream_set_blob(stream_, 1, &written), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  Store::TearDown();
  EXPECT_EQ(ask("SELECT hex(geom) FROM places"), kPoint);
  // The row's id is 1, and the box of a point has no extent: 2.0 twice for x and -3.0 twice for y.
  EXPECT_EQ(ask("SELECT id || ':' || a || b || c || d FROM extents"), "1:2.02.0-3.0-3.0");
}

// An extension belongs to the connection that loads it, and each ask() opens a new one, so this
// stands before each question that needs SpatiaLite. The row that it gives itself is overwritten
// by the next statement's.
constexpr char kLoad[] = "SELECT load_extension('mod_spatialite'); ";

// One geometry column has the same name as its table, apart from a capital. Replacing the old name
// wherever it occurs would spoil the column when the table is renamed, so the two have to be told
// apart in the catalogues and in the triggers.
TEST_F(StrangersFile, NamesItsTablesInSpatiaLite) {
  make((std::string(kLoad) +
        "SELECT InitSpatialMetaData(1, 'WGS84'); CREATE TABLE Trees (id INTEGER PRIMARY KEY, name "
        "TEXT); SELECT AddGeometryColumn('Trees', 'Geom', 4326, 'POINT', 'XY'); SELECT "
        "CreateSpatialIndex('Trees', 'Geom'); SELECT AddGeometryColumn('Trees', 'trees', 4326, "
        "'POINT', 'XY'); INSERT INTO Trees VALUES (1, 'oak', MakePoint(1, 2, 4326), NULL); SELECT "
        "UpdateLayerStatistics('Trees', 'Geom'); CREATE VIEW old AS SELECT id AS ROWID, Geom FROM "
        "Trees; INSERT INTO views_geometry_columns VALUES ('old', 'geom', 'rowid', 'trees', "
        "'geom', 1)")
           .c_str());
  const auto ask_spatially = [&](const std::string& sql) { return ask((kLoad + sql).c_str()); };
  const std::string kEntries =
      "SELECT group_concat(f_table_name || f_geometry_column) FROM geometry_columns";
  EXPECT_NE(GX_table_rename(handle_, "Trees", "it's"), GXE_SUCCESS);  // which SpatiaLite can't have
  EXPECT_EQ(GX_table_rename(handle_, "Trees", "Forest"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename_column(handle_, "Forest", "Geom", "Place"), GXE_SUCCESS);
  // SpatiaLite keeps these names in small letters. Both columns have followed the table, and trees
  // is still the name of a column.
  EXPECT_EQ(ask_spatially(kEntries), "forestplace,foresttrees");
  EXPECT_EQ(ask_spatially("SELECT f_table_name || view_geometry FROM views_geometry_columns"),
            "forestplace");
  // Its triggers still keep the index and refuse what is no point.
  ask_spatially(
      "INSERT INTO Forest VALUES (2, 'ash', MakePoint(3, 4, 4326), MakePoint(1, 1, 4326))");
  // The first digit is the 1 by which SpatiaLite calls the index valid, the second is the count of
  // its entries, the oak and the ash.
  EXPECT_EQ(ask_spatially("SELECT CheckSpatialIndex('Forest', 'Place') || count(*) FROM "
                          "idx_Forest_Place"),
            "12");
  // The frame is the ash's point and nothing around it, so the search must find row 2 under the
  // new names.
  EXPECT_EQ(ask_spatially("SELECT rowid FROM SpatialIndex WHERE f_table_name = 'Forest' AND "
                          "f_geometry_column = 'Place' AND search_frame = BuildMbr(3, 4, 3, 4)"),
            "2");
  // No trigger may still speak of geom as a text. 'trees' may occur, as it is still a column, so
  // the second condition looks just at what belongs to Place, where it could mean nothing but the
  // old table.
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE sql LIKE '%geom''%' AND tbl_name = "
                "'Forest' OR sql LIKE '%''trees''%' AND name LIKE '%_Place'"),
            "0");

  // The entry of the dropped column goes, and that of the other one stays.
  EXPECT_EQ(GX_table_drop_column(handle_, "Forest", "trees"), GXE_SUCCESS);
  EXPECT_EQ(ask_spatially(kEntries), "forestplace");
  EXPECT_EQ(GX_table_delete(handle_, "old"), GXE_SUCCESS);
  EXPECT_EQ(ask_spatially("SELECT count(*) FROM views_geometry_columns"), "0");
  EXPECT_EQ(GX_table_delete(handle_, "Forest"), GXE_SUCCESS);
  EXPECT_EQ(ask_spatially(kEntries), "NULL");
  // The tables of the spatial index must go with their table. LIKE ignores case, so this finds
  // idx_Forest, too.
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'idx_forest%'"), "0");
  Store::TearDown();
}

TEST_F(StrangersFile, SaysWhenItNeedsSpatiaLite) {
  make((std::string(kLoad) +
        "SELECT InitSpatialMetaData(1, 'NONE'); CREATE TABLE trees (id INTEGER PRIMARY KEY); "
        "SELECT AddGeometryColumn('trees', 'geom', -1, 'POINT', 'XY')")
           .c_str());
  // No extension is loaded on the library's connection, and the triggers of the table need one.
  // The failure may come when the statement is prepared or when it is run. Either will do, if the
  // message tells which function helps.
  int32_t status = GX_stream_prepare_sql(stream_, "INSERT INTO trees VALUES (1, NULL)");
  if (!status) status = GX_stream_execute(stream_);
  EXPECT_NE(status, GXE_SUCCESS);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg1).find("GX_connection_load_extension"), std::string::npos)
      << error.err_msg1;
}

// As other programs mean them: INTEGER has room for any number.
TEST_F(StrangersFile, KeepsItsLongNumbers) {
  make(
      "CREATE TABLE gpkg_contents (table_name TEXT PRIMARY KEY, identifier TEXT); INSERT INTO "
      "gpkg_contents VALUES ('visits', 'visits'); CREATE TABLE visits (fid INTEGER PRIMARY KEY, at "
      "INTEGER, n MEDIUMINT); CREATE TABLE log (n INTEGER, at INTEGER, big UNSIGNED BIG INT, port "
      "smallint unsigned, bytes LONGBLOB); INSERT INTO log VALUES (1, 1735164000000, 5, 65535, "
      "x'00'), (2, NULL, 6, 1, NULL)");
  const auto types = [&](const char* table) {
    int16_t count = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    EXPECT_EQ(GX_table_describe(handle_, table, &count, &columns), GXE_SUCCESS);
    std::vector<int32_t> types;
    for (int16_t i = 0; i < count; ++i) types.push_back(columns[i].kob_type);
    GX_table_free_descriptions(columns);
    return types;
  };
  EXPECT_THAT(types("visits"), ElementsAre(GX_INT64_TYPE, GX_INT64_TYPE, GX_INT32_TYPE));
  // In log n holds 1 and 2 and is told as 32 bits, while the long number in at makes that one 64.
  // 65535 is above 32767, so port has 32 bits, although it is declared as a smallint.
  EXPECT_THAT(types("log"), ElementsAre(GX_INT32_TYPE, GX_INT64_TYPE, GX_INT64_TYPE, GX_INT32_TYPE,
                                        GX_BLOB_TYPE));
  EXPECT_EQ(number("SELECT at FROM log"), 1735164000000);
  const char* columns[] = {"at"};
  const int64_t later = 1735164000001;
  for (const char* table : {"visits", "log"}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, table, 1, columns), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_int64(stream_, 1, &later), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // Of one that nothing tells to be long no half gets lost.
  ASSERT_EQ(GX_stream_insert_table(stream_, "log", 1, std::array{"n"}.data()), GXE_SUCCESS);
  // n was told as 32 bits, so a number of 64 is refused instead of being cut, and the message
  // names the call by which the column can be made wider.
  EXPECT_EQ(GX_stream_set_int64(stream_, 1, &later), GXE_WRONG_COLUMN_TYPE);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_THAT(error.err_msg2, testing::HasSubstr("GX_table_alter_column"));
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Once it is declared the rows don't matter.
  GX_COLUMNINFO** list = nullptr;
  int16_t count = 0;
  ASSERT_EQ(GX_table_get_column_list(handle_, "log", &list, &count), GXE_SUCCESS);
  // The column at is given back just as it was described, which writes its 64 bits into the
  // declaration.
  EXPECT_EQ(GX_table_alter_column(handle_, "log", list[1]), GXE_SUCCESS);
  GX_table_free_column_list(count, list);
  EXPECT_EQ(run("DELETE FROM log"), GXE_SUCCESS);
  // Without rows at keeps the type that was declared. port falls back to 16 bits, because the
  // 65535 that had widened it is gone.
  EXPECT_THAT(types("log"), ElementsAre(GX_INT32_TYPE, GX_INT64_TYPE, GX_INT64_TYPE, GX_INT16_TYPE,
                                        GX_BLOB_TYPE));
  Store::TearDown();
  EXPECT_EQ(ask("SELECT at FROM visits"), "1735164000001");
}

// A count of milliseconds would pass for a day that nobody has written.
TEST_F(StrangersFile, HasNumbersThatAreNoDays) {
  make(
      "CREATE TABLE visits (id INTEGER PRIMARY KEY, seen realdate, born realdate(-2), at "
      "timestamptz); "
      "INSERT INTO visits VALUES (1, 1e300, 1e300, 1e300), (2, 1e10, 1e10, 1e10), (3, -5, -5, -5), "
      "(4, 5373484.5, 5373484.5, 5373484.5), (5, 5373484, 5373484, 5373484)");
  const char* columns[] = {"seen", "born", "at"};
  for (int64_t id = 1; id <= 5; ++id) {
    SCOPED_TRACE(id);
    const int32_t status = id == 5 ? GXE_SUCCESS : GXE_INVALID_COLUMN_VALUE;
    ASSERT_EQ(GX_stream_fetch_row64(stream_, "visits", id, 3, columns), GXE_SUCCESS);
    double date = 0;
    GX_TM day{};
    GX_DBTIMESTAMPTZINFO moment{};
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &date), status);
    EXPECT_EQ(GX_stream_get_date(stream_, 1, &day), status);
    EXPECT_EQ(GX_stream_get_oledate(stream_, 2, &date), status);
    EXPECT_EQ(GX_stream_get_timestamptz(stream_, 3, &moment), status);
    // tm_year counts from 1900, so it is 8099 here.
    if (!status) EXPECT_EQ(day.tm_year + 1900, 9999);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// SQLite cuts them to what an integer or a float has.
TEST_F(StrangersFile, HasNumbersOutsideOfTheirTypes) {
  make("CREATE TABLE far (n bigint, f float32); INSERT INTO far VALUES (1e300, 1e300), (-8, -8)");
  const char *columns[] = {"n", "f"}, *tables[] = {"far"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 2, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  int64_t n = 0;
  float f = 0;
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_int64(stream_, 1, &n), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(GX_stream_get_float(stream_, 2, &f), GXE_INVALID_COLUMN_VALUE);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_int64(stream_, 1, &n), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_float(stream_, 2, &f), GXE_SUCCESS);
  EXPECT_EQ(n, -8);
  EXPECT_EQ(f, -8);
}

// What a client writes has the type that he was told of the column.
TEST_F(StrangersFile, HasColumnsWithoutTypes) {
  make("CREATE TABLE loose (n, t); INSERT INTO loose VALUES (1, 'a')");
  const char* columns[] = {"n", "t"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "loose", 2, columns), GXE_SUCCESS);
  const int32_t two = 2;
  EXPECT_EQ(GX_stream_set_integer(stream_, 1, &two), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "b"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  Store::TearDown();
  EXPECT_EQ(ask("SELECT group_concat(quote(n) || quote(t)) FROM loose"), "1'a',2'b'");
}

// Beside a text they are told as texts, and are none when they come back.
TEST_F(StrangersFile, KeepsItsNumbersBesideTexts) {
  make(
      "CREATE TABLE loose (n); INSERT INTO loose VALUES (1.5), (7), ('7'), ('a'); CREATE TABLE "
      "strictly (n any) STRICT; INSERT INTO strictly SELECT n FROM loose; CREATE TABLE lists (n "
      "JSONINTEGERLIST); INSERT INTO lists VALUES ('[1, 2]')");
  // The name of this type contains INT, from which SQLite would conclude that it holds integers.
  // The value is a list and must come as it stands.
  EXPECT_EQ(first_text("SELECT n FROM lists"), "[1, 2]");
  const char* columns[] = {"n"};
  for (const char* table : {"loose", "strictly"}) {
    for (const auto& [row, text] : {std::pair{1, "1.5"}, {2, "7"}, {3, "7"}, {4, "8"}}) {
      ASSERT_EQ(GX_stream_set_row(stream_, table, row, 1, columns), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_string(stream_, 1, text), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    }
    EXPECT_EQ(first_text("SELECT group_concat(quote(n)) FROM " + std::string(table)),
              "1.5,7,'7','8'");
  }
}

// SQLite doesn't count what their triggers change.
// SQLite itself needs hours for the columns of the last one.
TEST_F(StrangersFile, HasViewsThatNobodyHasTimeFor) {
  std::string views =
      "CREATE TABLE wanted (n int32); INSERT INTO wanted VALUES (5); CREATE VIEW v0 "
      "AS SELECT n FROM wanted";
  for (int i = 1; i < 50; ++i) {
    const std::string before = "v" + std::to_string(i - 1);
    views += "; CREATE VIEW v" + std::to_string(i) + " AS SELECT a.n FROM " + before + " a, " +
             before + " b";
  }
  ask(views.c_str());
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  EXPECT_EQ(number("SELECT n FROM wanted"), 5);
  // A small view of the same chain still works: v2 gives a single 5, and the UNION merges it with
  // the other.
  EXPECT_EQ(number("SELECT n FROM v2 UNION SELECT 5"), 5);
}

// The table is empty, so no value can tell the types: they have to come from the expressions,
// through the view, up to its last column.
TEST_F(StrangersFile, HasWideViews) {
  std::string view = "CREATE TABLE narrow (n int32); CREATE VIEW wide AS SELECT n + 0 AS c0";
  for (int i = 1; i < 1999; ++i)
    view += ", n + " + std::to_string(i) + (i % 2 ? ".5" : "") + " AS c" + std::to_string(i);
  ask((view + " FROM narrow").c_str());
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT * FROM wide"), GXE_SUCCESS);
  GX_COLUMN_DEF_A column{};
  // The position counts from one, so 1998 is c1997, which adds 1997.5 and is a float. 1999 is
  // c1998, which adds a whole number to an integer.
  ASSERT_EQ(GX_stream_describe_column(stream_, 1998, &column), GXE_SUCCESS);
  EXPECT_EQ(column.kob_type, GX_FLOAT64_TYPE);
  ASSERT_EQ(GX_stream_describe_column(stream_, 1999, &column), GXE_SUCCESS);
  EXPECT_EQ(column.kob_type, GX_INT32_TYPE);
}

// SQLite's count of changes leaves out what an INSTEAD OF trigger does for a view, and would be
// zero both times. The library must still tell an update that met a row from one that met none.
TEST_F(StrangersFile, HasViewsThatAreWritten) {
  make(
      "CREATE TABLE books (id INTEGER PRIMARY KEY, title TEXT); INSERT INTO books VALUES (1, 'a'), "
      "(2, 'b'); CREATE VIEW titles AS SELECT title FROM books; CREATE TRIGGER renamed INSTEAD OF "
      "UPDATE ON titles BEGIN UPDATE books SET title = NEW.title WHERE title = OLD.title; END");
  const char* columns[] = {"title"};
  const auto update = [&](const char* where) {
    EXPECT_EQ(GX_stream_update_table(stream_, "titles", 1, columns, where), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_string(stream_, 1, "c"), GXE_SUCCESS);
    const int32_t status = GX_stream_execute(stream_);
    // It is closed before the status is returned, so that the next call finds the stream free even
    // after a failure.
    GX_stream_close(stream_, 1);
    return status;
  };
  EXPECT_EQ(update("title = 'b'"), GXE_SUCCESS);
  EXPECT_EQ(update("title = 'b'"), GXE_NO_ROWS_UPDATED);
  Store::TearDown();
  EXPECT_EQ(ask("SELECT group_concat(title) FROM books"), "a,c");
}

// They have no ids of SQLite's own.
TEST_F(StrangersFile, ChangesRowsByTheirIdsInViewsAndKeyedTables) {
  make(
      "CREATE TABLE keyed (id INTEGER PRIMARY KEY, title TEXT) WITHOUT ROWID; INSERT INTO keyed "
      "VALUES (7, 'a'), (8, 'b'); CREATE TABLE hidden (id INTEGER PRIMARY KEY, rowid INTEGER, "
      "title TEXT); INSERT INTO hidden VALUES (1, 2, 'a'), (2, 1, 'b'); CREATE VIEW titles AS "
      "SELECT * FROM keyed; CREATE TRIGGER named "
      "INSTEAD OF UPDATE ON titles BEGIN UPDATE keyed SET title = NEW.title WHERE id = OLD.id; "
      "END; CREATE TRIGGER gone INSTEAD OF DELETE ON titles BEGIN DELETE FROM keyed WHERE id = "
      "OLD.id; END");
  const char* columns[] = {"title"};
  const auto update = [&](const char* table, int32_t id, const char* title) {
    int32_t status = GX_stream_update_row(stream_, table, &id, 1, columns);
    if (!status) status = GX_stream_set_string(stream_, 1, title);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  for (const char* table : {"keyed", "titles"}) {
    EXPECT_EQ(update(table, 7, "c"), GXE_NO_ROW_ID_OR_SHAPE);
    ASSERT_EQ(register_table(handle_, table, "id", GX_ROWID_USER), GXE_SUCCESS);
    // The title is the name by which the row was reached, so the query below shows that this very
    // call has arrived in keyed, for the view by way of its trigger.
    EXPECT_EQ(update(table, 7, table), GXE_SUCCESS);
    EXPECT_EQ(first_text("SELECT title FROM keyed WHERE id = 7"), table);
    EXPECT_EQ(update(table, 9, "c"), GXE_NO_ROWS_UPDATED);
    EXPECT_EQ(GX_stream_delete_row(stream_, table, 9), GXE_ROW_NOT_FOUND);
  }
  EXPECT_EQ(GX_stream_delete_row(stream_, "titles", 7), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_row(stream_, "keyed", 8), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM keyed"), 0);
  // Another column has the name by which SQLite knows its ids.
  EXPECT_EQ(update("hidden", 2, "c"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT group_concat(title) FROM hidden"), "a,c");
}

// A client has texts up to the first zero, and what stands behind it would be lost.
TEST_F(StrangersFile, HasTextsWithZeros) {
  make(
      "CREATE TABLE texts (t TEXT); INSERT INTO texts VALUES (CAST(x'410042' AS TEXT)), "
      "(CAST(x'4100' AS TEXT))");
  char text[100];
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT t FROM texts ORDER BY rowid"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_string(stream_, 1, text), GXE_INVALID_COLUMN_VALUE);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_string(stream_, 1, text), GXE_SUCCESS);
  EXPECT_STREQ(text, "A");
  Store::TearDown();
}

// SQLite's users change a column by making its table anew, and the counter of ids may go with it.
TEST_F(StrangersFile, StillGivesIds) {
  make("CREATE TABLE trees (id INTEGER PRIMARY KEY, name TEXT)");
  ASSERT_EQ(register_table(handle_, "trees", "id"), GXE_SUCCESS);
  const char* columns[] = {"name"};
  const auto insert = [&] {
    int32_t status = GX_stream_insert_table(stream_, "trees", 1, columns);
    if (!status) status = GX_stream_set_string(stream_, 1, "oak");
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  const auto make_anew = [&](const std::string& body) {
    ask(("CREATE TABLE new (id " + body +
         "); INSERT INTO new SELECT * FROM trees; DROP TABLE "
         "trees; ALTER TABLE new RENAME TO trees")
            .c_str());
  };
  ASSERT_EQ(insert(), GXE_SUCCESS);
  // The first and the third key are SQLite's rowid, which it fills by itself. A bigint key is an
  // ordinary column and would stay NULL in a row that names no id.
  for (const char* body : {"INTEGER PRIMARY KEY, name TEXT", "bigint PRIMARY KEY, name TEXT",
                           "INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT"}) {
    make_anew(body);
    EXPECT_EQ(insert(), GXE_SUCCESS) << body;
  }
  // With neither rows nor a counter there is nothing to go on from, and the new row must still get
  // an id. count(id) would leave out a NULL.
  ask("DELETE FROM trees; DELETE FROM sqlite_sequence WHERE name = 'trees'");
  EXPECT_EQ(insert(), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT count(id) FROM trees"), "1");
  ask("UPDATE trees SET id = 7");
  // The key is a text now, and after 'a7' there is no next number. The insert has to fail and
  // leave the one row as it is.
  make_anew("text PRIMARY KEY, name TEXT");
  ask("UPDATE trees SET id = 'a7'");
  EXPECT_EQ(insert(), GXE_INVALID_ROW_ID_COLUMN);
  Store::TearDown();
  EXPECT_EQ(ask("SELECT group_concat(id) FROM trees"), "a7");
}

// Of a longer name a client is told 128 letters, and gives them back.
TEST_F(StrangersFile, HasLongNames) {
  const std::string question(128, 'q'), twice(128, 't');
  make(("CREATE TABLE answers (" + question + "1 text, " + twice + "1 text, " + twice +
        "2 text); INSERT INTO answers VALUES ('yes', 'no', 'none')")
           .c_str());
  const char* columns[] = {question.c_str()};
  ASSERT_EQ(GX_stream_update_table(stream_, "answers", 1, columns, "1 = 1"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_string(stream_, 1, "maybe"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename_column(handle_, "answers", twice.c_str(), "t"), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_table_rename_column(handle_, "answers", question.c_str(), "q"), GXE_SUCCESS);
  Store::TearDown();
  EXPECT_EQ(ask("SELECT q FROM answers"), "maybe");
}

}  // namespace
