/*
 * Takes a tile through one of two paths, chosen by the compression in its pixel type word. Numbers
 * are put in big-endian order and, for the zlib kinds, deflated; images go to a JPEG or JPEG 2000
 * library and, except for plain JPEG files, into a small frame that also holds the zipped bitmap.
 * Decoding goes the same ways back, checking stored lengths before it relies on them. The library
 * states are set up on demand and shared by all calls on one codec, and failures at any depth
 * leave as a thrown int.
 */
#include "base/codec/raster_codec.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>
#include <span>
#include <string>

#include "base/codec/jp2_stream.h"
#include "base/codec/jpeg_stream.h"
#include "base/codec/pixel_word.h"
#include "base/codec/zip_stream.h"

namespace {

// The parameter turns an enumerator into an int before the throw. A handler for int would not
// catch a thrown Failure.
[[noreturn]] void fail(int code) {
  throw code;
}

// A method's state, set up at its first use.
template <typename State, auto init, auto begin, auto close>
class Method {
 public:
  ~Method() {
    if (state_) close(state_.get());
  }
  // The state is kept only once begin has succeeded. After a failure state_ is still empty, so the
  // next call tries afresh and the destructor closes nothing.
  State* operator()() {
    if (state_) return state_.get();
    std::unique_ptr<State> made(new (std::nothrow) State);
    if (!made) fail(RasterCodec::kNoMemory);
    init(made.get());
    // This status is thrown as it is, while failures of coding itself all become kFailed.
    if (const int status = begin(made.get())) fail(status);
    state_ = std::move(made);
    return state_.get();
  }

 private:
  std::unique_ptr<State> state_;
};

// 5 is a kind that others deal with.
bool is_coded(int kind) {
  // The field has 6 bits, so a word can bring kinds up to 63. Those from 8 on are left alone like
  // 5.
  return kind != 5 && kind <= RasterCodec::kJpegForOld;
}

// Types and counts come from callers and from stored tiles.
void check_pixels(int count, int sample_bytes, int data_size) {
  // Samples of 1 and 4 bits count as 0 bytes and pass. A type of 200 gives 200 >> 6 = 3 bytes and
  // is refused. The product is taken in 64 bits, as count may be near the limit of int.
  const bool is_known = sample_bytes <= 2 || sample_bytes == 4 || sample_bytes == 8;
  if (!is_known || int64_t{count} * sample_bytes > data_size) fail(RasterCodec::kFailed);
}

uint16_t swapped(uint16_t n) {
  return __builtin_bswap16(n);
}
uint32_t swapped(uint32_t n) {
  return __builtin_bswap32(n);
}
uint64_t swapped(uint64_t n) {
  return __builtin_bswap64(n);
}

template <typename Number>
void swap_all(char* to, const char* from, int count) {
  // memcpy allows for numbers at odd addresses. Each number is read in full before it is written,
  // so `to` may be the same as `from`, as in the swap_2byte that works in place.
  for (int64_t i = 0; i < count; ++i) {
    Number number;
    std::memcpy(&number, from + i * sizeof number, sizeof number);
    number = swapped(number);
    std::memcpy(to + i * sizeof number, &number, sizeof number);
  }
}

// --- Images --------------------------------------------------------------------------------------
//
// An image of another format has no place for the bitmap, so it is stored in a frame:
//
//   all pixels valid   1 byte   0
//                      rest     the image
//   with a bitmap      1 byte   255
//                      4 bytes  length of the image, little-endian
//                      ...      the image
//                      rest     the bitmap as a zlib stream
//
// The first byte is 1 or 254 when the image is a JPEG without its Huffman tables.

constexpr int kShortHeader = 1, kLongHeader = 5;

// Both spans point into the stored tile and hold no copy, so they last only as long as the
// caller's buffer.
struct Frame {
  std::span<const char> image;
  std::span<const char> bitmap;  // empty: all pixels are valid
};

Frame read_frame(std::span<const char> from) {
  const auto byte = [&](size_t i) { return static_cast<unsigned char>(from[i]); };
  if (from.empty()) fail(RasterCodec::kFailed);
  // 0 and 1 are treated alike, as are 254 and 255: the JPEG reader has the standard tables at hand
  // anyway.
  if (byte(0) < 2) return {from.subspan(kShortHeader), {}};
  if (byte(0) < 254) fail(RasterCodec::kBadPrefix);
  if (from.size() < kLongHeader) fail(RasterCodec::kFailed);
  // Bytes 10 27 00 00 (hex) give 0x2710 = 10000. The last byte is widened first, because shifting
  // it by 24 as an int could reach the sign bit.
  const size_t length = byte(1) | byte(2) << 8 | byte(3) << 16 | size_t{byte(4)} << 24;
  from = from.subspan(kLongHeader);
  // Equal lengths are refused too. They would leave an empty bitmap, which in a Frame means that
  // all pixels are valid.
  if (length >= from.size()) fail(RasterCodec::kFailed);
  return {from.first(length), from.subspan(length)};
}

// Where a tile reaches over the edge of its image, black beside the last pixels would bleed into
// them. So they go on there. `valid` has a bit for each pixel.
std::string with_wide_edges(const char* pixels, int components, int width, int height,
                            const char* valid) {
  // The box of valid pixels starts inside out, so the first valid pixel sets all four sides. If
  // there is none, bottom stays -1.
  int left = width, right = -1, top = height, bottom = -1;
  for (int y = 0, i = 0; y < height; ++y)
    for (int x = 0; x < width; ++x, ++i) {
      // The highest bit is the first pixel: pixel 10 is in byte 1 under 0x80 >> 2 = 0x20.
      if (!(valid[i / 8] & 0x80 >> i % 8)) continue;
      left = std::min(left, x), right = std::max(right, x);
      top = std::min(top, y), bottom = y;
    }
  const auto pixel = static_cast<size_t>(components), line = pixel * static_cast<size_t>(width);
  std::string wide(pixels, line * static_cast<size_t>(height));
  if (bottom < 0) return wide;
  const auto line_at = [&](int y) { return wide.data() + line * static_cast<size_t>(y); };
  for (int y = top; y <= bottom; ++y)
    for (int x = 0; x < width; ++x)
      if (x < left || x > right)
        std::memcpy(line_at(y) + pixel * static_cast<size_t>(x),
                    line_at(y) + pixel * static_cast<size_t>(x < left ? left : right), pixel);
  for (int y = 0; y < height; ++y)
    if (y < top || y > bottom) std::memcpy(line_at(y), line_at(y < top ? top : bottom), line);
  return wide;
}

void write_header(char* to, bool has_bitmap, bool has_no_tables, int length) {
  // The flag counts as 0 or 1, which gives 255 or 254 with a bitmap and 0 or 1 without.
  to[0] = static_cast<char>(has_bitmap ? 255 - has_no_tables : has_no_tables);
  if (!has_bitmap) return;
  for (int i = 0; i < 4; ++i) to[1 + i] = static_cast<char>(length >> 8 * i);
}

}  // namespace

