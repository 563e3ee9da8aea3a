// Most texts are ASCII, and databases take two allocations to convert one. Here it is done at once.
#ifndef KOB_SERVER_STORE_DATABASE_PLAIN_TEXT_H_
#define KOB_SERVER_STORE_DATABASE_PLAIN_TEXT_H_

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

namespace kob::store {

// The compiler makes it as fast as memory is, but it takes a while to begin and to end.
inline bool widen_long(const unsigned char* text, size_t length, unsigned char* wide) {
  unsigned char all = 0, least = 1;
  for (size_t i = 0; i < length; ++i) {
    const char16_t unit = text[i];
    memcpy(wide + 2 * i, &unit, sizeof unit);
    all |= text[i];
    least = std::min(least, text[i]);
  }
  return all < 0x80 && least > 0;
}

inline bool widen_short(const unsigned char* text, size_t length, unsigned char* wide) {
  using Eight [[gnu::vector_size(8)]] = unsigned char;
  using Units [[gnu::vector_size(16)]] = char16_t;
  constexpr size_t kAtOnce = sizeof(Eight);
  Eight others{};  // where the highest bit tells of a 0 and of what is no ASCII
  const auto widen = [&](size_t i) {
    Eight bytes;
    memcpy(&bytes, text + i, sizeof bytes);
    const Units units = __builtin_convertvector(bytes, Units);
    memcpy(wide + 2 * i, &units, sizeof units);
    others |= bytes | (bytes - 1);
  };
  unsigned char other = 0;
  if (length < kAtOnce) {
    for (size_t i = 0; i < length; ++i) {
      const char16_t unit = text[i];
      memcpy(wide + 2 * i, &unit, sizeof unit);
      other |= text[i] | (text[i] - 1);
    }
  } else {
    for (size_t i = 0; i + kAtOnce < length; i += kAtOnce) widen(i);
    widen(length - kAtOnce);  // some of them again
  }
  return other < 0x80 && !(std::bit_cast<uint64_t>(others) & 0x8080808080808080);
}

// Writes to any address, with a terminator. False for a text that is none, or that has a 0 inside.
inline bool widen_ascii(const unsigned char* text, size_t length, void* wide) {
  auto* const units = static_cast<unsigned char*>(wide);
  memset(units + 2 * length, 0, sizeof(char16_t));
  return length < 64 ? widen_short(text, length, units) : widen_long(text, length, units);
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_PLAIN_TEXT_H_
