// Between two connections another program, which knows nothing of the engine, renames, rebuilds or
// drops a table or a column of each kind. The next connection finds it again, or it is gone:
// nothing that was known of it holds for something else.
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "tests/support/parcels.h"

namespace {

using testing::ContainsRegex;
using testing::Not;

// Drops every bracketed part along with its brackets: depth rises before the test on '(' and falls
// after it on ')', so "a(b(c))d" gives "ad". MayHaveAnOldSQLite needs it to tell a FROM that
// belongs to an UPDATE from one inside a subquery.
std::string outside_brackets(const std::string& sql) {
  std::string all;
  int depth = 0;
  for (const char c : sql) {
    if (c == '(') ++depth;
    if (!depth) all += c;
    if (c == ')') --depth;
  }
  return all;
}

// Sets up six tables, each with something different for the engine to remember: states, a past, a
// comment, images, a text index, shapes. A test changes the file through let_another_program and
// then compares what known or count says with the expected text. Both use the members handle_ and
// stream_, which let_another_program replaces.
class OtherProgram : public kob::test::Parcels {
 protected:
  void SetUp() override {
    Parcels::SetUp();  // parcels, with shapes
    // This row goes in before the table has versions, the next two only at the state. So parcels
    // counts 1 row plainly and 1 + 2 = 3 at state_at_.
    insert(0, {1, 10});
    give_versions();
    state_at_ = edit(0);
    insert(state_at_, {2, 20});
    insert(state_at_, {3, 30});

    ASSERT_EQ(run("CREATE TABLE roads (id INTEGER PRIMARY KEY, name varchar(20), lanes int32)"), 0);
    ASSERT_EQ(register_table(handle_, "roads", "id"), 0);
    ASSERT_EQ(run("INSERT INTO roads VALUES (1, 'A1', 2), (2, 'A2', 4), (3, 'A3', 4)"), 0);
    GX_ARCHIVEINFO* archive = nullptr;
    ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
    ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, "roads"), 0);
    ASSERT_EQ(GX_archiveinfo_set_history_table(archive, "roads_past"), 0);
    ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "oid"), 0);
    ASSERT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), 0);
    ASSERT_EQ(GX_archive_create(handle_, archive), 0);
    GX_archiveinfo_free(archive);
    const WChar* tables[] = {u"roads"};
    // The moment is taken after the three roads are in and before one is deleted. In any other
    // order "before" and now would give the same count; this way they give 3 and 2.
    ASSERT_EQ(GX_archive_differences_init(handle_, 1, tables, &moment_), 0);
    ASSERT_EQ(run("DELETE FROM roads WHERE id = 1"), 0);

    ASSERT_EQ(run("CREATE TABLE names (id INTEGER PRIMARY KEY, name varchar(20))"), 0);
    ASSERT_EQ(register_table(handle_, "names", "id"), 0);
    ASSERT_EQ(GX_table_set_comment(handle_, u"names", u"of people"), 0);

    ASSERT_EQ(run("CREATE TABLE photos (id INTEGER PRIMARY KEY)"), 0);
    GX_RASCOLINFO* column = nullptr;
    ASSERT_EQ(GX_rascolinfo_create(&column), 0);
    ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "photos", "image"), 0);
    ASSERT_EQ(GX_rastercolumn_create(handle_, column), 0);
    GX_rascolinfo_free(column);

    ASSERT_EQ(run("CREATE TABLE notes (title text, body text)"), 0);
    // Just one of the two rows contains "bridge", the word that known searches for, so a search
    // that works finds 1 and not 2.
    ASSERT_EQ(run("INSERT INTO notes VALUES ('Rivers', 'a bridge'), ('Roads', 'a tunnel')"), 0);
    GX_FULLTEXTINDEXINFO* index = nullptr;
    const WChar* columns[] = {u"title", u"body"};
    ASSERT_EQ(GX_fulltextindexinfo_create(&index), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_index_name(index, u"words"), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_columns(index, 2, columns), 0);
    ASSERT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"notes", index), 0);
    GX_fulltextindexinfo_free(index);

    ASSERT_EQ(run("CREATE TABLE trees (id INTEGER PRIMARY KEY)"), 0);
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(plane_, &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "trees", "place"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), 0);
    // The flag is put straight into the struct, and must be there before GX_layer_create gets it.
    layer->eflags |= kWithoutIndex;
    ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
    GX_layerinfo_free(layer);
  }

  // `parameters`: of the next connection.
  void let_another_program(const std::string& sql, const std::string& parameters = "") {
    // The engine's session ends completely before the change, the stream going before the
    // connection it was made on. Whatever was set on the old stream, a state or a moment, is gone
    // afterwards, so a test must set it again.
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    sqlite3* other = nullptr;
    // A bare SQLite connection, without anything that the engine adds to its own. sqlite3_exec
    // runs the statements one after another and stops at the first that fails, whose message then
    // appears in the test's output.
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    char* message = nullptr;
    EXPECT_EQ(sqlite3_exec(other, sql.c_str(), nullptr, nullptr, &message), SQLITE_OK) << message;
    sqlite3_free(message);
    sqlite3_close(other);
    handle_ = connect("kob:sqlite:file:" + path_ + parameters, "");
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  }
  // Only the engine's next connection is read-only. The change itself is made through the other
  // one, which can write.
  void connect_to_read(const std::string& after) { let_another_program(after, "?mode=ro"); }

  // Gives the first column of each row. It must not be null, because row[0] goes straight into a
  // std::string; the definitions of triggers and views, for which it is used, are texts.
  std::vector<std::string> texts(const char* sql) {
    std::vector<std::string> found;
    sqlite3* other = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    const auto add = [](void* all, int, char** row, char**) {
      static_cast<std::vector<std::string>*>(all)->push_back(row[0]);
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(other, sql, add, &found, nullptr), SQLITE_OK);
    sqlite3_close(other);
    return found;
  }

  // Gives the first row's value as text, or the code of the first step that failed, so that a
  // refusal can be compared like a number. A state or a moment set on the stream before holds for
  // this one count: MakesPlainTables relies on the next one being plain again.
  std::string count(const std::string& table, const char* column = "count(*)") {
    const char *columns[] = {column}, *tables[] = {table.c_str()};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(tables);
    // Each step runs only while the status is still 0, so the code that comes out is that of the
    // step that failed and not of a later one.
    int32_t rows = 0, status = GX_stream_query(stream_, 1, columns, &construct);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    if (!status) status = GX_stream_get_integer(stream_, 1, &rows);
    GX_stream_close(stream_, 1);
    return std::to_string(status ? status : rows);
  }

  // All that the engine knows of a table.
  std::string known(const std::string& table) {
    // Facts are added in a fixed order, and only where the engine has something to tell, so the
    // whole text can be compared at once. For roads it grows from "2 rows" to "2 rows, ids in id"
    // and then "2 rows, ids in id, before 3". A table that is gone leaves just the code from
    // count, as in kGone.
    std::string all = count(table) + " rows";
    char name[420], column[129];
    if (!GX_registration_get_info(handle_, table.c_str(), registration_)) {
      int32_t type = 0;
      GX_reginfo_get_rowid_column(registration_, column, &type);
      all += std::string(", ids in ") + column;
      if (GX_reginfo_is_multiversion(registration_)) {
        // The state has to be set again right before this count; the first count above was made
        // without one and gives the rows of the base.
        see(state_at_);
        all += ", at the state " + count(table);
      }
      if (GX_reginfo_is_archiving(registration_)) {
        GX_stream_set_branch_moment(stream_, 0, moment_, 0, 0);
        all += ", before " + count(table);
      }
    }
    int32_t size = 0;
    GX_LAYERINFO** layers = nullptr;
    // The list covers the whole store, so the entries are filtered by name. A layer still listed
    // under a table's old name would therefore be missing from the text of the new one. Rasters
    // are treated the same way below.
    EXPECT_EQ(GX_layer_get_info_list(handle_, &layers, &size), 0);
    for (int32_t i = 0; i < size; ++i)
      if (!GX_layerinfo_get_spatial_column(layers[i], name, column) && name == table)
        all += std::string(", shapes in ") + column;
    GX_layer_free_info_list(size, layers);
    GX_RASCOLINFO** rasters = nullptr;
    EXPECT_EQ(GX_rastercolumn_get_info_list(handle_, &rasters, &size), 0);
    for (int32_t i = 0; i < size; ++i)
      if (!GX_rascolinfo_get_raster_column(rasters[i], name, column) && name == table)
        all += std::string(", images in ") + column;
    GX_rastercolumn_free_info_list(size, rasters);
    const std::u16string wide(table.begin(), table.end());
    // A table without a comment may also answer with success and an empty text, which counts as no
    // comment here.
    WChar comment[5000] = u"";
    if (!GX_table_get_comment(handle_, wide.c_str(), comment) && *comment) all += ", a comment";
    WChar* search = nullptr;
    // The engine gives a condition, not a result. It is put behind WHERE in a statement of our
    // own, so the test also shows that the condition fits the table under its present name.
    if (!GX_table_get_fulltext_sql(handle_, wide.c_str(), u"bridge", &search)) {
      all += ", finds ";
      // The name is quoted because some tables are called, for example, "all roads".
      const std::u16string sql = u"SELECT count(*) FROM \"" + wide + u"\" WHERE " + search;
      // The statuses of the following calls are not looked at: if one of them fails and no number
      // arrives, the text says "finds -1", which matches no expectation.
      int32_t found = -1;
      GX_stream_prepare_sqlW(stream_, sql.c_str());
      GX_stream_execute(stream_);
      GX_stream_fetch(stream_);
      GX_stream_get_integer(stream_, 1, &found);
      GX_stream_close(stream_, 1);
      GX_table_free_fulltext_sql(search);
      all += std::to_string(found);
    }
    return all;
  }

  static constexpr uint32_t kWithoutIndex = 0x40000000;
  // Both are set once in SetUp and outlive the connections: the state with the two added parcels,
  // and the moment at which there were still three roads.
  int64_t state_at_ = 0;
  double moment_ = 0;
};

