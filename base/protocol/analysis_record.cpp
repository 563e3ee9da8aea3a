// Each record is posted as it lies in memory, and behind it what its pointers lead to. A reader
// clears the pointers at once, since they are the peer's.
#include "base/protocol/analysis_record.h"

#include "base/system/arrays.h"

using namespace kob;
using wire::ReadBlocks;
using wire::WriteBlocks;

namespace {

// It serves both as the room allocated for each name and as the limit when one is read, so the two
// can't differ.
constexpr int32_t kColumnSize = 551;  // of a name in a list of columns

// Numbers whose count the record has already.
void values(WriteBlocks& blocks, int16_t count, int32_t*& values) {
  // Three numbers go out as 12 bytes; a count of zero or less posts nothing, nor does a message
  // that has failed already.
  if (blocks.status() == GXE_SUCCESS && count > 0 &&
      !blocks.end().post(values, count * sizeof *values))
    blocks.fail(GXE_FAILED);
}
void values(ReadBlocks& blocks, int16_t count, int32_t*& values) {
  // The count came with the record, so the array can be made to measure before its numbers are
  // taken. Without an array nothing is taken.
  values = wire::new_array<int32_t>(blocks, count);
  if (values && !blocks.end().take(values, count * sizeof *values)) blocks.fail(GXE_FAILED);
}

void names(WriteBlocks& blocks, int32_t count, WChar** names) {
  blocks.posts([&](Posts& f) {
    for (int32_t i = 0; i < count && f.ok(); ++i) f.write_string(view(names[i]));
  });
}
void names(ReadBlocks& blocks, int32_t count, WChar**& names) {
  names = nullptr;
  if (blocks.status() != GXE_SUCCESS || count < 1) return;
  // A table has no more columns than a 16-bit count can tell.
  if (count > INT16_MAX) return blocks.fail(GXE_FAILED);
  // The list hangs on the record before the first name arrives, so after a failure halfway its
  // owner still finds it there to free.
  if (int32_t status = GXS_allocate_wstring_array(&names, count, kColumnSize))
    return blocks.fail(status);
  blocks.posts([&](Posts& f) {
    for (int32_t i = 0; i < count && f.ok(); ++i) f.read_string({names[i], kColumnSize});
  });
}

// The fold goes from left to right, so the texts travel in the order of the arguments, for a
// writer and a reader alike.
template <class Blocks, class... Texts>
void texts(Blocks& blocks, Texts&... texts) {
  blocks.posts([&](Posts& f) { (f.dynamic(texts), ...); });
}

// A writer has no use for the pointers. It takes them so that the same `move` can serve both
// directions.
template <class Record, class... Pointers>
void record(WriteBlocks& blocks, Record& r, Pointers&...) {
  blocks.whole(r);
}
// A `move` must list each pointer of its record here, or the reader would keep an address of the
// peer's. They are cleared even when the record did not arrive.
template <class Record, class... Pointers>
void record(ReadBlocks& blocks, Record& r, Pointers&... pointers) {
  blocks.whole(r);
  ((pointers = nullptr), ...);
}

// The order of these calls is the layout of the message. The record goes first, since the reader
// takes the counts for the rest from it.
template <class Blocks>
void move(Blocks& blocks, GX_AGGREGATELODINFO& r) {
  record(blocks, r, r.bin_types, r.stats, r.srids, r.reserved2016[0], r.reserved2016[1]);
  values(blocks, r.num_bin_types, r.bin_types);
  values(blocks, r.num_srids, r.srids);
  wire::array(blocks, r.num_stats, r.stats);
}

template <class Blocks>
void move(Blocks& blocks, GX_DBANALYSISINFO& r) {
  record(blocks, r, r.column_list, r.src_where, r.src_parameter2, r.tgt_where);
  names(blocks, r.num_columns, r.column_list);
  texts(blocks, r.src_where, r.src_parameter2, r.tgt_where);
}

template <class Blocks>
void move(Blocks& blocks, GX_DBCALCULATEFIELDINFO& r) {
  record(blocks, r, r.tgt_where, r.logfile, r.expression, r.join_where);
  texts(blocks, r.tgt_where, r.logfile, r.expression);
  // The reader tests the field that it has just received, so both sides agree on whether this text
  // follows. Otherwise the reader's pointer stays null.
  if (r.calculation_type == 1) texts(blocks, r.join_where);
}

template <class Blocks>
void move(Blocks& blocks, GX_DBSPATIALJOININFO& r) {
  record(blocks, r, r.tgt_column_list, r.tgt_where, r.join_columns, r.join_where);
  names(blocks, r.num_tgt_columns, r.tgt_column_list);
  texts(blocks, r.tgt_where);
  wire::array(blocks, r.num_join_columns, r.join_columns);
  texts(blocks, r.join_where);
}

// The record is shown before it is sent, so one that fails on the way is shown too. The cast is
// there because `move` also has to fill records for a reader.
template <class Record>
int32_t write(CHANLSYS* channel, const Record* r, Item item) {
  show_write(channel, item, r);
  return wire::in_process_only<WriteBlocks>(
      channel, [&](WriteBlocks& blocks) { move(blocks, const_cast<Record&>(*r)); });
}

template <class Record>
int32_t read(CHANLSYS* channel, Record* r, Item item) {
  // The status goes to show_read as well, which shows nothing of a record that came only in part.
  const int32_t status =
      wire::in_process_only<ReadBlocks>(channel, [&](ReadBlocks& blocks) { move(blocks, *r); });
  show_read(channel, status, item, r);
  return status;
}

}  // namespace

#define KOB_ANALYSIS_RECORD(name, Record, item)                      \
  int32_t CH_write_##name(CHANLSYS* channel, const Record* record) { \
    return write(channel, record, item);                             \
  }                                                                  \
  int32_t CH_read_##name(CHANLSYS* channel, Record* record) {        \
    return read(channel, record, item);                              \
  }

KOB_ANALYSIS_RECORD(aggregate_lod, GX_AGGREGATELODINFO, Item::kAggregateLod)
KOB_ANALYSIS_RECORD(dbanalysis_info, GX_DBANALYSISINFO, Item::kDbanalysisInfo)
KOB_ANALYSIS_RECORD(dbcalculatefield_info, GX_DBCALCULATEFIELDINFO, Item::kDbcalculatefieldInfo)
KOB_ANALYSIS_RECORD(dbspatialjoin_info, GX_DBSPATIALJOININFO, Item::kDbspatialjoinInfo)
