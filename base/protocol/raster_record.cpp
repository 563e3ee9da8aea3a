/*
 * Describes how rasters, their attributes, bands and columns travel as records, in the newest form
 * and in those of older peers. For each kind a struct picks a layout from the channel, codes the
 * fields for XDR in both directions, and moves blocks of memory for CMEM_END; the KOB_DEFINE
 * macros take these structs. Old layouts go through a fixed record and a convert function, or are
 * cut from the front of the newest. Constraints are coded by hand, because an array of band
 * numbers follows them. Pointers that arrive in a block are the writer's and at most say that
 * something is there.
 */
#include "base/protocol/raster_record.h"

#include "base/geometry/tq.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/raster_objects.h"

using namespace kob;
using wire::Coordref;

// --- Rasters ------------------------------------------------------------------------------------

namespace {

// 4 + 4 + 4 + 65 bytes make 77, and the alignment of the integers rounds that up to the 80 of the
// old record.
struct Raster91 {
  char tag[4];
  int32_t raster_id, column_id;
  char description[65];
};
GX_RECORD_SIZE(Raster91, 80);

template <class Convert>
void convert(Convert& c, GX_RASTERINFO& r, Raster91& b) {
  c.out(r.tag, b.tag);
  c(r.raster_id, b.raster_id);
  c(r.column_id, b.column_id);
  c(r.description, b.description);
}

struct Raster {
  using Record = GX_RASTERINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kRaster;

  enum Layout { kNow, k91 };
  static Layout layout(const CHANLSYS* channel) { return speaks(channel, kScsuTexts) ? kNow : k91; }

  static void fields(XdrFields& f, Record& r, Layout) {
    f.each(r.raster_id, r.column_id);
    f.string(r.description);
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r, &Record::tag);
    blocks.template as<Raster91>(r);
  }
};

}  // namespace

KOB_DEFINE_RECORD(raster, Raster, Raster::layout(channel))
KOB_DEFINE_RECORD(raster_91, Raster, Raster::k91)

// --- Attributes ---------------------------------------------------------------------------------

namespace {

// A flag that something is there. Old peers take it from an address, and newer ones never use it as
// one.
template <class Object>
void code_mark(XdrFields& f, Object*& pointer) {
  // A 64-bit address goes as its low 32 bits. For 0x7f2500000000 those are 0, which would read as
  // nothing there, so 1 is sent instead. The reader turns any number but 0 into a pointer of value
  // 1, to be tested and not followed.
  const auto low = static_cast<int32_t>(reinterpret_cast<uintptr_t>(pointer));
  int32_t mark = pointer && low == 0 ? 1 : low;
  f(mark);
  if (f.reading()) pointer = reinterpret_cast<Object*>(intptr_t{mark != 0});
}

struct RasterAttr {
  using Record = GX_RASTERATTR;
  using Count = int32_t;
  static constexpr Item kItem = Item::kRasterattr;

  // By the release alone. Within a process 10.0 has the newest block.
  enum Layout { kNow, k100, k93, k82 };
  static Layout layout(const CHANLSYS* channel) {
    const auto since = [&](Since since) { return since.reached(channel->side, channel->release); };
    return channel->release < 89000 ? k82
           : since({101000, 89304}) ? kNow
           : since({94000, 89300})  ? k100
                                    : k93;
  }

