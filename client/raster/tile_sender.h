// Sends the tiles of a new image behind its row. The thread that writes the row reads the source,
// since callbacks belong to it, and compresses the tiles. Others help it where there is much to do,
// and one sends each full block while the next one fills. A small image needs none of them.
#ifndef KOB_CLIENT_RASTER_TILE_SENDER_H_
#define KOB_CLIENT_RASTER_TILE_SENDER_H_

#include "client/raster/tile_source.h"
#include "client/raster/transfer_buffer.h"

namespace kob::raster {

// The client's half of the exchange around the blocks. Each is answered with a number before the
// next one goes: 0, or why the server takes no more. Then an insert has one number more to read,
// but not behind GXE_RELEASE_UNSUPPORTED.
class BlockExchange : public chObject {
 public:
  BlockExchange(CHANLSYS* channel, GxRasterBuffer& buffer, bool is_insert)
      : chObject(channel), buffer_(buffer), is_insert_(is_insert) {}

  // The block that the buffer has flushed. Throws TransferFailure when the server refuses the one
  // before.
  void send();
  // The last block, with why the transfer failed, or 0. Gives the first failure of both sides.
  // After 0 the answer to it is still to come: it is that to the row.
  int32_t end(int32_t status);
  // The server has refused pixels before the first block.
  void refuse(int32_t status);

 private:
  void take_answer();

  GxRasterBuffer& buffer_;
  const bool is_insert_;
  bool is_answer_due_ = false;
  bool is_over_ = false;
  int32_t refusal_ = 0;
};

// Why a transfer ends, from the exception that is being handled: an application's callback may
// throw anything.
TransferFailure failure_of_exception();

// `quality` as the codec takes it. Whatever it throws, the last block is still to be sent.
void send_tiles(TileSource& source, const GX_RASBANDINFO& band, int32_t quality, bool skips_empty,
                GxRasterBuffer& buffer, BlockExchange& exchange);

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_TILE_SENDER_H_
