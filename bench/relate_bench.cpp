// Does a point lie in an area? A thousand points and one area, beside GEOS with a prepared
// geometry.
#include <geos_c.h>

#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "base/geometry/tq.h"
#include "bench/bench.h"
#include "kob.h"

namespace {

// A star with many points, so that the answer takes some looking.
std::string star(int corners) {
  // Corners alternate between radius 50 and 90 around (100, 100), so the star stays between 10 and
  // 190 in both directions.
  std::string text = "POLYGON ((";
  // One step more than there are corners: the last repeats the first, as WKT wants a closed ring.
  // This needs an even number of corners, or the last radius would be 90 where the first is 50.
  for (int i = 0; i <= corners; ++i) {
    const double angle = 2 * M_PI * (i % corners) / corners, radius = i % 2 ? 90 : 50;
    text += std::to_string(100 + radius * std::cos(angle)) + " " +
            std::to_string(100 + radius * std::sin(angle)) + (i < corners ? ", " : "))");
  }
  return text;
}

}  // namespace

int main() {
  const int kPoints = kob::bench::amount(1000), kRounds = kob::bench::amount(20);
  const std::string text = star(500);
  std::mt19937 random(1);
  // The square is a little larger than the star, so points fall on both sides of its edge.
  std::uniform_real_distribution<double> place(0, 200);

  GX_COORDREF* coordref = nullptr;
  GX_SHAPE* area = nullptr;
  GX_coordref_create(&coordref);
  GX_coordref_set_xy(coordref, 0, 0, 1000);
  GX_shape_create(coordref, &area);
  if (GX_shape_generate_from_text(text.c_str(), area)) return 1;
  initGEOS(nullptr, nullptr);
  GEOSWKTReader* reader = GEOSWKTReader_create();
  GEOSGeometry* geometry = GEOSWKTReader_read(reader, text.c_str());

  std::vector<GX_SHAPE*> shapes;
  std::vector<GEOSGeometry*> points;
  // Both lists hold the same points in the same order.
  for (int i = 0; i < kPoints; ++i) {
    const GX_POINT p{place(random), place(random)};
    GX_SHAPE* shape = nullptr;
    GX_shape_create(coordref, &shape);
    GX_shape_generate_point(1, &p, nullptr, nullptr, shape);
    shapes.push_back(shape);
    points.push_back(GEOSGeom_createPointFromXY(p.x, p.y));
  }

  int ours = 0, theirs = 0;
  kob::bench::compare(
      "relate", "GEOS prepared",
      [&] {
        // Set to zero in each run, so the count is that of a single run however often it is
        // repeated.
        ours = 0;
        for (int round = 0; round < kRounds; ++round) {
          // A fresh search for each round, as the other side prepares its geometry anew in each
          // round.
          TQ_SEARCH search{area, nullptr};
          for (GX_SHAPE* shape : shapes) {
            ours += TqsSrchComp(&search, shape, TQ_SM_SC, nullptr, nullptr) == 0;
          }
          TqsSrchFree(&search);
        }
      },
      [&] {
        theirs = 0;
        for (int round = 0; round < kRounds; ++round) {
          const GEOSPreparedGeometry* prepared = GEOSPrepare(geometry);
          // GEOS answers 1 or 0, and 2 for an exception, which would show as a difference below.
          for (GEOSGeometry* point : points) theirs += GEOSPreparedContains(prepared, point);
          GEOSPreparedGeom_destroy(prepared);
        }
      });
  // A difference is only printed; the exit status stays 0.
  if (ours != theirs) std::printf("relate differs: %d and %d\n", ours, theirs);
}
