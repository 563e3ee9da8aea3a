// Questions between two layers as SQL, and columns that are computed: of towns in degrees and of
// zones in metres.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "kob/analysis_info.h"
#include "kob/shape_constructors.h"
#include "tests/support/places.h"

namespace {

// The deleter is a plain function pointer, so it has to be passed along with the object. The owner
// then frees the object also where a failed ASSERT returns early from a test.
template <class Info>
using Owned = std::unique_ptr<Info, void (*)(Info*)>;

// Keeps the data and helpers that the tests share. Four towns lie in degrees, and the zones west,
// east and none get ids 1, 2 and 3 in metres. One degree is about 111319 metres there, so town 1
// is in west, towns 2 and 3 at about 556597 and 567729 are in east, and town 4 is in none of them.
// towns() and new_join() describe a question, the store turns it into SQL, and ids() or rows()
// runs that text and gives the result as one string to compare.
class Analysis : public kob::test::Places {
 protected:
  void SetUp() override {
    // A failed ASSERT in the base returns from the base alone. This wrapper stops here too, before
    // rows go into a store that was not set up.
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    insert(1, "POINT (1 1)");
    insert(2, "POINT (5 5)");
    insert(3, "POINT (5.1 5.1)");
    insert(4, "POINT (50 50)");
    ASSERT_EQ(run("CREATE TABLE zones (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
    // From here coordref_ describes metres. Its origin at -2e7 leaves room for negative
    // coordinates, such as those of the zone none.
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -2e7, -2e7, 1000), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, 3857), GXE_SUCCESS);
    // Twelve bytes are the five letters and the terminator, at two bytes each. A longer name needs
    // a larger count.
    memcpy(layer_.table, u"zones", 12);
    ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
    add_zone("west", "POLYGON ((0 0, 300000 0, 300000 300000, 0 300000, 0 0))");
    add_zone("east",
             "POLYGON ((400000 400000, 700000 400000, 700000 700000, 400000 700000, 400000 "
             "400000))");
    // This square ends one metre before the origin, and the nearest town is more than 100
    // kilometres away. It serves as a zone that finds nothing unless a distance is added.
    add_zone("none", "POLYGON ((-9 -9, -1 -9, -1 -1, -9 -1, -9 -9))");
  }
  // Adds one row with a name and a shape to any table that has these two columns, not just to
  // zones. The text is read in the system that coordref_ has at that moment, so a test must set
  // coordref_ to that of the layer first. The id is left to the store, and the tests count on 1,
  // 2, 3 in the order of insertion.
  void add_zone(const char* name, const char* text, const char* table = "zones") {
    const char* columns[] = {"name", "shape"};
    GX_SHAPE* shape = nullptr;
    ASSERT_EQ(GX_shape_create(coordref_, &shape), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_from_text(text, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(stream_, table, 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_string(stream_, 1, name), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    GX_shape_free(shape);
  }

  // All rows, their values in one text: "1 west, 2 east".
  std::string rows(const std::u16string& sql) {
    // EXPECT is used throughout because ASSERT can't return from a function that has a result. The
    // text of error() is fetched just when a check fails.
    EXPECT_EQ(GX_stream_prepare_sqlW(stream_, sql.c_str()), GXE_SUCCESS) << error();
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS) << error();
    int16_t count = 0;
    EXPECT_EQ(GX_stream_num_result_columns(stream_, &count), GXE_SUCCESS);
    std::string all;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      for (int16_t i = 1; i <= count; ++i) {
        // A value must fit into 100 bytes with its terminator. Columns are read as strings, which
        // is why the callers cast numbers to text.
        char text[100] = "";
        const int32_t status = GX_stream_get_string(stream_, i, text);
        EXPECT_TRUE(status == GXE_SUCCESS || status == GXE_NULL_VALUE) << status;
        // The first column of a row is preceded by a comma unless nothing has been written yet,
        // and later columns by a space. NULL is written as "-", so a row of east, 2 and NULL after
        // another one adds ", east 2 -".
        all += (i > 1 ? " " : all.empty() ? "" : ", ") + std::string(status ? "-" : text);
      }
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return all;
  }
  std::string error() {
    GX_ERROR error{};
    GX_stream_get_ext_errorW(stream_, &error);
    // Each 16-bit unit is narrowed to one char, which keeps ASCII messages readable and is enough
    // for the output of a failed check.
    const std::u16string text = error.err_msg1;
    return {text.begin(), text.end()};
  }

  // The towns in a relation to the zones of this name, or those in none.
  std::u16string towns(const char16_t* zones, int32_t relation, bool holds, double distance = 0,
                       const char16_t* target = u"places", const char16_t* source = u"zones",
                       const char16_t* unit = u"") {
    const Owned<GX_DBANALYSISINFO> owner(new_analysis(), GX_dbanalysisinfo_free);
    GX_DBANALYSISINFO* info = owner.get();
    const WChar* columns[] = {u"id", u"shape"};
    EXPECT_EQ(GX_dbanalysisinfo_set_src_table_name(info, source), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_src_column_name(info, u"shape"), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_tgt_table_name(info, target), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_tgt_column_name(info, u"shape"), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_column_list(info, 2, columns), 0);
    // A null condition is passed on as it is, and then all rows of the source take part.
    EXPECT_EQ(GX_dbanalysisinfo_set_src_where_clause(info, zones), 0);
    // Operation 1 goes with a distance and 8 with none. The test is for unequal to zero, so a
    // negative distance such as -100, which shrinks an area, also selects 1.
    EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation(info, distance != 0 ? 1 : 8), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation_param1(info, distance), 0);
    EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation_param2(info, unit), 0);
    // With holds false the answer is the rest of the target: the rows that stand in this relation
    // to none of the chosen source rows.
    EXPECT_EQ(GX_dbanalysisinfo_set_tgt_spatial_operation(info, relation, holds), 0);
    WChar* sql = nullptr;
    EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info, &sql), GXE_SUCCESS);
    // The text is copied before the store's buffer is freed. If the call failed the pointer is
    // still null, and the empty copy makes the caller's comparison fail instead of crashing here.
    const std::u16string text = sql ? sql : u"";
    GX_spatial_analysis_free_sql(&sql);
    return text;
  }
  static GX_DBANALYSISINFO* new_analysis() {
    GX_DBANALYSISINFO* info = nullptr;
    EXPECT_EQ(GX_dbanalysisinfo_create(&info), GXE_SUCCESS);
    return info;
  }
  // A join that tells of each row of the target, by its name, of those that intersect it.
  Owned<GX_DBSPATIALJOININFO> new_join(const char16_t* joined, const char16_t* target,
                                       std::span<GX_STAT_DESC> statistics) {
    // The result owns this object, and callers go on changing it through get(): they set
    // conditions, another relation or another joined table, and then ask sql_of() again.
    GX_DBSPATIALJOININFO* info = nullptr;
    EXPECT_EQ(GX_dbspatialjoininfo_create(&info), GXE_SUCCESS);
    const WChar* columns[] = {u"name"};
    GX_STAT_DESC* list = statistics.data();
    EXPECT_EQ(GX_dbspatialjoininfo_set_join_table_name(info, joined), 0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_join_column_name(info, u"shape"), 0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_tgt_table_name(info, target), 0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_tgt_column_name(info, u"shape"), 0);
    // Groups are formed by this id column of the target. JoinsTellWhatTheyLack shows that no SQL
    // is made without it.
    EXPECT_EQ(GX_dbspatialjoininfo_set_tgt_geom_id_column_name(info, u"id"), 0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_tgt_column_list(info, 1, columns), 0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_aggregated_join_cols(
                  info, static_cast<int16_t>(statistics.size()), &list),
              0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_join_spatial_operation(info, kIntersects), 0);
    return {info, GX_dbspatialjoininfo_free};
  }
  std::u16string sql_of(const Owned<GX_DBSPATIALJOININFO>& join) {
    // Builds the text anew from what the join holds now, so a change to the join needs another
    // call. The text does not depend on the join after that, and a temporary one may be passed.
    WChar* sql = nullptr;
    EXPECT_EQ(GX_connection_get_spatial_join_sql(handle_, join.get(), &sql), GXE_SUCCESS);
    const std::u16string text = sql ? sql : u"";
    GX_spatial_analysis_free_sql(&sql);
    return text;
  }
  std::string ids(const std::u16string& sql) {
    // The statement is wrapped as a subquery and sorted outside, because a question itself
    // promises no order. The expected lists can then be written by rising id.
    return rows(u"SELECT CAST(id AS text) FROM (" + sql + u") found ORDER BY id");
  }

  // These numbers are what the store expects for a relation. Tests that need another one define it
  // themselves or pass it directly.
  static constexpr int32_t kIntersects = 2, kWithin = 6;
};

