/*
 * Moves column definitions, column metadata and index definitions between the two sides of a
 * channel. A public function first settles which layout the peer understands; on_transport then
 * runs either the code for an XDR stream or the code for an in-process peer, which takes blocks of
 * memory. For definitions the count goes ahead of the elements, and the reader allocates its array
 * from that count. Both sides have to come to the same layout by themselves, since the data does
 * not tell which one was used.
 */
#include "base/protocol/column_record.h"

#include <utility>
#include <vector>

#include "base/system/arrays.h"

using namespace kob;

// --- Column definitions -------------------------------------------------------------------------

namespace {

// From the newest to the oldest. Against kNow, k91 has another block for in-process peers; k30
// also lacks row_id_type and spreads the name over integers in XDR.
enum class Columns { kNow, k91, k30 };

// The block of older in-process peers. The name fills 132 bytes, so kob_type follows at 132
// without padding. Two bytes of padding follow decimal_digits at 140 and two more follow
// row_id_type at 148, which makes 152. The 3.0 form is this block cut off at 148, so row_id_type
// has to stay last.
struct ColumnDef91 {
  char column_name[132];
  int32_t kob_type;
  int32_t size;
  int16_t decimal_digits;
  int32_t nulls_allowed;
  int16_t row_id_type;  // not in 3.0
};
GX_RECORD_SIZE(ColumnDef91, 152);
GX_FIELD_AT(ColumnDef91, row_id_type, 148);
constexpr size_t kNameSize = 129;

// The converter decides the direction, so neither record is const. The writer below passes a
// ToBlock, which fills b from r.
template <class Convert>
void convert(Convert& c, GX_COLUMN_DEF& r, ColumnDef91& b) {
  c(r.column_name, b.column_name, kNameSize);
  c(r.kob_type, b.kob_type);
  c(r.size, b.size);
  c(r.decimal_digits, b.decimal_digits);
  c(r.nulls_allowed, b.nulls_allowed);
  c(r.row_id_type, b.row_id_type);
}

Columns columns_layout(const CHANLSYS* channel) {
  // The flag of the old protocol goes before the release: with it set, the peer gets 3.0 whatever
  // else it could read.
  if (channel->old_protocol) return Columns::k30;
  return speaks(channel, kScsuTexts) ? Columns::kNow : Columns::k91;
}

// In 3.0 a name is an array of 129 characters, each in four bytes.
void code_name_30(XdrFields& f, GX_COLUMN_DEF& r) {
  // Zeros behind a short name cross too, since all 129 characters are sent.
  char name[kNameSize] = {};
  TextCoder& text = stream_of(f.xdr())->text;
  if (!f.reading())
    if (int32_t status = text.encode(view(r.column_name), name)) return f.fail(status);
  // The same loop writes and reads. A byte is widened with its sign and narrowed again, so 0xE9
  // crosses as -23 and comes back as 0xE9. After a failure the loop runs on, but the name is not
  // decoded.
  for (char& c : name) {
    int32_t character = static_cast<signed char>(c);
    f(character);
    c = static_cast<char>(character);
  }
  if (f.reading() && f.ok())
    if (int32_t status = text.decode_slot(name, r.column_name)) f.fail(status);
}

void code(XdrFields& f, GX_COLUMN_DEF& r, Columns layout) {
  if (layout == Columns::k30) {
    code_name_30(f, r);
  } else {
    f(r.column_name, 128);
  }
  f.each(r.kob_type, r.size, r.decimal_digits, r.nulls_allowed);
  if (layout != Columns::k30) {
    // 3.0 has no such field on the wire, so its reader fills in a value below instead of leaving
    // the element without one.
    f(r.row_id_type);
  } else if (f.reading()) {
    r.row_id_type = GX_ROWID_NONE;
  }
}

int32_t write_columns(XDR* xdr, int16_t count, const GX_COLUMN_DEF* columns, Columns layout) {
  // A count of 0 or less is written and no element follows. The cast is needed because code()
  // serves readers too; when writing it does not change the column.
  return wire::record_status(write_xdr(xdr, [&](XdrFields& f) {
    f(count);
    for (int16_t i = 0; i < count && f.ok(); ++i)
      code(f, const_cast<GX_COLUMN_DEF&>(columns[i]), layout);
  }));
}

int32_t read_columns(XDR* xdr, int16_t* count, GX_COLUMN_DEF** columns, Columns layout) {
  return wire::record_status(read_xdr(xdr, [&](XdrFields& f) {
    f(*count);
    *columns = wire::new_array<GX_COLUMN_DEF>(f, *count);
    // The array is already in the caller's hands here, so a failure at a later element leaves it
    // there, filled up to that point.
    for (int16_t i = 0; i < *count && f.ok(); ++i) code(f, (*columns)[i], layout);
  }));
}

int32_t write_columns(CMEM_END& end, int16_t count, const GX_COLUMN_DEF* columns, Columns layout) {
  // A negative count must not become a huge size_t; it is posted as it is, but with no elements.
  const size_t size = std::max<int16_t>(count, 0);
  if (layout == Columns::kNow)
    return status_of(end.post(count) && end.post(columns, size * sizeof *columns));

  // Every column is converted before the first post. If one fails, the status goes back with
  // nothing sent, and the peer is not left with half an array.
  std::vector<ColumnDef91> blocks(size);
  // Clears the padding and the end of the name as well, since the blocks cross byte for byte. An
  // empty vector may have a null pointer, which memset must not get.
  if (size) memset(static_cast<void*>(blocks.data()), 0, size * sizeof(ColumnDef91));
  for (size_t i = 0; i < size; ++i) {
    wire::ToBlock to(end.text);
    convert(to, const_cast<GX_COLUMN_DEF&>(columns[i]), blocks[i]);
    if (to.status() != GXE_SUCCESS) return to.status();
  }
  if (!end.post(count)) return GXE_FAILED;
  if (layout == Columns::k91) return status_of(end.post(blocks.data(), size * sizeof(ColumnDef91)));
  // 3.0 takes one post for each column, 9.1 one for all. Two columns go to 9.1 as 304 bytes after
  // the count, to 3.0 as two posts of 148.
  for (const ColumnDef91& block : blocks)
    if (!end.post(&block, offsetof(ColumnDef91, row_id_type))) return GXE_FAILED;
  return GXE_SUCCESS;
}

int32_t read_columns(CMEM_END& end, int16_t* count, GX_COLUMN_DEF** columns, Columns layout) {
  wire::ReadBlocks blocks(end);
  blocks.whole(*count);
  *columns = wire::new_array<GX_COLUMN_DEF>(blocks, *count);
  // No array means no elements to take, whatever count was announced.
  const size_t size = *columns ? *count : 0;
  if (layout == Columns::kNow) {
    if (!end.take(*columns, size * sizeof(GX_COLUMN_DEF))) blocks.fail(GXE_FAILED);
  } else {
    const bool is_30 = layout == Columns::k30;
    // One post holds them all in 9.1, which may be taken in pieces as well.
    for (size_t i = 0; i < size; ++i) {
      // In 3.0 only the 148 bytes before row_id_type are there to be taken, so the field is set by
      // hand afterwards.
      blocks.as<ColumnDef91>((*columns)[i],
                             is_30 ? offsetof(ColumnDef91, row_id_type) : sizeof(ColumnDef91));
      if (is_30) (*columns)[i].row_id_type = GX_ROWID_NONE;
    }
  }
  // Posts of this array may still be waiting after a failure. The end is closed rather than left
  // for a reader that would take them for something else.
  if (blocks.status() != GXE_SUCCESS) end.close();
  return blocks.status();
}

// The older layouts build a vector of blocks for in-process peers, and its bad_alloc must not
// leave through the C interface.
int32_t write_columns(CHANLSYS* channel, int16_t count, const GX_COLUMN_DEF* columns,
                      Columns layout) try {
  show_write(channel, Item::kColumnDef, columns, count);
  return on_transport(
      channel, [&](XDR* xdr) { return write_columns(xdr, count, columns, layout); },
      [&](CMEM_END& end) { return write_columns(end, count, columns, layout); });
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t read_columns(CHANLSYS* channel, int16_t* count, GX_COLUMN_DEF** columns, Columns layout) {
  *count = 0;
  *columns = nullptr;
  // Count and pointer were cleared above, so a read that fails early leaves the caller an empty
  // array and show_read has valid arguments.
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return read_columns(xdr, count, columns, layout); },
      [&](CMEM_END& end) { return read_columns(end, count, columns, layout); });
  show_read(channel, status, Item::kColumnDef, *columns, *count);
  return status;
}

