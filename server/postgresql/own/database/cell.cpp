/*
 * Turns one value, in whichever form it has come, into what the caller asks for: a whole number, a
 * double, a moment, digits or UTF-16. The conversions lean on each other: numerics become text
 * before they become numbers, integers reach real() through number(), and moments that come in no
 * form of their own are read from their text. Moments are microseconds from 2000-01-01, and times
 * of day fall on 1899-12-30. NULL gives zero, false or an empty text, so whoever must tell it from
 * a real value has to ask is_null() first.
 */
#include "own/database/cell.h"

#include <charconv>
#include <chrono>
#include <cmath>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr int64_t kSecond = 1'000'000, kDay = 86'400 * kSecond;
constexpr std::chrono::sys_days kEpoch = std::chrono::year{2000} / std::chrono::January / 1;
constexpr int64_t kDayOfTimes = -36526;  // 1899-12-30, where the dates of clients begin

std::string padded(int64_t number, size_t width) {
  std::string digits = std::to_string(number);
  if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
  return digits;
}

// The calendar of std::chrono has a year 0, which people call 1 BC. So for years up to 0 the
// number shown is 1 - year: -43 becomes "0044" with " BC" at the end.
std::string text_of_day(int64_t days_from_2000) {
  using namespace std::chrono;
  const year_month_day date{kEpoch + days{days_from_2000}};
  const int year = static_cast<int>(date.year());
  const std::string text = padded(year > 0 ? year : 1 - year, 4) + "-" +
                           padded(unsigned{date.month()}, 2) + "-" +
                           padded(unsigned{date.day()}, 2);
  return year > 0 ? text : text + " BC";
}

// "23:59:59.5"
std::string text_of_time(int64_t microseconds) {
  const int64_t seconds = microseconds / kSecond;
  std::string text = padded(seconds / 3600, 2) + ":" + padded(seconds / 60 % 60, 2) + ":" +
                     padded(seconds % 60, 2);
  if (const int64_t part = microseconds % kSecond) {
    // The part is padded to six digits before its zeros are taken off: 500,000 gives ".500000" and
    // then ".5", while 5,000 gives ".005". It isn't zero here, so the loop stops at a digit.
    text += "." + padded(part, 6);
    while (text.ends_with('0')) text.pop_back();
  }
  return text;
}

// Decimal digits in groups of four: their number, the power of 10,000 of the first, the sign, how
// many digits people see behind the point, and the groups, each in 16 bits.
std::string text_of_numeric(std::string_view value) {
  constexpr uint16_t kNegative = 0x4000, kNoNumber = 0xC000, kEndless = 0xD000, kBelowAll = 0xF000;
  const auto count = number_at<int16_t>(value.data()), weight = number_at<int16_t>(&value[2]);
  const auto sign = number_at<uint16_t>(&value[4]), scale = number_at<uint16_t>(&value[6]);
  if (sign == kNoNumber) return "nan";
  if (sign == kEndless || sign == kBelowAll) return sign == kEndless ? "inf" : "-inf";
  // Groups outside of those that were sent count as zero. PostgreSQL leaves out zeros at the end,
  // so 10,000 is the single group 1 with weight 1, and the second group is made here.
  const auto group = [&](int place) {
    return place >= 0 && place < count ? number_at<int16_t>(&value[8 + 2 * place]) : int16_t{0};
  };
  std::string text = sign == kNegative ? "-" : "";
  // 1234567.89 has weight 1, scale 2 and the groups 123, 4567 and 8900. The first goes without
  // padding, the next gives "1234567", and "8900" is cut to "89".
  text += weight < 0 ? "0" : std::to_string(group(0));
  for (int place = 1; place <= weight; ++place) text += padded(group(place), 4);
  if (!scale) return text;
  std::string part;
  // With a negative weight this starts in front of the first group: 0.00001234 has weight -2, so
  // place -1 gives "0000" and place 0 gives "1234".
  for (int place = weight + 1; part.size() < scale; ++place) part += padded(group(place), 4);
  return text + "." + part.substr(0, scale);
}

// A text from its begin on.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : left_(text) {}
  bool take(char sign) {
    const bool is_there = left_.starts_with(sign);
    left_.remove_prefix(is_there);
    return is_there;
  }
  // Takes no sign: a minus is left for take(), since it separates dates and begins western
  // offsets. When it returns false the text stays where it was.
  bool number(int64_t* value) {
    const auto read = std::from_chars(left_.data(), left_.data() + left_.size(), *value);
    const bool is_there = read.ec == std::errc() && !left_.starts_with('-');
    if (is_there) left_.remove_prefix(static_cast<size_t>(read.ptr - left_.data()));
    return is_there;
  }
  // ":30:15.5", as far as it is there, in microseconds.
  int64_t rest_of_time() {
    int64_t minutes = 0, seconds = 0, parts = 0;
    // The chain ends at the first part that is missing, and what was read until then counts: ":30"
    // is thirty minutes.
    if (take(':') && number(&minutes) && take(':') && number(&seconds) && take('.')) {
      // The unit shrinks with each digit, so ".5" adds 500,000. Behind the sixth digit it is 0,
      // and further digits add nothing.
      int64_t unit = kSecond;
      for (; !left_.empty() && left_[0] >= '0' && left_[0] <= '9'; left_.remove_prefix(1))
        parts += (unit /= 10) * (left_[0] - '0');
    }
    return (minutes * 60 + seconds) * kSecond + parts;
  }
  std::string_view left() const { return left_; }

 private:
  std::string_view left_;
};

