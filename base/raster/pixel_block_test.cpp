/*
 * Checks pixel blocks, blobs and raster attributes by what they hand back. Cells go unpacked into
 * one band and come out again for the whole block and for a window. A block's serialized bytes are
 * then given to other blocks, whole, cut short and altered. Each test makes its own objects, so
 * none depends on another.
 */
#include "base/raster/pixel_block.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/raster/attributes.h"

namespace {

// Turns a thrown int into a result, with 0 for no throw. An exception of another type passes
// through and fails the test.
int32_t thrown(const std::function<void()>& work) try {
  work();
  return 0;
} catch (int code) {
  return code;
}

std::string object_of(const SerializedObject& object) {
  return {static_cast<char*>(object.getObject()), object.getObjectLength()};
}

}  // namespace

TEST(GxPixelBlock, TakesAndGivesCells) {
  for (int32_t type :
       {PixelType::bit1, PixelType::bit4, PixelType::uint8, PixelType::int16, PixelType::real64}) {
    const int32_t bits = type >> 3, size = std::max(bits / 8, 1);
    GxPixelBlock block;
    block.create(2, 5, 3, type);
    std::string cells(15 * size, 0), mask(15, 0);
    // Bytes of at most 12 fit pixels of 4 bits too; those of 1 bit get just 0 or 1.
    for (size_t i = 0; i < cells.size(); ++i)
      cells[i] = static_cast<char>(bits == 1 ? i % 2 : i % 13);
    for (size_t i = 0; i < mask.size(); ++i) mask[i] = i % 4 == 0;
    block.copyUnpackedPixelData(1, cells.data(), 14);  // not all of them
    EXPECT_EQ(static_cast<char*>(block.getPixelData(1))[1], 0);
    block.copyUnpackedPixelData(1, cells.data(), 15);
    block.copyUnpackedMaskData(1, mask.data(), 15);

    std::string out(cells.size(), '?');
    block.copyOutPixelData(1, 0, 0, 4, 2, out.data());
    EXPECT_EQ(out, cells) << type;
    double value = 0;
    PixelType(type).getReadPixelFunc()(static_cast<char*>(block.getPixelData(0)), 7, &value);
    EXPECT_EQ(value, 0);

    // A window of 2 x 2 cells comes packed.
    const int32_t from[] = {6, 7, 11, 12};
    char window[64] = {}, window_mask[8] = {};
    // In rows of 5 cells, the cell at x 1, y 1 has the index 1 * 5 + 1 = 6 and the one below it
    // 11; in the window they are 0 and 2.
    block.copyOutPixelData(1, 1, 1, 2, 2, window);
    block.copyOutMaskData(1, 1, 1, 2, 2, window_mask);
    for (int32_t i = 0; i < 4; ++i) {
      double expected = 0;
      PixelType(type).getReadPixelFunc()(static_cast<char*>(block.getPixelData(1)), from[i],
                                         &expected);
      PixelType(type).getReadPixelFunc()(window, i, &value);
      EXPECT_EQ(value, expected) << type;
      PixelType(PixelType::bit1).getReadPixelFunc()(window_mask, i, &value);
      EXPECT_EQ(value, mask[from[i]]);
    }
    memset(window, '?', sizeof window);
    block.copyOutPixelData(1, 1, 1, 5, 2, window);  // beyond the block
    EXPECT_EQ(window[0], '?');
  }
}