// Never gives kNow, even for a peer that could read it. The functions with _91 in their names stay
// in the older layouts this way.
Columns old_columns(const CHANLSYS* channel) {
  return channel->old_protocol ? Columns::k30 : Columns::k91;
}

}  // namespace

int32_t CH_write_column_def(CHANLSYS* channel, int16_t count, const GX_COLUMN_DEF* columns) {
  return write_columns(channel, count, columns, columns_layout(channel));
}
int32_t CH_read_column_def(CHANLSYS* channel, int16_t* count, GX_COLUMN_DEF** columns) {
  return read_columns(channel, count, columns, columns_layout(channel));
}
int32_t CH_write_column_def_91(CHANLSYS* channel, int16_t count, const GX_COLUMN_DEF* columns) {
  return write_columns(channel, count, columns, old_columns(channel));
}
int32_t CH_read_column_def_91(CHANLSYS* channel, int16_t* count, GX_COLUMN_DEF** columns) {
  return read_columns(channel, count, columns, old_columns(channel));
}
int32_t XDR_write_column_def(XDR* xdr, int16_t count, const GX_COLUMN_DEF* columns) {
  // A bare stream has no channel to ask for a release, so both XDR functions use the current
  // layout.
  return write_columns(xdr, count, columns, Columns::kNow);
}
int32_t XDR_read_column_def(XDR* xdr, int16_t* count, GX_COLUMN_DEF** columns) {
  return read_columns(xdr, count, columns, Columns::kNow);
}

