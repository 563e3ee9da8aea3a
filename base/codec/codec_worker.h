// One of the workers that code the tiles of a raster side by side. Its thread puts a tile in, codes
// it, takes the result and gives the place free, over and over; whoever puts the next tile in waits
// until then. Failures are thrown as integers, those of RasterCodec and MemBuffer among them.
#ifndef KOB_BASE_CODEC_CODEC_WORKER_H_
#define KOB_BASE_CODEC_CODEC_WORKER_H_

#include <memory>

#include "base/codec/raster_codec.h"
#include "base/system/mem_buffer.h"
#include "base/system/thread.h"
#include "kob/raster.h"

class GX_CLASS RasterCodecThreaded : public BufferAccessThreaded {
 public:
  enum { kNoRoom = 10 };

  // Null without memory.
  static RasterCodecThreaded* createArray(int n);
  static void freeArray(RasterCodecThreaded* array) { delete[] array; }

  // `size` is the room for a tile, decoded or not: RasterCodec::encodedRoom.
  // reset only ever makes the room larger.
  void initialize(int size);
  void reset(int size);

  // Copies the tile, once the one before is gone. Throws kNoRoom for one that is too large.
  // Decoding needs no width, height and quality.
  void putTile(const GxRasterTile* tile, int width, int height, int quality);
  // An empty tile stays as it is.
  void encode();
  void decode();
  // Valid until readyForNext, which must come also after a failure.
  const GxRasterTile* getTile();
  void readyForNext();

  bool isEmptyTile() const { return tile.length == 0; }
  SystemThread& getThread() { return thread; }
  // Before the end of the worker: it does not wait for its thread by itself.
  void join() { thread.join(); }
  void waitToAddData() override;

 private:
  SystemThread thread;
  GxRasterTile tile{};
  std::unique_ptr<RasterCodec> codec;
  MemBuffer buffer;  // input, output and scratch, one after the other
  int partSize = 0;
  int width = 0, height = 0, quality = 0;
  bool busy = false;
  char *input = nullptr, *output = nullptr, *scratch = nullptr;
};

#endif  // KOB_BASE_CODEC_CODEC_WORKER_H_
