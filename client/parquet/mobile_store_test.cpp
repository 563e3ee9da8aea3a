// Parquet files become stores of their own: what is in them, and what is left when they can't.
#include <fcntl.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <functional>
#include <iterator>

#include "client/parquet/test_file.h"
#include "kob/table_cells.h"

namespace {

using kob::test::column;
using kob::testing::shape;

// Tests go through three steps: write() makes a Parquet file, or use() names one that is there;
// copy() turns it into a store; and the store is then opened by plain SQLite or by the library.
// All of them share the record in file_, and files() shows what a copy left in the folder.
class MobileStore : public kob::test::Store {
 protected:
  // An override replaces the clean-up of the base, so it has to be called by name.
  void TearDown() override {
    Store::TearDown();
    GX_fileinfo_free(file_);
  }
  // A record that names a Parquet file and says where its store shall be.
  void use(const std::string& name, const char16_t* in_memory = u"false") {
    // A test may call this several times. Each call starts from a new record, so no setting of the
    // one before lives on.
    GX_fileinfo_free(file_);
    file_ = nullptr;
    ASSERT_EQ(GX_fileinfo_create(&file_), 0);
    ASSERT_EQ(GX_fileinfo_set_name(file_, name.c_str()), 0);
    ASSERT_EQ(GX_fileinfo_set_type(file_, GX_FILEINFO_OBJECT_TYPE_PARQUET, ""), 0);
    // With null the setting is left out altogether, which is not the same as "false": the copy
    // then refuses to work.
    if (in_memory)
      ASSERT_EQ(GX_fileinfo_add_metadata_pair(file_, u"USE_IN_MEMORY_CACHE", in_memory), 0);
  }
  // Writes a file of points, whose last column has their shapes.
  void write(std::initializer_list<GX_COLUMN_DEF_A> columns, int rows,
             const std::function<void(int)>& set) {
    // The record made here stays in file_ after the file is written, with a store on disk as its
    // setting, so copy() can follow at once.
    use(parquet_);
    const auto reference = kob::testing::coordref(1000, 32632);
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(reference.get(), &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK), 0);
    layer->eflags |= GX_HIGH_PRECISION_MASK;
    ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer), 0);
    GX_layerinfo_free(layer);
    // Also the number of the column of shapes, which is why that column must come last.
    const auto count = static_cast<int16_t>(columns.size());
    std::vector<const char*> names;
    // Pointers into the caller's columns, which live until the call ends.
    for (const auto& c : columns) names.push_back(c.column_name);
    ASSERT_EQ(GX_file_create(file_, count, columns.begin()), 0);
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, count, names.data()), 0);
    // One shape serves all rows and is filled anew for each.
    const auto point = shape(nullptr, reference.get());
    for (int n = 0; n < rows; ++n) {
      // Points lie in lines of 100, each in the middle of a square of side 1: row 250 is at (50.5,
      // 2.5).
      const GX_POINT place = {n % 100 + 0.5, n / 100 + 0.5};
      ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, point.get()), 0);
      // Rows 3, 10, 17 and so on have no shape. This comes before set(), so a test can put a shape
      // of its own in its place.
      ASSERT_EQ(GX_stream_set_shape(stream_, count, n % 7 == 3 ? nullptr : point.get()), 0);
      set(n);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    ASSERT_EQ(GX_file_close(file_), 0);
  }
  // Gives the status of the library, so that tests can ask for failures too.
  int32_t copy(const std::string& destination, const char16_t* table = u"places") {
    return GX_fileinfo_copy_to_mmvl(file_, kob_wide(destination).c_str(), table);
  }
  // Widens byte by byte, which is right for ASCII only.
  static std::u16string kob_wide(const std::string& text) { return {text.begin(), text.end()}; }

  // Lists whatever lies in the folder. Compared before and after a copy, it also shows work files
  // that were left behind.
  std::set<std::string> files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path()))
      names.insert(entry.path().filename());
    return names;
  }

  // The folder belongs to the base class, which is built before this field.
  const std::string parquet_ = folder_.file("points.parquet");
  GX_FILEINFO* file_ = nullptr;
};

