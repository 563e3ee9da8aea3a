// What the folder of rasters does for streams. It lies above this one, and sets the functions at
// start.
#ifndef KOB_CLIENT_STREAM_RASTER_ROWS_H_
#define KOB_CLIENT_STREAM_RASTER_ROWS_H_

#include "client/stream/stream.h"
#include "kob/raster.h"

namespace kob {

struct RasterRows {
  // Checks a column with a raster before anything of its row is sent. Why a raster can't be stored
  // stands in the stream's record.
  int32_t (*check)(Stream& stream, Request& r, int16_t column);
  // The pixels or bands behind a row that was sent. After 0 the row's own status is still to come.
  int32_t (*send)(Stream& stream, Request& r, int16_t column);
  // What a fetched row has, into a record of the caller's.
  int32_t (*copy)(Stream& stream, int16_t column, GX_RASTERATTR* target);
};
inline const RasterRows* raster_rows = nullptr;

// The first column that brings a raster, or -1.
int16_t find_raster(const Stream& stream);

// Is there a value in this column of a fetched row, counted from 0? GXE_NULL_VALUE, or why what is
// there can't be read.
int32_t check_value(Stream& stream, int16_t column);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_RASTER_ROWS_H_
