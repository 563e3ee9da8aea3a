/*
 * Packs rows into a block of bytes, sends and receives such blocks, and takes the rows out again,
 * natively or in XDR. For writing, SB_put_row() puts a row behind the earlier ones and keeps it
 * when it fits, SB_put_blob() adds the row's large objects piece by piece, and SB_send_buffer()
 * sends what is kept. For reading, SB_receive_buffer() fills the block, SB_get_row() takes rows
 * until the count is 0, and SB_get_blob() fetches the large objects of the row just taken. A
 * coordinate reference goes in front of its row.
 */
#include "client/protocol/row_block.h"

#include <rpc/xdr.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "client/base/system/date.h"
#include "client/base/system/mem_buffer.h"
#include "client/base/system/wide_string.h"
#include "client/protocol/coordref_record.h"
#include "client/protocol/native_fields.h"
#include "client/protocol/primitives.h"
#include "client/protocol/raster_value.h"
#include "client/protocol/row_values.h"
#include "client/protocol/row_writer.h"
#include "client/shape/feature/feature.h"
#include "kob/xml.h"
#include "platform/projection/ku.h"

using namespace kob;

namespace {

// Stands for no column; as a signed 16-bit number on the wire it is -1.
constexpr uint16_t kNoColumn = 0xFFFF;
constexpr int32_t kBadValue = GXE_NETWORK_IO;

}  // namespace

// Serves one direction at a time. When sending, bytes_used ends the rows that are kept, and `at`
// may run ahead of it; when receiving, bytes_used is what came, and `at` moves through it.
struct SB_BUFFER {
  // row_count goes up as rows are put, and down as SB_get_row() takes them.
  int32_t status = 0, bytes_used = 0, row_count = 0;
  // The column whose large object isn't finished; in a received block, the one that was cut off at
  // the end.
  uint16_t partial_column = kNoColumn;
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

  // The bytes are allocated at the first use and kept over SB_reset(). SB_init() allows a size of
  // 0, hence at least one byte.
  bool allocate() {
    if (!bytes) bytes.reset(new (std::nothrow) uint8_t[std::max(size, 1)]);
    if (!bytes) std::perror("buffer_alloc stream buffer block");
    return bytes != nullptr;
  }
  // Between threads a long block is lent: the reader copies it out of the writer's memory. To write
  // the next rows there, the writer's processor would have to get that memory back line by line,
  // which can take as long as the rows themselves. So what is lent is a copy, written as a whole.
  const uint8_t* to_lend() {
    // A block of 32768 bytes is given itself, one of 32769 as a copy. The copy has the block's
    // full size, so it serves later, longer blocks. When it can't be allocated, the block itself
    // is lent.
    constexpr int32_t kShort = 32 * 1024;  // goes through the link's own memory
    if (bytes_used <= kShort) return &bytes[0];
    if (!lent) lent.reset(new (std::nothrow) uint8_t[size]);
    return lent ? static_cast<uint8_t*>(memcpy(&lent[0], &bytes[0], bytes_used)) : &bytes[0];
  }
  int32_t room() const { return size - at; }

  // Codes items at `place` and moves it behind them. A failure leaves it.
  template <class Work>
  int32_t put(int32_t* place, Work&& work) {
    return code<NativeWriter>(place, size, XDR_ENCODE, work);
  }
  // Reading ends at bytes_used, not at the block's size, so bytes left by an earlier block are out
  // of reach.
  template <class Work>
  int32_t get(int32_t* place, Work&& work) {
    return code<NativeReader>(place, bytes_used, XDR_DECODE, work);
  }

  // A row that doesn't fit: into the next block, or into none. What was put in front of it goes
  // too.
  int32_t full() {
    // With 900 bytes of rows kept, `at` goes back to 900, and the row can be put again after a
    // send. With none, an empty block was too small already: the mark goes out with the block's
    // numbers, and no bytes follow.
    at = bytes_used;
    if (bytes_used > 0) return SB_FULL;
    out_of_band = 1;
    return SB_OUT_OF_BAND;
  }
  // Looks at the rows already kept: with a threshold of 1000, a block of 1000 bytes takes another
  // row and one of 1001 doesn't. The limit of rows is reached at equality.
  bool is_past_threshold() const { return bytes_used > flush_threshold || row_count >= row_limit; }

 private:
  // Native fields hold addresses, so the new place is measured from the start of the block. XDR
  // counts from where it was created, so its position is added to the old place.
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
    XdrFields f(&xdr);
    work(f);
    if (f.ok()) *place += static_cast<int32_t>(xdr_getpos(&xdr));
    return f.status();
  }
};

namespace {

// Runs the work of a function, whose exceptions must not reach a caller in C.
template <class Work>
int32_t guarded(Work&& work) try {
  return work();
} catch (const std::bad_alloc&) {
  return kNoMemory;
} catch (int code) {  // of a raster's objects
  // Lack of memory keeps its own status; another number, such as kNoSize from flat(), becomes a
  // bad value.
  return code == MemBuffer::kNoMemory ? kNoMemory : kBadValue;
}

// The reasons not to get from a block.
int32_t check_receive(const SB_BUFFER& block) {
  // An out-of-band row is reported before an empty block. A block without rows ends the stream
  // just when the sender marked it as the last.
  if (block.type != SB_RECEIVE) return SB_WRONG_TYPE;
  if (block.out_of_band) return SB_OUT_OF_BAND;
  if (block.row_count == 0) return block.last ? GXE_STREAM_FINISHED : int32_t{SB_USED_UP};
  return GXE_SUCCESS;
}

}  // namespace

// --- The block itself ---------------------------------------------------------------------------

