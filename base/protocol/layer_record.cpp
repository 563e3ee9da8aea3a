#include "base/protocol/layer_record.h"

#include <memory>

#include "base/geometry/tq.h"
#include "base/protocol/coordref_record.h"

using namespace kob;
using wire::Coordref;

namespace {

struct Layer102 {
  char tag[4];
  int32_t layer_id;
  GX_ENVELOPE envelope;
  WChar description[65];
  double grid_sizes[3];
  uint32_t eflags;
  WChar database[129], owner[129], table[160], spatial_column[32];
  int32_t creation_date;
  uint32_t privileges;
  WChar config_keyword[32];
  int32_t array_size, stats_date;
  uint64_t minimum_id;
  const void* coordref;  // the writer's
  uint32_t options, options2;
  double min_z, min_m, max_z, max_m;
  const void* secondary_coordref;  // the writer's, when one follows
};
GX_RECORD_SIZE(Layer102, 1248);
GX_FIELD_AT(Layer102, minimum_id, 1184);

// A layer as release 9.1 has it. Earlier ones have only the beginning.
struct Layer91 {
  char tag[4];
  int32_t layer_id;
  GX_ENVELOPE envelope;
  char description[65];
  double grid_sizes[3];
  uint32_t eflags;
  char database[129], owner[129], table[160], spatial_column[34];
  int32_t creation_date;
  uint32_t privileges;
  char config_keyword[32];
  int32_t array_size, stats_date;
  uint32_t minimum_id;
  const void* coordref;
  uint32_t options, options2;
  double min_z, min_m, max_z, max_m;
};
GX_RECORD_SIZE(Layer91, 696);
GX_FIELD_AT(Layer91, creation_date, 592);
GX_FIELD_AT(Layer91, options, 656);
GX_FIELD_AT(Layer91, min_z, 664);

template <class Convert, class Block>
void convert(Convert& c, GX_LAYERINFO& r, Block& b) {
  c.out(r.tag, b.tag);
  c(r.layer_id, b.layer_id);
  c(r.envelope, b.envelope);
  c(r.description, b.description);
  c(r.grid_sizes, b.grid_sizes);
  c(r.eflags, b.eflags);
  c(r.database, b.database);
  c(r.owner, b.owner);
  c(r.table, b.table);
  c(r.spatial_column, b.spatial_column);
  c(r.creation_date, b.creation_date);
  c(r.privileges, b.privileges);
  c(r.config_keyword, b.config_keyword);
  c(r.array_size, b.array_size);
  c(r.stats_date, b.stats_date);
  c(r.minimum_id, b.minimum_id);
  c.out(r.coordref, b.coordref);
  c(r.options, b.options);
  c(r.options2, b.options2);
  c(r.min_z, b.min_z);
  c(r.min_m, b.min_m);
  c(r.max_z, b.max_z);
  c(r.max_m, b.max_m);
  if constexpr (requires { b.secondary_coordref; })
    c.out(r.secondary_coordref, b.secondary_coordref);
}

bool carries_secondary(const GX_LAYERINFO& r) {
  return r.secondary_coordref && (r.options & GX_LAYER_HAS_SECONDARY) &&
         !(r.secondary_coordref->flags & GX_COORDREF_NOT_SECONDARY);
}

void set_empty_range(GX_LAYERINFO& r) {
  r.min_z = r.min_m = GX_EMPTY_MIN;
  r.max_z = r.max_m = GX_EMPTY_MAX;
}

void drop_secondary(GX_LAYERINFO& r) {
  if (r.secondary_coordref) TqCoordRefFree(r.secondary_coordref);
  r.secondary_coordref = nullptr;
}

// One that the record has no room for is read all the same, since more may follow.
template <class Mover>
void read_secondary(Mover& mover, GX_LAYERINFO& r) {
  GX_COORDREF* dropped = nullptr;
  if (!r.secondary_coordref && TqCoordRefCreate(&dropped) != GXE_SUCCESS)
    return mover.fail(kNoMemory);
  wire::coordref(mover, dropped ? dropped : r.secondary_coordref, Coordref::kNow);
  if (dropped) TqCoordRefFree(dropped);
}

struct Layer {
  using Record = GX_LAYERINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kLayer, kList = Item::kLayerList;

