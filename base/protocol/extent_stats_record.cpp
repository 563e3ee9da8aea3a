/*
 * Moves extent statistics, and the extents that are asked about, over a channel. Each of the two
 * structs names its record, its items and its layouts, and the macros at the end build the reading
 * and writing functions from it. The statistics have an older layout with 32-bit counts, chosen by
 * whether the peer speaks 64-bit ids; the other record has one layout.
 */
#include "base/protocol/extent_stats_record.h"

using namespace kob;

// Pairs the fields of the record with those of the older block.
template <class Convert>
static void convert(Convert& c, GX_EXTENT_STATS& r, GX_EXTENT_STATS_32& b) {
  c(r.envelope, b.envelope);
  c(r.nFeatures, b.nFeatures);
  c(r.totalPoints, b.totalPoints);
}

namespace {

struct ExtentStats {
  using Record = GX_EXTENT_STATS;
  using Count = int32_t;
  static constexpr Item kItem = Item::kExtentStats, kList = Item::kExtentStatsList;
  enum Layout { kNow, k102 };
  // Writer and reader must come to the same answer, since nothing in the data tells the layout.
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, k64BitIds) ? kNow : k102; }

  template <class Fields>
  static void fields(Fields& f, Record& r, Layout layout) {
    f(r.envelope);
    if (layout == kNow) return f.each(r.nFeatures, r.totalPoints);
    // Just the lower 32 bits travel: 3,000,000,000 goes out as -1,294,967,296, and that is what
    // the other side gets.
    f.low(r.nFeatures);
    f.low(r.totalPoints);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    // The counts are narrower here, so the record cannot be posted as it lies in memory.
    blocks.template as<GX_EXTENT_STATS_32>(r);
  }
};

struct ExtentStatsEnvp {
  using Record = GX_EXTENT_STATS_ENVP;
  using Count = int32_t;
  static constexpr Item kItem = Item::kExtentStatsEnvp, kList = Item::kExtentStatsEnvpList;
  enum Layout { kNow };

  template <class Fields>
  static void fields(Fields& f, Record& r, Layout) {
    f.each(r.envelope, r.nCellsX, r.nCellsY);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout) {
    blocks.whole(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(extent_stats, ExtentStats, ExtentStats::layout(channel))
KOB_DEFINE_LIST(extent_stats, ExtentStats, int32_t, ExtentStats::layout(channel))
KOB_DEFINE_XDR_RECORD(extent_stats, ExtentStats, ExtentStats::kNow)
KOB_DEFINE_XDR_LIST(extent_stats, ExtentStats, int32_t, ExtentStats::kNow)
KOB_DEFINE_CODER(xdr_GX_EXTENT_STATS, ExtentStats, ExtentStats::kNow)

KOB_DEFINE_RECORD(extent_stats_envp, ExtentStatsEnvp, ExtentStatsEnvp::kNow)
KOB_DEFINE_LIST(extent_stats_envp, ExtentStatsEnvp, int32_t, ExtentStatsEnvp::kNow)
KOB_DEFINE_XDR_RECORD(extent_stats_envp, ExtentStatsEnvp, ExtentStatsEnvp::kNow)
KOB_DEFINE_XDR_LIST(extent_stats_envp, ExtentStatsEnvp, int32_t, ExtentStatsEnvp::kNow)
KOB_DEFINE_CODER(xdr_GX_EXTENT_STATS_ENVP, ExtentStatsEnvp, ExtentStatsEnvp::kNow)

int32_t CH_extent_stats_to_102(const GX_EXTENT_STATS* record, GX_EXTENT_STATS_32* form,
                               int32_t check) {
  // Both counts are tested before the form is touched.
  if (check && (record->nFeatures > INT32_MAX || record->totalPoints > INT32_MAX))
    return GXE_OVERFLOW_32BIT;
  *form = {record->envelope, static_cast<int32_t>(record->nFeatures),
           static_cast<int32_t>(record->totalPoints)};
  return GXE_SUCCESS;
}

// Widening always fits, so this cannot fail.
int32_t CH_extent_stats_from_102(const GX_EXTENT_STATS_32* form, GX_EXTENT_STATS* record) {
  *record = {form->envelope, form->nFeatures, form->totalPoints};
  return GXE_SUCCESS;
}
