/*
 * Makes one parent tile out of four children, row by row. resample picks the sample format from
 * the pixel type, and run joins it with one of the three methods. For each parent row, from the
 * top down, the method asks the Mosaic for the rows it needs, mixes them into a Row, and run packs
 * that into the parent's pixels and, where something is missing, its mask. Values and validity
 * travel side by side, and is_full flags let whole rows take loops without checks.
 */
#include "base/raster/resampling.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

#include "base/raster/array.h"
#include "base/raster/bits.h"
#include "base/raster/pixel_type.h"

// The four children are one image, the mosaic, of twice their width and height. Its rows are taken
// apart into samples of their own type, with a byte for each pixel that says whether it is valid,
// so that everything that follows is simple loops: neither the edges between children nor packed
// pixels show there. Samples without a value are zeros, so that sums may take them along. What is
// no number has no value either, whatever the mask says: many elevations come without one.

namespace kob::raster {
namespace {

// --- Packed bits ---------------------------------------------------------------------------------

// Eight bits at a time: a bit's place in its byte becomes the byte's place in a word, and back.
void unpack_bits(const void* source, int64_t index, int32_t count, uint8_t* to) {
  // Single bits up to the next byte boundary, so that the loop below can take whole bytes.
  const auto* from = static_cast<const uint8_t*>(source);
  for (; count > 0 && index & 7; --count) *to++ = get_bit(from, index++);
  for (; count >= 8; count -= 8, index += 8, to += 8) {
    // The product repeats the byte eight times and the mask leaves a different bit in each copy,
    // the highest in the lowest byte. Adding 0x7f then lifts any bit that is set to the top of its
    // byte, without a carry, and the shift makes it 1. So 0xa0 gives 1, 0, 1 and five zeros. The
    // order in memory relies on a little-endian machine.
    const uint64_t spread = from[index >> 3] * 0x0101010101010101u & 0x0102040810204080u;
    const uint64_t bytes = (spread + 0x7f7f7f7f7f7f7f7fu) >> 7 & 0x0101010101010101u;
    memcpy(to, &bytes, 8);
  }
  for (; count > 0; --count) *to++ = get_bit(from, index++);
}

// The bytes must be 0 or 1. With anything larger the products of the word loop would run into each
// other.
void pack_bits(const uint8_t* from, void* target, int64_t index, int32_t count) {
  auto* to = static_cast<uint8_t*>(target);
  for (; count > 0 && index & 7; --count) set_bit(to, index++, *from++);
  for (; count >= 8; count -= 8, index += 8, from += 8) {
    uint64_t bytes;
    memcpy(&bytes, from, 8);
    // Each byte is moved to its own bit of the top byte, the first to the highest, and the sums
    // below cannot carry since their bits differ. 1, 0, 1 and five zeros give 0xa0 again.
    to[index >> 3] = static_cast<uint8_t>(bytes * 0x8040201008040201u >> 56);
  }
  for (; count > 0; --count) set_bit(to, index++, *from++);
}

// --- Formats: how samples lie in a tile ----------------------------------------------------------

template <class T>
struct Whole {
  using Value = T;
  static void read(const char* from, int64_t index, int32_t count, T* to) {
    // The index counts samples, not pixels or bytes. It is widened before the multiplication, and
    // memcpy asks for no alignment of the tile's data.
    memcpy(to, from + index * int64_t{sizeof(T)}, count * sizeof(T));
  }
  static void write(const T* from, char* to, int64_t index, int32_t count) {
    memcpy(to + index * int64_t{sizeof(T)}, from, count * sizeof(T));
  }
};

struct Bits {
  using Value = uint8_t;
  static void read(const char* from, int64_t index, int32_t count, uint8_t* to) {
    unpack_bits(from, index, count, to);
  }
  static void write(const uint8_t* from, char* to, int64_t index, int32_t count) {
    pack_bits(from, to, index, count);
  }
};

struct HalfBytes {
  using Value = uint8_t;
  // An even index is the upper half of its byte, an odd one the lower: index 5 is the lower half
  // of byte 2.
  static void read(const char* from, int64_t index, int32_t count, uint8_t* to) {
    for (; count > 0; --count, ++index)
      *to++ = static_cast<uint8_t>(from[index >> 1]) >> (index & 1 ? 0 : 4) & 15;
  }
  static void write(const uint8_t* from, char* to, int64_t index, int32_t count) {
    for (; count > 0; --count, ++index) {
      char& byte = to[index >> 1];
      // The other half of the byte is kept. A value above 15 would spill into it or lose bits, so
      // callers must stay within four bits.
      byte = static_cast<char>(index & 1 ? (byte & 0xf0) | *from++ : (byte & 15) | *from++ << 4);
    }
  }
};

// --- Rows ----------------------------------------------------------------------------------------

template <class Value>
struct Row {
  Array<Value> values;
  Array<uint8_t> valid;  // 1 or 0 for each pixel
  // When a method sets this on its output it may leave `valid` as it was from an earlier row, so
  // look here before reading `valid`.
  bool is_full = false;  // all are valid

