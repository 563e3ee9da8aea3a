/*
 * Unpacks a tile into one buffer, or packs one into another, and works on the unpacked pixels:
 * statistics, histograms, single values, merging. Decoding, or taking a decoded copy, sets
 * `current` to the bitmap behind the pixels, or to null when all pixels are valid, and what reads
 * pixels afterwards goes by that pointer. So a tile must be decoded before it is counted or
 * merged. The buffers and the codec are made at first use and then kept.
 */
#include "base/raster/tile.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/raster/band.h"
#include "base/raster/bits.h"

using kob::PixelWord;
using kob::raster::Resampling;

namespace {

// Calls f with the index of every pixel whose bit is set in byte_at(i), the i-th byte of a bitmap.
template <class Bytes, class F>
void each_pixel(int count, Bytes byte_at, F f) {
  // The first pixel is the highest bit of a byte. The last byte may have bits that belong to no
  // pixel, and these are masked off: with 20 pixels and i = 16, 0xff00 >> 4 leaves only the upper
  // four bits.
  for (int i = 0; i < count; i += 8) {
    // Callers pass complements such as ~own[i], which are ints with all upper bits set. Without
    // the 0xff the count of leading zeros would give a negative index.
    unsigned bits = byte_at(i >> 3) & 0xffu;
    if (count - i < 8) bits &= 0xff00u >> (count - i);
    // The leading zeros less 24 are the place in the byte: 0x60 gives 1, its bit 0x40 is cleared,
    // and 0x20 then gives 2.
    for (; bits; bits &= ~(0x80u >> (__builtin_clz(bits) - 24))) f(i + __builtin_clz(bits) - 24);
  }
}

// The bin of a value that is not rounded.
int bin(double value, int bins) {
  // The comparisons come before the cast, so that it sees only what fits. The maximum itself
  // scales to `bins` and goes into the last bin; what is below 1, negative or no number goes into
  // bin 0.
  return value >= bins ? bins - 1 : value >= 1 ? static_cast<int>(value) : 0;
}

// One of 256 bins, the low byte of the value's whole part.
int byte_bin(double value) {
  // 258 goes into bin 2 and -1 into 255. A cast of what an int can't hold is undefined, so such
  // values, and what is no number, go into bin 0.
  const bool is_in_range = std::abs(value) < 2147483648.0;
  return is_in_range ? static_cast<int>(value) & 255 : 0;
}

// The codec leaves tiles alone that are stored in a way that it does not know.
void check_kind(int kind, int last) {
  if (kind == 5 || kind > last) throw int{RasterTile::kBadLength};
}

// What statistics leave out belongs into no histogram of theirs either: values that they were told,
// and cells that are no number, which have none.
class Ignored {
 public:
  // Without values to ignore the pointer is null and the count 0, which makes an empty range. The
  // pointers lead into the array of `stats`, so no value to ignore may be added while this is in
  // use.
  explicit Ignored(GxStatistics& stats)
      : begin_(stats.getIgnoreValues()), end_(begin_ + stats.getNumIgnoreValues()) {}
  // NaN needs its own test because it equals nothing, not even itself, and find would miss it.
  bool has(double value) const {
    return std::isnan(value) || std::find(begin_, end_, value) != end_;
  }

 private:
  const double *begin_, *end_;
};

}  // namespace

