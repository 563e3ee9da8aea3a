/*
 * Checks the XDRMEM functions on a small stream over a string. Values are written, the bytes up to
 * the stream's position are compared, and then the position goes back to 0 to read the same bytes.
 * Other cases run out of memory or offer a shape too few points.
 */
#include "base/protocol/xdr_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "base/geometry/tq.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

// The stream points into bytes, so a Memory must stay where it was built: a copy's stream would
// still use the first one's string.
struct Memory {
  explicit Memory(u_int size = 400) : bytes(size, '#') {
    xdrmem_create(&xdr, bytes.data(), size, XDR_ENCODE);
  }
  // Cut at the stream's position, so the '#' filling behind it does not count.
  std::string written() { return bytes.substr(0, xdr_getpos(&xdr)); }

  std::string bytes;
  XDR xdr;
};

TEST(XdrMemory, CodesTextsAndBlocks) {
  Memory memory;
  XDR* xdr = &memory.xdr;
  const char uuid[] = "{01234567-0123-0123-0123-0123456789AB}";
  EXPECT_EQ(XDRMEM_write_string(xdr, 2, u"a\uFF21"), 0);
  EXPECT_EQ(XDRMEM_write_block(xdr, "12345", 5), 0);
  EXPECT_EQ(XDRMEM_write_astring(xdr, "abc"), 0);
  EXPECT_EQ(XDRMEM_write_uuid(xdr, uuid), 0);
  // The unit 0xFF21 is widened with its sign, and the uuid's 38 characters are filled up to 40.
  EXPECT_EQ(
      memory.written(),
      Bytes().xdr('a').xdr(0xFFFFFF21).text("12345", 8).xdr_string("abc").text(uuid, 40).str());
  xdr_setpos(xdr, 0);
  WChar units[2];
  // The block has no room for the three filling bytes, which the reader has to skip.
  char block[5], text[4097];
  EXPECT_EQ(XDRMEM_read_string(xdr, 2, units), 0);
  EXPECT_EQ(TextView(units, 2), u"a\uFF21");
  EXPECT_EQ(XDRMEM_read_block(xdr, block, 5), 0);
  EXPECT_EQ(XDRMEM_read_astring(xdr, text), 0);
  EXPECT_STREQ(text, "abc");
  EXPECT_EQ(XDRMEM_read_uuid(xdr, text), 0);
  EXPECT_STREQ(text, uuid);
}

TEST(XdrMemory, FailsWhereTheMemoryEnds) {
  // The long takes 4 of the 6 bytes. A short needs 4 as well and finds 2; the int64 needs 8.
  Memory memory(6);
  int64_t value;
  EXPECT_EQ(XDRMEM_write_long(&memory.xdr, 1), 0);
  EXPECT_EQ(XDRMEM_write_short(&memory.xdr, 1), GXE_FAILED);
  xdr_setpos(&memory.xdr, 0);
  EXPECT_EQ(XDRMEM_read_int64(&memory.xdr, &value), GXE_FAILED);
}

// A reader's arrays are its own: more points than they hold must not be written.
TEST(XdrMemory, ReadsAShapeIntoTheArraysItHas) {
  GX_SYSTEM_POINT points[2] = {{1, 2}, {3, 4}};
  int64_t z[2] = {5, 6};
  GX_SHAPE line{};
  line.num_points = 2;
  line.entity_type = GX_LINE;
  line.points = points;
  line.z = z;
  Memory memory;
  ASSERT_EQ(XDRMEM_feature(&line, &memory.xdr), 0);

  GX_SYSTEM_POINT room[2] = {};
  // The line has no measures, so the nines must turn into zeros.
  int64_t z_room[2] = {}, m_room[2] = {9, 9};
  GX_SHAPE read{};
  read.points = room;
  read.z = z_room;
  read.m = m_room;
  // The first pass has room for one point and must leave the position at 0 and num_points at 0;
  // the second reads the same bytes with enough room.
  for (int32_t allocated : {1, 2}) {
    read.allocated_points = allocated;
    xdr_setpos(&memory.xdr, 0);
    // XDRMEM_feature takes its direction from here and does not set it.
    memory.xdr.x_op = XDR_DECODE;
    EXPECT_EQ(XDRMEM_feature(&read, &memory.xdr), allocated == 2 ? 0 : GXE_FAILED);
    EXPECT_EQ(xdr_getpos(&memory.xdr) == 0, allocated == 1);
    EXPECT_EQ(read.num_points, allocated == 2 ? 2 : 0);
  }
  EXPECT_EQ(read.points, room);
  EXPECT_EQ(room[1].y, 4);
  EXPECT_EQ(z_room[1], 6);
  EXPECT_EQ(m_room[1], 0);
}

}  // namespace
}  // namespace kob