// All that fail throw kFailed; those that write give the length.
struct RasterCodec::Methods {
  Method<ZIPC_STREAM, ZIPC_init, ZIPC_inflate_begin, ZIPC_close> inflater;
  Method<ZIPC_STREAM, ZIPC_init, ZIPC_deflate_begin, ZIPC_close> deflater;
  Method<JPGC_STATE, JPGC_init, JPGC_encode_begin, JPGC_close> jpeg_compressor;
  Method<JPGC_STATE, JPGC_init, JPGC_decode_begin, JPGC_close> jpeg_decompressor;
  Method<JP2C_STATE, JP2C_init, JP2C_encode_begin, JP2C_close> jp2_encoder;
  Method<JP2C_STATE, JP2C_init, JP2C_decode_begin, JP2C_close> jp2_decoder;

  int zip(char* to, int room, const char* from, int length) {
    auto written = static_cast<uint32_t>(room);
    if (ZIPC_deflate(deflater(), to, &written, from, static_cast<uint32_t>(length))) fail(kFailed);
    return static_cast<int>(written);
  }

  int unzip(char* to, int room, std::span<const char> from) {
    auto written = static_cast<uint32_t>(room);
    if (ZIPC_inflate(inflater(), to, &written, from.data(), static_cast<uint32_t>(from.size())))
      fail(kFailed);
    return static_cast<int>(written);
  }

  int encode_image(char* to, int room, const char* from, int components, int width, int height,
                   kob::PixelWord word, int quality) {
    // The room is what is left after the header and may be negative. As an unsigned number it
    // would pass for some four thousand million bytes.
    if (room < 0) fail(kFailed);
    const int kind = word.compression();
    auto written = static_cast<uint32_t>(room);
    // JPEG 2000 gets the pixel type, as its samples may be wider or signed. Of the JPEG kinds only
    // kJpeg leaves out its tables.
    const int status = kind == kJpeg2000
                           ? JP2C_encode(jp2_encoder(), to, &written, from, components, width,
                                         height, word.type(), quality)
                           : JPGC_encode(jpeg_compressor(), to, &written, from, components, width,
                                         height, quality, kind == kJpeg);
    if (status) fail(kFailed);
    return static_cast<int>(written);
  }

