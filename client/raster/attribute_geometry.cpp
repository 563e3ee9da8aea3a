// Where a raster lies, and how large it is at each level of its pyramid. Its tiles stand in a grid
// whose origin may lie outside of the image; each level has cells twice as large as those below.
#include <algorithm>

#include "base/raster/band.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Attr = GX_RASTERATTR;
using Band = GX_RASBANDINFO;

namespace {

// The comparison is exact, without a tolerance, so bands agree on a place only when they hold the
// very same numbers.
bool is_equal(const GX_ENVELOPE& a, const GX_ENVELOPE& b) {
  return a.minx == b.minx && a.miny == b.miny && a.maxx == b.maxx && a.maxy == b.maxy;
}

// GXE_NO_COORDREF when neither the raster nor its bands say where it lies.
int32_t know_extent(Attr& attr) {
  // An extent that was set, or taken over by an earlier call, wins, and the bands are then not
  // looked at.
  if (!GxEnvelope(attr.extent).isEmpty()) return GXE_SUCCESS;
  const Band* band = first_band(attr);
  // The first band alone decides whether the raster lies nowhere. The others are not asked when
  // its envelope is empty.
  if (!band || GxEnvelope(band->envelope).isEmpty()) return GXE_NO_COORDREF;
  // One band that lies elsewhere makes the whole raster fail, and attr.extent stays empty as it
  // was.
  for (int32_t i = 1; i < attr.num_bands; ++i)
    if (!is_equal(attr.bands[i].envelope, band->envelope)) return GXE_NOT_ALLOWED;
  // Kept in the record, so that the next call ends at the first test above.
  attr.extent = band->envelope;
  return GXE_SUCCESS;
}

// Ties a pair of fields in the record to the function that reads the same pair from a band, so
// that know_origin can serve both kinds of origin.
struct Origin {
  double Attr::*x;
  double Attr::*y;
  int32_t (*of_band)(const Band* band, double* x, double* y);
};
constexpr Origin kTileOrigin{&Attr::tile_origin_x, &Attr::tile_origin_y,
                             GXS_rasbandinfo_get_tile_origin};
constexpr Origin kBlockOrigin{&Attr::block_origin_x, &Attr::block_origin_y,
                              GXS_rasbandinfo_get_block_origin};

// Finds an origin in the record or else in the bands. A pair of 0 and 0 in the record means that
// it is not known yet, so a raster whose origin really is 0, 0 asks its bands again on each call.
// The outputs are written only on success.
int32_t know_origin(Attr& attr, const Origin& origin, double* x, double* y) {
  if (attr.*origin.x == 0 && attr.*origin.y == 0) {
    double first_x = 0, first_y = 0;
    if (!first_band(attr)) return GXE_NOT_ALLOWED;
    for (int32_t i = 0; i < attr.num_bands; ++i) {
      double band_x = 0, band_y = 0;
      if (int32_t status = origin.of_band(&attr.bands[i], &band_x, &band_y)) return status;
      // The first band has nothing to be compared with; without the test of i it would be held
      // against the zeros above. Bands at (10, 20), (10, 20) and (10, 21) fail at the third.
      if (i > 0 && (band_x != first_x || band_y != first_y)) return GXE_NOT_ALLOWED;
      first_x = band_x;
      first_y = band_y;
    }
    // Reached only after all bands agree, so a failure leaves no half-known origin in the record.
    attr.*origin.x = first_x;
    attr.*origin.y = first_y;
  }
  *x = attr.*origin.x;
  *y = attr.*origin.y;
  return GXE_SUCCESS;
}

// Opens the record before know_origin gets it by reference, and hands a failure on without
// touching the outputs.
int32_t get_origin(Attr* attr, const Origin& origin, double* x, double* y) {
  const int32_t status = open_fetched(attr, x, y);
  return status ? status : know_origin(*attr, origin, x, y);
}

// --- Levels -------------------------------------------------------------------------------------

struct Level {
  int64_t width, height;       // of the image, widened to the origin of the grid
  int64_t x_offset, y_offset;  // of the image in the grid
  double x, y;                 // the first cell of the grid
  // Stay 0 until place_level fills them. For a raster without a place, climb then leaves x and y
  // where they are.
  double cell_x = 0, cell_y = 0;
};

// Fills in level 0 as if the image began at the first cell of its grid; place_level corrects this
// afterwards. The size has to be known before it is copied, and a tile size below 1 is refused
// because the callers later take remainders by it.
int32_t start_level(Attr& attr, Level& level) {
  if (int32_t status = know_image_size(attr)) return status;
  level = {attr.band_width, attr.band_height, 0, 0, 0, 0};
  if (int32_t status = know_tile_size(attr)) return status;
  return attr.tile_width < 1 || attr.tile_height < 1 ? GXE_NOT_ALLOWED : GXE_SUCCESS;
}

// Puts the level into its grid. It adds to the width and height, so it has to run once, after
// start_level and before climb. It also relies on the tile size that start_level made known.
int32_t place_level(Attr& attr, Level& level) {
  if (int32_t status = know_extent(attr)) return status;
  const Band* band = first_band(attr);
  // The flag of the first band chooses between the two origins. Without a band it is the tile
  // origin, which then has to be in the record already.
  const bool has_origin = band && band->band_flags & kOriginSet;
  if (int32_t status =
          know_origin(attr, has_origin ? kBlockOrigin : kTileOrigin, &level.x, &level.y))
    return status;

  const GxEnvelope extent(attr.extent);
  double left, top, right, bottom;
  // The extent runs between the centers of the outermost cells, not between their edges.
  // get_extent_at gives it back in the same way.
  extent.getCellSizeCenter(attr.band_width, attr.band_height, level.cell_x, level.cell_y);
  extent.getByCenter(attr.band_width, attr.band_height, left, bottom, right, top);
  // When the grid begins at the upper left cell of the image, the offsets of 0 from start_level
  // are right already. Rows run towards smaller y, hence level.y - top but left - level.x.
  if (level.x != left || level.y != top) {
    int64_t tile_column, tile_row;
    RasterBand::GetBlockOffsetXY(left - level.x, level.y - top, attr.tile_width, attr.tile_height,
                                 level.cell_x, level.cell_y, &level.x_offset, &level.y_offset,
                                 tile_column, tile_row);
  }
  // From here the size counts from the origin of the grid. An image of 100 columns that begins 28
  // cells into the grid has a width of 128.
  level.width += level.x_offset;
  level.height += level.y_offset;
  return GXE_SUCCESS;
}

// Goes up one level in each pass. Sizes and offsets are halved separately, both counted from the
// origin of the grid, so that the cells of each level keep to that grid. The size of the image
// itself is their difference, which the callers take afterwards.
void climb(const Attr& attr, int32_t number, Level& level) {
  constexpr int32_t kMostLevels = 63;  // a single cell covers all long before
  // Bands that are not stored yet lose their last odd cell.
  const Band* band = first_band(attr);
  // Added before halving, 1 rounds up and 0 rounds down: 5 cells become 3 in a stored raster and 2
  // in one whose dates are both 0.
  const int64_t odd = band && (band->creation_date != 0 || band->modification_date != 0);
  for (int32_t i = std::min(number, kMostLevels); i > 0; --i) {
    level.width = (level.width + odd) >> 1;
    level.height = (level.height + odd) >> 1;
    level.x_offset >>= 1;
    level.y_offset >>= 1;
    // The center of the new cell lies half an old cell further on, so this has to come before the
    // cell size doubles. With x at 100 and cells of 10, the next levels have x at 105 and 115, and
    // cells of 20 and 40.
    level.x += level.cell_x / 2;
    level.y -= level.cell_y / 2;
    level.cell_x *= 2;
    level.cell_y *= 2;
  }
}

// Gives the size of level 0 straight from the record. Neither a tile size nor a place is needed
// for it, unlike in get_size_at.
int32_t get_size(Attr* attr, int32_t* width, int32_t* height, int32_t* num_bands) {
  if (int32_t status = open_fetched(attr, width, height, num_bands)) return status;
  if (int32_t status = know_image_size(*attr)) return status;
  *width = attr->band_width;
  *height = attr->band_height;
  *num_bands = attr->num_bands;
  return GXE_SUCCESS;
}

// Takes level 0, places it, climbs, and then takes the offset out of the size again. With 100
// stored columns at offset 28, level 1 has (128 + 1) >> 1 = 64 columns less 14, so 50. At offset
// 29 it has 65 less 14, so 51. The offsets given back are those within a tile.
int32_t get_size_at(Attr* attr, int32_t* width, int32_t* height, int32_t* x_offset,
                    int32_t* y_offset, int32_t* num_bands, int32_t number) {
  if (!width || !height || !x_offset || !y_offset || !num_bands) return GXE_NULL_POINTER;
  if (number < 0) return GXE_INVALID_PARAMETER;
  if (int32_t status = open_fetched(attr)) return status;
  Level level;
  if (int32_t status = start_level(*attr, level)) return status;
  // What lies nowhere has a size all the same.
  if (know_extent(*attr) != GXE_NO_COORDREF)
    if (int32_t status = place_level(*attr, level)) return status;
  // A raster without a place comes here with offsets of 0, so only its size changes. Other
  // failures of know_extent have already come back through place_level, which asks it again.
  climb(*attr, number, level);
  *width = static_cast<int32_t>(level.width - level.x_offset);
  *height = static_cast<int32_t>(level.height - level.y_offset);
  *x_offset = static_cast<int32_t>(level.x_offset % attr->tile_width);
  *y_offset = static_cast<int32_t>(level.y_offset % attr->tile_height);
  *num_bands = attr->num_bands;
  return GXE_SUCCESS;
}

// Gives the extent of a level between the centers of its outermost cells. Unlike get_size_at it
// needs a place and hands GXE_NO_COORDREF on. The offsets are distances within a tile, and that of
// y has its sign turned because rows run downwards.
int32_t get_extent_at(Attr* attr, GX_ENVELOPE* extent, double* x_offset, double* y_offset,
                      int32_t number, double* cell_x = nullptr, double* cell_y = nullptr) {
  if (!extent || !x_offset || !y_offset) return GXE_NULL_POINTER;
  if (number < 0) return GXE_INVALID_PARAMETER;
  if (int32_t status = open_fetched(attr)) return status;
  Level level;
  if (int32_t status = start_level(*attr, level)) return status;
  if (int32_t status = place_level(*attr, level)) return status;
  climb(*attr, number, level);
  const auto cells = [](int64_t count, double cell) { return static_cast<double>(count) * cell; };
  extent->minx = level.x + cells(level.x_offset, level.cell_x);
  // The last cell has the index width - 1. With x at 0, cells of 10, an offset of 2 and a width of
  // 102, the centers run from 20 to 1010, which makes 100 columns.
  extent->maxx = level.x + cells(level.width - 1, level.cell_x);
  extent->maxy = level.y - cells(level.y_offset, level.cell_y);
  extent->miny = level.y - cells(level.height - 1, level.cell_y);
  *x_offset = cells(level.x_offset % attr->tile_width, level.cell_x);
  *y_offset = -cells(level.y_offset % attr->tile_height, level.cell_y);
  // The cell sizes are written only when both are asked for.
  if (cell_x && cell_y) {
    *cell_x = level.cell_x;
    *cell_y = level.cell_y;
  }
  return GXE_SUCCESS;
}

int32_t get_extent(Attr* attr, GX_ENVELOPE* extent) {
  if (int32_t status = open_fetched(attr, extent)) return status;
  const int32_t status = know_extent(*attr);
  // GXE_NO_COORDREF still fills the output, with the empty extent of the record. Other failures
  // leave it alone.
  if (status == GXE_SUCCESS || status == GXE_NO_COORDREF) *extent = attr->extent;
  return status;
}

// --- For a new raster ---------------------------------------------------------------------------

int32_t set_extent(Attr* attr, const GX_ENVELOPE* extent) {
  // An empty extent is accepted too; know_extent then turns to the bands again.
  if (int32_t status = check(attr, extent)) return status;
  attr->extent = *extent;
  return GXE_SUCCESS;
}

// Both kinds of setter write the block origin and differ only in the flag. The flag is added and
// not taken away, so a call with 0 leaves an earlier kImageOriginSet standing.
int32_t set_block_origin(Attr* attr, double x, double y, int32_t flag) {
  if (int32_t status = check(attr)) return status;
  attr->block_origin_x = x;
  attr->block_origin_y = y;
  attr->flags |= flag;
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_rasterattr_get_image_size(GX_RASTERATTR* handle, int32_t* band_width,
                                     int32_t* band_height, int32_t* num_bands) {
  return TRACED(get_size(handle, band_width, band_height, num_bands), ADR(handle), OUT(band_width),
                OUT(band_height), OUT(num_bands));
}
int32_t GX_rasterattr_get_image_size_by_level(GX_RASTERATTR* handle, int32_t* band_width,
                                              int32_t* band_height, int32_t* x_offset,
                                              int32_t* y_offset, int32_t* num_bands,
                                              int32_t level) {
  return TRACED(get_size_at(handle, band_width, band_height, x_offset, y_offset, num_bands, level),
                ADR(handle), IN(level), OUT(band_width), OUT(band_height), OUT(x_offset),
                OUT(y_offset), OUT(num_bands));
}
int32_t GX_rasterattr_get_extent(GX_RASTERATTR* handle, GX_ENVELOPE* envelope) {
  return TRACED(get_extent(handle, envelope), ADR(handle), OUT(envelope));
}
int32_t GX_rasterattr_get_extent_by_level(GX_RASTERATTR* handle, GX_ENVELOPE* envelope,
                                          double* x_offset, double* y_offset, int32_t level) {
  return TRACED(get_extent_at(handle, envelope, x_offset, y_offset, level), ADR(handle), IN(level),
                OUT(envelope), OUT(x_offset), OUT(y_offset));
}
int32_t GX_rasterattr_set_extent(GX_RASTERATTR* handle, const GX_ENVELOPE* envelope) {
  return TRACED(set_extent(handle, envelope), ADR(handle), IN(envelope));
}
int32_t GX_rasterattr_get_tile_origin(GX_RASTERATTR* handle, double* x, double* y) {
  return TRACED(get_origin(handle, kTileOrigin, x, y), ADR(handle), OUT(x).as("X"), OUT(y).as("Y"));
}
int32_t GX_rasterattr_set_image_origin(GX_RASTERATTR* handle, double x, double y) {
  return TRACED(set_block_origin(handle, x, y, kImageOriginSet), ADR(handle), IN(x).as("X"),
                IN(y).as("Y"));
}
int32_t GXS_rasterattr_get_block_origin(GX_RASTERATTR* handle, double* x, double* y) {
  return get_origin(handle, kBlockOrigin, x, y);
}
int32_t GXS_rasterattr_set_block_origin(GX_RASTERATTR* handle, double x, double y) {
  return set_block_origin(handle, x, y, 0);
}

// --- The class ----------------------------------------------------------------------------------

int32_t clntRasterAttr::getExtentStatus(Attr* attr, GX_ENVELOPE* extent) {
  const int32_t status = get_extent(attr, extent);
  // Having no place is an answer here and not an error, so that status goes back to the caller.
  if (status != GXE_NO_COORDREF) throw_status(status);
  return status;
}
void clntRasterAttr::setExtent(Attr* attr, const GX_ENVELOPE* extent) {
  throw_status(set_extent(attr, extent));
}
void clntRasterAttr::getTileOrigin(Attr* attr, double* x, double* y) {
  throw_status(get_origin(attr, kTileOrigin, x, y));
}
void clntRasterAttr::getBlockOrigin(Attr* attr, double* x, double* y) {
  throw_status(get_origin(attr, kBlockOrigin, x, y));
}
void clntRasterAttr::setOrigin(Attr* attr, double x, double y) {
  throw_status(set_block_origin(attr, x, y, kImageOriginSet));
}
void clntRasterAttr::setBlockOrigin(Attr* attr, double x, double y) {
  throw_status(set_block_origin(attr, x, y, 0));
}
void clntRasterAttr::getExtent(Attr* attr, GxEnvelope& extent) {
  const int32_t status = get_extent(attr, &extent);
  // Puts one fixed envelope in place of what get_extent copied from the record, so rasters without
  // a place all give the same value.
  if (status == GXE_NO_COORDREF) {
    extent = GxEnvelope(1, 1, 0, 0);
  } else {
    throw_status(status);
  }
}
void clntRasterAttr::getExtent(Attr* attr, GX_ENVELOPE* extent, double* x_offset, double* y_offset,
                               int32_t level, double* cell_x, double* cell_y) {
  throw_status(get_extent_at(attr, extent, x_offset, y_offset, level, cell_x, cell_y));
}
void clntRasterAttr::getImageSize(Attr* attr, int32_t* width, int32_t* height, int32_t* num_bands) {
  throw_status(get_size(attr, width, height, num_bands));
}
void clntRasterAttr::getImageSize(Attr* attr, int32_t* width, int32_t* height, int32_t* x_offset,
                                  int32_t* y_offset, int32_t* num_bands, int32_t level) {
  throw_status(get_size_at(attr, width, height, x_offset, y_offset, num_bands, level));
}
// Goes by the flag of the record alone; the bands and their kOriginSet are not asked.
bool clntRasterAttr::isOriginSet(const Attr* attr) {
  throw_status(check(attr));
  return attr->flags & kImageOriginSet;
}
void clntRasterAttr::setExtentCorner(Attr* attr, const GX_ENVELOPE& corner, int32_t width,
                                     int32_t height) {
  // The caller gives the outer edges of the image, while the record keeps centers. The conversion
  // works on a copy, since the corner belongs to the caller.
  GxEnvelope extent(corner);
  extent.toCellCenter(width, height);
  throw_status(set_extent(attr, &extent));
}
void clntRasterAttr::setOriginCorner(Attr* attr, double x, double y, const GX_ENVELOPE& corner,
                                     int32_t width, int32_t height) {
  double cell_x, cell_y;
  GxEnvelope(corner).getCellSizeCorner(width, height, cell_x, cell_y);
  // Moves from the upper left corner of a cell to its center, right in x and down in y. With cells
  // of 10, the corner (0, 100) becomes (5, 95).
  throw_status(set_block_origin(attr, x + cell_x / 2, y - cell_y / 2, kImageOriginSet));
}
