/*
 * Drives the XDRBUF functions against a File in memory and compares the bytes, statuses and texts
 * with what is expected. The handle gets the File as an opaque pointer, with File::read and
 * File::write as its callbacks, and open sets this up for one direction. What an encoding handle
 * has appended to File::bytes, a decoding handle can read again after next is set back to 0. The
 * File also records the size of each accepted write and can refuse writes, so buffering and failed
 * output show from outside.
 */
#include "base/protocol/xdr_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "tests/support/channel_pair.h"

namespace kob {
namespace {

// A file in memory that hands out its bytes in pieces, as a pipe does.
struct File {
  std::string bytes{};
  size_t next = 0, piece = SIZE_MAX;
  std::vector<size_t> writes{};
  int ends = 0;
  bool is_full = false;

  static int32_t read(void* self, void* to, uint32_t count) {
    File& f = *static_cast<File*>(self);
    // A null buffer moves no bytes: it is counted as an end call and answered with 0.
    if (!to) return ++f.ends, 0;
    // With a piece of 3, a request for 64 bytes gets 3. Once next has reached the end, the part is
    // 0, which tells the reader that the supply is over.
    const size_t part = std::min({size_t{count}, f.piece, f.bytes.size() - f.next});
    std::memcpy(to, f.bytes.data() + f.next, part);
    f.next += part;
    return static_cast<int32_t>(part);
  }
  static int32_t write(void* self, void* from, uint32_t count) {
    File& f = *static_cast<File*>(self);
    // Stands before the check for null, so a full file refuses the end call as well and does not
    // count it.
    if (f.is_full) return -1;
    if (!from) return ++f.ends, 0;
    f.bytes.append(static_cast<char*>(from), count);
    f.writes.push_back(count);
    return static_cast<int32_t>(count);
  }
};

// The default of -64 asks for a buffer of just 64 bytes, so that ordinary values soon overflow it.
XDRBUF* open(File& file, int32_t direction, int32_t size = -64) {
  XDRBUF* h = nullptr;
  EXPECT_EQ(XDRBUF_create(&h, size, direction, &file, File::read, File::write, 0), 0);
  return h;
}

TEST(XdrBuffer, HasTheFormOfTheStandard) {
  File file;
  XDRBUF* h = open(file, XDRBUF_ENCODE);
  int32_t flag = 7, number = -2;
  int16_t small = -3;
  uint32_t natural = 4'000'000'000;
  int64_t large = -5'000'000'000;
  float real = 1.5;
  double lfloat = 0.1;
  char bytes[] = "12345";
  char* text = bytes;
  EXPECT_TRUE(XDRBUF_bool(h, &flag) && XDRBUF_short(h, &small) && XDRBUF_long(h, &number));
  EXPECT_TRUE(XDRBUF_u_long(h, &natural) && XDRBUF_int64(h, &large) && XDRBUF_float(h, &real));
  EXPECT_TRUE(XDRBUF_double(h, &lfloat) && XDRBUF_opaque(h, bytes, 5));
  // The last argument limits what is sent: 3 cuts "12345" to "123", and 0 leaves nothing but a
  // length of zero.
  EXPECT_TRUE(XDRBUF_string(h, &text, 3) && XDRBUF_string(h, &text, 0));
  EXPECT_EQ(XDRBUF_destroy(h), 0);
  EXPECT_EQ(file.ends, 1);
  // The unsigned 4,000,000,000 appears as -294,967,296, the same 32 bits read as signed (less
  // 4,294,967,296). The five opaque bytes are filled up to 8.
  EXPECT_EQ(file.bytes, Bytes()
                            .xdr(1)
                            .xdr(-3)
                            .xdr(-2)
                            .xdr(-294967296)
                            .hyper(-5'000'000'000)
                            .xdr(0x3FC00000)
                            .real(0.1)
                            .text("12345", 8)
                            .xdr_string("123")
                            .xdr(0)
                            .str());
}

// Values and texts larger than the buffer, with the supply in pieces that cut every value.
TEST(XdrBuffer, ReadsWhatItWroteThroughSmallBuffers) {
  File file;
  std::string long_text(150, 'x'), other(63, 'y');
  XDRBUF* h = open(file, XDRBUF_ENCODE);
  for (int64_t i = 0; i < 20; ++i) {
    char *a = long_text.data(), *b = other.data();
    // One round takes 8 + (4 + 152) + 64 = 228 bytes, so it cannot fit into the 64 bytes of the
    // buffer.
    EXPECT_TRUE(XDRBUF_int64(h, &i) && XDRBUF_string(h, &a, 500) && XDRBUF_opaque(h, b, 63));
  }
  EXPECT_EQ(XDRBUF_destroy(h), 0);
  for (size_t piece : {1, 3, 7, 1000}) {
    file.next = 0;
    file.piece = piece;
    h = open(file, XDRBUF_DECODE);
    for (int64_t i = 0, value; i < 20; ++i) {
      // The limit of 150 passed below does not count the terminator, hence 151.
      char room[151];
      char* text = room;
      ASSERT_TRUE(XDRBUF_int64(h, &value));
      EXPECT_EQ(value, i);
      ASSERT_TRUE(XDRBUF_string(h, &text, 150));
      EXPECT_EQ(text, long_text);
      ASSERT_TRUE(XDRBUF_opaque(h, text, 63));
      // The 63 opaque bytes overwrite the start of the text and bring no terminator, so the length
      // must be given.
      EXPECT_EQ(std::string(text, 63), other);
    }
    int32_t more;
    // All 20 rounds are consumed, so one more value has to fail; closing still succeeds.
    EXPECT_FALSE(XDRBUF_long(h, &more));
    EXPECT_EQ(XDRBUF_destroy(h), 0);
  }
}

TEST(XdrBuffer, RefusesATextWithoutRoom) {
  File file{.bytes = Bytes().xdr_string("abcd")};
  XDRBUF* h = open(file, XDRBUF_DECODE);
  char room[4] = "old";
  char* text = room;
  EXPECT_FALSE(XDRBUF_string(h, &text, 3));
  EXPECT_STREQ(text, "");
  XDRBUF_destroy(h);
}

TEST(XdrBuffer, WritesWhenThreeQuartersAreFull) {
  const struct {
    int32_t size;
    size_t first_write;
  } cases[] = {{1, 3072}, {4096, 3072}, {5001, 3756}, {-100, 76}};
  // Each value takes 4 bytes, so the first write is a multiple of 4: three quarters of 100 is 75,
  // reached at 76. A size of 1 behaves like 4,096. With 5,001 the result is 3,756 and not 3,752,
  // which shows that the size is rounded up first.
  for (const auto& [size, first_write] : cases) {
    File file;
    XDRBUF* h = open(file, XDRBUF_ENCODE, size);
    for (int32_t i = 0; file.writes.empty(); ++i) XDRBUF_long(h, &i);
    EXPECT_EQ(file.writes[0], first_write) << size;
    XDRBUF_destroy(h);
  }
  XDRBUF* h;
  // -63 is one short of the 64 bytes that open asks for.
  for (int32_t size : {-63, 0})
    EXPECT_EQ(XDRBUF_create(&h, size, 0, nullptr, File::read, File::write, 0), -66);
}

// Nothing is lost to a disk that was full for a while.
TEST(XdrBuffer, KeepsWhatCouldNotBeWritten) {
  File file{.is_full = true};
  XDRBUF* h = open(file, XDRBUF_ENCODE);
  int32_t value = 1;
  // Succeeds although the file is full, because the value goes no further than the buffer.
  EXPECT_TRUE(XDRBUF_long(h, &value));
  EXPECT_EQ(XDRBUF_destroy(h), GXE_FAILED);
  file.is_full = false;
  // The failed call kept the handle and its bytes, so the same handle can be closed again.
  EXPECT_EQ(XDRBUF_destroy(h), 0);
  EXPECT_EQ(file.bytes, Bytes().xdr(1).str());
}

}  // namespace
}  // namespace kob
