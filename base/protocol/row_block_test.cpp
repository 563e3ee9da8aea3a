/*
 * Takes rows through blocks and channels and checks what comes out at the other end. The usual
 * path is fill() into a Row, SB_put_row and SB_put_blob into a sending Block, an exchange over a
 * ChannelPair, then SB_get_row and SB_get_blob from a receiving Block in the same order. The
 * RowTransfer tests go without a block and write a row or a large object straight to the channel.
 * The rest feed in what doesn't fit, can't travel or was damaged, and look at the status and at
 * what is left behind. Many tests run once per packing, since the two code their bytes by
 * different paths.
 */
#include "base/protocol/row_block.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <random>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/primitives.h"
#include "base/protocol/row_transfer.h"
#include "kob/date.h"
#include "kob/xml.h"
#include "tests/support/channel_pair.h"

using namespace kob;

namespace {

// A row of every type that needs no library of its own.
struct Row : GX_STREAM_ROW {
  explicit Row(std::vector<std::pair<int32_t, int32_t>> types) : GX_STREAM_ROW{} {
    for (auto [type, size] : types) {
      GX_COLUMN_DEF column{};
      column.kob_type = type;
      column.size = size;
      // All definitions have to be in before `columns` takes their address below, because a
      // growing vector moves its elements.
      definitions.push_back(column);
    }
    columns = definitions.data();
    num_columns = static_cast<int16_t>(definitions.size());
    EXPECT_EQ(GXS_allocate_row_pointers(this, 0), 0);
    // Large objects count as present too, though no value is set for them here. That is why a row
    // of kTypes is answered with SB_OBJECTS_FOLLOW.
    std::fill_n(indicators, num_columns, GX_VALUE_PRESENT);
  }
  ~Row() { GXS_free_row_pointers(this); }
  // A copy would point into the definitions of the first row, and both destructors would free the
  // same pointers.
  Row(const Row&) = delete;

  // The size of T decides how many bytes are written, so T must be the type that the column holds.
  // set(0, -7) would deduce int and write four bytes into a column of two, hence set<int16_t>.
  template <class T>
  void set(int16_t column, T value) {
    memcpy(values[column], &value, sizeof value);
  }
  template <class T>
  T get(int16_t column) const {
    T value;
    memcpy(&value, values[column], sizeof value);
    return value;
  }
  // Copies the terminating zero as well: the six characters of "Zürich" take 2 * 6 + 2 = 14 bytes.
  // Nothing here checks that the column has that much room.
  void set_text(int16_t column, const std::u16string& text) {
    memcpy(values[column], text.c_str(), 2 * text.size() + 2);
  }
  std::u16string text(int16_t column) const { return static_cast<WChar*>(values[column]); }
  GX_SHAPE* shape(int16_t column) const { return static_cast<GX_SHAPE*>(values[column]); }

