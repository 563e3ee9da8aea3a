// Which cells of a rectangle hold data: a bit for each, row after row, the first in the highest bit
// of a byte.
#ifndef KOB_BASE_RASTER_BITMAP_H_
#define KOB_BASE_RASTER_BITMAP_H_

#include "base/raster/envelope.h"
#include "base/system/mem_buffer.h"

class GX_CLASS RasterBitmap {
 public:
  static constexpr int32_t BYTEBITS = 8, BYTEBITS_SHIFT = 3, BYTEBITS_MASK = 7;

  RasterBitmap() = default;
  virtual ~RasterBitmap() = default;

  // Over the caller's bits as they are, or with null over zeros of its own. False for an empty
  // rectangle.
  bool initialize(int32_t width, int32_t height, void* buffer);
  // False when it is too small.
  bool setBuffer(void* buffer, int32_t size);
  unsigned char* getBuffer() const { return buffer; }
  bool isInitialized() const { return buffer; }

  bool isSet(int32_t x, int32_t y) const;  // false outside
  // False for a rectangle that is empty or not inside.
  bool set(const ENVELOPE& rectangle, bool value);
  bool isEmpty() const { return isAll(0); }
  bool isFull() const { return isAll(0xFF); }

 private:
  bool isAll(unsigned char byte) const;

  int32_t num_bits = 0, num_bytes = 0;
  int32_t width = 0, height = 0;
  unsigned char* buffer = nullptr;
  MemBuffer storage;
};

#endif  // KOB_BASE_RASTER_BITMAP_H_
