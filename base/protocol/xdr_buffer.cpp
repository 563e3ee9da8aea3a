/*
 * Codes values big-endian, in units of 4 bytes, between the caller's variables and one buffer that
 * callbacks drain or supply. The typed coders pass through code_as to XDRBUF::code, which swaps
 * the bytes; opaque data and strings go through put and get. A stream keeps the direction given at
 * creation, and each coder branches on it, so one call sequence can both write and read a record.
 * Encoded bytes reach the writer in full only after a flush, which XDRBUF_destroy performs before
 * it frees the stream.
 */
#include "base/protocol/xdr_buffer.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

#include "base/protocol/page_buffer.h"

namespace {

constexpr uint32_t kEnd = 0xFFFFFFFF;  // the count that tells a callback of the end
constexpr char kZeros[4] = {};

// Unsigned negation wraps modulo 2^32, a multiple of 4, so the remainder is the gap to the next
// multiple: 5 gives 3, 8 gives 0.
constexpr uint32_t padding(uint32_t length) {
  return -length % 4;
}

template <class T>
T swapped(T value) {
  static_assert(std::endian::native == std::endian::little);
  if constexpr (sizeof value == 4) return __builtin_bswap32(value);
  return __builtin_bswap64(value);
}

}  // namespace

// next <= filled <= size holds throughout. While encoding, next stays 0 and filled grows; while
// decoding, next chases filled.
struct XDRBUF {
  uint32_t size = 0;
  char* buffer = nullptr;
  int32_t direction = XDRBUF_ENCODE;
  uint32_t next = 0;    // to be decoded, or written out
  uint32_t filled = 0;  // end of the bytes that came in, or were encoded
  uint32_t threshold = 0;
  void* user_data = nullptr;
  XDRBUF_callback read = nullptr;
  XDRBUF_callback write = nullptr;
  uint32_t scratch_size = 0;
  char* scratch = nullptr;  // for the callbacks

  ~XDRBUF() {
    GXS_buffer_free(buffer, size);
    GXS_buffer_free(scratch, scratch_size);
  }

  uint32_t held() const { return filled - next; }

  // Makes the next `count` bytes of the supply available, which a buffer always has room for.
  bool fill(uint32_t count) {
    while (held() < count) {
      // Bytes move to the front only if the value would run past the end of the buffer, or if none
      // are held and the move costs nothing. With size 64, next 60 and filled 62, asking for 4
      // reads into the last 2 bytes, while asking for 8 first moves the 2 held bytes down. Either
      // way room is above 0 for the read.
      if (size - next < count || next == filled) {
        std::memmove(buffer, buffer + next, held());
        filled = held();
        next = 0;
      }
      const uint32_t room = size - filled;
      const int32_t got = read(user_data, buffer + filled, room);
      // A count above room is refused, since adding it would push filled past the buffer.
      if (got <= 0 || static_cast<uint32_t>(got) > room) return false;
      filled += got;
    }
    return true;
  }

  // The positions are reset only after the writer took everything, so a failed flush keeps the
  // bytes for another try. With nothing held the writer is still called, with a count of 0, and
  // must return 0.
  bool flush() {
    const uint32_t count = held();
    if (write(user_data, buffer + next, count) != static_cast<int32_t>(count)) return false;
    next = filled = 0;
    return true;
  }
  bool flush_when_due() { return filled < threshold || flush(); }

  bool put(const char* bytes, uint32_t count) {
    while (count > 0) {
      const uint32_t part = std::min(count, size - filled);
      std::memcpy(buffer + filled, bytes, part);
      filled += part;
      bytes += part;
      count -= part;
      // Flushing as soon as the buffer is full keeps part above 0 in the next round, so data
      // larger than the buffer goes out in pieces.
      if (filled == size && !flush()) return false;
    }
    return true;
  }

  bool get(char* bytes, uint32_t count) {
    while (count > 0) {
      // Asking for a single byte lets data longer than the buffer pass through in whatever
      // portions the reader delivers. Null bytes means skip, which is how padding is consumed.
      if (!fill(1)) return false;
      const uint32_t part = std::min(count, held());
      if (bytes) bytes = std::copy_n(buffer + next, part, bytes);
      next += part;
      count -= part;
    }
    return true;
  }

