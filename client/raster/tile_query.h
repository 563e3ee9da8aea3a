// The tiles of a fetched raster, one with each call, decoded, in order and without gaps.
//
// Only the thread that asks speaks to the server, within the frame of its call: a block of tiles is
// fetched while others still decode the one before. So nothing of a query is ever between two other
// requests, and one that is given up leaves nothing behind on the channel.
#ifndef KOB_CLIENT_RASTER_TILE_QUERY_H_
#define KOB_CLIENT_RASTER_TILE_QUERY_H_

#include <memory>
#include <optional>
#include <vector>

#include "client/raster/tile_source.h"
#include "client/raster/transfer_buffer.h"
#include "client/stream/stream.h"
#include "kob/raster.h"

namespace kob::raster {

// The place of a tile, counted from the raster's first one.
struct TilePlace {
  int64_t band = 0;  // within the selection
  int32_t row = 0, column = 0;
};

// Every place that a query covers, in the order in which its tiles are given out.
class TileOrder {
 public:
  enum Interleave { kAny = -1, kByBand = 0, kByPixel = 1, kByLine = 2 };

  TileOrder() = default;
  TileOrder(int32_t interleave, int64_t bands, const GX_RASCONSTRAINT& part);
  bool is_through() const { return is_through_; }
  const TilePlace& place() const { return at_; }
  void advance();

 private:
  bool next_band();
  bool next_column();
  bool next_row();

  int32_t interleave_ = kByBand;
  int64_t bands_ = 0;
  int32_t minx_ = 0, miny_ = 0, maxx_ = 0, maxy_ = 0;
  TilePlace at_;
  bool is_through_ = false;
};

class TileDecoder;
struct StreamRaster;

class TileQuery {
 public:
  // Takes the place of the query that `state` has. `constraint` is null for the whole raster. The
  // stream must be at a row.
  static int32_t start(Stream& stream, Request& r, GX_RASCONSTRAINT* constraint,
                       StreamRaster& state, const GX_RASTERATTR& raster);
  ~TileQuery();

  // GXE_STREAM_FINISHED behind the last one.
  int32_t next(Stream& stream, Request& r, GX_RASTILEINFO& tile);
  // As the server has it, and where it lies in the band's grid.
  int32_t next_raw(Stream& stream, Request& r, GX_RASTILEINFO& tile);

 private:
  struct Band {
    int32_t id, number;
  };

  explicit TileQuery(StreamRaster& state);
  int32_t open(Stream& stream, Request& r, GX_RASCONSTRAINT* constraint,
               const GX_RASTERATTR& raster);
  int32_t open_old(Stream& stream, Request& r, int32_t raster_id);
  GX_RASCONSTRAINT sent_part(const Request& r) const;
  int32_t choose_places();
  int32_t choose_bands(const GX_RASTERATTR& raster);
  void measure(const GX_RASBANDINFO& band, int32_t level);
  int32_t fetch_block(Stream& stream, Request& r);
  int32_t next_decoded(Stream& stream, Request& r, const GxRasterTile** tile);
  int32_t give(const GxRasterTile& from, GX_RASTILEINFO& tile);
  void give_empty(GX_RASTILEINFO& tile);

  GxRasterBuffer& buffer_;
  GX_RASCONSTRAINT wanted_{};
  std::vector<Band> bands_;
  const GX_RASBANDINFO* chosen_ = nullptr;  // only while it opens
  int32_t first_column_ = 0, first_row_ = 0, across_ = 0, down_ = 0;
  int32_t tile_size_ = 0;
  int32_t largest_ = 0;  // tile as the server has it
  TileOrder order_;
  std::unique_ptr<TileDecoder>& decoder_;  // the stream's
  GxRasterBufferLocal local_;              // for raw tiles
  const GxRasterTile* raw_ = nullptr;      // of them, and nobody has it yet
  const GxRasterTile* held_ = nullptr;     // came, and its place is still ahead
  bool is_last_block_ = false;             // nothing more is to be fetched
  bool has_block_ = false;                 // one waits in the buffer
  int32_t last_count_ = 0;                 // tiles of the block before
  int32_t first_number_ = 0;               // of the band that names tiles with all bands
  int32_t failure_ = 0;                    // of the server, which gives no more blocks
  std::optional<TransferFailure> broken_;  // a tile; those behind it would seem to be in its place
  void* own_pixels_ = nullptr;             // for callers without memory of their own
  size_t own_size_ = 0;
};

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_TILE_QUERY_H_