int32_t SB_init(uint16_t type, int32_t flush_threshold, int32_t size, int32_t row_limit,
                int32_t packing, const CHANLSYS* channel, SB_BUFFER** block) {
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
  // From 90000 on a release is held against the server's number; below that, reaching the client's
  // is enough. Release and side are copied, so the block doesn't keep its channel.
  made->wide_ids = channel->release >= k64BitIds.server ||
                   (channel->release >= k64BitIds.client && channel->release < 90000);
  *block = made;
  return GXE_SUCCESS;
}

void SB_free(SB_BUFFER* block) {
  delete block;
}

void SB_reset(SB_BUFFER* block) {
  if (!block) return;
  // Memory, sizes, type and packing stay, so that one block serves many trips.
  block->status = block->bytes_used = block->row_count = block->last = block->out_of_band = 0;
  block->partial_column = kNoColumn;
  block->at = 0;
  block->open_object = -1;
}

int32_t SB_set_type(SB_BUFFER* block, uint16_t type) {
  if (!block || (type != SB_RECEIVE && type != SB_SEND)) return GXE_INVALID_PARAMETER;
  // A block with bytes in it is refused even for the type that it has; SB_reset() must come first.
  if (block->bytes_used) return GXE_FAILED;
  if (block->type == type) return GXE_SUCCESS;
  SB_reset(block);
  block->type = type;
  return GXE_SUCCESS;
}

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
int32_t SB_get_partial_blob_column_id(const SB_BUFFER* block) {
  // With no open column the answer is 65535, as the field is unsigned; -1 means that there is no
  // block.
  return block ? block->partial_column : -1;
}
int32_t SB_is_empty(const SB_BUFFER* block) {
  return !block || block->row_count == 0;
}
int32_t SB_is_last(const SB_BUFFER* block) {
  return block ? block->last : 1;
}
int32_t SB_is_out_of_band(const SB_BUFFER* block) {
  return block ? block->out_of_band : 0;
}

// The status goes out in place of rows: SB_send_buffer() then sends this one number, and
// SB_receive_buffer() returns it on the other side.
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

// Leaves the block as it is: without SB_reset() the next rows would go behind those already sent.
int32_t SB_send_buffer(CHANLSYS* channel, SB_BUFFER* block) {
  if (!channel || !block) return GXE_INVALID_PARAMETER;
  const Together together(channel);
  if (CH_write_long(channel, block->status)) return GXE_NETWORK_IO;
  if (block->status == GXE_SUCCESS) {
    // SB_receive_buffer() reads in this order. bytes_used is sent and not `at`, so a coordinate
    // reference still waiting for its row stays behind.
    if (CH_write_long(channel, block->bytes_used) || CH_write_long(channel, block->row_count) ||
        CH_write_short(channel, static_cast<int16_t>(block->partial_column)) ||
        CH_write_long(channel, block->last) || CH_write_long(channel, block->out_of_band))
      return GXE_NETWORK_IO;
    // The row that follows, or the next request, flushes.
    if (block->out_of_band == 1 || block->bytes_used < 1) return GXE_SUCCESS;
    const uint8_t* sent = channel->transport == CH_IN_PROCESS ? block->to_lend() : &block->bytes[0];
    if (CH_write_block(channel, sent, block->bytes_used)) return GXE_NETWORK_IO;
  }
  return CH_flush(channel) ? GXE_NETWORK_IO : GXE_SUCCESS;
}

int32_t SB_receive_buffer(CHANLSYS* channel, SB_BUFFER* block) {
  if (!channel || !block) return GXE_INVALID_PARAMETER;
  // Drops what is left of the block before. Native row values may point into these bytes, so they
  // are no longer good after this call.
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
  if (used > block->size || rows < 0) {
    close_link(channel);  // the peer would wait for ever for its bytes to be taken
    return GXE_NETWORK_IO;
  }
  block->row_count = rows;
  // The count of rows stands even when no bytes follow; check_receive() reports an out-of-band
  // block before a row is read from it.
  if (block->out_of_band == 1 || used < 1) return GXE_SUCCESS;
  if (CH_read_block(channel, &block->bytes[0], used)) {
    // Half-filled bytes hold no rows to read; bytes_used is still 0 from the reset.
    block->row_count = 0;
    return GXE_NETWORK_IO;
  }
  block->bytes_used = used;
  return GXE_SUCCESS;
}

// --- Rows into a block --------------------------------------------------------------------------

