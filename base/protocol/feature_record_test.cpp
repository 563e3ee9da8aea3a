/*
 * Sends compressed features and filter arrays from one end of a ChannelPair to the other, in
 * process and over XDR, and checks both what arrives and the posts or records that carry it.
 * make_line builds the shape that is sent; cross() and pair.exchange run a writer against a
 * reader, while posts() and records() show just what the writer sends. Values that need more than
 * 32 bits tell whether a layout carries the whole number or its low half.
 */
#include "base/protocol/feature_record.h"

#include <gmock/gmock.h>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/filter_record.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
// The numbers sit where layouts change. k102 and k91 differ by one in both numbers, 92007 being
// the first release with the newer strings, and k83 lies just below 89001, where the 8.3 shape
// ends. k30 equals kNow but for its third value, so that value alone selects its layout.
constexpr Releases kNow{103002, 89312}, k102{92007, 89103}, k91{92006, 89102}, k83{89000, 89000},
    k30{103002, 89312, 1};

// The compressed bytes hang on the shape, so they go first, while the shape still exists.
struct FreeShape {
  void operator()(GX_SHAPE* shape) const {
    GXS_comp_feature_free(shape);
    TqShapeFree(shape);
  }
};
using Shape = std::unique_ptr<GX_SHAPE, FreeShape>;

Shape make_shape() {
  GX_SHAPE* shape = nullptr;
  TqShapeCreate(nullptr, &shape);
  return Shape(shape);
}

// A line of two points with z values.
Shape make_line() {
  Shape shape = make_shape();
  // Makes room for points and z values but not for measures, so a reader has to end with m null.
  TqsShapeAllocate(shape.get(), 2, true, false);
  // Needs 33 bits: a layout with ids of 32 bits keeps only the 7.
  shape->feature_id = 0x100000007;
  shape->num_points = 2;
  shape->entity_type = GX_LINE;
  shape->points[0] = {1, -2};
  shape->points[1] = {3, 4};
  shape->z[0] = -5, shape->z[1] = 6;
  shape->envelope = {1, -2, 3, 4};
  // Not the distance between the points, which is the root of 2 * 2 + 6 * 6 = 40, about 6.32. A
  // reader that ends with 6.5 took it from the peer and did not work it out again.
  shape->length = 6.5;
  shape->coordref->falsex = -400;
  return shape;
}

GX_ANNO make_anno(const std::u16string& text) {
  GX_ANNO anno{};
  memcpy(anno.tag, "AnO", 4);
  put(anno.text, text);
  return anno;
}

// Compressed, with the annotation that its bytes speak of.
Shape make_annotated(GX_ANNO* anno) {
  // The shape points to the caller's annotation and has no copy, which is why the tests detach it
  // before the shape is freed.
  Shape shape = make_line();
  shape->anno = anno;
  EXPECT_EQ(GXS_feature_compress(shape.get(), GX_3D_MASK | GX_ANNO_MASK), GXE_SUCCESS);
  EXPECT_TRUE(GXS_comp_feature_has_anno(shape.get()));
  return shape;
}

int32_t cross(ChannelPair& pair, const GX_SHAPE* written, GX_SHAPE* read) {
  return pair.exchange([&] { return CH_write_compressed_feature(pair.client, written); },
                       [&] { return CH_read_compressed_feature(pair.server, read); });
}