  // `columns` points into this vector. Tests may change a type in place, and the library sees it,
  // but adding a column after the constructor could leave `columns` dangling.
  std::vector<GX_COLUMN_DEF> definitions;
};

// Owns a block for the length of a scope and converts to the pointer that the SB_ functions take.
// The constructor uses EXPECT because gtest's ASSERT macros return from the function, which a
// constructor can't do.
struct Block {
  Block(uint16_t type, int32_t size, int32_t packing, CHANLSYS* channel) {
    EXPECT_EQ(SB_init(type, 0, size, 0, packing, channel, &block), 0);
  }
  ~Block() { SB_free(block); }
  operator SB_BUFFER*() const { return block; }
  SB_BUFFER* block = nullptr;
};

// fill(), expect_filled() and the tests name these columns by their index, such as 5 and 11 for
// the large objects, 7 for the shape and 14 for the null. A new type belongs at the end, or those
// numbers have to move with it.
const std::vector<std::pair<int32_t, int32_t>> kTypes = {
    {GX_INT16_TYPE, 0},    {GX_INT32_TYPE, 0},   {GX_FLOAT32_TYPE, 0}, {GX_FLOAT64_TYPE, 0},
    {GX_STRING_TYPE, 20},  {GX_BLOB_TYPE, 0},    {GX_DATE_TYPE, 0},    {GX_SHAPE_TYPE, 0},
    {GX_XML_TYPE, 0},      {GX_INT64_TYPE, 0},   {GX_UUID_TYPE, 0},    {GX_CLOB_TYPE, 0},
    {GX_NSTRING_TYPE, 20}, {GX_TIMESTAMP_TZ, 0}, {GX_INT32_TYPE, 0}};

const std::u16string kUuid = u"{01234567-89AB-CDEF-0123-456789ABCDEF}";
char kDocument[] = "<a>text</a>";

// Can be called again for the same row, which then differs only in the id of its shape. Columns 5
// and 11 are left out, as their bytes go separately through SB_put_blob.
void fill(Row& row, int64_t id) {
  row.set<int16_t>(0, -7);
  row.set<int32_t>(1, 70000);
  row.set<float>(2, 1.5f);
  row.set<double>(3, -2.25);
  row.set_text(4, u"Zürich");
  row.set<double>(6, 45000.75);
  GX_SHAPE* shape = row.shape(7);
  // Only the first call builds and compresses the point. Later calls find it compressed and would
  // otherwise allocate the points anew.
  if (!shape->compressed) {
    shape->num_points = 1;
    shape->entity_type = GX_POINT_SHAPE;
    shape->points = static_cast<GX_SYSTEM_POINT*>(calloc(1, sizeof(GX_SYSTEM_POINT)));
    shape->points[0] = {3, 4};
    shape->allocated_points = 1;
    ASSERT_EQ(GXS_feature_compress(shape, 0), 0);
  }
  shape->feature_id = id;
  // The length is 12: eleven characters and the terminating zero, which travels as part of the
  // document. Only the pointer to kDocument goes into the row, not the text.
  row.set(8, GX_XMLDOC{{}, 0, sizeof kDocument, 0, kDocument});
  // Needs more than 32 bits, so a value cut to half its width would show.
  row.set<int64_t>(9, int64_t{1} << 40);
  row.set_text(10, kUuid);
  row.set_text(12, u"");
  row.set(13, GX_DBTIMESTAMPTZINFO{{}, 12.5, -3, -30});
  // Column 14 has the same type as column 1, so the two differ in the indicator and not in the
  // type.
  row.indicators[14] = GX_VALUE_NULL;
}

void expect_filled(const Row& row, int64_t id) {
  EXPECT_EQ(row.get<int16_t>(0), -7);
  EXPECT_EQ(row.get<int32_t>(1), 70000);
  EXPECT_EQ(row.get<float>(2), 1.5f);
  EXPECT_EQ(row.get<double>(3), -2.25);
  EXPECT_EQ(row.text(4), u"Zürich");
  EXPECT_NEAR(row.get<double>(6), 45000.75, 1e-9);
  EXPECT_EQ(row.shape(7)->feature_id, id);
  EXPECT_EQ(row.shape(7)->num_points, 1);
  EXPECT_GT(GXS_get_compressed_buffer_size(row.shape(7)), 0);
  const auto document = row.get<GX_XMLDOC>(8);
  // Compares by length, since the zero at the end is part of what has to arrive.
  EXPECT_EQ(std::string(document.text, document.length), std::string(kDocument, sizeof kDocument));
  EXPECT_EQ(row.get<int64_t>(9), int64_t{1} << 40);
  EXPECT_EQ(row.text(10), kUuid);
  EXPECT_EQ(row.text(12), u"");
  EXPECT_EQ(row.get<GX_DBTIMESTAMPTZINFO>(13).timestamp, 12.5);
  EXPECT_EQ(row.get<GX_DBTIMESTAMPTZINFO>(13).offset_minutes, -30);
  EXPECT_EQ(row.indicators[14], GX_VALUE_NULL);
}

}  // namespace

