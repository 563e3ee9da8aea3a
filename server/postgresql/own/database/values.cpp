/*
 * Fits bound values to the types of their markers. round() may put a whole number in place of a
 * fraction, type_for() widens a type that has no room for the value, and as_text() writes it out.
 * The last two go by `whole` and `is_rounded`, so round() has to come before them.
 */
#include "own/database/values.h"

#include <charconv>
#include <cmath>
#include <utility>

#include "own/database/told_types.h"
#include "server/store/database/texts.h"

namespace kob::store {

namespace {

bool is_whole(uint32_t type) {
  return type == kInt16 || type == kInt32 || type == kInt64;
}
bool has_room(uint32_t type, int64_t number) {
  return type == kInt16   ? std::in_range<int16_t>(number)
         : type == kInt32 ? std::in_range<int32_t>(number)
                          : true;
}
// Without a fraction, and within 64 bits.
bool is_whole_number(double number) {
  // NaN fails the first test, as it equals nothing. 2^63 itself is left out because int64_t ends
  // one below it, and the casts in type_for() and as_text() need a number in range.
  return number == std::trunc(number) && number >= -0x1p63 && number < 0x1p63;
}

}  // namespace

uint32_t BoundValue::type_for(uint32_t type) const {
  // INT64_MAX from round() has no room in an int4, so such a marker becomes a bigint.
  if (kind == kWhole || (kind == kReal && is_rounded)) return has_room(type, whole) ? type : kInt64;
  if (kind != kReal || !is_whole(type)) return type;
  return is_whole_number(real) && has_room(type, static_cast<int64_t>(real)) ? type : kFloat64;
}

void BoundValue::round(Compared how, uint32_t type) {
  is_rounded = false;
  if (kind != kReal || how == Compared::kNot || !is_whole(type)) return;
  const bool is_within = real >= -0x1p63 && real < 0x1p63, has_fraction = real != std::trunc(real);
  if (is_within && (!has_fraction || how != Compared::kAlike)) {
    // Of 2.5, "x > ?" gets 2 and "x < ?" gets 3, which choose the same whole numbers.
    whole = static_cast<int64_t>(how == Compared::kFromHigh ? std::ceil(real) : std::floor(real));
  } else if (type != kInt64) {
    // Beyond all that the column can have. To PostgreSQL "not a number" is greater than any.
    whole = real < -0x1p63 ? INT64_MIN : INT64_MAX;
  } else {
    // No int64_t lies beyond a bigint column, so the number stays as it is and type_for() answers
    // with kFloat64.
    return;
  }
  is_rounded = true;
}

const char* BoundValue::as_text(uint32_t type) {
  if (kind == kMoment && whole == kEndOfTimes && type == kTimeType) return "24:00";
  if (kind == kWhole || (kind == kReal && is_rounded)) own = digits_of(whole);
  if (kind == kReal && !is_rounded)  // "1e+06" is no whole number to PostgreSQL
    own = is_whole(type) && is_whole_number(real) ? digits_of(static_cast<int64_t>(real))
                                                  : digits_of(real);
  if (kind == kMoment) own = text_of_moment(whole);
  // Points into `own`, so it holds only until the value changes or goes.
  return own.c_str();
}

bool read_uuid(std::string_view text, std::string* bytes) {
  constexpr size_t kSize = 16;
  bytes->clear();
  // The first digit of a pair, or -1 between pairs. One that is left over at the end makes the
  // text invalid, and `bytes` may then hold a part.
  int high = -1;
  for (const char c : text) {
    if (c == '-' || c == '{' || c == '}') continue;
    int value = 0;
    if (std::from_chars(&c, &c + 1, value, 16).ptr != &c + 1) return false;
    if (high >= 0) *bytes += static_cast<char>(high << 4 | value);
    high = high < 0 ? value : -1;
  }
  return bytes->size() == kSize && high < 0;
}

}  // namespace kob::store