TEST(CompressedFeatureRecord, CrossesWithItsAnnotation) {
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102}) {
      // The reader's annotation starts with another text, so that a reader that leaves it alone is
      // noticed.
      GX_ANNO anno = make_anno(std::u16string(254, u'ä')), read_anno = make_anno(u"before");
      const Shape written = make_annotated(&anno), read = make_shape();
      read->anno = &read_anno;
      ChannelPair pair(kind, releases);
      ASSERT_EQ(cross(pair, written.get(), read.get()), GXE_SUCCESS);
      EXPECT_EQ(read->feature_id, releases.server == kNow.server ? 0x100000007 : 7);
      EXPECT_EQ(read->num_points, 2);
      EXPECT_EQ(read->entity_type, GX_LINE);
      const int32_t size = GXS_get_compressed_buffer_size(written.get());
      ASSERT_EQ(GXS_get_compressed_buffer_size(read.get()), size);
      EXPECT_EQ(memcmp(read->compressed, written->compressed, size), 0);
      EXPECT_EQ(view(read_anno.text), view(anno.text));
      // One without an annotation empties that of the record, and uses the buffer again.
      written->anno = nullptr;
      // Compressed anew, since clearing the pointer alone would leave bytes that still speak of an
      // annotation.
      ASSERT_EQ(GXS_feature_compress(written.get(), GX_3D_MASK), GXE_SUCCESS);
      // The same address after the second crossing shows that the reader filled the buffer of the
      // first and made no new one.
      const uint8_t* buffer = read->compressed;
      ASSERT_EQ(cross(pair, written.get(), read.get()), GXE_SUCCESS);
      EXPECT_EQ(view(read_anno.text), u"");
      EXPECT_EQ(read->compressed, buffer);
      read->anno = nullptr;
    }
  }
}

// Either side may have no record for the annotation that the bytes speak of.
TEST(CompressedFeatureRecord, StaysInStepWithoutAnAnnotationRecord) {
  for (int32_t kind : kKinds) {
    for (bool writer_has : {true, false}) {
      GX_ANNO anno = make_anno(u"text"), read_anno = make_anno(u"before");
      const Shape written = make_annotated(&anno), read = make_shape();
      (writer_has ? written : read)->anno = writer_has ? &anno : &read_anno;
      // Detached only after compression: the bytes still speak of an annotation that the writer
      // can no longer supply.
      if (!writer_has) written->anno = nullptr;
      ChannelPair pair(kind);
      int32_t after = 0;
      ASSERT_EQ(pair.exchange(
                    [&] {
                      // What the feature calls return is not looked at. The 17 behind them tells
                      // whether both sides moved the same amount: a text sent but not taken, or
                      // awaited but not sent, would be read in its place.
                      CH_write_compressed_feature(pair.client, written.get());
                      return CH_write_long(pair.client, 17);
                    },
                    [&] {
                      CH_read_compressed_feature(pair.server, read.get());
                      return CH_read_long(pair.server, &after);
                    }),
                GXE_SUCCESS);
      EXPECT_EQ(after, 17);
      // A reader without a record drops the text, and read_anno, which is not attached then, stays
      // as it was. If the writer has none, the reader's record comes out empty and does not keep
      // its old text.
      EXPECT_EQ(view(read_anno.text), writer_has ? u"before" : u"");
      written->anno = read->anno = nullptr;
    }
  }
}

TEST(CompressedFeatureRecord, HasItsForm) {
  const Shape shape = make_line();
  GXS_feature_compress(shape.get(), 0);
  const int32_t size = GXS_get_compressed_buffer_size(shape.get());
  const std::string bytes(reinterpret_cast<char*>(shape->compressed), size);
  const auto write = [&](ChannelPair& pair) {
    return CH_write_compressed_feature(pair.client, shape.get());
  };
  ChannelPair near(CH_KIND_IN_PROCESS), far(CH_KIND_XDR), old(CH_KIND_XDR, k102);
  EXPECT_THAT(near.posts([&] { return write(near); }),
              ElementsAre(Bytes().add(int64_t{0x100000007}).str(), Bytes().add(2).str(),
                          Bytes().add(GX_LINE).str(), Bytes().add(size).str(), bytes));
  // XDR pads the bytes to a multiple of 4 but announces the true size: 10 bytes would take (10 +
  // 3) / 4 * 4 = 12, with 10 in front.
  const std::string tail = Bytes().xdr(2).xdr(GX_LINE).xdr(size).text(bytes, (size + 3) / 4 * 4);
  EXPECT_THAT(far.records([&] { return write(far); }),
              ElementsAre(Bytes().hyper(0x100000007).str() + tail));
  // Only the id differs for k102: four bytes where the current layout has the eight of a hyper.
  EXPECT_THAT(old.records([&] { return write(old); }), ElementsAre(Bytes().xdr(7).str() + tail));
}

