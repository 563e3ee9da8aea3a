#include "base/protocol/layer_record.h"

#include <gmock/gmock.h>

#include "base/geometry/tq.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// A layer with its references, as a caller prepares one for reading.
struct TestLayer : GX_LAYERINFO {
  explicit TestLayer(bool with_secondary = true) : GX_LAYERINFO{} {
    memcpy(tag, "LaY", 4);
    TqCoordRefCreate(&coordref);
    if (with_secondary) TqCoordRefCreate(&secondary_coordref);
  }
  TestLayer(const TestLayer&) = delete;
  ~TestLayer() {
    TqCoordRefFree(coordref);
    if (secondary_coordref) TqCoordRefFree(secondary_coordref);
  }
};

void fill(GX_LAYERINFO& r) {
  r.layer_id = 3;
  r.envelope = {1, 2, 3, 4};
  r.grid_sizes[2] = 5;
  r.eflags = 0x80000012;
  r.creation_date = 6;
  r.privileges = 7;
  r.array_size = 8;
  r.stats_date = 9;
  r.minimum_id = 0x100000005;
  r.options = GX_LAYER_HAS_SECONDARY;
  r.options2 = 10;
  r.min_z = 11, r.min_m = 12, r.max_z = 13, r.max_m = 14;
  put(r.description, u"all roads");
  put(r.database, u"db");
  put(r.owner, u"me");
  put(r.table, u"roads");
  put(r.spatial_column, u"shape");
  put(r.config_keyword, u"DEFAULTS");
  r.coordref->falsex = 20;
  r.secondary_coordref->falsex = 21;
}

int32_t cross(ChannelPair& pair, const GX_LAYERINFO* written, GX_LAYERINFO* read) {
  return pair.exchange([&] { return CH_write_layer(pair.client, written); },
                       [&] { return CH_read_layer(pair.server, read); });
}

TEST(LayerRecord, CrossesInEveryLayout) {
  const struct {
    Releases releases;
    uint64_t minimum_id[2];  // within a process, over XDR
    double max_m[2];
    bool has_secondary;
  } cases[] = {{{103002, 89312}, {0x100000005, 0x100000005}, {14, 14}, true},
               {{92007, 89103}, {0x100000005, 5}, {14, 14}, true},
               {{90000, 89102}, {5, 5}, {14, 14}, false},
               {{89000, 89000}, {5, 5}, {GX_EMPTY_MAX, GX_EMPTY_MAX}, false},
               {{103002, 89312, 1}, {5, 5}, {0, 42}, false}};
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    for (const auto& c : cases) {
      TestLayer written, read;
      fill(written);
      read.max_m = 42;
      ChannelPair pair(kind, c.releases);
      ASSERT_EQ(cross(pair, &written, &read), GXE_SUCCESS) << c.releases.server;
      EXPECT_EQ(read.minimum_id, c.minimum_id[kind == CH_KIND_XDR]);
      EXPECT_EQ(read.max_m, c.max_m[kind == CH_KIND_XDR]) << c.releases.server;
      EXPECT_EQ(read.eflags, written.eflags);
      EXPECT_EQ(read.grid_sizes[2], 5);
      EXPECT_EQ(read.stats_date, 9);
      EXPECT_EQ(view(read.spatial_column), u"shape");
      EXPECT_EQ(view(read.config_keyword), u"DEFAULTS");
      EXPECT_EQ(read.coordref->falsex, 20);
      EXPECT_NE(read.coordref, written.coordref);
      ASSERT_EQ(read.secondary_coordref != nullptr, c.has_secondary);
      if (c.has_secondary) EXPECT_EQ(read.secondary_coordref->falsex, 21);
      if (c.has_secondary) EXPECT_NE(read.secondary_coordref, written.secondary_coordref);
    }
  }
}

// The option must be set and the reference itself must not forbid it. The caller's record stays.
TEST(LayerRecord, SendsASecondaryReferenceOnlyWhenItSays) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    for (int32_t server : {103002, 92007}) {
      for (bool by_option : {true, false}) {
        TestLayer written, read;
        fill(written);
        if (by_option) {
          written.options = 0;
        } else {
          written.secondary_coordref->flags = GX_COORDREF_NOT_SECONDARY;
        }
        ChannelPair pair(kind, {.server = server, .client = server == 103002 ? 89312 : 89103});
        ASSERT_EQ(cross(pair, &written, &read), GXE_SUCCESS);
        EXPECT_NE(written.secondary_coordref, nullptr);
        ASSERT_NE(read.secondary_coordref, nullptr);
        EXPECT_NE(read.secondary_coordref->falsex, 21);
      }
    }
  }
}

