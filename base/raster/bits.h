// Packed bits, the first in the highest bit of a byte.
#ifndef KOB_BASE_RASTER_BITS_H_
#define KOB_BASE_RASTER_BITS_H_

#include <cstdint>
#include <cstring>

namespace kob::raster {

// The bytes that hold so many bits.
constexpr int64_t bytes_for(int64_t bits) {
  return (bits + 7) >> 3;
}

constexpr uint8_t bit_mask(int64_t index) {
  return 0x80 >> (index & 7);
}

template <class Byte>
bool get_bit(const Byte* data, int64_t index) {
  return data[index >> 3] & bit_mask(index);
}

template <class Byte>
void set_bit(Byte* data, int64_t index, bool value) {
  const uint8_t mask = bit_mask(index), old = static_cast<uint8_t>(data[index >> 3]);
  data[index >> 3] = static_cast<Byte>(value ? old | mask : old & ~mask);
}

// Copying and filling leave the bits around the run as they are.
void copy_bits(void* target, int64_t target_index, const void* source, int64_t source_index,
               int64_t count);
void fill_bits(void* target, int64_t index, int64_t count, bool value);

}  // namespace kob::raster

#endif  // KOB_BASE_RASTER_BITS_H_
