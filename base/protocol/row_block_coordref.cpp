// Coordinate references in front of a row, for shapes that have their own.
#include <cstdlib>
#include <cstring>

#include "base/projection/ku.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/row_block_state.h"

using namespace kob;

namespace {

// Includes the terminator, so a received description has at most 4095 characters.
constexpr int32_t kMostDescription = 4096;

template <class Fields>
void put_coordref(Fields& f, GX_COORDREF& coordref) {
  // The record goes as it lies in memory, pointers included. get_native_numbers drops them on the
  // other side.
  if constexpr (Native<Fields>) {
    f.bytes(&coordref, sizeof coordref);
  } else if (f.ok()) {
    f.check(xdr_COORDREF(f.xdr(), &coordref));
  }
  // Counts the terminator, and 0 stands for no description: "ab" gives 3.
  int32_t length =
      coordref.description ? static_cast<int32_t>(strlen(coordref.description)) + 1 : 0;
  f(length);
  if constexpr (Native<Fields>) {
    f.bytes(coordref.description, length);
  } else {
    // In XDR a second count without the terminator follows, so "ab" goes as 3, 2 and its two
    // characters.
    uint32_t count = length > 0 ? length - 1 : 0;
    f(count);
    f.bytes(coordref.description, count);
  }
}

// The block of a reference, of which only the numbers are taken over: its objects and its text are
// pointers of the sender.
void get_native_numbers(NativeReader& f, GX_COORDREF& coordref, wire::Coordref layout) {
  const size_t size = layout == wire::Coordref::kNow  ? sizeof(GX_COORDREF)
                      : layout == wire::Coordref::k91 ? offsetof(GX_COORDREF, xy_cluster_tol)
                                                      : size_t{128};
  // Starts from what the caller has, so fields that an older layout lacks keep their values.
  GX_COORDREF read = coordref;
  f.bytes(&read, size);
  // Up to here the caller's record is untouched, so a failed read frees nothing.
  if (!f.ok()) return;
  // The record owns these objects and is about to lose its pointers to them. The new ones must be
  // null, or a later delete would be given addresses of the sender.
  ku_coordsys_del(coordref.coordsys);
  ku_vertcs_del(coordref.vertcs);
  read.coordsys = nullptr;
  read.vertcs = nullptr;
  read.description = coordref.description;
  memcpy(read.tag, coordref.tag, sizeof read.tag);
  coordref = read;
}

// Two overloads, so that get_coordref can be the same for both packings.
void get_numbers(NativeReader& f, GX_COORDREF& coordref, wire::Coordref layout) {
  get_native_numbers(f, coordref, layout);
}
void get_numbers(XdrFields& f, GX_COORDREF& coordref, wire::Coordref layout) {
  wire::coordref(f, &coordref, layout);
}

template <class Fields>
void get_coordref(Fields& f, GX_COORDREF& coordref, wire::Coordref layout) {
  get_numbers(f, coordref, layout);
  int32_t length = 0;
  f(length);
  if (!f.ok()) return;
  if (length < 0 || length > kMostDescription) return f.fail(kBadBlock);
  // The buffer gets the full size at once, which lets both packings read into it after a check
  // against the same limit.
  auto* text = static_cast<char*>(std::realloc(coordref.description, kMostDescription));
  if (!text) return f.fail(GXE_OUT_OF_MEMORY);
  coordref.description = text;
  text[0] = 0;
  if constexpr (!Native<Fields>) {
    uint32_t count = 0;
    f(count);
    // One less than the limit, as the terminator isn't in this count. The length is then set from
    // it, so that the last line ends the text in the right place.
    if (count >= uint32_t{kMostDescription}) return f.fail(kBadBlock);
    length = static_cast<int32_t>(count) + 1;
    f.bytes(text, count);
  } else {
    f.bytes(text, length);
  }
  // A text of length 3 ends at index 2. After a failure, or with length 0, it becomes empty.
  text[f.ok() && length > 0 ? length - 1 : 0] = 0;
}

int32_t put_coordref(const GX_STREAM_ROW& row, int32_t flags, const GX_COORDREF& coordref,
                     bool check, SB_BUFFER& block) {
  const PeerShapes shapes(row, block.release);
  if (shapes.status() != GXE_SUCCESS) return shapes.status();
  // The row is counted as well, because the reference must be in the same block as the row that
  // follows it.
  int64_t needed = room_for(block, row, shapes, false);
  if (needed < 0) return GXE_FAILED;
  const bool has_coordref = flags & SB_HAS_COORDREF;
  needed += 4;
  // 176 bytes for the record and 4 for the length of the description, then the text with its
  // terminator.
  if (has_coordref) needed += 180 + (coordref.description ? strlen(coordref.description) + 1 : 0);
  if (needed > block.room()) return block.full();
  if (check && block.is_past_threshold()) return SB_FULL;
  // This moves `at` but not `bytes_used`. SB_put_row takes both over when the row is in, and drops
  // both when it goes back to `bytes_used`.
  const int32_t status = block.put(&block.at, [&](auto& f) {
    f(flags);
    if (has_coordref) put_coordref(f, const_cast<GX_COORDREF&>(coordref));
  });
  return status == GXE_FAILED ? block.full() : status;
}

}  // namespace

int32_t SB_put_coordref(const GX_STREAM_ROW* row, int32_t flags, const GX_COORDREF* coordref,
                        int32_t check, SB_BUFFER* block) {
  if (!row || !coordref || !block) return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  if (!block->allocate()) return kNoMemory;
  return guarded([&] { return put_coordref(*row, flags, *coordref, check, *block); });
}

// To be called before SB_get_row, since the flags lie in front of the row and nothing in the block
// marks them.
int32_t SB_get_coordref(int32_t* flags, GX_COORDREF* coordref, SB_BUFFER* block) {
  if (!flags || !coordref || !block) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_receive(*block)) return status;
  const int32_t status = block->get(&block->at, [&](auto& f) {
    f(*flags);
    // Without the flag the caller's reference stays as it is.
    if (f.ok() && (*flags & SB_HAS_COORDREF))
      get_coordref(f, *coordref, wire::coordref_layout(block->release));
  });
  return status == GXE_FAILED ? kBadBlock : status;
}
