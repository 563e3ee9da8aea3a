/*
 * Translates between the types and values of PostgreSQL and those of clients. type_of() and
 * declaration_of() turn column types one way and the other, bind_value() hands a client's value to
 * a statement, and take_value() and write_value() put a received Cell into the buffers of a row or
 * into a RowWriter. Both readers leave numbers and dates to take_number(), which reports by its
 * status what doesn't fit. Dates are OLE dates for clients and microseconds since 2000 for the
 * server, and microseconds_of() and ole_of_moment() convert between them.
 */
#include "own/database/columns.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/system/date.h"
#include "base/system/record_tags.h"
#include "own/database/dialect.h"
#include "server/store/database/documents.h"
#include "server/store/database/numbers.h"
#include "server/store/database/text_values.h"
#include "server/store/tables/declared_columns.h"

namespace kob::store {
namespace {

// The size told for texts without a declared length, and for types that kTypes doesn't have.
constexpr int32_t kLongestText = 65535;
// PostgreSQL has one type for texts of all lengths, and most programs mean short ones by it. So
// those that are large objects have the greatest lengths that it knows, which no other text needs.
constexpr int32_t kLengthOfClobs = 10'485'760, kLengthOfNclobs = kLengthOfClobs - 1;
// Clients tell two kinds of short texts apart, too. Those of the second kind have a compression of
// their own, which is the one that all texts have unless the server is set otherwise.
constexpr char kMarkOfNstrings[] = " COMPRESSION pglz";
constexpr int64_t kSecond = 1'000'000, kDay = 86'400 * kSecond;
// Days from 1899-12-30, the day 0 of OLE dates, to 2000-01-01.
constexpr int64_t kYear2000 = 36526;  // as an OLE date

struct Known {
  std::string_view name;
  DeclaredType type;
};
// Looked up by the name before any "(". These are the short names, as "int4": "integer" isn't
// found here and would count as a text.
constexpr Known kTypes[] = {
    {"bool", {GX_INT32_TYPE, 0}},
    {"int2", {GX_INT16_TYPE, 0}},
    {"int4", {GX_INT32_TYPE, 0}},
    {"int8", {GX_INT64_TYPE, 0}},
    {"oid", {GX_INT64_TYPE, 0}},
    {"float4", {GX_FLOAT32_TYPE, 0}},
    {"float8", {GX_FLOAT64_TYPE, 0}},
    {"numeric", {GX_FLOAT64_TYPE, 0}},
    {"money", {GX_FLOAT64_TYPE, 0}},
    {"char", {GX_STRING_TYPE, 1}},
    {"name", {GX_STRING_TYPE, 63}},
    {"bytea", {GX_BLOB_TYPE, 0}},
    {"geometry", {GX_BLOB_TYPE, 0}},
    {"geography", {GX_BLOB_TYPE, 0}},
    {"uuid", {GX_UUID_TYPE, kUuidLength}},
    {"xml", {GX_XML_TYPE, 0}},
    {"timestamp", {GX_DATE_TYPE, 0}},
    {"date", {GX_DATE_TYPE, GX_SIZE_DATE_ONLY}},
    {"time", {GX_DATE_TYPE, GX_SIZE_TIME_ONLY}},
    {"timestamptz", {GX_TIMESTAMP_TZ, 0}},
};

// What stands behind the first "(" or ",", or 0.
template <class T>
T number_behind(char sign, std::string_view type) {
  // from_chars() leaves the number at 0 if no digits follow at once, and it takes a minus:
  // "numeric(5,-2)" gives 5 for '(' and -2 for ','.
  const size_t place = type.find(sign);
  T number = 0;
  if (place != type.npos)
    std::from_chars(type.data() + place + 1, type.data() + type.size(), number);
  return number;
}

// A whole number is a whole number for clients, too.
DeclaredType type_of_numeric(std::string_view type) {
  const auto size = number_behind<int32_t>('(', type);
  const auto behind_point = number_behind<int16_t>(',', type);
  // Without a size, numeric holds anything, so it becomes a double like those with a fraction:
  // numeric(10,2) is a double of size 10 with 2 digits behind the point.
  if (size == 0 || behind_point > 0) return {GX_FLOAT64_TYPE, size, behind_point};
  // A negative scale adds digits before the point: numeric(5,-2) has up to 7. So numeric(18) is
  // still a 64-bit number, and numeric(20) a text of 21 characters.
  const int32_t digits = size - behind_point;
  return digits <= kDigitsInInt64 ? DeclaredType{GX_INT64_TYPE, digits}
                                  : DeclaredType{GX_STRING_TYPE, digits + 1};  // and the sign
}

bool is_short_text(int32_t type) {
  return type == GX_STRING_TYPE || type == GX_NSTRING_TYPE;
}

}  // namespace

DeclaredType type_of(std::string_view type) {
  const std::string_view name = type.substr(0, type.find('('));
  const auto size = number_behind<int32_t>('(', type);
  // The two marker lengths must be looked for before the table, since varchar isn't in it and
  // would come out as a short text of that length.
  if (name == "varchar" && size == kLengthOfClobs) return {GX_CLOB_TYPE, 0};
  if (name == "varchar" && size == kLengthOfNclobs) return {GX_NCLOB_TYPE, 0};
  const auto* known = std::ranges::find(kTypes, name, &Known::name);
  if (known == std::end(kTypes)) return {GX_STRING_TYPE, size > 0 ? size : kLongestText};
  return name == "numeric" ? type_of_numeric(type) : known->type;
}

// The declaration for a column that a client defines. It is empty for a type that has none here.
std::string declaration_of(const GX_COLUMN_DEF& column) {
  const auto text = [](int32_t length) { return "varchar(" + std::to_string(length) + ")"; };
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return "smallint";
    case GX_INT32_TYPE:
      return "integer";
    case GX_INT64_TYPE:
      return "bigint";
    case GX_FLOAT32_TYPE:
      return "real";
    case GX_FLOAT64_TYPE:
      return "double precision";
    case GX_DATE_TYPE:
      return column.size == GX_SIZE_DATE_ONLY   ? "date"
             : column.size == GX_SIZE_TIME_ONLY ? "time"
                                                : "timestamp";
    case GX_UUID_TYPE:
      return "uuid";
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      // A length that marks a large object must not be declared for a short text, or type_of()
      // would read it back as one. So from 10485759 on, and without a length, it is "text".
      return (column.size > 0 && column.size < kLengthOfNclobs ? text(column.size) : "text") +
             (column.kob_type == GX_NSTRING_TYPE ? kMarkOfNstrings : "");
    case GX_CLOB_TYPE:
      return text(kLengthOfClobs);
    case GX_NCLOB_TYPE:
      return text(kLengthOfNclobs);
    case GX_BLOB_TYPE:
      return "bytea";
    case GX_TIMESTAMP_TZ:
      return "timestamptz";
    case GX_XML_TYPE:
      return "xml";
    default:
      // The layer that is made of it later tells more.
      return column.kob_type >= GX_POINT_TYPE && column.kob_type <= GX_GEOMETRY_TYPE ? kTypeOfShapes
                                                                                     : "";
  }
}

