// The check of 200,000 areas of 21 points, beside what GEOS alone needs for them in memory.
#include <geos_c.h>

#include <cmath>
#include <vector>

#include "bench/store.h"

// One loop makes each area twice from the same coordinates, as a row of the layer and as a GEOS
// polygon in memory. All of that happens before compare, so only the checks are timed.
int main() {
  using namespace kob::bench;
  // Twenty corners, and the first one again to close the ring.
  constexpr int32_t kPoints = 21;
  const int32_t kCount = amount(200'000);
  const std::string path = store_path("kob-bench-check.db");
  GX_ERROR_A error{};
  GX_CONNECTION* connection = nullptr;
  GX_STREAM* stream = nullptr;
  GX_COORDREF* coordref = nullptr;
  GX_SHAPE* shape = nullptr;
  const auto check = Library::check;
  check(GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr, nullptr, nullptr,
                             &error, &connection));
  check(GX_stream_create(connection, &stream));
  check(GX_coordref_create(&coordref));
  check(GX_coordref_set_xy(coordref, -400, -400, 1e6));
  check(GX_shape_create(coordref, &shape));
  check(GX_stream_prepare_sql(stream, "CREATE TABLE t (id INTEGER PRIMARY KEY)"));
  check(GX_stream_execute(stream));
  check(GX_stream_close(stream, 1));
  GX_LAYERINFO layer{};
  memcpy(layer.tag, "LaY", 4);
  layer.table[0] = u't';
  // sizeof counts bytes with the terminator, here 12 for six units of two bytes.
  memcpy(layer.spatial_column, u"shape", sizeof u"shape");
  layer.eflags = GX_AREA_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  layer.coordref = coordref;
  check(GX_layer_create(connection, &layer, 0, 0));

  GEOSContextHandle_t geos = GEOS_init_r();
  std::vector<GEOSGeometry*> areas;
  check(GX_connection_start_transaction(connection));
  const char* columns[] = {"shape"};
  check(GX_stream_insert_table(stream, "t", 1, columns));
  check(GX_stream_set_write_mode(stream, 1));
  for (int32_t id = 1; id <= kCount; ++id) {
    const Place centre = place(id);
    GX_POINT points[kPoints];
    GEOSCoordSequence* ring = GEOSCoordSeq_create_r(geos, kPoints, 2);
    for (int i = 0; i < kPoints; ++i) {
      // The remainder brings i = 20 back to angle 0, so the last point equals the first to the
      // bit, as GEOS demands of a ring; the sine of 2 * M_PI isn't exactly 0. Odd corners lie at
      // 1.3 and even ones at 1, which makes a star: i = 5 is at a quarter turn with 1.3.
      const double angle = i % (kPoints - 1) * 2 * M_PI / (kPoints - 1), radius = 1 + i % 2 * 0.3;
      const double size = i % (kPoints - 1) ? radius : 1;
      points[i] = {centre.x + size * std::cos(angle), centre.y + size * std::sin(angle)};
      GEOSCoordSeq_setXY_r(geos, ring, static_cast<unsigned>(i), points[i].x, points[i].y);
    }
    // The ring takes over the sequence and the polygon takes over the ring, so only the polygons
    // are destroyed at the end.
    areas.push_back(
        GEOSGeom_createPolygon_r(geos, GEOSGeom_createLinearRing_r(geos, ring), nullptr, 0));
    check(GX_shape_generate_polygon(kPoints, 1, nullptr, points, nullptr, nullptr, shape));
    check(GX_stream_set_shape(stream, 1, shape));
    check(GX_stream_execute(stream));
  }
  check(GX_stream_close(stream, 1));
  check(GX_connection_commit_transaction(connection));

  compare(
      "check", "GEOS alone",
      [&] {
        GX_SHAPESCHECKREPAIRSUMMARY* summary = nullptr;
        check(GX_table_check_shapes(connection, u"t", &summary));
        // The number tested is compared as well, since a check that had passed over rows would
        // also report nothing.
        expect(summary->shapestested == kCount && summary->num_infos == 0, "the check");
        GX_shapecheckrepairsummary_free(summary);
      },
      [&] {
        // GEOS answers 1 for valid, 0 for invalid and 2 for an exception, so a plain test for
        // non-zero would let the exception pass.
        for (const GEOSGeometry* area : areas) expect(GEOSisValid_r(geos, area) == 1, "an area");
      });
  // Destroying an area needs the context, so that is finished last.
  for (GEOSGeometry* area : areas) GEOSGeom_destroy_r(geos, area);
  GEOS_finish_r(geos);
  GX_shape_free(shape);
  GX_coordref_free(coordref);
  GX_stream_free(stream);
  GX_connection_free(connection);
}
