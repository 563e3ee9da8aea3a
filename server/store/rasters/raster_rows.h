// Rasters in rows: stored behind a row that a client writes, told with one that it reads, and their
// tiles in blocks.
//
//   >  column id, attribute record and its objects
//      no pixels:    <  status
//      only bands:   >  the band records  <  status
//      pixels:       <  number of bands, band list
//                    >  block  <  answer  ...  >  last block  <  status
//
// A number of bands below 0, or an answer to a block other than 0, says that pixels are refused;
// behind it an insert has one more number. A status in the last block's header is the client's own
// failure.
#ifndef KOB_SERVER_STORE_RASTERS_RASTER_ROWS_H_
#define KOB_SERVER_STORE_RASTERS_RASTER_ROWS_H_

#include <functional>

#include "kob/raster.h"
#include "server/store/rasters/told_images.h"
#include "server/store/session/session.h"

namespace kob::store {

// Room for tiles in a block. Pages that nobody touches cost nothing.
constexpr int32_t kRasterBufferSize = 16 << 20;

// For a row of a client with a raster, from what stands behind it on the channel. `read` is what
// became of the row on its way here, `write` stores it. Answers the client, and gives the answer.
int32_t take_row_with_raster(Session& s, Cursor& cursor, int32_t read,
                             const std::function<int32_t()>& write);

// For a row of a block: its raster is a blob, which came in the row itself.
int32_t write_row_with_blob(Session& s, Cursor& cursor, const GX_RASTERATTR& value,
                            const std::function<int32_t()>& write);

// What a row tells of its raster, into the record of a row's buffer.
int32_t tell_raster(Session& s, int64_t column, int64_t raster, GX_RASTERATTR* value,
                    ToldImages& told);

// A row of this column gets new pixels. True when they go into the raster `former` that it has: no
// other row has that, too. The session notes it.
bool keeps_raster(Session& s, int64_t column, int64_t former);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_RASTER_ROWS_H_
