/*
 * Sends blocks through one deflating and one inflating handle, with failures in between, to see
 * that each result depends on its own block alone.
 */
#include "base/codec/zip_stream.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string deflated(ZIPC_STREAM* zip, const std::string& block) {
  // Ample for the texts used here, the longest of which has 36 characters.
  std::string out(200, '\0');
  uint32_t size = 200;
  EXPECT_EQ(GXS_deflate(zip, out.data(), &size, block.data(), block.size()), 0);
  out.resize(size);
  return out;
}

// A block without enough room must not leave anything behind for the next one.
TEST(ZipStream, EachBlockIsAStreamOfItsOwn) {
  ZIPC_STREAM *in = nullptr, *out = nullptr;
  ASSERT_EQ(GXS_deflate_init(&in), 0);
  ASSERT_EQ(GXS_inflate_init(&out), 0);
  const std::string block = "a point, a point, a point and a line";
  const std::string packed = deflated(in, block);
  // Too small for any block: a zlib stream spends 6 bytes on header and checksum alone.
  char small[5];
  uint32_t size = sizeof small;
  EXPECT_EQ(GXS_deflate(in, small, &size, block.data(), block.size()), ZIPC_FAILED);
  EXPECT_EQ(size, sizeof small);
  EXPECT_EQ(deflated(in, block), packed);

  std::string unpacked(block.size(), '\0');
  // One byte short, so the failure comes at the very end of the block.
  size = block.size() - 1;
  EXPECT_EQ(GXS_inflate(out, unpacked.data(), &size, packed.data(), packed.size()), ZIPC_FAILED);
  size = block.size();
  EXPECT_EQ(GXS_inflate(out, unpacked.data(), &size, packed.data(), packed.size()), 0);
  EXPECT_EQ(unpacked, block);
  const std::string nothing = deflated(in, "");
  EXPECT_EQ(GXS_inflate(out, unpacked.data(), &size, nothing.data(), nothing.size()), 0);
  EXPECT_EQ(size, 0u);

  EXPECT_EQ(GXS_inflate(in, small, &size, small, 1), ZIPC_WRONG_MODE);
  // The refusal must not free the handle, which the next line still ends.
  EXPECT_EQ(GXS_inflate_end(in), ZIPC_WRONG_MODE);
  EXPECT_EQ(GXS_deflate_end(in), 0);
  EXPECT_EQ(GXS_inflate_end(out), 0);
}

}  // namespace
