// Images in memory: what tests give to a store, and what should come out of it.
#ifndef KOB_TESTS_SUPPORT_PICTURE_H_
#define KOB_TESTS_SUPPORT_PICTURE_H_

#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <vector>

#include "kob/raster_band.h"

namespace kob::test {

// A number for each pixel, band by band. One without a value is no number.
struct Picture {
  Picture(int32_t width, int32_t height, int32_t bands = 1, int32_t type = GX_PIXEL_UINT8)
      : width(width),
        height(height),
        bands(bands),
        type(type),
        pixels(size_t(width) * height * bands, kNone) {}

  static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

  size_t index(int32_t band, int32_t x, int32_t y) const {
    return (size_t(band) * height + y) * width + x;
  }
  double& at(int32_t band, int32_t x, int32_t y) { return pixels[index(band, x, y)]; }
  double at(int32_t band, int32_t x, int32_t y) const { return pixels[index(band, x, y)]; }

  // A pattern of which no part looks like another, within what the type can hold.
  void paint(int32_t salt) {
    const int32_t bits = std::min(type >> 3, type == GX_PIXEL_REAL32 ? 24 : 31);
    const double step = type == GX_PIXEL_REAL32 || type == GX_PIXEL_REAL64 ? 0.25 : 1;
    for (int32_t band = 0; band < bands; ++band)
      for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
          const uint32_t mixed =
              (uint32_t(x) * 2654435761u ^ uint32_t(y + 31 * band) * 2246822519u) + uint32_t(salt);
          const uint32_t value = (mixed ^ mixed >> 15) & ((uint32_t{1} << bits) - 1);
          const bool is_signed = (type & 3) == 1;
          at(band, x, y) =
              (is_signed ? int32_t(value) - (int64_t{1} << (bits - 1)) : int64_t(value)) * step;
        }
  }

  // The next level of a pyramid, where `left` and `top` cells lie before the image: each cell is
  // the mean of the two rows below it, and each of these that of its pixels with a value.
  Picture halved(int32_t& left, int32_t& top) const {
    Picture half(((left + width + 1) >> 1) - (left >> 1), ((top + height + 1) >> 1) - (top >> 1),
                 bands, type);
    const auto mean = [](double a, double b) {
      return std::isnan(a) ? b : std::isnan(b) ? a : (a + b) / 2;
    };
    for (int32_t band = 0; band < bands; ++band) {
      const auto get = [&](int32_t x, int32_t y) {
        return x < 0 || y < 0 || x >= width || y >= height ? kNone : at(band, x, y);
      };
      for (int32_t y = 0; y < half.height; ++y)
        for (int32_t x = 0; x < half.width; ++x) {
          const int32_t from_x = 2 * (x + (left >> 1)) - left, from_y = 2 * (y + (top >> 1)) - top;
          const double above = mean(get(from_x, from_y), get(from_x + 1, from_y)),
                       below = mean(get(from_x, from_y + 1), get(from_x + 1, from_y + 1));
          half.at(band, x, y) = std::floor(mean(above, below) + 0.5);
        }
    }
    left >>= 1;
    top >>= 1;
    return half;
  }

  // How many pixels differ by more than `tolerance`, or have a value in one of them only.
  size_t differences(const Picture& other, double tolerance = 0) const {
    if (width != other.width || height != other.height || bands != other.bands)
      return std::numeric_limits<size_t>::max();
    size_t count = 0;
    for (size_t i = 0; i < pixels.size(); ++i)
      count += std::isnan(pixels[i]) != std::isnan(other.pixels[i]) ||
               std::abs(pixels[i] - other.pixels[i]) > tolerance;
    return count;
  }

  int32_t width, height, bands, type;
  std::vector<double> pixels;
};

// One pixel among packed ones, as applications have them.
inline double get_pixel(const char* data, size_t index, int32_t type) {
  const auto read = [&](auto value) {
    std::memcpy(&value, data + index * sizeof value, sizeof value);
    return static_cast<double>(value);
  };
  switch (type) {
    case GX_PIXEL_1BIT:
      return data[index / 8] >> (7 - index % 8) & 1;
    case GX_PIXEL_4BIT:
      return data[index / 2] >> (index % 2 ? 0 : 4) & 15;
    case GX_PIXEL_UINT8:
      return read(uint8_t{});
    case GX_PIXEL_INT8:
      return read(int8_t{});
    case GX_PIXEL_UINT16:
      return read(uint16_t{});
    case GX_PIXEL_INT16:
      return read(int16_t{});
    case GX_PIXEL_UINT32:
      return read(uint32_t{});
    case GX_PIXEL_INT32:
      return read(int32_t{});
    case GX_PIXEL_REAL32:
      return read(float{});
    default:
      return read(double{});
  }
}
// Over zeros where pixels share a byte. What has no value stays as it is, but for floats.
inline void set_pixel(char* data, size_t index, int32_t type, double pixel) {
  if (std::isnan(pixel) && type != GX_PIXEL_REAL32 && type != GX_PIXEL_REAL64) return;
  const auto write = [&](auto value) {
    std::memcpy(data + index * sizeof value, &value, sizeof value);
  };
  switch (type) {
    case GX_PIXEL_1BIT:
      data[index / 8] |= static_cast<char>(int(pixel) << (7 - index % 8));
      return;
    case GX_PIXEL_4BIT:
      data[index / 2] |= static_cast<char>(int(pixel) << (index % 2 ? 0 : 4));
      return;
    case GX_PIXEL_UINT8:
      return write(static_cast<uint8_t>(pixel));
    case GX_PIXEL_INT8:
      return write(static_cast<int8_t>(pixel));
    case GX_PIXEL_UINT16:
      return write(static_cast<uint16_t>(pixel));
    case GX_PIXEL_INT16:
      return write(static_cast<int16_t>(pixel));
    case GX_PIXEL_UINT32:
      return write(static_cast<uint32_t>(pixel));
    case GX_PIXEL_INT32:
      return write(static_cast<int32_t>(pixel));
    case GX_PIXEL_REAL32:
      return write(static_cast<float>(pixel));
    default:
      return write(pixel);
  }
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_PICTURE_H_