// --- Column metadata ----------------------------------------------------------------------------

namespace {

// What the KOB_DEFINE macros below need to know of the record. fields() gives the order on the
// wire for XDR and for posts; blocks() chooses how it crosses in process.
struct ColumnMetadata {
  using Record = GX_COLUMN_METADATA;
  using Count = int16_t;
  static constexpr Item kItem = Item::kColumnMetadata, kList = Item::kColumnMetadataList;

  enum Layout { kNow, k101 };
  // Whatever the old-protocol flag says.
  static Layout layout(const CHANLSYS* channel) {
    // The limit is one release for servers and another for clients: 101008 and 89306 still get
    // k101.
    return Since{101009, 89307}.reached(channel->side, channel->release) ? kNow : k101;
  }
  static constexpr bool is_counted(Layout layout) { return layout == kNow; }

  template <class Fields>
  static void fields(Fields& f, Record& r, Layout layout) {
    f(r.column_name, 128);
    f.each(r.kob_type, r.gx_spatial_type, r.grid_sizes);
    f.flag(r.nulls_allowed);
    f.flag(r.is_read_only);
    f.flag(r.is_fixed_precision);
    f.each(r.precision, r.decimal_digits);
    f.flag(r.is_virtual_column);
    f.flag(r.auto_incrementing);
    f.flag(r.unique);
    // The older layout ends here. On an XDR stream the reader's default, shape_types and
    // original_kob_type therefore keep what they had.
    if (layout == k101) return;
    default_value(f, r);
    f.each(r.shape_types, r.original_kob_type);
  }
  // The text that comes takes the place of the one that the reader's record has.
  template <class Fields>
  static void default_value(Fields& f, Record& r) {
    if (!f.reading()) return f.dynamic(r.default_value);
    // The new text is read into a local first, so a failed read leaves the old one in place. The
    // old one is freed, so a reader's record must hold null or memory from malloc there.
    WChar* text = nullptr;
    f.dynamic(text);
    if (f.ok()) std::free(std::exchange(r.default_value, text));
  }
  template <class Blocks>
  static void blocks(Blocks& blocks, Record& r, Layout layout) {
    // The text that the old block points to is the peer's.
    if (layout == k101) return blocks.whole(r, &Record::default_value);
    // The current layout goes field by field, because the default's text has to cross and not just
    // its pointer.
    blocks.posts([&](Posts& f) { fields(f, r, layout); });
  }
};

}  // namespace

