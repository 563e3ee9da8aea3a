/*
 * Checks the envelope that comes out of a set of filters, and the areas that come out of
 * rectangles in degrees. Filters collects boxes as shape filters and keeps the results of the last
 * analysis, so a test can add more and analyze again. Globe holds one reference and one shape,
 * which successive calls write anew, and the envelope as the call left it. The expected point
 * counts follow from the segment length and the limits in the code under test.
 */
#include "client/shape/search_filter.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

constexpr int64_t kLargest = INT64_MAX;

// Filters over boxes, without coordinate systems.
class Filters {
 public:
  Filters& add(const GX_SYSTEM_ENVELOPE& box, int32_t method, int32_t truth = 1) {
    GX_SHAPE& s = *shapes_.emplace_back(shape());
    // The analysis reads only the envelope and the entity type of a shape, so both are set
    // directly and no geometry is generated.
    s.envelope = box;
    s.entity_type = GX_AREA;
    GX_FILTER f{};
    f.filter_type = GX_SHAPE_FILTER;
    // The filter merely points at the shape, which shapes_ has to keep alive while the filters are
    // in use.
    f.shape = &s;
    f.method = method;
    f.truth = truth;
    all.push_back(f);
    return *this;
  }
  int32_t analyze(int64_t grid = 0) {
    return GXS_analyze_filters(static_cast<int16_t>(all.size()), all.data(), grid, &nothing, &e);
  }
  std::vector<int64_t> envelope() const { return {e.minx, e.miny, e.maxx, e.maxy}; }

  std::vector<GX_FILTER> all;
  // Starts with a value that the analysis does not give, so an output left unwritten shows.
  int32_t nothing = -1;
  GX_SYSTEM_ENVELOPE e{1, 2, 3, 4};

 private:
  std::vector<Shape> shapes_;
};
using Box = std::vector<int64_t>;

TEST(AnalyzeFilters, IntersectsContainments) {
  Filters f;
  // The last filter need not hold. If it counted, the lows 20 and 10 would exceed its highs of 5
  // and nothing could pass.
  f.add({0, 0, 50, 50}, SM_AI).add({20, 10, 90, 90}, SM_SC).add({0, 0, 5, 5}, SM_AI, 0);
  EXPECT_EQ(f.analyze(), 0);
  EXPECT_EQ(f.nothing, 0);
  EXPECT_EQ(f.envelope(), (Box{20, 10, 50, 50}));

  // Its low of 60 lies beyond the shared high of 50, so the intersection becomes empty.
  f.add({60, 60, 70, 70}, SM_SC);
  EXPECT_EQ(f.analyze(), 0);
  EXPECT_EQ(f.nothing, 1);
}

TEST(AnalyzeFilters, ChoosesTheSmallestOfOthers) {
  Filters f;
  // Width plus height gives 200, 100 and 100.
  f.add({0, 0, 100, 100}, SM_AI).add({0, 0, 99, 1}, SM_AI).add({0, 0, 1, 99}, SM_AI);
  EXPECT_EQ(f.analyze(), 0);
  EXPECT_EQ(f.envelope(), (Box{0, 0, 99, 1}));  // the earlier of two equal ones
  // Small, but on a corner of four cells.
  f.add({9, 9, 10, 10}, SM_AI).add({11, 11, 18, 18}, SM_AI);
  // The first three boxes touch 100, 10 and 10 cells, the next one 4 and the last one 1.
  EXPECT_EQ(f.analyze(10), 0);
  EXPECT_EQ(f.envelope(), (Box{11, 11, 18, 18}));
  // More cells than 64 bits count.
  Filters huge;
  // About 2^80 cells against 100.
  huge.add({0, 0, int64_t{1} << 40, int64_t{1} << 40}, SM_AI).add({0, 0, 9, 9}, SM_AI);
  EXPECT_EQ(huge.analyze(1), 0);
  EXPECT_EQ(huge.envelope(), (Box{0, 0, 9, 9}));
}

TEST(AnalyzeFilters, TellsWhatIsMissing) {
  Filters f;
  // No filters at all is a success with an empty envelope; filters of which none must hold are an
  // error.
  EXPECT_EQ(f.analyze(), 0);
  EXPECT_EQ(f.envelope(), (Box{kLargest, kLargest, 0, 0}));
  f.add({0, 0, 5, 5}, SM_AI, 0);
  EXPECT_EQ(f.analyze(), GXE_INVALID_FILTERS);
  f.add({0, 0, 5, 5}, SM_AI).add({1, 1, 2, 2}, SM_AI);
  // The second filter fails by its type, yet the third still sets the envelope.
  f.all[1].filter_type = GX_ID_FILTER;
  EXPECT_EQ(f.analyze(), GXE_INVALID_FILTER_TYPE);
  EXPECT_EQ(f.envelope(), (Box{1, 1, 2, 2}));
  // A nil shape decides, whatever else is wrong.
  f.all[2].shape->entity_type = GX_NIL;
  EXPECT_EQ(f.analyze(), 0);
  EXPECT_EQ(f.nothing, 1);
}

// --- Rectangles on the globe ---

