/*
 * Finds the functions that read and write one pixel as a double for a type's code, and copies or
 * clears pixels by their number of bits. Validity, name and functions of a type all come from one
 * constant table. The routines for copies are kept in the object, so a choice for a known width
 * must come before their use. Runs that take mixed samples apart also read the strides, at the
 * time of the copy.
 */
#include "base/raster/pixel_type.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "base/raster/bits.h"

using namespace kob::raster;

// --- Types --------------------------------------------------------------------------------------

namespace {

template <class T>
void read_pixel(char* data, int32_t index, double* value) {
  T pixel;
  // memcpy needs no alignment, so a band may begin at any byte. The index is widened first: pixel
  // 2^28 of 8 bytes lies at 2^31, past the end of int32_t.
  memcpy(&pixel, data + int64_t{index} * int64_t{sizeof pixel}, sizeof pixel);
  *value = static_cast<double>(pixel);
}
template <class T>
void write_pixel(char* data, int32_t index, double value) {
  const T pixel = to_pixel<T>(value);
  memcpy(data + int64_t{index} * int64_t{sizeof pixel}, &pixel, sizeof pixel);
}

void read_bit(char* data, int32_t index, double* value) {
  *value = get_bit(data, index);
}
void write_bit(char* data, int32_t index, double value) {
  set_bit(data, index, value >= 0.5);
}

int32_t get_half(const char* data, int32_t index) {
  // Without the cast a byte such as 0x9C could be negative, and its high half would come out as -7
  // instead of 9.
  const auto byte = static_cast<uint8_t>(data[index >> 1]);
  return index & 1 ? byte & 0xF : byte >> 4;
}
// Replaces one half of a byte and keeps the other. The value must lie in 0 to 15: a larger one at
// an odd index would set bits of the even pixel beside it.
void set_half(char* data, int32_t index, int32_t value) {
  const auto byte = static_cast<uint8_t>(data[index >> 1]);
  data[index >> 1] =
      static_cast<char>(index & 1 ? (byte & 0xF0) | value : (byte & 0x0F) | value << 4);
}
void read_half(char* data, int32_t index, double* value) {
  *value = get_half(data, index);
}
void write_half(char* data, int32_t index, double value) {
  // Rounding comes before the limit: 15.7 becomes 16 and then 15, while -3 is already 0 after the
  // conversion.
  set_half(data, index, std::min<int32_t>(to_pixel<uint8_t>(value), 15));
}

struct Type {
  int32_t code;
  const char* name;
  PixelType::ReadPixel read;
  PixelType::WritePixel write;
};
template <class T>
constexpr Type type(int32_t code, const char* name) {
  return {code, name, read_pixel<T>, write_pixel<T>};
}

// A type is known to verify() and the getters just when it has a row here. The first two rows name
// their own functions, since their pixels are smaller than a byte.
constexpr Type kTypes[] = {{PixelType::bit1, "1bit", read_bit, write_bit},
                           {PixelType::bit4, "4bit", read_half, write_half},
                           type<uint8_t>(PixelType::uint8, "uint8"),
                           type<int8_t>(PixelType::int8, "int8"),
                           type<uint16_t>(PixelType::uint16, "uint16"),
                           type<int16_t>(PixelType::int16, "int16"),
                           type<uint32_t>(PixelType::uint32, "uint32"),
                           type<int32_t>(PixelType::int32, "int32"),
                           type<float>(PixelType::real32, "float"),
                           type<double>(PixelType::real64, "double")};

const Type* find(int32_t code) {
  for (const Type& type : kTypes)
    if (type.code == code) return &type;
  return nullptr;
}

}  // namespace

bool PixelType::verify(int32_t code) {
  return find(code);
}
const char* PixelType::getName() const {
  const Type* type = find(code);
  return type ? type->name : "unknown";
}
PixelType::ReadPixel PixelType::getReadPixelFunc() const {
  const Type* type = find(code);
  return type ? type->read : nullptr;
}
PixelType::WritePixel PixelType::getWritePixelFunc() const {
  const Type* type = find(code);
  return type ? type->write : nullptr;
}

// --- Copies -------------------------------------------------------------------------------------

namespace {

template <int32_t size>
void copy_bytes(char* target, const char* source, int32_t index) {
  memcpy(target + int64_t{index} * size, source + int64_t{index} * size, size);
}
template <int32_t size>
void clear_bytes(char* target, int32_t index) {
  memset(target + int64_t{index} * size, 0, size);
}

void copy_bit(char* target, const char* source, int32_t index) {
  set_bit(target, index, get_bit(source, index));
}
void clear_bit(char* target, int32_t index) {
  set_bit(target, index, false);
}
void copy_half(char* target, const char* source, int32_t index) {
  set_half(target, index, get_half(source, index));
}
void clear_half(char* target, int32_t index) {
  set_half(target, index, 0);
}

}  // namespace