KOB_DEFINE_RECORD(column_metadata, ColumnMetadata, ColumnMetadata::layout(channel))
KOB_DEFINE_LIST(column_metadata, ColumnMetadata, int16_t, ColumnMetadata::layout(channel))

// --- Index definitions --------------------------------------------------------------------------

namespace {

// Old peers have names of 31 characters.
constexpr size_t kAnyLength = TextView::npos, kOldNameLength = 31;

// Each index goes as its number of columns, then a name and a flag for each column, then its own
// name and unique. Values are copied to locals first, because f takes references that it could
// also read into.
template <class Fields>
void write_indexes(Fields& f, int16_t count, const GX_INDEX_DEF* indexes, size_t name_length) {
  f(count);
  for (int16_t i = 0; i < count && f.ok(); ++i) {
    const GX_INDEX_DEF& index = indexes[i];
    int16_t num_columns = index.num_columns;
    f(num_columns);
    for (int16_t column = 0; column < num_columns && f.ok(); ++column) {
      f.write_text(view(index.column_names[column]));
      int32_t ascending = index.ascending[column];
      f(ascending);
    }
    // Cuts a name of 40 characters to 31 for old peers. With kAnyLength, which is npos, substr
    // keeps it whole.
    if (f.ok()) f.write_text(view(index.index_name).substr(0, name_length));
    int32_t unique = index.unique;
    f(unique);
  }
}

template <class Fields>
void read_indexes(Fields& f, int16_t* count, GX_INDEX_DEF** indexes) {
  f(*count);
  *indexes = wire::new_array<GX_INDEX_DEF>(f, *count);
  for (int16_t i = 0; i < *count && f.ok(); ++i) {
    GX_INDEX_DEF& index = (*indexes)[i];
    int16_t num_columns = 0;
    f(num_columns);
    // Without columns no arrays are allocated, and both pointers stay null.
    if (f.ok() && num_columns > 0) {
      index.ascending = wire::new_array<int32_t>(f, num_columns);
      if (int32_t status = GXS_allocate_wstring_array(&index.column_names, num_columns, 129))
        f.fail(status);
    }
    if (!f.ok()) return;
    // Set only once both arrays exist, so an index whose allocation failed does not claim columns
    // that it lacks.
    index.num_columns = num_columns;
    for (int16_t column = 0; column < num_columns && f.ok(); ++column) {
      f.read_text({index.column_names[column], 129});
      f(index.ascending[column]);
    }
    f.each(index.index_name, index.unique);
  }
}

}  // namespace

int32_t XDR_write_index_def(XDR* xdr, int16_t count, const GX_INDEX_DEF* indexes) {
  return wire::record_status(
      write_xdr(xdr, [&](XdrFields& f) { write_indexes(f, count, indexes, kAnyLength); }));
}
int32_t XDR_read_index_def(XDR* xdr, int16_t* count, GX_INDEX_DEF** indexes) {
  return wire::record_status(read_xdr(xdr, [&](XdrFields& f) { read_indexes(f, count, indexes); }));
}

int32_t CH_write_index_def(CHANLSYS* channel, int16_t count, const GX_INDEX_DEF* indexes) {
  const size_t name_length = speaks(channel, kScsuTexts) ? kAnyLength : kOldNameLength;
  // Generic, so that one body writes to XdrFields and to Posts. Index definitions have no block
  // layout; only the length of the name depends on the peer.
  const auto write = [&](auto& f) { write_indexes(f, count, indexes, name_length); };
  show_write(channel, Item::kIndexDef, indexes, count);
  return on_transport(
      channel, [&](XDR* xdr) { return wire::record_status(write_xdr(xdr, write)); },
      [&](CMEM_END& end) { return wire::write_posts(end, write); });
}
int32_t CH_read_index_def(CHANLSYS* channel, int16_t* count, GX_INDEX_DEF** indexes) {
  *count = 0;
  *indexes = nullptr;
  const auto read = [&](auto& f) { read_indexes(f, count, indexes); };
  const int32_t status = on_transport(
      channel, [&](XDR* xdr) { return wire::record_status(read_xdr(xdr, read)); },
      [&](CMEM_END& end) { return wire::read_posts(end, read); });
  show_read(channel, status, Item::kIndexDef, *indexes, *count);
  return status;
}