// Works out all lengths once, from the record of the band; later changes to the record do not
// reach the tile. No buffer is allocated yet.
RasterTile::RasterTile(const RasterBand& band)
    : shape{0, 0, PixelWord(0)}, read(band.getReadPixelFunc()) {
  // A band that was stored may say anything of its pixels.
  if (!read) throw int{RasterCodec::kFailed};
  const GxRasterBand& record = *band.getHandle();
  typeWord = record.band_types;
  shape = {std::max(record.tile_width, 0), std::max(record.tile_height, 0), PixelWord(typeWord)};
  // Two of them lie side by side in a buffer, and their lengths are 32-bit numbers.
  const int64_t count = int64_t{shape.width} * shape.height;
  constexpr int kLimit = std::numeric_limits<int>::max();
  // The count is checked first, since only then may it be cast to int. Half the limit keeps 2 *
  // size within an int too.
  if (count > kLimit || shape.type.tile_size(static_cast<int>(count)) > kLimit / 2)
    throw int{MemBuffer::kNoMemory};
  pixelCount = shape.count();
  dataSize = shape.pixels_size();
  size = shape.tile_size();
  // For 10 x 2 pixels of one byte: 23 in all, 20 of pixels, 3 of bitmap.
  bitmapSize = size - dataSize;
  maxSize = RasterCodec::encodedRoom(typeWord, shape.width, shape.height);
  interpolation = record.band_flags & kob::raster::kInterpolationBits;
  initPixelFunctions(shape.type.bits_per_pixel());
}

// --- Unpacking and packing -----------------------------------------------------------------------

void RasterTile::prepareDecoding() {
  // Later calls change nothing, so `decoded` keeps its address and `mask`, which is laid over the
  // bytes behind the pixels, stays right. Only compressed tiles need the second half of the
  // buffer, as scratch space for the codec.
  if (decoded) return;
  const bool is_plain = shape.type.compression() == RasterCodec::kNone;
  const auto bytes = static_cast<size_t>(size);
  decoded = static_cast<char*>(decodeBuffer.alloc(is_plain ? bytes : 2 * bytes));
  if (!is_plain) scratch = decoded + size;
  if (!codec) codec = std::make_unique<RasterCodec>();
  mask.initialize(shape.width, shape.height, decoded + dataSize);
}

void RasterTile::prepareEncoding() {
  if (encoded) return;
  const bool is_plain = shape.type.compression() == RasterCodec::kNone;
  // First the caller's 4 bytes, then room for the packed tile, then, for compressed tiles, as much
  // again for the codec to work in.
  encoded = static_cast<char*>(encodeBuffer.alloc(
      4 + (is_plain ? static_cast<size_t>(size) : 2 * static_cast<size_t>(maxSize))));
  if (!codec) codec = std::make_unique<RasterCodec>();
}

int RasterTile::decode(char* from, int length, char* out) {
  check_kind(shape.type.compression(), RasterCodec::kPlainJpeg);
  // Needed even when `out` is the caller's: the codec and its scratch space come from here.
  prepareDecoding();
  codec->decode(out, from, length, pixelCount, size, dataSize, typeWord, scratch, size);
  return length;
}

char* RasterTile::decode(char* from, int& length, RasterBitmap** bitmap) {
  prepareDecoding();
  // Cleared before the codec runs, so that when it throws no bitmap of the tile before is left in
  // force.
  current = nullptr;
  length = decode(from, length, decoded);
  return useDecoded(length, bitmap);
}

char* RasterTile::setDecodedData(char* data, int length, RasterBitmap** bitmap) {
  prepareDecoding();
  current = nullptr;
  // The length alone tells whether a bitmap follows the pixels, so only these two lengths have a
  // meaning.
  if (length != dataSize && length != size) throw int{kBadLength};
  std::memcpy(decoded, data, static_cast<size_t>(length));
  return useDecoded(length, bitmap);
}

char* RasterTile::useDecoded(int length, RasterBitmap** bitmap) {
  // Relies on the callers having set `current` to null; a length without bitmap leaves it so.
  if (length == size) current = &mask;
  if (bitmap) *bitmap = current;
  return decoded;
}