// Sets both pointers as a pair, so that copying and clearing agree on the width. After an unlisted
// width they stay as they were, which is null in a new object.
void PixelUtil::initPixelFunctions(int32_t bits) {
  const auto choose = [&](CopyPixel copy, ClearPixel clear) {
    copy_pixel = copy;
    clear_pixel = clear;
  };
  switch (bits) {
    case 1:
      return choose(copy_bit, clear_bit);
    case 4:
      return choose(copy_half, clear_half);
    case 8:
      return choose(copy_bytes<1>, clear_bytes<1>);
    case 16:
      return choose(copy_bytes<2>, clear_bytes<2>);
    case 24:
      return choose(copy_bytes<3>, clear_bytes<3>);
    case 32:
      return choose(copy_bytes<4>, clear_bytes<4>);
    case 64:
      return choose(copy_bytes<8>, clear_bytes<8>);
  }
}

template <int32_t bits>
void PixelUtil::copy_plain(char* target, int32_t target_index, const char* source,
                           int32_t source_index, int32_t count) const {
  copyPixels(reinterpret_cast<unsigned char*>(target), target_index,
             reinterpret_cast<const unsigned char*>(source), source_index, count, bits);
}

// Fills one plane after the other. With both indexes 0, three samples of 1 byte and a band_stride
// of 40, sample 2 of pixel 5 is read at byte 17 and written at 2 * 40 + 5 = 85. pixel_stride only
// finds the start; from there on the samples must lie packed.
template <int32_t size, int32_t fixed>
void PixelUtil::copy_samples(char* target, int32_t target_index, const char* source,
                             int32_t source_index, int32_t count) const {
  const int64_t each = fixed ? fixed : samples;
  target += int64_t{target_index} * size;
  source += int64_t{source_index} * pixel_stride;
  for (int64_t sample = 0; sample < each; ++sample)
    for (int64_t i = 0; i < count; ++i)
      memcpy(target + sample * band_stride + i * size, source + (i * each + sample) * size, size);
}

void PixelUtil::initCopyPixels(int32_t bits, int32_t count) {
  struct Way {
    int32_t bits;
    CopyRun run;
  };
  static constexpr Way kPlain[] = {
      {1, &PixelUtil::copyPixels_1bit}, {4, &PixelUtil::copy_plain<4>},
      {8, &PixelUtil::copy_plain<8>},   {16, &PixelUtil::copy_plain<16>},
      {24, &PixelUtil::copy_plain<24>}, {32, &PixelUtil::copy_plain<32>},
      {64, &PixelUtil::copy_plain<64>}};
  static constexpr Way kApart[] = {{8, &PixelUtil::copy_samples<1, 0>},
                                   {16, &PixelUtil::copy_samples<2, 0>},
                                   {32, &PixelUtil::copy_samples<4, 0>},
                                   {64, &PixelUtil::copy_samples<8, 0>}};
  samples = count;
  // A width without a row leaves copy_run alone, so an earlier choice, or null, remains. Mixed
  // samples of 1, 4 and 24 bits have no row.
  for (const Way& way : samples > 1 ? std::span<const Way>(kApart) : kPlain)
    if (way.bits == bits) copy_run = way.run;
  // Must follow the loop, which has just chosen the general routine for this case; the bytes
  // copied are the same.
  if (samples == 3 && bits == 8) copy_run = &PixelUtil::copy_samples<1, 3>;
}

void PixelUtil::copyPixels_1bit(char* target, int32_t target_index, const char* source,
                                int32_t source_index, int32_t count) const {
  copy_bits(target, target_index, source, source_index, count);
}

void PixelUtil::copyPixels(unsigned char* target, int32_t target_index, const unsigned char* source,
                           int32_t source_index, int32_t count, int32_t bits) {
  // A negative count would turn into a huge size in memcpy.
  if (count <= 0 || bits <= 0) return;
  if (bits % 8 == 0) {
    const int64_t size = bits / 8;
    memcpy(target + target_index * size, source + source_index * size, count * size);
  } else if (bits < 8) {
    // Pixel 3 of 4 bits starts at bit 12, the low half of byte 1.
    copy_bits(target, int64_t{target_index} * bits, source, int64_t{source_index} * bits,
              int64_t{count} * bits);
  }
}

void PixelUtil::copyPixels_1x3byte(unsigned char* target, int32_t target_index,
                                   const unsigned char* source, int32_t source_index,
                                   int32_t count) {
  target += 3 * int64_t{target_index};
  source += source_index;
  // Writes bytes 0, 3, 6 and so on and keeps the two after each, so calls with the target moved on
  // by one or two bytes can add the other bands.
  for (int64_t i = 0; i < count; ++i) target[3 * i] = source[i];
}