// What known says of the untouched tables. They are used again after renames, since a new name for
// the table alone must change nothing in the text. kGone holds the code that count returns for a
// table that does not exist.
constexpr char kParcels[] = "1 rows, ids in id, at the state 3, shapes in place",
               kRoads[] = "2 rows, ids in id, before 3", kNames[] = "0 rows, ids in id, a comment",
               kPhotos[] = "0 rows, images in image", kNotes[] = "2 rows, finds 1",
               kTrees[] = "0 rows, shapes in place", kGone[] = "-37 rows";

// The steps build on one another: each finds the store as the previous one left it, so they cannot
// be reordered or run alone. A step lists just the tables worth a look after it. The first changes
// nothing and shows that the expectations hold at the start.
TEST_F(OtherProgram, IsFollowed) {
  // What is lost depends on the change. Without "old roads", "all roads" keeps its ids but has no
  // past. The rebuilt lots loses ids and states, yet keeps its shapes, as it has a geometry column
  // spot again; likewise people, with title and words, can still be searched. In the next step the
  // tables of the same names lack such columns or the layer's table, and nothing is left but the
  // rows.
  const struct {
    const char* sql;
    std::vector<std::pair<const char*, std::string>> known;
  } kSteps[] = {
      {"SELECT 1",
       {{"parcels", kParcels},
        {"roads", kRoads},
        {"names", kNames},
        {"photos", kPhotos},
        {"notes", kNotes},
        {"trees", kTrees}}},
      {"ALTER TABLE parcels RENAME TO lots; ALTER TABLE roads RENAME TO \"all roads\"; ALTER TABLE "
       "roads_past RENAME TO \"old roads\"; ALTER TABLE names RENAME TO people; ALTER TABLE photos "
       "RENAME TO pictures; ALTER TABLE notes RENAME TO papers; ALTER TABLE trees RENAME TO woods",
       {{"lots", kParcels},
        {"parcels", kGone},
        {"all roads", kRoads},
        {"people", kNames},
        {"pictures", kPhotos},
        {"papers", kNotes},
        {"woods", kTrees}}},
      {"ALTER TABLE lots RENAME COLUMN id TO nr; ALTER TABLE lots RENAME COLUMN place TO spot; "
       "ALTER "
       "TABLE lots RENAME COLUMN n TO number; ALTER TABLE \"all roads\" RENAME COLUMN id TO nr; "
       "ALTER TABLE \"all roads\" RENAME COLUMN name TO label; ALTER TABLE \"old roads\" RENAME "
       "COLUMN since TO begins; ALTER TABLE people RENAME COLUMN id TO nr; ALTER TABLE pictures "
       "RENAME COLUMN image TO photo; ALTER TABLE papers RENAME COLUMN body TO words; ALTER TABLE "
       "woods RENAME COLUMN place TO spot",
       {{"lots", "1 rows, ids in nr, at the state 3, shapes in spot"},
        {"all roads", "2 rows, ids in nr, before 3"},
        {"people", "0 rows, ids in nr, a comment"},
        {"pictures", "0 rows, images in photo"},
        {"papers", kNotes},
        {"woods", "0 rows, shapes in spot"}}},
      // Two take each other's names.
      {"ALTER TABLE people RENAME TO x; ALTER TABLE papers RENAME TO people; ALTER TABLE x RENAME "
       "TO "
       "papers; ALTER TABLE lots ADD COLUMN height int32; ALTER TABLE \"all roads\" ADD COLUMN "
       "surface int32; ALTER TABLE \"old roads\" DROP COLUMN lanes",
       {{"papers", "0 rows, ids in nr, a comment"},
        {"people", kNotes},
        {"lots", "1 rows, ids in nr, at the state 3, shapes in spot"},
        {"all roads", "2 rows, ids in nr, before 3"}}},
      {"ALTER TABLE lots DROP COLUMN number; DROP TABLE \"old roads\"",
       {{"lots", "1 rows, ids in nr, at the state 3, shapes in spot"},
        {"all roads", "2 rows, ids in nr"}}},
      // Made anew by hand, without triggers and indexes.
      {"CREATE TABLE x (nr INTEGER PRIMARY KEY, spot geometry); INSERT INTO x SELECT nr, spot FROM "
       "lots; DROP TABLE lots; ALTER TABLE x RENAME TO lots; DROP TABLE pictures; CREATE TABLE "
       "pictures (id INTEGER PRIMARY KEY, photo raster); DROP TABLE people; CREATE TABLE people "
       "(title text, words text); INSERT INTO people VALUES ('Rivers', 'a bridge')",
       {{"lots", "1 rows, shapes in spot"},
        {"pictures", "0 rows, images in photo"},
        {"people", "1 rows, finds 1"}}},
      // Others of the same names, or none.
      {"DROP TABLE lots; CREATE TABLE lots (spot geometry); DROP TABLE \"all roads\"; CREATE TABLE "
       "\"all roads\" (a int32); DROP TABLE pictures; CREATE TABLE pictures (a int32); DROP TABLE "
       "people; CREATE TABLE people (a int32); DROP TABLE papers; DROP TABLE woods",
       {{"lots", "0 rows"},
        {"all roads", "0 rows"},
        {"pictures", "0 rows"},
        {"people", "0 rows"},
        {"papers", kGone},
        {"woods", kGone}}},
      {"CREATE TABLE papers (a int32)", {{"papers", "0 rows"}}},
  };
  for (const auto& [sql, expected] : kSteps) {
    SCOPED_TRACE(sql);
    // Without this the loop would go on with a handle_ that failed to connect.
    ASSERT_NO_FATAL_FAILURE(let_another_program(sql));
    for (const auto& [table, facts] : expected) EXPECT_EQ(known(table), facts) << table;
    // Nothing stands in the way of the next change.
    if (known("all roads") != kGone) EXPECT_EQ(run("DELETE FROM \"all roads\" WHERE 0"), 0);
    // Creating, renaming and deleting a table makes the engine write its own records after each
    // step, which would fail if leftovers of the changed tables were in its way. Both names are
    // free again for the next step.
    ASSERT_EQ(run("CREATE TABLE passing (a int32)"), 0);
    EXPECT_EQ(GX_table_rename(handle_, "passing", "past"), 0);
    EXPECT_EQ(GX_table_delete(handle_, "past"), 0);
  }
}

