// Windows over a table of 100,000 small areas, beside the tree that GEOS offers for it. That one is
// built once and has the boxes side by side. The table may change while it is searched, and has
// them in its shapes, which lie anywhere in memory: where boxes are all that is asked for, this
// shows.
#include <geos_c.h>

#include <random>
#include <vector>

#include "base/geometry/tq.h"
#include "bench/bench.h"
#include "kob.h"

namespace {

// Searches the same random squares with the same square windows, once in the library's shape table
// and once in a GEOS STRtree. Both hold all areas before the timing starts, and the windows are
// turned into shapes of either side beforehand, so that the timed work is searching and counting.
// Each is measured twice: with envelopes alone, and with a test of the areas themselves. The
// numbers found are kept but not compared.
const int kShapes = kob::bench::amount(100'000), kWindows = kob::bench::amount(200);
constexpr double kSide = 10'000;

std::vector<GX_ENVELOPE> boxes(int count, double size, uint32_t seed) {
  std::mt19937 random(seed);
  // Leaves room for the box, so that it ends within the extent: one of size 5 starts at 9,995 at
  // most.
  std::uniform_real_distribution<double> place(0, kSide - size);
  std::vector<GX_ENVELOPE> result;
  for (int i = 0; i < count; ++i) {
    const double x = place(random), y = place(random);
    result.push_back({x, y, x + size, y + size});
  }
  return result;
}

int32_t count_one(void* found, GX_SHAPE*, int64_t, void*, int16_t, int32_t*) {
  ++*static_cast<int64_t*>(found);
  return 1;
}

GX_SHAPE* shape_of(const GX_ENVELOPE& box, const GX_COORDREF* coordref) {
  GX_SHAPE* shape = nullptr;
  GX_shape_create(coordref, &shape);
  TqShapeGenerateRectangle(&box, shape);
  return shape;
}

GEOSGeometry* geometry_of(const GX_ENVELOPE& b) {
  return GEOSGeom_createRectangle(b.minx, b.miny, b.maxx, b.maxy);
}

}  // namespace

int main() {
  // Fixed seeds give the same boxes in each run. A window of 200 meets the boxes of 5 that start
  // within 205 in x and in y, about 42 of 100,000.
  const auto shapes = boxes(kShapes, 5, 1), windows = boxes(kWindows, 200, 2);

  GX_COORDREF* coordref = nullptr;
  GX_STABLE* table = nullptr;
  const GX_ENVELOPE extent{0, 0, kSide, kSide};
  GX_coordref_create(&coordref);
  GX_coordref_set_xy(coordref, 0, 0, 1000);
  GX_stable_create(&extent, coordref, &table);
  for (int i = 0; i < kShapes; ++i) {
    GX_SHAPE* shape = shape_of(shapes[i], coordref);
    GX_stable_add_shape64(table, shape, i + 1, nullptr);
    GX_shape_free(shape);
  }
  std::vector<GX_SHAPE*> filters;
  for (const GX_ENVELOPE& w : windows) filters.push_back(shape_of(w, coordref));
  const auto search = [&](int32_t method) {
    int64_t found = 0;
    for (GX_SHAPE* shape : filters) {
      GX_FILTER filter{};
      filter.filter_type = GX_SHAPE_FILTER;
      filter.shape = shape;
      filter.method = method;
      filter.truth = 1;
      GX_stable_search64W(table, 1, &filter, count_one, &found);
    }
    kob::bench::keep(found);
  };

  initGEOS(nullptr, nullptr);
  GEOSSTRtree* tree = GEOSSTRtree_create(10);
  std::vector<GEOSGeometry*> geometries, geos_windows;
  for (const GX_ENVELOPE& box : shapes) {
    geometries.push_back(geometry_of(box));
    // The geometry gives the envelope and is also the item that a query hands back. The tree keeps
    // just the pointers, so the geometries must live as long as it is searched.
    GEOSSTRtree_insert(tree, geometries.back(), geometries.back());
  }
  for (const GX_ENVELOPE& w : windows) geos_windows.push_back(geometry_of(w));
  struct Query {
    const GEOSPreparedGeometry* prepared;  // null: envelopes are enough
    int64_t found;
  };
  const auto query = [&](bool exact) {
    Query q{nullptr, 0};
    for (GEOSGeometry* window : geos_windows) {
      // Preparing pays off because one window is tested against many areas.
      if (exact) q.prepared = GEOSPrepare(window);
      GEOSSTRtree_query(
          tree, window,
          [](void* item, void* data) {
            auto* query = static_cast<Query*>(data);
            // GEOS calls this for items whose envelopes meet that of the window. Without a
            // prepared window each counts; with one, only those that really intersect it.
            query->found +=
                !query->prepared ||
                GEOSPreparedIntersects(query->prepared, static_cast<GEOSGeometry*>(item));
          },
          &q);
      GEOSPreparedGeom_destroy(q.prepared);
      q.prepared = nullptr;
    }
    kob::bench::keep(q.found);
  };

  kob::bench::compare(
      "shapetable envelopes", "STRtree", [&] { search(SM_ENVP); }, [&] { query(false); });
  kob::bench::compare(
      "shapetable areas", "STRtree", [&] { search(SM_ET_OR_AI); }, [&] { query(true); });
}