// What follows a secondary reference that nobody wants is still read in step.
TEST(LayerRecord, ListsStayInStep) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    TestLayer one, two, read_one(false), read_two;
    fill(one);
    fill(two);
    two.layer_id = 4;
    two.secondary_coordref->falsex = 31;
    GX_LAYERINFO written[] = {one, two}, read[] = {read_one, read_two};
    ChannelPair pair(kind);
    int32_t count = 2;
    ASSERT_EQ(pair.exchange([&] { return CH_write_layer_list(pair.client, written, 2); },
                            [&] { return CH_read_layer_list(pair.server, read, &count); }),
              GXE_SUCCESS);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(read[0].secondary_coordref, nullptr);
    EXPECT_EQ(read[1].layer_id, 4);
    EXPECT_EQ(read[1].secondary_coordref, read_two.secondary_coordref);
    EXPECT_EQ(read_two.secondary_coordref->falsex, 31);
  }
}

TEST(LayerRecord, HasTheBlocksOfOldPeers) {
  TestLayer written;
  fill(written);
  put(written.spatial_column, u"abcdefghijklmnopqrstuvwxyz0123456789");
  const auto head = [] { return Bytes().text("LaY", 4).add(3).add(1.).add(2.).add(3.).add(4.); };
  ChannelPair pair(CH_KIND_IN_PROCESS, {.server = 92007});
  auto posts = pair.posts([&] { return CH_write_layer(pair.client, &written); });
  ASSERT_THAT(posts, ElementsAre(SizeIs(1248), SizeIs(168), SizeIs(4), SizeIs(168), SizeIs(4)));
  // The column's name is cut to its slot, and the pointers are the writer's.
  EXPECT_EQ(posts[0], head()
                          .wide(u"all roads", 65)
                          .zeros(6)
                          .zeros(16)
                          .add(5.)
                          .add(0x80000012)
                          .wide(u"db", 129)
                          .wide(u"me", 129)
                          .wide(u"roads", 160)
                          .wide(u"abcdefghijklmnopqrstuvwxyz012345", 32)
                          .add(6)
                          .add(7)
                          .wide(u"DEFAULTS", 32)
                          .add(8)
                          .add(9)
                          .add(uint64_t{0x100000005})
                          .add(written.coordref)
                          .add(8)
                          .add(10)
                          .add(11.)
                          .add(12.)
                          .add(13.)
                          .add(14.)
                          .add(written.secondary_coordref)
                          .str());

  put(written.spatial_column, u"shape");
  for (auto [release, size] : {std::pair{89001, 696}, {89000, 664}}) {
    ChannelPair old(CH_KIND_IN_PROCESS, {.server = release});
    posts = old.posts([&] { return CH_write_layer(old.client, &written); });
    EXPECT_EQ(posts[0], head()
                            .text("all roads", 65)
                            .zeros(7)
                            .zeros(16)
                            .add(5.)
                            .add(0x80000012)
                            .text("db", 129)
                            .text("me", 129)
                            .text("roads", 160)
                            .text("shape", 34)
                            .add(6)
                            .add(7)
                            .text("DEFAULTS", 32)
                            .add(8)
                            .add(9)
                            .add(5)
                            .zeros(4)
                            .add(written.coordref)
                            .add(8)
                            .add(10)
                            .add(11.)
                            .add(12.)
                            .add(13.)
                            .add(14.)
                            .str()
                            .substr(0, size));
  }
}

TEST(LayerRecord, HasItsFieldsInOrderOverXdr) {
  TestLayer written;
  fill(written);
  ChannelPair pair(CH_KIND_XDR);
  const auto records = pair.records([&] { return CH_write_layer(pair.client, &written); });
  const std::string fields = Bytes()
                                 .xdr(3)
                                 .record_string("all roads")
                                 .real(0)
                                 .real(0)
                                 .real(5)
                                 .real(1)
                                 .real(2)
                                 .real(3)
                                 .real(4)
                                 .xdr(0x80000012)
                                 .record_string("db")
                                 .record_string("roads")
                                 .record_string("me")
                                 .record_string("shape")
                                 .xdr(6)
                                 .xdr(7)
                                 .record_string("DEFAULTS")
                                 .xdr(8)
                                 .xdr(9)
                                 .hyper(0x100000005)
                                 .xdr(8)
                                 .hyper(10)
                                 .real(11)
                                 .real(12)
                                 .real(13)
                                 .real(14)
                                 .xdr(1)
                                 .real(20);
  ASSERT_THAT(records, SizeIs(1));
  EXPECT_EQ(records[0].substr(0, fields.size()), fields);
}

}  // namespace
}  // namespace kob