TEST(RowBlock, CarriesEveryTypeInBothPackings) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    for (int32_t dates_in_parts : {0, 1}) {
      ChannelPair pair(packing == SB_XDR ? CH_KIND_XDR : CH_KIND_IN_PROCESS);
      Block out(SB_SEND, 10000, packing, pair.client), in(SB_RECEIVE, 10000, packing, pair.server);
      Row source(kTypes), target(kTypes);
      source.dates_in_parts = target.dates_in_parts = dates_in_parts;
      // Two rows in one block, told apart by the id of their shape, show that each is read from
      // where the one before it ended, large objects included.
      for (int64_t id : {5, 6}) {
        fill(source, id);
        ASSERT_EQ(SB_put_row(&source, 0, out, 0), SB_OBJECTS_FOLLOW);
        ASSERT_EQ(SB_put_blob(5, "bytes", 5, 3, out), 0);
        // Column 11 gets its value in two calls, the first of them empty. The reader must see one
        // object, "abc".
        ASSERT_EQ(SB_put_blob(0, nullptr, 11, 2, out), 0);
        ASSERT_EQ(SB_put_blob(3, "abc", 11, 3, out), 0);
      }
      // Has to come before the block is sent. With it, a block whose rows are used up answers
      // GXE_STREAM_FINISHED below; without it, check_receive() would give SB_USED_UP.
      SB_set_last_buffer(out);
      ASSERT_EQ(pair.exchange([&] { return SB_send_buffer(pair.client, out); },
                              [&] { return SB_receive_buffer(pair.server, in); }),
                0);
      for (int64_t id : {5, 6}) {
        ASSERT_EQ(SB_get_row(in, &target), 0);
        expect_filled(target, id);
        GX_BLOB_INFO blob{};
        EXPECT_EQ(SB_get_blob(in, &target, 5, &blob), 0);
        EXPECT_EQ(std::string(blob.blob_buffer, blob.blob_length), "bytes");
        // The same GX_BLOB_INFO serves again, and "abc" replaces "bytes" instead of following it.
        // So a single free() at the end of the loop is enough.
        EXPECT_EQ(SB_get_blob(in, &target, 11, &blob), 0);
        EXPECT_EQ(std::string(blob.blob_buffer, blob.blob_length), "abc");
        EXPECT_EQ(SB_get_blob(in, &target, 1, &blob), GXE_WRONG_COLUMN_TYPE);
        // Column 14 is no large object either, yet the answer differs from that for column 1: a
        // null is reported before a wrong type.
        EXPECT_EQ(SB_get_blob(in, &target, 14, &blob), GXE_NULL_VALUE);
        free(blob.blob_buffer);
      }
      EXPECT_EQ(SB_get_row(in, &target), GXE_STREAM_FINISHED);
    }
  }
}

TEST(RowBlock, RowsThatDoNotFitLeaveItAsItWas) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Block block(SB_SEND, 60, packing, pair.client);
    Row row({{GX_STRING_TYPE, 100}});
    row.set_text(0, u"abc");
    // The column could hold 100 characters, more than the block has bytes. The row still goes in,
    // because the room is reckoned from the text that is there.
    ASSERT_EQ(SB_put_row(&row, 0, block, 0), 0);
    const int32_t used = SB_get_bytes_used(block);
    row.set_text(0, std::u16string(100, u'x'));
    // A hundred characters can't fit into 60 bytes. As the block already holds a row, full()
    // answers SB_FULL and the row can go into the next block.
    EXPECT_EQ(SB_put_row(&row, 0, block, 0), SB_FULL);
    EXPECT_EQ(SB_get_bytes_used(block), used);
    EXPECT_FALSE(SB_is_out_of_band(block));
    EXPECT_EQ(SB_put_row(&row, 1, block, 0), SB_FULL);
    // Now the block is empty, so no other block of this size would do better. The same row gets
    // SB_OUT_OF_BAND, and the block is marked so that the reader learns of it.
    SB_reset(block);
    EXPECT_EQ(SB_put_row(&row, 0, block, 0), SB_OUT_OF_BAND);
    EXPECT_TRUE(SB_is_out_of_band(block));
  }
}