TEST_F(Analysis, FindsTheRowsOfOneLayerByThoseOfAnother) {
  // The fourth case adds 400 kilometres to west. Its corner at 300000, 300000 is about 363
  // kilometres from town 2 and 379 from town 3, so both are reached, while town 4 is thousands of
  // kilometres away. The last case is the complement of the third: 1 is within west, and 2, 3 and
  // 4 are not.
  const struct {
    const char16_t* zones;
    int32_t relation;
    bool holds;
    double distance;
    const char* ids;
  } cases[] = {
      {nullptr, kWithin, true, 0, "1, 2, 3"},
      {nullptr, kIntersects, false, 0, "4"},
      {u"name = 'west'", kWithin, true, 0, "1"},
      {u"name = 'west'", kWithin, true, 400'000, "1, 2, 3"},
      {u"name = 'none'", kWithin, true, 0, ""},
      {u"name = 'west'", 0, true, 0, "1"},
      {u"name = 'west'", kWithin, false, 0, "2, 3, 4"},
  };
  // The element has to be taken by reference, since its address minus the start of the array is
  // the number of the case that a failure prints.
  for (const auto& c : cases)
    EXPECT_EQ(ids(towns(c.zones, c.relation, c.holds, c.distance)), c.ids) << &c - cases;
}

// The lower edge of a country is a curve on the map of another, seven kilometres from the line
// between its corners. And zones may reach farther than a map does.
TEST_F(Analysis, KnowsThatEdgesAreCurvesInOtherSystems) {
  // In metres of this map the lower edge runs along the parallel of 47 degrees, and in system
  // 25832 that parallel is bent. The trees lie 0.001 degrees, about 111 metres, on either side of
  // the lower and upper edges. If the corners were converted and joined by straight lines, these
  // would run north of the parallels, and the answer would be 3 and 4 instead of 1 and 3.
  add_zone("frame",
           "POLYGON ((612257 5942074, 1725452 5942074, 1725452 7361866, 612257 7361866, 612257 "
           "5942074))");  // 5.5 to 15.5 degrees east, 47 to 55 north
  // The western edge is at about -179.66 degrees, so the palm at -179.5 is still inside, though it
  // lies on the other side of the 180th meridian from the first two.
  add_zone("world",
           "POLYGON ((-20000000 -20000000, 20037508 -20000000, 20037508 20000000, -20000000 "
           "20000000, -20000000 -20000000))");
  const struct {
    const char* table;
    int32_t system;
    GX_POINT places[4];
    const char* in_frame;
  } maps[] = {
      {"trees", 25832, {{10.5, 47.001}, {10.5, 46.999}, {10.5, 54.999}, {10.5, 55.001}}, "1, 3"},
      {"palms", 3460, {{177, -18}, {179.9, -17}, {-179.5, -17}, {-178, -19}}, ""}};
  for (const auto& map : maps) {
    ASSERT_EQ(run(("CREATE TABLE " + std::string(map.table) +
                   " (id INTEGER PRIMARY KEY, name varchar(9))")
                      .c_str()),
              GXE_SUCCESS);
    // Places are written in degrees for the reader and stored in the system of the layer. The
    // shape named here takes a place, and the one named there gets it converted, and both are used
    // again for the next place.
    GX_COORDREF *metres = nullptr, *degrees = nullptr;
    GX_SHAPE *there = nullptr, *here = nullptr;
    ASSERT_EQ(GX_coordref_create(&metres), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(metres, map.system), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_create(&degrees), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_create(metres, &there), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_create(degrees, &here), GXE_SUCCESS);
    const std::u16string table(map.table, map.table + strlen(map.table));
    ASSERT_EQ(make_layer(table, GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, metres), GXE_SUCCESS);
    const char* columns[] = {"shape"};
    // The insert is prepared once and executed for each place with a new shape. The names stay
    // NULL, and the ids follow the order of the places.
    ASSERT_EQ(GX_stream_insert_table(stream_, map.table, 1, columns), GXE_SUCCESS);
    for (const GX_POINT& place : map.places) {
      ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, here), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_change_coordref(here, metres, nullptr, there), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_shape(stream_, 1, there), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(ids(towns(u"name = 'frame'", kWithin, true, 0, table.c_str())), map.in_frame);
    EXPECT_EQ(ids(towns(u"name = 'world'", kIntersects, true, 0, table.c_str())), "1, 2, 3, 4");
    // The shapes go first, since they were created with the two systems.
    for (GX_SHAPE* shape : {there, here}) GX_shape_free(shape);
    for (GX_COORDREF* coordref : {metres, degrees}) GX_coordref_free(coordref);
  }
}

// A circle is kept without its points, and may stand on either side of a question.
TEST_F(Analysis, KnowsCirclesAsAreas) {
  GX_SHAPE* circle = nullptr;
  // This is town 2, at 5 degrees each way, in metres of the map. Town 3 is 0.1 degrees farther
  // each way, almost 16 kilometres off. The radius of 5 kilometres misses it, and 12 kilometres
  // more reach it.
  const GX_POINT town{556597, 557305};
  const char* columns[] = {"name", "shape"};
  ASSERT_EQ(GX_shape_create(coordref_, &circle), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_circle(&town, 5000, 40, circle), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "zones", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_string(stream_, 1, "round"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 2, circle), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_shape_free(circle);
  EXPECT_EQ(ids(towns(u"name = 'round'", kWithin, true)), "2");
  EXPECT_EQ(ids(towns(u"name = 'round'", kWithin, true, 12, u"places", u"zones", u"kilometer")),
            "2, 3");
  // Here the zones are the target and town 2 is the source. It lies in east, which is 2, and at
  // the centre of the circle, which is 4. Were the circle taken for its outline alone, the centre
  // would not meet it.
  EXPECT_EQ(ids(towns(u"id = 2", kIntersects, true, 0, u"zones", u"places")), "2, 4");
}

// Zones lie across the 180th meridian and around a pole, and so may what they are compared with.
TEST_F(Analysis, HasNoBorderWhereDegreesBeginAgain) {
  const char* towns_there[] = {"POINT (-175 0)", "POINT (175 0)", "POINT (185 1)",
                               "POINT (-179.9 5)", "POINT (30 -85)"};
  // The fixture has used ids 1 to 4, so these five places become 5 to 9 in the order of the list.
  for (int32_t id = 5; const char* town : towns_there) insert(id++, town);
  const struct {
    const char16_t* table;
    int32_t system;
    const char* area;
  } areas[] = {{u"strait", 4326, "POLYGON ((170 -10, 190 -10, 190 4, 170 4, 170 -10))"},
               {u"isle", 4326,
                "POLYGON ((179.95 4.95, 179.99 4.95, 179.99 5.05, 179.95 5.05, 179.95 4.95))"},
               {u"ice", 3031,
                "POLYGON ((-900000 -900000, 900000 -900000, 900000 900000, -900000 900000, -900000 "
                "-900000))"}};
  for (const auto& [table, system, area] : areas) {
    const std::string name(table, table + std::char_traits<char16_t>::length(table));
    ASSERT_EQ(run(("CREATE TABLE " + name + " (id INTEGER PRIMARY KEY, name varchar(9))").c_str()),
              GXE_SUCCESS);
    // One object serves all three layers and is set anew for each. The range has to hold the
    // degrees of the first two as well as the metres of the last.
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -2e7, -2e7, 1e6), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, system), GXE_SUCCESS);
    ASSERT_EQ(make_layer(table, GX_AREA_TYPE_MASK | GX_HIGH_PRECISION_MASK, coordref_), 0);
    add_zone("area", area, name.c_str());
  }
  // The strait reaches from 170 to 190 degrees. Place 5 at -175 is the same as 185, and 7 is
  // written as 185 already, so both are inside along with 6. Place 8 is at latitude 5, just beyond
  // the upper edge at 4.
  EXPECT_EQ(ids(towns(nullptr, kWithin, true, 0, u"places", u"strait")), "5, 6, 7");
  EXPECT_EQ(ids(towns(nullptr, kIntersects, false, 0, u"places", u"strait")), "1, 2, 3, 4, 8, 9");
  // The isle ends at 179.99 degrees and place 8 is at -179.9, which is 180.1. The gap of 0.11
  // degrees is about 12 kilometres and not almost a whole turn.
  EXPECT_EQ(ids(towns(nullptr, kIntersects, true, 30, u"places", u"isle", u"kilometer")), "8");
  // The square has the pole at its centre and reaches at least 900 kilometres from it. Place 9 is
  // five degrees from the pole, roughly 550 kilometres.
  EXPECT_EQ(ids(towns(nullptr, kWithin, true, 0, u"places", u"ice")), "9");
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -3e7, -3e7, 1000), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 3857), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE ports (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"ports", GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, coordref_), 0);
  for (const char* port : {"POINT (-19900000 0)", "POINT (19900000 0)", "POINT (0 0)"})
    add_zone("port", port, "ports");
  // The first two ports are at about -178.76 and 178.76 degrees. They lie at opposite ends of
  // their own map, and both are in the strait.
  EXPECT_EQ(ids(towns(nullptr, kIntersects, true, 0, u"ports", u"strait")), "1, 2");
}

