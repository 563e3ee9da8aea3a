/*
 * Keeps one bit for each cell, row after row without padding, in its own storage or in a buffer of
 * the caller. initialize() comes first, since it sets the sizes by which the other methods check
 * buffers and coordinates.
 */
#include "base/raster/bitmap.h"

#include <cstring>

#include "base/raster/bits.h"

using namespace kob::raster;

bool RasterBitmap::initialize(int32_t new_width, int32_t new_height, void* bits) {
  const int64_t cells = int64_t{new_width} * new_height;
  // A refused size leaves the bitmap as it was.
  if (new_width < 1 || new_height < 1 || cells > INT32_MAX) return false;
  width = new_width;
  height = new_height;
  num_bits = static_cast<int32_t>(cells);
  num_bytes = static_cast<int32_t>(bytes_for(cells));
  buffer = static_cast<unsigned char*>(bits);
  // Bits of the caller are taken with their content and must outlive their use here; only own
  // storage is zeroed.
  if (buffer) return true;
  buffer = static_cast<unsigned char*>(storage.alloc(num_bytes));
  storage.clear(0);
  return true;
}

bool RasterBitmap::setBuffer(void* bits, int32_t size) {
  if (!bits || size < num_bytes) return false;
  buffer = static_cast<unsigned char*>(bits);
  return true;
}

bool RasterBitmap::isSet(int32_t x, int32_t y) const {
  return buffer && x >= 0 && y >= 0 && x < width && y < height &&
         get_bit(buffer, int64_t{y} * width + x);
}

bool RasterBitmap::set(const ENVELOPE& r, bool value) {
  if (!buffer || r.maxx < r.minx || r.maxy < r.miny || r.minx < 0 || r.miny < 0 ||
      r.maxx >= width || r.maxy >= height)
    return false;
  // A 64-bit y keeps the product with the width from overflowing.
  for (int64_t y = r.miny; y <= r.maxy; ++y)
    fill_bits(buffer, y * width + r.minx, r.maxx - r.minx + 1, value);
  return true;
}

bool RasterBitmap::isAll(unsigned char byte) const {
  const int32_t whole = num_bits >> 3;
  // Each byte is the same as the one before it.
  if (whole > 0 && (buffer[0] != byte || memcmp(buffer, buffer + 1, whole - 1) != 0)) return false;
  // Masks the used bits of the last byte from the highest down: 9 cells leave one, and the low
  // byte of 0xFF00 >> 1 is 0x80.
  const auto rest = static_cast<unsigned char>(0xFF00 >> (num_bits & 7));
  // Without a partial byte, buffer[whole] would lie behind the end, so that case is decided first.
  return whole == num_bytes || (buffer[whole] & rest) == (byte & rest);
}
