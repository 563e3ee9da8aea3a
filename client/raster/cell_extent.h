// The extent of an image of a single cell, on its way to a server.
//
// A server takes such an image for one without pixels when it has an extent, and waits for none. So
// that of an image with pixels travels with its left and right ends exchanged, which is an empty
// one for every server, and ours exchanges them again.
#ifndef KOB_CLIENT_RASTER_CELL_EXTENT_H_
#define KOB_CLIENT_RASTER_CELL_EXTENT_H_

#include <cmath>
#include <limits>
#include <utility>

#include "base/raster/envelope.h"
#include "kob/raster.h"

namespace kob::raster {

inline bool is_cell_with_pixels(const GX_RASTERATTR& image) {
  return image.band_width == 1 && image.band_height == 1 &&
         (image.callback || image.block_callback);
}
// The next number, by which the ends of a point are apart while they are exchanged.
inline double number_above(double value) {
  return std::nextafter(value, std::numeric_limits<double>::infinity());
}

inline GX_ENVELOPE sent_extent(const GX_RASTERATTR& image) {
  GX_ENVELOPE extent = image.extent;
  if (!is_cell_with_pixels(image) || GxEnvelope(extent).isEmpty()) return extent;
  std::swap(extent.minx, extent.maxx);
  if (extent.minx == extent.maxx) extent.minx = number_above(extent.minx);
  return extent;
}

inline GX_ENVELOPE received_extent(const GX_RASTERATTR& image) {
  GX_ENVELOPE extent = image.extent;
  const bool is_exchanged = extent.minx > extent.maxx && extent.miny <= extent.maxy;
  if (!is_cell_with_pixels(image) || !is_exchanged) return extent;
  std::swap(extent.minx, extent.maxx);
  if (extent.maxx == number_above(extent.minx)) extent.maxx = extent.minx;
  return extent;
}

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_CELL_EXTENT_H_