TEST(GxPixelBlock, HasTheBytesOfItsPeers) {
  GxPixelBlock empty;
  // The length counts 21 bytes, 4 for itself, 1 for the flag and 4 * 4 for the numbers; with the 3
  // behind them there are 24.
  EXPECT_EQ(object_of(*empty.serialize()),
            std::string("\0\0\0\25\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\100\0\0\0", 24));
  EXPECT_NE(empty.deserialize(), nullptr);

  GxPixelBlock block;
  block.create(1, 3, 3, PixelType::bit4);
  // 9 cells of 4 bits are 36 bits and need 5 bytes; 9 mask bits need 2. After the 21 bytes ahead
  // of them that makes 28, and 31 with the tail.
  EXPECT_EQ(block.getDataSize(), 5);
  EXPECT_EQ(block.getMaskSize(), 2);
  memcpy(block.getPixelData(0), "\x3C", 1);
  const std::string bytes = object_of(*block.serialize());
  EXPECT_EQ(bytes.size(), 31);
  EXPECT_EQ(Serialize::getSerializedLength(bytes.data()), 28);

  GxPixelBlock received;
  memcpy(received.allocSerializedObject(31)->getObject(), bytes.data(), 31);
  EXPECT_EQ(object_of(*received.serialize()), bytes);  // to be passed on as it came
  GxPixelBlock copy(received);
  ASSERT_EQ(copy.deserialize(), &copy);
  char cells[9];
  copy.copyOutPixelData(0, 0, 0, 2, 2, cells);
  EXPECT_EQ(cells[0], 3);
  EXPECT_EQ(cells[1], 12);
  EXPECT_EQ(GxPixelBlock(copy).getNumBands(), 1);

  // Lengths 28 to 30 lack only bytes without meaning, and must be refused all the same.
  for (int32_t length = 0; length < 31; ++length)
    EXPECT_EQ(GxPixelBlock().deserialize(std::string(bytes, 0, length).data(), length), nullptr);
  for (size_t i = 0; i < bytes.size(); ++i) {
    std::string changed = bytes;
    changed[i] ^= '\x7F';
    // A changed byte may lead to a block, to null or to a code; the call only has to come back.
    thrown([&] { GxPixelBlock().deserialize(changed.data(), 31); });
  }
}

TEST(GxPixelBlock, RefusesBlocksThatCannotBe) {
  GxPixelBlock block;
  EXPECT_EQ(thrown([&] { block.create(1, 0, 5, PixelType::uint8); }), 17);
  EXPECT_EQ(thrown([&] { block.create(9, 1 << 20, 1 << 20, PixelType::real64); }), 2);
  EXPECT_EQ(thrown([&] { block.getPixelType(0); }), 1);
  EXPECT_EQ(block.getPixelData(0), nullptr);
}

TEST(GxRasterBlob, GrowsAndNeverShrinks) {
  EXPECT_EQ(GxRasterBlob(0).get(), nullptr);
  EXPECT_EQ(GxRasterBlob().get()->blob_length, 0);
  GxRasterBlob blob("01234567890123456789", 20);
  // Asking for 10 of 20 bytes leaves the length at 20, and set() replaces just the first 5.
  blob.resize(10);
  char text[] = "abcde";
  blob.set({5, text});
  EXPECT_EQ(std::string(blob.get()->blob_buffer, blob.get()->blob_length), "abcde567890123456789");
  const GxRasterBlob copy(blob);
  EXPECT_NE(copy.getAddr(), blob.getAddr());
  EXPECT_EQ(copy.get()->blob_buffer, copy.getAddr());
  blob.resize(30);
  EXPECT_EQ(std::string(blob.getAddr(), 30), std::string(30, 0));
}

TEST(GxRasterAttr, OwnsItsObjectsAndKnowsWhenItIsEmpty) {
  GxRasterAttr raster;
  raster.pixel_block = new GxPixelBlock;
  raster.raster_blob = new GxRasterBlob(5);
  EXPECT_FALSE(raster.isEmpty());
  // A band of 10 by 1 counts as empty until a callback is set; with one, 1 by 1 does.
  raster.band_width = 10, raster.band_height = 1;
  EXPECT_TRUE(raster.isEmpty());
  raster.block_callback = &raster;
  EXPECT_FALSE(raster.isEmpty());
  raster.band_width = 1;
  EXPECT_TRUE(raster.isEmpty());
}
