// Within a process all filters come first, each with its compiled relation, and then the shapes
// with their coordinate references.
//
// Over XDR a filter's shape lies between its fields, and the coordinate reference behind it is a
// record of its own. So an array of k shape filters takes 2 x k + 1 records.
#include "base/protocol/filter_record.h"

#include <cstdlib>

#include "base/geometry/tq.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/feature_record.h"
#include "base/system/error_log.h"

using namespace kob;
using wire::Coordref;
using wire::Feature;

namespace {

// Names the form a peer expects for the filter array. One value settles three things at once: the
// filter record itself, the feature form of its shape and the form of its coordinate reference.
enum class Filters { kNow, k102, k91, k83, k30 };

// The tests run from the surest sign to the weakest: the old protocol decides alone, then what the
// peer speaks, newest first, and the release number only for the rest. There 89000 gives k83 and
// 89001 gives k91.
Filters filters_layout(const CHANLSYS* channel) {
  if (channel->old_protocol) return Filters::k30;
  if (speaks(channel, k64BitIds)) return Filters::kNow;
  if (speaks(channel, kScsuTexts)) return Filters::k102;
  return channel->release < 89001 ? Filters::k83 : Filters::k91;
}

// Features changed less often than filters, so k102 and k91 share one form, and k83 and k30 the
// other.
Feature feature_layout(Filters layout) {
  if (layout == Filters::kNow) return Feature::kNow;
  return layout == Filters::k102 || layout == Filters::k91 ? Feature::k102 : Feature::k83;
}

Coordref coordref_layout(Filters layout) {
  if (layout == Filters::kNow || layout == Filters::k102) return Coordref::kNow;
  return layout == Filters::k91   ? Coordref::k91
         : layout == Filters::k83 ? Coordref::k83
                                  : Coordref::k30;
}

constexpr size_t kRelationSize = 256;  // with its terminator

bool has_shape(const GX_FILTER& filter) {
  return filter.filter_type == GX_SHAPE_FILTER;
}

// The filters, and behind them an area for each relation that may come.
GX_FILTER* allocate(int16_t count) {
  // The zeroes of calloc matter: a filter that is never reached has a null shape, which the
  // caller's freeing relies on, and a relation shorter than its area is already terminated.
  // Callers pass a count of at least 1.
  return static_cast<GX_FILTER*>(std::calloc(count, sizeof(GX_FILTER) + kRelationSize));
}
// Hands out the areas in the order of asking. With 3 filters the second relation starts 256 bytes
// behind `filters + 3`. A filter asks at most once, so there are enough areas.
char* relation_area(GX_FILTER* filters, int16_t count, int16_t* used) {
  return reinterpret_cast<char*>(filters + count) + kRelationSize * (*used)++;
}

// A shape to read into, which becomes the filter's when `read` succeeds.
template <class Mover, class Read>
void read_shape(Mover& mover, GX_FILTER& filter, Read&& read) {
  if (mover.status() != GXE_SUCCESS) return;
  auto* shape = static_cast<GX_SHAPE*>(std::calloc(1, sizeof(GX_SHAPE)));
  if (!shape) return mover.fail(kNoMemory);
  // The reference must exist before `read` runs, because the coordinate reference that comes is
  // read into it.
  if (int32_t code = TqCoordRefCreate(&shape->coordref)) {
    mover.fail(GXS_map_shape_error_to_kob(code));
  } else {
    read(*shape);
  }
  // The status is asked again because `read` reports its failure through the mover. A half-read
  // shape is freed here and never reaches the filter, so the caller cannot free it a second time.
  if (mover.status() == GXE_SUCCESS) {
    filter.shape = shape;
  } else {
    TqShapeFree(shape);
  }
}

// --- XDR ----------------------------------------------------------------------------------------

// Ends the record within the item, or goes to the one that follows in it.
void next_record(XdrFields& f) {
  // After a failure the stream is left where it is. FALSE lets a finished record stay in the
  // buffer until more is written or the stream is flushed.
  if (f.ok())
    f.check(f.reading() ? xdrrec_skiprecord(f.xdr()) : xdrrec_endofrecord(f.xdr(), FALSE));
}

// The length goes first and leaves out the terminator; a null relation goes as length 0. When
// reading, `cbm_compiled` must already point to a zeroed area, since no terminator comes with the
// bytes.
void code_relation(XdrFields& f, GX_FILTER& r) {
  uint32_t length = 0;
  if (!f.reading()) length = r.cbm_compiled ? static_cast<uint32_t>(strlen(r.cbm_compiled)) : 0;
  f(length);
  // Checked before the bytes are read into the area: 255 still leaves room for the terminator, 256
  // does not.
  if (f.ok() && f.reading() && length >= kRelationSize) return f.fail(GXE_FAILED);
  f.bytes(r.cbm_compiled, length);
}

void code_head(XdrFields& f, GX_FILTER& r, Filters layout) {
  f(r.table);
  f(r.column, layout == Filters::kNow ? 128 : 129);
  f(r.filter_type);
  // Applies to writing as well as reading. An unknown type would leave open whether a shape or an
  // id follows, so nothing behind it could be placed.
  if (f.ok() && r.filter_type != GX_SHAPE_FILTER && r.filter_type != GX_ID_FILTER)
    return f.fail(GXE_FAILED);
  // For a shape filter the head ends here, and the shape takes the place of the id and its table.
  if (has_shape(r)) return;
  if (layout == Filters::kNow) {
    f(r.id);
  } else {
    f.low(r.id);
  }
  f(r.id_table);
}

// Closes two records: the one that holds the head and the feature, and the one with the coordinate
// reference. The method and truth that follow therefore open a third.
void code_shape(XdrFields& f, GX_SHAPE& shape, Filters layout) {
  wire::feature(f, shape, feature_layout(layout));
  next_record(f);
  if (f.ok()) wire::coordref(f, shape.coordref, coordref_layout(layout));
  next_record(f);
}

int32_t write_filters(XDR* xdr, int16_t count, const GX_FILTER* filters, Filters layout) {
  // Nothing that is begun can be taken back.
  for (int16_t i = 0; i < count; ++i)
    if (has_shape(filters[i]) && !filters[i].shape) return GXE_BAD_SHAPE;
  return wire::record_status(write_xdr(xdr, [&](XdrFields& f) {
    f(count);
    for (int16_t i = 0; i < count && f.ok(); ++i) {
      // The coders serve both directions and so take a filter they could change.
      auto& r = const_cast<GX_FILTER&>(filters[i]);
      code_head(f, r, layout);
      if (f.ok() && has_shape(r)) code_shape(f, *r.shape, layout);
      f.each(r.method, r.truth);
      if (r.method == SM_CBM) code_relation(f, r);
    }
  }));
}

// The array is handed over before it is filled, so that after a failure the caller still holds the
// filters and shapes that came. A count below 1 is a success without an array.
int32_t read_filters(XDR* xdr, int16_t* count, GX_FILTER** filters, Filters layout) {
  return wire::record_status(read_xdr(xdr, [&](XdrFields& f) {
    f(*count);
    if (!f.ok() || *count < 1) return;
    *filters = allocate(*count);
    if (!*filters) return f.fail(kNoMemory);
    int16_t relations = 0;
    for (int16_t i = 0; i < *count && f.ok(); ++i) {
      GX_FILTER& r = (*filters)[i];
      code_head(f, r, layout);
      if (f.ok() && has_shape(r))
        read_shape(f, r, [&](GX_SHAPE& shape) { code_shape(f, shape, layout); });
      f.each(r.method, r.truth);
      // The status comes first, because a method that was not read must not decide whether a
      // relation follows.
      if (!f.ok() || r.method != SM_CBM) continue;
      r.cbm_compiled = relation_area(*filters, *count, &relations);
      code_relation(f, r);
    }
  }));
}

// --- Within a process ---------------------------------------------------------------------------

struct Filter102 {
  // With two bytes to a WChar, the table and column take 840 + 260 bytes, which puts `filter_type`
  // at 1100, `id_table` at 1108 and `method` at 1952.
  WChar table[420], column[130];
  int32_t filter_type;
  int32_t id;
  WChar id_table[420];
  int32_t reserved1948;
  int32_t method, truth;
  char reserved1960[16];
};
GX_RECORD_SIZE(Filter102, 1976);
GX_FIELD_AT(Filter102, method, 1952);

struct Filter91 {
  // These 549 bytes are padded to 552, where `filter_type` lies. `id_table` runs from 564 to 984,
  // so `method` lies outside the 888 bytes of the shortest form.
  char table[420], column[129];
  int32_t filter_type;
  int32_t reserved556;
  int32_t id;
  char id_table[420];
  int32_t method, truth;
  char reserved992[16];
};
GX_RECORD_SIZE(Filter91, 1008);
GX_FIELD_AT(Filter91, id_table, 564);
// 3.0 has the first bytes of that, up to somewhere in the table of the id.
constexpr size_t kFilterSize30 = 888;

template <class Convert, class Block>
void convert_filter(Convert& c, GX_FILTER& r, Block& b) {
  c(r.table, b.table);
  c(r.column, b.column);
  c(r.filter_type, b.filter_type);
  // Relies on the type having been converted just above: when reading, it is the block's type that
  // decides. A shape filter sends 0 as its id and gets 0 back, whatever the block holds.
  int64_t id = has_shape(r) ? 0 : r.id;
  c(id, b.id);
  if (Convert::kReading) r.id = has_shape(r) ? 0 : id;
  c(r.id_table, b.id_table);
  c(r.method, b.method);
  c(r.truth, b.truth);
}

template <class Blocks>
void move_filter(Blocks& blocks, GX_FILTER& r, Filters layout) {
  // kNow moves the filter as it lies in memory, pointers included, which is why the reader clears
  // them. k91 and k83 share the default: they differ only in the shapes that follow.
  switch (layout) {
    case Filters::kNow:
      return blocks.whole(r);
    case Filters::k102:
      return blocks.template as<Filter102>(r);
    case Filters::k30:
      return blocks.template as<Filter91>(r, kFilterSize30);
    default:
      return blocks.template as<Filter91>(r);
  }
}

// A length with the terminator, 0 for none, and the bytes.
void post_relation(wire::WriteBlocks& blocks, const GX_FILTER& r) {
  const size_t length = r.cbm_compiled ? strlen(r.cbm_compiled) : 0;
  // A relation "abc" gives 4, an empty or null one 0. The reader takes a post of just this size,
  // so the two must agree.
  const int32_t size = length ? static_cast<int32_t>(length) + 1 : 0;
  blocks.whole(size);
  if (blocks.status() == GXE_SUCCESS && !blocks.end().post(r.cbm_compiled, size))
    blocks.fail(GXE_FAILED);
}

void take_relation(wire::ReadBlocks& blocks, GX_FILTER& r) {
  int32_t size = 0;
  blocks.whole(size);
  if (blocks.status() != GXE_SUCCESS) return;
  // The size counts the terminator, so 256 is allowed here where the XDR length stops at 255. A
  // negative size is refused before the cast would turn it into a huge one.
  if (size < 0 || static_cast<size_t>(size) > kRelationSize) {
    GXS_print_koberr(blocks.end().log, 0,
                     "CMEM_read_safe_astring: String too long (%d read, %d allowed)\n", size,
                     static_cast<int>(kRelationSize));
    return blocks.fail(GXE_FAILED);
  }
  if (!blocks.end().take(r.cbm_compiled, size)) return blocks.fail(GXE_FAILED);
  // All 256 bytes may come from the peer without a terminator among them. Shorter relations end in
  // the zeroes of the allocation.
  r.cbm_compiled[kRelationSize - 1] = 0;
}

// The k30 block ends before `method`, so its reader could not tell that a relation follows. Writer
// and reader both ask here and thus agree on the number of posts. The XDR coder makes no such
// exception.
bool brings_relation(const GX_FILTER& r, Filters layout) {
  return r.method == SM_CBM && layout != Filters::k30;
}

int32_t write_filters(CMEM_END& end, int16_t count, const GX_FILTER* filters, Filters layout) {
  for (int16_t i = 0; i < count; ++i)
    if (has_shape(filters[i]) && !filters[i].shape) return GXE_BAD_SHAPE;
  wire::WriteBlocks blocks(end);
  blocks.whole(count);
  for (int16_t i = 0; i < count; ++i) {
    auto& r = const_cast<GX_FILTER&>(filters[i]);
    move_filter(blocks, r, layout);
    if (brings_relation(r, layout)) post_relation(blocks, r);
  }
  for (int16_t i = 0; i < count; ++i) {
    if (!has_shape(filters[i])) continue;
    wire::feature(blocks, *filters[i].shape, feature_layout(layout));
    wire::coordref(blocks, filters[i].shape->coordref, coordref_layout(layout));
  }
  // The peer may be waiting for the rest of the array, so the link is closed unless the posts are
  // still held back.
  if (blocks.status() != GXE_SUCCESS) end.break_off();
  return blocks.status();
}

int32_t read_filters(CMEM_END& end, int16_t* count, GX_FILTER** filters, Filters layout) {
  wire::ReadBlocks blocks(end);
  blocks.whole(*count);
  if (blocks.status() == GXE_SUCCESS && *count < 1) return GXE_SUCCESS;
  // A lack of memory does not return at once: the filters are still on their way, and the link has
  // to be closed below.
  if (blocks.status() == GXE_SUCCESS && !(*filters = allocate(*count))) blocks.fail(kNoMemory);
  int16_t relations = 0;
  for (int16_t i = 0; i < *count && blocks.status() == GXE_SUCCESS; ++i) {
    GX_FILTER& r = (*filters)[i];
    move_filter(blocks, r, layout);
    // The pointers are the peer's.
    if (has_shape(r)) r.shape = nullptr;
    r.cbm_source = nullptr;
    r.cbm_compiled = nullptr;
    // The pointers are cleared before this test, so that even a filter that failed to come whole
    // leaves the caller no address of the peer's to free.
    if (blocks.status() != GXE_SUCCESS || !brings_relation(r, layout)) continue;
    r.cbm_compiled = relation_area(*filters, *count, &relations);
    take_relation(blocks, r);
  }
  // The shapes come behind the last filter, and the types read in the first pass tell which
  // filters have one.
  for (int16_t i = 0; i < *count && blocks.status() == GXE_SUCCESS; ++i) {
    GX_FILTER& r = (*filters)[i];
    if (!has_shape(r)) continue;
    read_shape(blocks, r, [&](GX_SHAPE& shape) {
      wire::feature(blocks, shape, feature_layout(layout));
      wire::coordref(blocks, shape.coordref, coordref_layout(layout));
    });
  }
  if (blocks.status() != GXE_SUCCESS) end.close();
  return blocks.status();
}

}  // namespace

