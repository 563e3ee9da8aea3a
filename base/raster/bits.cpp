/*
 * Copies and fills runs of bits: bit by bit up to a byte boundary of the target, then whole bytes,
 * then the last few bits singly.
 */
#include "base/raster/bits.h"

namespace kob::raster {

void copy_bits(void* target, int64_t target_index, const void* source, int64_t source_index,
               int64_t count) {
  auto* to = static_cast<uint8_t*>(target);
  const auto* from = static_cast<const uint8_t*>(source);
  const auto copy_one = [&] {
    set_bit(to, target_index++, get_bit(from, source_index++));
    --count;
  };
  while (count > 0 && target_index & 7) copy_one();

  const int64_t whole = count >> 3;
  to += target_index >> 3;
  target_index = 0;
  from += source_index >> 3;
  source_index &= 7;
  // From source bit 3, each target byte joins the low 5 bits of one byte and the high 3 of the
  // next. An aligned source goes by memcpy, as that loop would read one byte past the run.
  if (source_index == 0) {
    memcpy(to, from, whole);
  } else {
    for (int64_t i = 0; i < whole; ++i)
      to[i] = static_cast<uint8_t>(from[i] << source_index | from[i + 1] >> (8 - source_index));
  }
  target_index += 8 * whole;
  source_index += 8 * whole;
  count &= 7;
  while (count > 0) copy_one();
}

void fill_bits(void* target, int64_t index, int64_t count, bool value) {
  auto* bytes = static_cast<uint8_t*>(target);
  for (; count > 0 && index & 7; --count) set_bit(bytes, index++, value);
  memset(bytes + (index >> 3), value ? 0xFF : 0, count >> 3);
  index += count & ~int64_t{7};
  for (count &= 7; count > 0; --count) set_bit(bytes, index++, value);
}

}  // namespace kob::raster