int RasterTile::encode(const char* data, int length, int quality, char* out) {
  check_kind(shape.type.compression(), RasterCodec::kJpegForOld);
  if (length != dataSize && length != size) throw int{kBadLength};
  prepareEncoding();
  const bool is_plain = shape.type.compression() == RasterCodec::kNone;
  // The codec works behind the room for the tile's own packed form, also when the result goes to a
  // caller's buffer. `out` must not reach into that part.
  codec->encode(out, data, length, pixelCount, dataSize, typeWord, shape.width, shape.height,
                quality, is_plain ? nullptr : encoded + 4 + maxSize, maxSize);
  return length;
}

int RasterTile::encode(const char* data, int length, int quality) {
  // Must come before the other overload is called, although that one prepares too: `encoded` is
  // null until then, and encoded + 4 is worked out first.
  prepareEncoding();
  return encode(data, length, quality, encoded + 4);
}

// --- Values --------------------------------------------------------------------------------------

template <class F>
void RasterTile::eachValid(F f) const {
  // Calls come in rising order of the index. A null `current` means that every pixel is valid, not
  // that none is.
  if (current) {
    const unsigned char* bits = current->getBuffer();
    each_pixel(
        pixelCount, [=](int i) { return bits[i]; }, f);
  } else {
    for (int i = 0; i < pixelCount; ++i) f(i);
  }
}

double RasterTile::valueAt(int index) const {
  double value = 0;
  read(decoded, index, &value);
  return value;
}

void RasterTile::calculateStats(GxStatistics& stats, double* histogram) {
  const int type = shape.type.type();
  const bool is_counted = histogram && (current || shape.type.bits_per_sample() != 16);
  const Ignored ignored(stats);
  eachValid([&](int i) {
    const double value = valueAt(i);
    // The statistics leave out ignored values by themselves; the histogram needs the test below.
    stats.add(value);
    if (is_counted && !ignored.has(value))
      ++histogram[byte_bin(type == PixelType::int8 ? value + 128 : value)];
  });
}

void RasterTile::calculateStats(GxStatistics& stats1, GxStatistics& stats2, GxStatistics& stats3,
                                double* histogram1, double* histogram2, double* histogram3) {
  GxStatistics* const stats[] = {&stats1, &stats2, &stats3};
  double* const histograms[] = {histogram1, histogram2, histogram3};
  const Ignored ignored[] = {Ignored(stats1), Ignored(stats2), Ignored(stats3)};
  const int offset = shape.type.type() == PixelType::int8 ? 128 : 0;
  eachValid([&](int i) {
    for (int sample = 0; sample < 3; ++sample) {
      int value;
      bool is_missing;
      // Only valid pixels come here, so `value` is always set. A tile that has not 24 bits per
      // pixel throws at its first valid pixel, before anything is counted.
      getPixelValue(sample + 1, i, value, is_missing);
      if (!ignored[sample].has(value)) ++histograms[sample][(value + offset) & 255];
      stats[sample]->add(value);
    }
  });
}

void RasterTile::getHistogram(GxStatistics& stats, double* histogram, double* edges) {
  const int bins = stats.getNumBins(), function = stats.getBinType();
  if (bins < 1) return;
  // With 4 bins from 0 to 40 the scale is 0.1: 10 goes into bin 1, 39 into 3, and 40, which gives
  // 4, into 3 as well.
  const double low = stats.getMin(), scale = bins / (stats.getMax() - low);
  const double log_scale = scale / 0.6931471805599453;
  const Ignored ignored(stats);
  eachValid([&](int i) {
    const double value = valueAt(i);
    if (ignored.has(value)) return;
    // Stays 0 for functions that have no case below, such as BinFunction_AUTO: all values are then
    // counted in the first bin.
    int entry = 0;
    switch (function) {
      case GxStatistics::BinFunction_DIRECT:
        entry = byte_bin(value - low);
        break;
      case GxStatistics::BinFunction_EXPLICIT:
        // The edges must ascend. A value equal to an edge belongs to the bin above it: with 5, 39,
        // 40 the value 39 goes into bin 2, and 40 into 3.
        entry = static_cast<int>(std::upper_bound(edges, edges + bins - 1, value) - edges);
        break;
      case GxStatistics::BinFunction_LINEAR:
        entry = bin((value - low) * scale, bins);
        break;
      case GxStatistics::BinFunction_LOGARITHM:
        entry = bin(std::log(value + 1 - low) * log_scale, bins);
        break;
    }
    // A direct bin can be as high as 255 whatever the number of bins; those beyond the histogram
    // are dropped.
    if (entry < bins) ++histogram[entry];
  });
}

