/*
 * Carries the statistics of a layer and of its spatial index over a channel, and turns them into
 * forms with 32-bit counts and back. A descriptor for each of the two records picks the layout
 * from what the channel speaks, and the macros build the record functions on it. Its fields() goes
 * through the record field by field for XDR, while blocks() passes the struct whole or as an older
 * form. The convert() templates pair the fields of record and form for both directions, so a new
 * field belongs there as well as in the field walk.
 */
#include "base/protocol/layer_stats_record.h"

using namespace kob;

// --- Layers -------------------------------------------------------------------------------------

template <class Convert>
static void convert(Convert& c, GX_LAYER_STATS& r, GX_LAYER_STATS_32& b) {
  // The record comes first and the form second in both directions. Which of them is written
  // depends on c: to_form passes a ToBlock, from_form a FromBlock.
  c(r.layer_id, b.layer_id);
  c(r.NILs, b.NILs);
  c(r.POINTs, b.POINTs);
  c(r.MultiPOINTs, b.MultiPOINTs);
  c(r.LINEs, b.LINEs);
  c(r.MultiLINEs, b.MultiLINEs);
  c(r.SIMPLE_LINEs, b.SIMPLE_LINEs);
  c(r.MultiSIMPLE_LINEs, b.MultiSIMPLE_LINEs);
  c(r.AREAs, b.AREAs);
  c(r.MultiAREAs, b.MultiAREAs);
  c(r.TotalFeatures, b.TotalFeatures);
  c(r.bounds, b.bounds);
  c(r.lastModified, b.lastModified);
  c(r.minFid, b.minFid);
  c(r.maxFid, b.maxFid);
  c(r.minPoints, b.minPoints);
  c(r.maxPoints, b.maxPoints);
  c(r.minArea, b.minArea);
  c(r.maxArea, b.maxArea);
  c(r.minLength, b.minLength);
  c(r.maxLength, b.maxLength);
  c(r.averagePoints, b.averagePoints);
  c(r.averageArea, b.averageArea);
  c(r.averageLength, b.averageLength);
}

namespace {

// Two layouts are enough here, since no field is a text: the change of text coding that splits the
// older index layouts makes no difference.
struct LayerStats {
  using Record = GX_LAYER_STATS;
  using Count = int32_t;
  static constexpr Item kItem = Item::kGxLayerStats;

