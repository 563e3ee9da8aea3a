// What a stream has for its rasters: the buffer in which tiles cross, and the query for tiles of
// the row that it has fetched.
#ifndef KOB_CLIENT_RASTER_STREAM_RASTER_H_
#define KOB_CLIENT_RASTER_STREAM_RASTER_H_

#include "client/raster/tile_query.h"
#include "client/raster/tile_source.h"
#include "client/raster/transfer_buffer.h"
#include "client/stream/stream.h"

namespace kob::raster {

struct StreamRaster : RasterState {
  StreamRaster(int32_t size, CHANLSYS* channel);
  ~StreamRaster() override;

  void end_query() override;

  GxRasterBuffer buffer;
  std::unique_ptr<TileDecoder> decoder;  // for all queries on the present row
  std::unique_ptr<TileQuery> query;      // started on the present row
};

// Made at first use. GXE_RASTER_BUFFER_TOO_SMALL from a server that told no room for tiles.
int32_t open_raster(Stream& stream, Request& r, StreamRaster** state);

// Puts the text of a failure into the stream's record, and gives its status.
int32_t refuse(Stream& stream, const TransferFailure& failure);

// The id of the raster column to which a row's raster belongs. Rows of some queries come without
// it.
int32_t column_of(const Stream& stream, int16_t column, const GX_RASTERATTR& raster);

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_STREAM_RASTER_H_