// Two filters that take different ways through the coders, one by shape with a compiled relation
// and one by id. filters_ borrows line_ and relation_, whereas an array that was read owns its
// shapes and goes through release().
class FilterRecord : public testing::Test {
 protected:
  FilterRecord() {
    put(filters_[0].table, u"db.me.roads");
    put(filters_[0].column, u"shape");
    filters_[0].filter_type = GX_SHAPE_FILTER;
    filters_[0].shape = line_.get();
    filters_[0].method = SM_CBM;
    filters_[0].truth = 1;
    filters_[0].cbm_compiled = relation_;
    filters_[1].filter_type = GX_ID_FILTER;
    // The low half, 0x80000005, has its top bit set, so as a signed value of 32 bits it is
    // -0x7FFFFFFB. That shows whether an old layout extends the sign on reading.
    filters_[1].id = 0x180000005;
    put(filters_[1].id_table, u"towns");
    filters_[1].method = SM_CP;
  }
  // For arrays that were read, not for filters_, whose shape line_ frees. The type is checked
  // because a filter by id has no shape.
  static void release(int16_t count, GX_FILTER* filters) {
    for (int16_t i = 0; i < count; ++i)
      if (filters[i].filter_type == GX_SHAPE_FILTER) TqShapeFree(filters[i].shape);
    free(filters);
  }

  Shape line_ = make_line();
  char relation_[256] = "TFTFTF";
  GX_FILTER filters_[2] = {};
};

TEST_F(FilterRecord, CrossesInEveryLayout) {
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102, k91, k83, k30}) {
      ChannelPair pair(kind, releases);
      int16_t count = 0;
      GX_FILTER* read = nullptr;
      ASSERT_EQ(pair.exchange([&] { return CH_write_filter_array(pair.client, 2, filters_); },
                              [&] { return CH_read_filter_array(pair.server, &count, &read); }),
                GXE_SUCCESS)
          << kind << releases.server;
      ASSERT_EQ(count, 2);
      EXPECT_EQ(view(read[0].table), u"db.me.roads");
      EXPECT_EQ(view(read[0].column), u"shape");
      const GX_SHAPE* shape = read[0].shape;
      ASSERT_NE(shape, nullptr);
      ASSERT_EQ(shape->num_points, 2);
      EXPECT_EQ(shape->points[0].y, -2);
      EXPECT_EQ(shape->points[1].y, 4);
      ASSERT_NE(shape->z, nullptr);
      EXPECT_EQ(shape->z[0], -5);
      EXPECT_EQ(shape->m, nullptr);
      EXPECT_EQ(shape->envelope.miny, -2);
      EXPECT_EQ(shape->length, 6.5);
      // k30 has the release numbers of kNow and still gets ids of 32 bits, so the whole of
      // Releases has to be compared.
      EXPECT_EQ(shape->feature_id, releases == kNow ? 0x100000007 : 7);
      EXPECT_EQ(shape->allocated_points, 2);
      EXPECT_EQ(shape->coordref->falsex, -400);
      // The reader needs a coordinate reference of its own. Within a process the writer's pointer
      // would work as well, and both shapes would then share one.
      EXPECT_NE(shape->coordref, line_->coordref);
      EXPECT_EQ(read[1].id, releases == kNow ? 0x180000005 : int32_t{-0x7FFFFFFB});
      // In 3.0 the posted element ends before the method.
      if (releases == k30 && kind == CH_KIND_IN_PROCESS) {
        EXPECT_EQ(read[0].method, 0);
        EXPECT_EQ(read[0].cbm_compiled, nullptr);
      } else {
        EXPECT_EQ(view(read[1].id_table), u"towns");
        EXPECT_EQ(read[0].truth, 1);
        EXPECT_STREQ(read[0].cbm_compiled, "TFTFTF");
        EXPECT_EQ(read[1].method, SM_CP);
      }
      release(count, read);
    }
  }
}