TEST(RowBlock, ALargeObjectThatDoesNotFitIsMissingOrCut) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    for (bool cut : {false, true}) {
      ChannelPair pair(CH_KIND_IN_PROCESS);
      Block out(SB_SEND, 64, packing, pair.client), in(SB_RECEIVE, 64, packing, pair.server);
      Row row({{GX_BLOB_TYPE, 0}, {GX_BLOB_TYPE, 0}}), read({{GX_BLOB_TYPE, 0}, {GX_BLOB_TYPE, 0}});
      ASSERT_EQ(SB_put_row(&row, 0, out, 0), SB_OBJECTS_FOLLOW);
      ASSERT_EQ(SB_put_blob(4, "abcd", 0, 3, out), 0);
      const std::string large(100, 'x');
      if (cut) {
        ASSERT_EQ(SB_put_blob(8, large.data(), 1, 2, out), 0);
      }
      // More than the whole block of 64 bytes. The refusal must leave the row and the objects
      // before it fit to be sent.
      ASSERT_EQ(SB_put_blob(100, large.data(), 1, 3, out), SB_FULL);
      // What comes behind a cut would lie between the objects.
      if (cut) EXPECT_EQ(SB_put_blob(1, "x", 1, 2, out), GXE_FAILED);
      ASSERT_EQ(pair.exchange([&] { return SB_send_buffer(pair.client, out); },
                              [&] { return SB_receive_buffer(pair.server, in); }),
                0);
      ASSERT_EQ(SB_get_row(in, &read), 0);
      GX_BLOB_INFO blob{};
      EXPECT_EQ(SB_get_blob(in, &read, 0, &blob), 0);
      EXPECT_EQ(std::string(blob.blob_buffer, blob.blob_length), "abcd");
      EXPECT_EQ(SB_get_blob(in, &read, 1, &blob), SB_NOT_IN_BLOCK);
      // `blob` still has the length 4 of column 0, so the 0 shows that the length is set even if
      // nothing of the object came. After a cut, the reader gets the 8 bytes that are there along
      // with SB_NOT_IN_BLOCK.
      EXPECT_EQ(blob.blob_length, cut ? 8 : 0);
      free(blob.blob_buffer);
    }
  }
}

// Databases don't keep to the sizes of columns.
TEST(RowBlock, TextsCanBeLongerThanTheirColumn) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Block out(SB_SEND, 9000, packing, pair.client), in(SB_RECEIVE, 9000, packing, pair.server);
    Row row({{GX_STRING_TYPE, 1000}}), read({{GX_STRING_TYPE, 10}});
    // The order matters: one reading row has to grow from 100 to 1000 characters and then take 3,
    // where nothing of the longer text may remain behind the new end.
    for (const size_t length : {100, 1000, 3, 21, 500}) {
      // Otherwise the new row would go behind the one already sent, and the reader would get the
      // old one first.
      SB_reset(out);
      const std::u16string text(length, u'x');
      row.set_text(0, text);
      ASSERT_EQ(SB_put_row(&row, 0, out, 0), 0);
      ASSERT_EQ(pair.exchange([&] { return SB_send_buffer(pair.client, out); },
                              [&] { return SB_receive_buffer(pair.server, in); }),
                0);
      ASSERT_EQ(SB_get_row(in, &read), 0);
      // Looks the pointer up after each row, since a text that needs more room can get other
      // memory.
      EXPECT_EQ(static_cast<const WChar*>(read.values[0]), text);
    }
  }
}

TEST(RowBlock, RefusesBlocksOfBrokenPeers) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Block out(SB_SEND, 1000, packing, pair.client), in(SB_RECEIVE, 1000, packing, pair.server);
    const auto send = [&] { return SB_send_buffer(pair.client, out); };
    // A length that reaches past the end.
    Row number({{GX_INT32_TYPE, 0}});
    // The number is written as an integer and read back as the length in front of a document, text
    // or large object. Nothing follows it, so even 3 reaches past the end, and -1 must not pass as
    // a small length. For a large object, too, SB_get_row itself has to notice.
    for (int32_t length : {1000000, 3, -1}) {
      for (int32_t type : {GX_XML_TYPE, GX_STRING_TYPE, GX_BLOB_TYPE}) {
        SB_reset(out);
        number.set(0, length);
        ASSERT_EQ(SB_put_row(&number, 0, out, 0), 0);
        ASSERT_EQ(pair.exchange(send, [&] { return SB_receive_buffer(pair.server, in); }), 0);
        Row other({{type, 10}});
        EXPECT_EQ(SB_get_row(in, &other), GXE_NETWORK_IO) << type << " " << length;
      }
    }
  }
}