// --- Dates --------------------------------------------------------------------------------------

// A number of days can't tell the last microsecond, and far from 1899 not even the last dozen of
// them: whole milliseconds are meant then, or the last moment of a day.
int64_t microseconds_of(double ole_date) {
  // What is no date, or too far away for 64 bits, becomes a number that is refused as a moment.
  constexpr double kMostDays = 1e8;
  // Written with "not less", so that NaN is caught as well; it becomes INT64_MAX. Below 1e8 days
  // the product stays under 8.7e18, which 64 bits hold.
  if (!(std::fabs(ole_date) < kMostDays)) return ole_date < 0 ? INT64_MIN : INT64_MAX;
  // The fraction of an OLE date counts forward even before 1899-12-30: -1.25 is day -1 at 06:00.
  // `step` is the distance to the next double, thus the finest time this date can tell.
  const double day = std::trunc(ole_date), part = std::fabs(ole_date - day),
               step = std::nextafter(std::fabs(ole_date), kMostDays) - std::fabs(ole_date);
  int64_t time = std::llround(part * static_cast<double>(kDay));
  const int64_t in_milliseconds = (time + 500) / 1000 * 1000,
                unsure = std::llround(3 * step * static_cast<double>(kDay));
  // Around day 45000 a step is 0.63 microseconds, so times up to 2 off a whole millisecond are
  // rounded to it. A time of 86399999999 would become 24:00 by that, and the minimum keeps it on
  // its day.
  if (std::abs(time - in_milliseconds) <= unsure) time = std::min(in_milliseconds, kDay - 1);
  return (static_cast<int64_t>(day) - kYear2000) * kDay + time;
}

