// Rows into a block and out of it: the bytes that row_block.h describes.
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/feature/feature.h"
#include "base/protocol/raster_value.h"
#include "base/protocol/row_block_state.h"
#include "base/protocol/row_writer.h"
#include "base/system/date.h"
#include "base/system/wide_string.h"
#include "kob/xml.h"

using namespace kob;

// --- Rows into a block --------------------------------------------------------------------------

namespace {

// A mere range: a type within it that put_value has no case for fails there.
bool is_column_type(int32_t type) {
  return type >= GX_INT16_TYPE && type <= GX_TIMESTAMP_TZ;
}

int32_t report_bad_type(const char* function, int32_t type) {
  std::fprintf(stderr, "%s()::Invalid data column type (%d)\n", function, type);
  return GXE_FAILED;
}
// Names the first column that has a value and a bad type. The row must have one, as the search has
// no other end.
int32_t report_bad_type(const char* function, const GX_STREAM_ROW& row) {
  int16_t i = 0;
  while (row.indicators[i] != GX_VALUE_PRESENT || is_column_type(row.columns[i].kob_type)) ++i;
  return report_bad_type(function, row.columns[i].kob_type);
}

// How much room a value will take, or a little more. It decides early, and for all peers alike,
// whether a row fits; the end of the block holds in any case.
int64_t room_for_value(const SB_BUFFER& block, const GX_STREAM_ROW& row, int16_t column,
                       const PeerShapes& shapes, bool trailer) {
  const bool xdr = block.packing == SB_XDR;
  const void* value = row.values[column];
  switch (row.columns[column].kob_type) {
    case GX_INT16_TYPE:
      return xdr ? 4 : 2;
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE:
      return 4;
    case GX_FLOAT64_TYPE:
    case GX_INT64_TYPE:
      return 8;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE: {
      if (!value) return 4;
      // A little more than put_text writes: "abc" counts 4 + 6 + 6 = 16 bytes for 12 in native
      // packing, and 4 + 12 + 12 = 28 for 20 in XDR.
      const int64_t length = GXS_wstrlen(static_cast<const WChar*>(value));
      return 4 + (xdr ? 4 * length + 12 : 2 * length + 6);
    }
    case GX_DATE_TYPE:
      // Nine fields of four bytes, or one double.
      return (row.dates_in_parts ? 36 : 8) + (xdr ? 4 : 0);
    case GX_SHAPE_TYPE: {
      const GX_SHAPE* shape = shapes.shape(column);
      // The two sums differ by 4, which is what an id of eight bytes takes more than one of four.
      int64_t size = GXS_get_compressed_buffer_size(shape) + (block.wide_ids ? 18 : 14);
      if (xdr) size += 6;
      // Four bytes for each unit in both packings, so native texts are counted high: 10 units
      // count 48 and take 4 + 22 = 26.
      if (shape->anno) size += 4 * (view(shape->anno->text).size() + 2) + (xdr ? 4 : 0);
      return size;
    }
    case GX_RASTER_TYPE:
      return room_for_raster(*static_cast<const GX_RASTERATTR*>(value), block.release);
    case GX_XML_TYPE:
      return 4 + (xdr ? 4 : 0) +
             (value ? 4 + int64_t{static_cast<const GX_XMLDOC*>(value)->length} + (trailer ? 8 : 0)
                    : 0);
    case GX_UUID_TYPE:
      // Twice the 38 characters that are written. RowWriter derives its reserve from this number.
      return 76;
    case GX_TIMESTAMP_TZ:
      return 24;
    default:
      // Large objects come here. They take no room with the row, as SB_put_blob puts them
      // afterwards and makes its own test.
      return 0;
  }
}

}  // namespace

