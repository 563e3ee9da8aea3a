// Reading the compressed feature format. Every read is bounded; after one that fails all others do.
#ifndef KOB_BASE_FEATURE_FORMAT_H_
#define KOB_BASE_FEATURE_FORMAT_H_

#include <bit>
#include <cstring>

#include "base/feature/feature.h"
#include "base/feature/varint.h"
#include "base/system/out_of_memory.h"

namespace kob::feature {

constexpr int32_t kHeaderSize = 8;
// From this payload on its length takes byte 4, too.
constexpr int64_t kLongPayload = int64_t{1} << 27;

enum Contents : int32_t {
  kHasZ = 1,
  kHasM = 2,
  kHasAnno = 4,
  kHasCad = 8,
  kHasParametricByte = 16
};
enum AnnoParts : int32_t { kLeader = 1, kPlacement = 8 };  // each followed by the bits for z and m

// What varint::write() does, for long rows of numbers whose sizes nobody can foresee: all bytes are
// made at once, without a branch for each. Those behind the number become 0.
inline uint8_t* write_next(uint8_t* at, int64_t value) {
  constexpr int kBitsAtOnce = 6 + 7 * 7;
  const uint64_t magnitude = varint::magnitude_of(value);
  if (std::endian::native != std::endian::little || magnitude >> kBitsAtOnce) [[unlikely]]
    return varint::write(at, value);
  // The bits behind the first 6, 7 for each byte: halves, then quarters, then bytes move apart.
  uint64_t rest = magnitude >> 6;
  rest = (rest & 0xfffffff) | (rest & 0xfffffff0000000) << 4;
  rest = (rest & 0x3fff00003fff) | (rest & 0xfffc0000fffc000) << 2;
  rest = (rest & 0x7f007f007f007f) | (rest & 0x3f803f803f803f80) << 1;
  const int size = (std::bit_width(magnitude) + 7) / 7;
  const uint64_t sign = value < 0 && magnitude ? 0x40 : 0,
                 others_follow = 0x8080808080808080 & ((uint64_t{1} << (8 * (size - 1))) - 1),
                 bytes = (magnitude & 0x3f) | sign | rest << 8 | others_follow;
  std::memcpy(at, &bytes, sizeof bytes);
  return at + size;
}

// What varint::read() does, in the same way. The 8 bytes in front of `end` must be there, though
// they may lie before the number.
inline const uint8_t* read_next(const uint8_t* at, const uint8_t* end, int64_t* value) {
  if constexpr (std::endian::native != std::endian::little) return varint::read(at, end, value);
  uint64_t bytes;
  if (end - at >= ptrdiff_t{sizeof bytes}) {
    std::memcpy(&bytes, at, sizeof bytes);
  } else if (at < end) {
    std::memcpy(&bytes, end - sizeof bytes, sizeof bytes);
    bytes >>= 8 * (sizeof bytes - static_cast<size_t>(end - at));
  } else {
    return nullptr;
  }
  const uint64_t last_bytes = ~bytes & 0x8080808080808080;  // and others behind it
  if (!last_bytes) [[unlikely]]
    return varint::read(at, end, value);
  at += std::countr_zero(last_bytes) / 8 + 1;
  bytes &= last_bytes ^ (last_bytes - 1);
  // 7 bits of each byte behind the first: bytes, then quarters, then halves move together.
  uint64_t rest = bytes >> 8 & 0x7f7f7f7f7f7f7f;
  rest = (rest & 0x7f007f007f007f) | (rest & 0x7f007f007f00) >> 1;
  rest = (rest & 0x3fff00003fff) | (rest & 0x3fff00003fff0000) >> 2;
  rest = (rest & 0xfffffff) | (rest & 0xfffffff00000000) >> 4;
  const uint64_t magnitude = (bytes & 0x3f) | rest << 6, sign = 0 - (bytes >> 6 & 1);
  *value = static_cast<int64_t>((magnitude ^ sign) - sign);
  return at <= end ? at : nullptr;
}

// Writes values as differences to the one before. The sums wrap, so that any values can be written.
class Deltas {
 public:
  uint8_t* write(uint8_t* at, int64_t value) {
    const uint64_t bits = static_cast<uint64_t>(value);
    at = write_next(at, static_cast<int64_t>(bits - previous_));
    previous_ = bits;
    return at;
  }