static double ole_of_moment(int64_t microseconds) {
  // Division cuts towards zero, but days must round down: -1 microsecond is the last one of day
  // -1, not of day 0.
  const int64_t days = microseconds / kDay - (microseconds % kDay < 0);
  // Before day 0 the time is subtracted, as microseconds_of() expects it: day -1 at 06:00 gives
  // -1.25.
  const double day = static_cast<double>(days + kYear2000),
               part = static_cast<double>(microseconds - days * kDay) / static_cast<double>(kDay),
               date = day < 0 ? day - part : day + part;
  // From day 131072 on, doubles lie 2.9e-11 days apart, more than two microseconds. The last
  // microsecond of a day would round up to the next midnight there, so the double just before it
  // is taken.
  return std::trunc(date) == day ? date : std::nextafter(date, day);
}

// Julian days begin at noon, so the midnight at which 2000 begins has a half.
constexpr double kJulianDayOf2000 = 2451544.5;

// Near this day a double tells Julian days only to about 40 microseconds, so finer parts of a time
// don't survive the way there and back.
double ole_of(double julian_day) {
  return ole_of_moment(std::llround((julian_day - kJulianDayOf2000) * static_cast<double>(kDay)));
}
double julian_of(double ole_date) {
  return kJulianDayOf2000 +
         static_cast<double>(microseconds_of(ole_date)) / static_cast<double>(kDay);
}