// A store as programs see it that know nothing of the library.
class Plain {
 public:
  explicit Plain(const std::string& path) { EXPECT_EQ(sqlite3_open(path.c_str(), &database_), 0); }
  ~Plain() { sqlite3_close(database_); }
  // The values of all rows, with blanks between them.
  std::string ask(const std::string& sql) {
    std::string answer;
    sqlite3_stmt* row = nullptr;
    EXPECT_EQ(sqlite3_prepare_v2(database_, sql.c_str(), -1, &row, nullptr), 0)
        << sqlite3_errmsg(database_);
    // Rows and columns are joined alike, so two rows of one value read the same as one row of two.
    while (sqlite3_step(row) == SQLITE_ROW)
      for (int i = 0; i < sqlite3_column_count(row); ++i) {
        // The pointer holds only until the next step, so the text is copied at once. SQL null
        // gives a null pointer.
        const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row, i));
        answer += (answer.empty() ? "" : " ") + std::string(text ? text : "NULL");
      }
    // A statement still open would keep sqlite3_close from closing the database.
    sqlite3_finalize(row);
    return answer;
  }

 private:
  sqlite3* database_ = nullptr;
};

// SQLite would take the name for a URI.
TEST_F(MobileStore, MayHaveANameLikeAUri) {
  write({column("place", GX_SHAPE_TYPE)}, 10, [](int) {});
  const std::filesystem::path before = std::filesystem::current_path();
  // Makes the name relative. With the folder before it, it wouldn't begin with "file:", and the
  // case would not be met.
  std::filesystem::current_path(folder_.path());
  EXPECT_EQ(copy("file:places.db"), 0);
  // The working directory belongs to the whole process, so later tests would start in the wrong
  // place.
  std::filesystem::current_path(before);
  EXPECT_TRUE(files().contains("file:places.db"));
}

