/*
 * Checks the two layouts of extent statistics, list transfer, the limit on list length and the
 * conversion to 32-bit counts. The constant record has a count that does not fit into 32 signed
 * bits, so the narrow layout shows by a changed number.
 */
#include "base/protocol/extent_stats_record.h"

#include <gmock/gmock.h>

#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

// The first count lies above 2,147,483,647; the second fits either layout.
constexpr GX_EXTENT_STATS kStats = {{1, 2, 3, 4}, 3'000'000'000, 5};

// The layout changes at one release of the server and at one of the client.
TEST(ExtentStatsRecord, HasTheLayoutOfThePeersRelease) {
  const std::string now =
      Bytes().add(1.).add(2.).add(3.).add(4.).add(int64_t{3'000'000'000}).add(int64_t{5});
  // 3,000,000,000 - 4,294,967,296 = -1,294,967,296, the lower half read as signed.
  const std::string old = Bytes().add(1.).add(2.).add(3.).add(4.).add(-1'294'967'296).add(5);
  const struct {
    Releases releases;
    std::string block;
  } cases[] = {{{.server = 103002}, now}, {{.server = 103001}, old}, {{.old_protocol = 1}, old}};
  // 103002 is the first server release here with wide counts, 103001 the last without.
  for (const auto& [releases, block] : cases) {
    ChannelPair pair(CH_KIND_IN_PROCESS, releases);
    EXPECT_THAT(pair.posts([&] { return CH_write_extent_stats(pair.client, &kStats); }),
                ElementsAre(block));
  }
  ChannelPair pair(CH_KIND_XDR, {.server = 103001});
  // Over XDR the list starts with its number of records.
  EXPECT_THAT(
      pair.records([&] { return CH_write_extent_stats_list(pair.client, &kStats, 1); }),
      ElementsAre(Bytes().xdr(1).real(1).real(2).real(3).real(4).xdr(-1'294'967'296).xdr(5).str()));
}

TEST(ExtentStatsRecord, ListsCross) {
  const GX_EXTENT_STATS written[] = {kStats, {{}, 7, 8}};
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    // Client 89311 is paired with the older server and 89312 with the newer, so both ends agree on
    // a layout.
    for (int32_t client : {89311, 89312}) {
      ChannelPair pair(kind, {.server = client == 89311 ? 103001 : 103002, .client = client});
      // Room for three while two are sent: count must drop from 3 to 2.
      GX_EXTENT_STATS read[3] = {};
      int32_t count = 3;
      ASSERT_EQ(pair.exchange([&] { return CH_write_extent_stats_list(pair.client, written, 2); },
                              [&] { return CH_read_extent_stats_list(pair.server, read, &count); }),
                GXE_SUCCESS);
      EXPECT_EQ(count, 2);
      EXPECT_EQ(read[0].nFeatures, client == 89311 ? -1'294'967'296 : 3'000'000'000);
      EXPECT_EQ(read[1].totalPoints, 8);
    }
  }
}

// An array that was sized from an earlier answer must not be written beyond.
TEST(ExtentStatsRecord, RefusesMoreThanThereIsRoomFor) {
  const GX_EXTENT_STATS written[3] = {};
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    ChannelPair pair(kind);
    GX_EXTENT_STATS read[2];
    int32_t count = 2;
    EXPECT_EQ(pair.exchange([&] { return CH_write_extent_stats_list(pair.client, written, 3); },
                            [&] { return CH_read_extent_stats_list(pair.server, read, &count); }),
              GXE_FAILED);
    // A refused list reports no records, so the caller does not use the array.
    EXPECT_EQ(count, 0);
  }
}

TEST(ExtentStatsRecord, ChecksCountsOnlyWhenAsked) {
  // 42 is a marker that must outlive the refused conversion.
  GX_EXTENT_STATS_32 form{{}, 42, 0};
  EXPECT_EQ(CH_extent_stats_to_102(&kStats, &form, 1), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(form.nFeatures, 42);
  EXPECT_EQ(CH_extent_stats_to_102(&kStats, &form, 0), GXE_SUCCESS);
  EXPECT_EQ(form.nFeatures, -1'294'967'296);
}

}  // namespace
}  // namespace kob
