// A number with the digits that people write: 1.005 has four of them, and the double next to it
// lies below. By these PostgreSQL rounds and divides what is "numeric".
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_DECIMAL_NUMBER_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_DECIMAL_NUMBER_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kob::store {

class DecimalNumber {
 public:
  // "-12.50", "1.5e3"; nothing for what is no number.
  static std::optional<DecimalNumber> read(std::string_view text);
  // A double tells 15 digits for sure. The others may come from what was computed, so they count
  // only where so many digits behind the point leave no room for less.
  static DecimalNumber of(double number, int32_t digits_behind_point);

  // Half away from zero.
  void round(int32_t digits_behind_point);
  // How many digits stand before the point; below 0 for 0.001.
  int32_t length() const { return point_; }
  bool is_whole() const { return static_cast<int64_t>(digits_.size()) <= point_; }
  bool is_zero() const { return digits_.empty(); }

  double real() const;
  std::optional<int64_t> whole() const;  // nothing for one with more than 64 bits
  // Does a double tell all of its digits?
  bool fits_real() const;
  // What a division by the other one leaves; nothing where one of them has too many digits.
  std::optional<double> remainder(const DecimalNumber& by) const;
  bool operator==(const DecimalNumber&) const = default;

 private:
  std::string text() const;
  // 0.digits * 10^point, without zeros at either end.
  bool is_negative_ = false;
  std::string digits_;
  int32_t point_ = 0;
};

// With all digits that were given, and without an exponent: "0.00000015" of "1.5e-7", "5" of "5.".
// Empty for what is no such number.
std::string written_out(std::string_view number);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_DECIMAL_NUMBER_H_