// False for "infinity", and for days so far away that 64 bits hold no moment of them.
bool take_days(int64_t days, int64_t* microseconds) {
  // One day less than would fit, so that a time of day can still be added. The infinite dates of
  // PostgreSQL are the ends of 32 bits and lie far beyond this limit.
  constexpr int64_t kMost = INT64_MAX / kDay - 1;
  if (days > kMost || days < -kMost) return false;
  *microseconds = days * kDay;
  return true;
}

// "2024-12-31 23:59:59.5+01 BC", or a part of it, as PostgreSQL writes it.
bool read_moment(std::string_view text, int64_t* microseconds) {
  constexpr int64_t kHour = 3600 * kSecond;
  Scanner scan(text);
  int64_t first = 0, month = 0, day = 0, hour = 0, days = kDayOfTimes;
  if (!scan.number(&first)) return false;
  // Only now is it known what the first number was: a year if a minus follows, otherwise the hour
  // of a time without a date.
  const bool has_date = scan.take('-');
  if (has_date) {
    if (!scan.number(&month) || !scan.take('-') || !scan.number(&day)) return false;
    const int64_t year = text.ends_with(" BC") ? 1 - first : first;
    // The calendar repeats itself every 400 years, which is more than std::chrono::year can hold.
    const int64_t turns = year / 400 - (year % 400 < 0);
    const std::chrono::year_month_day date(std::chrono::year(static_cast<int>(year - turns * 400)),
                                           std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day)));
    if (!date.ok()) return false;
    days = (std::chrono::sys_days(date) - kEpoch).count() + turns * 146'097;
  }
  // A date alone leaves the hour at 0, which is midnight.
  if (has_date && (scan.take(' ') || scan.take('T'))) scan.number(&hour);
  int64_t time = (has_date ? hour : first) * kHour + scan.rest_of_time();
  if (const bool is_west = scan.take('-'); is_west || scan.take('+')) {
    if (!scan.number(&hour)) return false;
    const int64_t offset = hour * kHour + scan.rest_of_time();
    // East of Greenwich clocks are ahead, so their offset is subtracted: 23:59:59.5+01 is
    // 22:59:59.5 in UTC.
    time += is_west ? offset : -offset;
  }
  if (!take_days(days, microseconds)) return false;
  *microseconds += time;
  // Whatever else is left means that the text only began like a moment.
  return scan.left().empty() || scan.left().ends_with("BC");
}

std::string text_of_uuid(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text = "{";
  for (size_t i = 0; i < bytes.size(); ++i) {
    // For the 16 bytes of a UUID this makes groups of 8, 4, 4, 4 and 12 digits.
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    const auto byte = static_cast<unsigned char>(bytes[i]);
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
  return text + "}";
}

// "-$1,234.50" or "(1.234,50 EUR)": which sign stands where is a setting of the database.
double real_of_price(std::string_view text) {
  std::string digits;
  for (const char c : text)
    if (c >= '0' && c <= '9') digits += c;
  int64_t hundredths = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), hundredths);
  const bool is_below = text.find_first_of("-(") != text.npos;
  return static_cast<double>(is_below ? -hundredths : hundredths) / 100;
}

// Gives 0 for what is no number. "inf" and "nan", as text_of_numeric writes them, are understood.
double real_of(std::string_view text) {
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Beyond 64 bits the conversion is not defined.
int64_t whole(double value) {
  constexpr double kEnd = 9223372036854775808.0;
  // Turned around so that NaN, for which each comparison is false, ends up here too. The limit is
  // 2^63, because a double can't hold INT64_MAX exactly.
  if (!(value > -kEnd)) return std::isnan(value) ? 0 : INT64_MIN;
  return value < kEnd ? static_cast<int64_t>(value) : INT64_MAX;
}

// Digits are read as an integer first, as a double would lose some beyond 2^53: 9007199254740993
// would end in 2. Only "12.75", or what exceeds 64 bits, goes through the double, to become 12 or
// the nearest limit.
int64_t whole_of(std::string_view digits) {
  int64_t number = 0;
  const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  const bool is_whole = read.ec == std::errc() && read.ptr == digits.data() + digits.size();
  return is_whole ? number : whole(real_of(digits));
}

}  // namespace

