// Cells of a table for maps at small scales.
#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <random>

#include "kob/cell_codes.h"
#include "kob/table_cells.h"
#include "tests/support/places.h"
#include "tests/support/test_shape.h"

namespace {

struct Free {
  void operator()(GX_AGGREGATELODINFO* info) const { GX_aggregatelodinfo_free(info, 0); }
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
  void operator()(sqlite3* database) const { sqlite3_close(database); }
};
using Info = std::unique_ptr<GX_AGGREGATELODINFO, Free>;

// The copy writes no terminating zero. The struct is zeroed first, so a name shorter than its
// field ends properly, and without a name result_name stays empty.
GX_STAT_DESC statistic(const char16_t* column, int32_t type, const char16_t* name = u"") {
  GX_STAT_DESC made{};
  std::u16string_view(column).copy(made.column_name, 129);
  std::u16string_view(name).copy(made.result_name, 129);
  made.stat_type = type;
  return made;
}

// A cell as the client reads it.
struct Read {
  int32_t rows = 0;
  double mean = 0;
  std::string outline;  // nothing for one that lies beyond the map
  GX_ENVELOPE box{};
};
using Cells = std::map<std::string, Read>;

// The order matters: AreDescribedAsTheyWereEnabled compares the list as it is told back, and
// expects the first grid as the one named for the table.
constexpr int32_t kGrids[] = {GX_BIN_GEOHASH, GX_BIN_FLAT_GEOHEX, GX_BIN_ZIDARIROZ,
                              GX_BIN_POINTY_GEOHEX};

// Places with a price and a date, and two ways to the same cells: read() has the server count
// them, count_by_hand() computes them from the places that fill() has noted, and expect_same()
// compares the two. A test that changes rows after fill() compares two statements, or totals,
// instead.
class CellsOfPlaces : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(run(is_sqlite() ? "ALTER TABLE places ADD COLUMN price double"
                              : "ALTER TABLE places ADD COLUMN price double precision"),
              0);
    ASSERT_EQ(run(is_sqlite() ? "ALTER TABLE places ADD COLUMN born realdate"
                              : "ALTER TABLE places ADD COLUMN born timestamp"),
              0);
    GX_SHAPE* made = nullptr;
    ASSERT_EQ(GX_shape_create(coordref_, &made), 0);
    cell_.reset(made);
  }

  static bool is_sqlite() { return kob::test::TestStore::is_sqlite(); }

  Info describe(int32_t srid = 4326) {
    GX_AGGREGATELODINFO* made = nullptr;
    EXPECT_EQ(GX_aggregatelodinfo_create(&made, 6, 2, 0), 0);  // more than it gets
    Info info(made);
    EXPECT_EQ(GX_aggregatelodinfo_set_table_name(made, u"places"), 0);
    for (const int32_t grid : kGrids) EXPECT_EQ(GX_aggregatelodinfo_add_bin_type(made, grid), 0);
    EXPECT_EQ(GX_aggregatelodinfo_add_srid(made, srid), 0);
    GX_STAT_DESC count = statistic(u"shape", GX_COUNT_STATS), *list = &count;
    EXPECT_EQ(GX_aggregatelodinfo_set_stat_descs(made, 1, &list), 0);
    return info;
  }
  void enable() {
    ASSERT_EQ(GX_table_aggregate_enable_lod(handle_, describe().get(), u"shape"), 0);
  }

  // Scattered, and on the edges of cells. The price of a place is its number in `places_`.
  void fill(int count) {
    std::mt19937 random(11);
    std::uniform_real_distribution<double> part(-1, 1);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    const char* columns[] = {"id", "price", "shape"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 3, columns), 0);
    for (int32_t id = 1; id <= count; ++id) {
      // Braces fix the order of the two draws, x before y; as arguments of a function call they
      // could come either way round.
      GX_POINT place{180 * part(random), 90 * part(random)};
      // 11.25 is 360 / 32 and 5.625 is 180 / 32, the size of a geohash cell of two characters. An
      // x of 100 gives 8.89, rounded 9, and so 101.25, right on an edge. Ids that 15 divides have
      // both coordinates moved, onto a corner.
      if (id % 3 == 0) place.x = std::nearbyint(place.x / 11.25) * 11.25;
      if (id % 5 == 0) place.y = std::nearbyint(place.y / 5.625) * 5.625;
      const double price = id;
      ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, shape_), 0);
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), 0);
      ASSERT_EQ(GX_stream_set_double(stream_, 2, &price), 0);
      ASSERT_EQ(GX_stream_set_shape(stream_, 3, shape_), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
      GX_ENVELOPE stored;  // in whole units
      ASSERT_EQ(GX_shape_get_extent(shape_, 0, &stored), 0);
      // What the shape has kept is noted, not what was drawn: near an edge the difference could
      // put a place in the next cell, and the count by hand would disagree. The lower corner of a
      // point's extent is the point itself.
      places_.push_back({stored.minx, stored.miny});
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    ASSERT_EQ(run("INSERT INTO places (id) VALUES (1000000)"), 0);  // without a shape, in no cell
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  }

  // The order of the members is that of the braces in the tests: grid, level, clause, filter,
  // wants_mean. An empty pair of braces asks for the counts of all rows at level 5.
  struct Question {
    int32_t grid = GX_BIN_ZIDARIROZ, level = 5;
    const char16_t *clause = u"", *filter = u"";
    bool wants_mean = false;
  };
  // The number of statistics is 1 + wants_mean, so the second one is passed over unless a mean is
  // asked for. The text is copied before the library's own is freed; if there is none, the result
  // is empty.
  std::u16string statement(const Question& q) {
    const GX_STAT_DESC wanted[] = {statistic(u"shape", GX_COUNT_STATS, u"rows"),
                                   statistic(u"price", GX_AVERAGE_STATS, u"mean")};
    WChar* sql = nullptr;
    EXPECT_EQ(GX_table_aggregate_generate_lod_query(handle_, u"places", q.grid, 4326,
                                                    1 + q.wants_mean, wanted, q.clause, q.filter,
                                                    u"shape", 0, q.level, 0, 0, &sql),
              0);
    const std::u16string text = sql ? sql : u"";
    GX_table_aggregate_free_sql(&sql);
    return text;
  }
  // As a map program does it. With a marker its shape as text.
  Cells read(const Question& q, const char* marker = nullptr) {
    std::string value = marker ? marker : "";
    uint16_t present = GX_VALUE_PRESENT, indicators[4];
    if (marker)
      EXPECT_EQ(
          GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, static_cast<int32_t>(value.size()),
                                     value.data(), &present),
          0);
    EXPECT_EQ(GX_stream_prepare_sqlW(stream_, statement(q).c_str()), 0);
    char code[60] = "", text[20000];
    // The columns for rows and mean are bound to this one variable, so each fetch overwrites them
    // and the loop stores a copy. If no mean is asked for it stays 0, which expect_same() relies
    // on.
    Read one;
    Cells cells;
    EXPECT_EQ(GX_stream_bind_output_column(stream_, 1, code, &indicators[0]), 0);
    EXPECT_EQ(GX_stream_bind_output_column(stream_, 2, cell_.get(), &indicators[1]), 0);
    EXPECT_EQ(GX_stream_bind_output_column(stream_, 3, &one.rows, &indicators[2]), 0);
    if (q.wants_mean)
      EXPECT_EQ(GX_stream_bind_output_column(stream_, 4, &one.mean, &indicators[3]), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    // Any status but success ends the loop, the end of the rows and an error alike, so an error
    // shows as cells that are missing in the comparison.
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      one.outline.clear();
      if (!GX_shape_is_nil(cell_.get())) {
        EXPECT_EQ(GX_shape_as_text(cell_.get(), sizeof text, text), 0);
        EXPECT_EQ(GX_shape_get_extent(cell_.get(), 0, &one.box), 0);
        one.outline = text;
      }
      EXPECT_TRUE(cells.emplace(code, one).second) << code;
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return cells;
  }
  static int64_t total(const Cells& cells) {
    int64_t rows = 0;
    for (const auto& [code, cell] : cells) rows += cell.rows;
    return rows;
  }

  // The same cells from the codes of all places for which a condition holds.
  template <class Condition>
  Cells count_by_hand(int32_t grid, int16_t level, Condition&& holds) {
    TqGeoShapeInfo info;
    EXPECT_EQ(GX_coordref_calc_geoshape_info(coordref_, &info), 0);
    Cells cells;
    for (size_t i = 0; i < places_.size(); ++i) {
      // The condition gets the number counted from 1, which is both the id and the price of the
      // place: places_[0] has price 1.
      if (!holds(places_[i], i + 1)) continue;
      char code[GX_CELL_CODE_SIZE] = "";
      EXPECT_EQ(GX_shape_generate_point(1, &places_[i], nullptr, nullptr, shape_), 0);
      // Any grid but the geohash is taken for GX_BIN_ZIDARIROZ, so hexagons can't be counted this
      // way.
      EXPECT_EQ(grid == GX_BIN_GEOHASH ? GX_shape_center_to_geohash(shape_, level, nullptr, 0, code)
                                       : GX_shape_center_to_zidariroz(shape_, &info, level, code),
                0);
      Read& cell = cells[code];
      // A running mean, where rows is raised before it divides, so the first price is divided by
      // 1. Prices 4 and 10 give 4, then 4 + (10 - 4) / 2 = 7.
      cell.mean += (static_cast<double>(i + 1) - cell.mean) / ++cell.rows;
    }
    return cells;
  }
  // Equal sizes, and each code of by_hand found in cells, make the two sets of codes equal. Means
  // are compared only where the first argument has one that is not 0, so the arguments can't be
  // swapped freely.
  static void expect_same(const Cells& cells, const Cells& by_hand) {
    ASSERT_EQ(cells.size(), by_hand.size());
    for (const auto& [code, cell] : by_hand) {
      ASSERT_TRUE(cells.contains(code)) << code;
      EXPECT_EQ(cells.at(code).rows, cell.rows) << code;
      if (cells.at(code).mean != 0) EXPECT_NEAR(cells.at(code).mean, cell.mean, 1e-9) << code;
    }
  }

  // Index i holds the place with id i + 1. Later changes of the rows don't reach this list, so
  // count_by_hand() is right only while the table is as fill() left it.
  std::vector<GX_POINT> places_;
  std::unique_ptr<GX_SHAPE, Free> cell_;
};