struct Globe {
  Globe() : reference(coordref(1e9, 4326)) {
    TqCoordRefSetXY(reference.get(), -400, -400, 1e9);
    area = shape(nullptr, reference.get());
    // The spheroid is read from this text, so without it a rectangle that has a width could not be
    // densified.
    reference->description = static_cast<char*>(calloc(4096, 1));
    TqCoordRefGetDescription(reference.get(), reference->description, 4096);
  }
  int32_t make(int32_t type, GX_ENVELOPE box, int32_t* max_points = nullptr) {
    // The call changes the envelope it gets, so the box is copied to where a test can look at it.
    envelope = box;
    return GXS_geog_type_search_envp_to_densify_shape(type, reference.get(), &envelope, max_points,
                                                      area.get());
  }
  Coordref reference;
  Shape area;
  GX_ENVELOPE envelope{};
};

TEST(GlobeRectangle, HasAPointEvery25Km) {
  Globe g;
  // 0.539 degrees on the equator are 60 km: 4 points on each parallel and the closing one make 9.
  // A limit of 7 leaves 3 on each. The 200 degree box is split at a limit of 12 but not at 10.
  const struct {
    int32_t type;
    GX_ENVELOPE box;
    int32_t max_points;  // 0: no limit
    int32_t points, entity_type;
  } cases[] = {
      {GXS_SQL_SERVER_GEOGRAPHY, {0, 0, 0.539, 1}, 0, 9, GX_AREA},  // 60 km
      {GXS_SQL_SERVER_GEOGRAPHY, {0, 0, 0.539, 1}, 7, 7, GX_AREA},
      {GXS_SQL_SERVER_GEOGRAPHY, {5, 0, 5, 1}, 0, 5, GX_AREA},  // a line gets a width
      {GXS_POSTGIS_GEOGRAPHY, {-100, -10, 100, 10}, 10, 9, GX_AREA},
      // Two rings of at most 6 points, and a separator.
      {GXS_POSTGIS_GEOGRAPHY, {-100, -10, 100, 10}, 12, 11, GX_AREA | GX_MULTIPART},
      {GXS_BIGQUERY_GEOGRAPHY, {-90, 0, 90, 1}, 0, 7, GX_AREA},
      {GXS_BIGQUERY_GEOGRAPHY, {0, 0, 170, 1}, 0, 5, GX_AREA},
      {GXS_BIGQUERY_GEOGRAPHY, {5, 1, 5, 1}, 0, 5, GX_AREA},
  };
  for (const auto& c : cases) {
    // A fresh variable for each case, because splitting halves the limit through the pointer.
    int32_t limit = c.max_points;
    ASSERT_EQ(g.make(c.type, c.box, limit ? &limit : nullptr), 0) << c.points;
    EXPECT_EQ(g.area->num_points, c.points);
    EXPECT_EQ(g.area->entity_type, c.entity_type) << c.points;
  }
  EXPECT_EQ(g.make(GXS_SNOWFLAKE_GEOGRAPHY, {-180, -90, 180, 90}), 0);
  // Exact, since the halves are densified from copies and the clamped envelope is not rounded.
  EXPECT_EQ(g.envelope.minx, -179.99);
  EXPECT_EQ(g.envelope.maxy, 89.99);
  // Beyond the pole there is nothing: a window there comes to the pole.
  ASSERT_EQ(g.make(GXS_SQL_SERVER_GEOGRAPHY, {5, 95, 8, 99}), 0);
  // Both latitudes are clamped to 89.99 and then widened by a few system units, hence the
  // tolerance.
  EXPECT_NEAR(g.envelope.miny, 89.99, 1e-6);
  EXPECT_NEAR(g.envelope.maxy, 89.99, 1e-6);
}

TEST(GlobeRectangle, TellsWhyItCannotBeMade) {
  Globe g;
  // A box 180 degrees wide needs 7 points, with one in the middle of each parallel.
  int32_t limit = 6;
  EXPECT_EQ(g.make(GXS_BIGQUERY_GEOGRAPHY, {-90, 0, 90, 1}, &limit), GXE_FAILED);
  EXPECT_EQ(g.make(2, {0, 0, 1, 1}), GXE_INVALID_PARAMETER);
  limit = 4;
  EXPECT_EQ(g.make(GXS_SQL_SERVER_GEOGRAPHY, {0, 0, 1, 1}, &limit), GXE_FAILED);
  // The text no longer describes a geographic system, so no spheroid can be read.
  strcpy(g.reference->description, "nothing");
  EXPECT_EQ(g.make(GXS_SQL_SERVER_GEOGRAPHY, {0, 0, 1, 1}), GXE_FAILED);
}

TEST(GlobeRectangle, KnowsTheWholeWorld) {
  // An offset of 1e-13 lies within the tolerance of about 6.4e-13 at 180, one of 0.1 does not.
  const struct {
    GX_ENVELOPE box;
    int32_t whole;
  } cases[] = {{{-180, -90, 180, 90}, 1},
               {{-200, -95, 181, 90}, 1},
               {{-180 + 1e-13, -90, 180, 90}, 1},
               {{-179.9, -90, 180, 90}, 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(GXS_geog_envp_is_whole_world(&c.box), c.whole) << c.box.minx;
  }
}

}  // namespace
}  // namespace kob::testing