// Who restores one table from a dump, or changes it as SQLite's users do, has a plain one. Others
// would take it for that with the drafts and the past.
TEST_F(OtherProgram, MakesPlainTables) {
  // count gives codes as text, so the code is turned into text once for the comparisons below.
  const std::string refused = std::to_string(GXE_TABLE_NOT_REGISTERED);
  // The stream is closed first, so that nothing from an earlier use, such as a state, is mixed
  // with the moment.
  const auto count_before = [&](const std::string& table) {
    GX_stream_close(stream_, 1);
    GX_stream_set_branch_moment(stream_, 0, moment_, 0, 0);
    return count(table);
  };
  const auto count_at_state = [&](const std::string& table) {
    see(state_at_);
    return count(table);
  };
  // Two ways to end up with a plain table: parcels is rebuilt under its own name, and roads
  // becomes a copy while the real one lives on as former. The engine has to follow the table and
  // not the name.
  ASSERT_NO_FATAL_FAILURE(let_another_program(
      "CREATE TABLE x (id INTEGER PRIMARY KEY, n int32, place geometry); INSERT INTO x SELECT id, "
      "n, "
      "place FROM parcels; DROP TABLE parcels; ALTER TABLE x RENAME TO parcels; ALTER TABLE roads "
      "RENAME TO former; CREATE TABLE roads AS SELECT * FROM former"));
  see(state_at_);
  EXPECT_EQ(count("parcels", "id"), refused);  // though its types are looked for now
  // The two texts are joined, not added: "1" parcel and "2" roads. Without a state or a moment the
  // plain tables can be read as usual.
  EXPECT_EQ(count("parcels") + count("roads"), "12");
  EXPECT_EQ(count_at_state("parcels"), refused);
  // Setting the state succeeds, as it names no table yet. The refusal comes once parcels is to be
  // updated at it.
  EXPECT_EQ(GX_stream_set_state64(stream_, state_at_, -1, 0), 0);
  const char* column = "n";
  EXPECT_EQ(GX_stream_update_table(stream_, "parcels", 1, &column, "id = 1"),
            GXE_TABLE_NOT_REGISTERED);
  EXPECT_EQ(count_before("roads"), refused);
  // The real table took its past along to the new name: two rows now, three at the moment.
  EXPECT_EQ(count_before("former"), "3");
  EXPECT_EQ(count_at_state("names"), "0");  // it was never anything else

  ASSERT_EQ(register_table(handle_, "parcels", "id"), 0);
  // Registered again, the table can be read at the state, but the edits of its predecessor do not
  // come back: there is 1 row and not 3.
  EXPECT_EQ(count_at_state("parcels"), "1");
  ASSERT_NO_FATAL_FAILURE(
      let_another_program("DROP TABLE roads; ALTER TABLE former RENAME TO roads; CREATE TABLE "
                          "former AS SELECT * FROM roads"));
  // Back under its first name, the real table has its past again. The new former is a copy of its
  // two present rows; unlike the copy called roads above it is not refused, and is simply counted
  // as it is.
  EXPECT_EQ(count_before("roads"), "3");
  EXPECT_EQ(count_before("former"), "2");
}