  // Each layout is the next one cut short: k82 ends after the numbers, k93 after the block origin,
  // k100 after metadata_length, and kNow adds the mark of the callback. A field put in the middle
  // would shift all that old peers read after it.
  static void fields(XdrFields& f, Record& r, Layout layout) {
    raster_objects::code_raster_numbers(f, r);
    if (layout == k82) return;
    f.each(r.import_mode, r.block_origin_x, r.block_origin_y);
    if (layout == k93) return;
    code_mark(f, r.bands);
    f(r.metadata_length);
    if (layout == kNow) code_mark(f, r.callback);
  }
  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    // The peer may follow the addresses in it, so it must have taken the record before the writer
    // goes on.
    if (!blocks.end().post(&r, block_size(layout)) ||
        (has_addresses(r) && !blocks.end().out->settle()))
      blocks.fail(GXE_FAILED);
  }
  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    if (!blocks.end().take(&r, block_size(layout))) blocks.fail(GXE_FAILED);
  }

 private:
  // Decides whether the writer waits in settle(). With a pointer field missing here, the writer
  // could go on while the peer still follows that address.
  static bool has_addresses(const Record& r) {
    return r.callback || r.callback_data || r.colormap || r.band_pointers || r.bands || r.metadata;
  }
  // Blocks are cut from the record itself, so the order of its fields is part of the protocol: k93
  // moves the first 208 bytes, which the assertion below pins. k100 and kNow both move the whole
  // record and differ only in XDR.
  static size_t block_size(Layout layout) {
    return layout == k82   ? offsetof(Record, block_origin_x)
           : layout == k93 ? offsetof(Record, metadata_length)
                           : sizeof(Record);
  }
};
static_assert(offsetof(GX_RASTERATTR, metadata_length) == 208);

}  // namespace

KOB_DEFINE_RECORD(rasterattr, RasterAttr, RasterAttr::layout(channel))
KOB_DEFINE_RECORD(rasterattr_82, RasterAttr, RasterAttr::k82)

// --- Bands --------------------------------------------------------------------------------------

namespace {

// band_name starts at 104 and ends at 169, where the reserved bytes begin that fill the record up
// to 224. Layout k83 is this same record cut to 224 - 16 = 208 bytes, which takes only reserved
// bytes away.
struct Band91 {
  char tag[4];
  int32_t band_id, sequence_number, creation_date, modification_date, band_flags, band_types;
  int32_t band_width, band_height, tile_width, tile_height;
  double block_origin_x, block_origin_y;
  int32_t raster_id, column_id;
  GX_ENVELOPE envelope;
  char band_name[65];
  char reserved169[55];  // peers from before 89001 end 16 bytes earlier
};
GX_RECORD_SIZE(Band91, 224);
GX_FIELD_AT(Band91, band_name, 104);

template <class Convert>
void convert(Convert& c, GX_RASBANDINFO& r, Band91& b) {
  c.out(r.tag, b.tag);
  c(r.band_id, b.band_id);
  c(r.sequence_number, b.sequence_number);
  c(r.creation_date, b.creation_date);
  c(r.modification_date, b.modification_date);
  c(r.band_flags, b.band_flags);
  c(r.band_types, b.band_types);
  c(r.band_width, b.band_width);
  c(r.band_height, b.band_height);
  c(r.tile_width, b.tile_width);
  c(r.tile_height, b.tile_height);
  c(r.block_origin_x, b.block_origin_x);
  c(r.block_origin_y, b.block_origin_y);
  c(r.raster_id, b.raster_id);
  c(r.column_id, b.column_id);
  c(r.envelope, b.envelope);
  c(r.band_name, b.band_name);
}

struct Band {
  using Record = GX_RASBANDINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kRasterband, kList = Item::kRasterbandList;