namespace {

int32_t take_date(Cell cell, void* place) {
  int64_t moment = 0;
  // Also the way out for NULL and "infinity", which no OLE date can tell.
  if (!cell.moment(&moment)) return GXE_INVALID_COLUMN_VALUE;
  const double date = ole_of_moment(moment);
  memcpy(place, &date, sizeof date);
  return GXE_SUCCESS;
}

int32_t take_moment_with_zone(Cell cell, GX_DBTIMESTAMPTZINFO* place) {
  // All zero at first, so the offset stays 0, which suits a moment that comes in UTC. `place` is
  // written only after the check, and a refused value leaves it as it was.
  GX_DBTIMESTAMPTZINFO moment{};
  record::set_tag(&moment);
  if (int32_t status = take_date(cell, &moment.timestamp)) return status;
  if (!GXS_timestamptz_is_valid(&moment)) return GXE_INVALID_COLUMN_VALUE;
  *place = moment;
  return GXE_SUCCESS;
}

// In UTC. The sign of the hours, or of minutes without any, is that of both.
int64_t utc_microseconds(const GX_DBTIMESTAMPTZINFO& moment) {
  const int64_t hours = moment.offset_hours, minutes = moment.offset_minutes;
  const bool is_west = hours < 0 || (hours == 0 && minutes < 0);
  const int64_t offset = std::abs(hours) * 60 + std::abs(minutes);
  // Local time minus its offset is UTC: 12:00 at +05:30 has 330 minutes and gives 06:30. With
  // hours -3 and minutes 30 the offset is 210 minutes to the west, which are added.
  return microseconds_of(moment.timestamp) + (is_west ? offset : -offset) * 60 * kSecond;
}

// --- Numbers ------------------------------------------------------------------------------------

template <class T>
int32_t take_integer(Cell cell, void* place) {
  if (!cell.is_number()) return GXE_INVALID_COLUMN_VALUE;
  const int64_t value = cell.number();
  // Relies on the order in Form: decimals and money stand before kBool, floats behind kInt64.
  // number() drops their fraction, so 2.5 gives 2, differs from real() and is refused.
  const bool may_have_parts = cell.form() < Form::kBool || cell.form() > Form::kInt64;
  if (may_have_parts && static_cast<double>(value) != cell.real()) return GXE_INVALID_COLUMN_VALUE;
  const T number = static_cast<T>(value);
  // Narrowing shows by comparison: 70000 as 16 bits becomes 4464. The status is the same for 16
  // bits as for 32.
  if (number != value) return GXE_OVERFLOW_32BIT;
  memcpy(place, &number, sizeof number);
  return GXE_SUCCESS;
}

// Refuses a decimal whose whole part a double can't tell, but lets digits behind the point go. The
// check is about a double, also where T is float.
template <class T>
int32_t take_real(Cell cell, void* place) {
  if (!cell.is_number() || !cell.fits_real()) return GXE_INVALID_COLUMN_VALUE;
  const T number = static_cast<T>(cell.real());
  memcpy(place, &number, sizeof number);
  return GXE_SUCCESS;
}

// A number or a date, to any address.
int32_t take_number(Cell cell, int32_t kob_type, void* place) {
  switch (kob_type) {
    case GX_INT16_TYPE:
      return take_integer<int16_t>(cell, place);
    case GX_INT32_TYPE:
      return take_integer<int32_t>(cell, place);
    case GX_INT64_TYPE:
      return take_integer<int64_t>(cell, place);
    case GX_FLOAT32_TYPE:
      return take_real<float>(cell, place);
    case GX_FLOAT64_TYPE:
      return take_real<double>(cell, place);
    // Whatever isn't a number here is written as a date of 8 bytes, so callers must have dealt
    // with texts and the like before.
    default:
      return take_date(cell, place);
  }
}

const unsigned char* start_of(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

}  // namespace

// --- Values that are written --------------------------------------------------------------------

void bind_text(Statement& statement, int place, const void* text, int32_t length) {
  // The length is in bytes, two for each unit.
  statement.bind(place, std::u16string_view(static_cast<const char16_t*>(text),
                                            static_cast<size_t>(length) / 2));
}

// The expression that an UPDATE assigns. Clients see such a numeric as a double, and writing back
// what they have read would cut its further digits. So a value that equals the present one as
// float8 leaves the column alone. Up to 15 digits a double is enough: numeric(15,2) gets the bare
// marker, numeric(20,4) the CASE. NULL on either side makes the comparison NULL, and the new value
// is taken.
std::string changed_value(std::string_view declaration, const std::string& column,
                          const std::string& marker) {
  constexpr int32_t kInDouble = 15;
  if (!declaration.starts_with("numeric")) return marker;
  const DeclaredType type = type_of(declaration);
  if (type.kob_type != GX_FLOAT64_TYPE || (type.size && type.size <= kInDouble)) return marker;
  const std::string value = marker + "::text";
  return "CASE WHEN " + column + "::float8 = " + value + "::float8 THEN " + column + " ELSE " +
         value + "::numeric END";
}

std::optional<std::string> held_default(std::u16string_view date, int32_t) {
  return default_literal(GX_DATE_TYPE, date);
}
std::optional<std::u16string> told_default(std::u16string_view, int32_t) {
  return std::nullopt;
}

std::u16string held_uuid(std::u16string_view uuid, std::string_view /* declaration */) {
  return in_capitals(uuid);
}

// bind_number() has the first try, and the switch sees only what it declines. `value` must point
// to what the type of the column says: a double for dates, a text that ends with a zero, or one of
// the GX structures.
int32_t bind_value(Statement& statement, int place, const GX_COLUMN_DEF& column, const void* value,
                   std::string_view /* declaration */) {
  if (bind_number(statement, place, column.kob_type, value)) return GXE_SUCCESS;
  switch (column.kob_type) {
    case GX_DATE_TYPE: {
      const auto date = value_at<double>(value);
      const bool is_day = column.size == GX_SIZE_DATE_ONLY;  // also of a marker without such a type
      // Cutting towards zero keeps the day before 1899, too: -1.25 becomes -1, where rounding down
      // would give the day before.
      statement.bind_moment(place, microseconds_of(is_day ? std::trunc(date) : date));
      break;
    }
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
    case GX_UUID_TYPE:
      statement.bind(place, std::u16string_view(static_cast<const WChar*>(value)));
      break;
    case GX_TIMESTAMP_TZ: {
      // The moment goes out in UTC with "+00" behind it, so the zone of the session doesn't
      // matter. The client's own offset isn't sent.
      const int64_t moment = utc_microseconds(value_at<GX_DBTIMESTAMPTZINFO>(value));
      statement.bind(place, std::string_view(text_of_moment(moment, "+00")));
      break;
    }
    case GX_XML_TYPE: {
      const auto& document = *static_cast<const GX_XMLDOC*>(value);
      // With length 0 the pointer of the document isn't read.
      const std::string_view bytes(document.length ? document.text : "",
                                   static_cast<size_t>(document.length));
      statement.bind(place, std::string_view(document_in_utf8(bytes)));
      break;
    }
    case GX_BLOB_TYPE:
      statement.lend_bytes(place, bytes_of(*static_cast<const GX_BLOB_INFO*>(value)));
      break;
    default:
      return GXE_INVALID_COLUMN_TYPE;
  }
  return GXE_SUCCESS;
}

// --- Values that are read -----------------------------------------------------------------------

int32_t take_value(Cell cell, int column, GX_STREAM_ROW* row) {
  const GX_COLUMN_DEF& definition = row->columns[column];
  // For NULL only the indicator is set; the value pointer and the buffer keep what they had.
  if (cell.is_null()) {
    row->indicators[column] = GX_VALUE_NULL;
    return GXE_SUCCESS;
  }
  // Set before the conversion, so after an error the row still says that there is a value. Only
  // the status tells.
  row->indicators[column] = GX_VALUE_PRESENT;
  void* buffer = row->buffers[column];
  row->values[column] = buffer;
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
    case GX_INT32_TYPE:
    case GX_INT64_TYPE:
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
    case GX_DATE_TYPE:
      return take_number(cell, definition.kob_type, buffer);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      // A text goes on from the bytes of the cell without a copy. Other forms, such as a number in
      // a text column, are first written out by text().
      if (cell.form() == Form::kText)
        return put_text(start_of(cell.bytes()), cell.bytes().size(), column, row);
      [[fallthrough]];
    case GX_UUID_TYPE: {
      const std::string text = cell.text();
      // Only UUID columns are checked here; for short texts the length is left to put_text().
      const bool is_too_long =
          definition.kob_type == GX_UUID_TYPE && text.size() > static_cast<size_t>(definition.size);
      return is_too_long ? GXE_INVALID_COLUMN_VALUE
                         : put_text(start_of(text), text.size(), column, row);
    }
    case GX_TIMESTAMP_TZ:
      return take_moment_with_zone(cell, static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
    case GX_XML_TYPE:
      return put_document(document_of(cell.bytes()), static_cast<GX_XMLDOC*>(buffer));
    default:
      return GXE_SUCCESS;  // a large object, which follows the row
  }
}

// Gives the indicator for the row: NULL, present, kUnfitValue for what can't be converted, or 0 if
// a number or date finds fewer than 8 bytes left.
uint16_t write_value(Cell cell, const GX_COLUMN_DEF& column, RowWriter& out) {
  if (cell.is_null()) return GX_VALUE_NULL;
  if (is_short_text(column.kob_type) && cell.form() == Form::kText)
    return put_text(start_of(cell.bytes()), cell.bytes().size(), out);
  if (is_short_text(column.kob_type) || column.kob_type == GX_UUID_TYPE) {
    const std::string text = cell.text();
    return is_short_text(column.kob_type) ? put_text(start_of(text), text.size(), out)
                                          : put_uuid(start_of(text), text.size(), out);
  }
  // take_number() writes straight into the output, up to 8 bytes, so that much must be free even
  // for a 16-bit number.
  if (out.left() < sizeof(double)) return 0;
  if (take_number(cell, column.kob_type, out.at())) return kUnfitValue;
  // The output moves on only after success, so a value that doesn't fit takes up no room.
  out.add(static_cast<size_t>(fixed_size(column.kob_type)));
  return GX_VALUE_PRESENT;
}

}  // namespace kob::store
