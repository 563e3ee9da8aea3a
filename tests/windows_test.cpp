// Windows in degrees over layers in all kinds of systems: small ones, the whole world, across the
// 180th meridian and around the poles.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <future>
#include <string>
#include <vector>

#include "kob/layer_statistics.h"
#include "kob/shape_forms.h"
#include "kob/sql_fragments.h"
#include "tests/support/places.h"
#include "tests/support/test_shape.h"
#include "tests/support/waits.h"

namespace {

// Keeps layers in many systems and searches them in two ways: find() sets a filter on a stream,
// find_by_sql() puts a condition into a statement. make() creates a layer and leaves its reference
// in metres_, add() fills it, and the tests compare the ids found with those that they work out
// themselves. Two members carry state from one call to the next: metres_ belongs to the layer made
// last, and shape_, which is in degrees, holds the last window.
class Windows : public kob::test::Places {
 protected:
  // A layer of this name in a system, perhaps with room for what lies far outside.
  void make(const char* table, int32_t system, bool is_roomy = false, uint32_t more_flags = 0,
            const GX_ENVELOPE* room = nullptr) {
    // A test may make several layers, and metres_ follows the last of them. Since add() reads text
    // in the system of metres_, a layer has to get its shapes before the next one is made.
    GX_coordref_free(metres_);
    ASSERT_EQ(GX_coordref_create(&metres_), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(metres_, system), GXE_SUCCESS);
    // Moves the origin so far out that numbers of several turns fit in. In metres, 1000 degrees
    // west of the middle are about -1.11e8, still inside -2e8.
    if (is_roomy) ASSERT_EQ(GX_coordref_set_xy(metres_, -2e8, -2e8, 1e6), GXE_SUCCESS);
    // Comes last, so a given room replaces both the system's own and the roomy one.
    if (room) ASSERT_EQ(GX_coordref_set_xy_by_envelope(metres_, room), GXE_SUCCESS);
    ASSERT_EQ(run(("CREATE TABLE " + std::string(table) + " (id INTEGER PRIMARY KEY)").c_str()),
              GXE_SUCCESS);
    // The name is widened one char at a time, which is right for ASCII names and no others.
    ASSERT_EQ(make_layer(std::u16string(table, table + strlen(table)),
                         GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_AREA_TYPE_MASK |
                             GX_MULTIPART_TYPE_MASK | GX_HIGH_PRECISION_MASK | more_flags,
                         metres_),
              GXE_SUCCESS);
  }
  // Writes one row and closes the stream so that it is free for the next statement. An ASSERT in a
  // helper leaves the helper and not the test, which is why many callers wrap it in
  // ASSERT_NO_FATAL_FAILURE.
  void add(const char* table, int32_t id, const GX_SHAPE* shape) {
    const char* columns[] = {"id", "shape"};
    ASSERT_EQ(GX_stream_insert_table(stream_, table, 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // The text's numbers are in the units of the layer made last, as the shape is created with
  // metres_: degrees for 4326, metres for 3857.
  void add(const char* table, int32_t id, const char* text) {
    GX_SHAPE* shape = nullptr;
    ASSERT_EQ(GX_shape_create(metres_, &shape), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_from_text(text, shape), GXE_SUCCESS);
    add(table, id, shape);
    GX_shape_free(shape);
  }
  // Areas where tables of longitudes begin and end: an island on the 180th meridian, of which a map
  // of Fiji knows no more than of any other, a park on the first one, and the ice around the South
  // Pole.
  void make_areas_at_ends() {
    const struct {
      const char* table;
      int32_t system;
      const char* area;
    } areas[] = {
        {"fiji", 3460,
         "POLYGON ((2133000 3998700, 2133200 3998700, 2133200 3998900, 2133000 3998900, 2133000 "
         "3998700))"},
        {"greenwich", 27700,
         "POLYGON ((538000 177000, 540000 177000, 540000 179000, 538000 179000, 538000 177000))"},
        {"ice", 3031,
         "POLYGON ((-1000000 -1000000, 1000000 -1000000, 1000000 1000000, -1000000 1000000, "
         "-1000000 -1000000))"}};
    for (const auto& [table, system, area] : areas) {
      ASSERT_NO_FATAL_FAILURE(make(table, system));
      add(table, 1, area);
    }
  }
  // The ids that a filter finds, and what else it tells of each.
  std::vector<int32_t> find(const char* table, GX_ENVELOPE window, int32_t method,
                            int32_t truth = 1, std::vector<int32_t>* masks = nullptr) {
    // The rectangle remains in shape_ after the search. Several tests rely on that and pass shape_
    // to find_by_sql() or to the other find() next, so nothing may write to shape_ in between.
    EXPECT_EQ(GX_shape_generate_rectangle(&window, shape_), GXE_SUCCESS);
    return find(table, shape_, method, truth, masks);
  }
  std::vector<int32_t> find(const char* table, GX_SHAPE* window, int32_t method, int32_t truth = 1,
                            std::vector<int32_t>* masks = nullptr, const char* relation = nullptr) {
    GX_FILTER_A filter{};
    strcpy(filter.table, table);
    strcpy(filter.column, "shape");
    filter.filter_type = GX_SHAPE_FILTER;
    filter.shape = window;
    filter.method = method;
    filter.truth = truth;
    // A relation is given along with SM_CBM, and is null for the other methods. It is written from
    // the filter to the shape, the other way round than the patterns of find_by_sql().
    filter.cbm_source = const_cast<char*>(relation);
    std::string name = table;
    char* tables[] = {name.data()};
    const char* column = "id";
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    EXPECT_EQ(GX_stream_query(stream_, 1, &column, &construct), GXE_SUCCESS);
    // Masks are asked for just when the caller has a place to put them.
    EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, masks != nullptr, 1, &filter),
              GXE_SUCCESS)
        << table;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::vector<int32_t> ids;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int32_t id = 0, mask = 0;
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      ids.push_back(id);
      if (!masks) continue;
      EXPECT_EQ(GX_stream_get_spatial_masks(stream_, &mask), GXE_SUCCESS);
      masks->push_back(mask);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // Sorted because the rows may come in another order than the tests list them. The masks are
    // not moved along: they stay in the order in which the rows were fetched.
    std::ranges::sort(ids);
    return ids;
  }
  // The same by a condition in SQL, without a pattern by the envelopes.
  std::vector<int32_t> find_by_sql(const std::string& table, const GX_SHAPE* window,
                                   const char* pattern, int32_t truth = 1) {
    char condition[1062] = "", text[500] = "";
    // The window goes into the statement as a bound text, so its well-known text has to fit into
    // 500 bytes. Both the text and its indicator must live until the statement has been executed.
    uint16_t present = GX_VALUE_PRESENT;
    EXPECT_EQ(GX_connection_get_spatial_filter_sql(handle_, (table + ".shape").c_str(), 11,
                                                   pattern ? 8 : 0, pattern, condition),
              GXE_SUCCESS);
    EXPECT_EQ(GX_shape_as_text(window, sizeof text, text), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof text, text, &present),
              GXE_SUCCESS);
    // The brackets make NOT apply to the whole condition and not just to its first part, should it
    // consist of several.
    const std::string sql = "SELECT id FROM " + table + " WHERE " + (truth ? "" : "NOT ") + "(" +
                            condition + ") ORDER BY id";
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::vector<int32_t> ids;
    // The body reads the id, and the loop's step then stores it, so each row's number is pushed
    // after it has been read.
    for (int32_t id = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; ids.push_back(id))
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return ids;
  }
  void TearDown() override {
    GX_coordref_free(metres_);
    Places::TearDown();
  }

