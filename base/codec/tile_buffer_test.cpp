/*
 * Checks order, limits and ending of the exchange through a small class that adds the locking and
 * signalling the buffer leaves to its users, with two threads in one test and a single one in the
 * other.
 */
#include "base/codec/tile_buffer.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace {

// Zero means that nothing was thrown; exceptions of other types than int pass through.
int code_of(auto call) {
  try {
    call();
  } catch (int code) {
    return code;
  }
  return 0;
}

class Exchange : public RasterTileBuffer {
 public:
  void send(int row) {
    std::string pixels = std::to_string(row);
    GxRasterTile tile{};
    tile.row = row;
    tile.pixel_data = pixels.data();
    tile.length = static_cast<int>(pixels.size());
    const std::lock_guard guard(mutex);
    waitToAddData();
    putTile(&tile);
    conditions[3].signal();
  }
  void finish(int code = 0) {
    const std::lock_guard guard(mutex);
    setLast(true);
    setError(code);
    conditions[1].signal();
    conditions[3].signal();
  }
  // The pixels of the next tile; nothing after the last.
  std::string receive() {
    const std::lock_guard guard(mutex);
    waitToRemoveData();
    if (isEmpty()) return "";
    const GxRasterTile* tile = getTile();
    conditions[1].signal();
    // The text is copied before the guard unlocks, as the signalled producer may overwrite this
    // place next.
    return {static_cast<const char*>(tile->pixel_data), static_cast<size_t>(tile->length)};
  }
};

TEST(TileBuffer, HandsTilesOverInOrder) {
  Exchange exchange;
  exchange.initialize(4, 3);
  std::thread producer([&] {
    for (int row = 0; row < 1000; ++row) exchange.send(row);
    exchange.finish();
  });
  for (int row = 0; row < 1000; ++row) ASSERT_EQ(exchange.receive(), std::to_string(row));
  EXPECT_EQ(exchange.receive(), "");
  producer.join();
}

TEST(TileBuffer, HasRoomForSoMany) {
  Exchange exchange;
  EXPECT_EQ(code_of([&] { exchange.initialize(4, 0); }), 17);
  exchange.initialize(4, 2);
  exchange.send(1);
  exchange.send(2);
  GxRasterTile tile{};
  EXPECT_EQ(code_of([&] { exchange.putTile(&tile); }), 10);
  const GxRasterTile* taken = exchange.getTile();
  // The place of tile 1 now heads the free list, so 3 lands in it and shows through the old
  // pointer.
  exchange.send(3);
  EXPECT_EQ(taken->row, 3) << "the place is used again";
  EXPECT_EQ(exchange.receive(), "2");
  char pixels[] = "12345";
  tile.pixel_data = pixels;
  tile.length = 5;
  // One place is free here, so the refusal is for 5 bytes against slots of 4.
  EXPECT_EQ(code_of([&] { exchange.putTile(&tile); }), 10) << "too large";
  exchange.send(4);
  exchange.finish(-10);
  // Tiles 3 and 4 fill both places, so only the error lets this return.
  exchange.waitToAddData();
  EXPECT_EQ(exchange.getError(), -10);
}

}  // namespace
