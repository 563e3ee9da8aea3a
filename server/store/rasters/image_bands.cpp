#include "server/store/rasters/image_bands.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <utility>

#include "base/codec/pixel_word.h"
#include "base/raster/attributes.h"
#include "base/raster/colormap.h"
#include "base/raster/pyramid.h"
#include "client/raster/band_info.h"
#include "client/raster/cell_extent.h"
#include "kob/raster_value.h"

namespace kob::store {

using namespace raster;

namespace {

SerializedObject* quality_object(int32_t compression) {
  const int32_t kind = compression & 0xFFFF;
  if (kind != RasterCodec::kJpeg && kind != RasterCodec::kJpeg2000) return nullptr;
  const auto quality = __builtin_bswap32(static_cast<uint32_t>(compression >> 16));
  auto object = std::make_unique<SerializedObject>();
  object->setObject(&quality, sizeof quality);
  return object.release();
}

constexpr int32_t kLevelFlags =
    kInterpolationBits | kHasAutomaticLevels | kHighestLevel | kLacksLevel1;

// As many as are worth having for a band of this size. One without level 1 has at least level 2.
int32_t choose_highest(const GxRasterBand& band) {
  return Pyramid::getMaxLevel(band.band_width, band.band_height, band.band_flags & kLacksLevel1);
}

// What an image says of its levels, for a band that has its size already.
int32_t take_levels(const GX_RASTERATTR& image, GxRasterBand& band) {
  if (image.max_level > raster::highest_level(kHighestLevel) || image.interpolation < 0 ||
      image.interpolation > GX_INTERPOLATION_BICUBIC)
    return GXE_INVALID_PARAMETER;
  band.band_flags = (band.band_flags & ~kLevelFlags) | image.interpolation |
                    (image.flags & kSkipsLevel1 ? kLacksLevel1 : 0) |
                    (image.max_level < 0 ? kHasAutomaticLevels : 0);
  if (image.interpolation != GX_INTERPOLATION_NONE)
    band.band_flags |= (image.max_level < 0 ? choose_highest(band) : image.max_level) << 16;
  return GXE_SUCCESS;
}

}  // namespace

int32_t change_levels(Session& s, const GX_RASTERATTR& image, GxRasterBand& band) {
  const int32_t status = take_levels(image, band);
  return status ? status : check_colormap(s, band);
}

namespace {

// A mosaic has the levels that it had, and more once it is larger, where the store chooses them.
int32_t take_levels_of_mosaic(Session& s, const GX_RASTERATTR& image, GxRasterBand& band) {
  if (image.max_level_set) return change_levels(s, image, band);
  const int32_t present = raster::highest_level(band.band_flags);
  if (band.band_flags & kHasAutomaticLevels && band.band_flags & kInterpolationBits)
    band.band_flags = (band.band_flags & ~kHighestLevel) | std::max(present, choose_highest(band))
                                                               << 16;
  return GXE_SUCCESS;
}

// What all bands of an image have in common. They must agree in it to the last bit.
int32_t describe_image(const GX_RASTERATTR& image, GxRasterBand& band) {
  const int32_t compression = image.compression == -1 ? 0 : image.compression;
  const int32_t interleave = image.flags >> kStoredInterleaveAt & 3;
  band.band_types = image.pixel_type << 16 | (compression & 63) << 10 | interleave << 8;
  band.band_flags = image.flags & kImageOriginSet ? kOriginSet : 0;
  band.band_width = image.band_width;
  band.band_height = image.band_height;
  band.tile_width = image.tile_width;
  band.tile_height = image.tile_height;
  band.envelope = image.extent;
  if (image.flags & kImageOriginSet || image.import_mode) {
    band.block_origin_x = image.block_origin_x;
    band.block_origin_y = image.block_origin_y;
  } else {  // the centre of the first cell
    double minx, miny, maxx, maxy;
    GxEnvelope(image.extent)
        .getByCenter(image.band_width, image.band_height, minx, miny, maxx, maxy);
    band.block_origin_x = minx;
    band.block_origin_y = maxy;
  }
  delete std::exchange(band.compression_properties, quality_object(compression));
  return take_levels(image, band);
}

}  // namespace

void give_objects(const GX_RASTERATTR& image, GxRasterBand& band) {
  const auto give = [&](SerializedObject* GX_RASBANDINFO::*field, const SerializedObject* object,
                        int32_t flag, Update update) {
    if (!object && !(image.update_mask & update)) return;
    delete std::exchange(band.*field, copy_of(object));
    band.band_flags = object ? band.band_flags | flag : band.band_flags & ~flag;
  };
  give(&GX_RASBANDINFO::mvl_metadata, image.mvl_metadata, kHasMvlMetadata, kNewMetadata);
  give(&GX_RASBANDINFO::geodata_transform, image.geodata_transform, kHasGeodataTransform,
       kNewGeodataTransform);
  give(&GX_RASBANDINFO::key_properties, image.key_properties, kHasKeyProperties, kNewKeyProperties);
  if (!image.colormap) return;
  delete std::exchange(band.colormap, new RasterColormap(*image.colormap));
  band.band_flags |= kHasColormap;
}

bool has_form(const GX_RASTERATTR& image) {
  return image.num_bands > 0 && image.band_width > 0 && image.band_height > 0 &&
         image.tile_width > 0 && image.tile_height > 0 && image.pixel_type;
}

int32_t make_bands(Session& s, const GX_RASTERATTR& image, int64_t column, int32_t raster,
                   std::vector<BandPtr>* bands) {
  if (image.num_bands < 1 || image.tile_width < 1 || image.tile_height < 1)
    return GXE_INVALID_PARAMETER;
  for (int32_t i = 0; i < image.num_bands; ++i) {
    auto band = std::make_unique<GxRasterBand>();
    memcpy(band->tag, "BnD", sizeof band->tag);
    band->column_id = static_cast<int32_t>(column);
    band->raster_id = raster;
    band->sequence_number = i + 1;
    if (int32_t status = describe_image(image, *band)) return status;
    if (i == 0) give_objects(image, *band);
    if (int32_t status = insert_band(s, *band)) return status;
    bands->push_back(std::move(band));
  }
  return GXE_SUCCESS;
}

// --- An image over one that is there ------------------------------------------------------------

int32_t run_for_raster(Session& s, const char* sql, int64_t first, int64_t second) {
  Statement statement = s.database.prepare(sql);
  return statement.ok() && statement.bind(1, first).bind(2, second).run() ? GXE_SUCCESS
                                                                          : s.dbms_error();
}

int32_t delete_bands(Session& s, int64_t column, int32_t raster) {
  return run_for_raster(s, "DELETE FROM kob_raster_bands WHERE column_id = ? AND raster_id = ?",
                        column, raster);
}

namespace {

// A new image takes the place of the old one, of which nothing is left but the sizes where these
// are 0: a photograph would be drawn in the colours of a map.
int32_t replace_band(Session& s, GX_RASTERATTR image, GxRasterBand& band, bool is_first) {
  const auto keep = [](int32_t& size, int32_t former) { size = size ? size : former; };
  keep(image.band_width, band.band_width);
  keep(image.band_height, band.band_height);
  keep(image.tile_width, band.tile_width);
  keep(image.tile_height, band.tile_height);
  drop_objects(band);
  if (int32_t status = describe_image(image, band)) return status;
  if (is_first) give_objects(image, band);
  if (int32_t status = update_band(s, band)) return status;
  Statement old = s.database.prepare("DELETE FROM kob_raster_tiles WHERE band_id = ?");
  return old.ok() && old.bind(1, int64_t{band.band_id}).run() ? GXE_SUCCESS : s.dbms_error();
}

// The first tile of a band in its grid. Higher levels may count from it.
std::pair<int64_t, int64_t> first_tile(const GxRasterBand& band) {
  RasterBand view(&band);
  const ENVELOPE& tiles = *view.getBlockExtent();
  return {tiles.minx, tiles.miny};
}

// Cells that lie every `step` from `first` on grow over others. False when nobody can tell how far
// away these are.
bool widen(double& first, int32_t& cells, double step, double other_first, int32_t other_cells) {
  if (step == 0) return first == other_first;
  const double distance = std::round((other_first - first) / step);
  const double begin = std::min(distance, 0.0),
               end = std::max<double>(distance + other_cells, cells);
  if (!(end - begin <= INT32_MAX)) return false;
  first += begin * step;
  cells = static_cast<int32_t>(end - begin);
  return true;
}

// A mosaic covers what either image does.
int32_t widen_band(const GX_RASTERATTR& image, GxRasterBand& band) {
  const GxEnvelope stored(band.envelope), added(image.extent);
  if (stored.isEmpty() || added.isEmpty()) return GXE_SUCCESS;  // the client finds no place for it
  double cell_x, cell_y, left, bottom, right, top;
  stored.getCellSizeCenter(band.band_width, band.band_height, cell_x, cell_y);
  stored.getByCenter(band.band_width, band.band_height, left, bottom, right, top);
  double added_x, added_y, added_left, added_top;
  added.getCellSizeCenter(image.band_width, image.band_height, added_x, added_y);
  added.getByCenter(image.band_width, image.band_height, added_left, bottom, right, added_top);
  // A single column or row may have cells without a size. They get that of the new ones, unless
  // their tiles would then have other numbers.
  if (cell_x == 0 && left == band.block_origin_x) cell_x = added_x;
  if (cell_y == 0 && top == band.block_origin_y) cell_y = added_y;
  if (!widen(left, band.band_width, cell_x, added_left, image.band_width) ||
      !widen(top, band.band_height, -cell_y, added_top, image.band_height))
    return GXE_MOSAIC_NOT_ALLOWED;
  if (band.band_width > 1) {
    band.envelope.minx = left;
    band.envelope.maxx = left + (band.band_width - 1) * cell_x;
  }
  if (band.band_height > 1) {
    band.envelope.maxy = top;
    band.envelope.miny = top - (band.band_height - 1) * cell_y;
  }
  return GXE_SUCCESS;
}

// Other pixels come to those that are there, or some go. `keeps_levels` becomes false when what is
// stored above the others can't stay as it is.
int32_t extend_band(Session& s, const GX_RASTERATTR& image, GxRasterBand& band, bool is_first,
                    bool* keeps_levels) {
  const auto first = first_tile(band);
  const int32_t levels = band.band_flags & kLevelFlags;
  if (image.mosaic_mode == GX_MOSAIC_MERGE) {
    // The client cuts the new lines by the type that is there: pixels of another one would be
    // noise.
    if (image.pixel_type && image.pixel_type != PixelWord(band.band_types).type())
      return GXE_MOSAIC_NOT_ALLOWED;
    if (int32_t status = widen_band(image, band)) return status;
  }
  if (int32_t status = take_levels_of_mosaic(s, image, band)) return status;
  *keeps_levels &= (band.band_flags & kOriginSet || first_tile(band) == first) &&
                   (band.band_flags & kLevelFlags) == levels;
  if (is_first) give_objects(image, band);
  if (image.colormap)
    if (int32_t status = check_colormap(s, band)) return status;
  return update_band(s, band);
}

}  // namespace

int32_t change_bands(Session& s, const GX_RASTERATTR& image, int64_t column, int32_t raster,
                     std::vector<BandPtr>* bands, bool* keeps_levels) {
  *bands = bands_of(s, column, raster);
  if (s.has_failed) return s.error_status;
  if (image.num_bands != static_cast<int32_t>(bands->size())) {
    if (image.mosaic_mode && !bands->empty()) return GXE_INVALID_PARAMETER;
    bands->clear();
    const int32_t status = delete_bands(s, column, raster);
    return status ? status : make_bands(s, image, column, raster, bands);
  }
  *keeps_levels = image.mosaic_mode != GX_MOSAIC_NONE;
  // The client finds the place of new tiles in the grid of the first band.
  const auto lies_elsewhere = [&](const BandPtr& b) { return !share_grid(*b, *bands->front()); };
  if (image.mosaic_mode && std::ranges::any_of(*bands, lies_elsewhere))
    return GXE_MOSAIC_NOT_ALLOWED;
  for (const BandPtr& band : *bands) {
    const bool is_first = band == bands->front();
    const int32_t status = image.mosaic_mode ? extend_band(s, image, *band, is_first, keeps_levels)
                                             : replace_band(s, image, *band, is_first);
    if (status) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob::store
