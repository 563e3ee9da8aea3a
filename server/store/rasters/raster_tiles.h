// The tiles of a band: stored as clients send them, joined with those that are there, and made into
// the levels of a pyramid and into statistics, on all processors.
//
// A tile lies under its level, row and column. Those of level 0 are counted in the band's grid.
// Higher levels count from the band's first tile, unless the grid has an origin of its own.
#ifndef KOB_SERVER_STORE_RASTERS_RASTER_TILES_H_
#define KOB_SERVER_STORE_RASTERS_RASTER_TILES_H_

#include <new>
#include <string_view>

#include "base/system/mem_buffer.h"
#include "server/store/rasters/raster_bands.h"

namespace kob::store {

struct TileKey {
  int64_t band;
  int32_t level, row, column;
};

class TileStore {
 public:
  explicit TileStore(Session& s);
  // A status of the session when the database refuses it.
  int32_t put(const TileKey& key, int32_t pixels, std::string_view encoded);
  int32_t remove(const TileKey& key);
  // Null without a tile. The bytes are valid until the next call.
  const char* get(const TileKey& key, int32_t* length);

 private:
  Session& s_;
  Statement put_, remove_, get_;
};

// How a tile of a mosaic meets what is stored.
enum Mosaic : int32_t { kReplace, kFillHoles, kDelete };
int32_t store_tile(TileStore& store, const GxRasterBand& band, const GxRasterTile& tile,
                   Mosaic mode);

// The levels above the pixels: anew, or what `changed`, in tiles of the band's grid, has a part in.
int32_t build_pyramid(Session& s, const GxRasterBand& band, const IntEnvelope* changed = nullptr);

// Do tiles hold all bands of the raster? Then they go by its first one.
bool shares_tiles(const GxRasterBand& band);

// Statistics of the stored pixels, with the bins that `wanted` asks for: one for each band that the
// tiles hold. None for a band without pixels.
int32_t find_statistics(Session& s, const GxRasterBand& band, GxStatistics& wanted,
                        std::vector<GxStatistics>* found);

// A tile that the codec refuses.
struct BadTile {
  int32_t level, row, column;
  bool is_packed;  // as it is stored
};
int32_t tell_bad_tile(Session& s, const BadTile& tile);

// Runs `work`, which may throw what the classes of rasters throw, and gives the status.
template <class Work>
int32_t with_rasters(Session& s, Work&& work) {
  try {
    return work();
  } catch (const BadTile& tile) {
    return tell_bad_tile(s, tile);
  } catch (int code) {
    return code == MemBuffer::kNoMemory
               ? s.error(GXE_OUT_OF_SERVER_MEMORY, kNoMemory, u"out of memory")
               : s.error(GXE_INVALID_RASTER, kIsDamaged, u"a tile can't be read");
  } catch (const std::bad_alloc&) {
    return s.error(GXE_OUT_OF_SERVER_MEMORY, kNoMemory, u"out of memory");
  }
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_RASTER_TILES_H_