constexpr auto kAll = [](const GX_POINT&, size_t) { return true; };

TEST_F(CellsOfPlaces, HoldTheRowsThatTheirCodesName) {
  fill(3000);
  enable();
  for (const int32_t grid : {GX_BIN_GEOHASH, GX_BIN_ZIDARIROZ})
    for (const int32_t level : {1, 3, 7})
      for (const bool wants_mean : {false, true})
        expect_same(read({grid, level, u"", u"", wants_mean}),
                    count_by_hand(grid, static_cast<int16_t>(level), kAll));
  for (const int32_t grid : {GX_BIN_FLAT_GEOHEX, GX_BIN_POINTY_GEOHEX})
    for (const int32_t level : {1, 5, 9}) {
      // There is no count by hand for hexagons, so two statements check each other. The clause is
      // true of each place, as prices start at 1; it doesn't change which rows belong, only how
      // the cells are got.
      const Cells counted = read({grid, level}),
                  read_row_by_row = read({grid, level, u"price > 0"});
      EXPECT_EQ(total(counted), 3000);
      expect_same(counted, read_row_by_row);
    }
}

// SpatiaLite knows geohashes, too.
TEST_F(CellsOfPlaces, HaveTheGeohashesOfOthers) {
  fill(500);
  enable();
  sqlite3* made = nullptr;
  ASSERT_EQ(sqlite3_open(":memory:", &made), SQLITE_OK);
  const std::unique_ptr<sqlite3, Free> others(made);
  sqlite3_db_config(made, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 1, nullptr);
  ASSERT_EQ(sqlite3_load_extension(made, "mod_spatialite", nullptr, nullptr), SQLITE_OK);
  sqlite3_stmt* row = nullptr;
  ASSERT_EQ(sqlite3_prepare_v2(made, "SELECT GeoHash(MakePoint(?, ?, 4326), 4)", -1, &row, nullptr),
            SQLITE_OK);
  Cells theirs;
  for (const GX_POINT& place : places_) {
    sqlite3_bind_double(row, 1, place.x);
    sqlite3_bind_double(row, 2, place.y);
    ASSERT_EQ(sqlite3_step(row), SQLITE_ROW);
    // On an edge they name the cell below.
    ++theirs[reinterpret_cast<const char*>(sqlite3_column_text(row, 0))].rows;
    // A statement that has given a row takes no new values until it is reset.
    sqlite3_reset(row);
  }
  sqlite3_finalize(row);
  expect_same(read({GX_BIN_GEOHASH, 4}), theirs);
}

