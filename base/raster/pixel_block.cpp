/*
 * Holds a block of pixels in several bands, each with a mask of one bit per cell, and turns it
 * into its flat form and back. In memory every plane starts at a multiple of 16 bytes from the
 * front, while the flat form packs them without gaps, so planes() moves them one by one. A block
 * may also hold a flat form it has not read yet; serialize() passes that on unchanged, and
 * deserialize() has to run before the cells can be used.
 */
#include "base/raster/pixel_block.h"

#include <cstring>
#include <new>

#include "base/raster/bits.h"
#include "base/raster/body.h"

using namespace kob::raster;

namespace {

// The front is the length (4 bytes), the flag (1) and four 32-bit fields (16).
constexpr int64_t kSpare = 3, kFront = 21;

int64_t aligned(int64_t size) {
  return (size + 15) & ~int64_t{15};
}

struct Sizes {
  int64_t data, mask, all;  // all: in the flat form
};

// Throws for what can't be.
Sizes sizes_of(int32_t bands, int32_t width, int32_t height, int32_t pixel_type) {
  // Without bands the other arguments are not looked at.
  if (bands <= 0) return {0, 0, 0};
  const int64_t cells = int64_t{width} * height;
  if (width < 1 || height < 1 || bits_per_pixel(pixel_type) < 1)
    throw static_cast<int>(MemBuffer::kNoSize);
  if (cells > INT32_MAX) throw static_cast<int>(MemBuffer::kNoMemory);
  // Rows are not padded: 10 by 10 cells of 1 bit take 100 bits, so 13 bytes. At 16 bits, three
  // bands take 3 * (200 + 13) = 639.
  const int64_t data = bytes_for(cells * bits_per_pixel(pixel_type)), mask = bytes_for(cells);
  // The 64 bytes leave room for the front and the spare bytes, so that the whole length still fits
  // in 32 bits.
  if (data > INT32_MAX || bands * (data + mask) > INT32_MAX - 64)
    throw static_cast<int>(MemBuffer::kNoMemory);
  return {data, mask, bands * (data + mask)};
}

// Values of a byte each into so many bits, and back. Whatever is not 0 is a set bit.
template <int32_t bits>
void pack(void* target, const void* source, int64_t count) {
  auto* to = static_cast<uint8_t*>(target);
  const auto* from = static_cast<const uint8_t*>(source);
  // The values are joined with |=, so the target has to start from zeros.
  memset(to, 0, bytes_for(count * bits));
  for (int64_t i = 0; i < count; ++i) {
    const int32_t value = bits == 1 ? from[i] != 0 : from[i] & 0xF;
    // With 4 bits the first value is shifted by 4 into the high half of the byte, and the second
    // by 0 into the low half.
    to[i * bits >> 3] |= static_cast<uint8_t>(value << (8 - bits - (i * bits & 7)));
  }
}
template <int32_t bits>
void unpack(void* target, const void* source, int64_t count) {
  auto* to = static_cast<uint8_t*>(target);
  const auto* from = static_cast<const uint8_t*>(source);
  for (int64_t i = 0; i < count; ++i)
    to[i] = from[i * bits >> 3] >> (8 - bits - (i * bits & 7)) & ((1 << bits) - 1);
}

}  // namespace

GxPixelBlock::GxPixelBlock(const GxPixelBlock* other) {
  if (other) copy(*other);
}

GxPixelBlock& GxPixelBlock::operator=(const GxPixelBlock& other) {
  copy(other);
  return *this;
}

void GxPixelBlock::create(int32_t new_bands, int32_t new_width, int32_t new_height,
                          int32_t new_type) {
  // Sizes and memory come before any field changes, so a throw from either leaves the block as it
  // was.
  const Sizes sizes = sizes_of(new_bands, new_width, new_height, new_type);
  MemBuffer fresh;
  if (sizes.all > 0) {
    fresh.alloc(new_bands * (aligned(sizes.data) + aligned(sizes.mask)));
    if (fresh.getLength() < MemBuffer::BUFFER_ALLOC_MIN_SIZE) fresh.clear(0);  // others are pages
  }
  storage = fresh;
  bands = new_bands;
  width = new_width;
  height = new_height;
  pixel_type = new_type;
  data_size = static_cast<int32_t>(sizes.data);
  mask_size = static_cast<int32_t>(sizes.mask);
  // The cells made here now count, not a flat form that was waiting to be read.
  is_unread = false;
  setSerialized(false);
}

