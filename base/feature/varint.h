// Whole numbers of any size, small ones in few bytes: the sign and the magnitude, lowest bits
// first.
//
//   first byte    1 bit: another byte follows | 1 bit: negative | 6 bits
//   other bytes   1 bit: another byte follows | 7 bits
//
// The most negative number has no magnitude of its width and is written as 0.
#ifndef KOB_BASE_FEATURE_VARINT_H_
#define KOB_BASE_FEATURE_VARINT_H_

#include <bit>
#include <cstddef>
#include <cstdint>

namespace kob::varint {

constexpr size_t kLongest = 10;  // 5 for a value of 32 bits

inline uint64_t magnitude_of(int64_t value) {
  const auto bits = static_cast<uint64_t>(value);
  const uint64_t magnitude = value < 0 ? 0 - bits : bits;
  return magnitude == uint64_t{1} << 63 ? 0 : magnitude;
}

inline size_t size_of(int64_t value) {
  const uint64_t magnitude = magnitude_of(value);
  return magnitude < 64 ? 1 : (std::bit_width(magnitude) + 7) / 7;
}

// There must be room for the longest.
inline uint8_t* write(uint8_t* at, int64_t value) {
  uint64_t magnitude = magnitude_of(value);
  const uint8_t sign = value < 0 && magnitude ? 0x40 : 0;
  uint8_t byte = static_cast<uint8_t>((magnitude & 0x3f) | sign);
  magnitude >>= 6;
  while (magnitude) {
    *at++ = byte | 0x80;
    byte = magnitude & 0x7f;
    magnitude >>= 7;
  }
  *at++ = byte;
  return at;
}

// Reads a number and gives the byte behind it; null when it does not end before `end`. Bits beyond
// the width are lost.
inline const uint8_t* read(const uint8_t* at, const uint8_t* end, int64_t* value) {
  if (at >= end) return nullptr;
  uint8_t byte = *at++;
  if (byte < 0x40) {  // as most flags and counts
    *value = byte;
    return at;
  }
  const bool negative = byte & 0x40;
  uint64_t magnitude = byte & 0x3f;
  for (unsigned shift = 6; byte & 0x80; shift += 7) {
    if (at >= end) return nullptr;
    byte = *at++;
    if (shift < 64) magnitude |= static_cast<uint64_t>(byte & 0x7f) << shift;
  }
  *value = static_cast<int64_t>(negative ? 0 - magnitude : magnitude);
  return at;
}

}  // namespace kob::varint

#endif  // KOB_BASE_FEATURE_VARINT_H_