TEST_F(CellsOfPlaces, CountWhatFiltersAndClausesLeave) {
  fill(2000);
  enable();
  // The edges lie on multiples of 11.25 and 5.625, onto which fill() moves many coordinates, so it
  // makes a difference whether a filter counts the edge.
  constexpr char kWindow[] = "POLYGON ((0 0, 45 0, 45 22.5, 0 22.5, 0 0))";
  const auto is_inside = [](const GX_POINT& p) {
    return p.x >= 0 && p.x <= 45 && p.y >= 0 && p.y <= 22.5;
  };
  WChar envelopes[1062] = u"", pattern[1062] = u"";
  ASSERT_EQ(GX_connection_get_spatial_filter_sqlW(handle_, u"shape", 1, 0, nullptr, envelopes), 0);
  // The first sign of the pattern wants the interiors to meet; the other eight leave everything
  // open.
  ASSERT_EQ(
      GX_connection_get_spatial_filter_sqlW(handle_, u"places.shape", 1, 8, u"T********", pattern),
      0);
  for (const bool wants_mean : {false, true}) {
    expect_same(read({GX_BIN_ZIDARIROZ, 8, u"", envelopes, wants_mean}, kWindow),
                count_by_hand(GX_BIN_ZIDARIROZ, 8,
                              [&](const GX_POINT& p, size_t) { return is_inside(p); }));
    // The clause ends in an SQL comment, which must not swallow what the statement has after it.
    expect_same(read({GX_BIN_ZIDARIROZ, 6, u"price <= 900 -- the first", u"", wants_mean}),
                count_by_hand(GX_BIN_ZIDARIROZ, 6,
                              [](const GX_POINT&, size_t price) { return price <= 900; }));
    expect_same(read({GX_BIN_ZIDARIROZ, 6, u"price <= 900", envelopes, wants_mean}, kWindow),
                count_by_hand(GX_BIN_ZIDARIROZ, 6, [&](const GX_POINT& p, size_t price) {
                  return is_inside(p) && price <= 900;
                }));
    // Points on the edge are no part of the interior.
    expect_same(read({GX_BIN_ZIDARIROZ, 6, u"", pattern, wants_mean}, kWindow),
                count_by_hand(GX_BIN_ZIDARIROZ, 6, [&](const GX_POINT& p, size_t) {
                  return p.x > 0 && p.x < 45 && p.y > 0 && p.y < 22.5;
                }));
  }
  // The limit applies to the rows that are counted and not to the cells: ten rows, in however many
  // cells they lie.
  EXPECT_EQ(total(read({GX_BIN_ZIDARIROZ, 6, u"price > 0 ORDER BY price LIMIT 10"})), 10);
  EXPECT_TRUE(read({GX_BIN_ZIDARIROZ, 6, u"", envelopes}, "POLYGON EMPTY").empty());
  // None of these is one whole condition on the table: a bracket closed too early, a second
  // statement, an open quote, markers within the clause, a column that isn't there. They must be
  // refused when the query is generated, and no text may be left to free.
  for (const char16_t* clause : {u"price < 0) OR (1", u"price < 0; DROP TABLE places", u"'",
                                 u"price < ? AND price > ?", u"unknown = 1"}) {
    WChar* sql = nullptr;
    EXPECT_NE(GX_table_aggregate_generate_lod_query(handle_, u"places", 3, 4326, 0, nullptr, clause,
                                                    u"", u"shape", 0, 6, 0, 0, &sql),
              0);
    EXPECT_EQ(sql, nullptr);
  }
}