TEST_F(FilterRecord, RefusesALongRelation) {
  for (int32_t kind : kKinds) {
    for (size_t length : {255, 256}) {
      // The longest relation that crosses has 255 characters, 256 with its terminator. One more
      // has to fail on both transports.
      std::string relation(length, 'T');
      filters_[0].cbm_compiled = relation.data();
      ChannelPair pair(kind);
      int16_t count = 0;
      GX_FILTER* read = nullptr;
      EXPECT_EQ(pair.exchange([&] { return CH_write_filter_array(pair.client, 1, filters_); },
                              [&] { return CH_read_filter_array(pair.server, &count, &read); }),
                length == 255 ? GXE_SUCCESS : GXE_FAILED);
      if (length == 255) EXPECT_EQ(read[0].cbm_compiled, relation);
      // Runs after a refusal too, so a reader that fails must still leave a count and an array
      // that can be released.
      release(count, read);
    }
  }
}

// Each shape is followed by the end of its record, and its coordinate reference by another.
TEST_F(FilterRecord, TakesRecordsByItsShapes) {
  ChannelPair far(CH_KIND_XDR), near(CH_KIND_IN_PROCESS, k91);
  // Two record ends for the one shape and its coordinate reference, and one for the array, make
  // three.
  EXPECT_THAT(far.records([&] { return CH_write_filter_array(far.client, 2, filters_); }),
              SizeIs(3));
  // An empty table name is a size of 1, as the terminator counts, and a zero byte padded to four.
  // The column is the same, hence the two pairs of 1 and 0 behind the count.
  EXPECT_THAT(far.records([&] { return CH_write_filter_array(far.client, 1, filters_ + 1); }),
              ElementsAre(Bytes()
                              .xdr(1)
                              .xdr(1)
                              .xdr(0)
                              .xdr(1)
                              .xdr(0)
                              .xdr(GX_ID_FILTER)
                              .hyper(0x180000005)
                              .record_string("towns")
                              .xdr(SM_CP)
                              .xdr(0)
                              .str()));
  // The shape comes behind both elements, but the relation right behind its own, with its size of
  // 7 in front. Two points take 2 * 16 = 32 bytes and two z values 2 * 8 = 16.
  EXPECT_THAT(near.posts([&] { return CH_write_filter_array(near.client, 2, filters_); }),
              ElementsAre(SizeIs(2), SizeIs(1008), SizeIs(4), std::string("TFTFTF\0", 7),
                          Bytes()
                              .zeros(552)
                              .add(GX_ID_FILTER)
                              .zeros(4)
                              .add(0x80000005)
                              .text("towns", 420)
                              .add(SM_CP)
                              .add(0)
                              .zeros(16)
                              .str(),
                          SizeIs(144), SizeIs(32), SizeIs(16), SizeIs(144), SizeIs(4)));
}

// A peer that ends in the middle leaves nothing of its own in the array.
TEST_F(FilterRecord, KeepsNoForeignPointers) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  int16_t count = 0;
  GX_FILTER* read = nullptr;
  EXPECT_EQ(pair.exchange(
                [&] {
                  // Posts a count and a raw element, whose pointers are the writer's, then 900 as
                  // the size of a relation that does not follow.
                  CH_write_short(pair.client, 1);
                  CH_write_block(pair.client, filters_, sizeof(GX_FILTER));
                  return CH_write_long(pair.client, 900);
                },
                [&] { return CH_read_filter_array(pair.server, &count, &read); }),
            GXE_FAILED);
  ASSERT_EQ(count, 1);
  // The count is 1 even after the failure, so release() visits this element. With the writer's
  // pointer still in it, line_ would be freed twice.
  EXPECT_EQ(read[0].shape, nullptr);
  EXPECT_NE(read[0].cbm_compiled, relation_);
  release(count, read);
}

}  // namespace
}  // namespace kob