  // One value of 4 or 8 bytes.
  template <class Bits>
  bool code(Bits* value) {
    if (direction == XDRBUF_DECODE) {
      if (!fill(sizeof *value)) return false;
      std::memcpy(value, buffer + next, sizeof *value);
      *value = swapped(*value);
      next += sizeof *value;
      return true;
    }
    // After a successful call at least 16 bytes are free, so this flush matters when an earlier
    // one failed and left the buffer nearly full.
    if (size - filled < sizeof *value && !flush()) return false;
    const Bits bits = swapped(*value);
    std::memcpy(buffer + filled, &bits, sizeof bits);
    filled += sizeof bits;
    return flush_when_due();
  }
};

namespace {

// A value that travels as Wire: its bits, or for a short its sign too.
template <class Wire, class T>
int32_t code_as(XDRBUF* h, T* value) {
  using Bits = std::conditional_t<sizeof(Wire) == 4, uint32_t, uint64_t>;
  if (!value) return 0;
  // When decoding, *value may be uninitialized, so a zero is used in its place. The cast to Wire
  // extends the sign: a short of -2 travels as 0xFFFFFFFE.
  Bits bits = std::bit_cast<Bits>(static_cast<Wire>(h->direction == XDRBUF_ENCODE ? *value : T()));
  if (!h->code(&bits)) return 0;
  if (h->direction == XDRBUF_DECODE) *value = static_cast<T>(std::bit_cast<Wire>(bits));
  return 1;
}

int32_t tell_end(XDRBUF* h) {
  return (h->direction == XDRBUF_ENCODE ? h->write : h->read)(h->user_data, nullptr, kEnd);
}

// Works in 64 bits because adding 3 to a size near the 32-bit maximum would overflow.
constexpr int64_t rounded(int64_t size) {
  return (size + 3) / 4 * 4;
}

}  // namespace

int32_t XDRBUF_create(XDRBUF** handle, int32_t size, int32_t direction, void* user_data,
                      XDRBUF_callback read, XDRBUF_callback write, int32_t scratch_size) {
  constexpr int64_t kSmallest = 4096;
  if (!handle) return GXE_NULL_POINTER;
  *handle = nullptr;
  if (direction != XDRBUF_ENCODE && direction != XDRBUF_DECODE) return GXE_INVALID_PARAMETER;
  // Only the callback for the chosen direction is required; the other may be null.
  if (size > -64 && size <= 0) return GXE_INVALID_PARAMETER;
  if (!(direction == XDRBUF_ENCODE ? write : read)) return GXE_NULL_POINTER;
  std::unique_ptr<XDRBUF> h(new (std::nothrow) XDRBUF);
  if (!h) return GXE_OUT_OF_MEMORY;
  // Asking for 100 gives 4096, 4097 gives 4100, and -70 gives 72. Negating in 64 bits also covers
  // the lowest int32_t.
  h->size = static_cast<uint32_t>(size < 0 ? rounded(-int64_t{size})
                                           : std::max(rounded(size), kSmallest));
  h->direction = direction;
  // A buffer of 4096 flushes once 3072 bytes are in it. The product needs 64 bits for large
  // buffers.
  h->threshold = static_cast<uint32_t>(rounded(int64_t{h->size} * 3 / 4));
  h->user_data = user_data;
  h->read = read;
  h->write = write;
  h->scratch_size = static_cast<uint32_t>(std::max<int64_t>(scratch_size, kSmallest));
  h->buffer = static_cast<char*>(GXS_buffer_alloc(h->size));
  h->scratch = static_cast<char*>(GXS_buffer_alloc(h->scratch_size));
  if (!h->buffer || !h->scratch) return GXE_OUT_OF_MEMORY;
  *handle = h.release();
  return GXE_SUCCESS;
}

// Any nonzero status from the flush or the end callback leaves the handle valid and still owned by
// the caller.
int32_t XDRBUF_destroy(XDRBUF* h) {
  if (!h) return GXE_SUCCESS;
  if (int32_t status = XDRBUF_send_end_of_file(h)) return status;
  delete h;
  return GXE_SUCCESS;
}

// Does nothing when decoding, where the held bytes are input still to be read.
int32_t XDRBUF_flush(XDRBUF* h) {
  return h->direction == XDRBUF_DECODE || h->flush() ? GXE_SUCCESS : GXE_FAILED;
}