  GX_COORDREF* metres_ = nullptr;
};

TEST_F(Windows, FindThePlacesWithinWhateverTheirSystem) {
  const GX_ENVELOPE windows[] = {
      {-180, -90, 180, 90},  {-179.5, -85, 179.5, 85}, {170, -40, 190, 10}, {-200, -90, -160, -60},
      {-180, 60, 180, 90},   {-180, -80, 180, -60},    {0, -90, 180, 90},   {-20, 20, 70, 80},
      {-100, -40, -60, -10}, {8, 45, 12, 55}};
  for (const int32_t system : {25832, 3460, 3031, 3857, 4269, 3035, 2193}) {
    const std::string table = "in_" + std::to_string(system);
    ASSERT_NO_FATAL_FAILURE(make(table.c_str(), system));
    GX_SHAPE* there = nullptr;
    ASSERT_EQ(GX_shape_create(metres_, &there), GXE_SUCCESS);
    std::vector<GX_POINT> places;
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    // Gives 15 longitudes from -179.7 to 160.5 and 10 latitudes from -88.7 to 83.2, so 150 places
    // at most. More than 50 have to be left in each system, or the comparisons below would say
    // little.
    for (double x = -179.7; x < 180; x += 24.3)
      for (double y = -88.7; y < 90; y += 19.1) {
        const GX_POINT place{x, y};
        GX_ENVELOPE back{};
        ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, shape_), GXE_SUCCESS);
        // Some systems have no place there, or another one.
        if (GX_shape_change_coordref(shape_, metres_, nullptr, there) ||
            GX_shape_change_coordref(there, coordref_, nullptr, shape_) ||
            GX_shape_get_extent(shape_, 0, &back) ||
            std::hypot(back.minx - x, back.miny - y) > 0.01)
          continue;
        // Places that are skipped use up no number, so a place's id is its index plus one. The
        // loop over the windows counts on that.
        places.push_back(place);
        ASSERT_NO_FATAL_FAILURE(add(table.c_str(), static_cast<int32_t>(places.size()), there));
      }
    GX_shape_free(there);
    ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    EXPECT_GT(places.size(), 50u) << system;
    for (const GX_ENVELOPE& w : windows) {
      std::vector<int32_t> within, outside;
      for (size_t i = 0; i < places.size(); ++i) {
        bool is_within = false;
        // A window may go beyond 180, so a place is tried a turn to either side as well. That at
        // -179.7 is also at 180.3, and so lies between 170 and 190.
        for (const double x : {places[i].x - 360, places[i].x, places[i].x + 360})
          is_within |= x > w.minx && x < w.maxx && places[i].y > w.miny && places[i].y < w.maxy;
        (is_within ? within : outside).push_back(static_cast<int32_t>(i) + 1);
      }
      // A point that is on no edge is either wholly inside or wholly outside, so both methods have
      // to give the same ids.
      for (const int32_t method : {SM_AI, SM_SC})
        EXPECT_EQ(find(table.c_str(), w, method), within)
            << system << " " << w.minx << " " << method;
      // All rows have shapes here, so truth 0 must give exactly the rest.
      EXPECT_EQ(find(table.c_str(), w, SM_AI, 0), outside) << system << " " << w.minx;
    }
  }
}

