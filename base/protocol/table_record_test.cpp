/*
 * Sends records of tables and analyses from one end of a ChannelPair to the other and compares
 * what arrives with what was written. Each exchange gets a writer for the client's end and a
 * reader for the server's, and its result stands for both. Records that both transports know run
 * over each of them, the others within a process. Readers allocate the arrays and texts, so the
 * tests free them after looking at them. Where the form on the channel matters, posts() shows what
 * a writer alone sends.
 */
#include "base/protocol/table_record.h"

#include <gmock/gmock.h>

#include "base/protocol/analysis_record.h"
#include "base/system/arrays.h"
#include "base/system/wide_string.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};

TEST(FulltextindexinfoRecord, Crosses) {
  // The second name has letters beyond 0x7E, so a TextCoder can't take its short way for printable
  // ASCII.
  WChar first[] = u"title", second[] = u"größe";
  WChar* names[] = {first, second};
  GX_FULLTEXTINDEXINFO written{};
  put(written.index_name, u"ft_idx");
  put(written.catalog_name, u"texts");
  written.index_type = 1;
  written.sync_on_commit = 2;
  for (int32_t kind : kKinds) {
    // With 0 the record has no array of names at all, and the loop and free() below must cope with
    // that.
    for (int16_t count : {2, 0}) {
      written.num_columns = count;
      written.column_names = count ? names : nullptr;
      ChannelPair pair(kind);
      GX_FULLTEXTINDEXINFO read{};
      ASSERT_EQ(pair.exchange([&] { return CH_write_fulltextindexinfo(pair.client, &written); },
                              [&] { return CH_read_fulltextindexinfo(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(view(read.index_name), u"ft_idx");
      EXPECT_EQ(view(read.catalog_name), u"texts");
      EXPECT_EQ(read.sync_on_commit, 2);
      ASSERT_EQ(read.num_columns, count);
      if (count) EXPECT_EQ(view(read.column_names[1]), u"größe");
      // Each name is memory of its own here, unlike the column lists of the analysis records,
      // which go with one free().
      for (int16_t i = 0; i < count; ++i) free(read.column_names[i]);
      free(read.column_names);
    }
  }
}

TEST(InputDescRecord, LosesItsFlagsOverXdr) {
  const GX_INPUT_DESC written[] = {{7, 8, 2}, {5, 40, 0}};
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    int16_t count = 0;
    GX_INPUT_DESC* read = nullptr;
    ASSERT_EQ(pair.exchange([&] { return CH_write_input_desc(pair.client, 2, written); },
                            [&] { return CH_read_input_desc(pair.server, &count, &read); }),
              GXE_SUCCESS);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(read[0].kob_type, 7);
    // Only the first descriptor can show the loss: its flags are 2, while those of the second are
    // 0 on either transport.
    EXPECT_EQ(read[0].flags, kind == CH_KIND_XDR ? 0 : 2);
    EXPECT_EQ(read[1].size, 40);
    free(read);
  }
}

TEST(TablerowidRecord, CrossesOnlyWithinAProcess) {
  // 1LL << 33 has no bit among its low 32, so an id cut to 32 bits would arrive as 0.
  const GX_TABLE_ROWID rows[] = {{1LL << 33, 5}, {2, 6}};
  ChannelPair pair(CH_KIND_IN_PROCESS), far(CH_KIND_XDR);
  GX_TABLE_ROWID read[2] = {};
  // Brings the room of the array and receives the number read.
  int64_t count = 2;
  EXPECT_EQ(pair.exchange([&] { return CH_write_tablerowid_list(pair.client, rows, 2); },
                          [&] { return CH_read_tablerowid_list(pair.server, read, &count); }),
            GXE_SUCCESS);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(read[0].object_id, 1LL << 33);
  // An empty list is still a post: the count alone, in 8 bytes.
  EXPECT_THAT(pair.posts([&] { return CH_write_tablerowid_list(pair.client, rows, 0); }),
              ElementsAre(Bytes().add(int64_t{0}).str()));
  // The transport is refused before anything is sent or awaited, so neither call needs a partner
  // at the other end.
  EXPECT_EQ(CH_write_tablerowid_list(far.client, rows, 2), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(CH_read_tablerowid_list(far.client, read, &count), GXE_RELEASE_UNSUPPORTED);
  // Room for one row while the peer announces two: the reader refuses the list. This comes last,
  // since a reader that fails closes its end.
  count = 1;
  EXPECT_EQ(pair.exchange([&] { return CH_write_tablerowid_list(pair.client, rows, 2); },
                          [&] { return CH_read_tablerowid_list(pair.server, read, &count); }),
            GXE_FAILED);
}

class AnalysisRecord : public testing::Test {
 protected:
  AnalysisRecord() {
    // 550 units and the terminator.
    GXS_allocate_wstring_array(&columns_, 2, 551);
    GXS_wstrcpy(columns_[0], std::u16string(550, u'c').c_str());
    GXS_wstrcpy(columns_[1], u"width");
    put(stat_.column_name, u"width");
    stat_.stat_type = GX_SUM_STATS;
  }
  ~AnalysisRecord() override { free(columns_); }

  template <class Write, class Read>
  void cross(Write&& write, Read&& read) {
    ASSERT_EQ(
        pair_.exchange([&] { return write(pair_.client); }, [&] { return read(pair_.server); }),
        GXE_SUCCESS);
  }

  WChar** columns_ = nullptr;
  // Nine characters and the terminator.
  WChar where_[10] = u"width > 3";
  GX_STAT_DESC stat_{};
  // One pair for all records of a test: a reader that took too little or too much would spoil the
  // next record.
  ChannelPair pair_{CH_KIND_IN_PROCESS};
};

TEST_F(AnalysisRecord, LevelsOfDetailCross) {
  int32_t bins[] = {1, 4}, srids[] = {4326};
  GX_AGGREGATELODINFO written{}, read{};
  written.is_enabled = 1;
  written.num_bin_types = 2, written.bin_types = bins;
  written.num_srids = 1, written.srids = srids;
  written.num_stats = 1, written.stats = &stat_;
  // Not null, so that the null expected below can't simply be what the writer sent.
  written.reserved2016[1] = bins;
  cross([&](auto* c) { return CH_write_aggregate_lod(c, &written); },
        [&](auto* c) { return CH_read_aggregate_lod(c, &read); });
  EXPECT_EQ(read.bin_types[1], 4);
  EXPECT_EQ(read.srids[0], 4326);
  EXPECT_EQ(view(read.stats[0].column_name), u"width");
  EXPECT_EQ(read.reserved2016[1], nullptr);  // that of the peer leads nowhere here
  free(read.bin_types), free(read.srids), free(read.stats);

  // Without arrays two posts remain: the block, and a 16-bit count of 0 with no elements behind
  // it.
  EXPECT_THAT(pair_.posts([&] {
    const GX_AGGREGATELODINFO empty{};
    return CH_write_aggregate_lod(pair_.client, &empty);
  }),
              ElementsAre(SizeIs(2032), Bytes().add(int16_t{0}).str()));
}

TEST_F(AnalysisRecord, RequestsCross) {
  GX_DBANALYSISINFO analysis{}, read_analysis{};
  analysis.num_columns = 2, analysis.column_list = columns_;
  analysis.src_where = where_;
  cross([&](auto* c) { return CH_write_dbanalysis_info(c, &analysis); },
        [&](auto* c) { return CH_read_dbanalysis_info(c, &read_analysis); });
  // The long name arrives uncut.
  EXPECT_EQ(view(read_analysis.column_list[0]).size(), 550);
  EXPECT_EQ(view(read_analysis.src_where), u"width > 3");
  // Was never set: a missing clause stays null and leaves nothing to free.
  EXPECT_EQ(read_analysis.tgt_where, nullptr);
  free(read_analysis.column_list), free(read_analysis.src_where);

  GX_DBSPATIALJOININFO join{}, read_join{};
  join.num_tgt_columns = 2, join.tgt_column_list = columns_;
  join.num_join_columns = 1, join.join_columns = &stat_;
  join.join_where = where_;
  cross([&](auto* c) { return CH_write_dbspatialjoin_info(c, &join); },
        [&](auto* c) { return CH_read_dbspatialjoin_info(c, &read_join); });
  EXPECT_EQ(view(read_join.tgt_column_list[1]), u"width");
  EXPECT_EQ(read_join.join_columns[0].stat_type, GX_SUM_STATS);
  EXPECT_EQ(view(read_join.join_where), u"width > 3");
  free(read_join.tgt_column_list), free(read_join.join_columns), free(read_join.join_where);

  // Only a calculation from another table has a where clause for it.
  for (int32_t type : {0, 1}) {
    GX_DBCALCULATEFIELDINFO field{}, read_field{};
    field.calculation_type = type;
    // Both types are given the clause, so its absence for type 0 follows from the type and not
    // from an empty field.
    field.expression = field.join_where = where_;
    cross([&](auto* c) { return CH_write_dbcalculatefield_info(c, &field); },
          [&](auto* c) { return CH_read_dbcalculatefield_info(c, &read_field); });
    EXPECT_EQ(view(read_field.expression), u"width > 3");
    EXPECT_EQ(view(read_field.join_where), type ? u"width > 3" : u"");
    free(read_field.expression), free(read_field.join_where);
  }
}

}  // namespace
}  // namespace kob