TEST_F(MobileStore, HasTheRowsTheLayerAndItsIndex) {
  constexpr int kRows = 2500;
  // The names clash on purpose: a word of SQL, three that become alike once their signs are
  // replaced, and two that collide with the id column and SQLite's own rowid. The list of names
  // further down shows how each is made unique.
  write({column("select", GX_INT32_TYPE), column("a-b", GX_NSTRING_TYPE, 20),
         column("a b", GX_NCLOB_TYPE), column("a_b", GX_DATE_TYPE),
         column("objectid", GX_NSTRING_TYPE, 5), column("rowid", GX_FLOAT64_TYPE),
         column("place", GX_SHAPE_TYPE)},
        kRows, [&](int n) {
          const double day = 40000.25 + n, real = n / 3.0;
          // The text is there in rows 0, 500, 1000, 1500 and 2000, with 5000, 5002, 5001, 5000 and
          // 5002 characters. This is the 25005 asked for below.
          std::u16string note(5000 + n % 3, u'Ω');
          const GX_NCLOB_INFO text = {static_cast<int32_t>(2 * note.size()), note.data()};
          EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
          EXPECT_EQ(GX_stream_set_nstring(stream_, 2, n % 2 ? nullptr : u"東京"), 0);
          EXPECT_EQ(GX_stream_set_nclob(stream_, 3, n % 500 ? nullptr : &text), 0);
          EXPECT_EQ(GX_stream_set_oledate(stream_, 4, &day), 0);
          EXPECT_EQ(GX_stream_set_nstring(stream_, 5, u"x"), 0);
          EXPECT_EQ(GX_stream_set_double(stream_, 6, &real), 0);
        });
  // The blank, %20, # and ? each mean something in a URI, so the file gets this name only if they
  // are escaped on the way. The name of the table does the same for quotes in SQL.
  const std::string name = "a b%20#?.mapvault", path = folder_.file(name);
  const char16_t* table = u"o'brien \"x\" 1;2";
  const std::set<std::string> before = files();
  ASSERT_EQ(copy(path, table), 0);
  std::set<std::string> after = files();
  // Takes the store itself out of the list. What remains must be the list from before, without a
  // journal or a work folder.
  EXPECT_EQ(after.erase(name), 1u);
  EXPECT_EQ(after, before);
  // A store that is there is not written over, not even by the same copy.
  EXPECT_EQ(copy(path, table), GXE_EXTERNAL_FILE_EXISTS);

  Plain store(path);
  // In this mode nothing has to lie beside the store once it is closed.
  EXPECT_EQ(store.ask("PRAGMA journal_mode"), "delete");
  EXPECT_EQ(store.ask("PRAGMA integrity_check"), "ok");
  EXPECT_EQ(store.ask("SELECT rtreecheck('kob_index_1')"), "ok");
  // Rows without a shape have no entry in the index. Of 2500 rows, 357 have the remainder 3 when
  // divided by 7.
  EXPECT_EQ(store.ask("SELECT count(*) FROM kob_index_1"), std::to_string(kRows - 357));
  // It is the tree that was made beside the copy: the server's own has other letters.
  EXPECT_EQ(store.ask("SELECT name FROM pragma_table_info('kob_index_1')"),
            "id minX maxX minY maxY");
  EXPECT_EQ(store.ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'st_spindex%'"), "0");
  EXPECT_EQ(store.ask("SELECT name FROM pragma_table_info('o''brien \"x\" 1;2')"),
            "select_1 a_b_1 a_b_1_2 a_b objectid_X rowid_1 place ObjectID");
  // Ids count from 1 in the order of the file, so select_1, which is n, is one less in each row
  // and the last sum is 0. Every second text is null, which leaves 1250.
  EXPECT_EQ(store.ask("SELECT count(*), min(ObjectID), max(ObjectID), count(a_b_1), "
                      "sum(length(a_b_1_2)), max(select_1), sum(select_1 + 1 <> ObjectID) FROM "
                      "\"o'brien \"\"x\"\" 1;2\""),
            "2500 1 2500 1250 25005 2499 0");

  // Read as any other store.
  GX_connection_free(handle_);
  GX_stream_free(stream_);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr, nullptr, nullptr,
                                 &error, &handle_),
            0);
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), 0);
  ASSERT_EQ(GX_layer_get_infoW(handle_, table, u"place", layer), 0);
  EXPECT_TRUE(GX_layerinfo_has_spatial_index(layer));
  EXPECT_EQ(layer->coordref->id, 32632);
  EXPECT_EQ(layer->eflags & 0x1e, uint32_t{GX_POINT_TYPE_MASK});
  const auto window = shape(nullptr, layer->coordref);
  // Its edges lie on whole numbers and the points on halves, so no point touches the edge and the
  // answer doesn't hang on rounding.
  const GX_ENVELOPE part = {10, 5, 20, 15};
  ASSERT_EQ(GX_shape_generate_rectangle(&part, window.get()), 0);
  GX_layerinfo_free(layer);
  WChar name_of_table[100];
  // This copy adds no null at the end; the next line sets it.
  std::u16string(table).copy(name_of_table, 99);
  name_of_table[std::u16string(table).size()] = 0;
  WChar* tables[] = {name_of_table};
  const WChar* columns[] = {u"select_1"};
  const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
  ASSERT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), 0);
  GX_FILTER filter{};
  // The filter was filled with zeros, so the copied name is ended without a further step.
  std::u16string(table).copy(filter.table, 100);
  // The size of the literal includes its null.
  std::memcpy(filter.column, u"place", sizeof u"place");
  filter.filter_type = GX_SHAPE_FILTER;
  filter.method = SM_AI;
  filter.truth = 1;
  filter.shape = window.get();
  ASSERT_EQ(GX_stream_set_spatial_constraints64W(stream_, 1, 0, 1, &filter), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  int found = 0, expected = 0;
  while (GX_stream_fetch(stream_) == 0) ++found;
  for (int n = 0; n < kRows; ++n)
    expected += n % 7 != 3 && n % 100 >= 10 && n % 100 < 20 && n / 100 >= 5 && n / 100 < 15;
  EXPECT_EQ(found, expected);
}