  void decode_image(char* to, int size, std::span<const char> from, int kind) {
    auto written = static_cast<uint32_t>(size);
    const auto length = static_cast<uint32_t>(from.size());
    const int status = kind == kJpeg2000
                           ? JP2C_decode(jp2_decoder(), to, &written, from.data(), length)
                           : JPGC_decode(jpeg_decompressor(), to, &written, from.data(), length);
    if (status) fail(kFailed);
    // An image may be smaller than its tile. What lay in the caller's memory is none of its pixels.
    std::memset(to + written, 0, static_cast<size_t>(size) - written);
  }
};

RasterCodec::RasterCodec() : methods(new Methods) {}
// It stands here because the unique_ptr can delete Methods only where that type is complete.
RasterCodec::~RasterCodec() = default;

const char* RasterCodec::getCompressionName(int type) {
  static const char* const kNames[] = {"none", "lz77", "jpeg", "jp2"};
  return type >= 0 && type < 4 ? kNames[type] : "unknown";
}

bool RasterCodec::encodes(int pixelTypeWord) {
  return is_coded(kob::PixelWord(pixelTypeWord).compression());
}
bool RasterCodec::decodes(int pixelTypeWord) {
  // A kJpegForOld tile has the same frame as kJpeg, so a reader has to name it kJpeg in the word.
  return encodes(pixelTypeWord) && kob::PixelWord(pixelTypeWord).compression() != kJpegForOld;
}

int RasterCodec::bitrateToQuality(double bitsPerPixel) {
  // Thousandths of a bit, rounded, and negative: 1.5 bits per pixel become -1500.
  return -static_cast<int>(bitsPerPixel * 1000 + 0.5);
}

int RasterCodec::safeZipBufSize(int n) {
  // 1000 bytes give 1013.5, cut to 1013, and with 20 more 1033. The sum is made in floating point
  // and 64 bits, so a large n ends at the limit of int instead of overflowing.
  const int64_t size = static_cast<int64_t>(n * 1.001 + 12.5) + 20;
  return static_cast<int>(std::min<int64_t>(size, std::numeric_limits<int>::max()));
}

// Images of noise at the best quality take up to 1.9 times their pixels and 0.4 KB, where the
// pixels are those of whole blocks.
int RasterCodec::encodedRoom(int pixelTypeWord, int width, int height) {
  constexpr int64_t kMost = std::numeric_limits<int>::max(), kBlock = 16, kHeaders = 2048;
  const kob::PixelWord word(pixelTypeWord);
  const auto count = [&](int64_t columns, int64_t rows) {
    return static_cast<int>(std::clamp<int64_t>(columns * rows, 0, kMost));
  };
  const auto zipped = [&](int64_t size) {
    return safeZipBufSize(static_cast<int>(std::min(size, kMost)));
  };
  const int pixels = count(width, height), kind = word.compression();
  if (kind == kNone || kind == kZip || kind == kZipPixels) return zipped(word.tile_size(pixels));
  // Sides go up to whole blocks of 16, so 21 becomes 32. A grey 8-bit tile of 64 x 64 gets 2 *
  // 4096 for the image, 545 for its 512 bytes of bitmap and 2048 for headers: 10785.
  const auto whole = [](int64_t side) { return (side + kBlock - 1) / kBlock * kBlock; };
  const int64_t image = 2 * word.pixels_size(count(whole(width), whole(height)));
  return static_cast<int>(
      std::min(image + zipped(kob::PixelWord::bitmap_size(pixels)) + kHeaders, kMost));
}

void RasterCodec::swap_2byte(char* buf, int n) {
  swap_all<uint16_t>(buf, buf, n);
}
void RasterCodec::swap_2byte(char* dst, const char* src, int n) {
  swap_all<uint16_t>(dst, src, n);
}
void RasterCodec::swap_4byte(char* dst, const char* src, int n) {
  swap_all<uint32_t>(dst, src, n);
}
void RasterCodec::swap_8byte(char* dst, const char* src, int n) {
  swap_all<uint64_t>(dst, src, n);
}

// Reversing bytes twice restores them, so encode and decode both use this. Single bytes and packed
// bits have no order and are copied in one go, bitmap included.
void RasterCodec::encodeNone(char* dst, const char* src, int size, int count, int dataSize,
                             int sampleBytes) {
  if (sampleBytes <= 1) {
    std::memcpy(dst, src, static_cast<size_t>(size));
    return;
  }
  if (sampleBytes == 2) swap_2byte(dst, src, count);
  if (sampleBytes == 4) swap_4byte(dst, src, count);
  if (sampleBytes == 8) swap_8byte(dst, src, count);
  // The bitmap consists of bytes and must not be swapped with the numbers.
  if (size > dataSize)
    std::memcpy(dst + dataSize, src + dataSize, static_cast<size_t>(size - dataSize));
}

