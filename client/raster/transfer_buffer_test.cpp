/*
 * Drives raster buffers from both ends: tiles are put into one, cross a ChannelPair and are taken
 * out of another, straight or through a GxRasterBufferLocal. Put and get answer with a code when
 * the buffer is full or empty, while codec and transfer errors are thrown as ints, which thrown
 * turns back into values to compare. Buffer sizes are picked around the 28 bytes that stand before
 * each tile.
 */
#include "client/raster/transfer_buffer.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>

#include "base/protocol/raster_buffer.h"
#include "base/raster/pixel_type.h"
#include "tests/support/channel_pair.h"

using namespace kob;

namespace {

// 0 means that nothing was thrown. Only an int is caught; another exception passes through to the
// caller.
int32_t thrown(const std::function<void()>& work) try {
  work();
  return 0;
} catch (int code) {
  return code;
}

// The tile points into the string, which must outlive it and keep its size. One count can serve as
// length, num_pixels and raw_length because a uint8 pixel takes one byte. In pixel_type the type
// starts at bit 16 and the codec at bit 10.
GxRasterTile tile_of(std::string& pixels, int32_t row = 0) {
  GxRasterTile tile{};
  tile.band_id = 1;
  tile.row = row;
  tile.pixel_type = PixelType::uint8 << 16 | RasterCodec::kZip << 10;
  tile.pixel_data = pixels.data();
  tile.length = tile.num_pixels = tile.raw_length = static_cast<int32_t>(pixels.size());
  return tile;
}

}  // namespace

TEST(GxRasterBuffer, IsFullWhenATileDoesNotFit) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  GxRasterBuffer buffer(100, pair.client);
  std::string pixels(72, 'x'), none;
  const GxRasterTile tile = tile_of(pixels), empty = tile_of(none);
  EXPECT_EQ(buffer.putTileRaw(&empty, true), 0);
  EXPECT_EQ(buffer.header.count, 0);
  // 28 + 72 is exactly 100, so this tile just fits, and then there is no room even for the 28
  // bytes of a tile without pixels.
  EXPECT_EQ(buffer.putTileRaw(&tile, false), 0);
  EXPECT_EQ(buffer.putTileRaw(&empty, false), RB_FULL);
  buffer.reset();
  EXPECT_EQ(buffer.putTileRaw(&empty, false), RB_FULL);  // until it was sent
  buffer.abort();
  EXPECT_EQ(buffer.putTileRaw(&empty, false), 0);
}

TEST(GxRasterBuffer, TellsATileThatGrowsFromOneThatCantBeCoded) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  std::string noise(200, 0);
  for (size_t i = 0; i < noise.size(); ++i) noise[i] = static_cast<char>(i * i * 97 >> 3 ^ i * 31);
  // Leaves room only for a tile that zip does not make longer than its 200 bytes. The noise hardly
  // repeats, so it grows.
  GxRasterBuffer buffer(28 + 200, pair.client);
  GxRasterTile tile = tile_of(noise);
  EXPECT_EQ(buffer.putTile(&tile, 10, 20, 0, false), RB_FULL);
  buffer.abort();
  // An unknown codec has to throw: a caller that got RB_FULL would send the block and put the same
  // tile again, without end.
  tile.pixel_type = PixelType::uint8 << 16 | 5 << 10;
  EXPECT_EQ(thrown([&] { buffer.putTile(&tile, 10, 20, 0, false); }), RasterCodec::kFailed);
}

