/*
 * Holds is_simple_ring and is_simple_line against GEOS on random shapes, and then tries one large
 * ring. The random tests are one-sided: whatever is accepted must be good in the eyes of GEOS,
 * while good shapes may be refused up to a limit that is checked at the end. The generators have
 * fixed seeds, so a failing round can be repeated.
 */
#include "base/geometry/simple_ring.h"

#include <cmath>
#include <random>

#include "base/geometry/geos.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

bool is_valid(Points ring) {
  // GEOS returns 2 when it fails, so the comparison with 1 counts a failure as not valid, as it
  // does a geometry that could not be made.
  const geos::Geometry area = geos::make(borrow(ring, GX_AREA), GX_SYSTEM_POINT{});
  return area && GEOSisValid_r(geos::context(), area.get()) == 1;
}

// On a coarse grid rings touch and fold in every way. What is accepted must be valid; what is
// refused goes to GEOS anyway, but must not be many.
TEST(SimpleRing, AcceptsOnlyWhatIsValid) {
  std::mt19937 random(11);
  int accepted = 0, valid = 0;
  for (int round = 0; round < 60000; ++round) {
    // Three to eleven corners on a grid of 4 to 23 places a side, small enough for points and
    // edges to coincide often.
    const int corners = 3 + static_cast<int>(random() % 9),
              grid = 3 + static_cast<int>(random() % 20);
    Points ring;
    std::uniform_int_distribution<int64_t> place(0, grid);
    for (int i = 0; i < corners; ++i) ring.xy.push_back({place(random), place(random)});
    ring.xy.push_back(ring.xy[0]);
    if (ring_end(ring.xy.data(), 0, corners + 1) != corners + 1) continue;
    const bool simple = is_simple_ring(ring.xy), good = is_valid(ring);
    accepted += simple;
    valid += good;
    if (simple) ASSERT_TRUE(good) << round;
  }
  // Without this a function that refuses everything would pass.
  EXPECT_GT(accepted, valid / 2);
}

TEST(SimpleLine, AcceptsOnlyWhatIsSimple) {
  std::mt19937 random(12);
  int accepted = 0, simple = 0;
  for (int round = 0; round < 30000; ++round) {
    std::uniform_int_distribution<int64_t> place(0, 3 + random() % 20);
    Points line;
    for (size_t i = 2 + random() % 7; i > 0; --i) line.xy.push_back({place(random), place(random)});
    // Closes about one line in four, since a line may end where it begins.
    if (random() % 4 == 0) line.xy.push_back(line.xy[0]);
    const geos::Geometry made = geos::make(borrow(line, GX_LINE), GX_SYSTEM_POINT{});
    const bool good = made && GEOSisSimple_r(geos::context(), made.get()) == 1;
    simple += good;
    if (!is_simple_line(line.xy)) continue;
    ++accepted;
    ASSERT_TRUE(good) << round;
  }
  EXPECT_GT(accepted, simple * 9 / 10);
}

TEST(SimpleRing, HoldsForLargeOutlines) {
  Points ring;
  constexpr int kCorners = 5001;
  for (int i = 0; i < kCorners; ++i) {
    // A star whose corners alternate between two radii. Coordinates reach about 8.4e15, so
    // products of their differences go far beyond 64 bits.
    const double angle = 2 * M_PI * i / kCorners, radius = i % 2 ? 4e15 : 3.9e15;
    ring.xy.push_back({std::llrint(4.4e15 + radius * std::cos(angle)),
                       std::llrint(4.4e15 + radius * std::sin(angle))});
  }
  ring.xy.push_back(ring.xy[0]);
  EXPECT_TRUE(is_simple_ring(ring.xy));
  // Two corners far apart change places, which makes their edges cut across the outline; the ends
  // stay equal.
  std::swap(ring.xy[2500], ring.xy[2600]);
  EXPECT_FALSE(is_simple_ring(ring.xy));
}

}  // namespace
}  // namespace kob::shape