TEST_F(MobileStore, KeepsTheIdsThatTheFileBrings) {
  write({column("place_id", GX_INT64_TYPE, 0, GX_ROWID_USER),
         column("world_id", GX_UUID_TYPE, 0, GX_ROWID_GLOBAL), column("place", GX_SHAPE_TYPE)},
        50, [&](int n) {
          // The ids fall from 1000 to 951 while the rows go up, so ids that were merely counted
          // would be noticed.
          const int64_t id = 1000 - n;
          // The last group of a UUID has twelve digits, which 100,000,000,000 + n fills without
          // padding.
          const std::string uuid =
              "{00000000-0000-0000-0000-" + std::to_string(100'000'000'000 + n) + "}";
          EXPECT_EQ(GX_stream_set_int64(stream_, 1, &id), 0);
          EXPECT_EQ(GX_stream_set_uuid(stream_, 2, uuid.c_str()), 0);
        });
  const std::string path = folder_.file("ids");
  ASSERT_EQ(copy(path), 0);
  Plain store(path);
  // The file brings an id, so no ObjectID is added.
  EXPECT_EQ(store.ask("SELECT name FROM pragma_table_info('places')"), "place_id world_id place");
  EXPECT_EQ(store.ask("SELECT name FROM pragma_index_list('places') WHERE \"unique\""), "UUID_1");
  // The id of the file is the rowid itself, and the index below refers to rows by the same
  // numbers.
  EXPECT_EQ(store.ask("SELECT min(rowid), max(rowid), count(*) FROM places"), "951 1000 50");
  EXPECT_EQ(store.ask("SELECT min(id), max(id) FROM kob_index_1"), "951 1000");
}

// Spark writes the last day that it knows where somebody means "for ever".
TEST_F(MobileStore, HasNoDaysThatNoStoreHas) {
  // Days count from 1899-12-30. kLast is 18:00 on 9999-12-31, and one day more falls into the year
  // 10000. kFirst is midnight of -4713-11-25, half a day after Julian day 0; a day earlier lies
  // before it.
  constexpr double kLast = 2958465.75, kYear290000 = 103'000'000, kFirst = -2415018;
  // The second, fourth and sixth are out of range. This gives the 3 values that are told, with row
  // 2 first, and the nulls in the answer.
  const double days[] = {45000, kYear290000, kLast, kLast + 1, kFirst, kFirst - 1};
  write({column("day", GX_DATE_TYPE), column("place", GX_SHAPE_TYPE)}, std::size(days),
        [&](int n) { EXPECT_EQ(GX_stream_set_oledate(stream_, 1, &days[n]), 0); });
  const std::string path = folder_.file("days");
  testing::internal::CaptureStderr();
  EXPECT_EQ(copy(path), 0);
  const std::string told = testing::internal::GetCapturedStderr();
  EXPECT_NE(told.find("3 values"), told.npos) << told;
  EXPECT_NE(told.find("row 2, day: "), told.npos) << told;
  EXPECT_EQ(Plain(path).ask("SELECT date(day) FROM places"),
            "2023-03-15 NULL 9999-12-31 NULL -4713-11-25 NULL");
}

TEST_F(MobileStore, HasDaysWithoutATime) {
  // The fraction is 18:00. The column has days only, so the store must give midnight.
  const double day = 45000.75;
  write({column("day", GX_DATE_TYPE, GX_SIZE_DATE_ONLY), column("place", GX_SHAPE_TYPE)}, 1,
        [&](int) { EXPECT_EQ(GX_stream_set_oledate(stream_, 1, &day), 0); });
  const std::string path = folder_.file("days");
  ASSERT_EQ(copy(path), 0);
  Plain store(path);
  EXPECT_EQ(store.ask("SELECT datetime(day) FROM places"), "2023-03-15 00:00:00");
  // The declared type has to say that there is no time, since the value alone can't be told from a
  // moment at midnight.
  EXPECT_EQ(store.ask("SELECT type FROM pragma_table_info('places') WHERE name = 'day'"),
            "realdate(-2)");
}

TEST_F(MobileStore, TakesShapesOfOneKind) {
  use(KOB_TESTDATA "/lines.parquet");  // tells no kind
  ASSERT_EQ(copy(folder_.file("lines")), 0);
  Plain lines(folder_.file("lines"));
  // Both rows have kept their shape, though nothing in the file said that they are lines.
  EXPECT_EQ(lines.ask("SELECT count(way), count(*) FROM places"), "2 2");
  use(KOB_TESTDATA "/points.parquet");
  ASSERT_EQ(copy(folder_.file("points")), 0);
  Plain points(folder_.file("points"));
  EXPECT_EQ(points.ask("SELECT count(place), count(*), min(id_1) FROM places"), "2 3 Zürich 東京");
  EXPECT_EQ(points.ask("SELECT srid FROM kob_layers"), "2056");
  // Names of more than 128 characters, which begin alike; a table with its schema.
  use(KOB_TESTDATA "/long_names.parquet");
  // The schema is dropped from the name: the table is found as places.
  ASSERT_EQ(copy(folder_.file("long"), u"main.places"), 0);
  Plain names(folder_.file("long"));
  // The three long names are cut to 128 characters and still differ, as a table can't have two
  // columns of one name. The 8 is the added ObjectID.
  EXPECT_EQ(names.ask("SELECT group_concat(length(name)) FROM pragma_table_info('places')"),
            "128,128,128,1,8");
  EXPECT_EQ(names.ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'st_spindex%'"), "0");
  EXPECT_EQ(names.ask("SELECT name FROM pragma_table_info('kob_index_1')"),
            "id minX maxX minY maxY");
}

// From a file to a map: the store tells the statement of its cells, and their outlines hold all
// rows.
TEST_F(MobileStore, IsDrawnInCellsAtSmallScales) {
  // Enough rows for cells with the usual thresholds, which the test with three rows has to lower.
  constexpr int kRows = 12000;
  write({column("n", GX_INT32_TYPE), column("place", GX_SHAPE_TYPE)}, kRows,
        [&](int n) { EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0); });
  const std::string path = folder_.file("cells");
  ASSERT_EQ(copy(path), 0);
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr, nullptr, nullptr,
                                 &error, &handle_),
            0);
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  // The grid that is filled in here is handed on to the call that makes the statement.
  int32_t is_enabled = 0, grid = 0;
  ASSERT_EQ(GX_table_aggregate_is_enabled(handle_, u"places", &is_enabled, &grid), 0);
  ASSERT_EQ(is_enabled, 1);
  GX_STAT_DESC rows{};
  std::u16string(u"place").copy(rows.column_name, 129);
  std::u16string(u"rows").copy(rows.result_name, 129);
  rows.stat_type = GX_COUNT_STATS;
  // Made by the library and given back with its own function, but only after the statement has
  // been read.
  WChar* sql = nullptr;
  constexpr int32_t kLevel = 21;  // squares of some 40 m
  ASSERT_EQ(GX_table_aggregate_generate_lod_query(handle_, u"places", grid, 32632, 1, &rows, u"",
                                                  u"", u"place", 0, kLevel, 0, 0, &sql),
            0);

  // Another reference than the store's 32632, so cells and points are both converted on reading.
  const auto map = kob::testing::coordref(1000, 3857);
  // The world reaches about 20,037,508 m from the origin in this projection, so starting at -3e7
  // leaves no coordinate below the range. A unit is a tenth of a millimetre.
  ASSERT_EQ(TqCoordRefSetXY(map.get(), -3e7, -3e7, 1e4), 0);
  // Expects a shape in column 2 and a number in column 3 of either statement. The one for the
  // points selects a 0 first to fill column 1.
  const auto read = [&](const WChar* statement, auto&& take) {
    EXPECT_EQ(GX_stream_set_output_coordref(stream_, map.get(), nullptr), 0);
    EXPECT_EQ(GX_stream_prepare_sqlW(stream_, statement), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    int32_t status = 0, number = 0;
    while (!(status = GX_stream_fetch(stream_))) {
      // A new shape for each row, as take may keep it: the cells are moved into a list.
      auto found = shape(nullptr, map.get());
      EXPECT_EQ(GX_stream_get_shape(stream_, 2, found.get()), 0);
      EXPECT_EQ(GX_stream_get_integer(stream_, 3, &number), 0);
      take(std::move(found), number);
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  };
  std::vector<kob::testing::Shape> cells;
  int64_t counted = 0;
  read(sql, [&](kob::testing::Shape cell, int32_t number) {
    cells.push_back(std::move(cell));
    counted += number;
  });
  GX_table_aggregate_free_sql(&sql);
  EXPECT_GT(cells.size(), 4u);
  int64_t all = 0, outside = 0;
  read(u"SELECT 0, place, n FROM places WHERE place IS NOT NULL",
       [&](const kob::testing::Shape& place, int32_t) {
         // A point is outside if no cell is nearer than a millimetre, which is ten units. A
         // distance that can't be calculated counts as no match, so errors make the test fail.
         ++all;
         // Both are rounded to units.
         outside += std::ranges::none_of(cells, [&](const auto& cell) {
           double distance = 0;
           return !TqShapeCalculateDistance(place.get(), cell.get(), &distance, 1) &&
                  distance < 1e-3;
         });
       });
  // Each row with a shape must be counted in one cell: 12000 less 1714 makes 10286.
  EXPECT_EQ(counted, all);
  EXPECT_EQ(outside, 0);
}

// Many files have longitude 181 for "unknown".
TEST_F(MobileStore, HasShapesThatLieInNoCell) {
  // Brings both thresholds down to 1 for the length of this test, so that three rows are enough
  // for cells.
  const kob::test::ScopedVariable for_cells("PARQUETAGGREGATIONTHRESHOLD", "1"),
      for_sample("PARQUETSAMPLINGTHRESHOLD", "1");
  const auto reference = kob::testing::coordref(1000, 32632);
  const auto far_off = shape("POINT (3000000000 5)", reference.get());
  for (const int first : {2, 0}) {  // one of three, and all of them
    SCOPED_TRACE(first);
    const std::string path = folder_.file(std::to_string(first));
    write({column("n", GX_INT32_TYPE), column("place", GX_SHAPE_TYPE)}, 3, [&](int n) {
      EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
      // Replaces the point that write() has just bound. None of the rows 0 to 2 would be without a
      // shape, so the count of places is 3 in both rounds.
      if (n >= first) EXPECT_EQ(GX_stream_set_shape(stream_, 2, far_off.get()), 0);
    });
    ASSERT_EQ(copy(path), 0);
    // Only the rows before first have a cell: "3 2" in the first round and "3 0" in the second.
    // The shapes themselves are all kept.
    EXPECT_EQ(Plain(path).ask("SELECT count(place), count(geo__squarestr_32632) FROM places"),
              "3 " + std::to_string(first));
    // The next round writes a file of the same name.
    std::filesystem::remove(parquet_);
  }
}

TEST_F(MobileStore, HasALayerForEachColumnOfShapes) {
  const auto reference = kob::testing::coordref(1000, 32632);
  const auto corner = shape("POINT (9 9)", reference.get());
  write(
      {column("corner", GX_SHAPE_TYPE), column("n", GX_INT32_TYPE), column("place", GX_SHAPE_TYPE)},
      100, [&](int n) {
        // The two columns of shapes are null in different rows: corner in the last 10 and place in
        // 14 of the 100. A mix-up of the two would show in the counts.
        EXPECT_EQ(GX_stream_set_shape(stream_, 1, n < 90 ? corner.get() : nullptr), 0);
        EXPECT_EQ(GX_stream_set_integer(stream_, 2, &n), 0);
      });
  const std::string path = folder_.file("two");
  ASSERT_EQ(copy(path), 0);
  Plain store(path);
  EXPECT_EQ(store.ask("SELECT name FROM pragma_table_info('places')"), "corner n place ObjectID");
  EXPECT_EQ(store.ask("SELECT count(corner), count(n), count(place) FROM places"), "90 100 86");
  EXPECT_EQ(store.ask("SELECT group_concat(spatial_column) FROM kob_layers"), "corner,place");
  // Each column of shapes has an index of its own, numbered in the order of the columns, with
  // entries only for the rows where that column has a shape.
  EXPECT_EQ(store.ask("SELECT rtreecheck('kob_index_1'), count(*) FROM kob_index_1"), "ok 90");
  EXPECT_EQ(store.ask("SELECT rtreecheck('kob_index_2'), count(*) FROM kob_index_2"), "ok 86");
}

TEST_F(MobileStore, LiesInMemoryForTheNextConnection) {
  write({column("n", GX_INT32_TYPE), column("place", GX_SHAPE_TYPE)}, 300,
        [&](int n) { EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0); });
  // The same file again, but with a record that asks for the store in memory.
  use(parquet_, u"true");
  const std::set<std::string> before = files();
  // One id for all 300 rows, so that the copy further down must fail on a duplicate.
  constexpr int32_t kSame = 7;
  // Opens the store with a connection of its own and closes it again. The answer is the number of
  // rows or, if a step fails, its status; each step runs only if those before it succeeded.
  const auto count = [&] {
    GX_CONNECTION* reader = nullptr;
    GX_STREAM* stream = nullptr;
    GX_ERROR_A error{};
    // The name without its folder, escaped: %25 stands for the percent sign and %3f for the
    // question mark, so this is /a%20?.mapvault. In memdb a name that begins with a slash is
    // shared by the connections of one process.
    EXPECT_EQ(GX_connection_create(nullptr, "kob:sqlite:file:/a%2520%3f.mapvault?vfs=memdb",
                                   nullptr, nullptr, nullptr, &error, &reader),
              0);
    EXPECT_EQ(GX_stream_create(reader, &stream), 0);
    int32_t status = GX_stream_prepare_sql(stream, "SELECT count(*) FROM places");
    int64_t rows = -1;
    if (!status) status = GX_stream_execute(stream);
    if (!status) status = GX_stream_fetch(stream);
    if (!status) status = GX_stream_get_int64(stream, 1, &rows);
    GX_stream_free(stream);
    GX_connection_free(reader);
    return status ? status : rows;
  };
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(copy(folder_.file("a%20?")), 0);  // the second begins anew
  }
  // 300 and not 600, although the copy ran twice.
  EXPECT_EQ(count(), 300);
  EXPECT_EQ(count(), GXE_TABLE_NOT_FOUND);  // it went with its reader

  std::filesystem::remove(parquet_);
  write({column("n", GX_INT32_TYPE, 0, GX_ROWID_USER), column("place", GX_SHAPE_TYPE)}, 300,
        [&](int) { EXPECT_EQ(GX_stream_set_integer(stream_, 1, &kSame), 0); });
  use(parquet_, u"true");
  EXPECT_NE(copy(folder_.file("a%20?")), 0);
  // The failed copy must not leave a half-filled table in memory for the next reader.
  EXPECT_EQ(count(), GXE_TABLE_NOT_FOUND);
  // Nothing was written to disk by either copy; the Parquet file has the name it had before.
  EXPECT_EQ(files(), before);
}