void GxPixelBlock::copy(const GxPixelBlock& other) {
  if (this == &other) return;
  // Only the bytes are taken over. The sizes and cells of this block stay as they were until
  // deserialize() reads them.
  if (other.is_unread) {
    own = std::make_unique<SerializedObject>(*other.own);
    is_unread = true;
    setDeserialized(false);
    return;
  }
  create(other.bands, other.width, other.height, other.pixel_type);
  // The same sizes give the same layout, so one copy covers all planes and the gaps between them.
  if (storage.getLength() > 0)
    memcpy(storage.getAddr(), other.storage.getAddr(), storage.getLength());
}

void GxPixelBlock::clear(int32_t byte) {
  // Pixels and masks share the storage, so this reaches both.
  storage.clear(static_cast<uint8_t>(byte));
}

int32_t GxPixelBlock::getPixelType(int32_t band) const {
  constexpr int kNoBand = 1;
  // Unlike getPixelData(), which answers a wrong band with null, this throws.
  if (band < 0 || band >= bands) throw int{kNoBand};
  return pixel_type;
}

void* GxPixelBlock::getPixelData(int32_t band) const {
  if (band < 0 || band >= bands) return nullptr;
  // With 100 bytes of pixels and 13 of mask a band takes 112 + 16 = 128 bytes, so band 2 starts at
  // 256 and its mask at 368.
  return static_cast<char*>(storage.getAddr()) + band * (aligned(data_size) + aligned(mask_size));
}
void* GxPixelBlock::getMaskData(int32_t band) const {
  void* pixels = getPixelData(band);
  return pixels ? static_cast<char*>(pixels) + aligned(data_size) : nullptr;
}

// --- Cells in and out ---------------------------------------------------------------------------

void GxPixelBlock::copyUnpackedPixelData(int32_t band, const void* data, int32_t count) {
  void* pixels = getPixelData(band);
  // `count` is in cells, not bytes, and has to match the whole block; otherwise nothing is copied.
  if (!pixels || !data || count != int64_t{width} * height) return;
  const int32_t bits = bits_per_pixel(pixel_type);
  // For 1 and 4 bits the source has a byte for each cell; whole-byte types are taken as they lie.
  if (bits == 1) pack<1>(pixels, data, count);
  if (bits == 4) pack<4>(pixels, data, count);
  if (bits % 8 == 0) memcpy(pixels, data, data_size);
}

void GxPixelBlock::copyMaskData(int32_t band, const void* data, int32_t count) {
  void* mask = getMaskData(band);
  // This source is packed already, though `count` is in cells here, too. The next function takes a
  // byte for each cell.
  if (mask && data && count == int64_t{width} * height) memcpy(mask, data, mask_size);
}

void GxPixelBlock::copyUnpackedMaskData(int32_t band, const void* data, int32_t count) {
  void* mask = getMaskData(band);
  if (mask && data && count == int64_t{width} * height) pack<1>(mask, data, count);
}

bool GxPixelBlock::isWhole(int32_t minx, int32_t miny, int32_t maxx, int32_t maxy) const {
  return minx == 0 && miny == 0 && maxx == width - 1 && maxy == height - 1;
}
bool GxPixelBlock::isInside(int32_t minx, int32_t miny, int32_t maxx, int32_t maxy) const {
  return minx >= 0 && miny >= 0 && minx <= maxx && miny <= maxy && maxx < width && maxy < height;
}

void GxPixelBlock::copyWindow(const void* plane, int32_t bits, int32_t minx, int32_t miny,
                              int32_t maxx, int32_t maxy, void* out) const {
  const int32_t columns = maxx - minx + 1;
  // The rows of the window follow each other without gaps. In a block 10 wide, columns 2 to 4 of
  // rows 1 and 2 are cells 12 to 14 and 22 to 24, and go to 0 to 2 and 3 to 5.
  for (int32_t y = miny; y <= maxy; ++y)
    PixelUtil::copyPixels(static_cast<unsigned char*>(out), (y - miny) * columns,
                          static_cast<const unsigned char*>(plane), y * width + minx, columns,
                          bits);
}