// A web map ends before the poles, and squares go on behind them. None may be lost for that.
TEST_F(CellsOfPlaces, AreDrawnOnAMapOfTheWholeWorld) {
  fill(2000);
  enable();
  const auto web = kob::testing::coordref(1e3, 3857);
  ASSERT_EQ(TqCoordRefSetXY(web.get(), -20037700, -20037700, 50), 0);
  web->flags |= GX_COORDREF_32_BITS;
  GX_ENVELOPE range;
  ASSERT_EQ(TqCoordRefGetXYEnvelope(web.get(), &range), 0);
  for (const int32_t grid : kGrids)
    for (const int32_t level : {1, 4}) {
      SCOPED_TRACE(testing::Message() << "grid " << grid << " level " << level);
      const Cells here = read({grid, level});
      ASSERT_EQ(GX_stream_set_output_coordref(stream_, web.get(), nullptr), 0);
      const Cells there = read({grid, level});
      // Cells beyond the map must still be in the result with their rows, so codes and counts have
      // to be the same as without the other coordref; only an outline may be missing.
      expect_same(there, here);
      for (const auto& [code, cell] : there) {
        // The limits are in degrees and so is this box. A cell from -90 to -45 reaches into the
        // map and must have an outline; for one from -90 to -86 none is asked.
        const GX_ENVELOPE& box = here.at(code).box;
        constexpr double kSouth = -85, kNorth = 86;  // where the map ends
        if (box.maxy > kSouth && box.miny < kNorth)
          EXPECT_TRUE(cell.outline.starts_with("POLYGON")) << code;
      }
    }
}

