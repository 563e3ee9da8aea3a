/*
 * Makes blocks, moves them over a channel and handles the large objects in them. A sender puts
 * rows and then their objects, sends the block and resets it; a receiver takes a block from the
 * channel, gets a row and then that row's objects. Two places in the shared state matter
 * throughout: `at` is where coding goes on, and `bytes_used` is how far the content is valid.
 * `partial_column` and `open_object` follow an object that is put in pieces, and the first also
 * travels in the header to tell the peer that an object was cut.
 */
#include "base/protocol/row_block.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "base/protocol/primitives.h"
#include "base/protocol/row_block_state.h"

using namespace kob;

// --- The block itself ---------------------------------------------------------------------------

int32_t SB_init(uint16_t type, int32_t flush_threshold, int32_t size, int32_t row_limit,
                int32_t packing, const CHANLSYS* channel, SB_BUFFER** block) {
  // `*block` is written on success alone. A threshold above the size is refused: 32 with a size of
  // 16 gives GXE_INVALID_PARAMETER.
  if (flush_threshold < 0 || row_limit < 0 || size < flush_threshold || !block || !channel ||
      (type != SB_RECEIVE && type != SB_SEND))
    return GXE_INVALID_PARAMETER;
  auto* made = new (std::nothrow) SB_BUFFER;
  if (!made) return kNoMemory;
  made->size = size;
  made->flush_threshold = flush_threshold;
  made->row_limit = row_limit;
  made->type = type;
  made->packing = packing;
  made->release = channel->release;
  made->side = channel->side;
  // Releases with wide ids lie in two ranges, one of which ends before 90000, so a single
  // comparison wouldn't do. Both ends must come to the same answer, as nothing in the block tells
  // the width.
  made->wide_ids = channel->release >= k64BitIds.server ||
                   (channel->release >= k64BitIds.client && channel->release < 90000);
  *block = made;
  return GXE_SUCCESS;
}

void SB_free(SB_BUFFER* block) {
  delete block;
}

// Starts the block over but keeps its limits, packing and type, and what was learned about the
// peer.
void SB_reset(SB_BUFFER* block) {
  if (!block) return;
  block->status = block->bytes_used = block->row_count = block->last = block->out_of_band = 0;
  block->partial_column = kNoColumn;
  block->at = 0;
  block->open_object = -1;
}

int32_t SB_set_type(SB_BUFFER* block, uint16_t type) {
  if (!block || (type != SB_RECEIVE && type != SB_SEND)) return GXE_INVALID_PARAMETER;
  // This test comes first, so a block that holds bytes refuses even the type that it has already.
  if (block->bytes_used) return GXE_FAILED;
  if (block->type == type) return GXE_SUCCESS;
  SB_reset(block);
  block->type = type;
  return GXE_SUCCESS;
}

// Each result may be null when the caller doesn't want it. Without a block they are 0.
void SB_info(const SB_BUFFER* block, int32_t* flush_threshold, int32_t* size, int32_t* row_limit,
             int32_t* packing) {
  if (flush_threshold) *flush_threshold = block ? block->flush_threshold : 0;
  if (size) *size = block ? block->size : 0;
  if (row_limit) *row_limit = block ? block->row_limit : 0;
  if (packing) *packing = block ? block->packing : 0;
}

int32_t SB_get_bytes_used(const SB_BUFFER* block) {
  return block ? block->bytes_used : 0;
}
int32_t SB_get_object_count(const SB_BUFFER* block) {
  return block ? block->row_count : 0;
}
// A -1 that came from the peer is given as 65535, because SB_receive_buffer makes it unsigned.
// Without a block the result is -1.
int32_t SB_get_partial_blob_column_id(const SB_BUFFER* block) {
  return block ? block->partial_column : -1;
}
// SB_put_row counts up and SB_get_row counts down, so for a receiver this means that no row is
// left to get, though the bytes are still there.
int32_t SB_is_empty(const SB_BUFFER* block) {
  return !block || block->row_count == 0;
}
// No block counts as the last one, which ends a loop over blocks.
int32_t SB_is_last(const SB_BUFFER* block) {
  return block ? block->last : 1;
}
int32_t SB_is_out_of_band(const SB_BUFFER* block) {
  return block ? block->out_of_band : 0;
}

// With a status other than 0, SB_send_buffer sends that status and nothing of the block's content.
int32_t SB_set_error(SB_BUFFER* block, int32_t status) {
  if (!block) return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  block->status = status;
  return GXE_SUCCESS;
}