TEST_F(MobileStore, IsThereWholeOrNotAtAll) {
  write({column("text", GX_NSTRING_TYPE, 200), column("place", GX_SHAPE_TYPE)}, 5000, [&](int n) {
    // 5000 rows of 200 characters make 1,000,000, so with the shapes the store is larger than even
    // the last limit below.
    const std::u16string text(200, static_cast<char16_t>(u'a' + n % 20));
    EXPECT_EQ(GX_stream_set_nstring(stream_, 1, text.c_str()), 0);
  });
  const std::set<std::string> before = files();
  const std::string path = folder_.file("full.mapvault");
  rlimit old{};
  getrlimit(RLIMIT_FSIZE, &old);
  // Writing past the limit sends this signal, which would end the process. Ignored, it leaves the
  // write to fail with an error that the copy can handle.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  // Bytes that one file may have. Growing limits make the copy fail at different stages of its
  // work.
  for (const rlim_t room : {0, 5'000, 60'000, 300'000, 1'000'000}) {
    // Only the soft limit is lowered. With the hard one as it was, the process may raise it again.
    const rlimit small{room, old.rlim_max};
    testing::internal::CaptureStderr();
    setrlimit(RLIMIT_FSIZE, &small);
    const int32_t status = copy(path);
    // Put back before the text is read and the checks write their own output.
    setrlimit(RLIMIT_FSIZE, &old);
    const std::string told = testing::internal::GetCapturedStderr();
    // What is captured goes through a file as well, so with a limit of 0 no text can arrive.
    if (room) EXPECT_TRUE(told.starts_with(parquet_ + ": ")) << told;
    EXPECT_NE(status, 0) << room;
    EXPECT_EQ(files(), before) << room;
  }
  std::signal(SIGXFSZ, handler);
  // The same path works once there is room, so the failures left nothing that stands in its way.
  EXPECT_EQ(copy(path), 0);
}

TEST_F(MobileStore, IsRefusedBeforeAnythingIsMade) {
  write({column("place", GX_SHAPE_TYPE)}, 1, [](int) {});
  const std::set<std::string> before = files();
  use(parquet_, nullptr);
  // Without the setting it isn't said where the store shall be, and the copy refuses to choose.
  EXPECT_EQ(copy(folder_.file("x")), GXE_OBJECT_NOT_FOUND);
  use(folder_.file("none.parquet"));
  EXPECT_EQ(copy(folder_.file("x")), GXE_EXTERNAL_FILE_NOT_FOUND);
  use(parquet_);
  EXPECT_EQ(copy(folder_.file("no folder/x")), GXE_INVALID_PATH);
  // A name of 600 characters is longer than common file systems allow.
  EXPECT_EQ(copy(folder_.file(std::string(600, 'x'))), GXE_INVALID_PATH);
  EXPECT_EQ(GX_fileinfo_copy_to_mmvl(file_, nullptr, u"t"), GXE_NULL_POINTER);
  EXPECT_EQ(GX_fileinfo_copy_to_mmvl(file_, u"x", nullptr), GXE_NULL_POINTER);
  // Has the name that the work folder for "y" would get. What somebody else put there must be
  // neither used nor removed.
  folder_.write("y_work", "somebody's");
  EXPECT_EQ(copy(folder_.file("y")), GXE_EXTERNAL_FILE_EXISTS);
  EXPECT_EQ(folder_.read("y_work"), "somebody's");
  std::filesystem::remove(folder_.file("y_work"));
  // The file of this test is gone again, so any difference would come from one of the refused
  // copies.
  EXPECT_EQ(files(), before);
  // The folder of one that is at work, and then the same when its process was killed.
  const std::string work = folder_.file("x_work");
  std::filesystem::create_directory(work);
  for (const char* name : {"x_work/kob-store", "x_work/kob-store-journal", "x_work/kob-index"})
    folder_.write(name, "half");
  // Others may write there, and could have left links to what they can't change themselves.
  std::filesystem::permissions(work, std::filesystem::perms::all);
  // Refused for its permissions alone, as nobody holds a lock on the folder yet.
  EXPECT_EQ(copy(folder_.file("x")), GXE_EXTERNAL_FILE_EXISTS);
  std::filesystem::permissions(work, std::filesystem::perms::owner_all);
  // A lock of flock belongs to the opened descriptor, not to the process. The copy opens the
  // folder for itself and so meets this lock as it would that of another process.
  const int lock = open(work.c_str(), O_RDONLY | O_CLOEXEC);
  ASSERT_EQ(flock(lock, LOCK_EX), 0);
  EXPECT_EQ(copy(folder_.file("x")), GXE_EXTERNAL_FILE_EXISTS);
  // While the lock is held, the files of the one at work must not be touched.
  EXPECT_EQ(folder_.read("x_work/kob-store"), "half");
  // Closing the only descriptor ends the lock, as the death of a process does. What stays is a
  // folder with leftovers that nobody claims, which the next copy may clear away.
  close(lock);
  // The table has only its shapes, and the record can be used once more.
  EXPECT_EQ(copy(folder_.file("x")), 0);
  EXPECT_FALSE(std::filesystem::exists(work));
}

}  // namespace
