// What lies behind the handle of a block of rows, for the files that code what is in it.
#ifndef KOB_BASE_PROTOCOL_ROW_BLOCK_STATE_H_
#define KOB_BASE_PROTOCOL_ROW_BLOCK_STATE_H_

#include <rpc/xdr.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "base/protocol/native_fields.h"
#include "base/protocol/row_block.h"
#include "base/protocol/row_values.h"
#include "base/system/mem_buffer.h"
#include "base/system/out_of_memory.h"

namespace kob {

constexpr uint16_t kNoColumn = 0xFFFF;
constexpr int32_t kBadBlock = GXE_NETWORK_IO;

}  // namespace kob

struct SB_BUFFER {
  int32_t status = 0, bytes_used = 0, row_count = 0;
  uint16_t partial_column = kob::kNoColumn;
  int32_t last = 0, out_of_band = 0;
  int32_t size, flush_threshold, row_limit;
  uint16_t type;
  int32_t packing;
  int32_t release;
  uint32_t side;
  bool wide_ids;
  std::unique_ptr<uint8_t[]> bytes, lent;
  int32_t at = 0;                // the next byte to put or get
  int32_t open_object = -1;      // where its length lies
  std::vector<int32_t> objects;  // XDR: where the row's large objects lie, per column, or -1

  bool allocate() {
    if (!bytes) bytes.reset(new (std::nothrow) uint8_t[std::max(size, 1)]);
    if (!bytes) std::perror("buffer_alloc stream buffer block");
    return bytes != nullptr;
  }
  // Between threads a long block is lent: the reader copies it out of the writer's memory. To write
  // the next rows there, the writer's processor would have to get that memory back line by line,
  // which can take as long as the rows themselves. So what is lent is a copy, written as a whole.
  const uint8_t* to_lend() {
    constexpr int32_t kShort = 32 * 1024;  // goes through the link's own memory
    if (bytes_used <= kShort) return &bytes[0];
    if (!lent) lent.reset(new (std::nothrow) uint8_t[size]);
    return lent ? static_cast<uint8_t*>(memcpy(&lent[0], &bytes[0], bytes_used)) : &bytes[0];
  }
  int32_t room() const { return size - at; }

  // Codes items at `place` and moves it behind them. A failure leaves it.
  template <class Work>
  int32_t put(int32_t* place, Work&& work) {
    return code<kob::NativeWriter>(place, size, XDR_ENCODE, work);
  }
  template <class Work>
  int32_t get(int32_t* place, Work&& work) {
    return code<kob::NativeReader>(place, bytes_used, XDR_DECODE, work);
  }

  // A row that doesn't fit: into the next block, or into none. What was put in front of it goes
  // too.
  int32_t full() {
    at = bytes_used;
    if (bytes_used > 0) return SB_FULL;
    out_of_band = 1;
    return SB_OUT_OF_BAND;
  }
  bool is_past_threshold() const { return bytes_used > flush_threshold || row_count >= row_limit; }

 private:
  template <class Native, class Work>
  int32_t code(int32_t* place, int32_t limit, xdr_op direction, Work&& work) {
    if (packing == SB_NATIVE) {
      Native f(&bytes[*place], &bytes[0] + limit);
      work(f);
      if (f.ok()) *place = static_cast<int32_t>(f.at() - &bytes[0]);
      return f.status();
    }
    XDR xdr;
    xdrmem_create(&xdr, reinterpret_cast<char*>(&bytes[*place]), limit - *place, direction);
    kob::XdrFields f(&xdr);
    work(f);
    if (f.ok()) *place += static_cast<int32_t>(xdr_getpos(&xdr));
    return f.status();
  }
};

namespace kob {

// Runs the work of a function, whose exceptions must not reach a caller in C.
template <class Work>
int32_t guarded(Work&& work) try {
  return work();
} catch (const std::bad_alloc&) {
  return kNoMemory;
} catch (int code) {  // of a raster's objects
  return code == MemBuffer::kNoMemory ? kNoMemory : kBadBlock;
}

// The reasons not to get from a block.
inline int32_t check_receive(const SB_BUFFER& block) {
  if (block.type != SB_RECEIVE) return SB_WRONG_TYPE;
  if (block.out_of_band) return SB_OUT_OF_BAND;
  if (block.row_count == 0) return block.last ? GXE_STREAM_FINISHED : int32_t{SB_USED_UP};
  return GXE_SUCCESS;
}

// The room that all values of a row take, or GXE_FAILED for a type that there is not.
int64_t room_for(const SB_BUFFER& block, const GX_STREAM_ROW& row, const PeerShapes& shapes,
                 bool trailer);

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_ROW_BLOCK_STATE_H_