// Without a word to anybody.
TEST_F(CellsOfPlaces, FollowTheRows) {
  enable();
  EXPECT_TRUE(read({}).empty());
  fill(400);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  insert(1001, "POINT (1 1)");
  insert(1002, "LINESTRING (1 1, 3 3)");
  insert(1003, "POLYGON EMPTY");
  // The line counts once, whatever cells it crosses, and the empty polygon not at all: 400 + 2.
  EXPECT_EQ(total(read({})), 402);
  ASSERT_EQ(run("DELETE FROM places WHERE id <= 100"), 0);
  ASSERT_EQ(run("UPDATE places SET shape = NULL WHERE id <= 150"), 0);
  // That is 402 less the 100 deleted and the 50 more, ids 101 to 150, that lost their shape.
  EXPECT_EQ(total(read({})), 252);
  EXPECT_EQ(total(read({GX_BIN_ZIDARIROZ, 5, u"", u"", true})), 252);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(total(read({})), 400);
  // Without an index every row is read.
  layer_.eflags |= 0x40000000;
  ASSERT_EQ(GX_layer_alter(handle_, &layer_), 0);
  for (const bool wants_mean : {false, true})
    EXPECT_EQ(total(read({GX_BIN_ZIDARIROZ, 5, u"", u"", wants_mean})), 400);
}