std::string text_of_moment(int64_t microseconds, const char* zone) {
  // Rounded down, so that the time of day isn't negative before 2000: -1 is day -1 and
  // 23:59:59.999999.
  const int64_t days = microseconds / kDay - (microseconds % kDay < 0);
  std::string day = text_of_day(days), time = " " + text_of_time(microseconds - days * kDay) + zone;
  // The time belongs between the date and its " BC", if there is one.
  return day.insert(day.find_first_of(' ') == day.npos ? day.size() : day.find(' '), time);
}

int64_t Cell::other_number() const {
  if (is_null()) return 0;
  switch (form_) {
    case Form::kBool:
      // In binary a boolean is the byte 1, as text the letter t.
      return value_[0] == 1 || value_[0] == 't';
    case Form::kInt16:
      return number_at<int16_t>(value_.data());
    case Form::kInt32:
      return number_at<int32_t>(value_.data());
    case Form::kUnsigned:
      return number_at<uint32_t>(value_.data());
    case Form::kInt64:
      return number_at<int64_t>(value_.data());
    case Form::kText:
    case Form::kDecimal:
      return whole_of(value_);
    case Form::kNumeric:
      return whole_of(text_of_numeric(value_));
    default:
      // Floats and prices come here. The integers that real() takes from number() have cases of
      // their own above, so none of them is sent to real().
      return whole(real());
  }
}

double Cell::real() const {
  if (is_null()) return 0;
  switch (form_) {
    case Form::kFloat32:
      return number_at<float>(value_.data());
    case Form::kFloat64:
      return number_at<double>(value_.data());
    case Form::kText:
    case Form::kDecimal:
      return real_of(value_);
    case Form::kNumeric:
      return real_of(text_of_numeric(value_));
    case Form::kMoney:
      return static_cast<double>(number_at<int64_t>(value_.data())) / 100;
    case Form::kPrice:
      return real_of_price(value_);
    case Form::kBool:
    case Form::kInt16:
    case Form::kInt32:
    case Form::kUnsigned:
    case Form::kInt64:
      return static_cast<double>(number());
    default:
      return 0;
  }
}

bool Cell::moment(int64_t* microseconds) const {
  if (is_null()) return false;
  switch (form_) {
    case Form::kMoment:
    case Form::kMomentWithZone:
      *microseconds = number_at<int64_t>(value_.data());
      // The ends of 64 bits are how PostgreSQL sends "infinity" and "-infinity".
      return *microseconds != INT64_MAX && *microseconds != INT64_MIN;
    case Form::kDays: {
      const auto days = number_at<int32_t>(value_.data());
      return take_days(days, microseconds);
    }
    case Form::kTimeOfDay:
      *microseconds = kDayOfTimes * kDay + number_at<int64_t>(value_.data());
      return true;
    default:
      return read_moment(text(), microseconds);
  }
}

// Would the digits in front of the point survive as a double? 125000000000000000 does, since
// "1.25e+17" filled up with zeros is the same. 123456789012345678 doesn't: its double gives
// 123456789012345680.
bool Cell::has_digits_of_real() const {
  // Any whole number of up to 15 decimal digits comes back unchanged from a double.
  constexpr size_t kSurely = 15;
  std::string whole = text();
  if (whole.find_first_of("einEIN") != whole.npos) return true;  // a double already, or no number
  whole.resize(std::min(whole.find('.'), whole.size()));
  if (whole.starts_with('-')) whole.erase(0, 1);
  if (whole.size() <= kSurely) return true;
  // "1.25e+17": as few digits as tell this double from all others.
  char shortest[40];
  const char* end =
      std::to_chars(shortest, std::end(shortest), std::fabs(real()), std::chars_format::scientific)
          .ptr;
  std::string digits;
  for (const char* c = shortest; c < end && *c != 'e'; ++c)
    if (*c != '.') digits += *c;
  // Fills up with zeros, or cuts off digits that belong behind the point.
  digits.resize(whole.size(), '0');
  return digits == whole;
}

std::string Cell::text() const {
  if (is_null()) return {};
  switch (form_) {
    case Form::kText:
    case Form::kBytes:
    case Form::kDecimal:
    case Form::kPrice:
      return std::string(value_);
    case Form::kUuid:
      return text_of_uuid(value_);
    case Form::kNumeric:
      return text_of_numeric(value_);
    case Form::kFloat32:
      return digits_of(number_at<float>(value_.data()));
    case Form::kFloat64:
    case Form::kMoney:
      return digits_of(real());
    case Form::kDays:
      return text_of_day(number_at<int32_t>(value_.data()));
    case Form::kTimeOfDay:
      return text_of_time(number_at<int64_t>(value_.data()));
    case Form::kMoment:
      return text_of_moment(number_at<int64_t>(value_.data()));
    case Form::kMomentWithZone:
      return text_of_moment(number_at<int64_t>(value_.data())) + "+00";
    default:
      return std::to_string(number());
  }
}

std::u16string Cell::units() const {
  // The text made here lives until from_utf8 has returned, so the view of it stays valid. A value
  // that is text already needs no copy.
  return from_utf8(form_ == Form::kText ? value_ : std::string_view(text()));
}

}  // namespace kob::store
