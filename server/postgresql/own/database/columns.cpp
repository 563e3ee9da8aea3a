#include "own/database/columns.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "client/base/system/date.h"
#include "server/store/database/documents.h"
#include "server/store/database/moments.h"
#include "server/store/database/numbers.h"
#include "server/store/database/text_values.h"

namespace kob::store {
namespace {

constexpr int32_t kLongestText = 65535;
// PostgreSQL has one type for texts of all lengths, and most programs mean short ones by it. So
// those that are large objects have the greatest lengths that it knows, which no other text needs.
constexpr int32_t kLengthOfClobs = 10'485'760, kLengthOfNclobs = kLengthOfClobs - 1;
// Clients tell two kinds of short texts apart, too. Those of the second kind have a compression of
// their own, which is the one that all texts have unless the server is set otherwise.
constexpr char kMarkOfNstrings[] = " COMPRESSION pglz";
constexpr int64_t kSecond = 1'000'000, kDay = 86'400 * kSecond;
constexpr int64_t kYear2000 = 36526;  // as an OLE date

struct Known {
  std::string_view name;
  DeclaredType type;
};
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
  const size_t place = type.find(sign);
  T number = 0;
  if (place != type.npos)
    std::from_chars(type.data() + place + 1, type.data() + type.size(), number);
  return number;
}

bool is_short_text(int32_t type) {
  return type == GX_STRING_TYPE || type == GX_NSTRING_TYPE;
}

}  // namespace

DeclaredType type_of(std::string_view type) {
  const std::string_view name = type.substr(0, type.find('('));
  const auto size = number_behind<int32_t>('(', type);
  if (name == "varchar" && size == kLengthOfClobs) return {GX_CLOB_TYPE, 0};
  if (name == "varchar" && size == kLengthOfNclobs) return {GX_NCLOB_TYPE, 0};
  const auto* known = std::ranges::find(kTypes, name, &Known::name);
  if (known == std::end(kTypes)) return {GX_STRING_TYPE, size > 0 ? size : kLongestText};
  return name == "numeric" ? DeclaredType{GX_FLOAT64_TYPE, size, number_behind<int16_t>(',', type)}
                           : known->type;
}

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
      return column.kob_type >= GX_POINT_TYPE && column.kob_type <= GX_GEOMETRY_TYPE ? "geometry"
                                                                                     : "";
  }
}

// --- Dates --------------------------------------------------------------------------------------

// A day has so many parts that a number of days can't tell the last microsecond: whole milliseconds
// are meant then.
int64_t microseconds_of(double ole_date) {
  // What is no date, or too far away for 64 bits, becomes a number that is refused as a moment.
  constexpr double kMostDays = 1e8;
  if (!(std::fabs(ole_date) < kMostDays)) return ole_date < 0 ? INT64_MIN : INT64_MAX;
  const double day = std::trunc(ole_date), part = std::fabs(ole_date - day);
  int64_t time = std::llround(part * static_cast<double>(kDay));
  const int64_t in_milliseconds = (time + 500) / 1000 * 1000;
  if (std::abs(time - in_milliseconds) <= 2) time = in_milliseconds;
  return (static_cast<int64_t>(day) - kYear2000) * kDay + time;
}

static double ole_of_moment(int64_t microseconds) {
  const int64_t days = microseconds / kDay - (microseconds % kDay < 0);
  const double day = static_cast<double>(days + kYear2000),
               part = static_cast<double>(microseconds - days * kDay) / static_cast<double>(kDay);
  return day < 0 ? day - part : day + part;
}

constexpr double kJulianDayOf2000 = 2451544.5;

double ole_of(double julian_day) {
  return ole_of_moment(std::llround((julian_day - kJulianDayOf2000) * static_cast<double>(kDay)));
}
double julian_of(double ole_date) {
  return kJulianDayOf2000 +
         static_cast<double>(microseconds_of(ole_date)) / static_cast<double>(kDay);
}