int64_t kob::room_for(const SB_BUFFER& block, const GX_STREAM_ROW& row, const PeerShapes& shapes,
                      bool trailer) {
  // Indicators and masks go even when each column is null: three columns and one mask take 3 * 2 +
  // 4 = 10 bytes, or 16 in XDR.
  int64_t total = int64_t{row.num_columns} * (block.packing == SB_XDR ? 4 : 2) + 4 * row.num_masks;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (row.indicators[i] != GX_VALUE_PRESENT) continue;
    // The negative result tells the callers of a bad type, which they must check before they
    // compare sizes.
    if (!is_column_type(row.columns[i].kob_type))
      return report_bad_type("S_stream_row_calc_size", row);
    total += room_for_value(block, row, i, shapes, trailer);
  }
  return total;
}

namespace {

// Rows are put and got by functions that are flattened: then the place in the block stays in a
// register, instead of being stored and loaded again for each number. A function that lies in
// another file must not see it, and gets a copy.
template <class Fields, class Work>
void elsewhere(Fields& f, Work&& work) {
  Fields copy = f;
  work(copy);
  // The place that the work reached must come back, or the next value would be coded over this
  // one.
  f = copy;
}

template <class Fields>
void put_text(Fields& f, const WChar* text) {
  // Null gives 0 and an empty text 1, for its terminator. In XDR each unit takes four bytes.
  int32_t count = text ? static_cast<int32_t>(GXS_wstrlen(text)) + 1 : 0;
  f(count);
  if constexpr (Native<Fields>) {
    f.bytes(const_cast<WChar*>(text), size_t(count) * sizeof *text);
  } else {
    for (int32_t i = 0; i < count && f.ok(); ++i) {
      int16_t unit = static_cast<int16_t>(text[i]);
      f(unit);
    }
  }
}

template <class Fields>
void get_units(Fields& f, WChar* text, int32_t count) {
  if constexpr (Native<Fields>) {
    f.bytes(text, size_t(count) * sizeof *text);
  } else {
    for (int32_t i = 0; i < count && f.ok(); ++i) {
      int16_t unit = 0;
      f(unit);
      text[i] = static_cast<WChar>(unit);
    }
  }
  // The text is ended here whatever the peer sent. With a count of 0 this still writes one unit,
  // so the buffer must have room for it.
  text[count > 0 ? count - 1 : 0] = 0;
}

// Text into `room` units and a terminator.
template <class Fields>
void get_text(Fields& f, WChar* text, int64_t room) {
  int32_t count = 0;
  f(count);
  if (!f.ok()) return;
  // The count includes the terminator: with room for 5 units, 6 are accepted and 7 are not.
  if (!text || count < 0 || count > room + 1) return f.fail(kBadBlock);
  get_units(f, text, count);
}

// Text into the buffer of its column, which grows.
template <class Fields>
void get_text(Fields& f, const SB_BUFFER& block, GX_STREAM_ROW& row, int16_t column) {
  int32_t count = 0;
  f(count);
  if (!f.ok()) return;
  // Each unit takes two bytes or more, so a count above the bytes of the block can't be true.
  // Checked before memory is asked for.
  if (count < 0 || count > block.bytes_used) return f.fail(kBadBlock);
  if (!make_text_room(row.buffers[column], row.columns[column].size, count))
    return f.fail(kNoMemory);
  // Taken after make_text_room, which may have put another buffer in the place of the old one.
  row.values[column] = row.buffers[column];
  get_units(f, static_cast<WChar*>(row.buffers[column]), count);
}

// Serves for writing and reading, as do the other functions named code_. The order of the fields
// is that of the bytes.
template <class Fields>
void code_date_in_parts(Fields& f, GX_TM& date) {
  f.each(date.tm_sec, date.tm_min, date.tm_hour, date.tm_mday, date.tm_mon, date.tm_year);
  f.each(date.tm_wday, date.tm_yday, date.tm_isdst);
}

template <class Fields>
void code_timestamp(Fields& f, GX_DBTIMESTAMPTZINFO& timestamp) {
  if constexpr (Native<Fields>) {
    f.bytes(&timestamp, sizeof timestamp);
  } else {
    // One field at a time, since the layout of the record in memory means nothing to an XDR peer.
    f.each(timestamp.timestamp, timestamp.offset_hours, timestamp.offset_minutes);
  }
}

template <class Fields>
void code_shape_numbers(Fields& f, GX_SHAPE& shape, bool wide_ids) {
  if (wide_ids) {
    f(shape.feature_id);
  } else {
    uint32_t id = static_cast<uint32_t>(shape.feature_id);
    f(id);
    // Only when reading. A write must not put the shortened id into the caller's shape, which is
    // const to its owner.
    if (f.reading()) shape.feature_id = id;
  }
  f.each(shape.num_points, shape.entity_type);
}

template <class Fields>
void put_shape(Fields& f, const GX_SHAPE& source, bool wide_ids) {
  GX_SHAPE& shape = const_cast<GX_SHAPE&>(source);  // fields are coded either way
  int32_t size = GXS_get_compressed_buffer_size(&shape);
  // Checked before the first field, so that a negative size never reaches the block.
  if (size < 0) return f.fail(kBadBlock);
  code_shape_numbers(f, shape, wide_ids);
  // Nothing in the bytes tells that a text is here. get_shape expects one when its own shape has
  // an annotation record, so both ends must have set up the column alike.
  if (shape.anno) put_text(f, shape.anno->text);
  f(size);
  f.bytes(shape.compressed, size);
}

template <class T, class Fields>
void put_number(Fields& f, const void* value) {
  T number;
  memcpy(&number, value, sizeof number);  // callers' numbers may lie anywhere
  f(number);
}

template <class Fields>
void put_value(Fields& f, const SB_BUFFER& block, const GX_STREAM_ROW& row, int16_t column,
               const PeerShapes& shapes, bool trailer) {
  void* value = row.values[column];
  switch (row.columns[column].kob_type) {
    case GX_INT16_TYPE:
      return put_number<int16_t>(f, value);
    case GX_INT32_TYPE:
      return put_number<int32_t>(f, value);
    case GX_FLOAT32_TYPE:
      return put_number<float>(f, value);
    case GX_FLOAT64_TYPE:
      return put_number<double>(f, value);
    case GX_INT64_TYPE:
      return put_number<int64_t>(f, value);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return put_text(f, static_cast<const WChar*>(value));
    case GX_DATE_TYPE: {
      // The fields hold whole seconds; the milliseconds of the conversion are not sent.
      if (!row.dates_in_parts) return put_number<double>(f, value);
      double date;
      memcpy(&date, value, sizeof date);
      GX_TM parts{};
      int32_t milliseconds = 0;
      GXS_TmFromOleDate(date, &milliseconds, &parts);
      return code_date_in_parts(f, parts);
    }
    case GX_SHAPE_TYPE:
      // Not the row's value but what PeerShapes has for this column, which was made for the peer's
      // release. room_for_value measures the same shape.
      return put_shape(f, *shapes.shape(column), block.wide_ids);
    case GX_RASTER_TYPE:
      return elsewhere(f, [&](Fields& fields) {
        put_raster(fields, *static_cast<const GX_RASTERATTR*>(value), block.release);
      });
    case GX_XML_TYPE: {
      const auto* document = static_cast<const GX_XMLDOC*>(value);
      // No document goes as length 0.
      int32_t length = document ? sent_length(*document, trailer) : 0;
      f(length);
      if (length > 0) f.bytes(document->text, length);
      return;
    }
    case GX_UUID_TYPE: {
      // The field has a fixed width: a shorter text is followed by zeros, and a longer one ends
      // after kUuidLength characters.
      char uuid[kUuidLength] = {};
      const auto* text = static_cast<const WChar*>(value);
      for (int32_t i = 0; i < kUuidLength && text[i]; ++i) uuid[i] = static_cast<char>(text[i]);
      return f.bytes(uuid, sizeof uuid);
    }
    case GX_TIMESTAMP_TZ: {
      // A copy, because code_timestamp takes a reference that it could also read into.
      auto timestamp = *static_cast<const GX_DBTIMESTAMPTZINFO*>(value);
      return code_timestamp(f, timestamp);
    }
    default:
      return f.fail(kBadBlock);
  }
}

// The front has no counts, so the receiver's row must already have the same number of columns and
// masks as the sender's.
template <class Fields>
void code_front(Fields& f, const GX_STREAM_ROW& row) {
  if constexpr (Native<Fields>) {
    f.bytes(row.indicators, size_t(row.num_columns) * sizeof *row.indicators);
  } else {
    for (int16_t i = 0; i < row.num_columns; ++i) f(row.indicators[i]);
  }
  for (int16_t i = 0; i < row.num_masks; ++i) f(row.masks[i]);
}

// To be called when the row is in the block for good. A row that has to be put again still needs
// its objects.
void drop_sent_rasters(const GX_STREAM_ROW& row, int32_t release) {
  for (int16_t i = 0; i < row.num_columns; ++i)
    if (row.columns[i].kob_type == GX_RASTER_TYPE && row.indicators[i] == GX_VALUE_PRESENT)
      drop_sent_objects(*static_cast<GX_RASTERATTR*>(row.values[i]), release);
}

// Whether a row fits is told by the room that it is given, which is never much more than its bytes.
// To count that takes as long as to write the row, so it is only done where the end may be near.
bool may_lack_room(const SB_BUFFER& block, int32_t start) {
  // True when the row took more than an eighth of what was free: with 64000 bytes free, 8001 used
  // bytes lead to a count and 8000 don't.
  return 8 * int64_t{block.at - start} > block.size - start;
}

// Writes the row first and asks afterwards whether it was allowed to. Until `bytes_used` follows
// `at`, nothing of the row belongs to the block, so it can be taken back by moving `at`.
[[gnu::flatten]] int32_t put_row(const GX_STREAM_ROW& row, bool check, SB_BUFFER& block,
                                 bool trailer) {
  // Must outlive the writing and the count below, which both take their shapes from it.
  const PeerShapes shapes(row, block.release);
  if (shapes.status() != GXE_SUCCESS) return shapes.status();
  const int32_t start = block.at;
  bool objects_follow = false, has_rasters = false;
  const int32_t status = block.put(&block.at, [&](auto& f) {
    code_front(f, row);
    for (int16_t i = 0; i < row.num_columns && f.ok(); ++i) {
      const int32_t type = row.columns[i].kob_type;
      // Noted whatever the indicator says, so a row whose large objects are null also gives
      // SB_OBJECTS_FOLLOW.
      if (is_large_object(type)) {
        objects_follow = true;
      } else if (row.indicators[i] == GX_VALUE_PRESENT) {
        has_rasters |= type == GX_RASTER_TYPE;
        put_value(f, block, row, i, shapes, trailer);
      }
    }
  });
  if (status != GXE_SUCCESS || may_lack_room(block, start)) {
    // The count also finds a bad column type, which put_value can tell only as a failure.
    const int64_t needed = room_for(block, row, shapes, trailer);
    if (needed < 0) return report_bad_type("SB_put_row", row);
    // A row that was written whole is still refused when its count exceeds the room, so that the
    // decision agrees with SB_put_coordref, which goes by the same count.
    if (needed > block.size - start || status == GXE_FAILED) return block.full();
  }
  if (status != GXE_SUCCESS || (check && block.is_past_threshold())) {
    // Goes back to the end of the last complete row, and so also takes away a coordinate reference
    // that was put in front of this one.
    block.at = block.bytes_used;
    return status ? status : int32_t{SB_FULL};
  }
  block.bytes_used = block.at;
  ++block.row_count;
  // An application's value is its own, and may be bound again.
  if (has_rasters && block.side == kServerSide) drop_sent_rasters(row, block.release);
  // The row is already counted here. The caller must not put it again but go on with SB_put_blob.
  return objects_follow ? int32_t{SB_OBJECTS_FOLLOW} : GXE_SUCCESS;
}

}  // namespace

