/*
 * Checks values on their way into or out of a stream's columns, and words the stream's error
 * record when something is refused. The checks of objects and text only give an answer, while the
 * functions that take a Stream by plain reference may also write to its record. The column's name
 * goes into `err_msg1` and a reason into `err_msg2`. at_column() comes last, since it fills only
 * what a more exact message has left empty.
 */
#include "client/stream/values.h"

#include <cstring>
#include <string>

#include "base/system/wide_string.h"
#include "client/trace/value_texts.h"

namespace kob {

int32_t check_object(const Stream& stream, int16_t column, const GX_BLOB_INFO& object) {
  const GX_COLUMN_DEF& definition = stream.definition(column);
  if (!object.blob_buffer || object.blob_length < 0) return GXE_INVALID_COLUMN_VALUE;
  // A limit of -1 means none, while 0 lets only empty objects through.
  const int32_t limit = stream.connection->state->max_blob_size;
  if (limit != -1 && object.blob_length > limit) return GXE_BLOB_TOO_LARGE;
  if (definition.kob_type == GX_BLOB_TYPE) return GXE_SUCCESS;
  if (definition.size > 0 && object.blob_length > definition.size) return GXE_BLOB_TOO_LARGE;
  // What gets here is text in units of 2 bytes. With a column size of 10, an object of 7 bytes
  // passes the limit above but is refused for its odd length.
  return object.blob_length % 2 ? GXE_INVALID_COLUMN_VALUE : GXE_SUCCESS;
}

void free_object(GX_BLOB_INFO* object) {
  std::free(object->blob_buffer);
  *object = {};
}

bool is_text(const void* units, size_t count) {
  // Copied byte by byte, since the units may lie at an odd address, where reading a char16_t
  // directly is undefined.
  const auto unit = [bytes = static_cast<const char*>(units)](size_t i) {
    char16_t c;
    memcpy(&c, bytes + 2 * i, 2);
    return c;
  };
  for (size_t i = 0; i < count; ++i) {
    if ((unit(i) & 0xF800) != 0xD800) continue;
    // D83D DE00 is a pair: the first is below DC00 and the second masks to DC00. DE00 alone fails
    // the first test, and D83D at the end fails the second.
    const bool is_pair = unit(i) < 0xDC00 && i + 1 < count && (unit(i + 1) & 0xFC00) == 0xDC00;
    if (!is_pair) return false;
    ++i;
  }
  return true;
}

void explain(Stream& stream, std::string_view why) {
  // A reason that can't be widened leaves the text empty, and the caller's status stands all the
  // same.
  put(stream.error.err_msg2, widen(why).value_or(Text()));
}

int32_t refuse_order(Stream& stream) {
  switch (stream.status) {
    case kClosed:
    case kInactive:
      explain(stream, "the stream is not defined: GX_stream_query or another definition first");
      break;
    case kInitialize:
      explain(stream, "GX_stream_execute first");
      break;
    case kExecute:
      explain(stream, "GX_stream_fetch first");
      break;
    case kFinished:
      explain(stream, "there are no more rows");
      break;
    default:
      break;
  }
  return GXE_OUT_OF_SEQUENCE;
}

int32_t check_number(Stream& stream, int16_t column) {
  const int16_t count = stream.row.num_columns;
  if (column >= 1 && column <= count) return GXE_SUCCESS;
  explain(stream,
          "column " + std::to_string(column) + " of " + std::to_string(count) + ", counted from 1");
  return GXE_INVALID_PARAMETER;
}

int32_t refuse_length(Stream& stream, int16_t column, size_t length, size_t room) {
  const std::string numbers =
      ": " + std::to_string(length) + " characters, room for " + std::to_string(room);
  put(stream.error.err_msg1,
      Text(view(stream.definition(column).column_name)) + Text(numbers.begin(), numbers.end()));
  return GXE_INVALID_COLUMN_VALUE;
}

// `column` counts from 0 here, unlike in check_number().
int32_t at_column(Stream& stream, int16_t column, int32_t status) {
  switch (status) {
    case GXE_COLUMN_NOT_BOUND:
    case GXE_INVALID_COLUMN_VALUE:
    case GXE_WRONG_COLUMN_TYPE:
    case GXE_CODEPAGE_CONVERSION:
    case GXE_BLOB_TOO_LARGE:
    case GXE_BUFFER_TOO_SMALL:
      break;
    default:
      return status;
  }
  if (status == GXE_WRONG_COLUMN_TYPE && !stream.error.err_msg2[0])
    explain(stream, std::string("the column has ") +
                        GXS_get_col_type_str(stream.definition(column).kob_type));
  // refuse_length() has already put the column and both lengths here, which tell more than the
  // general text of the status.
  if (stream.error.err_msg1[0]) return status;
  WChar text[GX_ERROR_TEXT_SIZE];
  GX_error_get_stringW(status, text);
  put(stream.error.err_msg1, Text(view(stream.definition(column).column_name)) + u": " + text);
  return status;
}

}  // namespace kob