  Row(int32_t pixels, int32_t samples) : values(int64_t{pixels} * samples), valid(pixels) {}
};

template <class Format, int32_t samples>
class Mosaic {
 public:
  using Value = typename Format::Value;

  // Copies the pointers and sizes but not the pixels, and keeps a reference to the shape. Both the
  // shape and the children's memory must outlive the mosaic.
  Mosaic(const TileShape& shape, const RasterTileData* children) : shape_(shape) {
    for (int i = 0; i < 4; ++i) {
      const int32_t size = children[i].size;
      children_[i] = children[i];
      // From here on a size is one of three: pixels only, pixels with mask, or 0 for missing.
      if (size != shape.pixels_size() && size != shape.tile_size()) children_[i].size = 0;
    }
  }

  bool is_complete() const {
    for (const RasterTileData& child : children_)
      if (child.size == 0) return false;
    return true;
  }

  Row<Value> make_row() const { return {2 * shape_.width, samples}; }

  // Takes y from 0 to twice the height less one and fills the left half of the row from one child,
  // the right half from its neighbour. With tiles of 16 by 8, y = 11 is row 3 of the lower
  // children and starts at their pixel 48. Unlike the rows that methods put out, `valid` is filled
  // here even when the row is full.
  void read(int32_t y, Row<Value>& row) const {
    const bool is_lower = y >= shape_.height;
    const int32_t width = shape_.width;
    const int64_t first = int64_t{is_lower ? y - shape_.height : y} * width;
    row.is_full = true;
    for (int right = 0; right < 2; ++right) {
      const RasterTileData& child = children_[2 * is_lower + right];
      Value* values = row.values.data() + right * width * samples;
      uint8_t* valid = row.valid.data() + right * width;
      if (child.size == 0) {
        std::fill_n(values, width * samples, Value{});
        memset(valid, 0, width);
        row.is_full = false;
        continue;
      }
      Format::read(child.data, first * samples, width * samples, values);
      const bool has_mask = child.size != shape_.pixels_size();
      has_mask ? unpack_bits(child.mask, first, width, valid) : void(memset(valid, 1, width));
      if constexpr (std::is_floating_point_v<Value>) {
        static_assert(samples == 1);
        // A floating point row is searched with or without a mask, since NaN can stand in either.
        // One NaN in a sum would spoil the whole parent pixel.
        for (int32_t x = 0; x < width; ++x) valid[x] &= !std::isnan(values[x]);
      } else if (!has_mask) {
        // Integers without a mask are all valid, and the search below can be left out.
        continue;
      }
      if (std::find(valid, valid + width, 0) == valid + width) continue;
      row.is_full = false;
      // A masked pixel may hold any value in the tile. Cleared, it adds nothing to the sums and
      // leaves 0 where no pixel is valid.
      for (int32_t x = 0; x < width; ++x)
        if (!valid[x]) std::fill_n(values + x * samples, samples, Value{});
    }
  }