 private:
  uint64_t previous_ = 0;
};

// Whose caller knows of no end. What is behind the last number may not even be memory.
inline const auto* const kNoEnd = reinterpret_cast<const uint8_t*>(UINTPTR_MAX);

class Reader {
 public:
  Reader(const uint8_t* at, const uint8_t* end) : at_(at), end_(end) {}

  bool ok() const { return at_ != nullptr; }
  const uint8_t* at() const { return at_; }
  size_t left() const { return ok() ? end_ - at_ : 0; }

  int64_t number() {
    int64_t value = 0;
    if (ok()) at_ = varint::read(at_, end_, &value);
    return value;
  }
  int32_t number32() { return static_cast<int32_t>(number()); }
  // One of a long row of numbers behind a header.
  int64_t next() {
    int64_t value = 0;
    if (ok()) at_ = end_ == kNoEnd ? varint::read(at_, end_, &value) : read_next(at_, end_, &value);
    return value;
  }

  void bytes(void* to, size_t size) {
    if (size > left()) return fail();
    if (size == 0) return;
    std::memcpy(to, at_, size);
    at_ += size;
  }
  void skip(size_t size) {
    if (size > left()) return fail();
    at_ += size;
  }
  void skip_numbers(int64_t count) {
    for (; count > 0 && ok(); --count) number();
  }
  void fail() { at_ = nullptr; }

 private:
  const uint8_t* at_;
  const uint8_t* end_;
};

struct Header {
  int64_t payload = 0;
  bool high_precision = true;
  int32_t contents = 0;
  int32_t anno_parts = 0;
  uint16_t parametric_flags = 0;

  bool is_parametric() const { return parametric_flags & GX_SHAPE_IS_PARAMETRIC; }
};

// False for a buffer that holds no whole header, or less than the payload.
inline bool read_header(const uint8_t* start, int64_t size, Header* header) {
  if (!start || size < kHeaderSize) return false;
  const uint8_t* end = start + size;
  if (!varint::read(start, end, &header->payload)) return false;
  if (header->payload < 0 || header->payload > size - kHeaderSize) return false;
  if (header->payload < kLongPayload) header->high_precision = start[4] != 0;
  Reader flags(start + 5, end);
  header->contents = flags.number32();
  Reader parts(start + 6, end);
  header->anno_parts = parts.number32();
  if (!flags.ok() || !parts.ok()) return false;
  header->parametric_flags =
      header->contents & kHasParametricByte ? static_cast<uint16_t>(start[7] << 8) : 0;
  return true;
}
// There must be room for it.
inline void write_header(uint8_t* start, const Header& header) {
  const auto parametric_byte = static_cast<uint8_t>(header.parametric_flags >> 8);
  std::memset(start, 0, 4);  // what the buffer held before would tell equal shapes apart in SQL
  varint::write(start, header.payload);
  if (header.payload < kLongPayload) start[4] = header.high_precision;
  start[5] = static_cast<uint8_t>(header.contents | (parametric_byte ? kHasParametricByte : 0));
  start[6] = static_cast<uint8_t>(header.anno_parts);
  start[7] = parametric_byte;
}
inline bool read_header(const GX_SHAPE& record, Header* header) {
  return read_header(record.compressed, record.compressed_size, header);
}
// The payload, up to the end of the buffer.
inline Reader payload_of(const GX_SHAPE& record) {
  return {record.compressed + kHeaderSize, record.compressed + record.compressed_size};
}

// The description of a parametric shape. False for one that can't be read.
bool read_parametric(Reader* reader, PARAMETRIC_SHAPE* parametric);
// Null without an annotation record: the block is then passed over.
int32_t read_anno(Reader* reader, int32_t parts, GX_ANNO* annotation);

}  // namespace kob::feature

#endif  // KOB_BASE_FEATURE_FORMAT_H_
