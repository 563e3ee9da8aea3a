/*
 * Builds the row that a stream writes next and tests it before it is written. Bound values are
 * read anew from the caller's memory for each row, while values that were set already lie in the
 * row. What needs converting goes into the column's own buffer, and row.values points at what will
 * be sent. Columns that wait for an id are filled last, from a reserved range kept in next_id and
 * ids_left. reset_row then forgets what was set but keeps bindings. takes_another_id undoes the
 * latest id that was assigned, so it belongs after gather_row for the same row.
 */
#include "client/stream/gather_row.h"

#include <cstring>

#include "base/protocol/row_values.h"
#include "base/system/date.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/stream/define.h"
#include "client/stream/input_shape.h"
#include "client/stream/raster_rows.h"
#include "client/stream/values.h"
#include "kob/xml.h"

namespace kob {
namespace {

// A server without 64-bit ids sends a first id of 32 bits, so it is read into a variable of that
// width and widened afterwards. Both locals start at zero: a call that fails before it reads them
// leaves the stream with no ids rather than old ones.
int32_t reserve_row_ids(Stream& stream, Request& r) {
  if (r.needs(kWideIds)) {
    uint32_t first = 0;
    int32_t count = 0;
    const int32_t status =
        r.call(Command::RowIdsGetRange, stream.registration_id, out(&first), out(&count));
    stream.next_id = first;
    stream.ids_left = count;
    return status;
  }
  return r.call(Command::RowIdsGetRange, stream.registration_id, out(&stream.next_id),
                out(&stream.ids_left));
}

// Fetches a new range only when the old one is used up. The counters move at the very end, so an
// id that doesn't fit the column isn't spent.
int32_t assign_row_id(Stream& stream, Request& r, int16_t column) {
  if (stream.ids_left < 1) {
    if (int32_t status = reserve_row_ids(stream, r)) return status;
    if (stream.ids_left < 1) return GXE_FAILED;  // a row without id must not be stored
  }
  const uint64_t id = stream.next_id;
  void* buffer = stream.row.buffers[column];
  switch (stream.definition(column).kob_type) {
    case GX_INT16_TYPE:
      // An id of 40000 is above 32767 and is refused here; the cast would have stored it as
      // -25536.
      if (id > INT16_MAX) return GXE_OVERFLOW_32BIT;
      *static_cast<int16_t*>(buffer) = static_cast<int16_t>(id);
      break;
    case GX_INT32_TYPE:
      if (id > INT32_MAX) {
        explain(stream,
                "the row ids of 32 bits are used up. GX_registration_alter gives the table "
                "GX_ROWID_ENGINE_64");
        return GXE_OVERFLOW_32BIT;
      }
      *static_cast<int32_t*>(buffer) = static_cast<int32_t>(id);
      break;
    default:
      *static_cast<int64_t*>(buffer) = static_cast<int64_t>(id);
  }
  stream.row.indicators[column] = GX_VALUE_PRESENT;
  stream.row.values[column] = buffer;
  --stream.ids_left;
  ++stream.next_id;
  return GXE_SUCCESS;
}

int32_t refuse_encoding(Stream& stream) {
  explain(stream, "the text is not in UTF-8");
  return GXE_INVALID_COLUMN_VALUE;
}

// A bound text as it goes into the row: as it is, or made wide in the column's own buffer.
int32_t take_text(Stream& stream, int16_t column, size_t limit) {
  // take_bound has already pointed row.values at the caller's text. A wide text therefore only has
  // its length tested and is sent from where it lies, without a copy.
  const StreamColumn& info = stream.columns[column];
  const int32_t type = stream.definition(column).kob_type;
  if (form_of_text(stream, type, info.form) != StreamColumn::kNarrow) {
    const auto* text = static_cast<const WChar*>(info.value);
    const size_t length = GXS_wstrlen(text);
    return length > limit ? refuse_length(stream, column, length, limit) : GXE_SUCCESS;
  }
  const auto wide = widen(static_cast<const char*>(info.value));
  if (!wide) return refuse_encoding(stream);
  // The limit counts wide letters, so the length is taken after widening: a euro sign is 3 bytes
  // in UTF-8 but counts as 1.
  if (wide->size() > limit) return refuse_length(stream, column, wide->size(), limit);
  if (!make_text_room(stream.row.buffers[column], static_cast<int32_t>(limit),
                      static_cast<int64_t>(wide->size())))
    return GXE_OUT_OF_MEMORY;
  // Two bytes for each letter and two for the closing zero, so 5 letters copy 12 bytes.
  memcpy(stream.row.buffers[column], wide->c_str(), 2 * wide->size() + 2);
  stream.row.values[column] = stream.row.buffers[column];
  return GXE_SUCCESS;
}

// Numbers, which may be ids of another width than the column has.
int32_t take_number(Stream& stream, int16_t column) {
  const StreamColumn& info = stream.columns[column];
  const int32_t type = stream.definition(column).kob_type;
  if (info.form == StreamColumn::k32BitId && type == GX_INT64_TYPE) {
    int32_t id;
    // Copied byte by byte because a bound address need not be aligned for the type.
    memcpy(&id, info.value, sizeof id);
    *static_cast<int64_t*>(stream.row.buffers[column]) = id;
    stream.row.values[column] = stream.row.buffers[column];
  } else if (info.form == StreamColumn::k64BitId && type == GX_INT32_TYPE) {
    int64_t id;
    memcpy(&id, info.value, sizeof id);
    // The cast keeps the low 32 bits: 5000000000 turns into 705032704, which differs, and is
    // refused.
    if (id != static_cast<int32_t>(id)) return GXE_OVERFLOW_32BIT;
    *static_cast<int32_t*>(stream.row.buffers[column]) = static_cast<int32_t>(id);
    stream.row.values[column] = stream.row.buffers[column];
  }
  // In the other cases the value goes out from the bound address that take_bound has set.
  return GXE_SUCCESS;
}

// The object in the column's own buffer.
int32_t hold_text(Stream& stream, int16_t column, TextView text) {
  auto* held = static_cast<GX_BLOB_INFO*>(stream.row.buffers[column]);
  const int32_t length = static_cast<int32_t>(2 * text.size());
  // Allocated before the old object is freed, so running out of memory leaves the buffer as it
  // was. The two extra bytes mean that an empty text asks for memory too, and null can only mean
  // failure.
  char* bytes = static_cast<char*>(std::malloc(length + 2));
  if (!bytes) return GXE_OUT_OF_MEMORY;
  memcpy(bytes, text.data(), length);
  free_object(held);
  *held = {length, bytes};
  stream.row.values[column] = held;
  return check_object(stream, column, *held);
}

int32_t take_clob(Stream& stream, int16_t column) {
  const StreamColumn& info = stream.columns[column];
  const auto& object = *static_cast<const GX_BLOB_INFO*>(info.value);
  if (info.form != StreamColumn::kNarrow) return check_object(stream, column, object);
  // Tested before the view is made: a length of -1 would become an enormous size.
  if (!object.blob_buffer || object.blob_length < 0) return GXE_INVALID_COLUMN_VALUE;
  // Its terminator may be counted. Another zero is a letter of the text, as in wide ones.
  std::string_view text(object.blob_buffer, static_cast<size_t>(object.blob_length));
  while (text.ends_with('\0')) text.remove_suffix(1);
  const auto wide = widen(text);
  if (!wide) return refuse_encoding(stream);
  return hold_text(stream, column, *wide);
}

int32_t take_bound(Stream& stream, Request& r, int16_t column) {
  const StreamColumn& info = stream.columns[column];
  const GX_COLUMN_DEF& definition = stream.definition(column);
  if (*info.indicator != GX_VALUE_NULL && *info.indicator != GX_VALUE_PRESENT)
    return GXE_INVALID_INDICATOR;
  // These are the defaults. The cases below replace row.values only where the value had to be
  // converted.
  stream.row.indicators[column] = *info.indicator;
  stream.row.values[column] = info.value;
  // A null needs no value, so this comes before the pointer test.
  if (*info.indicator == GX_VALUE_NULL) return GXE_SUCCESS;
  if (!info.value) return GXE_NULL_POINTER;
  // Such a column is bound as plain wide text but kept as an object, so it must be caught before
  // the switch on its type. A size of 0 or less sets no limit.
  if (is_string_object(stream, column)) {
    const TextView text = view(static_cast<const WChar*>(info.value));
    const size_t room = definition.size > 0 ? definition.size : SIZE_MAX;
    return text.size() > room ? refuse_length(stream, column, text.size(), room)
                              : hold_text(stream, column, text);
  }
  switch (definition.kob_type) {
    case GX_SHAPE_TYPE:
      stream.row.values[column] = stream.row.buffers[column];
      return put_shape(stream, column, static_cast<const GX_SHAPE*>(info.value));
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return take_text(stream, column, definition.size);
    case GX_UUID_TYPE:
      if (int32_t status = take_text(stream, column, 38)) return status;
      // After take_text row.values points at a wide text whichever form was bound, so it can be
      // read as one.
      return GXS_is_uuid_string(static_cast<const WChar*>(stream.row.values[column]))
                 ? GXE_SUCCESS
                 : GXE_INVALID_COLUMN_VALUE;
    case GX_CLOB_TYPE:
      return take_clob(stream, column);
    case GX_BLOB_TYPE:
    case GX_NCLOB_TYPE:
      return check_object(stream, column, *static_cast<const GX_BLOB_INFO*>(info.value));
    case GX_RASTER_TYPE:
      return raster_rows ? raster_rows->check(stream, r, column) : GXE_UNSUPPORTED;
    case GX_XML_TYPE: {
      const auto& document = *static_cast<const GX_XMLDOC*>(info.value);
      return document.length < 0 || (document.length > 0 && !document.text)
                 ? GXE_INVALID_COLUMN_VALUE
                 : GXE_SUCCESS;
    }
    case GX_TIMESTAMP_TZ:
      return GXS_timestamptz_is_valid(static_cast<const GX_DBTIMESTAMPTZINFO*>(info.value))
                 ? GXE_SUCCESS
                 : GXE_INVALID_COLUMN_VALUE;
    default:
      return take_number(stream, column);
  }
}

// Does the column wait for an id that the server has reserved?
bool wants_row_id(const Stream& stream, int16_t column) {
  const StreamColumn& info = stream.columns[column];
  const GX_COLUMN_DEF& definition = stream.definition(column);
  // Only an insert takes reserved ids. A bound column asks for one by the caller's null indicator,
  // which assign_row_id doesn't write through info, so the answer is the same after the id was
  // given and reserved_id_column still finds the column. A column that the caller has set is
  // neither bound nor untouched and keeps its value.
  if (stream.operation != kInsertRow) return false;
  return info.bind == StreamColumn::kBound
             ? *info.indicator == GX_VALUE_NULL && definition.row_id_type == GX_ROWID_ENGINE
             : info.bind == StreamColumn::kUntouched && has_reserved_ids(definition);
}

bool can_be_stored(const Stream& stream, int16_t column) {
  const void* value = stream.row.values[column];
  switch (stream.definition(column).kob_type) {
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return is_text(value, GXS_wstrlen(static_cast<const WChar*>(value)));
    case GX_CLOB_TYPE:
      if (stream.connection->state->release.release < kFirstWithWideClobs) return true;
      [[fallthrough]];
    case GX_NCLOB_TYPE: {
      const auto& object = *static_cast<const GX_BLOB_INFO*>(value);
      // blob_length counts bytes and is_text takes letters: 10 bytes are 5.
      return is_text(object.blob_buffer, object.blob_length / 2);
    }
    default:
      return true;
  }
}

int32_t gather_value(Stream& stream, Request& r, int16_t column) {
  if (stream.columns[column].bind == StreamColumn::kUntouched) return GXE_COLUMN_NOT_BOUND;
  if (stream.columns[column].bind == StreamColumn::kBound)
    if (int32_t status = take_bound(stream, r, column)) return status;
  // For a null, row.values may hold no usable pointer, so the text is looked at only when a value
  // is there.
  const bool is_there = stream.row.indicators[column] == GX_VALUE_PRESENT;
  return is_there && !can_be_stored(stream, column) ? GXE_CODEPAGE_CONVERSION : GXE_SUCCESS;
}

}  // namespace

int16_t reserved_id_column(const Stream& stream) {
  // Searches from the last column down. With 3 columns and the id in column 1, i goes to 2, then
  // 1, and stops. If no column waits, or it isn't an insert, the final test at 0 still decrements
  // and leaves -1.
  int16_t i = stream.operation == kInsertRow ? stream.row.num_columns : int16_t{0};
  while (i-- > 0 && !wants_row_id(stream, i)) {
  }
  return i;
}

int32_t gather_row(Stream& stream, Request& r) {
  for (int16_t i = 0; i < stream.row.num_columns; ++i)
    if (!wants_row_id(stream, i))
      if (int32_t status = gather_value(stream, r, i)) return at_column(stream, i, status);
  // Ids come last, so that a row that is refused uses none up.
  for (int16_t i = 0; i < stream.row.num_columns; ++i)
    if (wants_row_id(stream, i))
      if (int32_t status = assign_row_id(stream, r, i)) return status;
  if (stream.operation != kUpdateRow) return GXE_SUCCESS;
  // An update finds its row by the id in the last column, which may be of either width. Ids start
  // at 1.
  const void* id = stream.row.values[stream.row.num_columns - 1];
  const bool is_wide = stream.definition(stream.row.num_columns - 1).kob_type == GX_INT64_TYPE;
  const int64_t value =
      is_wide ? *static_cast<const int64_t*>(id) : *static_cast<const int32_t*>(id);
  return value < 1 ? refuse_low_id() : GXE_SUCCESS;
}

// A binding lasts for many rows, so bound columns are left alone. The others return to kUntouched,
// and one that isn't set again is refused by the next gather_row, or gets a reserved id, instead
// of repeating the old value.
void reset_row(Stream& stream) {
  for (int16_t i = 0; i < stream.row.num_columns; ++i) {
    StreamColumn& column = stream.columns[i];
    if (column.bind == StreamColumn::kBound) continue;
    if (is_large_object(stream.definition(i).kob_type) && stream.row.buffers[i])
      free_object(static_cast<GX_BLOB_INFO*>(stream.row.buffers[i]));
    column.bind = StreamColumn::kUntouched;
    stream.row.indicators[i] = GX_VALUE_NULL;
  }
}

bool takes_another_id(Stream& stream, Request& r, int16_t column) {
  // Takes back the last step of assign_row_id. If 17 was refused, next_id goes from 18 to 17, the
  // range is returned and a new one is reserved. A range that starts at 20 gives the row 20; one
  // that starts at 17 again gives false, which keeps a caller from trying the same id forever.
  const uint64_t refused = --stream.next_id;
  ++stream.ids_left;
  return !return_row_ids(stream, r) && !reserve_row_ids(stream, r) && stream.next_id != refused &&
         !assign_row_id(stream, r, column);
}

}  // namespace kob