 private:
  const TileShape& shape_;
  RasterTileData children_[4];
};

// --- Nearest -------------------------------------------------------------------------------------

// The block of a pixel is A B above C D. Tiles whose sides are multiples of four take the last
// valid one, others the first: what is stored was made so, and a pyramid is not to change when a
// part of it is made anew.
template <class Format, int32_t samples>
struct Nearest {
  using Value = typename Format::Value;
  const Mosaic<Format, samples>& mosaic;
  const bool is_last;
  Row<Value> upper = mosaic.make_row(), lower = mosaic.make_row();

  Nearest(const Mosaic<Format, samples>& mosaic, const TileShape& shape)
      : mosaic(mosaic), is_last(shape.width % 4 == 0 && shape.height % 4 == 0) {}

  // Tries the nearer row first and in it the nearer column, so the order is D, C, B, A when
  // is_last is set and A, B, C, D otherwise. The second row is read just when the first has gaps.
  void make(int32_t y, int32_t width, Row<Value>& out) {
    Row<Value>&first = is_last ? lower : upper, &second = is_last ? upper : lower;
    mosaic.read(2 * y + is_last, first);
    out.is_full = first.is_full;
    if (first.is_full) {
      // In a full row the near pixel is valid, so neither the far one nor the other row can
      // matter.
      for (int32_t x = 0; x < width; ++x) take(first, 2 * x + is_last, out, x);
      return;
    }
    mosaic.read(2 * y + !is_last, second);
    for (int32_t x = 0; x < width; ++x) {
      const int32_t near = 2 * x + is_last, far = 2 * x + !is_last;
      const Row<Value>& row = first.valid[near] || first.valid[far] ? first : second;
      // With no valid pixel in either row this takes a pixel that the mosaic has cleared, so the
      // output is 0, as the parent needs.
      take(row, row.valid[near] ? near : far, out, x);
      out.valid[x] = row.valid[near] | row.valid[far];
    }
  }

  static void take(const Row<Value>& from, int32_t x, Row<Value>& to, int32_t to_x) {
    for (int32_t s = 0; s < samples; ++s)
      to.values[to_x * samples + s] = from.values[x * samples + s];
  }
};

// --- Bilinear ------------------------------------------------------------------------------------

// In quarters, so that bytes need no fractions.
template <class Value>
Value from_quarters(double sum) {
  // The double overload serves the types that are not bytes; sums of 32-bit integers stay exact in
  // it.
  return to_pixel<Value>(sum * 0.25);
}
template <class Value>
Value from_quarters(int32_t sum) {
  // Adding 2 rounds halves up: a sum of 6, which is 1.5, becomes 2.
  return static_cast<Value>((sum + 2) >> 2);
}

template <class Format, int32_t samples>
struct Bilinear {
  using Value = typename Format::Value;
  using Sum = std::conditional_t<std::is_same_v<Value, uint8_t>, int32_t, double>;
  const Mosaic<Format, samples>& mosaic;
  Row<Value> upper = mosaic.make_row(), lower = mosaic.make_row();

  Bilinear(const Mosaic<Format, samples>& mosaic, const TileShape&) : mosaic(mosaic) {}

  void make(int32_t y, int32_t width, Row<Value>& out) {
    mosaic.read(2 * y, upper);
    mosaic.read(2 * y + 1, lower);
    out.is_full = upper.is_full && lower.is_full;
    // With all four valid each counts one quarter, so the table is not needed.
    if (out.is_full) {
      for (int32_t x = 0; x < width; ++x) mix(x, 1, 1, out);
      return;
    }
    // What a pixel of the upper and of the lower row counts, by how many there are in each. Where
    // one is missing, the other of its row stands in.
    static constexpr int8_t kUpper[3][3] = {{0, 0, 0}, {4, 2, 2}, {2, 1, 1}};
    for (int32_t x = 0; x < width; ++x) {
      const int32_t above = upper.valid[2 * x] + upper.valid[2 * x + 1];
      const int32_t below = lower.valid[2 * x] + lower.valid[2 * x + 1];
      // The weights of the valid pixels add up to 4. With 10 alone above and 20 and 30 below, the
      // upper row counts 2 and the lower 1: 20 + 50 = 70, which rounds to 18, just as the mean of
      // 10, 10, 20 and 30 would.
      mix(x, kUpper[above][below], kUpper[below][above], out);
      out.valid[x] = above + below > 0;
    }
  }

