/*
 * Sends records from one end of a channel pair to the other, in process and over XDR, between
 * peers of different releases, and compares what arrives. The rounds with older peers show what is
 * lost on the way: upper halves of counts, unused grid levels, or trailing fields. Besides the
 * exchanges, the tests pin the bytes of the oldest index layout, the overflow check of the 32-bit
 * form and the limit on grid levels. The last test does the same for the spatial index info, whose
 * record is defined elsewhere.
 */
#include "base/protocol/layer_stats_record.h"

#include <gmock/gmock.h>

#include "base/geometry/tq.h"
#include "base/protocol/spatial_indexinfo_record.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
// The names follow the layouts of SiStats. k102 and k91 are one apart in both numbers, so a
// boundary between layouts that moves by one release shows up here.
constexpr Releases kNow{103002, 89312}, k102{92007, 89103}, k91{92006, 89102};

TEST(LayerStatsRecord, CrossesInEveryLayout) {
  GX_LAYER_STATS written{};
  written.layer_id = 1;
  written.NILs = -1;
  // The smallest count that doesn't fit 32 bits, while the -1 above shows that negative counts
  // keep their sign.
  written.MultiAREAs = int64_t{INT32_MAX} + 1;
  written.bounds = {1, 2, 3, 4};
  written.maxPoints = 5;
  written.minArea = 6;
  written.averageLength = 7;
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102, k91}) {
      ChannelPair pair(kind, releases);
      GX_LAYER_STATS read{}, expected = written;
      // The lower half of 2,147,483,648 is 0x80000000, which is INT32_MIN when read as a signed
      // number.
      if (releases.server != kNow.server) expected.MultiAREAs = INT32_MIN;
      ASSERT_EQ(pair.exchange([&] { return CH_write_gx_layer_stats(pair.client, &written); },
                              [&] { return CH_read_gx_layer_stats(pair.server, &read); }),
                GXE_SUCCESS);
      // Compares all bytes, so a field that is forgotten in the conversion or the field walk fails
      // the test without being named here.
      EXPECT_EQ(memcmp(&read, &expected, sizeof read), 0);
    }
  }
  GX_LAYER_STATS_32 form;
  EXPECT_EQ(CH_layer_stats_to_102(&written, &form, 1), GXE_OVERFLOW_32BIT);
  // The largest count that still fits, so the limit is tested from both sides.
  written.MultiAREAs = INT32_MAX;
  EXPECT_EQ(CH_layer_stats_to_102(&written, &form, 1), GXE_SUCCESS);
  EXPECT_EQ(form.NILs, -1);
}

TEST(SiStatsRecord, CrossesInEveryLayout) {
  GX_SI_STATS written{};
  put(written.table, u"db.me.roads");
  put(written.column, u"shape");
  written.nGrids = 1;
  // Fills all three levels although nGrids is 1, to tell a layout that carries them all from one
  // that stops at those in use.
  for (auto& grid : written.grids) grid = {1, 2, {3, 4, 5, 6, 7, 8, 9, 10}, 11, 12, 13};
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102, k91}) {
      ChannelPair pair(kind, releases);
      GX_SI_STATS read{};
      // A mark in an unused level: it survives if the reader leaves that level alone, and becomes
      // 1 if the level was sent.
      read.grids[1].features = 42;
      ASSERT_EQ(pair.exchange([&] { return CH_write_gx_si_stats(pair.client, &written); },
                              [&] { return CH_read_gx_si_stats(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(view(read.table), u"db.me.roads");
      EXPECT_EQ(view(read.column), u"shape");
      EXPECT_EQ(memcmp(&read.grids[0], &written.grids[0], sizeof read.grids[0]), 0);
      // Old layouts bring only the levels in use.
      EXPECT_EQ(read.grids[1].features, releases.server == kNow.server ? 1 : 42);
    }
  }
  // The 13 counts of one grid as 32-bit numbers, 52 bytes in all.
  Bytes grid;
  for (int i = 1; i <= 13; ++i) grid.add(i);
  ChannelPair pair(CH_KIND_IN_PROCESS, k91);
  // Adds up to the 712 bytes of the 91 form: 420 + 129 for the texts, 3 of padding, 4 for nGrids,
  // 52 for the used grid and 104 zeros for the two others, although the record has counts there.
  EXPECT_THAT(pair.posts([&] { return CH_write_gx_si_stats(pair.client, &written); }),
              ElementsAre(Bytes()
                              .text("db.me.roads", 420)
                              .text("shape", 129)
                              .zeros(3)
                              .add(1)
                              .text(grid.str(), 52)
                              .zeros(104)
                              .str()));
}

// Whoever goes through the levels must not leave the record.
TEST(SiStatsRecord, HasAtMostThreeLevels) {
  GX_SI_STATS written{};
  // Far more than the record has room for. In the current layout the number crosses as it is and
  // the reader limits it; the older forms are already limited when they are made.
  written.nGrids = 1000;
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102, k91}) {
      ChannelPair pair(kind, releases);
      GX_SI_STATS read{};
      ASSERT_EQ(pair.exchange([&] { return CH_write_gx_si_stats(pair.client, &written); },
                              [&] { return CH_read_gx_si_stats(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(read.nGrids, 3);
    }
  }
}

TEST(SpatialIndexinfoRecord, StopsWhereOldPeersDo) {
  // Both records need a coordref of their own before the exchange, since the test reads falsex
  // through the pointer afterwards. They are freed at the end.
  GX_SPATIAL_INDEXINFO written{}, read{};
  TqCoordRefCreate(&written.coordref);
  TqCoordRefCreate(&read.coordref);
  put(written.index_name, u"S1_idx");
  written.envelope = {1, 2, 3, 4};
  written.SS_cells_per_object = 16;
  written.grid_sizes[2] = 5;
  written.coordref->falsex = 6;
  put(written.config_keyword, u"DEFAULTS");
  for (int32_t kind : kKinds) {
    // Neighbouring releases: the first peer stops before the grid sizes, the second gets the whole
    // record.
    for (const Releases& releases : {Releases{101009, 89307}, Releases{101010, 89308}}) {
      ChannelPair pair(kind, releases);
      ASSERT_EQ(pair.exchange([&] { return CH_write_spatial_indexinfo(pair.client, &written); },
                              [&] { return CH_read_spatial_indexinfo(pair.server, &read); }),
                GXE_SUCCESS);
      const bool whole = releases.server == 101010;
      EXPECT_EQ(view(read.index_name), u"S1_idx");
      EXPECT_EQ(read.SS_cells_per_object, 16);
      EXPECT_EQ(read.grid_sizes[2], whole ? 5 : 0);
      EXPECT_EQ(read.coordref->falsex, whole ? 6 : 0);
      EXPECT_EQ(view(read.config_keyword), whole ? u"DEFAULTS" : u"");
      // The same record is read into again. Without this, the old peer's round over XDR would find
      // the 5, the 6 and the keyword from the whole round before it.
      read.grid_sizes[2] = read.coordref->falsex = read.config_keyword[0] = 0;
    }
  }
  ChannelPair pair(CH_KIND_XDR);
  EXPECT_EQ(CH_write_spatial_indexinfo(pair.client, nullptr), GXE_BAD_SPATIAL_INDEXINFO);
  // The sum is 21 records, written out in the groups in which they are sent.
  EXPECT_THAT(pair.records([&] { return CH_write_spatial_indexinfo(pair.client, &written); }),
              SizeIs(1 + 4 + 4 + 3 + 4 + 3 + 1 + 1));
  TqCoordRefFree(written.coordref);
  TqCoordRefFree(read.coordref);
}

}  // namespace
}  // namespace kob
