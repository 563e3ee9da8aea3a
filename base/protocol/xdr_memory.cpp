/*
 * Codes single values, texts, blocks and shapes on an XDR stream in memory. Most functions set
 * x_op themselves and pass their fields to an XdrFields, whose ok() becomes the status; dates go
 * through xdr_GX_DATE instead. XDRMEM_feature differs twice: it follows the direction the stream
 * already has, and it puts the position back after a failure.
 */
#include "base/protocol/xdr_memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/protocol/feature_record.h"
#include "base/protocol/primitives.h"

using kob::XdrFields;

namespace {

// Without the terminator. On the stream these bytes take 40, the next multiple of 4.
constexpr size_t kUuidBytes = 38;

template <class Fields>
int32_t code(XDR* xdr, xdr_op direction, Fields&& fields) {
  xdr->x_op = direction;
  XdrFields f(xdr);
  fields(f);
  return f.ok() ? GXE_SUCCESS : GXE_FAILED;
}

template <class T>
int32_t code_value(XDR* xdr, xdr_op direction, T& value) {
  return code(xdr, direction, [&](XdrFields& f) { f(value); });
}

int32_t code_bytes(XDR* xdr, xdr_op direction, void* bytes, int32_t count) {
  // Refused before the direction or the position of the stream changes.
  if (count < 0) return GXE_FAILED;
  return code(xdr, direction, [&](XdrFields& f) { f.bytes(bytes, count); });
}

}  // namespace

#define KOB_VALUE(name, Type)                         \
  int32_t XDRMEM_write_##name(XDR* xdr, Type value) { \
    return code_value(xdr, XDR_ENCODE, value);        \
  }                                                   \
  int32_t XDRMEM_read_##name(XDR* xdr, Type* value) { \
    return code_value(xdr, XDR_DECODE, *value);       \
  }

KOB_VALUE(short, int16_t)
KOB_VALUE(long, int32_t)
KOB_VALUE(ulong, uint32_t)
KOB_VALUE(int64, int64_t)
KOB_VALUE(uint64, uint64_t)
KOB_VALUE(float, float)
KOB_VALUE(lfloat, double)

int32_t XDRMEM_write_date(XDR* xdr, const GX_TM* value) {
  xdr->x_op = XDR_ENCODE;
  return xdr_GX_DATE(xdr, const_cast<GX_TM*>(value)) ? GXE_SUCCESS : GXE_FAILED;
}

// The value is cleared first, so whatever xdr_GX_DATE does not set comes back as zero.
int32_t XDRMEM_read_date(XDR* xdr, GX_TM* value) {
  xdr->x_op = XDR_DECODE;
  *value = {};
  return xdr_GX_DATE(xdr, value) ? GXE_SUCCESS : GXE_FAILED;
}

int32_t XDRMEM_write_string(XDR* xdr, int32_t count, const WChar* units) {
  return code(xdr, XDR_ENCODE, [&](XdrFields& f) {
    for (int32_t i = 0; i < count && f.ok(); ++i) {
      // The unit travels as a signed number: 0xFF21 becomes -223 and goes out as 0xFFFFFF21. The
      // reader's cast back to WChar restores 0xFF21.
      auto unit = static_cast<int16_t>(units[i]);
      f(unit);
    }
  });
}

int32_t XDRMEM_read_string(XDR* xdr, int32_t count, WChar* units) {
  return code(xdr, XDR_DECODE, [&](XdrFields& f) {
    for (int32_t i = 0; i < count && f.ok(); ++i) {
      int16_t unit = 0;
      f(unit);
      units[i] = static_cast<WChar>(unit);
    }
  });
}

int32_t XDRMEM_write_astring(XDR* xdr, const char* text) {
  const size_t length = std::strlen(text);
  // Checked before the stream is touched. Exactly 4,096 bytes still pass.
  if (length > kob::kXdrTextSize) return GXE_FAILED;
  auto size = static_cast<uint32_t>(length);
  return code(xdr, XDR_ENCODE, [&](XdrFields& f) {
    f(size);
    f.bytes(const_cast<char*>(text), size);
  });
}

int32_t XDRMEM_read_astring(XDR* xdr, char* text) {
  return code(xdr, XDR_DECODE, [&](XdrFields& f) {
    uint32_t size = 0;
    f(size);
    // Must stay ahead of the bytes, because the size comes from the stream. The largest size puts
    // the terminator at index 4,096, so the caller's buffer needs 4,097 bytes.
    f.check(size <= kob::kXdrTextSize);
    f.bytes(text, size);
    if (f.ok()) text[size] = 0;
  });
}

int32_t XDRMEM_write_block(XDR* xdr, const void* bytes, int32_t count) {
  return code_bytes(xdr, XDR_ENCODE, const_cast<void*>(bytes), count);
}

int32_t XDRMEM_read_block(XDR* xdr, void* bytes, int32_t count) {
  return code_bytes(xdr, XDR_DECODE, bytes, count);
}

int32_t XDRMEM_write_uuid(XDR* xdr, const char* uuid) {
  return XDRMEM_write_block(xdr, uuid, kUuidBytes);
}

int32_t XDRMEM_read_uuid(XDR* xdr, char* uuid) {
  // Set before the read, so the buffer needs 39 bytes even if the read fails.
  uuid[kUuidBytes] = 0;
  return XDRMEM_read_block(xdr, uuid, kUuidBytes);
}

namespace {

// Reads into arrays of the shape's own, since its owner goes on with the same ones.
void read_into(XdrFields& f, GX_SHAPE& shape) {
  GX_SHAPE read = shape;
  // With its array pointers cleared, the copy receives arrays of its own, which are freed below
  // once their contents are copied.
  read.points = nullptr;
  read.z = read.m = nullptr;
  kob::wire::feature(f, read, kob::wire::Feature::kNow);
  if (f.ok() && read.num_points > 0) {
    const auto count = static_cast<size_t>(read.num_points);
    // Two points for a shape with allocated_points of 1 fail here, before anything is copied.
    if (!shape.points || read.num_points > shape.allocated_points) {
      f.fail(GXE_FAILED);
    } else {
      std::copy_n(read.points, count, shape.points);
      for (const auto& [from, to] : {std::pair(read.z, shape.z), std::pair(read.m, shape.m)}) {
        // A shape without an array for z or m does without these values.
        if (!to) continue;
        from ? std::copy_n(from, count, to) : std::fill_n(to, count, 0);
      }
    }
    std::free(read.points);
    std::free(read.z);
    std::free(read.m);
  }
  // Up to here a failure has changed neither the shape nor its arrays.
  if (!f.ok()) return;
  // The copy takes back the owner's pointers and capacity before it replaces the shape; otherwise
  // the shape would point to the arrays just freed.
  read.points = shape.points;
  read.z = shape.z;
  read.m = shape.m;
  read.allocated_points = shape.allocated_points;
  shape = read;
}

}  // namespace

int32_t XDRMEM_feature(GX_SHAPE* shape, XDR* xdr) {
  // Taken before the first field, so that a caller can repeat the call, for instance with larger
  // arrays.
  const u_int start = xdr_getpos(xdr);
  XdrFields f(xdr);
  if (f.reading()) {
    read_into(f, *shape);
  } else {
    kob::wire::feature(f, *shape, kob::wire::Feature::kNow);
  }
  if (f.ok()) return GXE_SUCCESS;
  xdr_setpos(xdr, start);
  return GXE_FAILED;
}
