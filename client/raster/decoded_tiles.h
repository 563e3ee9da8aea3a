// Tiles that were decoded lately. Windows that overlap want the same ones again, and most of the
// time of a window goes into unpacking.
//
// A tile is found by its packed bytes, so it can't be out of date.
#ifndef KOB_CLIENT_RASTER_DECODED_TILES_H_
#define KOB_CLIENT_RASTER_DECODED_TILES_H_

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "kob/raster.h"

namespace kob::raster {

struct DecodedTile {
  explicit DecodedTile(size_t room) : pixels(new char[room]) {}

  std::string packed;
  int32_t type = 0, num_pixels = 0;
  std::unique_ptr<char[]> pixels;
  int32_t length = 0;  // of them
};
using DecodedTilePtr = std::shared_ptr<DecodedTile>;

// For several threads. A tile that was kept is not changed any more.
class DecodedTiles {
 public:
  explicit DecodedTiles(size_t tile_size)
      : tile_size_(tile_size), kept_(std::clamp<size_t>(kMostBytes / tile_size / 2, 16, 4096)) {}

  // Null for one that is not here.
  DecodedTilePtr find(const GxRasterTile& stored) {
    DecodedTilePtr tile;
    {
      const std::lock_guard guard(mutex_);
      tile = kept_[place_of(stored)];
    }
    const bool is_it = tile && tile->type == stored.pixel_type &&
                       tile->num_pixels == stored.num_pixels &&
                       tile->packed.size() == static_cast<size_t>(stored.length) &&
                       std::memcmp(tile->packed.data(), stored.pixel_data, stored.length) == 0;
    return is_it ? tile : nullptr;
  }

  // Room for a tile that is decoded now.
  DecodedTilePtr make() {
    {
      const std::lock_guard guard(mutex_);
      if (spare_) return std::exchange(spare_, nullptr);
    }
    return std::make_shared<DecodedTile>(tile_size_);
  }

  void keep(const GxRasterTile& stored, const DecodedTilePtr& tile) {
    tile->packed.assign(static_cast<const char*>(stored.pixel_data), stored.length);
    tile->type = stored.pixel_type;
    tile->num_pixels = stored.num_pixels;
    const std::lock_guard guard(mutex_);
    DecodedTilePtr old = std::exchange(kept_[place_of(stored)], tile);
    if (old.use_count() == 1) spare_ = std::move(old);
  }

 private:
  static constexpr size_t kMostBytes = 64 << 20;  // of pixels and packed bytes

  size_t place_of(const GxRasterTile& tile) const {
    const auto number = [](int32_t n) { return static_cast<uint32_t>(n); };
    return (number(tile.row) * 1021u + number(tile.column) * 31u + number(tile.level) * 7919u +
            number(tile.band_id) * 131u) %
           kept_.size();
  }

  const size_t tile_size_;
  std::mutex mutex_;
  std::vector<DecodedTilePtr> kept_;  // one for each remainder of a tile's place
  DecodedTilePtr spare_;              // nobody has it any more
};

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_DECODED_TILES_H_