// Others cut areas at the 180th meridian, and have the ice around a pole end there.
TEST_F(Analysis, JoinsAreasThatAreCutWhereDegreesEnd) {
  constexpr int32_t kContains = 7;
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e7), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE areas (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(
      make_layer(u"areas", GX_AREA_TYPE_MASK | GX_MULTIPART_TYPE_MASK | GX_HIGH_PRECISION_MASK,
                 coordref_),
      0);
  // The tip of this triangle at latitude 39 dips into the next area, which ends at 39.2. The
  // triangle passes 180 in one piece, while the next area has a seam there between its two parts.
  add_zone("across", "POLYGON ((178 39, 185 42, 175 42, 178 39))", "areas");
  add_zone("cut",
           "MULTIPOLYGON (((172 38, 180 38, 180 39.2, 172 39.2, 172 38)), ((-180 38, -173 38, -173 "
           "39.2, -180 39.2, -180 38)))",
           "areas");
  // The edges at -180 and 180 are the same meridian and no border of the ice. The shelf below
  // crosses it, and has to count as wholly inside.
  add_zone("ice", "POLYGON ((-180 -90, 180 -90, 180 -60, -180 -60, -180 -90))", "areas");
  add_zone("shelf", "POLYGON ((175 -80, 185 -80, 185 -70, 175 -70, 175 -80))", "areas");
  // The layer is joined with itself, so each area counts at least itself. Across meets cut, and
  // ice meets shelf, which gives 2 for all four. Of these pairs just ice contains its partner, so
  // it alone keeps 2 in the second round.
  for (const auto& [relation, result] : {std::pair{kIntersects, "across 2, cut 2, ice 2, shelf 2"},
                                         {kContains, "across 1, cut 1, ice 2, shelf 1"}}) {
    GX_STAT_DESC count[] = {{u"id", GX_COUNT_STATS, u"number"}};
    const auto join = new_join(u"areas", u"areas", count);
    // This replaces the relation that new_join() has set.
    EXPECT_EQ(GX_dbspatialjoininfo_set_join_spatial_operation(join.get(), relation), 0);
    EXPECT_EQ(rows(u"SELECT name, CAST(number AS text) FROM (" + sql_of(join) +
                   u") joined ORDER BY name"),
              result);
  }
}