  enum Layout { kNow, k91, k83 };
  // Never gives kNow, so the _91 functions keep to the old record even with a peer that speaks the
  // new one.
  static Layout old_layout(const CHANLSYS* channel) { return channel->release < 89001 ? k83 : k91; }
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, kScsuTexts) ? kNow : old_layout(channel);
  }

  // No objects are coded here, not even marks for them; code_band in raster_items.cpp does that. A
  // reader therefore ends with null pointers and an empty update_mask.
  static void fields(XdrFields& f, Record& r, Layout) {
    f.each(r.band_id, r.sequence_number, r.creation_date, r.modification_date, r.band_flags,
           r.band_types, r.band_width, r.band_height, r.tile_width, r.tile_height, r.block_origin_x,
           r.block_origin_y, r.raster_id, r.column_id, r.envelope);
    f.string(r.band_name);
    if (f.reading()) drop_objects(r);
  }
  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
  }
  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    move(blocks, r, layout);
    // The newest block brings the writer's pointers along, which must not be followed or released
    // here. The four below are cleared only for kNow, since Band91 has no such fields and leaves
    // them untouched.
    drop_objects(r);
    if (layout == kNow)
      r.geodata_transform = r.function_raster = r.key_properties = r.compression_properties =
          nullptr;
  }

 private:
  template <class Blocks>
  static void move(Blocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) return blocks.whole(r, &Record::tag, &Record::connection);
    blocks.template as<Band91>(r, layout == k83 ? sizeof(Band91) - 16 : sizeof(Band91));
  }
  static void drop_objects(Record& r) {
    r.statistics = nullptr;
    r.colormap = nullptr;
    r.transforms = nullptr;
    r.mvl_metadata = nullptr;
    r.update_mask = 0;
  }
};

}  // namespace

KOB_DEFINE_RECORD(rasterband, Band, Band::layout(channel))
KOB_DEFINE_RECORD(rasterband_91, Band, Band::old_layout(channel))
KOB_DEFINE_LIST_91(rasterband, Band, int32_t, Band::old_layout(channel))

// --- Constraints --------------------------------------------------------------------------------

namespace {

// Both callers come here only with num_bands above 0; for 0 calloc may return null, which would
// pass for a lack of memory. The array belongs to the constraint afterwards.
bool allocate_bands(GX_RASCONSTRAINT& r) {
  r.bands = static_cast<int32_t*>(std::calloc(r.num_bands, sizeof(int32_t)));
  return r.bands;
}

// A count of 0 or less means that no band numbers follow. The limit is tested only when reading,
// before the allocation, since the number then comes from the peer. The four bounds are on the
// wire only if has_envelope is set; otherwise the reader keeps the zeros of its calloc.
void code_constraint(XdrFields& f, GX_RASCONSTRAINT& r) {
  f.each(r.level, r.num_bands);
  if (f.ok() && r.num_bands > 0) {
    if (f.reading() && r.num_bands > kMostBands) return f.fail(GXE_FAILED);
    if (f.reading() && !allocate_bands(r)) return f.fail(kNoMemory);
    for (int32_t i = 0; i < r.num_bands && f.ok(); ++i) f(r.bands[i]);
  }
  f(r.has_envelope);
  if (r.has_envelope) f.each(r.minx, r.miny, r.maxx, r.maxy);
  f(r.interleave);
}

int32_t read_constraint(CMEM_END& end, GX_RASCONSTRAINT& r) {
  if (!end.take(r)) return GXE_FAILED;
  // The block brought the writer's address of the array. It has to go before the first return that
  // follows, or the caller would take it for memory of its own.
  r.bands = nullptr;
  if (r.num_bands < 1) return GXE_SUCCESS;
  int32_t status = GXE_FAILED;
  if (r.num_bands <= kMostBands)
    status =
        allocate_bands(r) ? status_of(end.take(r.bands, r.num_bands * sizeof *r.bands)) : kNoMemory;
  // Too many bands or no memory leave the band numbers untaken in the channel, where the next read
  // would take them for its own item. So the channel is closed.
  if (status != GXE_SUCCESS) end.close();
  return status;
}

}  // namespace

int32_t CH_write_rasconstraint(CHANLSYS* channel, const GX_RASCONSTRAINT* constraint) {
  show_write(channel, Item::kRasconstraint, constraint);
  return on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(xdr, [&](XdrFields& f) {
          code_constraint(f, const_cast<GX_RASCONSTRAINT&>(*constraint));
        });
      },
      [&](CMEM_END& end) {
        // With 3 bands, 12 bytes follow the struct; a count below 1 adds none, and read_constraint
        // then stops after the struct as well.
        const size_t count = std::max(constraint->num_bands, 0);
        return status_of(end.post(*constraint) &&
                         end.post(constraint->bands, count * sizeof(int32_t)));
      });
}

