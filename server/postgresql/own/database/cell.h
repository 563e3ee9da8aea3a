// A value as PostgreSQL sends it.
//
// Results come in binary when this library knows all types in them, which saves both sides to make
// and to read texts, else every value comes as a text. Numbers in binary have their highest byte
// first, and dates count from the year 2000.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_CELL_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_CELL_H_

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace kob::store {

enum class Form : uint8_t {
  kText,
  kBytes,
  kUuid,     // 16 bytes
  kDecimal,  // a number as text
  kNumeric,  // a decimal number in binary
  kMoney,    // 64 bits, in hundredths
  kPrice,    // the same as people write it
  kBool,
  kInt16,
  kInt32,
  kUnsigned,  // 32 bits
  kInt64,
  kFloat32,
  kFloat64,
  kDays,       // 32 bits
  kTimeOfDay,  // microseconds, as the next
  kMoment,
  kMomentWithZone,  // in UTC
};

template <class T>
T number_at(const char* start) {
  using Bits = std::conditional_t<sizeof(T) == 2, uint16_t,
                                  std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>>;
  Bits bits;
  memcpy(&bits, start, sizeof bits);
  if constexpr (sizeof bits == 2) bits = __builtin_bswap16(bits);
  if constexpr (sizeof bits == 4) bits = __builtin_bswap32(bits);
  if constexpr (sizeof bits == 8) bits = __builtin_bswap64(bits);
  return std::bit_cast<T>(bits);
}

// Has a value the length that its form asks for? Whoever reads it doesn't look again.
inline bool has_its_length(std::string_view value, Form form) {
  switch (form) {
    case Form::kText:
    case Form::kBytes:
    case Form::kDecimal:
    case Form::kPrice:
      return true;
    case Form::kBool:
      return value.size() == 1;
    case Form::kInt16:
      return value.size() == 2;
    case Form::kInt32:
    case Form::kUnsigned:
    case Form::kFloat32:
    case Form::kDays:
      return value.size() == 4;
    case Form::kInt64:
    case Form::kFloat64:
    case Form::kMoney:
    case Form::kTimeOfDay:
    case Form::kMoment:
    case Form::kMomentWithZone:
      return value.size() == 8;
    case Form::kUuid:
      return value.size() == 16;
    case Form::kNumeric:  // a head that counts the groups of digits behind it
      return value.size() >= 8 && value.size() == 8 + 2 * size_t{number_at<uint16_t>(value.data())};
  }
  return false;
}

// What it points to lasts until the next row.
class Cell {
 public:
  Cell() = default;  // NULL
  Cell(std::string_view value, Form form) : value_(value), form_(form) {}

  Form form() const { return form_; }
  bool is_null() const { return !value_.data(); }
  bool is_number() const { return !is_null() && form_ >= Form::kDecimal && form_ < Form::kDays; }
  // 0 for NULL, and for what is no number. What is no whole one loses its fraction.
  int64_t number() const {
    const bool is_int = form_ == Form::kInt32 && !is_null();  // as most numbers are
    return is_int ? number_at<int32_t>(value_.data()) : other_number();
  }
  double real() const;
  // Does a double tell the number, but for digits behind the point?
  bool fits_real() const {
    return (form_ != Form::kNumeric && form_ != Form::kDecimal) || has_digits_of_real();
  }
  // A date, a time, which is one of 1899-12-30, or both, in microseconds since 2000. False for
  // what is none, and for "infinity".
  bool moment(int64_t* microseconds) const;
  // As it came: of a blob, or of a text.
  std::string_view bytes() const { return value_; }
  // Whatever it is, as people read it, in UTF-8.
  std::string text() const;
  std::u16string units() const;

 private:
  int64_t other_number() const;
  bool has_digits_of_real() const;

  std::string_view value_;
  Form form_ = Form::kText;
};

// The time 24:00, which PostgreSQL tells from 00:00, is the day behind the one on which times lie.
inline constexpr uint32_t kTimeType = 1083;  // in PostgreSQL, see result_column.cpp
inline constexpr int64_t kEndOfTimes = -36525 * int64_t{86'400'000'000};

// A moment as "2024-12-31 23:59:59.5", as PostgreSQL reads it, too. Microseconds since 2000.
std::string text_of_moment(int64_t microseconds, const char* zone = "");

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_CELL_H_