  void mix(int32_t x, Sum above, Sum below, Row<Value>& out) const {
    for (int32_t s = 0; s < samples; ++s) {
      const int32_t left = 2 * x * samples + s, right = left + samples;
      const Sum sum = (Sum(upper.values[left]) + Sum(upper.values[right])) * above +
                      Sum(lower.values[left]) * below + Sum(lower.values[right]) * below;
      out.values[x * samples + s] = from_quarters<Value>(sum);
    }
  }
};

// --- Bicubic -------------------------------------------------------------------------------------

// A cubic B-spline halfway between two pixels: it takes two inner taps and two outer ones. What
// they count depends on how many of each are valid: a missing one is replaced by its mirror image,
// and two that are left share all. Bytes are counted in 65536ths.
template <class Number>
struct Weights {
  Number inner, outer;
};

// In each entry the number of inner taps times their weight plus the same for the outer ones is
// 65536, as in 2 * 31403 + 2 * 1365. An even area therefore keeps its value however many taps are
// missing.
constexpr Weights<int32_t> kByteWeights[3][3] = {  // [inner taps][outer taps]
    {{0, 0}, {0, 65536}, {0, 32768}},
    {{65536, 0}, {62806, 2730}, {62806, 1365}},
    {{32768, 0}, {31403, 2730}, {31403, 1365}}};

constexpr double kInner = 0.47916666669999997, kOuter = 0.020833333318749814;
// The same table in fractions, close to 23/48 for an inner tap and 1/48 for an outer one. Its sums
// come to 1 but for a tiny remainder.
constexpr Weights<double> kWeights[3][3] = {
    {{0, 0}, {0, 1}, {0, 0.5}},
    {{1, 0}, {0.9583333333999999, 0.04166666663749963}, {2 * kInner, kOuter}},
    {{0.5, 0}, {kInner, 2 * kOuter}, {kInner, kOuter}}};

// Works in two passes: make_line mixes four pixels across, make mixes four such lines down. The
// lines live in a ring, since neighbouring parent rows share two of them. make must be called with
// y rising from 0.
template <class Format, int32_t samples>
struct Bicubic {
  using Value = typename Format::Value;
  // Packed bits and half bytes also have uint8_t values but are reckoned in doubles. For whole
  // bytes a line reaches 255 * 65536, which fits 32 bits; the second pass multiplies by up to
  // 65536 again and needs 64.
  static constexpr bool kIsByte = std::is_same_v<Format, Whole<uint8_t>>;
  using Across = std::conditional_t<kIsByte, int32_t, double>;  // what a row gives
  using Down = std::conditional_t<kIsByte, int64_t, double>;

  // A row of the mosaic at the parent's resolution.
  struct Line {
    Array<Across> values;
    Array<uint8_t> valid;    // any tap is
    Array<uint8_t> central;  // an inner tap is
    // is_full means that each pixel has a valid inner tap, is_empty that the line lies above or
    // below the mosaic. A line inside with gaps is neither, even if nothing in it is valid.
    bool is_full, is_empty;

    explicit Line(int32_t width) : values(int64_t{width} * samples), valid(width), central(width) {}
  };

  const Mosaic<Format, samples>& mosaic;
  const TileShape& shape;
  Row<Value> row = mosaic.make_row();
  Line lines[4] = {Line(shape.width), Line(shape.width), Line(shape.width), Line(shape.width)};
  // Starts at -1 because the first parent row has an outer tap above the mosaic.
  int32_t next = -1;  // the first row of the mosaic that has no line yet

  Bicubic(const Mosaic<Format, samples>& mosaic, const TileShape& shape)
      : mosaic(mosaic), shape(shape) {}

  static const auto& weights(int32_t inner, int32_t outer) {
    if constexpr (kIsByte) {
      return kByteWeights[inner][outer];
    } else {
      return kWeights[inner][outer];
    }
  }