// PROJ has a way to Britain's system for each part of the sea, some hundred metres from the next,
// and may come back by another. A place lies where the user sees it.
TEST_F(Windows, FindThePlacesBesideTheirEdges) {
  ASSERT_NO_FATAL_FAILURE(make("buoys", 27700));
  const GX_POINT buoys[] = {{2.5006, 60.7361}, {1.6641, 60.9688},  {2.4159, 55.4748},
                            {1.9740, 55.2043}, {-5.8180, 49.7651}, {2.8282, 58.5383}};
  std::vector<GX_POINT> seen;
  GX_SHAPE* there = nullptr;
  ASSERT_EQ(GX_shape_create(metres_, &there), GXE_SUCCESS);
  for (const GX_POINT& buoy : buoys) {
    GX_ENVELOPE place{};
    ASSERT_EQ(GX_shape_generate_point(1, &buoy, nullptr, nullptr, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_change_coordref(shape_, metres_, nullptr, there), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_change_coordref(there, coordref_, nullptr, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_get_extent(shape_, 0, &place), GXE_SUCCESS);
    // What counts is the place after the way there and back, not the buoy's first numbers: the two
    // may differ by more than the 20 metres tested here.
    seen.push_back({place.minx, place.miny});
    ASSERT_NO_FATAL_FAILURE(add("buoys", static_cast<int32_t>(seen.size()), there));
  }
  GX_shape_free(there);
  for (size_t i = 0; i < seen.size(); ++i)
    for (const double beside : {3e-4, -3e-4}) {  // 20 metres
      const auto [x, y] = seen[i];
      // The eastern edge passes just beside the buoy. With x at 2.5006 it lies at 2.5009 and the
      // buoy is inside, or at 2.5003 and it is not. Other buoys may be in the window as well, so
      // only the buoy's own id is counted.
      const std::vector<int32_t> found =
          find("buoys", {x - 3, y - 0.2, x + beside, y + 1.4}, SM_AI);
      EXPECT_EQ(std::ranges::count(found, static_cast<int32_t>(i) + 1), beside > 0) << x;
    }
}

TEST_F(Windows, KnowAreasWhereDegreesBeginAgain) {
  ASSERT_NO_FATAL_FAILURE(make_areas_at_ends());
  // SM_SC finds shapes that lie within the window, SM_PC those in which the window lies, and SM_AI
  // those that share some inside with it. Fiji's island is on both sides of 180: the window from 0
  // to 180 meets it without holding it, one from 179 to 181 holds it, and so does the same window
  // a turn further west. The ice has its corners about 1,414 km from the pole, so it ends well
  // before latitude -70.
  const struct {
    const char* table;
    GX_ENVELOPE window;
    int32_t method;
    bool finds;
  } cases[] = {
      {"fiji", {-180, -90, 180, 90}, SM_SC, true},  {"fiji", {0, -90, 180, 0}, SM_AI, true},
      {"fiji", {0, -90, 180, 0}, SM_SC, false},     {"fiji", {-180, -90, -100, 0}, SM_AI, true},
      {"fiji", {179, -30, 181, 0}, SM_SC, true},    {"fiji", {-181, -30, -179, 0}, SM_SC, true},
      {"fiji", {-179, -90, 179, 90}, SM_AI, false}, {"ice", {-180, -90, 180, 90}, SM_SC, true},
      {"ice", {-180, -90, 180, -60}, SM_SC, true},  {"ice", {-180, -90, 180, -85}, SM_AI, true},
      {"ice", {-180, -90, 180, -85}, SM_SC, false}, {"ice", {100, -89, 101, -88}, SM_PC, true},
      {"ice", {-180, -70, 180, -60}, SM_AI, false}, {"ice", {-180, -70, 180, -60}, SM_ENVP, false},
      {"ice", {-10, -90, 10, 90}, SM_AI, true}};
  for (const auto& c : cases)
    EXPECT_EQ(find(c.table, c.window, c.method).size(), c.finds)
        << c.table << " " << c.window.minx << " " << c.window.maxy << " " << c.method;
}

// Wherever a table of the world's longitudes begins, there is no border: neither for windows, how
// wide they may be, nor for shapes that go on beyond the end of their plane. In the layer's own
// system, too, and where it is seen as points with an index.
TEST_F(Windows, GoOnBeyondTheEndOfTheirPlane) {
  // Numbers in degrees, scaled later to the units of the layer. A box whose west and east are
  // equal stands for a point.
  struct Box {
    double west, east, south, north;
  };
  // The index is the id. The first four are points inside the plane; several of the others lie
  // beyond it, as the one from 358 to 365, which is the same as -2 to 5.
  const Box boxes[] = {{175, 175, 0, 0},      {-175, -175, 0, 0},   {0, 0, 0, 0},
                       {-179, -179, 60, 60},  {170, 190, -25, -10}, {-189, -185, 5, 15},
                       {358, 365, 30, 40},    {200, 200, 50, 50},   {-60, 100, 20, 45},
                       {-364, -356, -50, -45}};
  const Box windows[] = {{170, 190, -20, 20},   {-190, -170, -20, 70}, {170, 179, -20, 20},
                         {-176, -174, -30, -5}, {-5, 10, -80, 80},     {0, 360, -80, 80},
                         {-150, 210, 10, 70},   {-100, 400, -30, 55},  {180, 540, -80, 80},
                         {176, 184, -20, -15},  {-165, -155, 40, 60},  {-1000, 1000, -88, 88},
                         {340, 362, -60, 15}};
  // The second number is how many units a degree has: 1, or about 111319.49 metres. North and
  // south are scaled by it, too, so the boxes are boxes on the plane and not true latitudes.
  for (const auto& [system, degree] : {std::pair{4326, 1.0}, {3857, 20037508.342789244 / 180}}) {
    const std::string table = "around_" + std::to_string(system);
    ASSERT_NO_FATAL_FAILURE(make(table.c_str(), system, true));
    GX_SHAPE* shape = nullptr;
    ASSERT_EQ(GX_shape_create(metres_, &shape), GXE_SUCCESS);
    // Puts a box or a point into shape, which serves both for rows and for windows. So whatever a
    // turn needs from the shape must be done before the next take().
    const auto take = [&](const Box& box) {
      GX_ENVELOPE e{box.west * degree, box.south * degree, box.east * degree, box.north * degree};
      const GX_POINT place{e.minx, e.miny};
      ASSERT_EQ(e.minx < e.maxx ? GX_shape_generate_rectangle(&e, shape)
                                : GX_shape_generate_point(1, &place, nullptr, nullptr, shape),
                GXE_SUCCESS);
    };
    // Those that are searched before there is anything beyond the end find it, too.
    for (const size_t known : {size_t{4}, std::size(boxes)}) {
      for (size_t i = known == 4 ? 0 : 4; i < known; ++i) {
        ASSERT_NO_FATAL_FAILURE(take(boxes[i]));
        ASSERT_NO_FATAL_FAILURE(add(table.c_str(), static_cast<int32_t>(i), shape));
      }
      for (const Box& w : windows) {
        std::vector<int32_t> meeting, within, apart;
        for (size_t i = 0; i < known; ++i) {
          const Box& box = boxes[i];
          const bool is_between = box.south > w.south && box.north < w.north;
          // A window of 360 degrees or more holds all longitudes, so that just north and south
          // decide. Without this, a box could seem to stick out at an edge that isn't there.
          const bool is_around = w.east - w.west >= 360;
          bool meets = is_around, lies_within = is_around;
          // Moves the box by up to four turns each way. The point at -175 comes to 185 after one
          // turn, and so lies between 170 and 190.
          for (int turn = -1440; turn <= 1440; turn += 360) {
            const double west = box.west + turn, east = box.east + turn;
            meets |= west < w.east && east > w.west;
            lies_within |= west > w.west && east < w.east;
          }
          meets &= box.south < w.north && box.north > w.south;
          (meets ? meeting : apart).push_back(static_cast<int32_t>(i));
          if (lies_within && is_between) within.push_back(static_cast<int32_t>(i));
        }
        ASSERT_NO_FATAL_FAILURE(take(w));
        const std::string place = table + " " + std::to_string(w.west);
        for (const int32_t method : {SM_AI, SM_ENVP})
          EXPECT_EQ(find(table.c_str(), shape, method), meeting) << place << " " << method;
        EXPECT_EQ(find(table.c_str(), shape, SM_SC), within) << place;
        EXPECT_EQ(find(table.c_str(), shape, SM_AI, 0), apart) << place;
        // Boxes and windows fill their envelopes, so going by envelopes and asking for a common
        // inside must give the same ids.
        for (const char* pattern : {static_cast<const char*>(nullptr), "T********"}) {
          EXPECT_EQ(find_by_sql(table, shape, pattern), meeting) << place;
          EXPECT_EQ(find_by_sql(table, shape, pattern, 0), apart) << place;
        }
        // The pattern is read from the shape to the window: the insides meet, and nothing of the
        // shape is outside the window. The next one says that neither insides nor borders have
        // anything in common.
        EXPECT_EQ(find_by_sql(table, shape, "T*F**F***"), within) << place;
        EXPECT_EQ(find_by_sql(table, shape, "FF*FF****"), apart) << place;
      }
      // An envelope has corners where the shape is not.
      const GX_POINT corners[] = {{170 * degree, -20 * degree},
                                  {190 * degree, -20 * degree},
                                  {190 * degree, 20 * degree},
                                  {170 * degree, -20 * degree}};
      // The triangle's long side goes from (170, -20) to (190, 20) and passes longitude 175 at
      // latitude -10. The point with id 0, at (175, 0), is above it: outside the triangle, but
      // inside its envelope.
      ASSERT_EQ(GX_shape_generate_polygon(4, 1, nullptr, corners, nullptr, nullptr, shape), 0);
      const std::vector<int32_t> near = find(table.c_str(), shape, SM_ENVP);
      EXPECT_EQ(near, find_by_sql(table, shape, nullptr)) << table;
      EXPECT_EQ(near[0], 0) << table;
    }
    // A coast that goes nearly around the earth has one end there, and the other north of it.
    constexpr int32_t kCoast = 99;
    // The line takes the long way through 0. Near 170 it is already above latitude 29 and so
    // misses the window, which ends at 20; its other end, at -178 and latitude 0, is the same as
    // 182 and lies inside.
    const GX_POINT coast[] = {{-178 * degree, 0}, {175 * degree, 30 * degree}};
    ASSERT_EQ(GX_shape_generate_line(2, 1, nullptr, coast, nullptr, nullptr, shape), 0);
    ASSERT_NO_FATAL_FAILURE(add(table.c_str(), kCoast, shape));
    ASSERT_NO_FATAL_FAILURE(take(windows[0]));
    const char* const disjoint = "FF*FF****";
    const std::vector<int32_t> apart = find(table.c_str(), shape, SM_AI, 0);
    // The coast's id is higher than all the others and the ids are sorted, so it would be the last
    // one if it were among those apart.
    EXPECT_NE(apart.back(), kCoast) << table;
    EXPECT_EQ(find(table.c_str(), shape, SM_CBM, 1, nullptr, disjoint), apart) << table;
    EXPECT_EQ(find_by_sql(table, shape, disjoint), apart) << table;
    GX_shape_free(shape);
  }
}

// 180 and -180 are one place, and the earth has no border there, nor at a pole. So two tiles of a
// map that meet there miss nothing, and a map of the whole earth has all.
TEST_F(Windows, HaveNoBorderWhereTheirPlaneEnds) {
  ASSERT_NO_FATAL_FAILURE(make("ends", 4326, true));
  const char* const shapes[] = {"POINT (180 -10)", "POINT (-180 -10)", "POINT (30 -90)",
                                "POINT (30 5)", "LINESTRING (180 20, 180 30)"};
  for (int32_t i = 0; i < std::ssize(shapes); ++i)
    ASSERT_NO_FATAL_FAILURE(add("ends", i + 1, shapes[i]));
  // "near" also counts what just touches the window, "within" needs a common inside. The window
  // from 170 to 180 has the shapes at 180 on its edge, so it is near them and holds none. That
  // from -180 to 180 has no edge there and holds them, but 1 and 2 are still on its southern edge
  // when it begins at -10.
  const struct {
    GX_ENVELOPE window;
    std::vector<int32_t> near, within;
  } cases[] = {{{170, -30, 180, 40}, {1, 2, 5}, {}},
               {{-180, -30, -170, 40}, {1, 2, 5}, {}},
               {{-180, -90, 180, 90}, {1, 2, 3, 4, 5}, {1, 2, 3, 4, 5}},
               {{0, -90, 360, 90}, {1, 2, 3, 4, 5}, {1, 2, 3, 4, 5}},
               {{-180, -10, 180, 30}, {1, 2, 4, 5}, {4, 5}},
               {{20, -90, 40, 0}, {3}, {3}},
               {{20, -89, 40, 0}, {}, {}}};
  for (const auto& c : cases) {
    const std::string place = std::to_string(c.window.minx) + " " + std::to_string(c.window.miny);
    for (const int32_t method : {SM_ENVP, SM_ET_OR_AI})
      EXPECT_EQ(find("ends", c.window, method), c.near) << place << " " << method;
    for (const int32_t method : {SM_AI, SM_SC})
      EXPECT_EQ(find("ends", c.window, method), c.within) << place << " " << method;
    EXPECT_EQ(find("ends", c.window, SM_AI, 0).size(), std::size(shapes) - c.within.size())
        << place;
    std::vector<int32_t> by_sql = c.within;
    // This erases the id 3, the point at the pole, and not the element at index 3.
    std::erase(by_sql, 3);  // a pole is a border there
    // shape_ still holds the rectangle of the last find() above.
    EXPECT_EQ(find_by_sql("ends", shape_, "T********"), by_sql) << place;
  }
  constexpr int32_t kWithin = 0x10;
  for (const int32_t method : {SM_ET_OR_AI, SM_SC}) {
    std::vector<int32_t> masks;
    find("ends", {-180, -90, 180, 90}, method, 1, &masks);
    // Five shapes, and each has just the one bit: none may be told as touching a border as well.
    EXPECT_EQ(masks, std::vector<int32_t>(std::size(shapes), kWithin)) << method;
  }
}

// A curve is kept without its points, and each has a twin with these. So what finds one finds both,
// and a curve finds what its twin does.
TEST_F(Windows, FindCurvesAsTheAreasThatTheyDraw) {
  ASSERT_NO_FATAL_FAILURE(make("rounds", 4326, true));
  using Draw = int32_t (*)(GX_SHAPE*);
  // The first three curves lie around (5, 5). The last two are around 179 and -181, which is the
  // same longitude, so they go across the end of the plane from either numbering.
  constexpr Draw kCurves[] = {[](GX_SHAPE* shape) {
                                const GX_POINT amid{5, 5};
                                return GX_shape_generate_circle(&amid, 2, 20, shape);
                              },
                              [](GX_SHAPE* shape) {
                                const GX_POINT amid{5, 5};
                                return GX_shape_generate_ellipse(&amid, 2, 1, 30, 20, shape);
                              },
                              [](GX_SHAPE* shape) {
                                const GX_POINT amid{5, 5};
                                return GX_shape_generate_wedge(&amid, 0, 90, 2, 1, 20, shape);
                              },
                              [](GX_SHAPE* shape) {
                                const GX_POINT at_end{179, 5};
                                return GX_shape_generate_circle(&at_end, 2, 20, shape);
                              },
                              [](GX_SHAPE* shape) {
                                const GX_POINT beyond_end{-181, 5};
                                return GX_shape_generate_wedge(&beyond_end, 90, 270, 2, 0, 20,
                                                               shape);
                              }};
  const GX_ENVELOPE windows[] = {{0, 0, 10, 10},      {5.5, 5.5, 10, 10},   {4.9, 4.9, 5.1, 5.1},
                                 {170, 0, 180, 10},   {-180, 0, -170, 10},  {170, 0, 190, 10},
                                 {-190, 4, -180, 10}, {-180, -90, 180, 90}, {50, 50, 60, 60}};
  constexpr int32_t kMethods[] = {SM_ENVP, SM_ET_OR_AI, SM_AI,  SM_SC,       SM_SC_NO_ET,
                                  SM_PC,   SM_PC_NO_ET, SM_PIP, SM_IDENTICAL};
  std::vector<kob::testing::Shape> shapes;
  for (const Draw draw : kCurves) {
    // The reference holds until the push_back below, which may move the vector's elements. So the
    // text is taken from the curve before its twin is added.
    const auto& curve = shapes.emplace_back(kob::testing::shape(nullptr, metres_));
    ASSERT_EQ(draw(curve.get()), GXE_SUCCESS);
    const std::string text = kob::testing::text_of(curve);
    shapes.push_back(kob::testing::shape(text.c_str(), metres_));
  }
  // Ids begin at 2, so a curve has an even one and its twin the odd one after it: 2 and 3, 4 and
  // 5, up to 10 and 11.
  for (size_t i = 0; i < shapes.size(); ++i)
    ASSERT_NO_FATAL_FAILURE(add("rounds", static_cast<int32_t>(i) + 2, shapes[i].get()));
  // Ids have to come as whole pairs. {2, 3, 6, 7} is right; {2, 3, 5, 6} is not, as 5 is a twin
  // without its curve.
  const auto expect_pairs = [](const std::vector<int32_t>& ids, const std::string& place) {
    ASSERT_EQ(ids.size() % 2, 0U) << place;
    for (size_t i = 0; i < ids.size(); i += 2)
      EXPECT_TRUE(ids[i] % 2 == 0 && ids[i + 1] == ids[i] + 1) << place << ": " << ids[i];
  };
  for (const GX_ENVELOPE& window : windows)
    for (const int32_t method : kMethods) {
      const std::string place = std::to_string(window.minx) + " by " + std::to_string(method);
      std::vector<int32_t> masks;
      expect_pairs(find("rounds", window, method, 1, &masks), place);
      // The masks are in the order of the rows, so neighbours belong to a curve and its twin.
      for (size_t i = 1; i < masks.size(); i += 2) EXPECT_EQ(masks[i], masks[i - 1]) << place;
      expect_pairs(find("rounds", window, method, 0), place);
      if (method == SM_AI) expect_pairs(find_by_sql("rounds", shape_, "T********"), place);
    }
  // Keeps the pairs from being right merely because nothing was found: the window around (5, 5)
  // holds the first three curves, the one from 170 to 190 the last two.
  EXPECT_EQ(find("rounds", windows[0], SM_SC), (std::vector{2, 3, 4, 5, 6, 7}));
  EXPECT_EQ(find("rounds", windows[5], SM_SC), (std::vector{8, 9, 10, 11}));
  // Now the curves are the windows. Each must find what its twin finds, by every one of these
  // methods.
  for (size_t i = 0; i < shapes.size(); i += 2)
    for (const int32_t method : kMethods)
      EXPECT_EQ(find("rounds", shapes[i].get(), method),
                find("rounds", shapes[i + 1].get(), method))
          << i << " by " << method;
}

// As GeoJSON wants it, a shape that lies there is kept in two parts. Others go on beyond the end.
// What touches exactly does so at each turn.
TEST_F(Windows, FindWhatIsCutWhereTheirPlaneEndsAsOneShape) {
  ASSERT_NO_FATAL_FAILURE(make("seam", 4326, true));
  const char* const shapes[] = {
      "MULTIPOLYGON (((170 0, 180 0, 180 10, 170 10, 170 0)), ((-180 0, -175 0, -175 10, -180 10, "
      "-180 0)))",
      "POLYGON ((170 0, 185 0, 185 10, 170 10, 170 0))",
      "POLYGON ((180 2, 183 2, 183 4, 180 4, 180 2))",
      "MULTILINESTRING ((175 5, 180 5), (-180 5, -175 5))", "LINESTRING (175 5, 185 5)",
      "POINT (180 5)", "POLYGON ((185 -35, 195 -55, 210 -70, 185 -35))", "POINT (-7.189 29.388)",
      "POLYGON ((-160 -60, -155 -60, -155 -50, -160 -50, -160 -60))",
      "MULTIPOINT ((-179 -48), (185 80))",
      // A lake lies there, too, and each side has corners of its own.
      "MULTIPOLYGON (((170 60, 180 60, 180 62, 178 62, 178 64, 180 64, 180 65, 180 66, 170 66, 170 "
      "60)), ((-180 60, -170 60, -170 66, -180 66, -180 64, -178 64, -178 62, -180 62, -180 61, "
      "-180 60)))"};
  for (int32_t i = 0; i < std::ssize(shapes); ++i)
    ASSERT_NO_FATAL_FAILURE(add("seam", i + 1, shapes[i]));
  const char* const window = "POLYGON ((160 -20, 200 -20, 200 20, 160 20, 160 -20))";
  const char* const earth = "POLYGON ((-180 -90, 180 -90, 180 90, -180 90, -180 -90))";
  const char* const more = "POLYGON ((-10 -85, 355 -85, 355 85, -10 85, -10 -85))";
  const char* const around_lake =
      "POLYGON ((170 60, 190 60, 190 66, 170 66, 170 60), (178 62, 178 64, 182 64, 182 62, 178 "
      "62))";
  const char* const in_two =  // which lie side by side
      "MULTIPOLYGON (((-178 1, -177 1, -177 4, -178 4, -178 1)), ((181 1, 182 1, 182 4, 181 4, 181 "
      "1)))";
  const std::vector<int32_t> all = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
  // Each case is asked twice, by a filter and in SQL. As relation and pattern look from opposite
  // sides, they are mirrored: "T*****FF*", the filter contains the shape, becomes "T*F**F***", the
  // shape is within the filter. The line that ends at (200, -60) shows what touching means: its
  // end is a corner of 9, which has it as (-160, -60), and lies on the side of 7 from (195, -55)
  // to (210, -70), so it finds both.
  const struct {
    const char* filter;
    int32_t method;
    const char* relation;  // of the filter to the shape
    const char* pattern;   // of the shape to the filter
    std::vector<int32_t> ids;
  } cases[] = {{window, SM_SC, nullptr, "T*F**F***", {1, 2, 3, 4, 5, 6}},
               {"POINT (-180 5)", SM_PC, nullptr, "T*****FF*", {1, 2, 4, 5, 6}},
               {shapes[0], SM_IDENTICAL, nullptr, "T*F**FFF*", {1, 2}},
               {shapes[0], SM_SC, nullptr, "T*F**F***", {1, 2, 3, 4, 5, 6}},
               {shapes[0], SM_CBM, "T*T***T**", "T*T***T**", {}},
               {"POINT (190 -45)", SM_AI, nullptr, "T********", {}},
               {"POINT (190 -45)", SM_ET_OR_AI, nullptr, "F**T*****", {7}},
               {"POINT (-367.189 29.388)", SM_ET_OR_AI, nullptr, "T********", {8}},
               {"LINESTRING (-180 -85, 200 -60)", SM_ET_OR_AI, nullptr, "F***T****", {7, 9}},
               {"MULTIPOINT ((181 -48), (-175 80))", SM_IDENTICAL, nullptr, "T*F**FFF*", {10}},
               {around_lake, SM_IDENTICAL, nullptr, "T*F**FFF*", {11}},
               {"POINT (180 63)", SM_ET_OR_AI, nullptr, "T********", {}},
               {"POINT (-180 61)", SM_PC_NO_ET, nullptr, "T*****FF*", {11}},
               {in_two, SM_PC, nullptr, "T*****FF*", {1, 2}},
               {earth, SM_CBM, "T*****FF*", "T*F**F***", all},
               {earth, SM_CBM, "T*T***T**", "T*T***T**", {}},
               {earth, SM_CBM, "F********", "F********", {}},
               {more, SM_SC_NO_ET, nullptr, "T*F**F***", all},
               {more, SM_CBM, "T*T***T**", "T*T***T**", {}}};
  GX_SHAPE* filter = nullptr;
  ASSERT_EQ(GX_shape_create(metres_, &filter), GXE_SUCCESS);
  for (const auto& c : cases) {
    const std::string name = std::string(c.filter) + " " + c.pattern;
    // The filter is made in the layer's own system, so its numbers beyond 180 reach the search as
    // they are written.
    ASSERT_EQ(GX_shape_generate_from_text(c.filter, filter), GXE_SUCCESS) << name;
    EXPECT_EQ(find("seam", filter, c.method, 1, nullptr, c.relation), c.ids) << name << c.method;
    EXPECT_EQ(find_by_sql("seam", filter, c.pattern), c.ids) << name;
  }
  GX_shape_free(filter);
}

// Some centimetres are only nothing where their plane goes on at its other end.
TEST_F(Windows, EndWhereTheirSidesAre) {
  ASSERT_NO_FATAL_FAILURE(make("stones", 3857));
  ASSERT_NO_FATAL_FAILURE(add("stones", 1, "POINT (100 100)"));
  ASSERT_NO_FATAL_FAILURE(add("stones", 2, "POINT (100.02 100)"));
  // The edge is a centimetre from either place, as 100 < 100.01 < 100.02. A tolerance of two
  // centimetres at this edge would find the second stone as well.
  const GX_ENVELOPE window{0, 0, 100.01, 200};
  GX_SHAPE* filter = nullptr;
  ASSERT_EQ(GX_shape_create(metres_, &filter), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_rectangle(&window, filter), GXE_SUCCESS);
  EXPECT_EQ(find_by_sql("stones", filter, nullptr), std::vector<int32_t>{1});
  GX_shape_free(filter);
}

// ... also by the window of a map in another system.
TEST_F(Windows, OfOtherSystemsFindWhatIsCutAsOneShape) {
  const struct {
    const char* table;
    int32_t system;
    const char* area;
  } layers[] = {
      {"europe", 4258,
       "MULTIPOLYGON (((170 0, 180 0, 180 10, 170 10, 170 0)), ((-180 0, -175 0, -175 10, -180 10, "
       "-180 0)))"},
      {"web", 3857,
       "MULTIPOLYGON (((19000000 0, 20037508.3428 0, 20037508.3428 1000000, 19000000 1000000, "
       "19000000 0)), ((-20037508.3428 0, -19500000 0, -19500000 1000000, -20037508.3428 1000000, "
       "-20037508.3428 0)))"}};
  for (const auto& [table, system, area] : layers) {
    ASSERT_NO_FATAL_FAILURE(make(table, system));
    ASSERT_NO_FATAL_FAILURE(add(table, 1, area));
    // In degrees the area goes from 170 to 185 and from 0 to 10, and the one in metres covers
    // nearly the same. So a window up to 200 holds it and one up to 180 does not. The window from
    // 178 to 182 lies in both halves together, unless it goes up to latitude 12, beyond their
    // northern side.
    EXPECT_EQ(find(table, {160, -20, 200, 20}, SM_SC).size(), 1u) << table;
    EXPECT_EQ(find(table, {160, -20, 180, 20}, SM_SC).size(), 0u) << table;
    EXPECT_EQ(find(table, {178, 4, 182, 6}, SM_PC).size(), 1u) << table;
    EXPECT_EQ(find(table, {178, 4, 182, 12}, SM_PC).size(), 0u) << table;
  }
}

// The ends of a map in metres are no whole numbers.
TEST_F(Windows, FindWhatWasCutAtRoundedEndsAsOneShape) {
  ASSERT_NO_FATAL_FAILURE(make("islands", 3857));
  // The parts end at 20037508.34, and the plane some three millimetres later, at 20037508.3428.
  // This leaves a gap of less than a centimetre between them, which must not count as a border.
  ASSERT_NO_FATAL_FAILURE(
      add("islands", 1,
          "MULTIPOLYGON (((20000000 0, 20037508.34 0, 20037508.34 9000, 20000000 9000, 20000000 "
          "0)), ((-20037508.34 0, -20000000 0, -20000000 9000, -20037508.34 9000, -20037508.34 "
          "0)))"));
  // Goes across the end of the plane, so neither part holds it alone.
  const GX_ENVELOPE village{20037000, 1000, 20038000, 2000};
  GX_SHAPE* filter = nullptr;
  ASSERT_EQ(GX_shape_create(metres_, &filter), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_rectangle(&village, filter), GXE_SUCCESS);
  EXPECT_EQ(find("islands", filter, SM_PC), std::vector<int32_t>{1});
  EXPECT_EQ(find_by_sql("islands", filter, "T*****FF*"), std::vector<int32_t>{1});
  GX_shape_free(filter);
}

// Nobody has to heed the rules for areas who writes by other programs.
TEST_F(Windows, KnowBrokenAreasWhereTheirPlaneEnds) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "other programs write no shapes there";
  ASSERT_NO_FATAL_FAILURE(make("broken", 4326, true, GX_3D_MASK));
  // Parts of both areas overlap, which the rules for multipolygons forbid. In the second one, the
  // part from 525 to 535 is a turn too far and belongs at 165 to 175, beside the next one.
  ASSERT_EQ(
      run("INSERT INTO broken (id, shape) SELECT id, ST_Force3DZ(ST_GeomFromText(area, 4326)) FROM "
          "(VALUES (1, 'MULTIPOLYGON (((170 0, 180 0, 180 10, 170 10, 170 0)), ((175 5, 180 5, 180 "
          "15, 175 15, 175 5)), ((-180 0, -175 0, -175 10, -180 10, -180 0)))'), (2, 'MULTIPOLYGON "
          "(((525 0, 535 0, 535 10, 525 10, 525 0)), ((175 0, 180 0, 180 10, 175 10, 175 0)), "
          "((-180 0, -175 0, -175 10, -180 10, -180 0)), ((-180 5, -175 5, -175 15, -180 15, -180 "
          "5)))')) areas (id, area)"),
      GXE_SUCCESS);
  EXPECT_EQ(find("broken", {160, -20, 200, 20}, SM_SC).size(), 2u);
  EXPECT_EQ(find("broken", {160, -20, 200, 20}, SM_PC).size(), 0u);
  // One area begins at 170 and the other at 165, so a window from 172 holds neither.
  EXPECT_EQ(find("broken", {172, -20, 200, 20}, SM_SC).size(), 0u);
}

// The cells of extents have what lies there after some turns, too, each shape once.
TEST_F(Windows, CountWhatLiesATurnAway) {
  ASSERT_NO_FATAL_FAILURE(make("buoys", 4326, true));
  const char* const buoys[] = {"POINT (180 0)", "POINT (185 0)", "POINT (-175 0)", "POINT (0 90)",
                               "POINT (5 5)"};
  for (int32_t i = 0; i < std::ssize(buoys); ++i)
    ASSERT_NO_FATAL_FAILURE(add("buoys", i + 1, buoys[i]));
  GX_QUERYINFO* query = nullptr;
  const char* table = "buoys";
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, &table, nullptr), GXE_SUCCESS);
  // The buoys at 185 and -175 are the same place under two numbers and count as two. From 181 to
  // 190 there are just these; from 360 to 370 there is the one at 5, which is 365 after a turn.
  // The buoy at the pole counts once for the whole earth.
  const struct {
    GX_ENVELOPE extent;
    int64_t count;
  } cases[] = {{{-180, -90, 180, 90}, 5},
               {{170, -10, 190, 10}, 3},
               {{-190, -10, -170, 10}, 3},
               {{181, -1, 190, 1}, 2},
               {{360, 0, 370, 10}, 1}};
  for (const auto& c : cases) {
    const GX_EXTENT_STATS_ENVP searched{c.extent, 1, 1};
    GX_EXTENT_STATS* found = nullptr;
    int32_t count = 0;
    ASSERT_EQ(GX_stream_calculate_extent_stats64(stream_, query, 0, 1, &searched, &count, &found),
              GXE_SUCCESS);
    ASSERT_EQ(count, 1) << c.extent.minx;
    EXPECT_EQ(found->nFeatures, c.count) << c.extent.minx;
    GX_extent_stats_free64(found);
  }
  GX_queryinfo_free(query);
}