// Clients keep a statement while its layers get more, also shapes that go on beyond the end.
TEST_F(Analysis, FindsWhatItsLayersGetLater) {
  ASSERT_EQ(run("CREATE TABLE strait (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e6), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"strait", GX_AREA_TYPE_MASK | GX_HIGH_PRECISION_MASK, coordref_), 0);
  ASSERT_EQ(run("DELETE FROM places"), GXE_SUCCESS);
  // All three statements are made while both layers are empty, and run later without being made
  // again. Their text must therefore not depend on what the layers held or how far they reached at
  // this moment.
  const std::u16string found = towns(nullptr, kWithin, true, 0, u"places", u"strait"),
                       others = towns(nullptr, kWithin, false, 0, u"places", u"strait");
  GX_STAT_DESC count[] = {{u"id", GX_COUNT_STATS, u"number"}};
  const std::u16string counts = u"SELECT name, CAST(number AS text) FROM (" +
                                sql_of(new_join(u"places", u"strait", count)) +
                                u") joined ORDER BY name";

  add_zone("east", "POLYGON ((170 -9, 179 -9, 179 9, 170 9, 170 -9))", "strait");
  add_zone("west", "POLYGON ((-160 -9, -140 -9, -140 9, -160 9, -160 -9))", "strait");
  insert(1, "POINT (175 1)");
  insert(2, "POINT (-150 2)");
  insert(3, "POINT (0 3)");
  // Place 1 at 175 is in east, and place 2 at -150 in west. Place 3 at 0 is in neither.
  EXPECT_EQ(ids(found), "1, 2");
  EXPECT_EQ(rows(counts), "east 1, west 1");
  insert(4, "POINT (210 4)");  // which is at -150
  // 210 minus 360 is -150, so the new place falls into west, although until now no shape of either
  // layer went beyond 180.
  EXPECT_EQ(ids(found), "1, 2, 4");
  EXPECT_EQ(ids(others), "3");
  EXPECT_EQ(rows(counts), "east 1, west 2");
  ASSERT_EQ(run("DELETE FROM places WHERE id = 4"), GXE_SUCCESS);
  // Now a zone goes beyond the end as well. It reaches to 215, which is -145, and so holds both
  // 175 and -150, written as 210. Place 4 was removed before, so the count of 2 comes from places
  // 1 and 2.
  add_zone("both", "POLYGON ((170 -9, 215 -9, 215 9, 170 9, 170 -9))", "strait");
  EXPECT_EQ(rows(counts), "both 2, east 1, west 1");
}

// Of places around a well, all that are two metres nearer than the limit are found, and none behind
// it. They lie on whole metres.
TEST_F(Analysis, FindsWhatIsNearInAllDirections) {
  constexpr int kDirections = 180;
  constexpr double kNear = 5000;
  ASSERT_EQ(GX_coordref_set_xy(coordref_, 0, 0, 1000), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 25832), GXE_SUCCESS);
  for (const char16_t* table : {u"wells", u"trees"}) {
    // Both names in the list have five letters, and this copy counts on it.
    const std::string name(table, table + 5);
    ASSERT_EQ(run(("CREATE TABLE " + name + " (id INTEGER PRIMARY KEY, name varchar(9))").c_str()),
              GXE_SUCCESS);
    ASSERT_EQ(make_layer(table, GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, coordref_), 0);
  }
  add_zone("well", "POINT (600000 5200000)", "wells");
  for (int i = 0; i < kDirections; ++i)
    for (const double distance : {kNear - 2, kNear + 2}) {
      const double angle = 2 * M_PI * i / kDirections;
      add_zone(distance < kNear ? "near" : "far",
               ("POINT (" + std::to_string(600000 + std::lround(distance * cos(angle))) + " " +
                std::to_string(5200000 + std::lround(distance * sin(angle))) + ")")
                   .c_str(),
               "trees");
    }
  const Owned<GX_DBANALYSISINFO> info(new_analysis(), GX_dbanalysisinfo_free);
  const WChar* columns[] = {u"name"};
  EXPECT_EQ(GX_dbanalysisinfo_set_src_table_name(info.get(), u"wells"), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_column_name(info.get(), u"shape"), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_tgt_table_name(info.get(), u"trees"), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_tgt_column_name(info.get(), u"shape"), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_column_list(info.get(), 1, columns), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation(info.get(), 1), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation_param1(info.get(), kNear), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_src_spatial_operation_param2(info.get(), u"meter"), 0);
  EXPECT_EQ(GX_dbanalysisinfo_set_tgt_spatial_operation(info.get(), kIntersects, 1), 0);
  WChar* sql = nullptr;
  // This has to be an ASSERT, as a string is built from the pointer below and a null one would
  // break that.
  ASSERT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &sql), GXE_SUCCESS);
  // The smallest name shows whether a far place was found, because "far" sorts before "near". The
  // expected text is "180 near": one near place for every second degree, and no far one.
  EXPECT_EQ(
      rows(u"SELECT CAST(count(*) AS text), min(name) FROM (" + std::u16string(sql) + u") found"),
      std::to_string(kDirections) + " near");
  GX_spatial_analysis_free_sql(&sql);
}

