#include "own/database/numbers_in_sql.h"

#include <charconv>
#include <cmath>
#include <limits>

#include "own/database/sql_function.h"
#include "server/store/database/numbers.h"
#include "server/store/database/texts.h"

namespace kob::store {

WholeNumbers numbers_of(int32_t type) {
  const auto all = [](auto number) {
    using Limits = std::numeric_limits<decltype(number)>;
    return WholeNumbers{Limits::min(), Limits::max()};
  };
  return type == GX_INT16_TYPE   ? all(int16_t{})
         : type == GX_INT32_TYPE ? all(int32_t{})
                                 : all(int64_t{});
}

namespace {

NewNumber refused(std::string why) {
  NewNumber none;
  none.why = std::move(why);
  return none;
}

NewNumber too_large(std::string_view number, int32_t type) {
  return refused(std::string(number) + " is too large for the column" +
                 (holds_whole_numbers(type) && type != GX_INT64_TYPE ? ": declare bigint" : ""));
}

}  // namespace

NewNumber new_number(int64_t number, int32_t type) {
  // A column of "numeric" keeps all digits of a whole number.
  if (holds_whole_numbers(type) && !numbers_of(type).contain(number))
    return too_large(std::to_string(number), type);
  return {true, number, 0, {}};
}

NewNumber new_number(double number, int32_t type) {
  constexpr double kMost = 0x1p63;
  const bool is_float = type == GX_FLOAT32_TYPE;
  if (is_float && std::isinf(static_cast<float>(number)) && !std::isinf(number))
    return too_large(digits_of(number), type);
  if (!holds_whole_numbers(type)) return {false, 0, number, {}};
  const double rounded = std::nearbyint(number);
  if (!(rounded >= -kMost && rounded < kMost)) return too_large(digits_of(number), type);
  return new_number(static_cast<int64_t>(rounded), type);
}

NewNumber new_number(std::string_view text, int32_t type) {
  constexpr std::string_view kBlanks = " \t\r\n";
  const auto given = [whole_text = text] { return "'" + std::string(whole_text) + "'"; };
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
  text.remove_prefix(text.size() > 1 && text[0] == '+' && text[1] != '-');
  const char* const end = text.data() + text.size();
  int64_t whole = 0;
  if (const auto read = std::from_chars(text.data(), end, whole);
      read.ec == std::errc() && read.ptr == end)
    return new_number(whole, type);
  double real = 0;
  const bool has_digits = text.find_first_not_of("0123456789+-.eE") == text.npos;  // and no "inf"
  const auto read = std::from_chars(text.data(), end, real);
  const bool is_number = has_digits && read.ec == std::errc() && read.ptr == end;
  if (is_number && holds_whole_numbers(type) && real != std::nearbyint(real))
    return refused(given() + " is no whole number");
  return is_number ? new_number(real, type) : refused(given() + " is no number");
}

bool bind_new_number(Statement& statement, const DateMarker& marker, int32_t type,
                     const void* value) {
  const auto read = [&]() -> NewNumber {
    switch (type) {
      case GX_INT16_TYPE:
        return new_number(int64_t{value_at<int16_t>(value)}, marker.kob_type);
      case GX_INT32_TYPE:
        return new_number(int64_t{value_at<int32_t>(value)}, marker.kob_type);
      case GX_INT64_TYPE:
        return new_number(value_at<int64_t>(value), marker.kob_type);
      case GX_FLOAT32_TYPE:
        return new_number(double{value_at<float>(value)}, marker.kob_type);
      case GX_FLOAT64_TYPE:
        return new_number(value_at<double>(value), marker.kob_type);
      case GX_STRING_TYPE:
      case GX_NSTRING_TYPE:
        return new_number(to_utf8(static_cast<const WChar*>(value)), marker.kob_type);
      default:
        return refused("a value that is no number is bound where the column takes numbers");
    }
  };
  const NewNumber number = read();
  if (!number.why.empty()) {  // as for a value that stands in the text
    statement.results().note(Failure{kWrongSql, from_utf8(number.why)});
    return false;
  }
  if (number.is_whole)
    statement.bind(marker.place, number.whole);
  else
    statement.bind(marker.place, number.real);
  return true;
}

namespace {

void give_new_number(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  const int32_t type = sqlite3_value_int(arguments[1]);
  NewNumber number;
  switch (value.type()) {
    case SQLITE_NULL:
      return;
    case SQLITE_INTEGER:
      number = new_number(value.number(), type);
      break;
    case SQLITE_FLOAT:
      number = new_number(value.real(), type);
      break;
    case SQLITE_TEXT:
      number = new_number(value.bytes(), type);
      break;
    default:
      number = refused("a blob is no number");
  }
  if (!number.why.empty())
    return sqlite3_result_error(context, number.why.data(), static_cast<int>(number.why.size()));
  if (number.is_whole) return sqlite3_result_int64(context, number.whole);
  sqlite3_result_double(context, number.real);
}

void give_digits(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.type() != SQLITE_FLOAT) return sqlite3_result_value(context, value.get());
  const std::string digits = digits_of(value.real());
  sqlite3_result_text(context, digits.data(), static_cast<int>(digits.size()), SQLITE_TRANSIENT);
}

}  // namespace

void add_number_functions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  add_function<give_new_number>(database, "kob_new_number", 2, kFlags);
  add_function<give_digits>(database, "kob_digits", 1, kFlags);
}

}  // namespace kob::store