  enum Layout { kNow, k102 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, k64BitIds) ? kNow : k102; }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    // Keeps one list of counts for both layouts. For older peers each count goes through low(),
    // which carries the lower 32 bits: 2,147,483,648 arrives as -2,147,483,648, and -1 stays -1.
    const auto counts = [&](auto&... count) {
      if (layout == kNow) {
        f.each(count...);
      } else {
        (f.low(count), ...);
      }
    };
    f(r.layer_id);
    // The order of these calls is the order in the stream, for writing and reading alike. Moving a
    // field breaks the exchange with peers that have the old order.
    counts(r.NILs, r.POINTs, r.MultiPOINTs, r.LINEs, r.MultiLINEs, r.SIMPLE_LINEs,
           r.MultiSIMPLE_LINEs, r.AREAs, r.MultiAREAs, r.TotalFeatures);
    f(r.bounds);
    // lastModified is narrowed like the counts, so it belongs in this group and not with the
    // fields below, which are the same in both layouts.
    counts(r.lastModified, r.minFid, r.maxFid, r.minPoints, r.maxPoints);
    f.each(r.minArea, r.maxArea, r.minLength, r.maxLength, r.averagePoints, r.averageArea,
           r.averageLength);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    blocks.template as<GX_LAYER_STATS_32>(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(gx_layer_stats, LayerStats, LayerStats::layout(channel))
KOB_DEFINE_XDR_RECORD(gx_layer_stats, LayerStats, LayerStats::kNow)
KOB_DEFINE_CODER(xdr_LAYER_STATS, LayerStats, LayerStats::kNow)

// --- Spatial indexes ----------------------------------------------------------------------------

namespace {

constexpr int32_t kLevels = 3;

// A peer's number of levels, as far as the record has them.
int32_t levels_of(int32_t num_grids) {
  // 1000 becomes 3 and -1 becomes 0, so a loop up to the result stays inside grids.
  return std::clamp(num_grids, 0, kLevels);
}

// The texts end at 420 + 129 = 549, and 3 bytes of padding bring nGrids to 552. Three grids of 13
// counts, 52 bytes each, follow at 556 and end at 712.
struct SiStats91 {
  char table[420];
  char column[129];
  int32_t nGrids;
  GX_GRID_STATS_32 grids[kLevels];
};
GX_RECORD_SIZE(SiStats91, 712);
GX_FIELD_AT(SiStats91, nGrids, 552);

// Serves both widths of grid and any use of a count: coding it for XDR or checking its size. The
// order is that of the stream.
template <class Grid, class Use>
void each_count(Grid& g, Use&& use) {
  use(g.features);
  use(g.indexRecords);
  for (auto& count : g.groupCounts) use(count);
  use(g.maxFPG);
  use(g.gridCells);
  use(g.featuresInside1);
}

template <class Convert>
void convert_grid(Convert& c, GX_GRID_STATS& r, GX_GRID_STATS_32& b) {
  c(r.features, b.features);
  c(r.indexRecords, b.indexRecords);
  for (size_t i = 0; i < std::size(r.groupCounts); ++i) c(r.groupCounts[i], b.groupCounts[i]);
  c(r.maxFPG, b.maxFPG);
  c(r.gridCells, b.gridCells);
  c(r.featuresInside1, b.featuresInside1);
}

}  // namespace

template <class Convert, class Block>
static void convert(Convert& c, GX_SI_STATS& r, Block& b) {
  c(r.table, b.table);
  c(r.column, b.column);
  // The number comes from the side that is read and is stored clamped on the other. Only so many
  // grids are converted; what the target has in the others stays, which is why to_form clears the
  // form first.
  int32_t levels = levels_of(Convert::kReading ? b.nGrids : r.nGrids);
  (Convert::kReading ? r.nGrids : b.nGrids) = levels;
  for (int32_t i = 0; i < levels; ++i) convert_grid(c, r.grids[i], b.grids[i]);
}

namespace {

struct SiStats {
  using Record = GX_SI_STATS;
  using Count = int32_t;
  static constexpr Item kItem = Item::kGxSiStats;

  enum Layout { kNow, k102, k91 };
  static Layout layout(const CHANLSYS* channel) {
    // Asks for the newest ability first. A peer without 64-bit ids still gets the 102 form if it
    // speaks kScsuTexts, and the 91 form otherwise.
    return speaks(channel, k64BitIds) ? kNow : speaks(channel, kScsuTexts) ? k102 : k91;
  }

  // All levels travel, whatever nGrids says.
  template <class Stats>
  static void code(XdrFields& f, Stats& r) {
    f(r.table);
    f(r.column, 128);
    f(r.nGrids);
    for (auto& grid : r.grids) each_count(grid, f);
  }
  static void fields(XdrFields& f, Record& r, Layout layout) {
    if (layout == kNow) {
      code(f, r);
      // The number was read as the peer sent it. It is clamped only now, since all grids are in
      // the stream anyway and their place doesn't depend on it.
      if (f.reading()) r.nGrids = levels_of(r.nGrids);
      return;
    }
    // Starts as zeros, and the conversion fills only the levels in use, so the rest go out as
    // zeros.
    GX_SI_STATS_32 form{};
    if (!f.reading()) CH_si_stats_to_102(&r, &form, 0);
    code(f, form);
    // The record is touched only after the whole form has arrived; a failed read in an old layout
    // leaves it as it was.
    if (f.reading() && f.ok()) CH_si_stats_from_102(&form, &r);
  }
  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
  }
  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
    // A whole record brings nGrids just as the writer had it, so the limit is applied here for
    // whoever loops over the levels later.
    r.nGrids = levels_of(r.nGrids);
  }

 private:
  template <class Blocks>
  static void move(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r);
    if (layout == k102) return blocks.template as<GX_SI_STATS_32>(r);
    blocks.template as<SiStats91>(r);
  }
};

