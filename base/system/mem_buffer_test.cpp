#include "base/system/mem_buffer.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

int thrown_by(MemBuffer& buffer, uint64_t size) {
  try {
    buffer.alloc(size);
  } catch (int code) {
    return code;
  }
  return 0;
}

TEST(MemBuffer, KeepsContentsAcrossSizesAndKindsOfMemory) {
  MemBuffer buffer;
  for (uint64_t size : {50u, 100u, 8191u, 8192u, 100000u, 50u}) {
    std::memset(buffer.resize(size), 0, 0);
    if (size == 50 && buffer.getLength() == 50) std::memcpy(buffer.getAddr(), "kept", 4);
    EXPECT_EQ(std::memcmp(buffer.getAddr(), "kept", 4), 0);
    EXPECT_EQ(buffer.getLength(), size);
  }
  EXPECT_EQ(thrown_by(buffer, 0), 17);
  EXPECT_EQ(buffer.getLength(), 50u);
  EXPECT_EQ(thrown_by(buffer, uint64_t{1} << 60), 2);
  EXPECT_EQ(buffer.getAddr(), nullptr);
}

TEST(MemBuffer, CopiesShareTheirBlock) {
  MemBuffer copy;
  {
    MemBuffer buffer;
    std::memcpy(buffer.alloc(10), "shared", 7);
    copy = buffer;
  }
  EXPECT_STREQ(static_cast<char*>(copy.getAddr()), "shared");
  EXPECT_EQ(MemBuffer::bufferFree(nullptr, 0), 0);
  EXPECT_EQ(MemBuffer::bufferFree(&copy, 0), 3);
}

TEST(LinkedBuffer, TakesPiecesFromTheFirstBlockWithRoom) {
  GxLinkedBuffer buffer;
  char* large = static_cast<char*>(buffer.alloc(10000));
  char* small = static_cast<char*>(buffer.alloc(100));
  EXPECT_EQ(buffer.alloc(8000), small + 100);
  buffer.reset();
  EXPECT_EQ(buffer.alloc(1), large);
}

}  // namespace