TEST(RowBlock, CoordinateReferencesGoInFrontOfARow) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Block out(SB_SEND, 1000, packing, pair.client), in(SB_RECEIVE, 1000, packing, pair.server);
    Row row({{GX_INT32_TYPE, 0}}), read({{GX_INT32_TYPE, 0}});
    row.set<int32_t>(0, 42);
    GX_COORDREF *source = nullptr, *target = nullptr;
    TqCoordRefCreate(&source);
    TqCoordRefCreate(&target);
    TqCoordRefSetXY(source, -400, -400, 1000);
    source->description = strdup("a system");
    // References are put before their row and read before it, in the same order. If the row then
    // doesn't fit, full() drops them with it, and they have to be put again for the next block.
    ASSERT_EQ(SB_put_coordref(&row, SB_HAS_COORDREF | 1, source, 0, out), 0);
    ASSERT_EQ(SB_put_coordref(&row, 2, source, 0, out), 0);
    ASSERT_EQ(SB_put_row(&row, 0, out, 0), 0);
    ASSERT_EQ(pair.exchange([&] { return SB_send_buffer(pair.client, out); },
                            [&] { return SB_receive_buffer(pair.server, in); }),
              0);
    int32_t flags = 0;
    ASSERT_EQ(SB_get_coordref(&flags, target, in), 0);
    EXPECT_EQ(flags, SB_HAS_COORDREF | 1);
    EXPECT_EQ(target->xyunits, 1000);
    EXPECT_STREQ(target->description, "a system");
    // Sent without SB_HAS_COORDREF, so only the flags are of interest here. What the first one
    // brought has to be checked before this call.
    ASSERT_EQ(SB_get_coordref(&flags, target, in), 0);
    EXPECT_EQ(flags, 2);
    ASSERT_EQ(SB_get_row(in, &read), 0);
    EXPECT_EQ(read.get<int32_t>(0), 42);
    TqCoordRefFree(source);
    TqCoordRefFree(target);
  }
}

TEST(RowTransfer, ARowGoesByItself) {
  ChannelPair pair(CH_KIND_IN_PROCESS);  // dates with a time zone go no other way
  Row source(kTypes), target(kTypes);
  fill(source, 9);
  ASSERT_EQ(pair.exchange(
                [&] {
                  const int32_t status = GXS_write_out_of_band_row(pair.client, &source, 0);
                  // Makes the one expected answer 0. A plain success, which is 0, becomes -1 and
                  // fails the test, because the row must announce its large objects.
                  return status == SB_OBJECTS_FOLLOW ? 0 : status - 1;
                },
                [&] { return GXS_read_out_of_band_row(pair.server, &target, 1); }),
            0);
  expect_filled(target, 9);
}

// Only the row's own buffers grow.
TEST(RowTransfer, ALongTextDoesNotGoIntoMemoryOfTheCaller) {
  for (const size_t length : {41, 42}) {  // twice the size and one more have room
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Row source({{GX_STRING_TYPE, 100}}), target({{GX_STRING_TYPE, 20}});
    const std::u16string text(length, u'x');
    source.set_text(0, text);
    // Exactly the room of a column of 20: 2 * 20 + 1 characters and the zero make 42. A text of 41
    // fills it to the end, one of 42 would write one element past it.
    WChar own[42] = {};
    target.values[0] = own;
    const int32_t status =
        pair.exchange([&] { return GXS_write_out_of_band_row(pair.client, &source, 0); },
                      [&] { return GXS_read_out_of_band_row(pair.server, &target, 0); });
    EXPECT_EQ(target.values[0], own);
    EXPECT_EQ(status == GXE_SUCCESS, length == 41);
    // After a failure the caller's memory still reads as the empty text it began as.
    EXPECT_EQ(own, length == 41 ? text : u"");
  }
}