// Earlier releases have entered tables without a mark. The end of any session gives them one.
TEST_F(OtherProgram, IsFollowedInOlderStores) {
  // This call ends by connecting anew. That session is closed at the start of the next call,
  // before the renames, and its end is what gives the tables their marks back. Putting both
  // changes into one call would leave the engine nothing to follow them by.
  let_another_program(
      "DROP TRIGGER kob_table_1; DROP TRIGGER kob_table_2; DROP TRIGGER kob_table_3");
  let_another_program(
      "ALTER TABLE names RENAME TO people; ALTER TABLE parcels RENAME TO lots; ALTER TABLE roads "
      "RENAME TO streets");
  EXPECT_EQ(known("people"), kNames);
  EXPECT_EQ(known("lots"), kParcels);
  EXPECT_EQ(known("streets"), kRoads);
}

// What SQLite has learned since 2018 is a mistake in the file to an older one, which then opens
// none of its tables. Earlier releases have left such triggers.
TEST_F(OtherProgram, MayHaveAnOldSQLite) {
  // The trigger is replaced by one of the same name that uses both a window function and UPDATE
  // ... FROM, the kinds of thing the patterns below look for.
  let_another_program(
      "DROP TRIGGER kob_raster_added_1; CREATE TRIGGER kob_raster_added_1 AFTER INSERT ON photos "
      "BEGIN UPDATE photos SET id = n FROM (SELECT row_number() OVER () AS n); END");
  let_another_program("ALTER TABLE photos RENAME TO pictures");
  let_another_program("");
  const std::vector<std::string> definitions =
      texts("SELECT sql FROM sqlite_schema WHERE type IN ('trigger', 'view')");
  // With an empty list the loop below would pass without having checked anything.
  EXPECT_GT(definitions.size(), 20u);
  for (const std::string& sql : definitions) {
    EXPECT_THAT(sql,
                Not(ContainsRegex(" OVER |MATERIALIZED|RETURNING|DISTINCT FROM|FILTER|NULLS")));
    // Brackets are taken out first, since a FROM in a subquery is fine: "UPDATE t SET a = (SELECT
    // b FROM c)" becomes "UPDATE t SET a = " and passes. The trigger planted above keeps its FROM
    // and would be caught. [^;]* keeps the match within one statement.
    EXPECT_THAT(outside_brackets(sql), Not(ContainsRegex("(BEGIN|;) ?UPDATE [^;]* FROM ")));
  }
  EXPECT_EQ(known("pictures"), kPhotos);
}

