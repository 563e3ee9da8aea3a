/*
 * Sends tiles through workers and compares what comes back with what went in. Four threads share a
 * counter of rows and pack and unpack each row they draw; the other tests use a single worker to
 * show that a second putTile blocks until readyForNext, and that unknown pixel types and sizes
 * beyond the room are thrown as integers.
 */
#include "base/codec/codec_worker.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr int kSide = 32, kCount = kSide * kSide, kZipped = 128 << 16 | 1 << 10;  // uint16

GxRasterTile tile_of(std::string& pixels, int row = 0) {
  GxRasterTile tile{};
  tile.row = row;
  tile.pixel_type = kZipped;
  tile.pixel_data = pixels.data();
  tile.length = static_cast<int>(pixels.size());
  tile.num_pixels = kCount;
  tile.raw_length = 2 * kCount;
  return tile;
}

std::string pixels_of(int row) {
  std::string pixels;
  // Both bytes of a pixel get the low byte of its index times the row: row 3 starts 0, 0, 3, 3, 6,
  // 6. The second pixel is the row itself, so no two of the 200 rows look alike and a mix-up
  // between workers shows.
  for (int i = 0; i < 2 * kCount; ++i) pixels += static_cast<char>(i / 2 * row);
  return pixels;
}

std::string bytes(const GxRasterTile* tile) {
  return {static_cast<const char*>(tile->pixel_data), static_cast<size_t>(tile->length)};
}

// Each worker packs and unpacks tiles on a thread of its own, as transfers run them.
struct Shift {
  RasterCodecThreaded* worker;
  std::atomic<int>* next;
  std::atomic<int>* good;
};

void* work(void* argument) {
  const auto& [worker, next, good] = *static_cast<Shift*>(argument);
  // The atomic increment gives each row to one thread only.
  for (int row; (row = (*next)++) < 200;) {
    std::string pixels = pixels_of(row);
    const GxRasterTile tile = tile_of(pixels, row);
    worker->putTile(&tile, kSide, kSide, 0);
    worker->encode();
    GxRasterTile packed = *worker->getTile();
    // The bytes are copied before readyForNext, because the next tile overwrites the worker's
    // output, to which packed still points.
    std::string stored = bytes(&packed);
    worker->readyForNext();
    packed.pixel_data = stored.data();
    worker->putTile(&packed, 0, 0, 0);
    worker->decode();
    *good += stored.size() < pixels.size() && bytes(worker->getTile()) == pixels;
    worker->readyForNext();
  }
  return nullptr;
}

TEST(CodecWorker, SeveralWorkSideBySide) {
  constexpr int kWorkers = 4;
  std::atomic<int> next = 0, good = 0;
  RasterCodecThreaded* workers = RasterCodecThreaded::createArray(kWorkers);
  std::vector<Shift> shifts;
  for (int i = 0; i < kWorkers; ++i) shifts.push_back({&workers[i], &next, &good});
  // Threads start once the vector is full, as its growth would move the Shift that a running
  // thread points to.
  for (Shift& shift : shifts) {
    shift.worker->initialize(RasterCodec::safeZipBufSize(2 * kCount + kCount / 8));
    shift.worker->getThread().create(work, &shift);
  }
  for (int i = 0; i < kWorkers; ++i) workers[i].join();
  EXPECT_EQ(good, 200);
  RasterCodecThreaded::freeArray(workers);
  RasterCodecThreaded::freeArray(RasterCodecThreaded::createArray(0));
}

TEST(CodecWorker, ATileWaitsForTheOneBefore) {
  RasterCodecThreaded worker;
  worker.initialize(3 * kCount);
  std::string pixels = pixels_of(1);
  const GxRasterTile first = tile_of(pixels, 1), second = tile_of(pixels, 2);
  std::atomic<bool> is_in = false;
  worker.putTile(&first, kSide, kSide, 0);
  std::thread other([&] {
    worker.putTile(&second, kSide, kSide, 0);
    is_in = true;
  });
  // Gives the other thread time to reach putTile. If it is slower than that, the check below still
  // holds.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_FALSE(is_in);
  EXPECT_EQ(worker.getTile()->row, 1);
  worker.readyForNext();
  other.join();
  EXPECT_EQ(worker.getTile()->row, 2);
}

// What lay in the buffer would pass for its pixels.
TEST(CodecWorker, RefusesTilesOfAnUnknownKind) {
  RasterCodecThreaded worker;
  worker.initialize(3 * kCount);
  std::string pixels = pixels_of(1);
  GxRasterTile tile = tile_of(pixels);
  worker.putTile(&tile, kSide, kSide, 0);
  worker.encode();
  worker.readyForNext();
  tile.pixel_type = 128 << 16 | 5 << 10;
  // putTile looks at the length alone, so the unknown type gets in and is refused only when it is
  // coded.
  worker.putTile(&tile, kSide, kSide, 0);
  EXPECT_THROW(worker.encode(), int);
  EXPECT_THROW(worker.decode(), int);
  worker.readyForNext();
}

TEST(CodecWorker, RefusesTilesWithoutRoom) {
  RasterCodecThreaded worker;
  worker.initialize(3 * kCount);
  // The room is 3072 bytes, and this is one more.
  std::string large(3 * kCount + 1, 'x'), small(100, 'x');
  GxRasterTile tile = tile_of(large);
  EXPECT_THROW(worker.putTile(&tile, kSide, kSide, 0), int);
  tile = tile_of(small);
  tile.num_pixels = 1 << 30;  // from a damaged block
  // Would wait forever if the refused tile had left the worker busy.
  worker.putTile(&tile, 0, 0, 0);
  EXPECT_THROW(worker.decode(), int);
  worker.readyForNext();

  tile.length = 0;
  worker.putTile(&tile, kSide, kSide, 0);
  worker.encode();
  worker.decode();
  EXPECT_TRUE(worker.isEmptyTile());
  // An empty tile also points into the worker's buffer, not to the caller's pixels.
  EXPECT_NE(worker.getTile()->pixel_data, small.data());
}

}  // namespace