TEST(RowTransfer, LargeObjectsOfAnySizeArriveBehindWhatIsThere) {
  for (int32_t kind : {CH_KIND_XDR, CH_KIND_IN_PROCESS}) {
    for (int32_t size : {0, 1, 60000, 60001, 1000000}) {
      ChannelPair pair(kind);
      std::string bytes(size, '\0');
      // The pattern repeats only every 2048 bytes, so a piece that is lost, doubled or out of
      // place shows up unless it is off by a multiple of that.
      for (int32_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * 31 >> 3);
      const GX_BLOB_INFO source{size, bytes.data()};
      // Comes from malloc with room for just the four bytes in it. Reading puts the object behind
      // them, so any object that isn't empty makes the buffer grow, and the pointer to free is the
      // one in `target` afterwards.
      GX_BLOB_INFO target{4, static_cast<char*>(malloc(4))};
      memcpy(target.blob_buffer, "1234", 4);
      // Kept from before the exchange, which changes the length in `target`.
      const int32_t start = target.blob_length;
      ASSERT_EQ(pair.exchange([&] { return GXS_write_direct_blob(pair.client, &source); },
                              [&] { return GXS_read_direct_blob(pair.server, 0, 0, -1, &target); }),
                0)
          << kind << " " << size;
      ASSERT_EQ(target.blob_length, start + size);
      EXPECT_EQ(std::string(target.blob_buffer, target.blob_length),
                std::string("1234", start) + bytes);
      free(target.blob_buffer);
    }
  }
}

// The peer would wait for the rest of a row of which only the beginning came.
TEST(RowTransfer, SendsNothingOfARowThatCannotTravel) {
  ChannelPair pair(CH_KIND_IN_PROCESS, {.server = 102001});
  Row row(kTypes);
  const auto write = [&] { return GXS_write_out_of_band_row(pair.client, &row, 0); };
  // 2147483648, one more than a signed 32-bit number holds. The faults here lie in columns 7 and
  // 12, behind columns that could travel, so a writer that sent values as it went would notice too
  // late.
  fill(row, int64_t{1} << 31);
  EXPECT_EQ(write(), GXE_OVERFLOW_32BIT);
  // Takes the first fault away, so that the next status can only come from the text.
  row.shape(7)->feature_id = 1;
  // 0xD800 is the first half of a surrogate pair. Without its second half it stands for no
  // character and can't be converted.
  row.set_text(12, {u'a', 0xD800});
  EXPECT_EQ(write(), GXE_CODEPAGE_CONVERSION);
  row.definitions[12].kob_type = 17;
  EXPECT_EQ(write(), GXE_STREAM_NOT_FOUND);
  // The row has to have its real type again before its destructor hands it to
  // GXS_free_row_pointers.
  row.definitions[12].kob_type = GX_NSTRING_TYPE;
}

TEST(RowBlock, KnowsNoOtherTypes) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  Block out(SB_SEND, 100, SB_NATIVE, pair.client), in(SB_RECEIVE, 100, SB_NATIVE, pair.server);
  Row row({{GX_INT32_TYPE, 0}});
  row.set<int32_t>(0, 1);
  // A good row has to be in the receiving block, or SB_get_row would stop at the empty block and
  // not come to the type.
  ASSERT_EQ(SB_put_row(&row, 0, out, 0), 0);
  ASSERT_EQ(pair.exchange([&] { return SB_send_buffer(pair.client, out); },
                          [&] { return SB_receive_buffer(pair.server, in); }),
            0);
  row.definitions[0].kob_type = 17;
  EXPECT_EQ(SB_put_row(&row, 0, out, 0), GXE_FAILED);
  // The reader goes by the definitions of its own row: the bytes in the block are still those of a
  // valid integer.
  EXPECT_EQ(SB_get_row(in, &row), GXE_FAILED);
  row.definitions[0].kob_type = GX_INT32_TYPE;
}