namespace {

// A single range test, which needs the numbers of the types to lie together. put_value() and
// get_value() still refuse a type that they have no case for.
bool is_column_type(int32_t type) {
  return type >= GX_INT16_TYPE && type <= GX_TIMESTAMP_TZ;
}

int32_t report_bad_type(const char* function, int32_t type) {
  std::fprintf(stderr, "%s()::Invalid data column type (%d)\n", function, type);
  return GXE_FAILED;
}
// Finds the type to report. The loop has no bound of its own, so a present value with a bad type
// must exist when this is called.
int32_t report_bad_type(const char* function, const GX_STREAM_ROW& row) {
  int16_t i = 0;
  while (row.indicators[i] != GX_VALUE_PRESENT || is_column_type(row.columns[i].kob_type)) ++i;
  return report_bad_type(function, row.columns[i].kob_type);
}

// How much room a value will take, or a little more. It decides early, and for all peers alike,
// whether a row fits; the end of the block holds in any case.
int64_t room_for(const SB_BUFFER& block, const GX_STREAM_ROW& row, int16_t column,
                 const PeerShapes& shapes, bool trailer) {
  // XDR has no item shorter than 4 bytes, so a 16-bit number takes 4 there and 2 natively.
  const bool xdr = block.packing == SB_XDR;
  const void* value = row.values[column];
  switch (row.columns[column].kob_type) {
    case GX_INT16_TYPE:
      return xdr ? 4 : 2;
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE:
      return 4;
    case GX_FLOAT64_TYPE:
    case GX_INT64_TYPE:
      return 8;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE: {
      // A missing text is a count of 0 alone. A text of 10 units takes 4 + 22 = 26 bytes natively
      // and is counted as 30; in XDR, with 4 bytes a unit, it takes 48 and is counted as 56.
      if (!value) return 4;
      const int64_t length = GXS_wstrlen(static_cast<const WChar*>(value));
      return 4 + (xdr ? 4 * length + 12 : 2 * length + 6);
    }
    case GX_DATE_TYPE:
      // In parts a date is nine numbers of 4 bytes, as code_date_in_parts() codes them.
      return (row.dates_in_parts ? 36 : 8) + (xdr ? 4 : 0);
    case GX_SHAPE_TYPE: {
      const GX_SHAPE* shape = shapes.shape(column);
      // The size comes from `shapes`, since put_shape() writes that shape and not the row's. A
      // wide id takes 4 bytes more, hence 18 and not 14.
      int64_t size = GXS_get_compressed_buffer_size(shape) + (block.wide_ids ? 18 : 14);
      if (xdr) size += 6;
      if (shape->anno) size += 4 * (view(shape->anno->text).size() + 2) + (xdr ? 4 : 0);
      return size;
    }
    case GX_RASTER_TYPE:
      return room_for_raster(*static_cast<const GX_RASTERATTR*>(value), block.release);
    case GX_XML_TYPE:
      return 4 + (xdr ? 4 : 0) +
             (value ? 4 + int64_t{static_cast<const GX_XMLDOC*>(value)->length} + (trailer ? 8 : 0)
                    : 0);
    case GX_UUID_TYPE:
      // RowWriter::room_in() takes the surplus over kUuidLength as the most that a value is
      // overcounted, so a change here must go there too.
      return 76;
    case GX_TIMESTAMP_TZ:
      return 24;
    default:
      // Large objects come later through SB_put_blob() and take no room here.
      return 0;
  }
}

// The room that all values of a row take, or GXE_FAILED for a type that there is not.
int64_t room_for(const SB_BUFFER& block, const GX_STREAM_ROW& row, const PeerShapes& shapes,
                 bool trailer) {
  // The front of the row: three columns and one mask take 3 * 2 + 4 = 10 bytes natively and 3 * 4
  // + 4 = 16 in XDR.
  int64_t total = int64_t{row.num_columns} * (block.packing == SB_XDR ? 4 : 2) + 4 * row.num_masks;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (row.indicators[i] != GX_VALUE_PRESENT) continue;
    // Tested before the value is counted, since the switch would take an unknown type for 0 bytes.
    if (!is_column_type(row.columns[i].kob_type))
      return report_bad_type("S_stream_row_calc_size", row);
    total += room_for(block, row, i, shapes, trailer);
  }
  return total;
}

// Rows are put and got by functions that are flattened: then the place in the block stays in a
// register, instead of being stored and loaded again for each number. A function that lies in
// another file must not see it, and gets a copy.
template <class Fields, class Work>
void elsewhere(Fields& f, Work&& work) {
  Fields copy = f;
  work(copy);
  f = copy;
}

template <class Fields>
void put_text(Fields& f, const WChar* text) {
  // The count includes the terminator, so an empty text is sent as 1 and a missing one as 0.
  // get_units() makes an empty text of both.
  int32_t count = text ? static_cast<int32_t>(GXS_wstrlen(text)) + 1 : 0;
  f(count);
  if constexpr (Native<Fields>) {
    f.bytes(const_cast<WChar*>(text), size_t(count) * sizeof *text);
  } else {
    for (int32_t i = 0; i < count && f.ok(); ++i) {
      int16_t unit = static_cast<int16_t>(text[i]);
      f(unit);
    }
  }
}

template <class Fields>
void get_units(Fields& f, WChar* text, int32_t count) {
  if constexpr (Native<Fields>) {
    f.bytes(text, size_t(count) * sizeof *text);
  } else {
    for (int32_t i = 0; i < count && f.ok(); ++i) {
      int16_t unit = 0;
      f(unit);
      text[i] = static_cast<WChar>(unit);
    }
  }
  // Overwrites the last unit whatever came, so the text ends. With a count of 0 this still writes
  // text[0]: the buffer needs room for at least one unit.
  text[count > 0 ? count - 1 : 0] = 0;
}

// Text into `room` units and a terminator.
template <class Fields>
void get_text(Fields& f, WChar* text, int64_t room) {
  // With room for 9 units a count of 10 passes, as the tenth is the terminator. A longer text
  // isn't cut; it fails the row.
  int32_t count = 0;
  f(count);
  if (!f.ok()) return;
  if (!text || count < 0 || count > room + 1) return f.fail(kBadValue);
  get_units(f, text, count);
}

// Text into the buffer of its column, which grows.
template <class Fields>
void get_text(Fields& f, const SB_BUFFER& block, GX_STREAM_ROW& row, int16_t column) {
  int32_t count = 0;
  f(count);
  if (!f.ok()) return;
  // A unit takes more than one byte, so a count above bytes_used can't be true. The test keeps it
  // from growing the buffer.
  if (count < 0 || count > block.bytes_used) return f.fail(kBadValue);
  if (!make_text_room(row.buffers[column], row.columns[column].size, count))
    return f.fail(kNoMemory);
  // Set after the room is made, since the buffer may have moved.
  row.values[column] = row.buffers[column];
  get_units(f, static_cast<WChar*>(row.buffers[column]), count);
}

template <class Fields>
void code_date_in_parts(Fields& f, GX_TM& date) {
  f.each(date.tm_sec, date.tm_min, date.tm_hour, date.tm_mday, date.tm_mon, date.tm_year);
  f.each(date.tm_wday, date.tm_yday, date.tm_isdst);
}