int32_t CH_read_rasconstraint(CHANLSYS* channel, GX_RASCONSTRAINT** constraint) {
  *constraint = static_cast<GX_RASCONSTRAINT*>(std::calloc(1, sizeof(GX_RASCONSTRAINT)));
  // Only here does the caller get a null pointer. After a failure further down, *constraint still
  // leads to the allocated record, and the caller has to free it along with any bands.
  if (!*constraint) return kNoMemory;
  const int32_t status = on_transport(
      channel,
      [&](XDR* xdr) {
        return read_xdr(xdr, [&](XdrFields& f) { code_constraint(f, **constraint); });
      },
      [&](CMEM_END& end) { return read_constraint(end, **constraint); });
  show_read(channel, status, Item::kRasconstraint, *constraint);
  return status;
}

// --- Columns ------------------------------------------------------------------------------------

namespace {

// The texts fill the record without a gap: 8 + 65 + 129 + 129 + 160 + 33 = 524, where
// creation_date starts. From there 8 + 32 + 4 + 8 bytes lead to 576, and a pointer of 8 bytes
// makes 584.
struct RasterColumn91 {
  char tag[4];
  int32_t column_id;
  char description[65], database[129], owner[129], table_name[160], column_name[33];
  int32_t creation_date, privileges;
  char config_keyword[32];
  uint32_t minimum_id;
  int32_t base_column_id, column_mask;
  const void* coordref;  // the writer's, when one follows
};
GX_RECORD_SIZE(RasterColumn91, 584);
GX_FIELD_AT(RasterColumn91, creation_date, 524);

template <class Convert>
void convert(Convert& c, GX_RASCOLINFO& r, RasterColumn91& b) {
  c.out(r.tag, b.tag);
  c(r.column_id, b.column_id);
  c(r.description, b.description);
  c(r.database, b.database);
  c(r.owner, b.owner);
  c(r.table_name, b.table_name);
  c(r.column_name, b.column_name);
  c(r.creation_date, b.creation_date);
  c(r.privileges, b.privileges);
  c(r.config_keyword, b.config_keyword);
  c(r.minimum_id, b.minimum_id);
  c(r.base_column_id, b.base_column_id);
  c(r.column_mask, b.column_mask);
  c.out(r.coordref, b.coordref);
}

// The record's own reference, as one follows or not.
template <class Mover>
void read_coordref(Mover& mover, GX_RASCOLINFO& r, bool follows, Coordref layout) {
  if (mover.status() != GXE_SUCCESS) return;
  if (!follows) {
    // A record that is read into again may still hold the reference of the row before. It is freed
    // when none follows and filled anew when one does, so a new one is created only where there is
    // none.
    if (r.coordref) TqCoordRefFree(r.coordref);
    r.coordref = nullptr;
    return;
  }
  if (!r.coordref)
    if (int32_t code = TqCoordRefCreate(&r.coordref))
      return mover.fail(GXS_map_shape_error_to_kob(code));
  wire::coordref(mover, r.coordref, layout);
}

struct RasterColumn {
  using Record = GX_RASCOLINFO;
  using Count = int32_t;
  static constexpr Item kItem = Item::kRastercolumn, kList = Item::kRastercolumnList;

  enum Layout { kNow, k91, k83 };
  static Layout old_layout(const CHANLSYS* channel) { return channel->release < 89001 ? k83 : k91; }
  static Layout layout(const CHANLSYS* channel) {
    return speaks(channel, kScsuTexts) ? kNow : old_layout(channel);
  }
  // The reference must go in the form of the same age as the column around it, as the peer reads
  // both by one layout.
  static Coordref nested(Layout layout) {
    return layout == kNow ? Coordref::kNow : layout == k91 ? Coordref::k91 : Coordref::k83;
  }