namespace {

int32_t take_date(Cell cell, void* place) {
  double date = 0;
  switch (cell.form()) {
    case Form::kMoment:
    case Form::kMomentWithZone: {
      const auto moment = number_at<int64_t>(cell.bytes().data());
      if (moment == INT64_MAX || moment == INT64_MIN) return GXE_INVALID_COLUMN_VALUE;  // infinity
      date = ole_of_moment(moment);
      break;
    }
    case Form::kDays: {
      const auto days = number_at<int32_t>(cell.bytes().data());
      if (days == INT32_MAX || days == INT32_MIN) return GXE_INVALID_COLUMN_VALUE;
      date = static_cast<double>(days + kYear2000);
      break;
    }
    case Form::kTimeOfDay:
      date =
          static_cast<double>(number_at<int64_t>(cell.bytes().data())) / static_cast<double>(kDay);
      break;
    default: {
      GX_TM parts{};
      int32_t milliseconds = 0;
      const std::u16string text = cell.units();
      if (GXS_ISO8601_date_to_kob_date(text.c_str(), &parts, &milliseconds) &&
          GXS_ISO8601_time_to_kob_date(text.c_str(), &parts, &milliseconds))
        return GXE_INVALID_COLUMN_VALUE;
      GXS_OleDateFromTm(&parts, milliseconds, &date);
    }
  }
  memcpy(place, &date, sizeof date);
  return GXE_SUCCESS;
}

// --- Numbers ------------------------------------------------------------------------------------

template <class T>
int32_t take_integer(Cell cell, void* place) {
  if (!cell.is_number()) return GXE_INVALID_COLUMN_VALUE;
  const int64_t value = cell.number();
  const bool may_have_parts = cell.form() < Form::kBool || cell.form() > Form::kInt64;
  if (may_have_parts && static_cast<double>(value) != cell.real()) return GXE_INVALID_COLUMN_VALUE;
  const T number = static_cast<T>(value);
  if (number != value) return GXE_OVERFLOW_32BIT;
  memcpy(place, &number, sizeof number);
  return GXE_SUCCESS;
}

template <class T>
int32_t take_real(Cell cell, void* place) {
  if (!cell.is_number()) return GXE_INVALID_COLUMN_VALUE;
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
  statement.bind(place, std::u16string_view(static_cast<const char16_t*>(text),
                                            static_cast<size_t>(length) / 2));
}

std::u16string held_uuid(std::u16string_view uuid, std::string_view /* declaration */) {
  return in_capitals(uuid);
}

bool bind_value(Statement& statement, int place, const GX_COLUMN_DEF& column, const void* value,
                std::string_view /* declaration */) {
  if (bind_number(statement, place, column.kob_type, value)) return true;
  switch (column.kob_type) {
    case GX_DATE_TYPE:
      statement.bind_moment(place, microseconds_of(value_at<double>(value)));
      break;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
    case GX_UUID_TYPE:
      statement.bind(place, std::u16string_view(static_cast<const WChar*>(value)));
      break;
    case GX_TIMESTAMP_TZ: {
      WChar text[41];
      const auto moment = value_at<GX_DBTIMESTAMPTZINFO>(value);
      if (GXS_timestamptz_to_ISO8601_date(&moment, text) <= 0) return false;
      statement.bind(place, std::u16string_view(text));
      break;
    }
    case GX_XML_TYPE: {
      const auto& document = *static_cast<const GX_XMLDOC*>(value);
      const std::string_view bytes(document.length ? document.text : "",
                                   static_cast<size_t>(document.length));
      statement.bind(place, std::string_view(document_in_utf8(bytes)));
      break;
    }
    default:
      return false;
  }
  return true;
}

// --- Values that are read -----------------------------------------------------------------------

int32_t take_value(Cell cell, int column, GX_STREAM_ROW* row) {
  const GX_COLUMN_DEF& definition = row->columns[column];
  if (cell.is_null()) {
    row->indicators[column] = GX_VALUE_NULL;
    return GXE_SUCCESS;
  }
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
      if (cell.form() == Form::kText)
        return put_text(start_of(cell.bytes()), cell.bytes().size(), column, row);
      [[fallthrough]];
    case GX_UUID_TYPE: {
      const std::string text = cell.text();
      const bool is_too_long =
          definition.kob_type == GX_UUID_TYPE && text.size() > static_cast<size_t>(definition.size);
      return is_too_long ? GXE_INVALID_COLUMN_VALUE
                         : put_text(start_of(text), text.size(), column, row);
    }
    case GX_TIMESTAMP_TZ:
      return read_moment(cell.units(), static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
    case GX_XML_TYPE:
      return put_document(document_of(cell.bytes()), static_cast<GX_XMLDOC*>(buffer));
    default:
      return GXE_SUCCESS;  // a large object, which follows the row
  }
}

uint16_t write_value(Cell cell, const GX_COLUMN_DEF& column, RowWriter& out) {
  if (cell.is_null()) return GX_VALUE_NULL;
  if (is_short_text(column.kob_type) && cell.form() == Form::kText)
    return put_text(start_of(cell.bytes()), cell.bytes().size(), out);
  if (is_short_text(column.kob_type) || column.kob_type == GX_UUID_TYPE) {
    const std::string text = cell.text();
    return is_short_text(column.kob_type) ? put_text(start_of(text), text.size(), out)
                                          : put_uuid(start_of(text), text.size(), out);
  }
  if (out.left() < sizeof(double)) return 0;
  if (take_number(cell, column.kob_type, out.at())) return kUnfitValue;
  out.add(static_cast<size_t>(fixed_size(column.kob_type)));
  return GX_VALUE_PRESENT;
}

}  // namespace kob::store
