/*
 * Copies the values of a row from the received block into the caller's variables, without a record
 * in between. bound_columns() decides once for a result whether this can be done and lists where
 * each column goes; read_bound_row() then walks that list for each row. The readers for the single
 * types take their bytes in column order and return false for what they can't handle. The row is
 * finished only after its last column, so that a refused one can be read again the other way.
 */
#include "client/stream/bound_rows.h"

#include <algorithm>
#include <cstring>

#include "base/protocol/row_reader.h"
#include "base/protocol/row_values.h"
#include "base/protocol/row_writer.h"
#include "base/system/text.h"
#include "client/stream/read_values.h"
#include "client/stream/values.h"

namespace kob {
namespace {

// Texts of other letters are short, too, or go the other way.
bool put_other_text(const uint8_t* units, size_t length, std::span<char> target) {
  // The units may lie at an odd address and without a terminator, so they are copied first. 199
  // units fit beside the terminator; 200 are refused.
  WChar text[200];
  if (length >= std::size(text)) return false;
  memcpy(text, units, length * sizeof *text);
  text[length] = 0;
  return put_narrow(target, view(text)) == GXE_SUCCESS;
}

// As 8-bit text, if it is ASCII. The units lie anywhere.
bool put_ascii(const uint8_t* units, size_t length, char* target) {
  using Units [[gnu::vector_size(16)]] = uint16_t;
  using Bytes [[gnu::vector_size(8)]] = char;
  constexpr size_t kAtOnce = 8;
  // A unit is joined with itself less one. 0x41 stays 0x41, 0x80 becomes 0xff, and 0 wraps to
  // 0xffff, so one test finds both kinds.
  Units others{};  // above 0x7f: a unit that is no ASCII, or 0
  const auto put = [&](size_t i) {
    Units some;
    memcpy(&some, units + 2 * i, sizeof some);
    others |= some | (some - 1);
    const Bytes bytes = __builtin_convertvector(some, Bytes);
    memcpy(target + i, &bytes, sizeof bytes);
  };
  uint16_t other = 0;
  if (length < kAtOnce) {
    for (size_t i = 0; i < length; ++i) {
      uint16_t unit;
      memcpy(&unit, units + 2 * i, sizeof unit);
      other |= unit | (unit - 1);
      target[i] = static_cast<char>(unit);
    }
  } else {
    // A text of 20 units is put at 0 and 8, then at 12, which writes 12 to 15 twice but never goes
    // past the end. One of 8 needs only the last put.
    for (size_t i = 0; i + kAtOnce < length; i += kAtOnce) put(i);
    put(length - kAtOnce);  // some of them again
  }
  target[length] = 0;
  uint64_t halves[2];
  memcpy(halves, &others, sizeof halves);
  // The mask has the bits above 0x7f of four units, so it tests all eight once the halves are
  // joined. When this is false the target has been written already.
  return other < 0x80 && !((halves[0] | halves[1]) & 0xff80ff80ff80ff80);
}

// A size of 5 allows a count of 6. The sum is made in 64 bits, since the largest size plus one
// would overflow.
bool read_text(RowReader& in, const BoundColumn& column) {
  int32_t count = 0;  // the terminator among them
  if (!in.number(&count) || count < 0 || count > int64_t{column.size} + 1) return false;
  // The terminator is taken too, or the next column would start with it.
  const uint8_t* units = in.take(sizeof(WChar) * static_cast<size_t>(count));
  if (!units) return false;
  // Counts of 0 and 1 both mean an empty text.
  const auto length = static_cast<size_t>(std::max(count, 1) - 1);
  if (!column.is_narrow) {
    memcpy(column.value, units, length * sizeof(WChar));
    static_cast<WChar*>(column.value)[length] = 0;
    return true;
  }
  auto* target = static_cast<char*>(column.value);
  if (put_ascii(units, length, target) ||
      put_other_text(units, length, {target, static_cast<size_t>(column.size) + 1}))
    return true;
  *target = 0;  // what is there by now is no UTF-8, and for a text with no room it would stay
  return false;
}

// Each byte becomes one character, wide or narrow, which is right only for ASCII. The variable
// needs room for one more, the terminator.
bool read_uuid(RowReader& in, const BoundColumn& column) {
  const uint8_t* text = in.take(kUuidLength);
  if (!text || std::any_of(text, text + kUuidLength, [](uint8_t c) { return c >= 0x80; }))
    return false;
  const auto put = [&](auto* target) { *std::copy_n(text, kUuidLength, target) = 0; };
  column.is_narrow ? put(static_cast<char*>(column.value)) : put(static_cast<WChar*>(column.value));
  return true;
}

// The four numbers come in this order before the data. A negative size is refused, as it would
// turn into a huge one when cast. The data stay in the block and are only pointed to.
bool read_shape(const Stream& stream, RowReader& in, int16_t column, GX_SHAPE* shape) {
  SentFeature feature;
  if (!in.number(&feature.id) || !in.number(&feature.num_points) ||
      !in.number(&feature.entity_type) || !in.number(&feature.size) || feature.size < 0)
    return false;
  feature.start = in.take(static_cast<size_t>(feature.size));
  return feature.start && read_sent_shape(stream, column, feature, shape);
}

// The block doesn't align its values, hence memcpy. With too few bytes left the target is
// untouched.
template <size_t size>
bool copy(RowReader& in, void* target) {
  const uint8_t* place = in.take(size);
  if (place) memcpy(target, place, size);
  return place != nullptr;
}

// Whatever isn't named here is read as a shape, so a new type needs a case of its own before
// bound_columns() lets it in.
bool read_value(const Stream& stream, RowReader& in, int16_t i, const BoundColumn& column) {
  switch (column.type) {
    case GX_INT16_TYPE:
      return copy<2>(in, column.value);
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE:
      return copy<4>(in, column.value);
    case GX_FLOAT64_TYPE:
    case GX_INT64_TYPE:
    case GX_DATE_TYPE:
      return copy<8>(in, column.value);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return read_text(in, column);
    case GX_UUID_TYPE:
      return read_uuid(in, column);
    default:
      return read_shape(stream, in, i, static_cast<GX_SHAPE*>(column.value));
  }
}

}  // namespace

std::vector<BoundColumn> bound_columns(const Stream& stream) {
  // What goes straight into a block goes straight out of it.
  if (!stream.block || stream.file || stream.row.num_masks || !RowWriter::knows(stream.row) ||
      stream.operation == kAnalysis || stream.is_analysed || stream.connection->state->driver)
    return {};
  std::vector<BoundColumn> bound;
  for (int16_t i = 0; i < stream.row.num_columns; ++i) {
    const StreamColumn& column = stream.columns[i];
    const int32_t type = stream.definition(i).kob_type;
    // One column that isn't bound sends the whole result the other way.
    if (column.bind != StreamColumn::kBound) return {};
    const bool is_narrow = form_of_text(stream, type, column.form) == StreamColumn::kNarrow;
    // The addresses are copied, so the list must be made anew when a binding changes.
    bound.push_back({type, stream.definition(i).size, is_narrow, column.value, column.indicator});
  }
  return bound;
}

bool read_bound_row(Stream& stream) {
  const std::span<const BoundColumn> columns = stream.bound_columns;
  if (columns.empty()) return false;
  const auto count = static_cast<int16_t>(columns.size());
  RowReader in(stream.block.get(), count);
  if (!in.has_row()) return false;
  for (int16_t i = 0; i < count; ++i) {
    const BoundColumn& column = columns[i];
    const uint16_t indicator = in.indicator(i);
    // A null changes only the indicator and leaves the variable as it was. Any other indicator
    // counts as not read.
    const bool is_read = indicator == GX_VALUE_PRESENT ? read_value(stream, in, i, column)
                                                       : indicator == GX_VALUE_NULL;
    // Columns before this one may have been written already; reading the row the other way writes
    // them again.
    if (!is_read) return false;
    *column.indicator = indicator;
  }
  in.finish();
  return true;
}

}  // namespace kob
