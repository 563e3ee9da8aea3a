// The word by which bands, tiles and the codec name their pixels:
//
//   bits 16-31  pixel type: its bits times 8, + 1 for signed integers, + 2 for 32-bit floats
//   bits 10-15  how tiles are compressed
//   bits 8-9    colour conversion; with RGB an 8-bit pixel is three samples
#ifndef KOB_BASE_CODEC_PIXEL_WORD_H_
#define KOB_BASE_CODEC_PIXEL_WORD_H_

#include <cstdint>

namespace kob {

class PixelWord {
 public:
  constexpr explicit PixelWord(int32_t word) : word_(static_cast<uint32_t>(word)) {}

  constexpr int32_t type() const { return static_cast<int32_t>(word_ >> 16); }
  constexpr int32_t compression() const { return word_ >> 10 & 63; }
  constexpr int32_t conversion() const { return word_ >> 8 & 3; }

  constexpr int32_t bits_per_sample() const { return type() >> 3; }
  constexpr int32_t bytes_per_sample() const { return type() >> 6; }  // 0 for 1 and 4 bits
  constexpr int32_t bits_per_pixel() const {
    return bits_per_sample() == 8 && conversion() == kRgb ? 24 : bits_per_sample();
  }

  // Bytes of a decoded tile of so many pixels; its bitmap of valid pixels, and both.
  constexpr int64_t pixels_size(int32_t count) const {
    return (int64_t{bits_per_pixel()} * count + 7) >> 3;
  }
  static constexpr int64_t bitmap_size(int32_t count) { return (int64_t{count} + 7) >> 3; }
  constexpr int64_t tile_size(int32_t count) const {
    return pixels_size(count) + bitmap_size(count);
  }

 private:
  static constexpr int32_t kRgb = 1;
  uint32_t word_;
};

}  // namespace kob

#endif  // KOB_BASE_CODEC_PIXEL_WORD_H_