// Who wants to insert rows without the engine's functions may take its trigger away.
TEST_F(OtherProgram, MayDropATrigger) {
  // The base of parcels has one row, so the SELECT adds exactly one more, with the id 9. The
  // indexes and the text trigger go too, though the insert does not need that: reading must not
  // depend on them.
  let_another_program(
      "DROP TRIGGER kob_insert_1; DROP TRIGGER kob_replace_1; DROP TRIGGER kob_vbase_INSERT_1; "
      "INSERT INTO parcels SELECT 9, n, place FROM parcels; DROP INDEX kob_raster_rows_1; DROP "
      "INDEX kob_history_2; DROP TRIGGER kob_text_insert_1");
  // The new row is in the base, which the state shows as well: 1 + 1 = 2 rows plainly, and 3 + 1 =
  // 4 at the state.
  EXPECT_EQ(known("parcels"), "2 rows, ids in id, at the state 4, shapes in place");
  EXPECT_EQ(read(0, 5).size(), 2u);  // in a window
  EXPECT_EQ(known("roads"), kRoads);
  EXPECT_EQ(known("photos"), kPhotos);
  EXPECT_EQ(known("notes"), kNotes);
}

// The history has to follow each column and not its name. After the exchange the text column is
// called lanes, so a history read by the old names would give the number of lanes, 2, in place of
// "A1".
TEST_F(OtherProgram, MayExchangeTheNamesOfColumns) {
  let_another_program(
      "BEGIN; ALTER TABLE roads RENAME COLUMN name TO x; ALTER TABLE roads RENAME COLUMN lanes TO "
      "name; ALTER TABLE roads RENAME COLUMN x TO lanes; COMMIT");
  ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, moment_, 0, 0), 0);
  const char *columns[] = {"lanes"}, *tables[] = {"roads"};
  GX_SQL_CONSTRUCT_A construct{};
  construct.num_tables = 1;
  construct.tables = const_cast<char**>(tables);
  // This road was deleted after the moment, so its values can only come from the history.
  construct.where = const_cast<char*>("id = 1");
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  char was[21] = "";
  EXPECT_EQ(GX_stream_get_string(stream_, 1, was), 0);
  EXPECT_STREQ(was, "A1");
}

// An edit keeps each value in its column, whatever another program does to the columns.
class EditedColumns : public OtherProgram {
 protected:
  // Goes straight to Store, past the set-up of OtherProgram and Parcels, so none of their tables
  // exist here. state_ therefore has to be created in this place.
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(GX_stateinfo_create(&state_), 0);
  }
  // The row as the state has it, "Ann|Main 1|111"; or what is wrong.
  std::string row(int64_t state) {
    // The columns are asked for anew at each call, so the text follows the table as it is now, in
    // its present order. Column 0, the id, is left out.
    std::vector<const char*> names;
    int16_t count = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    EXPECT_EQ(GX_table_describe(handle_, "people", &count, &columns), 0);
    for (int16_t i = 1; i < count; ++i) names.push_back(columns[i].column_name);
    const char* tables[] = {"people"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    int32_t status = see(state);
    // The count goes down by one here for the id left out above, and the loop over the values
    // relies on the lowered number. If an earlier step failed it is not lowered, but then the loop
    // does not run either.
    if (!status) status = GX_stream_query(stream_, --count, names.data(), &construct);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    std::string values;
    for (int16_t i = 1; !status && i <= count; ++i) {
      char value[100] = "";
      // A value that cannot be read, such as a null, is shown by its code in its own place, and
      // the others still follow. Only a failure of the whole query replaces the entire text.
      const int32_t failed = GX_stream_get_string(stream_, i, value);
      values += (i > 1 ? "|" : "") + std::string(failed ? std::to_string(failed) : value);
    }
    GX_stream_close(stream_, 1);
    GX_table_free_descriptions(columns);
    return status ? std::to_string(status) : values;
  }
};