template <class Form, class Stats>
void to_form(const Stats* record, Form* form) {
  // Clears padding and unused levels too, so that no leftover bytes of the caller's memory stay in
  // the form.
  memset(static_cast<void*>(form), 0, sizeof *form);
  TextCoder unused;  // both have wide texts
  wire::ToBlock to(unused);
  convert(to, const_cast<Stats&>(*record), *form);
}
template <class Form, class Stats>
int32_t from_form(const Form* form, Stats* record) {
  TextCoder unused;
  wire::FromBlock from(unused);
  // convert() takes both sides as mutable because it serves both directions. With FromBlock the
  // form is only read.
  convert(from, *record, const_cast<Form&>(*form));
  return GXE_SUCCESS;
}

}  // namespace

KOB_DEFINE_RECORD(gx_si_stats, SiStats, SiStats::layout(channel))
KOB_DEFINE_XDR_RECORD(gx_si_stats, SiStats, SiStats::kNow)
KOB_DEFINE_CODER(xdr_S_INDEX_STATS, SiStats, SiStats::kNow)

int32_t CH_read_gx_si_stats_91(CHANLSYS* channel, GX_SI_STATS* record) {
  // Takes the 91 layout whatever the channel speaks, for a caller who knows that the data has it.
  return wire::read<SiStats>(channel, record, SiStats::k91);
}

bool_t xdr_GX_GRID_STATS(XDR* xdr, GX_GRID_STATS* record) {
  XdrFields f(xdr);
  each_count(*record, f);
  return f.ok();
}

// --- 32-bit forms -------------------------------------------------------------------------------

int32_t CH_layer_stats_to_102(const GX_LAYER_STATS* record, GX_LAYER_STATS_32* form,
                              int32_t check) {
  const GX_LAYER_STATS& r = *record;
  // All 15 narrowed values are compared before anything is converted. With 2,147,483,648 in one of
  // them the caller gets an error and an empty form, not a cut number.
  if (check &&
      std::max({r.NILs, r.POINTs, r.MultiPOINTs, r.LINEs, r.MultiLINEs, r.SIMPLE_LINEs,
                r.MultiSIMPLE_LINEs, r.AREAs, r.MultiAREAs, r.TotalFeatures, r.lastModified,
                r.minFid, r.maxFid, r.minPoints, r.maxPoints}) > INT32_MAX) {
    *form = {};
    return GXE_OVERFLOW_32BIT;
  }
  to_form(record, form);
  return GXE_SUCCESS;
}

int32_t CH_layer_stats_from_102(const GX_LAYER_STATS_32* form, GX_LAYER_STATS* record) {
  return from_form(form, record);
}

int32_t CH_si_stats_to_102(const GX_SI_STATS* record, GX_SI_STATS_32* form, int32_t check) {
  to_form(record, form);
  // Unlike the layer's function, this one converts first, so on overflow the form holds the cut
  // counts. Levels beyond nGrids are not checked, as they are zero in the form: with nGrids 1, a
  // huge count in grids[1] is no overflow.
  bool fits = true;
  for (int32_t i = 0; i < levels_of(record->nGrids); ++i)
    each_count(record->grids[i], [&](int64_t count) { fits &= count <= INT32_MAX; });
  return check && !fits ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

int32_t CH_si_stats_from_102(const GX_SI_STATS_32* form, GX_SI_STATS* record) {
  return from_form(form, record);
}
