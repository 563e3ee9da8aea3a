// The types of pixels, and how pixels lie in memory: row after row without padding, 1-bit pixels
// from the highest bit of a byte on, 4-bit pixels with the even ones in the high half, all others
// in the order of the machine.
#ifndef KOB_BASE_RASTER_PIXEL_TYPE_H_
#define KOB_BASE_RASTER_PIXEL_TYPE_H_

#include <algorithm>
#include <limits>
#include <type_traits>

#include "kob/types.h"

// A type's code is eight times its bits, plus 1 for signed integers and 2 for single floats.
class GX_CLASS PixelType {
 public:
  static constexpr int32_t bit1 = 8, bit4 = 32, uint8 = 64, int8 = 65, uint16 = 128, int16 = 129,
                           uint32 = 256, int32 = 257, real32 = 258, real64 = 512;
  // How the bands of a source lie: one after the other, or mixed by pixel or by line.
  static constexpr int32_t Interleave_NONE = -1, Interleave_BSQ = 0, Interleave_BIP = 1,
                           Interleave_BIL = 2;
  static constexpr int32_t Conversion_NONE = 0, Conversion_RGB = 1, Conversion_GRAYSCALE = 2;

  typedef void (*ReadPixel)(char* data, int32_t index, double* value);
  // Rounds halves away from zero, and gives the nearest value that the type has.
  typedef void (*WritePixel)(char* data, int32_t index, double value);

  explicit PixelType(int32_t code) : code(code) {}
  static bool verify(int32_t code);
  const char* getName() const;
  // Null for a code that is none.
  ReadPixel getReadPixelFunc() const;
  WritePixel getWritePixelFunc() const;

 private:
  int32_t code;
};

namespace kob::raster {

// The value that a pixel of type T gets: the nearest, with halves away from zero. What is no number
// becomes 0 in integers.
template <class T>
T to_pixel(double value) {
  if constexpr (std::is_integral_v<T>) {
    constexpr double kLow = std::numeric_limits<T>::min(), kHigh = std::numeric_limits<T>::max();
    value = value >= 0 ? std::min(value + 0.5, kHigh) : value < 0 ? std::max(value - 0.5, kLow) : 0;
  }
  return static_cast<T>(value);
}

constexpr int32_t bits_per_pixel(int32_t pixel_type) {
  return pixel_type >> 3;
}

}  // namespace kob::raster

// Copies pixels between buffers by routines that are chosen once. Indexes and counts are in pixels.
class GX_CLASS PixelUtil {
 public:
  PixelUtil() = default;
  virtual ~PixelUtil() = default;

  // For 1, 4, 8, 16, 24, 32 or 64 bits; others change nothing.
  void initPixelFunctions(int32_t bits);

  // Does nothing for a number of bits above 8 that is no whole number of bytes.
  static void copyPixels(unsigned char* target, int32_t target_index, const unsigned char* source,
                         int32_t source_index, int32_t count, int32_t bits);
  // Spreads one band into the first bytes of pixels of three.
  static void copyPixels_1x3byte(unsigned char* target, int32_t target_index,
                                 const unsigned char* source, int32_t source_index, int32_t count);

 protected:
  typedef void (*CopyPixel)(char* target, const char* source, int32_t index);
  typedef void (*ClearPixel)(char* target, int32_t index);
  typedef void (PixelUtil::*CopyRun)(char* target, int32_t target_index, const char* source,
                                     int32_t source_index, int32_t count) const;

  // Chooses copy_run. With several samples it takes the pixels of a source apart into planes, for
  // 8, 16, 32 and 64 bits, by the two strides, which are set before.
  void initCopyPixels(int32_t bits, int32_t samples);
  void copyRun(char* target, int32_t target_index, const char* source, int32_t source_index,
               int32_t count) const {
    (this->*copy_run)(target, target_index, source, source_index, count);
  }
  void copyPixels_1bit(char* target, int32_t target_index, const char* source, int32_t source_index,
                       int32_t count) const;

  int32_t band_stride = 0;   // bytes from one plane of the target to the next
  int32_t pixel_stride = 0;  // bytes of a pixel of the source with all its samples
  int32_t samples = 1;
  CopyPixel copy_pixel = nullptr;
  ClearPixel clear_pixel = nullptr;
  CopyRun copy_run = nullptr;

 private:
  template <int32_t bits>
  void copy_plain(char* target, int32_t target_index, const char* source, int32_t source_index,
                  int32_t count) const;
  // `fixed` samples, or with 0 as many as there are.
  template <int32_t size, int32_t fixed>
  void copy_samples(char* target, int32_t target_index, const char* source, int32_t source_index,
                    int32_t count) const;
};

#endif  // KOB_BASE_RASTER_PIXEL_TYPE_H_
