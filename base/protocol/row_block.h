// A block of rows, which crosses a channel as one item.
//
//   header       status (long); when it is 0: bytes used, number of rows (longs), column of a large
//                object that is cut off at the end or 0xFFFF (short), 1 for the last block of a
//                result, 1 when a row too large for any block follows by itself (longs)
//   bytes        one after the other, for each row:
//     references for shapes with coordinate references of their own, see SB_put_coordref
//     indicators one per column: GX_VALUE_NULL, GX_VALUE_PRESENT, GX_SHAPE_NOT_CARRIED
//     masks      one per spatial filter, when they were asked for
//     values     of the columns that have one, but for large objects
//     objects    of the columns that have one: length and bytes
//
// Values lie as the machine has them, without padding, or in XDR, for peers that are not in this
// process: numbers big-endian in four or eight bytes, all else padded to four.
//
//   text         number of units with the terminator, the units
//   date         an OLE date, or the nine fields of a GX_TM
//   shape        id (8 bytes, 4 for old peers), number of points, entity type, the annotation's
//                text when the shape has an annotation record, length and bytes of the compressed
//                feature. Both sides know from the column whether there is an annotation.
//   XML          length, bytes
//   UUID         38 characters of 8 bits
//   timestamp    the record; in XDR the date, hours and minutes
//
// A block belongs to one stream at a time and has no lock. Records may be null: functions give
// GXE_INVALID_PARAMETER then.
#ifndef KOB_BASE_PROTOCOL_ROW_BLOCK_H_
#define KOB_BASE_PROTOCOL_ROW_BLOCK_H_

#include "base/protocol/channel.h"
#include "kob/coordref.h"
#include "kob/stream.h"

typedef struct SB_BUFFER SB_BUFFER;

enum { SB_RECEIVE = 1, SB_SEND = 2 };
enum { SB_NATIVE = 0, SB_XDR = 1 };

// Instructions to the caller rather than failures.
enum {
  SB_FULL = -3001,            // send the block, reset it, put the row again
  SB_USED_UP = -3002,         // ask for the next block
  SB_OUT_OF_BAND = -3003,     // the row fits into no block: it goes by itself (row_transfer.h)
  SB_OBJECTS_FOLLOW = -3004,  // the row is in the block, now put its large objects
  SB_NOT_IN_BLOCK = -3005,    // the large object is not here, or not all of it
  SB_WRONG_TYPE = -3006       // to put into a block that receives, or the reverse
};

// A put that is asked to check calls a block full that holds more than `flush_threshold` bytes or
// `row_limit` rows. The channel tells what the peer can read, so its release must be known.
GX_API int32_t SB_init(uint16_t type, int32_t flush_threshold, int32_t size, int32_t row_limit,
                       int32_t packing, const CHANLSYS* channel, SB_BUFFER** block);
GX_API void SB_free(SB_BUFFER* block);
GX_API void SB_reset(SB_BUFFER* block);
// Only while it is empty.
GX_API int32_t SB_set_type(SB_BUFFER* block, uint16_t type);

GX_API void SB_info(const SB_BUFFER* block, int32_t* flush_threshold, int32_t* size,
                    int32_t* row_limit, int32_t* packing);
GX_API int32_t SB_get_bytes_used(const SB_BUFFER* block);
GX_API int32_t SB_get_object_count(const SB_BUFFER* block);
GX_API int32_t SB_get_partial_blob_column_id(const SB_BUFFER* block);
GX_API int32_t SB_is_empty(const SB_BUFFER* block);
GX_API int32_t SB_is_last(const SB_BUFFER* block);
GX_API int32_t SB_is_out_of_band(const SB_BUFFER* block);
// What a server tells with a block: a status in its place, or that no other follows.
GX_API int32_t SB_set_error(SB_BUFFER* block, int32_t status);
GX_API int32_t SB_set_last_buffer(SB_BUFFER* block);

GX_API int32_t SB_send_buffer(CHANLSYS* channel, SB_BUFFER* block);
// Gives the status that came in the place of a block.
GX_API int32_t SB_receive_buffer(CHANLSYS* channel, SB_BUFFER* block);

// A put that fails leaves the block as it was. Numbers and XML texts that were got in native
// packing lie in the block, at any address, until it is reset.
GX_API int32_t SB_put_row(const GX_STREAM_ROW* row, int32_t check, SB_BUFFER* block,
                          int32_t xml_trailer);
GX_API int32_t SB_get_row(SB_BUFFER* block, GX_STREAM_ROW* row);

// Mode 3 puts a whole object or its last piece, 2 another piece. A piece that doesn't fit closes
// the object with what it holds.
GX_API int32_t SB_put_blob(int32_t length, const void* data, int16_t column, uint16_t mode,
                           SB_BUFFER* block);
// Into the buffer of the record, which is malloc's and grows.
GX_API int32_t SB_get_blob(SB_BUFFER* block, const GX_STREAM_ROW* row, int16_t column,
                           GX_BLOB_INFO* blob);

// Flags of a shape column in front of a row, and with SB_HAS_COORDREF the coordinate reference:
// 176 bytes (less for old peers), length and bytes of the description.
enum { SB_HAS_COORDREF = 0x10000000 };
GX_API int32_t SB_put_coordref(const GX_STREAM_ROW* row, int32_t flags, const GX_COORDREF* coordref,
                               int32_t check, SB_BUFFER* block);
GX_API int32_t SB_get_coordref(int32_t* flags, GX_COORDREF* coordref, SB_BUFFER* block);

#endif  // KOB_BASE_PROTOCOL_ROW_BLOCK_H_