// Somebody who may only add rows could keep everybody else waiting with one: its lines cross
// themselves at each turn. What goes around more than five times lies where its numbers are.
TEST_F(Windows, EndSoonForLinesThatGoAroundManyTimes) {
  ASSERT_NO_FATAL_FAILURE(make("tracks", 4326, true));
  int32_t id = 0;
  // The first line is 100000 degrees wide, over 277 turns, and the second exactly five. So just
  // the second one is also looked for a turn away.
  for (const int32_t width : {100'000, 1800}) {
    std::string line = "LINESTRING (0 -50";
    // Goes from side to side, with latitudes that jump about between -50 and 50: the first corners
    // after the start are at (width, -13), (0, 24) and (width, -40). That makes the lines cross
    // each other again and again.
    for (int32_t i = 1; i < 60; ++i)
      line += ", " + std::to_string(i % 2 * width) + " " + std::to_string(i * 37 % 101 - 50);
    ASSERT_NO_FATAL_FAILURE(add("tracks", ++id, (line + ")").c_str()));
  }
  const struct {
    GX_ENVELOPE window;
    std::vector<int32_t> ids;
  } cases[] = {{{0, 0, 10, 10}, {1, 2}}, {{-20, 0, -10, 10}, {2}}, {{170, 0, 190, 10}, {1, 2}}};
  // The window from -20 to -10 tells the two apart: the second line comes there after a turn,
  // being at 340 to 350 as well, while the first begins at 0 and stays there.
  for (const auto& [window, ids] : cases) {
    for (const int32_t method : {SM_ET_OR_AI, SM_AI})
      EXPECT_EQ(find("tracks", window, method), ids) << window.minx;
    EXPECT_EQ(find("tracks", window, SM_SC), std::vector<int32_t>()) << window.minx;
    // There the window is what turns, and finds the first one a turn away, too.
    if (window.minx >= 0) EXPECT_EQ(find_by_sql("tracks", shape_, "T********"), ids);
  }
  if (kob::test::TestStore::is_sqlite()) return;  // other programs write no shapes there
  // The same zigzag as an area with 1001 corners. The start is added once more at the end, because
  // ST_MakePolygon takes closed lines only.
  ASSERT_EQ(run("INSERT INTO tracks (id, shape) SELECT 3, ST_MakePolygon(ST_AddPoint(line, "
                "ST_StartPoint(line))) FROM (SELECT ST_SetSRID(ST_MakeLine(ST_Point(i % 2 * 1800, "
                "i * 37 % 1009 / 10.0 - 50) ORDER BY i), 4326) AS line FROM generate_series(0, "
                "1000) i) given"),
            GXE_SUCCESS);
  EXPECT_EQ(find("tracks", {0, 0, 10, 10}, SM_AI), (std::vector{1, 2, 3}));
}

TEST_F(Windows, LieWithinAreasThatGoAroundAPole) {
  ASSERT_NO_FATAL_FAILURE(make("shelf", 4326));
  add("shelf", 1, "POLYGON ((-180 -90, 180 -90, 180 -60, -180 -60, -180 -90))");
  // The area is everything south of latitude -60, so its sides at -180 and 180 and the one along
  // the pole are no borders. The longitudes of a window therefore make no difference, and a window
  // lies within the area unless it goes up to -50. SM_PIP and SM_AI find the area each time, as
  // all the windows reach into it.
  const struct {
    GX_ENVELOPE window;
    bool is_within;
  } cases[] = {{{160, -90, 170, -70}, true},  {{182, -90, 215, -70}, true},
               {{182, -89, 215, -70}, true},  {{170, -90, 190, -70}, true},
               {{0, -90, 360, -70}, true},    {{-180, -90, 180, -60}, true},
               {{182, -90, 215, -50}, false}, {{170, -90, 190, -50}, false}};
  for (const auto& c : cases) {
    const std::vector<int32_t> all = {1}, found = c.is_within ? all : std::vector<int32_t>{};
    EXPECT_EQ(find("shelf", c.window, SM_PC), found) << c.window.minx << " " << c.window.maxy;
    EXPECT_EQ(find("shelf", c.window, SM_PIP), all) << c.window.minx;
    EXPECT_EQ(find("shelf", c.window, SM_AI), all) << c.window.minx;
  }
}

// Casts of a research vessel, with depths. In the plan those that go straight down are points.
TEST_F(Windows, FindWhatGoesDownBeyondTheEnd) {
  ASSERT_NO_FATAL_FAILURE(make("casts", 4326, true, GX_3D_MASK));
  const char* const casts[] = {"LINESTRING Z (181.3 -10 0, 181.3 -10 -5)",
                               "LINESTRING Z (179.3 -10 0, 179.3 -10 -5)",
                               "LINESTRING Z (-178.7 -10 0, -178.7 -10 -5)",
                               "LINESTRING Z (-181.3 -10 0, -181.2 -10 -5)",
                               "MULTILINESTRING Z ((179 -10 0, 179 -10 -9), (179.5 -9.5 0, 179.5 "
                               "-9.5 -9))",
                               "LINESTRING Z (175 -10 0, 175 -10 -5)"};
  for (int32_t i = 0; i < std::ssize(casts); ++i)
    ASSERT_NO_FATAL_FAILURE(add("casts", i + 1, casts[i]));
  // Around 180, the casts at 181.3 and -178.7 are in one place, and that at -181.3 is at 178.7. So
  // the window from 178 to 182 has the first five, and the one that begins at 180 just 1 and 3.
  const struct {
    GX_ENVELOPE window;
    std::vector<int32_t> within, apart;
  } cases[] = {{{178, -11, 182, -9}, {1, 2, 3, 4, 5}, {6}},
               {{180, -11, 182, -9}, {1, 3}, {2, 4, 5, 6}},
               {{174, -11, 176, -9}, {6}, {1, 2, 3, 4, 5}}};
  for (const auto& c : cases) {
    for (const int32_t method : {SM_ENVP, SM_AI, SM_SC})
      EXPECT_EQ(find("casts", c.window, method), c.within) << c.window.minx << " " << method;
    // Which shape comes first differs.
    EXPECT_EQ(find("casts", shape_, SM_CBM, 1, nullptr, "T*****FF*"), c.within) << c.window.minx;
    for (const char* pattern : {"T********", "T*F**F***"})
      EXPECT_EQ(find_by_sql("casts", shape_, pattern), c.within) << c.window.minx << pattern;
    EXPECT_EQ(find_by_sql("casts", shape_, "FF*FF****"), c.apart) << c.window.minx;
  }
  // Its two parts are on either side of 180, at 179 and 180.5, so a window across the end has to
  // hold both for it to be within.
  add("casts", 7, "MULTILINESTRING Z ((179 -10 0, 179 -10 -5), (-179.5 -10 0, -179.5 -10 -5))");
  const GX_ENVELOPE on_both_sides{178, -11, 182, -9};
  ASSERT_EQ(GX_shape_generate_rectangle(&on_both_sides, shape_), GXE_SUCCESS);
  EXPECT_EQ(find_by_sql("casts", shape_, "T*F**F***"), (std::vector<int32_t>{1, 2, 3, 4, 5, 7}));
  EXPECT_EQ(find_by_sql("casts", shape_, "FF*FF****"), std::vector<int32_t>{6});
}

// Somebody keeps metres there, and has never told the system of his map.
TEST_F(Windows, FindWhatLiesNowhereOnTheEarth) {
  ASSERT_NO_FATAL_FAILURE(make("plots", 4326, true));
  add("plots", 1, "POINT (500000 5000000)");
  add("plots", 2, "POINT (900000 5000000)");  // 1111 times 360 further than the next one
  add("plots", 3, "POINT (500040 5000000)");
  add("plots", 4, "POINT (40 120)");
  // The second window shows that numbers far outside are not turned: place 2 has the same
  // longitude as 3 once whole turns are taken off, and yet just 3 is found. The last one goes
  // beyond latitude 90 and finds the place at 120 where its numbers say.
  const struct {
    GX_ENVELOPE window;
    std::vector<int32_t> ids;
  } cases[] = {{{499990, 4999990, 500010, 5000010}, {1}},
               {{500030, 4999000, 500050, 5000010}, {3}},
               {{-100000, -100000, 2000000, 9000000}, {1, 2, 3, 4}},
               {{30, 50, 50, 150}, {4}}};
  GX_SHAPE* shape = nullptr;
  ASSERT_EQ(GX_shape_create(metres_, &shape), GXE_SUCCESS);
  for (const auto& c : cases) {
    ASSERT_EQ(GX_shape_generate_rectangle(&c.window, shape), GXE_SUCCESS);
    for (const int32_t method : {SM_AI, SM_ENVP})
      EXPECT_EQ(find("plots", shape, method), c.ids) << c.window.minx << " " << method;
    for (const char* pattern : {static_cast<const char*>(nullptr), "T********"})
      EXPECT_EQ(find_by_sql("plots", shape, pattern), c.ids) << c.window.minx;
  }
  GX_shape_free(shape);
}

// Degrees have room for that, and who sees the place beside it must not pay for it.
TEST_F(Windows, FindTheOthersBesideWhatLiesAtTheEndOfAllRoom) {
  ASSERT_NO_FATAL_FAILURE(make("notes", 4326, false, GX_3D_MASK));
  add("notes", 1, "POINT (7 47)");
  // Begins beside the first note and ends 9000000 to the east, so the small window finds its start
  // and the last window its end. The fourth note is far away in height alone, which must not hide
  // it in the plan.
  add("notes", 2, "LINESTRING (7 46, 9000000 47)");
  add("notes", 3, "POINT (280000 8894000)");
  add("notes", 4, "POINT Z (7 47 9000000000000)");
  const struct {
    GX_ENVELOPE window;
    std::vector<int32_t> ids;
  } cases[] = {{{5, 45, 11, 48}, {1, 2, 4}},
               {{-180, -90, 180, 90}, {1, 2, 4}},
               {{-1000, -1000, 1000, 1000}, {1, 2, 4}},  // more than the layer can hold
               {{279000, 8893000, 281000, 8895000}, {3}},
               {{8000000, 0, 9000000, 100}, {2}}};
  GX_SHAPE* shape = nullptr;
  // Changes the reference after the rows were written, so it concerns the windows alone. They can
  // then begin at -1000, and the layer keeps its own room.
  ASSERT_EQ(GX_coordref_set_xy(metres_, -2000, -2000, 1e6), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(metres_, &shape), GXE_SUCCESS);
  for (const auto& c : cases) {
    ASSERT_EQ(GX_shape_generate_rectangle(&c.window, shape), GXE_SUCCESS);
    for (const int32_t method : {SM_AI, SM_ENVP})
      EXPECT_EQ(find("notes", shape, method), c.ids) << c.window.minx << " " << method;
    for (const char* pattern : {static_cast<const char*>(nullptr), "T********"})
      EXPECT_EQ(find_by_sql("notes", shape, pattern), c.ids) << c.window.minx;
  }
  GX_shape_free(shape);
}

TEST_F(Windows, OfTheWorldHaveNoSides) {
  ASSERT_NO_FATAL_FAILURE(make_areas_at_ends());
  constexpr int32_t kWithin = 0x10;
  for (const char* table : {"fiji", "greenwich", "ice"})
    for (const GX_ENVELOPE& world :
         {GX_ENVELOPE{-180, -90, 180, 90}, {0, -90, 360, 90}, {-390, -90, 390, 90}}) {
      std::vector<int32_t> masks;
      find(table, world, SM_AI, 1, &masks);
      ASSERT_EQ(masks.size(), 1u) << table << " " << world.minx;
      EXPECT_TRUE(masks[0] & kWithin) << table << " " << world.minx << " " << masks[0];
      // An area that is held wholly has no side of the window crossing it.
      EXPECT_TRUE(find(table, world, SM_LCROSS).empty()) << table << " " << world.minx;
      EXPECT_EQ(find(table, world, SM_SC_NO_ET).size(), 1u) << table << " " << world.minx;
    }
  // Their numbers may be rounded, and the layer's reference may have hardly more room, or have it
  // elsewhere.
  const GX_ENVELOPE web{-20037508.34, -20037508.34, 20037508.34, 20037508.34},
      pacific{0, -90, 360, 90};
  // The first two places are some three millimetres outside the rounded window, at .3427 against
  // .34, and have to be found all the same. "tight" has a reference made for just the window's
  // envelope, and "pacific" one that goes from 0 to 360, with its place at the very end. The
  // envelopes are held by pointer and reference, so they must outlive this list.
  const struct {
    const char* table;
    int32_t system;
    const GX_ENVELOPE *room, &world;
    const char* place;
  } maps[] = {{"web", 3857, nullptr, web, "POINT (20037508.3427 0)"},
              {"tight", 3857, &web, web, "POINT (20037508.3427 0)"},
              {"pacific", 4326, &pacific, pacific, "POINT (360 0)"}};
  for (const auto& map : maps) {
    ASSERT_NO_FATAL_FAILURE(make(map.table, map.system, false, 0, map.room));
    ASSERT_NO_FATAL_FAILURE(add(map.table, 1, map.place));
    GX_SHAPE* world = nullptr;
    ASSERT_EQ(GX_shape_create(metres_, &world), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_rectangle(&map.world, world), GXE_SUCCESS);
    EXPECT_EQ(find(map.table, world, SM_AI).size(), 1u) << map.table;
    GX_shape_free(world);
  }
}

// Whoever looks at a country's map from far away has a window that is larger than what it shows.
TEST_F(Windows, MayBeLargerThanTheirOwnMap) {
  for (const int32_t layer : {4326, 3035, 54030}) {
    const std::string table = "in_" + std::to_string(layer);
    ASSERT_NO_FATAL_FAILURE(make(table.c_str(), layer));
    GX_SHAPE* there = nullptr;
    ASSERT_EQ(GX_shape_create(metres_, &there), GXE_SUCCESS);
    // One place lies in the middle of Europe, one exactly on the 180th meridian and one in the
    // south, so that a window over half a map has to tell them apart.
    const GX_POINT places[] = {{8.5, 47.4}, {-180, 66}, {140, -30}};
    for (int32_t i = 0; i < 3; ++i) {
      ASSERT_EQ(GX_shape_generate_point(1, &places[i], nullptr, nullptr, shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_change_coordref(shape_, metres_, nullptr, there), GXE_SUCCESS);
      add(table.c_str(), i + 1, there);
    }
    GX_shape_free(there);
    const struct {
      int32_t map;
      GX_ENVELOPE window;
      std::vector<int32_t> ids;
    } cases[] = {
        {54030, {-1.8e7, -9e6, 1.8e7, 9e6}, {1, 2, 3}}, {54030, {-1.8e7, 0, -1e7, 9e6}, {2}},
        {25832, {-2e7, -2e7, 2e7, 2e7}, {1, 2, 3}},     {25832, {-2e7, 0, 2e7, 2e7}, {1, 2}},
        {2056, {-1e8, -1e8, 1e8, 1e8}, {1, 2, 3}},      {3035, {-2e7, -2e7, 2e7, 2e7}, {1, 2, 3}}};
    for (const auto& c : cases) {
      GX_COORDREF* map = nullptr;
      GX_SHAPE* window = nullptr;
      ASSERT_EQ(GX_coordref_create(&map), GXE_SUCCESS);
      ASSERT_EQ(GX_coordref_set_by_id(map, c.map), GXE_SUCCESS);
      // Gives the window's reference room from -1e9 on, since the largest window begins at -1e8.
      ASSERT_EQ(GX_coordref_set_xy(map, -1e9, -1e9, 1e4), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_create(map, &window), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_generate_rectangle(&c.window, window), GXE_SUCCESS);
      // The places are points, so touching, holding and comparing envelopes come to the same here.
      for (const int32_t method : {SM_AI, SM_SC, SM_ENVP})
        EXPECT_EQ(find(table.c_str(), window, method), c.ids)
            << c.map << " " << c.window.miny << " in " << layer << " " << method;
      // Each of the three places has to be on one side: none may get lost because a corner of the
      // window has no degrees.
      EXPECT_EQ(find(table.c_str(), window, SM_AI, 0).size(), 3 - c.ids.size()) << c.map;
      GX_shape_free(window);
      GX_coordref_free(map);
    }
  }
}

// The corners of a frame around a round map lie nowhere on the earth.
TEST_F(Windows, FindWhatSticksOutOfItsMap) {
  ASSERT_NO_FATAL_FAILURE(make("frames", 54009));
  add("frames", 1,
      "POLYGON ((-18050000 -9030000, 18050000 -9030000, 18050000 9030000, -18050000 9030000, "
      "-18050000 -9030000))");
  add("frames", 2,  // Kamchatka
      "POLYGON ((10959000 5000000, 14959000 5000000, 14959000 8000000, 10959000 8000000, 10959000 "
      "5000000))");
  // Lies wholly in a corner of the frame, outside the round map, so no window in degrees finds it.
  // The multipoint after it has one point on the map and one off it, and goes by the first.
  add("frames", 3,
      "POLYGON ((17000000 8000000, 18000000 8000000, 18000000 9000000, 17000000 8000000))");
  add("frames", 4, "MULTIPOINT ((0 0), (18000000 9000000))");
  ASSERT_NO_FATAL_FAILURE(make("mask", 3035));
  // A large area with a hole, as is used to hide all but one region. It goes beyond latitudes -60
  // and 75, so it meets that window and does not lie within it.
  add("mask", 1,
      "POLYGON ((-9000000 -9000000, 17000000 -9000000, 17000000 16000000, -9000000 16000000, "
      "-9000000 -9000000), (4000000 2500000, 4000000 3000000, 4500000 3000000, 4500000 2500000, "
      "4000000 2500000))");
  ASSERT_NO_FATAL_FAILURE(make("strips", 6933));  // whose map ends at 7342230
  // A diamond around (7111847, 7297154) that reaches 1029091 to each side. Its top is at 8326245,
  // far above the end of the map at 7342230, and the part below that end is what the window near
  // the pole must find. It lies east of longitude 60, so the second window misses it.
  add("strips", 1,
      "POLYGON ((8140938 7297154, 7111847 8326245, 6082756 7297154, 7111847 6268063, 8140938 "
      "7297154))");
  const struct {
    const char* table;
    GX_ENVELOPE window;
    int32_t method;
    std::vector<int32_t> ids;
  } cases[] = {{"strips", {-180, 88, 180, 90}, SM_AI, {1}},
               {"strips", {-180, 88, 60, 90}, SM_AI, {}},
               {"frames", {-180, -90, 180, 90}, SM_AI, {1, 2, 4}},
               {"frames", {-180, -90, 180, 90}, SM_ENVP, {1, 2, 4}},
               {"frames", {-180, -90, 180, 90}, SM_SC, {1, 2, 4}},
               {"frames", {-180, -60, 180, 75}, SM_AI, {1, 2, 4}},
               {"frames", {-180, -60, 180, 75}, SM_SC, {2, 4}},
               {"frames", {-180, -90, 0, 90}, SM_AI, {1}},
               {"mask", {-180, -90, 180, 90}, SM_AI, {1}},
               {"mask", {-180, -60, 180, 75}, SM_AI, {1}},
               {"mask", {-180, -60, 180, 75}, SM_SC, {}}};
  for (const auto& c : cases)
    EXPECT_EQ(find(c.table, c.window, c.method), c.ids)
        << c.table << " " << c.window.minx << " " << c.window.maxy << " " << c.method;
  std::vector<int32_t> masks;
  find("frames", {-180, -60, 180, 75}, SM_AI, 1, &masks);
  // In the order 1, 2, 4: the frame around the whole map sticks out of the window, the other two
  // lie within it.
  EXPECT_EQ(masks, (std::vector<int32_t>{8, 0x10, 0x10}));
}

// Rows of a state lie in two tables, each with an index of its own.
TEST_F(Windows, HoldForTheRowsOfAStateAndBesidesEachOther) {
  ASSERT_NO_FATAL_FAILURE(make("palms", 3460));
  GX_SHAPE* there = nullptr;
  ASSERT_EQ(GX_shape_create(metres_, &there), GXE_SUCCESS);
  // Takes a place in degrees and stores it in the layer's system. It uses shape_ and there on the
  // way, so neither keeps what it had.
  const auto plant = [&](int32_t id, GX_POINT place) {
    ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_change_coordref(shape_, metres_, nullptr, there), GXE_SUCCESS);
    add("palms", id, there);
  };
  plant(1, {177, -18});
  plant(2, {179.5, -17});
  plant(3, {-179.5, -16});
  // The three palms are planted before the table is registered, and the fourth one after, in a
  // state of its own. That is how the rows come to lie in two tables.
  ASSERT_EQ(register_table(handle_, "palms", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  ASSERT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
  int64_t edited = 0;
  ASSERT_EQ(GX_stateinfo_get_id64(state, &edited), GXE_SUCCESS);
  const auto see = [&](int64_t seen) {
    ASSERT_EQ(GX_stream_set_state64(stream_, seen, -1, 0), GXE_SUCCESS);
  };
  // The stream has to be in the new state before the insertion, or the row would not belong to it.
  see(edited);
  const GX_POINT place{-179, -17};
  const char* columns[] = {"shape"};
  ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_change_coordref(shape_, metres_, nullptr, there), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "palms", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, there), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  int32_t new_id = 0;
  // The insertion gives just a shape, so the row's id has to be asked for before it can stand
  // among the expected ones.
  ASSERT_EQ(GX_stream_last_inserted_row_id(stream_, &new_id), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // One window is narrow and goes across 180, the other takes a full turn but just latitudes -17.5
  // to 0. The palm at (177, -18) is outside both and the others are in both, so a second filter
  // must not change the ids.
  const GX_ENVELOPE windows[] = {{179, -90, 181, 90}, {-180, -17.5, 180, 0}};
  const struct {
    int64_t state;
    size_t num_filters;
    std::vector<int32_t> ids;
  } cases[] = {
      {0, 1, {2, 3}}, {0, 2, {2, 3}}, {edited, 1, {2, 3, new_id}}, {edited, 2, {2, 3, new_id}}};
  GX_FILTER_A filters[2] = {};
  for (int i = 0; i < 2; ++i) {
    // Each filter needs a shape of its own, as both are used in one search. They serve all the
    // cases and are freed after the loop.
    GX_SHAPE* window = nullptr;
    ASSERT_EQ(GX_shape_create(coordref_, &window), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_rectangle(&windows[i], window), GXE_SUCCESS);
    strcpy(filters[i].table, "palms");
    strcpy(filters[i].column, "shape");
    filters[i].filter_type = GX_SHAPE_FILTER;
    filters[i].shape = window;
    filters[i].method = i ? SM_ENVP : SM_AI;
    filters[i].truth = 1;
  }
  for (const auto& c : cases) {
    // The same query in state 0 must not see the row that was added in the other state.
    see(c.state);
    char table[] = "palms", *tables[] = {table};
    const char* column = "id";
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    ASSERT_EQ(GX_stream_query(stream_, 1, &column, &construct), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0,
                                                  static_cast<int16_t>(c.num_filters), filters),
              GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::vector<int32_t> ids;
    for (int32_t id = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; ids.push_back(id))
      ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    std::ranges::sort(ids);
    EXPECT_EQ(ids, c.ids) << c.state << " " << c.num_filters;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  for (const GX_FILTER_A& filter : filters) GX_shape_free(filter.shape);
  GX_stateinfo_free(state);
  GX_shape_free(there);
}

// As a new edition of a layer is put into the place of the old one each night.
class LayerIsReplaced : public Windows {
 protected:
  void SetUp() override {
    Windows::SetUp();
    // Both layers hold the same place, once in metres and once as (15, 50) in degrees. A window in
    // the wrong system would miss it, so an old query may not simply go on with the new table.
    ASSERT_NO_FATAL_FAILURE(make("fresh", 32633));
    ASSERT_NO_FATAL_FAILURE(add("fresh", 1, "POINT (500000 5538630)"));
    ASSERT_NO_FATAL_FAILURE(insert(1, "POINT (15 50)"));
    // The exchange needs a connection of its own, as it has to happen while stream_ keeps a query
    // that is already described.
    other_ = new_connection();
  }
  void TearDown() override {
    GX_connection_free(other_);
    Windows::TearDown();
  }
  // Swaps the two names by way of a third one and leaves the transaction open until
  // end_exchange(). In PostgreSQL a renaming locks the table, so readers wait for as long as that
  // takes. A second exchange puts the first order back.
  void begin_exchange() {
    EXPECT_EQ(GX_connection_start_transaction(other_), GXE_SUCCESS);
    for (const char* change :
         {"ALTER TABLE places RENAME TO old", "ALTER TABLE fresh RENAME TO places",
          "ALTER TABLE old RENAME TO fresh"})
      EXPECT_EQ(run(other_, change), GXE_SUCCESS);
  }
  void end_exchange() { EXPECT_EQ(GX_connection_commit_transaction(other_), GXE_SUCCESS); }
  // Only describes the query and returns the status. search() adds the window, and the caller
  // executes, so that a test can put an exchange between any two steps.
  int32_t define() {
    const char* columns[] = {"shape"};
    char table[] = "places", *tables[] = {table};
    GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
    return GX_stream_query(stream_, 1, columns, &from);
  }
  // Writes the window to shape_ and returns the status of setting it, since the change may be
  // noticed here already.
  int32_t search() {
    GX_FILTER_A window{};
    strcpy(window.table, "places");
    strcpy(window.column, "shape");
    window.filter_type = GX_SHAPE_FILTER;
    window.shape = shape_;
    window.method = SM_AI;
    window.truth = 1;
    EXPECT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 20 0, 20 60, 0 60, 0 0))", shape_), 0);
    return GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &window);
  }

  GX_CONNECTION* other_ = nullptr;
};

TEST_F(LayerIsReplaced, AfterAQueryForItWasDescribed) {
  ASSERT_EQ(define(), GXE_SUCCESS);
  begin_exchange();
  end_exchange();
  // Whether the change is noticed when the window is set or when the query runs is left open. The
  // first status that is no success counts, and nothing is executed after it.
  int32_t status = search();
  if (!status) status = GX_stream_execute(stream_);
  EXPECT_EQ(status, GXE_SCHEMA_CHANGED);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// A reader may wait for it, and goes on before he has been told of it.
TEST_F(LayerIsReplaced, WhileItIsSearched) {
  int num_answers = 0;
  for (int i = 0; i < 5; ++i) {
    ASSERT_EQ(define(), GXE_SUCCESS);
    ASSERT_EQ(search(), GXE_SUCCESS);
    begin_exchange();
    // Runs beside the test because the execution may block until the exchange ends. It returns the
    // first failure, or else what the fetch says, so a success means that a row was read.
    auto reader = std::async(std::launch::async, [this] {
      const int32_t status = GX_stream_execute(stream_);
      return status ? status : GX_stream_fetch(stream_);
    });
    // This has to be an EXPECT. Leaving the test here would destroy the future, which waits for
    // its reader, while the reader waits for an exchange that nobody would end.
    EXPECT_EQ(kob::test::waits(reader, store_), !kob::test::TestStore::is_sqlite());
    // Must come before get(): a reader that waits for the lock can finish only once it is
    // released.
    end_exchange();
    const int32_t status = reader.get();
    // An odd number of exchanges leaves the names swapped, so every second turn starts with the
    // layer in metres. The answers have to come out the same in both directions.
    num_answers += status == GXE_SUCCESS;
    EXPECT_TRUE(status == GXE_SUCCESS || status == GXE_SCHEMA_CHANGED) << status;
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // Whoever reads a file goes on with what was there.
  EXPECT_EQ(num_answers, kob::test::TestStore::is_sqlite() ? 5 : 0);
}

}  // namespace