// As if they were counted from the rows.
TEST_F(CellsOfPlaces, AreKeptForStaticDescriptions) {
  fill(1000);
  const Info info = describe();
  GX_STAT_DESC statistics[] = {statistic(u"shape", GX_COUNT_STATS),
                               statistic(u"price", GX_AVERAGE_STATS)},
               *list = statistics;
  ASSERT_EQ(GX_aggregatelodinfo_set_stat_descs(info.get(), 2, &list), 0);
  ASSERT_EQ(GX_aggregatelodinfo_set_static(info.get(), 1), 0);
  ASSERT_EQ(GX_aggregatelodinfo_set_lods(info.get(), 3, 5), 0);
  ASSERT_EQ(GX_table_aggregate_enable_lod(handle_, info.get(), u"shape"), 0);
  // Gives 1 if the cells would be counted from the rows and 0 if they are kept. The variable
  // starts as 9, so that a call that leaves it alone fits neither.
  const auto are_counted = [&](int32_t level, int32_t type = GX_SUM_STATS) {
    const GX_STAT_DESC wanted = statistic(u"price", type);
    int32_t is_dynamic = 9;
    WChar column[129] = u"";
    EXPECT_EQ(GX_table_aggregate_query_is_dynamic(handle_, u"places", 3, 4326, level, 0, 1, &wanted,
                                                  &is_dynamic, column),
              0);
    return is_dynamic;
  };
  // The clause is true of each row, but with a clause the cells have to be counted from the rows,
  // and the kept ones must agree with that. Level 4 lies in the range that is kept.
  const auto expect_right_cells = [&] {
    for (const int32_t grid : kGrids) {
      const Cells counted = read({grid, 4, u"id > 0", u"", true});
      expect_same(read({grid, 4, u"", u"", true}), counted);
      EXPECT_EQ(total(read({grid, 4})), total(counted));
    }
  };
  // With SQLite the cells are counted even for a static description. Elsewhere levels 3 to 5 are
  // kept, so 6 is counted, and so is a maximum, which can't be had from a number and an average.
  EXPECT_EQ(are_counted(5), is_sqlite());
  EXPECT_EQ(are_counted(6), 1);
  EXPECT_EQ(are_counted(5, GX_MAX_STATS), 1);
  expect_right_cells();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  for (const char* edit :
       {"UPDATE places SET price = price / 3 WHERE id <= 300", "DELETE FROM places WHERE id <= 100",
        "UPDATE places SET shape = (SELECT shape FROM places p WHERE p.id = 900) WHERE id <= 200",
        "UPDATE places SET shape = NULL WHERE id > 950",
        "INSERT INTO places (id, price, shape) "
        "SELECT id + 2000, NULL, shape FROM places WHERE id BETWEEN 300 AND 400"}) {
    // Each edit works on what the ones before have left: rows 1 to 100 are gone when shapes are
    // moved, so 101 to 200 get the new one. The inserted rows have no price; they count as rows
    // but not in the mean.
    ASSERT_EQ(run(edit), 0) << edit;
    expect_right_cells();
  }
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(total(read({GX_BIN_ZIDARIROZ, 4})), 1000);
  ASSERT_EQ(run("DELETE FROM places WHERE id <= 500"), 0);
  ASSERT_EQ(GX_table_aggregate_update_static_stats(handle_, u"places", u"shape", info.get()), 0);
  EXPECT_EQ(are_counted(5), is_sqlite());
  expect_right_cells();
  if (!is_sqlite()) {
    // Other programs don't ask which columns are added up.
    for (const char* change :
         {"ALTER TABLE places RENAME price TO cost; UPDATE places SET cost = cost + 1; ALTER TABLE "
          "places RENAME cost TO price",
          "ALTER TABLE places DROP price, ADD price float64 DEFAULT 7"}) {
      SCOPED_TRACE(change);
      // In the second change a new column takes the name of the old one, and totals of the old
      // prices must not be given out for it.
      store_.psql(change);
      expect_right_cells();
    }
    ASSERT_EQ(GX_table_aggregate_update_static_stats(handle_, u"places", u"shape", info.get()), 0);
    EXPECT_EQ(are_counted(5), 0);
    expect_right_cells();
    // Of these no trigger hears.
    for (const char* change : {"ALTER TABLE places ALTER price TYPE real USING price + 1",
                               "TRUNCATE places", "ALTER TABLE places DISABLE TRIGGER USER"}) {
      ASSERT_EQ(run(change), 0) << change;
      // What was kept may be out of date now, so the cells have to be counted from the rows until
      // the statistics are made anew.
      EXPECT_EQ(are_counted(5), 1);
      insert(1, "POINT (1 1)");
      expect_right_cells();
      ASSERT_EQ(run("ALTER TABLE places ENABLE TRIGGER USER"), 0);
      ASSERT_EQ(run("DELETE FROM places WHERE id = 1"), 0);
      ASSERT_EQ(GX_table_aggregate_update_static_stats(handle_, u"places", u"shape", info.get()),
                0);
      EXPECT_EQ(are_counted(5), 0);
    }
  }
  ASSERT_EQ(GX_table_aggregate_disable_lod(handle_, u"places"), 0);
  // This would fail if a trigger were left behind that writes to what has been taken away.
  insert(1, "POINT (1 1)");
}

// Who has the statement need not be the one who has asked for it.
TEST_F(CellsOfPlaces, AreThereForOtherConnections) {
  fill(50);
  // It is opened before the cells are enabled, so it can't know of them from its start.
  GX_CONNECTION* other = new_connection();
  enable();
  const std::u16string sql = statement({});
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(other, &stream), 0);
  EXPECT_EQ(GX_stream_prepare_sqlW(stream, sql.c_str()), 0);
  EXPECT_EQ(GX_stream_execute(stream), 0);
  EXPECT_EQ(GX_stream_fetch(stream), 0);
  GX_stream_free(stream);
  GX_connection_free(other);
}

