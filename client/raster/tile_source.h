// Where the pixels of a new image come from: an application's lines, its blocks of pixels, or tiles
// that are encoded already. All are cut into the tiles of the band's grid, row by row of tiles.
//
// A tile is its pixels and, unless all of them are valid, behind them a bitmap of those that are.
// One without any has length 0.
#ifndef KOB_CLIENT_RASTER_TILE_SOURCE_H_
#define KOB_CLIENT_RASTER_TILE_SOURCE_H_

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "kob/raster.h"

namespace kob::raster {

// Ends a transfer. The text goes into the stream's error record, with the number behind it unless
// that is 0.
struct TransferFailure {
  int32_t status;
  std::string text = {};
  int32_t number = 0;
};
// For a tile that the codec can't pack, or unpack, with what it has thrown.
TransferFailure failure_of_tile(const GxRasterTile& tile, const char* packed, int32_t code);

inline constexpr char kReadError[] = "Error reading source raster";

// Some tiles, and the memory in which their pixels lie.
struct TileBatch {
  std::vector<GxRasterTile> tiles;
  std::vector<char> pixels;
};

class TileSource {
 public:
  virtual ~TileSource() = default;
  // Replaces what is in the batch. False when nothing more comes. Throws TransferFailure.
  virtual bool next(TileBatch& batch) = 0;
  // The tiles go as they are. Their pixels lie in the application's memory until the next ones are
  // asked for.
  virtual bool is_encoded() const { return false; }
  // "5 of 10 lines", of a source that has ended before the image. Empty for a whole one.
  virtual std::string what_came() const { return {}; }
  virtual int64_t num_tiles() const = 0;  // at most
};

// Bytes of a decoded tile with its bitmap, or 0 for one that can't be. `types` as bands have them.
int32_t tile_size(int32_t types, int32_t width, int32_t height);
// The bytes of a tile of the band, or GXE_INVALID_PARAMETER is thrown.
int32_t tile_size(const GX_RASBANDINFO& band);

// `bands` are those that the server has given the raster; they must outlive the source.
std::unique_ptr<TileSource> make_tile_source(const GX_RASTERATTR& image,
                                             std::span<const GX_RASBANDINFO> bands);

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_TILE_SOURCE_H_