  static void fields(XdrFields& f, Record& r, Layout) {
    f(r.column_id);
    f.string(r.description);
    code_database(f, r);
    f.string(r.owner);
    f.string(r.table_name);
    f.string(r.column_name, 128);
    f.each(r.creation_date, r.privileges);
    f.string(r.config_keyword);
    f.each(r.minimum_id, r.base_column_id, r.column_mask);
  }
  static void rest(XdrFields& f, Record& r, Layout layout) {
    // Stays 0 while reading until the peer's flag arrives; while writing it says whether the
    // record has a reference.
    int32_t follows = !f.reading() && r.coordref;
    f(follows);
    if (f.reading()) return read_coordref(f, r, follows, nested(layout));
    if (f.ok() && follows) wire::coordref(f, r.coordref, nested(layout));
  }

  static void blocks(wire::WriteBlocks& blocks, Record& r, Layout layout) {
    if (layout == kNow) {
      blocks.whole(r);
    } else {
      blocks.as<RasterColumn91>(r);
    }
    // No flag goes in front: the pointer within the block just sent, null or not, tells the reader
    // whether a reference follows.
    if (r.coordref) wire::coordref(blocks, r.coordref, nested(layout));
  }
  static void blocks(wire::ReadBlocks& blocks, Record& r, Layout layout) {
    bool follows = false;
    if (layout == kNow) {
      // whole() overwrites the pointer with the writer's address, which serves only as a flag. The
      // reader's own is put back, so that read_coordref can reuse or free it.
      GX_COORDREF* own = r.coordref;
      blocks.whole(r, &Record::tag);
      follows = r.coordref;
      r.coordref = own;
    } else {
      // The old block is kept at hand because its pointer is needed as the flag, while r.coordref
      // must stay the reader's own.
      RasterColumn91 block;
      blocks.as(r, block);
      follows = block.coordref;
    }
    read_coordref(blocks, r, follows, nested(layout));
  }

 private:
  // 129 bytes: the encoded name, cut where it must be, and the mark at the end of the field.
  static void code_database(XdrFields& f, Record& r) {
    constexpr size_t kMark = std::size(Record{}.database) - 1;
    XdrStream* stream = stream_of(f.xdr());
    if (!stream) return f.fail(GXE_FAILED);
    char bytes[kMark + 1] = {};
    if (!f.reading()) {
      std::span<const char> encoded;
      if (int32_t status = stream->text.encode(view(r.database), &encoded)) return f.fail(status);
      // Leaves out the last byte of the encoded form and copies at most 127, so that byte 127
      // stays 0 and byte 128 is free for the mark. An encoded form of 200 bytes is thus cut to
      // 127.
      std::copy_n(encoded.begin(), std::min(encoded.size() - 1, kMark - 1), bytes);
      bytes[kMark] = static_cast<char>(r.database[kMark]);
    }
    uint32_t size = sizeof bytes;
    f(size);
    // The size comes from the peer when reading, and more than 129 would run over `bytes`. A
    // smaller one is accepted: the array starts out as zeros, so what didn't come, the mark
    // included, is 0.
    if (!f.ok() || size > sizeof bytes) return f.fail(GXE_FAILED);
    f.bytes(bytes, size);
    if (!f.reading() || !f.ok()) return;
    const std::span name(r.database, kMark);
    if (int32_t status = stream->text.decode_slot(std::span(bytes, kMark), name))
      return f.fail(status);
    // Set after decoding, which is given only the first 128 places. The cast to unsigned char
    // keeps a byte of 0x80 or more from being widened as a negative number.
    r.database[kMark] = static_cast<unsigned char>(bytes[kMark]);
  }
};

}  // namespace

KOB_DEFINE_RECORD(rastercolumn, RasterColumn, RasterColumn::layout(channel))
KOB_DEFINE_LIST(rastercolumn, RasterColumn, int32_t, RasterColumn::layout(channel))
KOB_DEFINE_RECORD(rastercolumn_91, RasterColumn, RasterColumn::old_layout(channel))
KOB_DEFINE_LIST_91(rastercolumn, RasterColumn, int32_t, RasterColumn::old_layout(channel))