template <class Fields>
void code_timestamp(Fields& f, GX_DBTIMESTAMPTZINFO& timestamp) {
  // Natively the whole structure goes as it lies in memory, so both sides must lay it out alike.
  if constexpr (Native<Fields>) {
    f.bytes(&timestamp, sizeof timestamp);
  } else {
    f.each(timestamp.timestamp, timestamp.offset_hours, timestamp.offset_minutes);
  }
}

template <class Fields>
void code_shape_numbers(Fields& f, GX_SHAPE& shape, bool wide_ids) {
  if (wide_ids) {
    f(shape.feature_id);
  } else {
    // Passes through an unsigned number, so 3000000000 comes back as itself and not as a negative
    // id.
    uint32_t id = static_cast<uint32_t>(shape.feature_id);
    f(id);
    if (f.reading()) shape.feature_id = id;
  }
  f.each(shape.num_points, shape.entity_type);
}

template <class Fields>
void put_shape(Fields& f, const GX_SHAPE& source, bool wide_ids) {
  GX_SHAPE& shape = const_cast<GX_SHAPE&>(source);  // fields are coded either way
  int32_t size = GXS_get_compressed_buffer_size(&shape);
  if (size < 0) return f.fail(kBadValue);
  // get_shape() reads in this order. No flag tells of an annotation: the reader goes by its own
  // record, which must agree with this one.
  code_shape_numbers(f, shape, wide_ids);
  if (shape.anno) put_text(f, shape.anno->text);
  f(size);
  f.bytes(shape.compressed, size);
}

template <class T, class Fields>
void put_number(Fields& f, const void* value) {
  T number;
  memcpy(&number, value, sizeof number);  // callers' numbers may lie anywhere
  f(number);
}

template <class Fields>
void put_value(Fields& f, const SB_BUFFER& block, const GX_STREAM_ROW& row, int16_t column,
               const PeerShapes& shapes, bool trailer) {
  void* value = row.values[column];
  switch (row.columns[column].kob_type) {
    case GX_INT16_TYPE:
      return put_number<int16_t>(f, value);
    case GX_INT32_TYPE:
      return put_number<int32_t>(f, value);
    case GX_FLOAT32_TYPE:
      return put_number<float>(f, value);
    case GX_FLOAT64_TYPE:
      return put_number<double>(f, value);
    case GX_INT64_TYPE:
      return put_number<int64_t>(f, value);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return put_text(f, static_cast<const WChar*>(value));
    case GX_DATE_TYPE: {
      // Without parts the date goes as the double that it is. With parts the milliseconds are not
      // sent, and the reader puts 0 in their place.
      if (!row.dates_in_parts) return put_number<double>(f, value);
      double date;
      memcpy(&date, value, sizeof date);
      GX_TM parts{};
      int32_t milliseconds = 0;
      GXS_TmFromOleDate(date, &milliseconds, &parts);
      return code_date_in_parts(f, parts);
    }
    case GX_SHAPE_TYPE:
      return put_shape(f, *shapes.shape(column), block.wide_ids);
    case GX_RASTER_TYPE:
      return elsewhere(f, [&](Fields& fields) {
        put_raster(fields, *static_cast<const GX_RASTERATTR*>(value), block.release);
      });
    case GX_XML_TYPE: {
      const auto* document = static_cast<const GX_XMLDOC*>(value);
      int32_t length = document ? sent_length(*document, trailer) : 0;
      f(length);
      if (length > 0) f.bytes(document->text, length);
      return;
    }
    case GX_UUID_TYPE: {
      // The wide text becomes one byte a unit in a field of fixed length, so no length is sent. A
      // shorter text is filled up with zeros, a longer one is cut.
      char uuid[kUuidLength] = {};
      const auto* text = static_cast<const WChar*>(value);
      for (int32_t i = 0; i < kUuidLength && text[i]; ++i) uuid[i] = static_cast<char>(text[i]);
      return f.bytes(uuid, sizeof uuid);
    }
    case GX_TIMESTAMP_TZ: {
      auto timestamp = *static_cast<const GX_DBTIMESTAMPTZINFO*>(value);
      return code_timestamp(f, timestamp);
    }
    default:
      return f.fail(kBadValue);
  }
}

// The numbers of columns and masks aren't sent, so reader and writer must have the same ones, or
// what follows is read out of place. When reading, this fills the arrays that the const row points
// to.
template <class Fields>
void code_front(Fields& f, const GX_STREAM_ROW& row) {
  if constexpr (Native<Fields>) {
    f.bytes(row.indicators, size_t(row.num_columns) * sizeof *row.indicators);
  } else {
    for (int16_t i = 0; i < row.num_columns; ++i) f(row.indicators[i]);
  }
  for (int16_t i = 0; i < row.num_masks; ++i) f(row.masks[i]);
}

void drop_sent_rasters(const GX_STREAM_ROW& row, int32_t release) {
  for (int16_t i = 0; i < row.num_columns; ++i)
    if (row.columns[i].kob_type == GX_RASTER_TYPE && row.indicators[i] == GX_VALUE_PRESENT)
      drop_sent_objects(*static_cast<GX_RASTERATTR*>(row.values[i]), release);
}

// Whether a row fits is told by the room that it is given, which is never much more than its bytes.
// To count that takes as long as to write the row, so it is only done where the end may be near.
bool may_lack_room(const SB_BUFFER& block, int32_t start) {
  // In an empty block of 8000 bytes a row of 1000 passes without a count, and one of 1001 is
  // counted.
  return 8 * int64_t{block.at - start} > block.size - start;
}