  static Value finish(Down sum) {
    if constexpr (kIsByte) {
      // Both passes scale by 65536, so the sum is scaled twice and is brought back in two rounded
      // steps. Two rounds can differ by one from a single exact one.
      return static_cast<Value>((((sum + 32768) >> 16) + 32768) >> 16);
    } else if constexpr (std::is_same_v<Format, HalfBytes>) {
      // A byte can hold more than 15, but a half byte cannot, and writing it would touch its
      // neighbour.
      return std::min<Value>(to_pixel<Value>(sum), 15);
    } else {
      return to_pixel<Value>(sum);
    }
  }

  void make_line(int32_t y, int32_t width, Line& line) {
    line.is_empty = y < 0 || y >= 2 * shape.height;
    line.is_full = !line.is_empty;
    if (line.is_empty) {
      std::fill(line.values.begin(), line.values.end(), Across{});
      std::fill(line.valid.begin(), line.valid.end(), 0);
      std::fill(line.central.begin(), line.central.end(), 0);
      return;
    }
    mosaic.read(y, row);
    const int32_t end = 2 * width;
    // Places left and right of the mosaic count as missing, so the weights make up for them at the
    // edges.
    const auto valid = [&](int32_t x) { return x >= 0 && x < end ? row.valid[x] : 0; };
    const auto value = [&](int32_t x, int32_t s) {
      return x >= 0 && x < end ? Across(row.values[x * samples + s]) : Across{};
    };
    const auto one = [&](int32_t x) {
      const int32_t inner = valid(2 * x) + valid(2 * x + 1);
      const int32_t outer = valid(2 * x - 1) + valid(2 * x + 2);
      const auto& w = weights(inner, outer);
      for (int32_t s = 0; s < samples; ++s)
        line.values[x * samples + s] = (value(2 * x, s) + value(2 * x + 1, s)) * w.inner +
                                       (value(2 * x - 1, s) + value(2 * x + 2, s)) * w.outer;
      // An outer tap alone makes the line's pixel usable as a tap for the second pass, but not
      // central, and so it cannot give a parent pixel a value by itself.
      line.central[x] = inner > 0;
      line.valid[x] = inner + outer > 0;
      line.is_full &= inner > 0;
    };
    if (!row.is_full) {
      for (int32_t x = 0; x < width; ++x) one(x);
      return;
    }
    // In a full row just the first and the last pixel lack an outer tap, and all between have the
    // same weights. For tiles one pixel wide both calls make the same pixel.
    one(0);
    const auto& w = weights(2, 2);
    const Value* from = row.values.data();
    for (int32_t i = samples; i < (width - 1) * samples; ++i) {
      // Sample i belongs to pixel i / samples, whose first inner tap lies at twice that pixel.
      // With three samples, i = 7 is sample 1 of pixel 2 and reads from 7 + 6 = 13, sample 1 of
      // pixel 4.
      const Value* tap = from + i + i / samples * samples;
      line.values[i] = (Across(tap[0]) + Across(tap[samples])) * w.inner +
                       (Across(tap[-samples]) + Across(tap[2 * samples])) * w.outer;
    }
    one(width - 1);
    std::fill(line.valid.begin(), line.valid.end(), 1);
    std::fill(line.central.begin(), line.central.end(), 1);
  }