// When decoding, this also discards bytes read ahead, so the next value starts wherever the reader
// continues.
int32_t XDRBUF_trash(XDRBUF* h) {
  h->next = h->filled = 0;
  return GXE_SUCCESS;
}

// The flush comes first so that the writer has every byte before it hears of the end. No state
// records the call, so a later XDRBUF_destroy tells the callback again.
int32_t XDRBUF_send_end_of_file(XDRBUF* h) {
  if (int32_t status = XDRBUF_flush(h)) return status;
  return tell_end(h);
}

int32_t XDRBUF_get_operation_code(const XDRBUF* h, int32_t* direction) {
  *direction = h->direction;
  return GXE_SUCCESS;
}

int32_t XDRBUF_is_encode(const XDRBUF* h) {
  return h->direction == XDRBUF_ENCODE;
}

int32_t XDRBUF_is_decode(const XDRBUF* h) {
  return h->direction == XDRBUF_DECODE;
}

// The check keeps n + 4 from wrapping round to a tiny block.
void* XDRBUF_mem_alloc(size_t n) {
  return n > SIZE_MAX - 4 ? nullptr : std::malloc(n + 4);
}

void* XDRBUF_mem_realloc(void* block, size_t n) {
  return n > SIZE_MAX - 4 ? nullptr : std::realloc(block, n + 4);
}

int32_t XDRBUF_bool(XDRBUF* h, int32_t* value) {
  // Any nonzero value travels as 1, and the caller's variable is normalized to 0 or 1 in both
  // directions.
  int32_t flag = value && *value != 0;
  if (!value || !code_as<int32_t>(h, &flag)) return 0;
  *value = flag != 0;
  return 1;
}
int32_t XDRBUF_short(XDRBUF* h, int16_t* value) {
  return code_as<int32_t>(h, value);
}
int32_t XDRBUF_int(XDRBUF* h, int32_t* value) {
  return code_as<int32_t>(h, value);
}
int32_t XDRBUF_u_int(XDRBUF* h, uint32_t* value) {
  return code_as<uint32_t>(h, value);
}
int32_t XDRBUF_long(XDRBUF* h, int32_t* value) {
  return code_as<int32_t>(h, value);
}
int32_t XDRBUF_u_long(XDRBUF* h, uint32_t* value) {
  return code_as<uint32_t>(h, value);
}
int32_t XDRBUF_int64(XDRBUF* h, int64_t* value) {
  return code_as<int64_t>(h, value);
}
int32_t XDRBUF_float(XDRBUF* h, float* value) {
  return code_as<float>(h, value);
}
int32_t XDRBUF_double(XDRBUF* h, double* value) {
  return code_as<double>(h, value);
}

int32_t XDRBUF_opaque(XDRBUF* h, void* bytes, uint32_t length) {
  if (length == 0) return 1;
  if (!bytes) return 0;
  // The sum below is taken in 64 bits, as a length near the 32-bit maximum plus its padding would
  // wrap to 0. With 1096 bytes free, a length of 1101 needs 1104, so the buffer is flushed first.
  const uint32_t rest = padding(length);
  if (h->direction == XDRBUF_DECODE)
    return h->get(static_cast<char*>(bytes), length) && h->get(nullptr, rest);
  // What fits goes out as one piece with what stands before it.
  if (uint64_t{length} + rest > h->size - h->filled && !h->flush()) return 0;
  return h->put(static_cast<const char*>(bytes), length) && h->put(kZeros, rest) &&
         h->flush_when_due();
}

int32_t XDRBUF_string(XDRBUF* h, char** text, uint32_t limit) {
  if (!text || !*text) return 0;
  uint32_t length = 0;
  if (h->direction == XDRBUF_ENCODE) {
    // strnlen stops at limit, so the text needs no terminator within its first limit bytes.
    length = static_cast<uint32_t>(strnlen(*text, limit));
    return XDRBUF_u_int(h, &length) && XDRBUF_opaque(h, *text, length);
  }
  **text = 0;
  if (!XDRBUF_u_int(h, &length)) return 0;
  // Checked before any text byte is stored, since the length comes from the stream. After a
  // refusal the length is already consumed and the stream stands at the text itself.
  if (length > limit) {
    std::fprintf(stderr, "XDRBUF_rd_string: %d > %d\n", length, limit);
    return 0;
  }
  if (!XDRBUF_opaque(h, *text, length)) return 0;
  (*text)[length] = 0;
  return 1;
}