namespace kob::wire {

// The block types name their fields alike, so this overload and the next can share one conversion.
template <class Convert>
static void convert(Convert& c, GX_FILTER& r, Filter102& b) {
  convert_filter(c, r, b);
}
template <class Convert>
static void convert(Convert& c, GX_FILTER& r, Filter91& b) {
  convert_filter(c, r, b);
}

}  // namespace kob::wire

int32_t XDR_write_filter_array(XDR* xdr, int16_t count, const GX_FILTER* filters) {
  return write_filters(xdr, count, filters, Filters::kNow);
}
int32_t XDR_read_filter_array(XDR* xdr, int16_t* count, GX_FILTER** filters) {
  *count = 0;
  *filters = nullptr;
  return read_filters(xdr, count, filters, Filters::kNow);
}

int32_t CH_write_filter_array(CHANLSYS* channel, int16_t count, const GX_FILTER* filters) {
  const Filters layout = filters_layout(channel);
  show_write(channel, Item::kFilterArray, filters, count);
  return on_transport(
      channel, [&](XDR* xdr) { return write_filters(xdr, count, filters, layout); },
      [&](CMEM_END& end) { return write_filters(end, count, filters, layout); });
}
int32_t CH_read_filter_array(CHANLSYS* channel, int16_t* count, GX_FILTER** filters) {
  // Chosen once, so that both transports get the same layout for this peer.
  const Filters layout = filters_layout(channel);
  *count = 0;
  *filters = nullptr;
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return read_filters(xdr, count, filters, layout); },
      [&](CMEM_END& end) { return read_filters(end, count, filters, layout); });
  show_read(channel, status, Item::kFilterArray, *filters, *count);
  return status;
}