int32_t SB_put_row(const GX_STREAM_ROW* row, int32_t check, SB_BUFFER* block, int32_t xml_trailer) {
  if (!row || !block) return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  if (!block->allocate()) return kNoMemory;
  return guarded([&] { return put_row(*row, check, *block, xml_trailer); });
}

// Looks at the definitions and flags, not at values or indicators, so one answer holds for further
// rows of the same form. What it turns away needs a conversion, an annotation or another file's
// code, or is a large object.
bool RowWriter::knows(const GX_STREAM_ROW& row) {
  if (row.dates_in_parts) return false;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    switch (row.columns[i].kob_type) {
      case GX_INT16_TYPE:
      case GX_INT32_TYPE:
      case GX_FLOAT32_TYPE:
      case GX_FLOAT64_TYPE:
      case GX_INT64_TYPE:
      case GX_DATE_TYPE:
      case GX_STRING_TYPE:
      case GX_NSTRING_TYPE:
      case GX_UUID_TYPE:
        break;
      case GX_SHAPE_TYPE:
        if (row.entity_flags && row.entity_flags[i] & GX_ANNO_MASK) return false;
        break;
      default:
        return false;
    }
  }
  return true;
}

// The offsets are those of native packing: three columns and one mask give 6 bytes of indicators
// and a front of 10.
RowWriter::RowWriter(SB_BUFFER* block, const GX_STREAM_ROW& row)
    : block_(block),
      indicators_(2 * ptrdiff_t{row.num_columns}),
      front_(indicators_ + 4 * ptrdiff_t{row.num_masks}) {
  // The writer's layout is fixed, so it needs native packing, ids of eight bytes and a peer that
  // reads all curves. Otherwise row_ and end_ are not set here.
  if (block->packing != SB_NATIVE || !block->wide_ids ||
      !PeerShapes::reads_all_curves(block->release) || !block->allocate())
    return;
  // room_for() counts up to so many bytes more for a value than it takes.
  constexpr ptrdiff_t kMostMore = 76 - kUuidLength;
  row_ = &block->bytes[block->at];
  // The end is drawn in by 38 bytes for each column, 380 for ten. A row that stays before it would
  // thus also pass the test of put_row. The maximum with 0 keeps the end from lying before the
  // start.
  end_ = row_ + std::max(ptrdiff_t{0}, block->room() - kMostMore * row.num_columns);
}