[[gnu::flatten]] int32_t put_row(const GX_STREAM_ROW& row, bool check, SB_BUFFER& block,
                                 bool trailer) {
  // Writing and counting below use the same shapes, so they see the same sizes. A failure here
  // comes before a byte is written.
  const PeerShapes shapes(row, block.release);
  if (shapes.status() != GXE_SUCCESS) return shapes.status();
  const int32_t start = block.at;
  bool objects_follow = false, has_rasters = false;
  // Writes first and asks about room later, as the end of the block stops the fields. A large
  // object leaves nothing here but its indicator.
  const int32_t status = block.put(&block.at, [&](auto& f) {
    code_front(f, row);
    for (int16_t i = 0; i < row.num_columns && f.ok(); ++i) {
      const int32_t type = row.columns[i].kob_type;
      if (is_large_object(type)) {
        objects_follow = true;
      } else if (row.indicators[i] == GX_VALUE_PRESENT) {
        has_rasters |= type == GX_RASTER_TYPE;
        put_value(f, block, row, i, shapes, trailer);
      }
    }
  });
  if (status != GXE_SUCCESS || may_lack_room(block, start)) {
    // The room is taken from the row's start, so a reference in front is already off. GXE_FAILED
    // from the fields means that they met the end of the block; another failure goes back to the
    // caller if the count fits.
    const int64_t needed = room_for(block, row, shapes, trailer);
    if (needed < 0) return report_bad_type("SB_put_row", row);
    if (needed > block.size - start || status == GXE_FAILED) return block.full();
  }
  // The threshold is tested against the rows before this one: if it is 1000, a row of 50 bytes is
  // kept at 990 used, and the next gets SB_FULL at 1040. Moving `at` back undoes the row and a
  // reference in front of it.
  if (status != GXE_SUCCESS || (check && block.is_past_threshold())) {
    block.at = block.bytes_used;
    return status ? status : int32_t{SB_FULL};
  }
  // From here on the row is part of the block. Rasters are dropped after this point, since a row
  // that got SB_FULL is put again into another block and still needs its objects.
  block.bytes_used = block.at;
  ++block.row_count;
  // An application's value is its own, and may be bound again.
  if (has_rasters && block.side == kServerSide) drop_sent_rasters(row, block.release);
  return objects_follow ? int32_t{SB_OBJECTS_FOLLOW} : GXE_SUCCESS;
}

}  // namespace

int32_t SB_put_row(const GX_STREAM_ROW* row, int32_t check, SB_BUFFER* block, int32_t xml_trailer) {
  if (!row || !block) return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  if (!block->allocate()) return kNoMemory;
  return guarded([&] { return put_row(*row, check, *block, xml_trailer); });
}

// Looks at types and flags and at no value, so the answer holds for further rows with the same
// columns. A type added here must not be overcounted in room_for() by more than kMostMore.
bool RowWriter::knows(const GX_STREAM_ROW& row) {
  if (row.dates_in_parts) return false;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    switch (row.columns[i].kob_type) {
      case GX_INT16_TYPE:
      case GX_INT32_TYPE:
      case GX_FLOAT32_TYPE:
      case GX_FLOAT64_TYPE:
      case GX_INT64_TYPE:
      case GX_DATE_TYPE:
      case GX_STRING_TYPE:
      case GX_NSTRING_TYPE:
      case GX_UUID_TYPE:
        break;
      case GX_SHAPE_TYPE:
        if (row.entity_flags && row.entity_flags[i] & GX_ANNO_MASK) return false;
        break;
      default:
        return false;
    }
  }
  return true;
}

std::span<uint8_t> RowWriter::room_in(SB_BUFFER* block, const GX_STREAM_ROW& row) {
  // An empty span means that this block can't be written directly, or that not even the front of
  // the row fits. Apart from allocating its memory, the block isn't changed.
  if (block->packing != SB_NATIVE || !block->wide_ids ||
      !PeerShapes::reads_all_curves(block->release) || !block->allocate())
    return {};
  // room_for() counts up to so many bytes more for a value than it takes.
  constexpr int64_t kMostMore = 76 - kUuidLength;
  // Gives less than is free, so that a row which fits here would also pass the count of
  // SB_put_row(). For 10 columns that is 10 * (76 - kUuidLength) bytes less.
  const int64_t room = block->room() - kMostMore * row.num_columns;
  const int64_t front = 2 * int64_t{row.num_columns} + 4 * int64_t{row.num_masks};
  if (room < front) return {};
  return {&block->bytes[block->at], static_cast<size_t>(room)};
}

void RowWriter::finish() {
  // Keeps the row, as the end of put_row() does. Until this call the block's own place is
  // unchanged, so a row that is given up needs no undoing.
  block_->bytes_used = block_->at = static_cast<int32_t>(at_ - &block_->bytes[0]);
  ++block_->row_count;
}

// --- Rows out of a block ------------------------------------------------------------------------

