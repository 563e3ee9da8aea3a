/*
 * Keeps a number as a sign, decimal digits and the place of its point, so that rounding, comparing
 * and remainders follow the written digits and not the binary value of a double. A double comes in
 * by being written as text and read again, and goes out by the same way back. Comparing and the
 * tests for zero and whole numbers rely on one normal form, so whatever changes the digits has to
 * restore it. A separate function writes a number without its exponent, from the text alone.
 */
#include "own/database/decimal_number.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "server/store/database/texts.h"

namespace kob::store {

std::optional<DecimalNumber> DecimalNumber::read(std::string_view text) {
  DecimalNumber number;
  number.is_negative_ = text.starts_with('-');
  text.remove_prefix(number.is_negative_ || text.starts_with('+'));
  const size_t end = std::min(text.find_first_of("eE"), text.size());
  const size_t point = std::min(text.find('.'), end);
  number.digits_ = std::string(text.substr(0, point));
  if (point < end) number.digits_ += text.substr(point + 1, end - point - 1);
  // A second point or a blank is still among the digits and is refused here.
  if (number.digits_.empty() || number.digits_.find_first_not_of("0123456789") != std::string::npos)
    return std::nullopt;
  int32_t exponent = 0;
  if (end < text.size()) {
    // std::from_chars() takes no plus sign, so it is skipped.
    const size_t begin = end + 1 + (text.substr(end + 1).starts_with('+') ? 1 : 0);
    const char* const last = text.data() + text.size();
    const auto read = std::from_chars(text.data() + begin, last, exponent);
    constexpr int32_t kMost = 100'000;
    if (read.ec != std::errc() || read.ptr != last || std::abs(exponent) > kMost)
      return std::nullopt;
  }
  const size_t zeros = std::min(number.digits_.find_first_not_of('0'), number.digits_.size());
  number.digits_.erase(0, zeros);
  number.digits_.erase(number.digits_.find_last_not_of('0') + 1);
  // Drops sign and point, so that "-0.00" equals "0".
  if (number.is_zero()) return DecimalNumber();
  // "12.50" has its point at 2 and gives 0.125 * 10^2; "0.001" has it at 1, loses 3 zeros and
  // gives 0.1 * 10^-2.
  number.point_ = static_cast<int32_t>(point) - static_cast<int32_t>(zeros) + exponent;
  return number;
}

DecimalNumber DecimalNumber::of(double number, int32_t digits_behind_point) {
  constexpr int kSure = 15;
  if (std::fabs(number) * std::pow(10, digits_behind_point) >= 1e15)
    return read(digits_of(number)).value_or(DecimalNumber());
  // 0.30000000000000004 is written as 3.00000000000000e-01 and so becomes 0.3.
  char text[40];
  const char* const end =
      std::to_chars(text, text + sizeof text, number, std::chars_format::scientific, kSure - 1).ptr;
  return read({text, end}).value_or(DecimalNumber());
}

void DecimalNumber::round(int32_t digits_behind_point) {
  // How many of the digits stay. 1.005 with two behind the point keeps 3 of "1005"; the next one
  // is a 5, so "100" becomes "101", which is 1.01. Below 0 even the first digit lies too far
  // behind to round up.
  const int64_t kept = int64_t{point_} + digits_behind_point;
  if (kept >= std::ssize(digits_)) return;
  const bool is_up = kept >= 0 && digits_[static_cast<size_t>(kept)] >= '5';
  digits_.resize(static_cast<size_t>(std::max<int64_t>(kept, 0)));
  if (is_up) {
    // Nines that carry would become zeros at the end, which the normal form leaves out anyway.
    digits_.erase(digits_.find_last_not_of('9') + 1);
    if (digits_.empty()) {  // 99.5 becomes 100
      digits_ = "1";
      ++point_;
    } else {
      ++digits_.back();
    }
  }
  digits_.erase(digits_.find_last_not_of('0') + 1);
  if (is_zero()) *this = DecimalNumber();
}

std::string DecimalNumber::text() const {
  // The "0" behind the digits keeps the text a number when there are none.
  return (is_negative_ ? "-0." : "0.") + digits_ + "0e" + std::to_string(point_);
}

double DecimalNumber::real() const {
  const std::string all = text();
  double number = 0;
  std::from_chars(all.data(), all.data() + all.size(), number);
  return number;
}

std::optional<int64_t> DecimalNumber::whole() const {
  constexpr int32_t kMostDigits = 19;
  // 64 bits hold at most 19 digits. Some numbers of 19 are still too large, which
  // std::from_chars() reports below.
  if (point_ > kMostDigits || !is_whole()) return std::nullopt;
  const std::string all = (is_negative_ ? "-" : "") + digits_ +
                          std::string(static_cast<size_t>(point_) - digits_.size(), '0') +
                          (is_zero() ? "0" : "");
  int64_t number = 0;
  const auto read = std::from_chars(all.data(), all.data() + all.size(), number);
  return read.ec == std::errc() ? std::optional(number) : std::nullopt;
}

bool DecimalNumber::fits_real() const {
  // 9007199254740993 fails: the nearest double is 9007199254740992.
  return read(digits_of(real())) == *this;
}

std::optional<double> DecimalNumber::remainder(const DecimalNumber& by) const {
  // Both as whole numbers of one unit.
  const int64_t unit = std::min(point_ - std::ssize(digits_), by.point_ - std::ssize(by.digits_));
  const auto in_units = [unit](const DecimalNumber& one) {
    __int128 number = 0;
    for (int64_t i = 0; i < one.point_ - unit; ++i)
      number = number * 10 + (i < std::ssize(one.digits_) ? one.digits_[i] - '0' : 0);
    return number;
  };
  constexpr int64_t kMostDigits = 37;
  // 37 digits fit into 127 bits, so in_units() can't overflow.
  if (by.is_zero() || std::max(point_, by.point_) - unit > kMostDigits) return std::nullopt;
  __int128 left = in_units(*this) % in_units(by);
  DecimalNumber rest;
  // The units have no sign; the rest takes that of the dividend, as with % in C++.
  rest.is_negative_ = is_negative_;
  // May leave zeros at the end, as "20" for 1.2 by 0.25: enough for real(), but not the normal
  // form.
  for (; left; left /= 10) rest.digits_.insert(0, 1, static_cast<char>('0' + left % 10));
  rest.point_ = static_cast<int32_t>(unit + std::ssize(rest.digits_));
  return rest.is_zero() ? 0 : rest.real();
}

std::string written_out(std::string_view number) {
  const size_t end = std::min(number.find_first_of("eE"), number.size()),
               point = std::min(number.find('.'), end);
  std::string digits(number.substr(0, point));
  if (point < end) digits += number.substr(point + 1, end - point - 1);
  constexpr int32_t kMostDigits = 1000;
  int32_t exponent = 0;
  if (end < number.size()) {
    const size_t begin = end + 1 + (number.substr(end + 1).starts_with('+') ? 1 : 0);
    std::from_chars(number.data() + begin, number.data() + number.size(), exponent);
  }
  if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos ||
      std::abs(exponent) > kMostDigits)
    return {};
  // "1.5e-7" has 1 + 7 digits behind the point, so "15" is filled up to "000000015". "1.5e3" has
  // -2 and gets two zeros: "1500".
  const auto behind_point = static_cast<int32_t>(point < end ? end - point - 1 : 0) - exponent;
  if (behind_point < 0) digits.append(static_cast<size_t>(-behind_point), '0');
  const auto behind = static_cast<size_t>(std::max(behind_point, 0));
  if (digits.size() <= behind) digits.insert(0, behind + 1 - digits.size(), '0');
  const size_t before = digits.size() - behind;
  // Leaves one digit before the point. Zeros at the end stay: "007.50" gives "7.50".
  digits.erase(0, std::min(digits.find_first_not_of('0'), before - 1));
  if (behind) digits.insert(digits.size() - behind, 1, '.');
  return digits;
}

}  // namespace kob::store