TEST_F(EditedColumns, KeepTheirValues) {
  const std::string null = std::to_string(GXE_NULL_VALUE);
  // The first statement of each change is put behind "ALTER TABLE people " below, which is why it
  // lacks these words. The row before is New|Main|111|t. When street is dropped and phone takes
  // its name, New|111|t must remain: 111 under the name street, and no Main from the old one.
  const std::pair<std::string, std::string> kCases[] = {
      {"DROP phone; ALTER TABLE people ADD email text", "New|Main|t|" + null},
      {"DROP street; ALTER TABLE people ADD email text DEFAULT '-'", "New|111|t|-"},
      {"DROP tax; ALTER TABLE people ADD email text", "New|Main|111|" + null},
      {"RENAME phone TO tel; ALTER TABLE people DROP tax", "New|Main|111"},
      {"RENAME phone TO tel; ALTER TABLE people DROP street; ALTER TABLE people ADD phone text",
       "New|111|t|" + null},
      {"DROP street; ALTER TABLE people RENAME phone TO street", "New|111|t"},
      {"DROP street; ALTER TABLE people ADD street text", "New|111|t|" + null},
      {"RENAME tax TO x; ALTER TABLE people RENAME phone TO tax; ALTER TABLE people RENAME x TO "
       "phone",
       "New|Main|111|t"}};
  for (const auto& [change, expected] : kCases) {
    SCOPED_TRACE(change);
    ASSERT_EQ(run("CREATE TABLE people (id INTEGER PRIMARY KEY, owner text, street text, phone "
                  "text, tax text)"),
              0);
    ASSERT_EQ(run("INSERT INTO people VALUES (1, 'Old', 'Main', '111', 't')"), 0);
    ASSERT_EQ(register_table(handle_, "people", "id", GX_ROWID_ENGINE, true), 0);
    const int64_t edited = edit(0);
    // Only owner is written, but the row at the state must still have all its other values, each
    // from the right column.
    const char* columns[] = {"owner"};
    ASSERT_EQ(see(edited), 0);
    ASSERT_EQ(GX_stream_update_table(stream_, "people", 1, columns, "id = 1"), 0);
    ASSERT_EQ(GX_stream_set_string(stream_, 1, "New"), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_NO_FATAL_FAILURE(let_another_program("ALTER TABLE people " + change));
    EXPECT_EQ(row(edited), expected);
    // State and table both go, so that the next case can create people afresh under the same name.
    ASSERT_EQ(GX_state_delete64(handle_, edited), 0);
    ASSERT_EQ(GX_table_delete(handle_, "people"), 0);
  }
}

// Nobody who may write has noted them yet.
TEST_F(OtherProgram, MakesPlainTablesAlsoForWhoMayOnlyRead) {
  // The same rebuilding as in MakesPlainTables, but the engine cannot write down what it finds on
  // connecting. It must reach the same answers from the file as it is.
  ASSERT_NO_FATAL_FAILURE(connect_to_read(
      "CREATE TABLE x AS SELECT * FROM parcels; DROP TABLE parcels; ALTER TABLE x RENAME TO "
      "parcels; ALTER TABLE roads RENAME TO former; CREATE TABLE roads AS SELECT * FROM former"));
  see(state_at_);
  EXPECT_EQ(count("parcels"), std::to_string(GXE_TABLE_NOT_REGISTERED));
  EXPECT_EQ(count("names"), "0");
  for (const auto& [table, rows] :
       {std::pair{"roads", std::to_string(GXE_TABLE_NOT_REGISTERED)}, {"former", "3"}}) {
    GX_stream_close(stream_, 1);
    GX_stream_set_branch_moment(stream_, 0, moment_, 0, 0);
    EXPECT_EQ(count(table), rows) << table;
  }
}

TEST_F(OtherProgram, IsFollowedByWhoMayOnlyRead) {
  // The name parcels passes to the former roads. Whoever went by names would look for shapes and
  // states in a table that has only a past.
  ASSERT_NO_FATAL_FAILURE(connect_to_read(
      "ALTER TABLE parcels RENAME COLUMN n TO number; ALTER TABLE parcels ADD COLUMN height int32 "
      "NOT NULL DEFAULT 7; ALTER TABLE parcels RENAME TO lots; ALTER TABLE roads RENAME TO "
      "parcels; ALTER TABLE photos RENAME COLUMN image TO photo; ALTER TABLE trees RENAME COLUMN "
      "place TO spot"));
  EXPECT_EQ(known("lots"), kParcels);
  EXPECT_EQ(known("parcels"), kRoads);
  EXPECT_EQ(known("trees"), "0 rows, shapes in spot");
  EXPECT_EQ(known("photos"), "0 rows, images in photo");
}

// Also in the middle of a command, which then writes the row with them.
TEST_F(OtherProgram, MayAddColumnsWhileRowsAreEdited) {
  // The row starts with n = 0, as the counter below does, so the last check also holds if the
  // other thread is done before the first update.
  const int32_t id = insert(state_at_, {0, 40});
  std::atomic<bool> is_over = false;
  std::thread administrator([&] {
    sqlite3* other = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    // SQLite itself looks every tenth of a second, and may meet an edit each time.
    const auto wait = [](void*, int turn) {
      usleep(1000);
      return turn < 60'000 ? 1 : 0;
    };
    // The handler returns 1 to try again after about a millisecond, and gives up after 60,000
    // turns, about a minute at the least. The ALTER then fails and the test reports it, rather
    // than hanging.
    sqlite3_busy_handler(other, wait, nullptr);
    for (int i = 0; i < 100; ++i) {
      const std::string sql = "ALTER TABLE parcels ADD COLUMN c" + std::to_string(i) + " int";
      EXPECT_EQ(sqlite3_exec(other, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
    }
    sqlite3_close(other);
    // Set last and on every path, since the expectations above do not leave the thread early. The
    // loop of updates would otherwise never end.
    is_over = true;
  });
  int32_t n = 0;
  while (!is_over) EXPECT_EQ(update(state_at_, id, {++n, 40}), 0) << n;
  // The thread uses local variables of this test by reference, so it must have ended before they
  // go.
  administrator.join();
  EXPECT_EQ(read(state_at_)[id], (kob::test::Parcel{n, 40}));
}

// Two tables take each other's names while a connection is open.
class NamesAreExchanged : public kob::test::Store {
 protected:
  // The values also serve as numbers: WhileAConnectionIsOpen appends them to the table names.
  enum Kind { kPlain, kArchived, kVersioned };

  // A failed ASSERT only leaves this method, so callers wrap it in ASSERT_NO_FATAL_FAILURE. An
  // archived table is registered without versions.
  void make(const std::string& table, Kind kind) {
    ASSERT_EQ(run(("CREATE TABLE " + table + " (id INTEGER PRIMARY KEY, n int32)").c_str()), 0);
    ASSERT_EQ(register_table(handle_, table.c_str(), "id", GX_ROWID_ENGINE, kind == kVersioned), 0);
    if (kind != kArchived) return;
    GX_ARCHIVEINFO* archive = nullptr;
    ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
    ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, table.c_str()), 0);
    ASSERT_EQ(GX_archiveinfo_set_history_table(archive, (table + "_past").c_str()), 0);
    ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "oid"), 0);
    ASSERT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), 0);
    EXPECT_EQ(GX_archive_create(handle_, archive), 0);
    GX_archiveinfo_free(archive);
  }
  // Prepares an insert that insert() can then execute many times. The gap between the two is what
  // the tests need: the names are exchanged while the statement is ready.
  int32_t define(const char* table) {
    const char* columns[] = {"n"};
    const int32_t status = state_ ? GX_stream_set_state64(stream_, state_, -1, 0) : 0;
    return status ? status : GX_stream_insert_table(stream_, table, 1, columns);
  }
  int32_t insert(int32_t n) {
    const int32_t status = GX_stream_set_integer(stream_, 1, &n);
    return status ? status : GX_stream_execute(stream_);
  }
  // Prepares without executing, so that a test can exchange the names before rows() runs the
  // query.
  int32_t query(const char* table) {
    const char* columns[] = {"n"};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(&table);
    if (state_) EXPECT_EQ(GX_stream_set_state64(stream_, state_, -1, 0), 0);
    return GX_stream_query(stream_, 1, columns, &construct);
  }
  // "3 rows from 1", of the query
  std::string rows() {
    int32_t status = GX_stream_execute(stream_), first = 0, count = 0;
    // The smallest n is kept whatever order the rows come in, and 0 stands for it if there are
    // none. The loop ends with the first status that is not 0, be it the end of the rows or a
    // refusal.
    for (int32_t n = 0; !status && !(status = GX_stream_fetch(stream_)); ++count) {
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
      first = count ? std::min(first, n) : n;
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    // A refusal may come from executing or from fetching; both look the same here. Any other end
    // than that of the rows fails the test.
    if (status == GXE_SCHEMA_CHANGED) return "refused";
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    return std::to_string(count) + " rows from " + std::to_string(first);
  }
  std::string rows(const char* table) {
    EXPECT_EQ(query(table), 0);
    return rows();
  }
  void make_state() {
    GX_STATEINFO* state = nullptr;
    ASSERT_EQ(GX_stateinfo_create(&state), 0);
    // The same struct is handed in and receives the new state, whose id is read from it
    // afterwards.
    ASSERT_EQ(GX_state_new_edit64(handle_, state, 0, state), 0);
    state_ = state->state_id;
    GX_stateinfo_free(state);
  }
  // Needs a third name, x, because two tables cannot have the same one even for a moment. No
  // transaction holds the three renames together.
  void exchange() {
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    char* message = nullptr;
    EXPECT_EQ(sqlite3_exec(other,
                           "ALTER TABLE a RENAME TO x; ALTER TABLE b RENAME TO a; ALTER TABLE x "
                           "RENAME TO b",
                           nullptr, nullptr, &message),
              SQLITE_OK)
        << message;
    sqlite3_free(message);
    sqlite3_close(other);
  }

  // 0 until make_state has run; define and query set a state on the stream only after that.
  int64_t state_ = 0;
};