// Two stations, and places 600 metres before and behind 300 kilometres, north, east, south and west
// of each.
TEST_F(Analysis, FindsWhatIsNearOnTheEarth) {
  // The order matters, because ids are given from 10 on. Station 10 is followed by four places
  // that are near, 11 to 14, and four that are far, 15 to 18. Station 19 has its near ones at 20
  // to 23 and its far ones at 24 to 27. Those to the east and west are at other latitudes than
  // their station, since the shortest way that starts due east doesn't follow a parallel.
  const char* const places[] = {"POINT (25 71)",
                                "POINT (25 73.68304)",
                                "POINT (33.18621 70.8185)",
                                "POINT (25 68.31618)",
                                "POINT (16.81379 70.8185)",
                                "POINT (25 73.69379)",
                                "POINT (33.21862 70.81705)",
                                "POINT (25 68.30542)",
                                "POINT (16.78138 70.81705)",
                                "POINT (25 -75)",
                                "POINT (25 -72.31731)",
                                "POINT (35.25576 -74.76757)",
                                "POINT (25 -77.68205)",
                                "POINT (14.74424 -74.76757)",
                                "POINT (25 -72.30656)",
                                "POINT (35.29604 -74.76572)",
                                "POINT (25 -77.6928)",
                                "POINT (14.70396 -74.76572)"};
  for (int32_t id = 10; const char* place : places) insert(id++, place);
  const auto near = [&](const char16_t* station) {
    // Source and target are the same table, so the station finds itself too and leads each list.
    return ids(towns(station, kIntersects, true, 300, u"places", u"places", u"kilometer"));
  };
  EXPECT_EQ(near(u"id = 10"), "10, 11, 12, 13, 14");
  EXPECT_EQ(near(u"id = 19"), "19, 20, 21, 22, 23");
}

// A map or plane is true near its middle alone, and these shapes reach far from it. Two places in
// each direction lie a 200th of the distance before the limit and behind it.
TEST_F(Analysis, FindsWhatIsNearToLargeShapes) {
  // Edges are straight in degrees. The first line follows the parallel of 60, where the shortest
  // way between its ends would pass hundreds of kilometres farther north. A degree of latitude is
  // about 111.4 kilometres there, so 0.893019 degrees are 99.5 kilometres and 0.901993 are 100.5,
  // on either side of the limit. A negative distance turns this round: near are then places at
  // least that far inside the border.
  const struct {
    const char* shape;
    double kilometres;
    std::vector<const char*> near, far;
  } cases[] = {
      {"LINESTRING (0 60, 70 60)",
       100,
       {"POINT (35 60)", "POINT (35 60.893019)", "POINT (20 59.10686)"},
       {"POINT (35 60.901993)", "POINT (20 59.097883)"}},
      {"LINESTRING (0 0, 60 0)", 100, {"POINT (-0.893824 0)"}, {"POINT (-0.902807 0)"}},
      {"LINESTRING (-180 20, 180 20)",
       1,
       {"POINT (90 20)", "POINT (90 20.008988)"},
       {"POINT (90 20.009078)"}},
      {"LINESTRING (165 5, 170 -5, 175 -5, 185 -20, 205 -25)",
       300,
       {"POINT (180 -9)", "POINT (-155 -25)"},
       {"POINT (160 -5)"}},
      {"POLYGON ((-180 -20, 180 -20, 180 -15, -180 -15, -180 -20))",
       1,
       {"POINT (90 -17)", "POINT (180 -14.991008)"},
       {"POINT (180 -14.990917)"}},
      {"POLYGON ((-180 70, 180 70, 180 90, -180 90, -180 70))",
       1,
       {"POINT (0 80)", "POINT (5 90)", "POINT (-100 69.991081)"},
       {"POINT (-100 69.990992)"}},
      // It has no border in the meridian where degrees end, and none at the pole.
      {"POLYGON ((-180 70, 180 70, 180 90, -180 90, -180 70))",
       -100,
       {"POINT (180 70.900799)", "POINT (-179.9 80)", "POINT (5 89.9)"},
       {"POINT (180 70.891836)", "POINT (0 70.5)"}},
      {"POLYGON ((-180 -90, 180 -90, 180 90, -180 90, -180 -90))", -100, {"POINT (180 0)"}, {}},
      {"POLYGON ((-180 -90, 180 -90, 180 90, -180 90, -180 -90))", 100, {"POINT (0 -90)"}, {}},
      // A ring that is much smaller than what lies near it.
      {"POLYGON ((163 -84.6, 163 -85, 164 -85, 163 -84.6))",
       5000,
       {"POINT (163 -41)", "POINT (-17 -51)", "POINT (50 -90)"},
       {"POINT (163 -39)", "POINT (-17 -49)"}},
  };
  ASSERT_EQ(run("CREATE TABLE large (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e7), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"large", GX_LINE_TYPE_MASK | GX_AREA_TYPE_MASK | GX_HIGH_PRECISION_MASK,
                       coordref_),
            0);
  // Both layers are emptied for each case, and the ids of the places start at 1 again. The near
  // ones come first, so the expected list is 1 up to their number, and a far place that is found
  // shows up as an extra id.
  for (const auto& c : cases) {
    ASSERT_EQ(run("DELETE FROM places"), GXE_SUCCESS);
    ASSERT_EQ(run("DELETE FROM large"), GXE_SUCCESS);
    add_zone("large", c.shape, "large");
    int32_t id = 0;
    std::string near;
    for (const char* place : c.near) {
      insert(++id, place);
      near += (id > 1 ? ", " : "") + std::to_string(id);
    }
    for (const char* place : c.far) insert(++id, place);
    EXPECT_EQ(
        ids(towns(nullptr, kIntersects, true, c.kilometres, u"places", u"large", u"kilometer")),
        near)
        << c.kilometres << " km around " << c.shape;
  }
}