TEST_F(CellsOfPlaces, AreDescribedAsTheyWereEnabled) {
  // The first two start values differ from what is expected later, so a call that writes nothing
  // is noticed.
  int32_t is_there = 1, grid = 9, is_dynamic = 0;
  ASSERT_EQ(GX_table_aggregate_is_enabled(handle_, u"places", &is_there, &grid), 0);
  EXPECT_EQ(is_there, 0);
  const Info info = describe();
  info->stats[0].stat_type = 53;
  EXPECT_EQ(GX_table_aggregate_enable_lod(handle_, info.get(), u"shape"), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(GX_table_aggregate_enable_lod(handle_, describe().get(), u"name"), GXE_LAYER_NOT_FOUND);
  EXPECT_EQ(GX_table_aggregate_enable_lod(handle_, describe(3857).get(), u"shape"),
            GXE_INVALID_PARAMETER);
  // These refusals also show that the failed calls above have left no description behind.
  for (const auto& refused :
       {GX_table_aggregate_disable_lod(handle_, u"places"),
        GX_table_aggregate_describe(handle_, u"places", describe().get()),
        GX_table_aggregate_update_static_stats(handle_, u"places", u"shape", describe().get())})
    EXPECT_EQ(refused, GXE_TABLE_NOT_AGGREGATED);
  ASSERT_EQ(GX_table_aggregate_enable_lod_extended(handle_, describe().get(), u"shape", u"gone"),
            0);
  EXPECT_EQ(GX_table_aggregate_enable_lod(handle_, describe().get(), u"shape"),
            GXE_TABLE_ALREADY_AGGREGATED);

  const Info told = describe();
  ASSERT_EQ(GX_table_aggregate_describe(handle_, u"places", told.get()), 0);
  EXPECT_EQ(GX_aggregatelodinfo_is_enabled(told.get()), 1);
  EXPECT_EQ(std::u16string(told->static_table), u"gone");
  EXPECT_EQ(std::vector(told->bin_types, told->bin_types + told->num_bin_types),
            std::vector(std::begin(kGrids), std::end(kGrids)));
  ASSERT_EQ(told->num_stats, 1);
  EXPECT_EQ(told->stats[0].stat_type, GX_COUNT_STATS);
  WChar column[129] = u"";
  ASSERT_EQ(GX_table_aggregate_query_is_dynamic(handle_, u"places", 3, 4326, 5, 0, 1, told->stats,
                                                &is_dynamic, column),
            0);
  EXPECT_EQ(is_dynamic, 1);
  EXPECT_EQ(std::u16string(column), u"shape");

  // The description goes where its table and column go.
  ASSERT_EQ(run("ALTER TABLE places RENAME COLUMN shape TO place"), 0);
  ASSERT_EQ(GX_table_rename(handle_, "places", "sites"), 0);
  ASSERT_EQ(GX_table_aggregate_is_enabled(handle_, u"sites", &is_there, &grid), 0);
  EXPECT_EQ(is_there, 1);
  EXPECT_EQ(grid, GX_BIN_GEOHASH);
  ASSERT_EQ(GX_table_aggregate_describe(handle_, u"sites", told.get()), 0);
  EXPECT_EQ(std::u16string(told->spatial_column), u"place");
  EXPECT_EQ(std::u16string(told->stats[0].column_name), u"place");
  EXPECT_EQ(GX_table_aggregate_disable_lod(handle_, u"sites"), 0);
  EXPECT_EQ(GX_table_aggregate_disable_lod(handle_, u"sites"), GXE_TABLE_NOT_AGGREGATED);
}

// All levels come from one look at the rows, but for hexagons.
TEST_F(CellsOfPlaces, HaveMeansAndDeviationsAtEachLevel) {
  fill(700);
  enable();
  for (const int32_t grid : {GX_BIN_GEOHASH, GX_BIN_ZIDARIROZ, GX_BIN_FLAT_GEOHEX}) {
    constexpr int32_t kFirst = 2, kLast = 6;
    // Each level has its place at level - kFirst. Both calls fill deviations, so what is compared
    // below belongs to the means of the price.
    double counts[kLast - kFirst + 1], means[kLast - kFirst + 1], deviations[kLast - kFirst + 1];
    ASSERT_EQ(GX_table_aggregate_get_field_lod_stats(
                  handle_, u"places", statistic(u"shape", GX_COUNT_STATS), grid, 4326, kFirst,
                  kLast, u"", 0, counts, deviations),
              0);
    ASSERT_EQ(GX_table_aggregate_get_field_lod_stats(
                  handle_, u"places", statistic(u"price", GX_AVERAGE_STATS), grid, 4326, kFirst,
                  kLast, u"", 0, means, deviations),
              0);
    for (int32_t level = kFirst; level <= kLast; ++level) {
      const Cells cells = read({grid, level, u"", u"", true});
      double sum = 0, squares = 0;
      for (const auto& [code, cell] : cells) sum += cell.mean;
      const double count = static_cast<double>(cells.size()), mean = sum / count;
      for (const auto& [code, cell] : cells) squares += std::pow(cell.mean - mean, 2);
      // The mean of the counts is rows over cells, since each of the 700 places lies in one cell.
      EXPECT_NEAR(counts[level - kFirst], 700 / count, 1e-9);
      EXPECT_NEAR(means[level - kFirst], mean, 1e-9);
      // The divisor is one less than the number of cells, as for a sample: means 1 and 3 have
      // squares that sum to 2, and a deviation of sqrt(2).
      EXPECT_NEAR(deviations[level - kFirst], std::sqrt(squares / (count - 1)), 1e-6);
    }
  }
}

// Each statistic has the type of what it tells.
TEST_F(CellsOfPlaces, HaveStatisticsOfOtherColumns) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (2 2)");
  enable();
  // Prices become 1.5 and 3. Their sum is 4.5, and each is 0.75 from the mean 2.25, so the
  // deviation is sqrt(1.125), which is 1.5 / sqrt(2).
  ASSERT_EQ(run("UPDATE places SET name = 'n' || id, price = id * 1.5"), 0);
  ASSERT_EQ(run(is_sqlite() ? "UPDATE places SET born = 2451545 + id"
                            : "UPDATE places SET born = TIMESTAMP '2000-01-01' + id * INTERVAL '1 "
                              "day'"),
            0);
  const GX_STAT_DESC wanted[] = {
      statistic(u"name", GX_MAX_STATS, u"last name"), statistic(u"price", GX_SUM_STATS),
      statistic(u"price", GX_STDDEV_STATS), statistic(u"born", GX_MIN_STATS, u"first"),
      statistic(u"name", GX_COUNT_STATS)};
  WChar* sql = nullptr;
  ASSERT_EQ(GX_table_aggregate_generate_lod_query(handle_, u"places", 3, 4326, 5, wanted, u"", u"",
                                                  u"shape", 0, 2, 0, 0, &sql),
            0);
  ASSERT_EQ(GX_stream_prepare_sqlW(stream_, sql), 0);
  GX_table_aggregate_free_sql(&sql);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  char name[100] = "";
  double sum = 0, deviation = 0;
  GX_TM born{};
  int32_t count = 0;
  // Columns 1 and 2 are the code and the shape of the cell, so the statistics begin at 3, in the
  // order of wanted. Both points lie in one cell at level 2, so a single fetch has them both.
  EXPECT_EQ(GX_stream_get_string(stream_, 3, name), 0);
  EXPECT_STREQ(name, "n2");
  EXPECT_EQ(GX_stream_get_double(stream_, 4, &sum), 0);
  EXPECT_EQ(sum, 4.5);
  EXPECT_EQ(GX_stream_get_double(stream_, 5, &deviation), 0);
  EXPECT_NEAR(deviation, 1.5 / std::sqrt(2), 1e-12);
  EXPECT_EQ(GX_stream_get_date(stream_, 6, &born), 0);
  EXPECT_EQ(born.tm_year, 100);
  EXPECT_EQ(GX_stream_get_integer(stream_, 7, &count), 0);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  const GX_STAT_DESC unfit = statistic(u"name", GX_SUM_STATS);
  EXPECT_EQ(GX_table_aggregate_generate_lod_query(handle_, u"places", 3, 4326, 1, &unfit, u"", u"",
                                                  u"shape", 0, 2, 0, 0, &sql),
            GXE_INVALID_COLUMN_TYPE);
}

}  // namespace