// A header that announces more than a block holds.
TEST(RowBlock, DoesNotKeepABrokenPeerWaiting) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  Block out(SB_SEND, 90'000, SB_NATIVE, pair.client), in(SB_RECEIVE, 50, SB_NATIVE, pair.server);
  Row row({{GX_STRING_TYPE, 20'000}});
  row.set_text(0, std::u16string(20'000, u'x'));
  ASSERT_EQ(SB_put_row(&row, 0, out, 0), 0);
  // Both sides are meant to fail. The receiver has room for 50 bytes and refuses, and the sender
  // must then come back with an error too, or join() below would wait forever.
  std::thread peer([&] { EXPECT_EQ(SB_send_buffer(pair.client, out), GXE_NETWORK_IO); });
  EXPECT_EQ(SB_receive_buffer(pair.server, in), GXE_NETWORK_IO);
  peer.join();
}

// Bytes that a peer got wrong, in blocks just large enough for them. For a longer search set
// FUZZ_ROUNDS as for the readers of records.
TEST(RowBlock, SurvivesDamagedRows) {
  const char* rounds = getenv("FUZZ_ROUNDS");
  // A fixed seed gives the same damage on every run, so a failure can be repeated.
  std::minstd_rand random(1);
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Block out(SB_SEND, 10000, packing, pair.client);
    Row row(kTypes);
    fill(row, 7);
    GX_COORDREF* coordref = nullptr;
    TqCoordRefCreate(&coordref);
    coordref->description = strdup("a system");
    ASSERT_EQ(SB_put_coordref(&row, SB_HAS_COORDREF, coordref, 0, out), 0);
    ASSERT_EQ(SB_put_row(&row, 0, out, 0), SB_OBJECTS_FOLLOW);
    ASSERT_EQ(SB_put_blob(5, "bytes", 5, 3, out), 0);
    ASSERT_EQ(SB_put_blob(3, "abc", 11, 3, out), 0);
    const int32_t size = SB_get_bytes_used(out);

    // The header as it came, and the bytes with damage.
    std::string bytes(size, '\0');
    int32_t header[4];
    int16_t partial;
    // Takes the block off the channel by hand, field by field as SB_send_buffer writes it. The
    // header is only read to get to the bytes behind it.
    const auto read = [&] {
      int32_t status, failed = CH_read_long(pair.server, &status);
      failed |= CH_read_long(pair.server, &header[0]) | CH_read_long(pair.server, &header[1]);
      failed |= CH_read_short(pair.server, &partial) | CH_read_long(pair.server, &header[2]);
      return failed | CH_read_long(pair.server, &header[3]) |
             CH_read_block(pair.server, bytes.data(), size);
    };
    ASSERT_EQ(pair.exchange([&] { return SB_send_buffer(pair.client, out); }, read), 0);

    Block in(SB_RECEIVE, size, packing, pair.server);
    // Serves all rounds, so a row that failed halfway leaves its state for the next one to cope
    // with.
    Row target(kTypes);
    std::string damaged;
    for (int round = rounds ? atoi(rounds) : 500; round > 0; --round) {
      // Starts from the intact bytes each time, or the damage would pile up until every row failed
      // at its first value.
      damaged = bytes;
      // Runs one to three times, as random() % 3 is 0 to 2 and the loop includes 0.
      for (int i = random() % 3; i >= 0; --i) {
        constexpr char kValues[] = {0, 1, 2, 3, 127, -128, -1};
        damaged[random() % size] = kValues[random() % std::size(kValues)];
      }
      const auto write = [&] {
        CH_write_long(pair.client, 0);
        CH_write_long(pair.client, size);
        CH_write_long(pair.client, 2);  // one row more than there is
        // As 16 bits this is 0xFFFF, kNoColumn: no large object was cut.
        CH_write_short(pair.client, -1);
        CH_write_long(pair.client, 1);
        CH_write_long(pair.client, 0);
        return CH_write_block(pair.client, damaged.data(), size);
      };
      // Must succeed in every round, since the header is sound and only the rows behind it are
      // damaged.
      ASSERT_EQ(pair.exchange(write, [&] { return SB_receive_buffer(pair.server, in); }), 0);
      int32_t flags;
      // The status is ignored here and for the large objects below, because the damage may or may
      // not hit them. What counts is that each call returns.
      SB_get_coordref(&flags, coordref, in);
      // The second try asks for the row that the header promises but the bytes don't contain, so
      // reading has to stop at the end of the block.
      for (int i = 0; i < 2; ++i) {
        if (SB_get_row(in, &target) != 0) continue;
        for (int16_t column : {5, 11}) {
          // Starts out as null in each turn, so that free() is harmless if no object was read.
          GX_BLOB_INFO blob{};
          SB_get_blob(in, &target, column, &blob);
          free(blob.blob_buffer);
        }
      }
    }
    TqCoordRefFree(coordref);
  }
}