// One of these rows has metres in a layer of degrees. That is nowhere on the earth, and keeps
// nobody from what is near to the others.
TEST_F(Analysis, FindsWhatIsNearInDegreesOfAnySystem) {
  // The last one has grades: a pole lies at 100.
  for (const auto& [system, north] :
       {std::pair<int32_t, std::string>{4258, "50"}, {4269, "50"}, {4807, "95"}}) {
    SCOPED_TRACE(system);
    // Ten million steps to a degree are about a centimetre each, fine enough for places that
    // differ from the limit by half a percent of it, which is five metres at one kilometre.
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e7), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, system), GXE_SUCCESS);
    for (const char16_t* table : {u"roads", u"trees"}) {
      const std::string name(table, table + 5);
      // The result is not checked: in the first round there is no such table yet, and in later
      // rounds the one of the system before has to go.
      GX_table_delete(handle_, name.c_str());
      ASSERT_EQ(
          run(("CREATE TABLE " + name + " (id INTEGER PRIMARY KEY, name varchar(9))").c_str()),
          GXE_SUCCESS);
      ASSERT_EQ(make_layer(table,
                           GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_AREA_TYPE_MASK |
                               GX_HIGH_PRECISION_MASK,
                           coordref_),
                0);
    }
    add_zone("road", ("LINESTRING (10 " + north + ", 10.001 " + north + ")").c_str(), "roads");
    add_zone("metres", "LINESTRING (300000 5600000, 310000 5610000)", "roads");
    add_zone("metres", "POINT (300000 5600000)", "roads");
    // The decimals are appended to the text of a whole number. 50.0001 degrees is about 11 metres
    // from the road and 95.0001 grades about 10, both below the limit of 20. The far place is ten
    // times as far off, beyond it.
    add_zone("near", ("POINT (10 " + north + ".0001)").c_str(), "trees");
    add_zone("far", ("POINT (10 " + north + ".001)").c_str(), "trees");
    // Both questions are asked because a row with impossible coordinates could spoil either: it
    // might hide the near place from the first, or the far one from the second.
    for (const bool holds : {true, false})
      EXPECT_EQ(ids(towns(nullptr, kIntersects, holds, 20, u"trees", u"roads", u"meter")),
                holds ? "1" : "2");
  }
}

// To relations a borehole is a point, though it is kept as a line.
TEST_F(Analysis, FindsLinesThatGoStraightDown) {
  ASSERT_EQ(run("CREATE TABLE holes (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(
      make_layer(u"holes", GX_LINE_TYPE_MASK | GX_3D_MASK | GX_HIGH_PRECISION_MASK, coordref_), 0);
  // Start and end have the same x and y and differ in z alone, so seen from above the line has no
  // length.
  add_zone("a", "LINESTRING Z (20 20 0, 20 20 -80)", "holes");
  add_zone("b", "LINESTRING Z (30 20 0, 30 20 -80)", "holes");
  add_zone("c", "LINESTRING Z (500 20 0, 500 20 -80)", "holes");
  add_zone("mine", "POLYGON ((0 0, 100 0, 120 90, 0 100, 0 0))");
  // The first two holes are inside the mine, and the third at x = 500 is outside.
  EXPECT_EQ(ids(towns(u"name = 'mine'", kWithin, true, 0, u"holes")), "1, 2");
  // Hole a lies in west as well, which starts at the origin. The mine was added after the three
  // zones of the fixture and has id 4.
  EXPECT_EQ(ids(towns(u"name = 'a'", kIntersects, true, 0, u"zones", u"holes")), "1, 4");
  GX_STAT_DESC count[] = {{u"id", GX_COUNT_STATS, u"number"}};
  const auto join = new_join(u"zones", u"holes", count);
  // Holes a and b meet west and the mine, and c meets west alone.
  EXPECT_EQ(
      rows(u"SELECT name, CAST(number AS text) FROM (" + sql_of(join) + u") joined ORDER BY name"),
      "a 2, b 2, c 1");
}

// A filter of a query may be a row of a layer in another system.
TEST_F(Analysis, IsWhatAFilterDoesWithOneRow) {
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_ID_FILTER;
  filter.id = 2;
  // The filter names a row, id 2 of zones, instead of bringing a shape. That row is east, in
  // metres, while the places it is compared with are in degrees.
  strcpy(filter.id_table, "zones");
  filter.method = SM_AI;
  filter.truth = 1;
  char table[] = "places", *tables[] = {table};
  const char* columns[] = {"id"};
  const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &from), GXE_SUCCESS);
  // The filter belongs to the query that was just prepared, so it is set after GX_stream_query and
  // before the execution.
  ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  std::string found;
  // The id is appended in the last part of the loop, after the body has read it. Towns 2 and 3
  // thus give "23", with nothing between them.
  for (int32_t id = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; found += std::to_string(id))
    ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
  EXPECT_EQ(found, "23");
}