void RasterCodec::encode(char* dst, const char* src, int& size, int count, int dataSize,
                         int pixelTypeWord, int width, int height, int quality, char* scratch,
                         int scratchSize) {
  if (!dst || !src) fail(kNullPointer);
  const kob::PixelWord word(pixelTypeWord);
  const int kind = word.compression(), sample_bytes = word.bytes_per_sample();
  if (!is_coded(kind)) return;
  check_pixels(count, sample_bytes, dataSize);
  if (size < dataSize) fail(kFailed);  // a caller's tile may be smaller than its band's

  if (kind == kNone) return encodeNone(dst, src, size, count, dataSize, sample_bytes);
  if (kind == kZip || kind == kZipPixels) {
    // Cutting the tile down to its pixels is all that sets this kind apart from kZip.
    if (kind == kZipPixels) size = dataSize;
    // dst serves as the workplace for the turned numbers. The stream is therefore written to
    // scratch and copied back, as zlib can't write over what it is still reading.
    if (sample_bytes > 1) encodeNone(dst, src, size, count, dataSize, sample_bytes);
    size = methods->zip(scratch, scratchSize, sample_bytes > 1 ? dst : src, size);
    std::memcpy(dst, scratch, static_cast<size_t>(size));
    return;
  }

  const bool is_8_bit = word.bits_per_sample() == 8;
  if (kind != kJpeg2000 && !is_8_bit) fail(kFailed);
  // The number of samples follows from the sizes, not from the conversion in the word. With 4
  // pixels in 5 bytes it is taken as 3, and the next line refuses that because 12 bytes would be
  // needed.
  const int components = is_8_bit && dataSize > count ? 3 : 1;
  if (int64_t{width} * height > count || int64_t{count} * components > dataSize) fail(kFailed);
  const bool is_framed = kind != kPlainJpeg, has_bitmap = is_framed && size > dataSize;
  // Only room is left for the header here. It is written after the image, whose length it has to
  // hold.
  int end = !is_framed ? 0 : has_bitmap ? kLongHeader : kShortHeader;
  std::string wide;
  if (has_bitmap && kind == kJpeg)
    wide = with_wide_edges(src, components, width, height, src + dataSize);
  const int length =
      methods->encode_image(dst + end, scratchSize - end, wide.empty() ? src : wide.data(),
                            components, width, height, word, quality);
  end += length;
  if (is_framed) write_header(dst, has_bitmap, kind == kJpeg, length);
  if (has_bitmap)
    end += methods->zip(dst + end, scratchSize - end, src + dataSize, size - dataSize);
  // On this path size changes only now, so a failure leaves the caller's value in place.
  size = end;
}

void RasterCodec::decode(char* dst, const char* src, int& size, int count, int total, int dataSize,
                         int pixelTypeWord, char* scratch, int scratchSize) {
  if (!dst || !src) fail(kNullPointer);
  const kob::PixelWord word(pixelTypeWord);
  const int kind = word.compression(), sample_bytes = word.bytes_per_sample();
  if (!decodes(pixelTypeWord)) return;
  // This comes before the cast to size_t below, which would make a huge length of a negative one.
  if (size < 0 || count < 0) fail(kFailed);
  // For 4096 pixels of 16 bits, dataSize becomes 8192 and total 8192 + 512 = 8704.
  if (total == 0 || dataSize == 0) {
    if (word.tile_size(count) > std::numeric_limits<int>::max()) fail(kFailed);
    dataSize = static_cast<int>(word.pixels_size(count));
    total = static_cast<int>(word.tile_size(count));
  }
  check_pixels(count, sample_bytes, dataSize);
  const std::span<const char> from(src, static_cast<size_t>(size));

  if (kind == kNone || kind == kZip || kind == kZipPixels) {
    const char* plain = src;
    if (kind != kNone) {
      const bool is_ready = sample_bytes <= 1;  // no numbers to turn round
      // Without numbers to turn, the stream is inflated straight into dst, limited to total.
      // Otherwise it goes through scratch, since encodeNone needs source and target apart.
      size = methods->unzip(is_ready ? dst : scratch, is_ready ? total : scratchSize, from);
      plain = is_ready ? dst : scratch;
    }
    // The stored length decides whether there is a bitmap, so only these two will do. The check
    // has to come before the copy, which writes size bytes to dst.
    if (size != dataSize && size != total) fail(kBadLength);
    if (plain != dst) encodeNone(dst, plain, size, count, dataSize, sample_bytes);
    return;
  }

  const Frame frame = kind == kPlainJpeg ? Frame{from, {}} : read_frame(from);
  methods->decode_image(dst, dataSize, frame.image, kind);
  // A bitmap must inflate to exactly the rest of the tile. Where total equals dataSize the caller
  // has no place for one, and it is not unpacked.
  size = frame.bitmap.empty() ? dataSize : total;
  if (size > dataSize &&
      methods->unzip(dst + dataSize, total - dataSize, frame.bitmap) != total - dataSize)
    fail(kFailed);
}