  void make(int32_t y, int32_t width, Row<Value>& out) {
    for (; next <= 2 * y + 2; ++next) make_line(next, width, lines[next & 3]);
    const Line &above = lines[(2 * y - 1) & 3], &upper = lines[2 * y & 3],
               &lower = lines[(2 * y + 1) & 3], &below = lines[(2 * y + 2) & 3];
    const auto mix = [&](int32_t i, const auto& w) {
      out.values[i] = finish((Down(upper.values[i]) + Down(lower.values[i])) * w.inner +
                             (Down(above.values[i]) + Down(below.values[i])) * w.outer);
    };
    const auto is_even = [](const Line& line) { return line.is_full || line.is_empty; };
    out.is_full = upper.is_full && lower.is_full;
    if (out.is_full && is_even(above) && is_even(below)) {
      // When each outer line is either full or empty, one pair of weights holds for the whole row.
      // The first parent row has an empty line above and so uses the weights for one outer tap.
      const auto w = weights(2, above.is_full + below.is_full);
      for (int32_t i = 0; i < width * samples; ++i) mix(i, w);
      return;
    }
    out.is_full = false;
    for (int32_t x = 0; x < width; ++x) {
      // A parent pixel has a value only if one of the four pixels it covers is valid; otherwise
      // valid areas would grow at their edges with each level.
      out.valid[x] = upper.central[x] | lower.central[x];
      if (!out.valid[x]) {
        // The lines may still hold something from outer taps here, and a pixel without a value
        // must be 0.
        std::fill_n(&out.values[x * samples], samples, Value{});
        continue;
      }
      // Counts lines with any valid tap, not just central ones. A line that rests on an outer tap
      // has a value and takes its share.
      const auto& w = weights(upper.valid[x] + lower.valid[x], above.valid[x] + below.valid[x]);
      for (int32_t s = 0; s < samples; ++s) mix(x * samples + s, w);
    }
  }
};

// --- All of them ---------------------------------------------------------------------------------

template <template <class, int32_t> class Method, class Format, int32_t samples>
void run(const TileShape& shape, const RasterTileData* children, RasterTileData& parent) {
  const Mosaic<Format, samples> mosaic(shape, children);
  Method<Format, samples> method(mosaic, shape);
  Row<typename Format::Value> row(shape.width, samples);
  // A missing child settles the size even if every parent pixel gets a value. That can happen with
  // tiles of 1 by 1, where one valid child is enough for the only pixel.
  bool is_full = mosaic.is_complete();
  for (int32_t y = 0; y < shape.height; ++y) {
    method.make(y, shape.width, row);
    const int64_t first = int64_t{y} * shape.width;
    Format::write(row.values.data(), parent.data, first * samples, shape.width * samples);
    // The mask arrives with all bits set, so rows without gaps need no write. is_full has to be
    // asked first, as `valid` may be old when it is set.
    if (row.is_full || !memchr(row.valid.data(), 0, shape.width)) continue;
    pack_bits(row.valid.data(), parent.mask, first, shape.width);
    is_full = false;
  }
  parent.size = is_full ? shape.pixels_size() : shape.tile_size();
}

template <class Format, int32_t samples = 1>
void run(Resampling method, const TileShape& shape, const RasterTileData* children,
         RasterTileData& parent) {
  // A number that is none of the three leaves the parent untouched, its size included.
  switch (method) {
    case Resampling::kNearest:
      return run<Nearest, Format, samples>(shape, children, parent);
    case Resampling::kBilinear:
      return run<Bilinear, Format, samples>(shape, children, parent);
    case Resampling::kBicubic:
      return run<Bicubic, Format, samples>(shape, children, parent);
  }
}

}  // namespace

void resample(Resampling method, const TileShape& shape, const RasterTileData* children,
              RasterTileData& parent) {
  // Without pixels there is nothing to write, and the parent's size stays as the caller set it.
  if (shape.width < 1 || shape.height < 1) return;
  // run<Bits> and the like name the overload that takes a format first; the other wants a template
  // in that place. The pixel type thus picks the format here, and the method is picked one step
  // later.
  const auto with = [&](auto run) { run(method, shape, children, parent); };
  // Only the two 8-bit types ask for this. Their three samples lie side by side and share one bit
  // of the mask.
  const bool is_rgb = shape.type.bits_per_pixel() == 24;
  switch (shape.type.type()) {
    case PixelType::bit1:
      return with(run<Bits>);
    case PixelType::bit4:
      return with(run<HalfBytes>);
    case PixelType::uint8:
      return is_rgb ? with(run<Whole<uint8_t>, 3>) : with(run<Whole<uint8_t>>);
    case PixelType::int8:
      return is_rgb ? with(run<Whole<int8_t>, 3>) : with(run<Whole<int8_t>>);
    case PixelType::uint16:
      return with(run<Whole<uint16_t>>);
    case PixelType::int16:
      return with(run<Whole<int16_t>>);
    case PixelType::uint32:
      return with(run<Whole<uint32_t>>);
    case PixelType::int32:
      return with(run<Whole<int32_t>>);
    case PixelType::real32:
      return with(run<Whole<float>>);
    case PixelType::real64:
      return with(run<Whole<double>>);
  }
}

}  // namespace kob::raster
