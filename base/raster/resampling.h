// Tiles of a pyramid: one takes the place of four, at half their resolution.
#ifndef KOB_BASE_RASTER_RESAMPLING_H_
#define KOB_BASE_RASTER_RESAMPLING_H_

#include "base/codec/pixel_word.h"
#include "kob/types.h"

// A decoded tile in pieces.
struct RasterTileData {
  char* data;
  unsigned char* mask;  // a bit for each pixel, set for the valid ones
  int32_t size;         // of the pixels when all are valid; with the mask; 0: there is no tile
};

namespace kob::raster {

// The numbers by which bands name them.
enum class Resampling : int32_t {
  kNearest = 1,   // a pixel as it is
  kBilinear = 2,  // the mean of the valid ones among the four
  kBicubic = 3,   // a spline over four by four
};

struct TileShape {
  int32_t width, height;
  PixelWord type;

  int32_t count() const { return width * height; }
  int32_t pixels_size() const { return static_cast<int32_t>(type.pixels_size(count())); }
  int32_t tile_size() const { return static_cast<int32_t>(type.tile_size(count())); }
};

// Fills `parent` from its children: top left, top right, bottom left, bottom right. All tiles have
// the same shape. The parent's pixels come as zeros and its mask with all bits set; pixels that get
// no value stay 0 and lose their bit. Its size says whether there are any, or that a child is
// missing. A child whose size is none of the three counts as missing, and so does a pixel that is
// no number.
void resample(Resampling method, const TileShape& shape, const RasterTileData* children,
              RasterTileData& parent);

}  // namespace kob::raster

#endif  // KOB_BASE_RASTER_RESAMPLING_H_
