#include "server/store/tables/declared_columns.h"

#include <charconv>
#include <cmath>

#include "base/protocol/column_record.h"
#include "own/database/columns.h"
#include "own/database/dialect.h"
#include "server/store/database/condition.h"
#include "server/store/database/texts.h"
#include "server/store/tables/column_details.h"

namespace kob::store {

bool is_text(int32_t type) {
  return type == GX_STRING_TYPE || (type >= GX_CLOB_TYPE && type <= GX_NCLOB_TYPE);
}

bool has_same_digits(const GX_COLUMN_DEF& a, const GX_COLUMN_DEF& b) {
  return a.size == b.size && a.decimal_digits == b.decimal_digits;
}

int32_t size_of_date(bool date_only, bool time_only) {
  return date_only ? GX_SIZE_DATE_ONLY : time_only ? GX_SIZE_TIME_ONLY : 0;
}

GX_COLUMN_DEF definition_of(const GX_COLUMN_METADATA& column) {
  GX_COLUMN_DEF definition{};
  put(definition.column_name, view(column.column_name));
  definition.kob_type = column.kob_type;
  const int32_t half = column.shape_types;  // of a date
  definition.size =
      column.kob_type == GX_DATE_TYPE ? size_of_date(half & 2, half & 4) : column.precision;
  definition.decimal_digits = static_cast<int16_t>(column.decimal_digits);
  definition.nulls_allowed = column.nulls_allowed;
  return definition;
}

// SQLite would give rows a default that their column has no room for, and nobody could read it.
static bool is_longer(std::u16string_view text, const GX_COLUMN_METADATA& column,
                      const std::string& sql) {
  const bool has_size = column.kob_type == GX_STRING_TYPE || column.kob_type == GX_NSTRING_TYPE;
  return has_size && column.precision > 0 && sql.starts_with('\'') &&
         text.size() > static_cast<size_t>(column.precision);
}
static bool is_whole(std::string_view text) {  // and has room in 64 bits
  int64_t number = 0;
  const char* const end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, number);
  return read.ec == std::errc() && read.ptr == end;
}
static bool has_room(int32_t type, double number) {
  if (!std::isfinite(number)) return false;
  if (type == GX_FLOAT32_TYPE || type == GX_FLOAT64_TYPE) return true;
  const double end = std::ldexp(1, type == GX_INT16_TYPE ? 15 : type == GX_INT32_TYPE ? 31 : 63);
  return number == std::trunc(number) && number >= -end && number < end;
}

std::optional<std::string> default_literal(int32_t type, std::u16string_view value) {
  std::string text = to_utf8(value);
  if (holds_numbers(type)) {
    if (text.starts_with('+')) text.erase(0, 1);
    if (type == GX_INT64_TYPE && is_whole(text)) return text;  // a double has less digits
    const char* end = text.data() + text.size();
    double number = 0;
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end || !has_room(type, number)) return std::nullopt;
    return text;
  }
  for (const char* word : {"CURRENT_TIMESTAMP", "CURRENT_DATE", "CURRENT_TIME"})
    if (is_same_word(text, word)) return text;
  for (size_t i = 0; (i = text.find('\'', i)) != text.npos; i += 2) text.insert(i, 1, '\'');
  return "'" + text + "'";
}

// Databases write bytes as x'00ff' or \x00ff, and tell them so.
static std::optional<std::string> bytes_in(const std::string& text) {
  size_t begin = 2, end = text.size();
  if (text.starts_with("x'") || text.starts_with("X'")) {
    if (end < 3 || text[--end] != '\'') return std::nullopt;
  } else if (!text.starts_with("\\x")) {
    return std::nullopt;
  }
  const std::string digits = text.substr(begin, end - begin);
  if (digits.size() % 2 || digits.find_first_not_of("0123456789abcdefABCDEF") != digits.npos)
    return std::nullopt;
  return digits;
}

int32_t default_sql(Session& s, const GX_COLUMN_METADATA& column, std::string* sql) {
  const std::u16string_view value = view(column.default_value);
  if (value.empty()) return GXE_SUCCESS;
  std::optional<std::string> constant;
  if (is_text(column.kob_type) && value == kEmptyText) {
    constant = "''";
  } else if (const auto bytes =
                 column.kob_type == GX_BLOB_TYPE ? bytes_in(to_utf8(value)) : std::nullopt) {
    constant = literal_of_bytes(*bytes);
  } else if (column.shape_types & column_modifier::kDefaultIsSql) {
    constant = "(" + piece_of_sql(value) + ")";
    if (int32_t status = fit_default(s, &*constant)) return status;
  } else {
    constant = column.kob_type == GX_DATE_TYPE ? held_default(value, definition_of(column).size)
                                               : default_literal(column.kob_type, value);
    if (!constant || is_longer(value, column, *constant))
      return s.error(GXE_INVALID_COLUMN_VALUE, 0,
                     u"column " + std::u16string(view(column.column_name)) +
                         u" has no room for its default: " + std::u16string(value));
  }
  *sql = " DEFAULT " + *constant;
  return GXE_SUCCESS;
}

int32_t declare(Session& s, const GX_COLUMN_METADATA& column, std::string* declaration) {
  *declaration =
      column.kob_type == GX_SHAPE_TYPE ? kTypeOfShapes : declaration_of(definition_of(column));
  if (declaration->empty()) return GXE_INVALID_COLUMN_TYPE;
  const std::u16string_view value = view(column.default_value);
  std::string given;
  if (!value.empty() && column.is_virtual_column)
    given = computed_by(piece_of_sql(value));
  else if (int32_t status = default_sql(s, column, &given))
    return status;
  *declaration += given;
  if (column.unique) *declaration += " UNIQUE";
  if (!column.nulls_allowed) *declaration += " NOT NULL";
  return GXE_SUCCESS;
}

}  // namespace kob::store
