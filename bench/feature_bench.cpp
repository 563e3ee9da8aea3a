// Shapes into the bytes in which they travel and back, beside GEOS's well-known binary.
#include <geos_c.h>

#include <cmath>
#include <string>

#include "base/feature/feature.h"
#include "bench/bench.h"
#include "kob.h"

namespace {

using kob::bench::amount;
using kob::bench::compare;
using kob::bench::keep;

// Compressing and making room for the reader must use the same flags, as both describe the same
// layout.
constexpr uint32_t kFlags = GX_HIGH_PRECISION_MASK;

// Needs at least one point: with 0 the text would end at its opening bracket and the program would
// abort.
void measure(int points, int repeats) {
  GX_COORDREF* coordref = nullptr;
  GX_SHAPE *shape = nullptr, *read = nullptr;
  GX_coordref_create(&coordref);
  // The origin of -1000 lies below all coordinates made here: x starts at 0 and y stays between
  // -100 and 100.
  GX_coordref_set_xy(coordref, -1000, -1000, 1000);
  GX_shape_create(coordref, &shape);
  GX_shape_create(coordref, &read);
  std::string text = points == 1 ? "POINT (1.5 2.5)" : "LINESTRING (";
  for (int i = 0; points > 1 && i < points; ++i) {
    text += std::to_string(i * 1.25) + " " + std::to_string(100 * std::sin(i)) +
            (i + 1 < points ? ", " : ")");
  }
  if (GX_shape_generate_from_text(text.c_str(), shape)) std::abort();

  GEOSWKTReader* words = GEOSWKTReader_create();
  GEOSGeometry* geometry = GEOSWKTReader_read(words, text.c_str());
  GEOSWKBWriter* writer = GEOSWKBWriter_create();
  GEOSWKBReader* reader = GEOSWKBReader_create();

  const auto ours = [&] {
    for (int i = 0; i < repeats; ++i) {
      // Not GXS_feature_compress(), which leaves differences in place of the points.
      if (kob::compress_feature(shape, kFlags)) std::abort();
      // The reader gets the buffer that has crossed, and what travels beside it.
      std::swap(shape->compressed, read->compressed);
      // The size belongs to its buffer and changes hands with it. As the two are swapped and not
      // copied, each shape still has a buffer of its own when both are freed.
      std::swap(shape->compressed_size, read->compressed_size);
      read->num_points = shape->num_points;
      read->entity_type = shape->entity_type;
      // Makes room for the points, so num_points has to be set before, and uncompressing has to
      // wait until after.
      if (GXS_comp_feature_alloc(read, read->num_points, kFlags, 1)) std::abort();
      if (GXS_feature_uncompress(0, read, nullptr)) std::abort();
      keep(read->points[0].x);
    }
  };
  const auto theirs = [&] {
    for (int i = 0; i < repeats; ++i) {
      size_t size = 0;
      unsigned char* wkb = GEOSWKBWriter_write(writer, geometry, &size);
      GEOSGeometry* back = GEOSWKBReader_read(reader, wkb, size);
      keep(back);
      GEOSGeom_destroy(back);
      // The bytes were allocated by GEOS, so GEOS has to free them. Both allocations of a round
      // count in its time.
      GEOSFree(wkb);
    }
  };
  const std::string name = "feature of " + std::to_string(points) + " points";
  compare(name.c_str(), "GEOS WKB", ours, theirs);

  GEOSWKBReader_destroy(reader);
  GEOSWKBWriter_destroy(writer);
  GEOSWKTReader_destroy(words);
  GEOSGeom_destroy(geometry);
  GX_shape_free(shape);
  GX_shape_free(read);
  GX_coordref_free(coordref);
}

}  // namespace

int main() {
  initGEOS(nullptr, nullptr);
  // Fewer repeats for longer shapes: the three calls convert 200'000, 1'000'000 and 2'000'000
  // points at full amounts.
  measure(1, amount(200'000));
  measure(10, amount(100'000));
  measure(1000, amount(2'000));
}