void GxPixelBlock::copyOutPixelData(int32_t band, int32_t minx, int32_t miny, int32_t maxx,
                                    int32_t maxy, void* out) const {
  const void* pixels = getPixelData(band);
  if (!pixels || !out || !isInside(minx, miny, maxx, maxy)) return;
  const int32_t bits = bits_per_pixel(pixel_type);
  const bool is_whole = isWhole(minx, miny, maxx, maxy);
  // A whole block of 1 or 4 bits comes out with a byte for each cell, the reverse of
  // copyUnpackedPixelData().
  if (is_whole && bits == 1) return unpack<1>(out, pixels, int64_t{width} * height);
  if (is_whole && bits == 4) return unpack<4>(out, pixels, int64_t{width} * height);
  copyWindow(pixels, bits, minx, miny, maxx, maxy, out);
}

void GxPixelBlock::copyOutMaskData(int32_t band, int32_t minx, int32_t miny, int32_t maxx,
                                   int32_t maxy, void* out) const {
  const void* mask = getMaskData(band);
  if (!mask || !out || !isInside(minx, miny, maxx, maxy)) return;
  if (isWhole(minx, miny, maxx, maxy)) {
    // The mask stays packed, so `out` needs mask_size bytes and not one for each cell.
    memcpy(out, mask, mask_size);
  } else {
    copyWindow(mask, 1, minx, miny, maxx, maxy, out);
  }
}

// --- The flat form ------------------------------------------------------------------------------

SerializedObject* GxPixelBlock::allocSerializedObject(size_t size) {
  if (!own) own = std::make_unique<SerializedObject>();
  own->resize(size);
  // The caller fills the bytes afterwards. From here on they stand for the block until they are
  // read or create() replaces them.
  is_unread = true;
  setDeserialized(false);
  return own.get();
}

// Reading and writing share this order: the pixels of a band, then its mask.
void GxPixelBlock::planes(Body& b) {
  for (int32_t band = 0; band < bands; ++band) {
    b.array(static_cast<char*>(getPixelData(band)), data_size);
    b.array(static_cast<char*>(getMaskData(band)), mask_size);
  }
}

SerializedObject* GxPixelBlock::serialize() {
  if (own && (is_unread || isSerialized())) return own.get();
  const int64_t size = kFront + bands * (int64_t{data_size} + mask_size);
  if (!own) own = std::make_unique<SerializedObject>();
  own->resize(size + kSpare);
  Body b(*this, Body::kWrite, own->getObject(), size + kSpare);
  // The stored length leaves out the spare bytes: one cell of 8 bits in one band gives 21 + 2 =
  // 23, in a form of 26 bytes.
  auto length = static_cast<int32_t>(size);
  b(length);
  b.byte(flag);
  b.each(width, height, bands, pixel_type);
  planes(b);
  char spare[kSpare] = {};
  b.array(spare, kSpare);
  setSerialized(true);
  return own.get();
}

GxPixelBlock* GxPixelBlock::deserialize() {
  if (isDeserialized()) return is_unread ? nullptr : this;
  if (!own) return nullptr;
  // Marked before reading, so bytes that turn out wrong are not tried again; later calls return
  // null, and serialize() can still pass them on.
  setDeserialized(true);
  return deserialize(own->getObject(), static_cast<int32_t>(own->getObjectLength()));
}

GxPixelBlock* GxPixelBlock::deserialize(const void* data, int32_t length) {
  Body b(*this, Body::kRead, const_cast<void*>(data), data ? length : 0);
  // Read into locals first, so a form that is refused leaves the block unchanged. Sizes that can't
  // be make sizes_of() throw instead of giving null.
  int32_t stored = 0, new_flag = 0, new_width = 0, new_height = 0, new_bands = 0, new_type = 0;
  b(stored);
  b.byte(new_flag);
  b.each(new_width, new_height, new_bands, new_type);
  if (!b.ok() || stored > length || new_bands < 0) return nullptr;
  // Before there is memory for pixels that did not come.
  if (b.left() != sizes_of(new_bands, new_width, new_height, new_type).all + kSpare) return nullptr;
  // Has to come before planes(), which finds its targets through the new sizes.
  create(new_bands, new_width, new_height, new_type);
  flag = new_flag;
  planes(b);
  // The size check above ensured that all planes fit; just the spare bytes are left unread.
  return this;
}