  enum Layout { kNow, k102, k91, k83, k30 };
  static Layout old_layout(const CHANLSYS* channel) {
    return channel->old_protocol ? k30 : channel->release < 89001 ? k83 : k91;
  }
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, k64BitIds)    ? kNow
           : speaks(channel, kScsuTexts) ? k102
                                         : old_layout(channel);
  }
  static Coordref nested(Layout layout) {
    switch (layout) {
      case k91:
        return Coordref::k91;
      case k83:
        return Coordref::k83;
      case k30:
        return Coordref::k30;
      default:
        return Coordref::kNow;
    }
  }

  static void fields(XdrFields& f, Record& r, Layout layout) {
    f.each(r.layer_id, r.description, r.grid_sizes, r.envelope, r.eflags, r.database, r.table,
           r.owner, r.spatial_column, r.creation_date, r.privileges, r.config_keyword, r.array_size,
           r.stats_date);
    if (layout == kNow) {
      f(r.minimum_id);
    } else {
      f.low(r.minimum_id);
    }
    if (layout == k30) return;
    f(r.options);
    if (layout == kNow) {
      uint64_t options2 = r.options2;
      f(options2);
      if (f.reading()) r.options2 = static_cast<uint32_t>(options2);
    } else {
      f(r.options2);
    }
    if (layout == k83) return;
    f.each(r.min_z, r.min_m, r.max_z, r.max_m);
    if (layout == k91) return;
    int32_t follows = carries_secondary(r);
    f.flag(follows);
    if (!f.reading()) return;
    // Older readers leave the bit in the options that they keep and send on.
    r.options &= ~GX_LAYER_SECONDARY_FOLLOWS;
    if (follows) r.options |= GX_LAYER_SECONDARY_FOLLOWS;
  }

  static void rest(XdrFields& f, Record& r, Layout layout) {
    wire::coordref(f, r.coordref, nested(layout));
    if (layout != kNow && layout != k102) return;
    if (!f.reading()) {
      if (carries_secondary(r)) wire::coordref(f, r.secondary_coordref, Coordref::kNow);
    } else if (r.options & GX_LAYER_SECONDARY_FOLLOWS) {
      read_secondary(f, r);
      r.options &= ~GX_LAYER_SECONDARY_FOLLOWS;
    }
  }

  // Old peers have no secondary reference and at first no range. Callers know from which function
  // they have a record, and what it leaves alone.
  static void finish(Record& r, Layout layout, bool in_list) {
    if (layout == k83 || (layout == k30 && in_list)) set_empty_range(r);
    if (layout == k91 || ((layout == k83 || layout == k30) && !in_list)) drop_secondary(r);
  }

  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    const bool secondary = carries_secondary(r);
    if (layout == kNow || layout == k102) {
      // The reader goes by this pointer.
      Record posted = r;
      if (!secondary) posted.secondary_coordref = nullptr;
      if (layout == kNow) {
        blocks.whole(posted);
      } else {
        blocks.as<Layer102>(posted);
      }
    } else {
      blocks.as<Layer91>(r, old_size(layout));
    }
    wire::coordref(blocks, r.coordref, nested(layout));
    if (secondary && (layout == kNow || layout == k102))
      wire::coordref(blocks, r.secondary_coordref, Coordref::kNow);
  }

  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    bool follows = false;
    if (layout == kNow) {
      GX_COORDREF* own = r.secondary_coordref;
      blocks.whole(r, &Record::tag, &Record::coordref);
      follows = r.secondary_coordref && blocks.status() == GXE_SUCCESS;
      r.secondary_coordref = own;
    } else if (layout == k102) {
      Layer102 block;
      blocks.as(r, block);
      follows = block.secondary_coordref;
    } else {
      blocks.as<Layer91>(r, old_size(layout));
      if (layout == k83) set_empty_range(r);
      drop_secondary(r);
    }
    wire::coordref(blocks, r.coordref, nested(layout));
    if (follows) read_secondary(blocks, r);
  }

  static size_t old_size(Layout layout) {
    return layout == k30   ? offsetof(Layer91, options)
           : layout == k83 ? offsetof(Layer91, min_z)
                           : sizeof(Layer91);
  }
};

}  // namespace

KOB_DEFINE_RECORD(layer, Layer, Layer::layout(channel))
KOB_DEFINE_LIST(layer, Layer, int32_t, Layer::layout(channel))
KOB_DEFINE_RECORD(layer_102, Layer, Layer::k102)
KOB_DEFINE_LIST_AS(layer_list_102, Layer, int32_t, Layer::k102)
KOB_DEFINE_RECORD(layer_91, Layer, Layer::old_layout(channel))
KOB_DEFINE_LIST_91(layer, Layer, int32_t, Layer::old_layout(channel))
KOB_DEFINE_XDR_RECORD(layer, Layer, Layer::kNow)
KOB_DEFINE_XDR_LIST(layer, Layer, int32_t, Layer::kNow)
KOB_DEFINE_CODER(xdr_LAYER, Layer, Layer::kNow)
KOB_DEFINE_CODER(xdr_LAYER_30, Layer, Layer::k30)