TEST_F(NamesAreExchanged, WhileAConnectionIsOpen) {
  // The versioned kind comes last, because state_ stays set once it has been made and would
  // otherwise be used for the other kinds too.
  for (const Kind kind : {kPlain, kArchived, kVersioned}) {
    SCOPED_TRACE(kind);
    ASSERT_NO_FATAL_FAILURE(make("a", kind));
    ASSERT_NO_FATAL_FAILURE(make("b", kind));
    if (kind == kVersioned) make_state();
    ASSERT_EQ(define("b"), 0);
    // The tables differ in both number and values, 10 rows from 101 against 3 from 1, so rows that
    // reach the wrong table show in the text.
    for (int32_t n = 101; n <= 110; ++n) ASSERT_EQ(insert(n), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    // This insert stays prepared across the exchange and is what must be refused afterwards.
    ASSERT_EQ(define("a"), 0);
    for (int32_t n = 1; n <= 3; ++n) ASSERT_EQ(insert(n), 0);
    exchange();
    // The row, and its id, were for the table that is `b` now.
    EXPECT_EQ(insert(4), GXE_SCHEMA_CHANGED);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    EXPECT_EQ(rows("a"), "10 rows from 101");
    EXPECT_EQ(rows("b"), "3 rows from 1");
    // Prepared anew, an insert goes to the table that has the name now. 200 is above the smallest
    // value in both, so only the counts rise, to 11 and 4.
    for (const char* table : {"a", "b"}) {
      ASSERT_EQ(define(table), 0);
      EXPECT_EQ(insert(200), 0);
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    }
    EXPECT_EQ(rows("a"), "11 rows from 101");
    EXPECT_EQ(rows("b"), "4 rows from 1");
    for (const char* table : {"a", "b"})
      ASSERT_EQ(GX_table_rename(handle_, table, (table + std::to_string(kind)).c_str()), 0);
  }
}

// ... which has begun without a look at the store. From its first one on nothing changes in it, and
// the edits of one table must not come with the rows of the other. What others do besides is no
// reason to refuse anything.
TEST_F(NamesAreExchanged, BeforeATransactionReads) {
  for (const char* table : {"a", "b"}) ASSERT_NO_FATAL_FAILURE(make(table, kVersioned));
  make_state();
  for (const auto& [table, first] : {std::pair{"a", 1}, {"b", 101}}) {
    ASSERT_EQ(define(table), 0);
    for (int32_t n = 0; n < 3; ++n) ASSERT_EQ(insert(first + n), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(run(handle_, "BEGIN"), 0);
  // Changes the store's schema after BEGIN but touches neither a nor b, so the query that follows
  // must not be refused.
  ASSERT_EQ(run(other, "CREATE TABLE apart (n integer)"), 0);
  EXPECT_EQ(rows("a"), "3 rows from 1");
  ASSERT_EQ(run(handle_, "COMMIT"), 0);
  for (const bool is_defined : {false, true}) {
    SCOPED_TRACE(is_defined);
    // Read anew in each pass, since the first one leaves the names exchanged and the second turns
    // them back.
    const std::string first = rows("a"), second = rows("b");
    // In one pass the query is prepared before the transaction and refused when it runs. In the
    // other it is first prepared after the exchange, and refused at once.
    if (is_defined) ASSERT_EQ(query("a"), 0);
    ASSERT_EQ(run(handle_, "BEGIN"), 0);
    exchange();
    if (is_defined)
      EXPECT_EQ(rows(), "refused");
    else
      EXPECT_EQ(query("a"), GXE_SCHEMA_CHANGED);
    ASSERT_EQ(run(handle_, "COMMIT"), 0);
    // Once the transaction is over, both names can be used again and lead to each other's former
    // rows.
    EXPECT_EQ(rows("a"), second);
    EXPECT_EQ(rows("b"), first);
  }
  // This library has entered the names.
  const std::string second = rows("b");
  ASSERT_EQ(query("a"), 0);
  ASSERT_EQ(run(handle_, "BEGIN"), 0);
  for (const auto& [from, to] : {std::pair{"a", "x"}, {"b", "a"}, {"x", "b"}})
    ASSERT_EQ(GX_table_rename(other, from, to), 0);
  EXPECT_EQ(rows(), "refused");
  // Still in the same transaction, yet a query prepared anew now works and gives the rows of the
  // table that is called a, whereas after an exchange by plain SQLite it was refused.
  EXPECT_EQ(rows("a"), second);
  ASSERT_EQ(run(handle_, "COMMIT"), 0);
  GX_connection_free(other);
}

}  // namespace
