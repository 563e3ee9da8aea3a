// Tiles cross a channel in blocks. Threads that compress tiles fill a buffer while another one
// sends the block before; on the other side threads take the tiles of a block apart while the next
// comes.
//
// A block has 12 bytes in front: its status, 1 for the last block, the number of tiles. Each tile
// has 28: length, band, word of the pixel type, number of pixels, row, column, level; and then its
// bytes. On an XDR channel these numbers are big-endian. They go, after the flush of what was
// before,
//
//   within a process     length of all tiles (long), the 12 bytes, all tiles
//   over XDR             the 12 bytes; for each tile its 28 bytes, its bytes
//   to old peers         all numbers as longs, and the bytes of each tile
#ifndef KOB_CLIENT_RASTER_TRANSFER_BUFFER_H_
#define KOB_CLIENT_RASTER_TRANSFER_BUFFER_H_

#include <memory>

#include "base/codec/raster_codec.h"
#include "base/raster/serialize.h"
#include "base/system/thread.h"
#include "client/raster/channel_object.h"
#include "kob/raster.h"

enum {
  RB_FULL = -3001,  // send the block, then put the tile again
  RB_EMPTY = -3002
};

// But for abort, no function takes the mutex. Callers do, around all that threads share; waits need
// it. The conditions: 1 full or given up, 2 room again, 3 received, 5 and 6 sent and to be sent.
class GX_CLASS GxRasterBuffer : public BufferAccessThreaded, public chObject, public Serialize {
 public:
  GxRasterBuffer(int32_t size, CHANLSYS* channel);
  GxRasterBuffer(const GxRasterBuffer&) = delete;
  GxRasterBuffer* duplicate() const { return new GxRasterBuffer(size, channel); }
  int32_t getSize() const { return size; }

  // 0 or RB_FULL, after which the buffer stays full until it is flushed, sent or given up. putTile
  // compresses the tile as its type says.
  int32_t putTile(const GxRasterTile* tile, int32_t width, int32_t height, int32_t quality,
                  bool skip_empty);
  int32_t putTileRaw(const GxRasterTile* tile, bool skip_empty);

  // 0 or RB_EMPTY, which may be thrown instead. The pixels go where the tile's record says; with a
  // raw_length above 0 no more of them than that.
  int32_t getTile(GxRasterTile& tile, bool throw_if_empty, bool consume);
  int32_t getTileRaw(GxRasterTile& tile, bool throw_if_empty);
  void readNextTile(GxRasterTile& tile) { getTile(tile, true, false); }
  void readNextTileHeader(GxRasterTile& tile);

  void allocate();       // else the first use does it
  void send();           // the tiles that were put, from where they are
  void flush();          // makes a copy of them to be sent,
  void sendx();          // and this sends it
  void receive();        // one block
  void reset();          // forgets all tiles
  void beginTransfer();  // after one that may have failed
  void flushAndReset() { flush(), reset(); }

  // Ends the transfer with an error, which the next block tells the peer. The caller holds the
  // mutex and has it no longer then.
  void abort(int32_t code);
  // Empties the buffer for those who wait for room.
  void abort();
  void checkError() const;  // throws the status

  static int32_t getTileHeaderSize() { return kTileHeader; }
  bool checkFull(int32_t needed);

  void waitToAddData() override;
  void waitUntilFull();
  void waitUntilReceived();
  void waitWhileSending();
  void waitUntilSendPending();
  void waitExtra1() override { waitUntilFull(); }
  void waitExtra2() override { waitUntilReceived(); }
  void waitExtra3() override { waitWhileSending(); }
  void waitExtra4() override { waitUntilSendPending(); }

  using BufferAccessThreaded::conditions;
  using BufferAccessThreaded::mutex;

  struct Header {
    int32_t status = 0, last = 0, count = 0;
  };
  Header header;  // of the tiles that are being put or taken
  bool is_received = false;

 private:
  friend class GxRasterBufferLocal;
  static constexpr int32_t kTileHeader = 28;
  enum Form { kInProcess, kXdr, kOld };

  char* area(int32_t index) const {
    return static_cast<char*>(areas.getAddr()) + index * int64_t{size};
  }
  template <class Fill>
  int32_t put(const GxRasterTile* tile, bool skip_empty, Fill&& fill);
  const char* parse(const char* at, int32_t left, GxRasterTile& tile) const;
  const char* parseNext(GxRasterTile& tile, bool throw_if_empty) const;
  void sendArea(char* tiles, int32_t length, const Header& header);
  void receiveTile();
  char* room(int32_t length);

  const int32_t size;  // of each area: tiles to put or take, room for the codec, tiles to send
  const Form form;
  MemBuffer areas;  // at first use
  RasterCodec codec;
  Header sent_header;
  int32_t used = 0, taken = 0;  // bytes of the first area
  int32_t to_send = 0;
  bool is_full = false, is_send_pending = false;
};

// Takes over a block that was received and gives its tiles out, each with a number from 0 to 40,959
// by which they can be put into their order again.
class GX_CLASS GxRasterBufferLocal : public BufferAccessThreaded {
 public:
  // The buffer can receive the next block then, but must neither end nor flush before this one is
  // used up.
  void receive(GxRasterBuffer* buffer);
  // 0 or RB_EMPTY, as above.
  int32_t getTile(GxRasterTile& tile, bool throw_if_empty);
  // Null when there is none. The pixels lie in the block.
  GxRasterTile* nextTile(int32_t* index);
  int32_t getNextIndex() const { return (index + header.count) % kIndexes; }  // after this block

  void waitToAddData() override;
  void waitToRemoveData() override;

  using BufferAccessThreaded::conditions;
  using BufferAccessThreaded::mutex;

  GxRasterBuffer::Header header;

 private:
  static constexpr int32_t kIndexes = 40960;

  const GxRasterBuffer* source = nullptr;
  int32_t at = 0, end = 0;  // in its third area
  GxRasterTile tile{};
  int32_t index = 0;
};

#endif  // KOB_CLIENT_RASTER_TRANSFER_BUFFER_H_
