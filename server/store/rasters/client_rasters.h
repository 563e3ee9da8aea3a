// The rasters that a client reads and writes.
#ifndef KOB_SERVER_STORE_RASTERS_CLIENT_RASTERS_H_
#define KOB_SERVER_STORE_RASTERS_CLIENT_RASTERS_H_

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "server/store/session/remembered.h"

namespace kob::store {

struct RasterColumn;
class RasterTiles;

struct ClientRasters {
  void forget_stream(int32_t id) { tiles.erase(id); }
  void forget_client() {
    tiles.clear();
    update = {};
  }

  Remembered<std::shared_ptr<const std::vector<RasterColumn>>> of_tables;
  Remembered<bool> has_columns;                                     // of the store, without a name
  std::unordered_map<int32_t, std::shared_ptr<RasterTiles>> tiles;  // that streams read, by stream
  struct {
    int64_t rows = 0;    // that the last statement of a stream has written
    int32_t kept = 0;    // the raster of the row, which takes what is new
    int32_t shared = 0;  // ... of which other rows have their part: this one gets a copy
  } update;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_CLIENT_RASTERS_H_
