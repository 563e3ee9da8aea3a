// Values of a row that cross a channel by themselves: rows too large for a block, the values bound
// to a statement, and large objects; and the storage of the rows that streams fill.
//
// All give 0, GXE_NETWORK_IO when the channel failed, GXE_STREAM_NOT_FOUND for a column type that
// can't travel, or -999.
#ifndef KOB_BASE_PROTOCOL_ROW_TRANSFER_H_
#define KOB_BASE_PROTOCOL_ROW_TRANSFER_H_

#include "base/protocol/channel.h"
#include "kob/stream.h"

// A buffer for each column, in which its value arrives. Large objects get room for `blob_size`
// bytes at once. What the row held before is freed.
GX_API int32_t GXS_allocate_row_pointers(GX_STREAM_ROW* row, int32_t blob_size);
GX_API void GXS_free_row_pointers(GX_STREAM_ROW* row);
GX_API int32_t GXS_allocate_parameter_pointers(GX_STREAM_ROW* row);
GX_API void GXS_free_parameter_pointers(GX_STREAM_ROW* row);

// Indicators, masks and values as items of their own. The writer gives SB_OBJECTS_FOLLOW when large
// objects with a value are to be sent next. GXE_OVERFLOW_32BIT: a shape's id is too large for the
// peer.
GX_API int32_t GXS_write_out_of_band_row(CHANLSYS* channel, const GX_STREAM_ROW* row,
                                         int32_t xml_trailer);
// With `use_buffers` the values go to the row's own buffers, else where its pointers say.
GX_API int32_t GXS_read_out_of_band_row(CHANLSYS* channel, GX_STREAM_ROW* row, int32_t use_buffers);

// The values of a statement's markers: an indicator and, when it says so, the value.
GX_API int32_t GXS_write_parameter_data(CHANLSYS* channel, const GX_STREAM_ROW* row);
GX_API int32_t GXS_read_parameter_data(CHANLSYS* channel, GX_STREAM_ROW* row);

// A large object in segments of at most 60,000 bytes. The reader puts them behind what the record
// holds already (blob_length). Its buffer grows, unless the caller says that it has the room; with
// a file the bytes go there (GXE_FILE_IO when it takes no more), with `discard` nowhere.
GX_API int32_t GXS_write_direct_blob(CHANLSYS* channel, const GX_BLOB_INFO* blob);
GX_API int32_t GXS_read_direct_blob(CHANLSYS* channel, int32_t has_room, int32_t discard,
                                    int32_t file, GX_BLOB_INFO* blob);

namespace kob {
// How a stream writes, as SetWriteMode says. Rows in blocks that lose their reserved ids to others
// may get new ones, until the client has told one to its caller: other servers take that for 1.
enum WriteMode : int32_t { kRowByRow = 0, kBlocks = 1, kBlocksWithToldIds = 2 };
// The same command behind a rollback: so many rows wait in the client's block. They go with what
// was undone, and have had their numbers. GXE_NEEDS_TRANSACTION when there was nothing to undo:
// then they are wanted. Other servers take it for 1.
constexpr int32_t behind_rollback(int32_t rows) {
  return -1 - rows;
}
constexpr int32_t rows_behind_rollback(int32_t mode) {
  return -1 - mode;
}

// Can a marker have a value of this type?
bool is_parameter_type(int32_t type);
}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_ROW_TRANSFER_H_