namespace {

// A number stays in the block when it lies there as the machine has it.
template <class T, class Fields>
void get_number(Fields& f, GX_STREAM_ROW& row, int16_t column) {
  // Natively the value points into the block: it may be unaligned, and it lasts until the block is
  // filled again. In XDR it is decoded into the column's buffer.
  if constexpr (Native<Fields>) {
    row.values[column] = f.skip(sizeof(T));
  } else {
    row.values[column] = row.buffers[column];
    f(*static_cast<T*>(row.buffers[column]));
  }
}

template <class Fields>
void get_shape(Fields& f, const SB_BUFFER& block, GX_SHAPE& shape, uint32_t entity_flags) {
  code_shape_numbers(f, shape, block.wide_ids);
  if (shape.anno) get_text(f, shape.anno->text, std::size(shape.anno->text) - 1);
  int32_t size = 0;
  f(size);
  if (!f.ok()) return;
  if (size < 0 || size > block.bytes_used) return f.fail(kBadValue);
  // The arrays of the shape stay: they are room for the points that are uncompressed later.
  shape.envelope = {};
  // These numbers don't come with the shape. They are cleared so that those of the row before
  // aren't taken for this one's.
  shape.min_z = shape.max_z = shape.min_m = shape.max_m = 0;
  shape.area = shape.length = 0;
  shape.parametric_flags = 0;
  if (int32_t status = GXS_comp_feature_alloc_by_size(&shape, entity_flags, size))
    return f.fail(status);
  f.bytes(shape.compressed, size);
}

template <class Fields>
void get_document(Fields& f, GX_XMLDOC& document, int32_t most) {
  int32_t length = 0;
  f(length);
  if (!f.ok()) return;
  if (length < 0 || length > most) return f.fail(kBadValue);
  if constexpr (Native<Fields>) {
    // Natively the text points into the block. The capacity of 0 marks it as not owned, so that a
    // later call doesn't free or reallocate it.
    if (document.capacity > 0) std::free(document.text);
    document.capacity = 0;
    document.text = reinterpret_cast<char*>(f.skip(length));
  } else {
    // A buffer of 500 bytes serves a document of 300 and grows for one of 600.
    if (length > document.capacity) {
      void* text = std::realloc(document.capacity > 0 ? document.text : nullptr, length);
      if (!text) return f.fail(kNoMemory);
      document.text = static_cast<char*>(text);
      document.capacity = length;
    }
    f.bytes(document.text, length);
  }
  document.length = f.ok() ? length : 0;
}

template <class Fields>
void get_value(Fields& f, const SB_BUFFER& block, GX_STREAM_ROW& row, int16_t column) {
  const GX_COLUMN_DEF& definition = row.columns[column];
  void* buffer = row.buffers[column];
  // Numbers come first because natively they need no buffer. The rest must have one, which is
  // tested between the two switches.
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
      return get_number<int16_t>(f, row, column);
    case GX_INT32_TYPE:
      return get_number<int32_t>(f, row, column);
    case GX_FLOAT32_TYPE:
      return get_number<float>(f, row, column);
    case GX_FLOAT64_TYPE:
      return get_number<double>(f, row, column);
    case GX_INT64_TYPE:
      return get_number<int64_t>(f, row, column);
    case GX_DATE_TYPE:
      if (!row.dates_in_parts) return get_number<double>(f, row, column);
      break;
    default:
      break;
  }
  row.values[column] = buffer;
  if (!buffer) return f.fail(kBadValue);
  switch (definition.kob_type) {
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return get_text(f, block, row, column);
    case GX_DATE_TYPE: {
      GX_TM parts{};
      code_date_in_parts(f, parts);
      if (f.ok()) GXS_OleDateFromTm(&parts, 0, static_cast<double*>(buffer));
      return;
    }
    case GX_SHAPE_TYPE:
      return get_shape(f, block, *static_cast<GX_SHAPE*>(buffer),
                       row.entity_flags ? row.entity_flags[column] : 0);
    case GX_RASTER_TYPE:
      return elsewhere(f, [&](Fields& fields) {
        get_raster(fields, *static_cast<GX_RASTERATTR*>(buffer), block.side, block.release,
                   block.bytes_used);
      });
    case GX_XML_TYPE:
      return get_document(f, *static_cast<GX_XMLDOC*>(buffer), block.bytes_used);
    case GX_UUID_TYPE: {
      // The buffer needs kUuidLength + 1 wide units, as a terminator is added.
      char uuid[kUuidLength] = {};
      f.bytes(uuid, sizeof uuid);
      *std::copy(std::begin(uuid), std::end(uuid), static_cast<WChar*>(buffer)) = 0;
      return;
    }
    case GX_TIMESTAMP_TZ:
      return code_timestamp(f, *static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
    default:
      return f.fail(kBadValue);
  }
}

// Where the large object of a column lies, whose length is skipped with it. Objects that don't fit
// into the block are missing at its end.
template <class Fields>
void find_object(Fields& f, SB_BUFFER& block, GX_STREAM_ROW& row, int16_t column) {
  // The length is read here to check it and to step over the object. The noted place is that of
  // the length, so SB_get_blob() reads it again.
  int32_t length = 0;
  if constexpr (Native<Fields>) {
    row.values[column] = nullptr;
    if (f.at() == &block.bytes[0] + block.bytes_used) return;
    uint8_t* start = f.at();
    f(length);
    if (f.ok() && length < 0) f.fail(kBadValue);
    f.skip(length);
    if (f.ok()) row.values[column] = start;
  } else {
    block.objects[column] = -1;
    // block.at doesn't move until the whole row is read, and XDR counts from there, so the sum is
    // the place in the block.
    const int32_t place = block.at + static_cast<int32_t>(xdr_getpos(f.xdr()));
    if (place == block.bytes_used) return;
    f(length);
    // XDR fills an object up to a multiple of 4: a length of 5 skips 8 bytes. The 4 taken off the
    // room is the length itself.
    const int32_t padded = (length + 3) & ~3;
    if (f.ok() && (length < 0 || padded > block.bytes_used - place - 4 ||
                   !xdr_setpos(f.xdr(), xdr_getpos(f.xdr()) + padded)))
      f.fail(kBadValue);
    if (f.ok()) block.objects[column] = place;
  }
}

[[gnu::flatten]] int32_t get_row(SB_BUFFER& block, GX_STREAM_ROW& row) {
  // Places noted for the row before must go, or SB_get_blob() would find that row's objects.
  if (block.packing == SB_XDR) block.objects.assign(row.num_columns, -1);
  bool is_bad_type = false, has_objects = false;
  const int32_t status = block.get(&block.at, [&](auto& f) {
    code_front(f, row);
    for (int16_t i = 0; i < row.num_columns && f.ok(); ++i) {
      const int32_t type = row.columns[i].kob_type;
      if (is_large_object(type)) {
        has_objects = true;
      } else if (row.indicators[i] == GX_VALUE_PRESENT && !is_column_type(type)) {
        // Kept apart from the status, because GXE_FAILED from the fields means that the bytes
        // ended too early and becomes a bad value below.
        is_bad_type = true;
        f.fail(report_bad_type("SB_get_row", type));
      } else if (row.indicators[i] == GX_VALUE_PRESENT) {
        get_value(f, block, row, i);
      } else if (row.indicators[i] != GX_SHAPE_NOT_CARRIED) {
        // For GX_SHAPE_NOT_CARRIED this is passed over, and the pointer stays as the caller had
        // it.
        row.values[i] = nullptr;
      }
    }
    // Large objects lie behind the other values of the row, in the order of the columns, so they
    // take a second pass.
    for (int16_t i = 0; has_objects && i < row.num_columns && f.ok(); ++i) {
      if (!is_large_object(row.columns[i].kob_type)) continue;
      row.values[i] = nullptr;
      if (row.indicators[i] == GX_VALUE_PRESENT) find_object(f, block, row, i);
    }
  });
  if (is_bad_type) return GXE_FAILED;
  if (status != GXE_SUCCESS) return status == GXE_FAILED ? kBadValue : status;
  // Counted off after success alone. SB_get_blob() takes 0 as the sign that this was the block's
  // last row.
  --block.row_count;
  return GXE_SUCCESS;
}

}  // namespace

