#include "own/database/values.h"

#include <charconv>

#include "server/store/database/texts.h"

namespace kob::store {

const char* BoundValue::as_text(uint32_t type) {
  if (kind == kMoment && whole == kEndOfTimes && type == kTimeType) return "24:00";
  if (kind == kWhole) own = digits_of(whole);
  if (kind == kReal) own = digits_of(real);
  if (kind == kMoment) own = text_of_moment(whole);
  return own.c_str();
}

bool read_uuid(std::string_view text, std::string* bytes) {
  constexpr size_t kSize = 16;
  bytes->clear();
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