// The block learns of the rows here, all at once. While the writer lives its counters are behind,
// so nothing else may put into it or send it. A writer without rows leaves it unchanged.
RowWriter::~RowWriter() {
  if (!num_rows_) return;
  block_->bytes_used = block_->at = static_cast<int32_t>(row_ - &block_->bytes[0]);
  block_->row_count += num_rows_;
}

// --- Rows out of a block ------------------------------------------------------------------------

namespace {

// A number stays in the block when it lies there as the machine has it.
template <class T, class Fields>
void get_number(Fields& f, GX_STREAM_ROW& row, int16_t column) {
  if constexpr (Native<Fields>) {
    // The value becomes an address in the block, and nothing is copied.
    row.values[column] = f.skip(sizeof(T));
  } else {
    row.values[column] = row.buffers[column];
    f(*static_cast<T*>(row.buffers[column]));
  }
}

template <class Fields>
void get_shape(Fields& f, const SB_BUFFER& block, GX_SHAPE& shape, uint32_t entity_flags) {
  code_shape_numbers(f, shape, block.wide_ids);
  // Whether a text is read depends on the receiver's own annotation record. The room leaves out
  // the terminator, which get_text adds.
  if (shape.anno) get_text(f, shape.anno->text, std::size(shape.anno->text) - 1);
  int32_t size = 0;
  f(size);
  if (!f.ok()) return;
  if (size < 0 || size > block.bytes_used) return f.fail(kBadBlock);
  // The arrays of the shape stay: they are room for the points that are uncompressed later.
  shape.envelope = {};
  // These don't come with the row, and those of the shape that was here before must not seem to
  // belong to the new one.
  shape.min_z = shape.max_z = shape.min_m = shape.max_m = 0;
  shape.area = shape.length = 0;
  shape.parametric_flags = 0;
  // The size was checked above, so no more is asked for than a block can hold. This must come
  // before the bytes are read into the shape.
  if (int32_t status = GXS_comp_feature_alloc_by_size(&shape, entity_flags, size))
    return f.fail(status);
  f.bytes(shape.compressed, size);
}

template <class Fields>
void get_document(Fields& f, GX_XMLDOC& document, int32_t most) {
  int32_t length = 0;
  f(length);
  if (!f.ok()) return;
  if (length < 0 || length > most) return f.fail(kBadBlock);
  if constexpr (Native<Fields>) {
    // A capacity above 0 means that the text is malloc's. With 0 it lies in a block and must not
    // be freed.
    if (document.capacity > 0) std::free(document.text);
    document.capacity = 0;
    document.text = reinterpret_cast<char*>(f.skip(length));
  } else {
    if (length > document.capacity) {
      // Null makes realloc allocate afresh when the old text isn't the document's own.
      void* text = std::realloc(document.capacity > 0 ? document.text : nullptr, length);
      if (!text) return f.fail(kNoMemory);
      document.text = static_cast<char*>(text);
      document.capacity = length;
    }
    f.bytes(document.text, length);
  }
  // After a failure the document is empty, whatever its text points to.
  document.length = f.ok() ? length : 0;
}

template <class Fields>
void get_value(Fields& f, const SB_BUFFER& block, GX_STREAM_ROW& row, int16_t column) {
  const GX_COLUMN_DEF& definition = row.columns[column];
  void* buffer = row.buffers[column];
  // Numbers come first because in native packing they need no buffer, while the types after the
  // test for null do.
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
      return get_number<int16_t>(f, row, column);
    case GX_INT32_TYPE:
      return get_number<int32_t>(f, row, column);
    case GX_FLOAT32_TYPE:
      return get_number<float>(f, row, column);
    case GX_FLOAT64_TYPE:
      return get_number<double>(f, row, column);
    case GX_INT64_TYPE:
      return get_number<int64_t>(f, row, column);
    case GX_DATE_TYPE:
      if (!row.dates_in_parts) return get_number<double>(f, row, column);
      break;
    default:
      break;
  }
  row.values[column] = buffer;
  if (!buffer) return f.fail(kBadBlock);
  switch (definition.kob_type) {
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return get_text(f, block, row, column);
    case GX_DATE_TYPE: {
      GX_TM parts{};
      code_date_in_parts(f, parts);
      // Converted once the nine fields have arrived, so a failed read leaves the old date in the
      // buffer.
      if (f.ok()) GXS_OleDateFromTm(&parts, 0, static_cast<double*>(buffer));
      return;
    }
    case GX_SHAPE_TYPE:
      return get_shape(f, block, *static_cast<GX_SHAPE*>(buffer),
                       row.entity_flags ? row.entity_flags[column] : 0);
    case GX_RASTER_TYPE:
      return elsewhere(f, [&](Fields& fields) {
        get_raster(fields, *static_cast<GX_RASTERATTR*>(buffer), block.side, block.release,
                   block.bytes_used);
      });
    case GX_XML_TYPE:
      return get_document(f, *static_cast<GX_XMLDOC*>(buffer), block.bytes_used);
    case GX_UUID_TYPE: {
      char uuid[kUuidLength] = {};
      // The characters are widened one by one and a terminator is added, so the buffer must hold
      // kUuidLength + 1 units.
      f.bytes(uuid, sizeof uuid);
      *std::copy(std::begin(uuid), std::end(uuid), static_cast<WChar*>(buffer)) = 0;
      return;
    }
    case GX_TIMESTAMP_TZ:
      return code_timestamp(f, *static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
    default:
      return f.fail(kBadBlock);
  }
}

// Where the large object of a column lies, whose length is skipped with it. Objects that don't fit
// into the block are missing at its end.
template <class Fields>
void find_object(Fields& f, SB_BUFFER& block, GX_STREAM_ROW& row, int16_t column) {
  int32_t length = 0;
  if constexpr (Native<Fields>) {
    row.values[column] = nullptr;
    // At the end of the bytes there is no object. The value stays null, which SB_get_blob gives as
    // SB_NOT_IN_BLOCK.
    if (f.at() == &block.bytes[0] + block.bytes_used) return;
    uint8_t* start = f.at();
    f(length);
    if (f.ok() && length < 0) f.fail(kBadBlock);
    f.skip(length);
    // Points to the length and not to the bytes after it, since SB_get_blob reads the length
    // again.
    if (f.ok()) row.values[column] = start;
  } else {
    block.objects[column] = -1;
    // The XDR position counts from where this row began, and `at` doesn't move before the row is
    // done: 200 and a position of 48 give 248.
    const int32_t place = block.at + static_cast<int32_t>(xdr_getpos(f.xdr()));
    if (place == block.bytes_used) return;
    f(length);
    // A length of 10 takes 12 bytes. In 64 bits a length near the largest int32_t doesn't overflow
    // when it is rounded up.
    const int64_t padded = (int64_t{length} + 3) & ~3;
    if (f.ok() && (length < 0 || padded > block.bytes_used - place - 4 ||
                   !xdr_setpos(f.xdr(), xdr_getpos(f.xdr()) + static_cast<uint32_t>(padded))))
      f.fail(kBadBlock);
    if (f.ok()) block.objects[column] = place;
  }
}

[[gnu::flatten]] int32_t get_row(SB_BUFFER& block, GX_STREAM_ROW& row) {
  // Forgets where the objects of the previous row lay, so that SB_get_blob can't find them under
  // this one.
  if (block.packing == SB_XDR) block.objects.assign(row.num_columns, -1);
  bool is_bad_type = false, has_objects = false;
  const int32_t status = block.get(&block.at, [&](auto& f) {
    // The indicators must be read first, as they decide which of the columns have bytes.
    code_front(f, row);
    for (int16_t i = 0; i < row.num_columns && f.ok(); ++i) {
      const int32_t type = row.columns[i].kob_type;
      if (is_large_object(type)) {
        has_objects = true;
      } else if (row.indicators[i] == GX_VALUE_PRESENT && !is_column_type(type)) {
        // Kept apart from the status, because a plain GXE_FAILED from reading is turned into
        // kBadBlock below.
        is_bad_type = true;
        f.fail(report_bad_type("SB_get_row", type));
      } else if (row.indicators[i] == GX_VALUE_PRESENT) {
        get_value(f, block, row, i);
      } else if (row.indicators[i] != GX_SHAPE_NOT_CARRIED) {
        // For GX_SHAPE_NOT_CARRIED the value is left as it was, so the caller has to look at the
        // indicator before using it.
        row.values[i] = nullptr;
      }
    }
    // A second pass, since the objects lie behind the values of the whole row and not among them.
    // `at` then ends up behind them, where the next row starts.
    for (int16_t i = 0; has_objects && i < row.num_columns && f.ok(); ++i) {
      if (!is_large_object(row.columns[i].kob_type)) continue;
      row.values[i] = nullptr;
      if (row.indicators[i] == GX_VALUE_PRESENT) find_object(f, block, row, i);
    }
  });
  if (is_bad_type) return GXE_FAILED;
  if (status != GXE_SUCCESS) return status == GXE_FAILED ? kBadBlock : status;
  // Counted down after success alone. At 0 this was the block's last row, which SB_get_blob needs
  // to know to recognize a cut object.
  --block.row_count;
  return GXE_SUCCESS;
}

}  // namespace

int32_t SB_get_row(SB_BUFFER* block, GX_STREAM_ROW* row) {
  if (!block || !row) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_receive(*block)) return status;
  return guarded([&] { return get_row(*block, *row); });
}