// A layer may hold no more than its rows need. Whatever is larger still finds them: the shapes of
// another layer, what lies around its own, and the window of a map.
TEST_F(Analysis, ReachesBeyondWhatALayerHolds) {
  ASSERT_EQ(run("CREATE TABLE plots (id INTEGER PRIMARY KEY, name varchar(9))"), GXE_SUCCESS);
  // The range now starts at 100, 100, exactly at the corner of the first plot. West starts at 0
  // and none is below zero, so both lie partly or wholly outside what this layer can hold.
  ASSERT_EQ(GX_coordref_set_xy(coordref_, 100, 100, 1000), GXE_SUCCESS);
  memcpy(layer_.table, u"plots", 12);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  add_zone("a", "POLYGON ((100 100, 200 100, 200 200, 100 200, 100 100))", "plots");
  add_zone("b", "POLYGON ((350000 100, 350100 100, 350100 200, 350000 200, 350000 100))", "plots");
  EXPECT_EQ(ids(towns(u"name = 'west'", kWithin, true, 0, u"plots")), "1");
  EXPECT_EQ(ids(towns(u"name = 'west'", kWithin, false, 0, u"plots")), "2");
  // From the corner of none at -1, -1 to that of plot a at 100, 100 it is about 143 metres, less
  // than 300. Plot b is some 350 kilometres away.
  EXPECT_EQ(ids(towns(u"name = 'none'", kIntersects, true, 300, u"plots")), "1");

  constexpr char kWindow[] = "POLYGON ((-900 -900, 900 -900, 900 900, -900 900, -900 -900))";
  // The window starts at -900, so its shape needs a wider range than that of the plots. It has to
  // be changed after the plots were added, since add_zone() reads with coordref_.
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -2e7, -2e7, 1000), GXE_SUCCESS);
  GX_FILTER_A filter{};
  strcpy(filter.table, "plots");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_SHAPE_FILTER;
  ASSERT_EQ(GX_shape_create(coordref_, &filter.shape), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text(kWindow, filter.shape), GXE_SUCCESS);
  char table[] = "plots", *tables[] = {table};
  const char* columns[] = {"id"};
  const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
  for (const int32_t method : {SM_ENVP, SM_AI, SM_SC})
    for (const int32_t truth : {1, 0}) {
      filter.method = method;
      filter.truth = truth;
      ASSERT_EQ(GX_stream_query(stream_, 1, columns, &from), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      int32_t id = 0;
      EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      EXPECT_EQ(id, truth ? 1 : 2) << method;
      EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
      ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    }
  GX_shape_free(filter.shape);

  WChar condition[1062] = u"";
  // The pattern has nine places, for the interior, border and outside of two shapes. T in the
  // first asks that the interiors meet, and the stars leave the rest open.
  ASSERT_EQ(GX_connection_get_spatial_filter_sqlW(handle_, u"plots.shape", 11, 8, u"T********",
                                                  condition),
            GXE_SUCCESS);
  // The statement takes the window as text from this array, which is bound by its address and so
  // has to live until rows() is done. The binding is made before rows() prepares the statement and
  // has to outlast that.
  char window[sizeof kWindow];
  strcpy(window, kWindow);
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof window, window, &present),
            GXE_SUCCESS);
  EXPECT_EQ(rows(u"SELECT name FROM plots WHERE " + std::u16string(condition)), "a");
}

// As a table it has a layer of its own, which other questions take.
TEST_F(Analysis, ItsResultIsKept) {
  // The same question is kept twice: with 0 as a table that holds the rows of this moment, and
  // with 1 as a view that asks again when it is read.
  const std::u16string sql = towns(u"name = 'east'", kWithin, true);
  ASSERT_EQ(GX_connection_materialize_spatial_analysis_sql(handle_, sql.c_str(), u"kept", 0), 0);
  ASSERT_EQ(GX_connection_materialize_spatial_analysis_sql(handle_, sql.c_str(), u"seen", 1), 0);
  // With that word in a file older SQLites can't open it.
  if (kob::test::TestStore::is_sqlite()) EXPECT_EQ(sql.find(u"MATERIALIZED"), sql.npos);
  EXPECT_EQ(GX_connection_materialize_spatial_analysis_sql(handle_, sql.c_str(), u"kept", 0),
            GXE_TABLE_EXISTS);
  // What is handed over must be a question. Another statement is refused instead of being run.
  EXPECT_EQ(GX_connection_materialize_spatial_analysis_sql(handle_, u"DROP TABLE zones", u"no", 0),
            GXE_INVALID_PARAMETER);
  // This town lies in east and arrives after both were made. The view finds it, and the table
  // still has 2 and 3.
  insert(5, "POINT (5.2 5.2)");
  EXPECT_EQ(ids(u"SELECT id FROM kept"), "2, 3");
  EXPECT_EQ(ids(u"SELECT id FROM seen"), "2, 3, 5");
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_get_info(handle_, "kept", "shape", layer), GXE_SUCCESS);
  GX_layerinfo_free(layer);
  GX_ENVELOPE extent{};
  double minz = 0, maxz = 0;
  // The result keeps the degrees of the towns, though the zones are in metres, and its extent ends
  // at town 3.
  EXPECT_EQ(GX_layer_calculate_extent(handle_, "kept", "shape", 1, &extent, &minz, &maxz, nullptr),
            GXE_SUCCESS);
  EXPECT_NEAR(extent.maxx, 5.1, 1e-5);
}

TEST_F(Analysis, JoinsTellOfEachRowWhatMeetsIt) {
  GX_STAT_DESC statistics[] = {{u"id", GX_COUNT_STATS, u"number"},
                               {u"id", GX_AVERAGE_STATS, u"mean"}};
  const auto join = new_join(u"places", u"zones", statistics);
  // A target row without a shape meets nothing, but has to stay in the result with a count of 0.
  ASSERT_EQ(run("INSERT INTO zones (name) VALUES ('open')"), GXE_SUCCESS);  // without a shape
  // East has towns 2 and 3, so the mean of their ids is 2.5, written as 25. Where nothing meets a
  // zone the count is 0 and the mean is NULL. The condition of the second case is for the joined
  // towns: it drops town 2, which leaves east with 3, and leaves west with none, yet no zone
  // disappears.
  for (const auto& [clause, result] :
       {std::pair{u"", "east 2 25, none 0 -, open 0 -, west 1 10"},
        std::pair{u"id > 2", "east 1 30, none 0 -, open 0 -, west 0 -"}}) {
    EXPECT_EQ(GX_dbspatialjoininfo_set_join_where_clause(join.get(), clause), 0);
    // Multiplying by ten and casting to an integer keeps one decimal and makes the text the same
    // in whichever database runs the tests.
    EXPECT_EQ(rows(u"SELECT name, CAST(number AS text), CAST(CAST(10 * mean AS integer) AS text) "
                   u"FROM (" +
                   sql_of(join) + u") joined ORDER BY name"),
              result);
  }
}