TEST(GxRasterBuffer, TilesCrossAsThePeerReadsThem) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    for (const Releases& releases : {Releases{}, Releases{91999, 89100}}) {
      ChannelPair pair(kind, releases);
      GxRasterBuffer out(3000, pair.client), in(3000, pair.server);
      std::string first(900, 'a'), second(900, 'b'), none;
      const GxRasterTile tiles[] = {tile_of(first, 0), tile_of(second, 1), tile_of(none, 2)};
      for (const GxRasterTile& tile : tiles) ASSERT_EQ(out.putTile(&tile, 30, 30, 0, false), 0);
      out.header.last = 1;
      // The flushed tiles wait for sendx in a copy, so the tile put next starts a new block, which
      // goes out with send below.
      out.flushAndReset();
      ASSERT_EQ(out.putTileRaw(&tiles[1], false), 0);  // while the others are sent
      const auto send = [&](auto work) { return [&, work] { return thrown([&] { work(); }); }; };
      ASSERT_EQ(pair.exchange(send([&] { out.sendx(); }), send([&] { in.receive(); })), 0);
      EXPECT_EQ(in.header.last, 1);
      ASSERT_EQ(in.header.count, 3);

      // The next block comes while this one is taken apart.
      GxRasterBufferLocal local;
      local.receive(&in);
      ASSERT_EQ(pair.exchange(send([&] { out.send(); }), send([&] { in.receive(); })), 0);
      int32_t index = -1;
      // The block starts at index 0 and has 3 tiles, so the following one starts at 3.
      EXPECT_EQ(local.getNextIndex(), 3);
      for (int32_t row : {0, 1, 2}) {
        const GxRasterTile* tile = local.nextTile(&index);
        ASSERT_NE(tile, nullptr);
        EXPECT_EQ(index, row);
        EXPECT_EQ(tile->row, row);
        EXPECT_EQ(tile->num_pixels, row < 2 ? 900 : 0);
      }
      EXPECT_EQ(local.nextTile(&index), nullptr);

      std::string pixels(900, 0);
      GxRasterTile tile = tile_of(pixels);
      EXPECT_EQ(in.getTileRaw(tile, false), 0);
      EXPECT_EQ(pixels, second);
      EXPECT_EQ(in.getTileRaw(tile, false), RB_EMPTY);
      EXPECT_EQ(thrown([&] { in.readNextTile(tile); }), RB_EMPTY);
    }
  }
}

TEST(GxRasterBuffer, DecodesWhatItReceived) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  GxRasterBuffer buffer(3000, pair.client);
  std::string pixels(900, 'a'), read(1100, 0);
  const GxRasterTile tile = tile_of(pixels);
  ASSERT_EQ(buffer.putTile(&tile, 30, 30, 0, false), 0);
  GxRasterTile result = tile_of(read);
  // readNextTile does not consume, so the second round must decode the same tile again.
  for (int32_t i = 0; i < 2; ++i) {
    buffer.readNextTile(result);
    EXPECT_EQ(result.length, 900);
    EXPECT_EQ(read.substr(0, 900), pixels);
  }
  result.raw_length = 899;  // too small for what the peer sent
  // Although this call asks to consume, the failure must leave the tile in place: the next call,
  // with room for 900, still gets it.
  EXPECT_EQ(thrown([&] { buffer.getTile(result, false, true); }), RasterCodec::kFailed);
  result.raw_length = 900;
  EXPECT_EQ(buffer.getTile(result, false, true), 0);
  EXPECT_EQ(buffer.getTile(result, false, true), RB_EMPTY);
}

TEST(GxRasterBuffer, RefusesBlocksThatAreTooLarge) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    ChannelPair pair(kind);
    GxRasterBuffer out(3000, pair.client), in(500, pair.server);
    std::string pixels(900, 'a');
    const GxRasterTile tile = tile_of(pixels);
    // The tile takes 28 + 900 = 928 bytes, which fit the sender's 3000 but not the receiver's 500.
    ASSERT_EQ(out.putTileRaw(&tile, false), 0);
    EXPECT_EQ(pair.exchange([&] { return thrown([&] { out.send(); }); },
                            [&] { return thrown([&] { in.receive(); }); }),
              GXE_NETWORK_IO);
  }
}

TEST(GxRasterBuffer, WakesThoseWhoWait) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  GxRasterBuffer buffer(100, pair.client);
  std::thread writer([&] {
    buffer.mutex.lock();
    buffer.waitUntilFull();
    buffer.mutex.unlock();
  });
  // Either thread may get the mutex first: the writer is woken by abort, or finds the buffer
  // already given up. As abort lets go of the mutex, there is no unlock here, and join can finish.
  buffer.mutex.lock();
  buffer.abort(-5);
  writer.join();
  EXPECT_EQ(thrown([&] { buffer.checkError(); }), -5);
  std::unique_ptr<GxRasterBuffer> other(buffer.duplicate());
  EXPECT_EQ(other->getSize(), 100);
}

TEST(RasterBuffer, StreamsHaveOne) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  GxRasterBuffer* buffer = nullptr;
  ASSERT_EQ(RB_init(&buffer, 5000, pair.client), 0);
  EXPECT_EQ(RB_get_buffer_size(buffer), 5000);
  RB_reset(buffer);
  RB_free(&buffer);
  EXPECT_EQ(buffer, nullptr);
}