int32_t SB_set_last_buffer(SB_BUFFER* block) {
  if (!block) return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  block->last = 1;
  return GXE_SUCCESS;
}

int32_t SB_send_buffer(CHANLSYS* channel, SB_BUFFER* block) {
  if (!channel || !block) return GXE_INVALID_PARAMETER;
  const Together together(channel);
  if (CH_write_long(channel, block->status)) return GXE_NETWORK_IO;
  if (block->status == GXE_SUCCESS) {
    // SB_receive_buffer reads these fields in the same order and widths, so the two must change
    // together.
    if (CH_write_long(channel, block->bytes_used) || CH_write_long(channel, block->row_count) ||
        CH_write_short(channel, static_cast<int16_t>(block->partial_column)) ||
        CH_write_long(channel, block->last) || CH_write_long(channel, block->out_of_band))
      return GXE_NETWORK_IO;
    // The row that follows, or the next request, flushes.
    if (block->out_of_band == 1 || block->bytes_used < 1) return GXE_SUCCESS;
    // A reader on the same processor takes it from where it is.
    const bool is_far = channel->end && channel->end->has_thread_of_its_own();
    const uint8_t* sent = is_far ? block->to_lend() : &block->bytes[0];
    if (CH_write_block(channel, sent, block->bytes_used)) return GXE_NETWORK_IO;
  }
  // A status in the place of a block also comes here, as no header or bytes follow it.
  return CH_flush(channel) ? GXE_NETWORK_IO : GXE_SUCCESS;
}

// The result is the peer's status if it sent one, else that of this end. The rows can be got after
// GXE_SUCCESS.
int32_t SB_receive_buffer(CHANLSYS* channel, SB_BUFFER* block) {
  if (!channel || !block) return GXE_INVALID_PARAMETER;
  SB_reset(block);
  if (!block->allocate()) return kNoMemory;
  if (read_status(channel, &block->status)) return GXE_NETWORK_IO;
  if (block->status != GXE_SUCCESS) return block->status;
  int32_t used = 0, rows = 0;
  int16_t partial = -1;
  if (CH_read_long(channel, &used) || CH_read_long(channel, &rows) ||
      CH_read_short(channel, &partial) || CH_read_long(channel, &block->last) ||
      CH_read_long(channel, &block->out_of_band))
    return GXE_NETWORK_IO;
  block->partial_column = static_cast<uint16_t>(partial);
  // Checked before a byte is read, since `used` is the peer's number and the bytes go into a
  // buffer of `size`.
  if (used > block->size || rows < 0) {
    close_link(channel);  // the peer would wait for ever for its bytes to be taken
    return GXE_NETWORK_IO;
  }
  block->row_count = rows;
  // The same condition as in SB_send_buffer: the sender wrote no bytes then, and to read some
  // would take those of the next item.
  if (block->out_of_band == 1 || used < 1) return GXE_SUCCESS;
  if (CH_read_block(channel, &block->bytes[0], used)) {
    // Without its bytes the block must not seem to have rows.
    block->row_count = 0;
    return GXE_NETWORK_IO;
  }
  block->bytes_used = used;
  return GXE_SUCCESS;
}

// --- Large objects ------------------------------------------------------------------------------

