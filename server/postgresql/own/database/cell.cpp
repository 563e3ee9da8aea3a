#include "own/database/cell.h"

#include <charconv>
#include <chrono>
#include <cmath>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr int64_t kSecond = 1'000'000, kDay = 86'400 * kSecond;

template <class T>
std::string digits_of(T value) {
  char text[40];
  return {text, std::to_chars(text, text + sizeof text, value).ptr};
}

std::string padded(int64_t number, size_t width) {
  std::string digits = std::to_string(number);
  if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
  return digits;
}

std::string text_of_day(int64_t days_from_2000) {
  using namespace std::chrono;
  constexpr sys_days kEpoch = year{2000} / January / 1;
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
  const auto group = [&](int place) {
    return place >= 0 && place < count ? number_at<int16_t>(&value[8 + 2 * place]) : int16_t{0};
  };
  std::string text = sign == kNegative ? "-" : "";
  text += weight < 0 ? "0" : std::to_string(group(0));
  for (int place = 1; place <= weight; ++place) text += padded(group(place), 4);
  if (!scale) return text;
  std::string part;
  for (int place = weight + 1; part.size() < scale; ++place) part += padded(group(place), 4);
  return text + "." + part.substr(0, scale);
}

std::string text_of_uuid(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text = "{";
  for (size_t i = 0; i < bytes.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    const auto byte = static_cast<unsigned char>(bytes[i]);
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
  return text + "}";
}

double real_of(std::string_view text) {
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Beyond 64 bits the conversion is not defined.
int64_t whole(double value) {
  constexpr double kEnd = 9223372036854775808.0;
  if (!(value > -kEnd)) return std::isnan(value) ? 0 : INT64_MIN;
  return value < kEnd ? static_cast<int64_t>(value) : INT64_MAX;
}

}  // namespace

std::string text_of_moment(int64_t microseconds) {
  const int64_t days = microseconds / kDay - (microseconds % kDay < 0);
  std::string day = text_of_day(days), time = " " + text_of_time(microseconds - days * kDay);
  return day.insert(day.find_first_of(' ') == day.npos ? day.size() : day.find(' '), time);
}

int64_t Cell::number() const {
  if (is_null()) return 0;
  switch (form_) {
    case Form::kBool:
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
    case Form::kDecimal: {
      int64_t number = 0;
      const auto read = std::from_chars(value_.data(), value_.data() + value_.size(), number);
      return read.ptr == value_.data() + value_.size() ? number : whole(real_of(value_));
    }
    default:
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

std::string Cell::text() const {
  if (is_null()) return {};
  switch (form_) {
    case Form::kText:
    case Form::kBytes:
    case Form::kDecimal:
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
  return from_utf8(form_ == Form::kText ? value_ : std::string_view(text()));
}

}  // namespace kob::store
