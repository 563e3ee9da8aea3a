// Most texts are ASCII, and then their bytes are their units.
#ifndef KOB_BASE_SYSTEM_IS_ASCII_H_
#define KOB_BASE_SYSTEM_IS_ASCII_H_

#include <string_view>
#include <type_traits>

namespace kob {

template <class Unit>
bool is_ascii(std::basic_string_view<Unit> text) {
  std::make_unsigned_t<Unit> all = 0;
  for (const Unit unit : text) all |= unit;
  return all < 0x80;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_IS_ASCII_H_