namespace {

// Writes the length of the open object, now that it is known.
int32_t close_object(SB_BUFFER& block) {
  // Taken before the padding, which the length doesn't count. An object opened at 100 with 10
  // bytes ends at 114: the length is 114 - 100 - 4 = 10, and XDR then fills up to 116.
  int32_t length = block.at - block.open_object - 4;
  if (block.open_object < 0 || length < 0) return GXE_FAILED;
  if (block.packing == SB_XDR)
    while (block.at % 4 && block.at < block.size) block.bytes[block.at++] = 0;
  const int32_t status = block.put(&block.open_object, [&](auto& f) { f(length); });
  // With no object open, but `partial_column` still set, put_object knows a further piece as one
  // of an object that was cut.
  block.open_object = -1;
  return status;
}

int32_t put_object(int32_t length, const void* data, uint16_t column, bool is_last,
                   SB_BUFFER& block) {
  // The first piece is told by its column: `partial_column` names the object being put and goes
  // back to kNoColumn after the last piece.
  const bool is_new = column != block.partial_column;
  if (!is_new && block.open_object < 0) return GXE_FAILED;  // it was cut, and the block is full
  // In XDR the padding must fit, too.
  const int64_t padding = block.packing == SB_XDR ? -(int64_t{block.at} + length) & 3 : 0;
  if (length + (is_new ? 4 : 0) + padding > block.room()) {
    // Nothing of a new object was written yet, so there is nothing to close and the block stays as
    // it was.
    if (is_new) return SB_FULL;
    // The column stays in `partial_column`, so the header will tell the receiver that this object
    // goes on in a later block.
    if (int32_t status = close_object(block)) return status;
    block.bytes_used = block.at;
    return SB_FULL;
  }
  if (is_new) {
    block.partial_column = column;
    block.open_object = block.at;
    // The total isn't known before the last piece, so zeros hold the place of the length until
    // close_object writes it.
    memset(&block.bytes[block.at], 0, 4);
    block.at += 4;
  }
  if (length > 0) memcpy(&block.bytes[block.at], data, length);
  block.at += length;
  if (is_last) {
    if (int32_t status = close_object(block)) return status;
    block.partial_column = kNoColumn;
  }
  block.bytes_used = block.at;
  return GXE_SUCCESS;
}

// Gives the record's buffer room for `length` bytes; `capacity` is what it had.
bool make_room(GX_BLOB_INFO& blob, int32_t length, int32_t capacity) {
  // An empty object is at least an empty wide text.
  const int32_t needed = std::max(length, 2);
  if (blob.blob_buffer && capacity >= needed) return true;
  // When realloc fails, the old buffer remains valid and stays with the record.
  void* buffer = std::realloc(blob.blob_buffer, needed);
  if (!buffer) return false;
  blob.blob_buffer = static_cast<char*>(buffer);
  return true;
}

}  // namespace

int32_t SB_put_blob(int32_t length, const void* data, int16_t column, uint16_t mode,
                    SB_BUFFER* block) {
  if (!block || (mode != 2 && mode != 3) || length < 0 || (!data && length > 0))
    return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  if (!block->allocate()) return kNoMemory;
  return put_object(length, data, static_cast<uint16_t>(column), mode == 3, *block);
}

// The row must have been got before, since SB_get_row notes where its objects lie.
int32_t SB_get_blob(SB_BUFFER* block, const GX_STREAM_ROW* row, int16_t column,
                    GX_BLOB_INFO* blob) {
  if (!block || !row || !blob || column < 0 || column >= row->num_columns)
    return GXE_INVALID_PARAMETER;
  if (block->type != SB_RECEIVE) return SB_WRONG_TYPE;
  if (row->indicators[column] == GX_VALUE_NULL) return GXE_NULL_VALUE;
  if (!is_large_object(row->columns[column].kob_type)) return GXE_WRONG_COLUMN_TYPE;

  // On entry the length tells how much the buffer holds. It is 0 from here until the object has
  // been read, so a failure leaves no stale length.
  const int32_t capacity = std::exchange(blob->blob_length, 0);
  int32_t place = -1;
  // The place is an offset from the first byte. In XDR it was noted in `objects`; in native
  // packing the row's value points to the object's length.
  if (block->packing == SB_XDR) {
    if (static_cast<size_t>(column) < block->objects.size()) place = block->objects[column];
  } else if (row->values[column]) {
    place = static_cast<int32_t>(static_cast<uint8_t*>(row->values[column]) - &block->bytes[0]);
  }
  if (block->out_of_band || place < 0) return SB_NOT_IN_BLOCK;

  // Reading moves a local place rather than `at`, so the objects of a row can be got in any order
  // and the next row is still found.
  const int32_t status = block->get(&place, [&](auto& f) {
    int32_t length = 0;
    f(length);
    if (!f.ok()) return;
    // Checked before make_room, so that a bad length asks for no memory.
    if (length < 0 || length > block->bytes_used) return f.fail(kBadBlock);
    if (!make_room(*blob, length, capacity)) return f.fail(kNoMemory);
    if (length == 0) memset(blob->blob_buffer, 0, 2);
    f.bytes(blob->blob_buffer, length);
    if (f.ok()) blob->blob_length = length;
  });
  if (status != GXE_SUCCESS) return status == GXE_FAILED ? kBadBlock : status;
  // Just the block's last row can have a cut object, and `row_count` is 0 once that row was got.
  // The caller then has the piece and its length, and the status says that more is to come.
  const bool is_cut =
      block->row_count == 0 && static_cast<uint16_t>(column) == block->partial_column;
  return is_cut ? int32_t{SB_NOT_IN_BLOCK} : GXE_SUCCESS;
}