void RasterTile::getPixelValue(int index, double& value, bool& noData) {
  noData = current && !kob::raster::get_bit(current->getBuffer(), index);
  if (!noData) value = valueAt(index);
}

void RasterTile::getPixelValue(int sample, int index, int& value, bool& noData) {
  if (sample < 1 || sample > 3) throw int{kBadSample};
  if (getBitsPerPixel() != 24) throw int{kNotThreeSamples};
  noData = current && !kob::raster::get_bit(current->getBuffer(), index);
  if (noData) return;
  // Samples lie side by side, so sample 3 of pixel 1 is byte 5.
  const char byte = decoded[3 * int64_t{index} + sample - 1];
  // Whether a plain char is signed depends on the platform, hence a cast for both types.
  value = shape.type.type() == PixelType::int8 ? static_cast<signed char>(byte)
                                               : static_cast<unsigned char>(byte);
}

// --- From several tiles --------------------------------------------------------------------------

void RasterTile::interpolate(RasterTileData* children, RasterTileData& out) {
  // Without children this is the result: all pixels valid and 0.
  std::memset(out.mask, 255, static_cast<size_t>(bitmapSize));
  std::memset(out.data, 0, static_cast<size_t>(dataSize));
  if (children) kob::raster::resample(static_cast<Resampling>(interpolation), shape, children, out);
}

void RasterTile::merge(const char* data, RasterBitmap* bitmap, int& result) {
  if (!decoded) throw int{kBadLength};
  intersects ? intersect(data, bitmap, result) : fillHoles(data, bitmap, result);
}

void RasterTile::fillHoles(const char* data, const RasterBitmap* incoming, int& result) {
  result = dataSize;
  if (!current) return;  // there are none
  unsigned char* own = current->getBuffer();
  const unsigned char* theirs = incoming ? incoming->getBuffer() : nullptr;
  // Takes what is missing here and present there: own 0xc0 and theirs 0x60 give 0x20, the third
  // pixel alone.
  each_pixel(
      pixelCount, [=](int i) { return ~own[i] & (theirs ? theirs[i] : 255); },
      [&](int i) { copy_pixel(decoded, data, i); });
  if (!incoming) return;
  // Only after the copying, which finds the holes by the old bits.
  for (int i = 0; i < bitmapSize; ++i) own[i] |= theirs[i];
  if (!current->isFull()) result = size;
}

void RasterTile::intersect(const char* data, RasterBitmap* incoming, int& result) {
  // Replaces the pixels only; the tile's own bitmap behind them is still needed below.
  std::memcpy(decoded, data, static_cast<size_t>(dataSize));
  result = current || incoming ? size : dataSize;
  unsigned char* theirs = incoming ? incoming->getBuffer() : nullptr;
  if (current) {
    const unsigned char* own = current->getBuffer();
    each_pixel(
        pixelCount, [=](int i) { return ~own[i]; }, [&](int i) { clear_pixel(decoded, i); });
    // The common bits are formed in the caller's bitmap, 0xc0 and 0x60 giving 0x40, and copied
    // back into the tile further down.
    for (int i = 0; theirs && i < bitmapSize; ++i) theirs[i] &= own[i];
  }
  if (!incoming) return;
  if (incoming->isEmpty()) {
    result = 0;
  } else {
    std::memcpy(decoded + dataSize, theirs, static_cast<size_t>(bitmapSize));
    // The tile may have had no bitmap until now.
    current = &mask;
  }
}