int32_t SB_get_row(SB_BUFFER* block, GX_STREAM_ROW* row) {
  if (!block || !row) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_receive(*block)) return status;
  return guarded([&] { return get_row(*block, *row); });
}

// --- Large objects ------------------------------------------------------------------------------

namespace {

// Writes the length of the open object, now that it is known.
int32_t close_object(SB_BUFFER& block) {
  // Taken before the padding: an object opened at 100 with `at` at 137 has 33 bytes, and in XDR
  // `at` then goes on to 140.
  int32_t length = block.at - block.open_object - 4;
  if (block.open_object < 0 || length < 0) return GXE_FAILED;
  if (block.packing == SB_XDR)
    while (block.at % 4 && block.at < block.size) block.bytes[block.at++] = 0;
  const int32_t status = block.put(&block.open_object, [&](auto& f) { f(length); });
  block.open_object = -1;
  return status;
}

int32_t put_object(int32_t length, const void* data, uint16_t column, bool is_last,
                   SB_BUFFER& block) {
  // A piece for the open column goes on with its object; another column starts one. After
  // SB_reset() no column is open, so the rest of a cut object starts with a new length.
  const bool is_new = column != block.partial_column;
  // In XDR the padding must fit, too.
  const int64_t padding = block.packing == SB_XDR ? -(int64_t{block.at} + length) & 3 : 0;
  // A piece goes in whole or not at all. An XDR end at 13 needs 3 bytes of padding. If a new
  // object doesn't fit, nothing changes; an open one is closed with the bytes it has, and
  // partial_column stays to tell the reader that it was cut.
  if (length + (is_new ? 4 : 0) + padding > block.room()) {
    if (is_new) return SB_FULL;
    if (int32_t status = close_object(block)) return status;
    block.bytes_used = block.at;
    return SB_FULL;
  }
  if (is_new) {
    block.partial_column = column;
    block.open_object = block.at;
    // Room for the length, which close_object() writes when the object ends or is cut.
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
  // When realloc() fails it leaves the old buffer alone, so the record still owns it.
  if (blob.blob_buffer && capacity >= needed) return true;
  void* buffer = std::realloc(blob.blob_buffer, needed);
  if (!buffer) return false;
  blob.blob_buffer = static_cast<char*>(buffer);
  return true;
}

}  // namespace

// Mode 3 ends the object, mode 2 says that more pieces follow. Objects must be put right after
// their row and in the order of its columns, since get_row() looks for them there.
int32_t SB_put_blob(int32_t length, const void* data, int16_t column, uint16_t mode,
                    SB_BUFFER* block) {
  if (!block || (mode != 2 && mode != 3) || length < 0 || (!data && length > 0))
    return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  if (!block->allocate()) return kNoMemory;
  return put_object(length, data, static_cast<uint16_t>(column), mode == 3, *block);
}

int32_t SB_get_blob(SB_BUFFER* block, const GX_STREAM_ROW* row, int16_t column,
                    GX_BLOB_INFO* blob) {
  if (!block || !row || !blob || column < 0 || column >= row->num_columns)
    return GXE_INVALID_PARAMETER;
  if (block->type != SB_RECEIVE) return SB_WRONG_TYPE;
  if (row->indicators[column] == GX_VALUE_NULL) return GXE_NULL_VALUE;
  if (!is_large_object(row->columns[column].kob_type)) return GXE_WRONG_COLUMN_TYPE;

  // On entry blob_length says how much room the buffer has. It becomes 0 so that no old bytes are
  // taken for the object after a failure.
  const int32_t capacity = std::exchange(blob->blob_length, 0);
  int32_t place = -1;
  // find_object() noted the place for the row taken last: an offset in XDR, natively an address in
  // row->values, which the caller must not have changed since.
  if (block->packing == SB_XDR) {
    if (static_cast<size_t>(column) < block->objects.size()) place = block->objects[column];
  } else if (row->values[column]) {
    place = static_cast<int32_t>(static_cast<uint8_t*>(row->values[column]) - &block->bytes[0]);
  }
  if (block->out_of_band || place < 0) return SB_NOT_IN_BLOCK;

  // Reads through a place of its own, so block->at stays at the next row and an object may be
  // fetched more than once.
  const int32_t status = block->get(&place, [&](auto& f) {
    int32_t length = 0;
    f(length);
    if (!f.ok()) return;
    if (length < 0 || length > block->bytes_used) return f.fail(kBadValue);
    if (!make_room(*blob, length, capacity)) return f.fail(kNoMemory);
    if (length == 0) memset(blob->blob_buffer, 0, 2);
    f.bytes(blob->blob_buffer, length);
    if (f.ok()) blob->blob_length = length;
  });
  if (status != GXE_SUCCESS) return status == GXE_FAILED ? kBadValue : status;
  // A cut object belongs to the last row of its block. The bytes that came are handed over with
  // their length all the same; the status tells the caller that they aren't the whole.
  const bool is_cut =
      block->row_count == 0 && static_cast<uint16_t>(column) == block->partial_column;
  return is_cut ? int32_t{SB_NOT_IN_BLOCK} : GXE_SUCCESS;
}

// --- Coordinate references ----------------------------------------------------------------------

namespace {

// The room for a description with its terminator on the reading side.
constexpr int32_t kMostDescription = 4096;

template <class Fields>
void put_coordref(Fields& f, GX_COORDREF& coordref) {
  if constexpr (Native<Fields>) {
    // Natively the structure goes with its pointers, which mean nothing to the peer;
    // get_native_numbers() puts the receiver's own or null in their place.
    f.bytes(&coordref, sizeof coordref);
  } else if (f.ok()) {
    f.check(xdr_COORDREF(f.xdr(), &coordref));
  }
  int32_t length =
      coordref.description ? static_cast<int32_t>(strlen(coordref.description)) + 1 : 0;
  // Counts the terminator, so a missing text is 0 and an empty one 1. In XDR a second count
  // without it follows: for "abc" 4, then 3, then the 3 bytes.
  f(length);
  if constexpr (Native<Fields>) {
    f.bytes(coordref.description, length);
  } else {
    uint32_t count = length > 0 ? length - 1 : 0;
    f(count);
    f.bytes(coordref.description, count);
  }
}

// The block of a reference, of which only the numbers are taken over: its objects and its text are
// pointers of the sender.
void get_native_numbers(NativeReader& f, GX_COORDREF& coordref, wire::Coordref layout) {
  // The other layouts are shorter beginnings of the structure. What they lack keeps the receiver's
  // value, since `read` starts as a copy of it.
  const size_t size = layout == wire::Coordref::kNow  ? sizeof(GX_COORDREF)
                      : layout == wire::Coordref::k91 ? offsetof(GX_COORDREF, xy_cluster_tol)
                                                      : size_t{128};
  GX_COORDREF read = coordref;
  f.bytes(&read, size);
  if (!f.ok()) return;
  // The receiver's own objects go after the read has succeeded, and before the assignment covers
  // the pointers to them.
  ku_coordsys_del(coordref.coordsys);
  ku_vertcs_del(coordref.vertcs);
  read.coordsys = nullptr;
  read.vertcs = nullptr;
  read.description = coordref.description;
  memcpy(read.tag, coordref.tag, sizeof read.tag);
  coordref = read;
}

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
  if (length < 0 || length > kMostDescription) return f.fail(kBadValue);
  // Allocated at full size whatever length came, which also covers the second count that XDR
  // brings.
  auto* text = static_cast<char*>(std::realloc(coordref.description, kMostDescription));
  if (!text) return f.fail(GXE_OUT_OF_MEMORY);
  coordref.description = text;
  text[0] = 0;
  if constexpr (!Native<Fields>) {
    uint32_t count = 0;
    f(count);
    // At 4095 bytes the terminator still fits; 4096 is refused.
    if (count >= uint32_t{kMostDescription}) return f.fail(kBadValue);
    length = static_cast<int32_t>(count) + 1;
    f.bytes(text, count);
  } else {
    f.bytes(text, length);
  }
  // With an XDR count of 3, length is 4 and text[3] ends the text. A failure leaves an empty one.
  text[f.ok() && length > 0 ? length - 1 : 0] = 0;
}

int32_t put_coordref(const GX_STREAM_ROW& row, int32_t flags, const GX_COORDREF& coordref,
                     bool check, SB_BUFFER& block) {
  // The row is counted here though it isn't written yet: a reference must share the block with the
  // row behind it, as the reader takes them one after the other.
  const PeerShapes shapes(row, block.release);
  if (shapes.status() != GXE_SUCCESS) return shapes.status();
  int64_t needed = room_for(block, row, shapes, false);
  if (needed < 0) return GXE_FAILED;
  const bool has_coordref = flags & SB_HAS_COORDREF;
  needed += 4;
  if (has_coordref) needed += 180 + (coordref.description ? strlen(coordref.description) + 1 : 0);
  if (needed > block.room()) return block.full();
  if (check && block.is_past_threshold()) return SB_FULL;
  // Moves `at` and not bytes_used: the reference is kept when SB_put_row() keeps the row behind
  // it. If that row doesn't fit, both are dropped, and the reference must be put again into the
  // next block.
  const int32_t status = block.put(&block.at, [&](auto& f) {
    f(flags);
    if (has_coordref) put_coordref(f, const_cast<GX_COORDREF&>(coordref));
  });
  return status == GXE_FAILED ? block.full() : status;
}

}  // namespace

// Call it right before SB_put_row() for the same row.
int32_t SB_put_coordref(const GX_STREAM_ROW* row, int32_t flags, const GX_COORDREF* coordref,
                        int32_t check, SB_BUFFER* block) {
  if (!row || !coordref || !block) return GXE_INVALID_PARAMETER;
  if (block->type != SB_SEND) return SB_WRONG_TYPE;
  if (!block->allocate()) return kNoMemory;
  return guarded([&] { return put_coordref(*row, flags, *coordref, check, *block); });
}

int32_t SB_get_coordref(int32_t* flags, GX_COORDREF* coordref, SB_BUFFER* block) {
  if (!flags || !coordref || !block) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_receive(*block)) return status;
  // Goes before SB_get_row() for a row that was put behind a reference. Without the flag
  // `coordref` stays as it was, and the count of rows doesn't change.
  const int32_t status = block->get(&block->at, [&](auto& f) {
    f(*flags);
    if (f.ok() && (*flags & SB_HAS_COORDREF))
      get_coordref(f, *coordref, wire::coordref_layout(block->release));
  });
  return status == GXE_FAILED ? kBadValue : status;
}