// The condition is for the target, whatever the other table and the statistics are called.
TEST_F(Analysis, JoinsTakeTheTargetsThatAreWanted) {
  // The statistic is called id, like the column of the target and that of the joined table. A
  // condition on id must still mean the target's own column, not the count.
  GX_STAT_DESC count[] = {{u"id", GX_COUNT_STATS, u"id"}};
  const auto join = new_join(u"places", u"zones", count);
  const struct {
    const char16_t *joined, *target;
    const char* result;
  } cases[] = {
      {u"places", u"id > 1", "east 2, none 0"},
      {u"places", u"id < 9 ORDER BY name DESC", "west 1, none 0, east 2"},
      {u"places", u"id > 0 ORDER BY name DESC LIMIT 1", "west 1"},
      {u"zones", u"id < 3 ORDER BY name", "east 1, west 1"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GX_dbspatialjoininfo_set_join_table_name(join.get(), c.joined), 0);
    EXPECT_EQ(GX_dbspatialjoininfo_set_tgt_where_clause(join.get(), c.target), 0);
    // No order is given outside, so where the condition has one, it must show in the rows.
    EXPECT_EQ(rows(u"SELECT name, CAST(id AS text) FROM (" + sql_of(join) + u") joined"), c.result);
  }
}

TEST_F(Analysis, JoinsTellWhatTheyLack) {
  GX_DBSPATIALJOININFO* info = nullptr;
  ASSERT_EQ(GX_dbspatialjoininfo_create(&info), GXE_SUCCESS);
  const Owned<GX_DBSPATIALJOININFO> owner(info, GX_dbspatialjoininfo_free);
  const WChar* columns[] = {u"name"};
  GX_STAT_DESC count = {u"id", GX_COUNT_STATS, u"id"}, *list = &count;
  // The columns and the statistics are set, but neither tables nor the id column. The call has to
  // refuse this and name in the second message what it lacks.
  EXPECT_EQ(GX_dbspatialjoininfo_set_tgt_column_list(info, 1, columns), 0);
  EXPECT_EQ(GX_dbspatialjoininfo_set_aggregated_join_cols(info, 1, &list), 0);
  WChar* sql = nullptr;
  EXPECT_EQ(GX_connection_get_spatial_join_sql(handle_, info, &sql), GXE_INVALID_PARAMETER);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg2).find("tgt_geom_id"), std::string::npos) << error.err_msg2;
}

TEST_F(Analysis, ColumnsAreComputed) {
  GX_DBCALCULATEFIELDINFO* info = nullptr;
  ASSERT_EQ(GX_dbcalculatefieldinfo_create(&info), GXE_SUCCESS);
  const Owned<GX_DBCALCULATEFIELDINFO> owner(info, GX_dbcalculatefieldinfo_free);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"places"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_column_name(info, u"name"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_where_clause(info, u"id > 2 ORDER BY id"), 0);
  // The expression ends in an SQL comment. Whatever the statement has after it must not be
  // swallowed, or the condition would be lost and all four towns would get a name.
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_field_value_expression(info, u"'n' || id -- number"), 0);
  EXPECT_EQ(GX_connection_calculate_field_value(handle_, info), GXE_SUCCESS);
  EXPECT_EQ(rows(u"SELECT name FROM places ORDER BY id"), "-, -, n3, n4");

  // From here the value comes from another table. With this type and no such table set, the
  // description is incomplete and is refused.
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_field_calc_type(info, 1), 0);
  EXPECT_EQ(GX_connection_calculate_field_value(handle_, info), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_join_table_name(info, u"zones"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_join_primary_key(info, u"id"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_join_foreign_key(info, u"id"), 0);
  // The object keeps what was set before, so the condition of the first part is taken away with
  // null. Otherwise it would still limit the change to towns above 2.
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_where_clause(info, nullptr), 0);
  // Zone 3 is left out, so town 3 has no partner and keeps n3 instead of becoming none. Town 4 has
  // no zone of its id and keeps n4.
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_join_where_clause(info, u"id < 3"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_field_value_expression(info, u"zones.name"), 0);
  EXPECT_EQ(GX_connection_calculate_field_value(handle_, info), GXE_SUCCESS);
  EXPECT_EQ(rows(u"SELECT name FROM places ORDER BY id"), "west, east, n3, n4");

  // A table that the store keeps for itself is no target. It is reported as not found.
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"kob_layers"), 0);
  EXPECT_EQ(GX_connection_calculate_field_value(handle_, info), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"places"), 0);

  // An expression stays one.
  for (const char16_t* expression : {u"1) WHERE (1", u"1, id = 9", u"1; DELETE FROM places"}) {
    EXPECT_EQ(GX_dbcalculatefieldinfo_set_field_value_expression(info, expression), 0);
    EXPECT_EQ(GX_connection_calculate_field_value(handle_, info), GXE_DBMS_ERROR);
  }
  EXPECT_EQ(rows(u"SELECT name FROM places ORDER BY id"), "west, east, n3, n4");
}

TEST_F(Analysis, ColumnsAreComputedByWhoMayUpdateThem) {
  // The rest needs roles and rights on columns, which SQLite doesn't have.
  if (kob::test::TestStore::is_sqlite()) return;
  // Roles belong to a whole PostgreSQL server and not to one database. With the name of the
  // database in it, the role doesn't collide with that of another test database on the same
  // server.
  const std::string user = "user_of_" + store_.database();
  // The role may change a single column of places and has no rights on zones. The first call
  // therefore succeeds and the second is denied.
  store_.psql("CREATE ROLE " + user + " LOGIN; GRANT SELECT, UPDATE (name) ON places TO " + user);
  GX_CONNECTION* other = new_connection(user);
  GX_DBCALCULATEFIELDINFO* info = nullptr;
  ASSERT_EQ(GX_dbcalculatefieldinfo_create(&info), GXE_SUCCESS);
  const Owned<GX_DBCALCULATEFIELDINFO> owner(info, GX_dbcalculatefieldinfo_free);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"places"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_column_name(info, u"name"), 0);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_field_value_expression(info, u"'n'"), 0);
  EXPECT_EQ(GX_connection_calculate_field_value(other, info), GXE_SUCCESS);
  EXPECT_EQ(GX_dbcalculatefieldinfo_set_tgt_table_name(info, u"zones"), 0);
  EXPECT_EQ(GX_connection_calculate_field_value(other, info), GXE_NO_PERMISSION);
  GX_connection_free(other);
  EXPECT_EQ(rows(u"SELECT name FROM places ORDER BY id"), "n, n, n, n");
  // PostgreSQL doesn't drop a role that still has rights, so DROP OWNED takes these away first.
  // The role's connection was freed before.
  store_.psql("DROP OWNED BY " + user + "; DROP ROLE " + user);
}

}  // namespace
