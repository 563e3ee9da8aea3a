// How a band lies on the ground, and which tiles cover a part of it.
#ifndef KOB_BASE_RASTER_BAND_H_
#define KOB_BASE_RASTER_BAND_H_

#include "base/raster/envelope.h"
#include "base/raster/pixel_type.h"
#include "kob/raster.h"

namespace kob::raster {

// The flags of a band.
enum : int32_t {
  kInterpolationBits = 0x7,  // by which its levels are made: GX_INTERPOLATION_...
  kHasAutomaticLevels = 0x200,
  kHasMvlMetadata = 0x400,
  kOriginSet = 0x800,
  kHasTransforms = 0x1000,
  kHasColormap = 0x2000,
  kLacksLevel1 = 0x4000,
  kHasStatistics = 0x8000,
  kHighestLevel = 0xFF0000,
  kHasGeodataTransform = 0x1000000,
  kIsFunctionRaster = 0x2000000,
  kHasKeyProperties = 0x4000000
};

constexpr int32_t highest_level(int32_t band_flags) {
  return (band_flags & kHighestLevel) >> 16;
}

// The objects that a band owns: deletes them, or only forgets them since another owns them now.
GX_CLASS void release_objects(GX_RASBANDINFO& band);
GX_CLASS void forget_objects(GX_RASBANDINFO& band);

}  // namespace kob::raster

// The record of a band with its objects.
struct GX_CLASS GxRasterBand : GX_RASBANDINFO {
  GxRasterBand() : GX_RASBANDINFO{} {}
  GxRasterBand(const GxRasterBand&) = delete;
  GxRasterBand& operator=(const GxRasterBand&) = delete;
  ~GxRasterBand() { release(); }
  void release() { kob::raster::release_objects(*this); }
  void clearObjects() { kob::raster::forget_objects(*this); }
};
GX_RECORD_SIZE(GxRasterBand, sizeof(GX_RASBANDINFO));

// A view of a band's record. Tiles are counted from the band's origin, columns to the right and
// rows down; what it found out stays for the next question, until it gets another band.
class GX_CLASS RasterBand {
 public:
  RasterBand() = default;
  explicit RasterBand(const GxRasterBand* band) : band(band) {}
  virtual ~RasterBand() = default;
  void setHandle(const GxRasterBand* band) { *this = RasterBand(band); }
  const GxRasterBand* getHandle() const { return band; }

  PixelType::ReadPixel getReadPixelFunc() const { return pixelType().getReadPixelFunc(); }
  PixelType::WritePixel getWritePixelFunc() const { return pixelType().getWritePixelFunc(); }

  // The tiles that cover an envelope of corners; all 0 without a size of tiles. A single column or
  // row may have cells without a size, and lies at the origin then.
  static void GetBlockExtent(const GxEnvelope* corner, double origin_x, double origin_y,
                             double cell_x, double cell_y, int32_t tile_width, int32_t tile_height,
                             int64_t& min_column, int64_t& min_row, int64_t& max_column,
                             int64_t& max_row);
  // The cell and the tile at a distance from the origin, with cells as above. Without any size of
  // cells or tiles nothing is set.
  static void GetBlockOffsetXY(double dx, double dy, int32_t tile_width, int32_t tile_height,
                               double cell_x, double cell_y, int64_t* column, int64_t* row,
                               int64_t& tile_column, int64_t& tile_row);
  // The centre of the first cell of the tile in which the band begins.
  static void GetTileOrigin(const GxRasterBand* band, double* x, double* y);

  // Envelopes that are given have the centres of cells. Without `force` the answer is that for the
  // last one that was asked for.
  const ENVELOPE* getBlockExtent();
  const ENVELOPE* getBlockExtent(const GxEnvelope& envelope, bool force);
  // From the first tile of the band on.
  const ENVELOPE* getBlockExtentByLevel(int32_t level);
  const ENVELOPE* getBlockExtentByLevel(const GxEnvelope& envelope, int32_t level);

  bool contains(const GxEnvelope& envelope) const;
  bool equals(const GxEnvelope& envelope) const;
  GxEnvelope intersects(const GxEnvelope& envelope) const;
  // Unions are given by their corners.
  GxEnvelope unions(const GxEnvelope& envelope) const;
  GxEnvelope unionsCorner(const GxEnvelope& corner) const;
  // Does the envelope begin left of the origin or above it?
  bool isOriginMoved(const GxEnvelope& envelope) const;
  bool isOriginMovedCorner(const GxEnvelope& corner) const;

  static bool inTwoToNine(int32_t value) { return value >= 2 && value <= 9; }

 private:
  PixelType pixelType() const { return PixelType(static_cast<uint32_t>(band->band_types) >> 16); }
  GxEnvelope extent() const { return band->envelope; }
  GxEnvelope cornerExtent() const;
  GxEnvelope gridCorner(const GxEnvelope& envelope) const;
  ENVELOPE tilesOf(const GxEnvelope& corner) const;

  int64_t first_column = 0, first_row = 0;
  ENVELOPE all{1, 1, 0, 0}, all_by_level{1, 1, 0, 0};
  ENVELOPE last{1, 1, 0, 0}, last_by_level{1, 1, 0, 0};
  const GxRasterBand* band = nullptr;
};

#endif  // KOB_BASE_RASTER_BAND_H_
