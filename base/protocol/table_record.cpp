/*
 * Moves full-text indexes, row ids, tables of branches and descriptors over a channel. Indexes go
 * item by item, row ids and tables of branches through the `near` functions, and descriptors as
 * arrays for which the reader makes the memory. Where items go one by one, a count goes ahead of
 * what it counts, so that the reader can make room in time.
 */
#include "base/protocol/table_record.h"

using namespace kob;
using wire::ReadBlocks;
using wire::WriteBlocks;

// --- Full-text indexes: a sequence of single items ----------------------------------------------

int32_t CH_write_fulltextindexinfo(CHANLSYS* channel, const GX_FULLTEXTINDEXINFO* r) {
  show_write(channel, Item::kFulltextindexinfo, r);
  int32_t status = write_string(channel, view(r->index_name));
  // A count of 0 or less goes out as it is and no names follow; `read_names` stops at the same
  // place.
  if (!status) status = CH_write_short(channel, r->num_columns);
  for (int16_t i = 0; i < r->num_columns && !status; ++i)
    status = CH_write_dynamic_string(channel, r->column_names[i]);
  if (!status) status = write_string(channel, view(r->catalog_name));
  if (!status) status = CH_write_long(channel, r->index_type);
  if (!status) status = CH_write_long(channel, r->sync_on_commit);
  return status;
}

static int32_t read_names(CHANLSYS* channel, GX_FULLTEXTINDEXINFO* r) {
  int16_t count = 0;
  // Cleared before anything is read here, so that a failure doesn't leave an array from before or
  // a count without an array.
  r->column_names = nullptr;
  r->num_columns = 0;
  if (int32_t status = CH_read_short(channel, &count)) return status;
  if (count < 1) return GXE_SUCCESS;
  // Zeroed, because reading may end in the middle: names that weren't reached are then null.
  r->column_names = static_cast<WChar**>(std::calloc(count, sizeof(WChar*)));
  if (!r->column_names) return kNoMemory;
  // Set once the array exists but before its names are read. After a failure it thus covers the
  // whole array, and nothing is freed here.
  r->num_columns = count;
  int32_t status = GXE_SUCCESS;
  for (int16_t i = 0; i < count && !status; ++i)
    status = CH_read_dynamic_string(channel, &r->column_names[i]);
  return status;
}

int32_t CH_read_fulltextindexinfo(CHANLSYS* channel, GX_FULLTEXTINDEXINFO* r) {
  int32_t status = CH_read_safe_string(channel, r->index_name, std::size(r->index_name) - 1);
  if (!status) status = read_names(channel, r);
  if (!status)
    status = CH_read_safe_string(channel, r->catalog_name, std::size(r->catalog_name) - 1);
  if (!status) status = CH_read_long(channel, &r->index_type);
  if (!status) status = CH_read_long(channel, &r->sync_on_commit);
  show_read(channel, status, Item::kFulltextindexinfo, r);
  return status;
}

// --- Row ids and tables of branches -------------------------------------------------------------

int32_t CH_read_tablerowid(CHANLSYS* channel, GX_TABLE_ROWID* row) {
  return wire::read_near(channel, Item::kTablerowid, row);
}
int32_t CH_write_tablerowid_list(CHANLSYS* channel, const GX_TABLE_ROWID* rows, int64_t count) {
  return wire::write_near_list(channel, Item::kTablerowidList, rows, count);
}
int32_t CH_read_tablerowid_list(CHANLSYS* channel, GX_TABLE_ROWID* rows, int64_t* count) {
  return wire::read_near_list(channel, Item::kTablerowidList, rows, count);
}
int32_t CH_write_mbtable(CHANLSYS* channel, const GX_MULTIBRANCHTABLE* table) {
  return wire::write_near(channel, Item::kMbtable, table);
}
int32_t CH_read_mbtable(CHANLSYS* channel, GX_MULTIBRANCHTABLE* table) {
  return wire::read_near(channel, Item::kMbtable, table);
}

// --- Descriptors --------------------------------------------------------------------------------

int32_t CH_write_stat_desc(CHANLSYS* channel, int16_t count, const GX_STAT_DESC* stats) {
  show_write(channel, Item::kStatDesc, stats, count);
  return wire::in_process_only<WriteBlocks>(
      channel, [&](WriteBlocks& blocks) { wire::array(blocks, count, stats); });
}

int32_t CH_read_stat_desc(CHANLSYS* channel, int16_t* count, GX_STAT_DESC** stats) {
  *count = 0;
  *stats = nullptr;
  // The count and the pointer are cleared by now, so a call that fails early leaves the caller an
  // empty array.
  const int32_t status = wire::in_process_only<ReadBlocks>(
      channel, [&](ReadBlocks& blocks) { wire::array(blocks, *count, *stats); });
  show_read(channel, status, Item::kStatDesc, *stats, *count);
  return status;
}

void kob::wire::inputs(XdrFields& f, int16_t& count, GX_INPUT_DESC*& inputs) {
  // Serves both directions: a writer's count goes out, a reader's comes in before new_array needs
  // it.
  f(count);
  if (f.reading()) inputs = new_array<GX_INPUT_DESC>(f, count);
  // Asks f.ok() ahead of each element, so that none is touched after a failure. A negative count
  // ends the loop at once.
  for (int16_t i = 0; i < count && f.ok(); ++i) f.each(inputs[i].kob_type, inputs[i].size);
}

int32_t CH_write_input_desc(CHANLSYS* channel, int16_t count, const GX_INPUT_DESC* inputs) {
  // `wire::inputs` also fills the arrays of readers and so takes no const. When it writes, it
  // leaves the elements as they are.
  auto* written = const_cast<GX_INPUT_DESC*>(inputs);
  show_write(channel, Item::kInputDesc, inputs, count);
  // Unlike GX_STAT_DESC, these have a form for XDR too; on another transport they go as an array
  // within the process.
  if (channel->transport == CH_XDR)
    return write_xdr(channel->xdr, [&](XdrFields& f) { wire::inputs(f, count, written); });
  return wire::in_process_only<WriteBlocks>(
      channel, [&](WriteBlocks& blocks) { wire::array(blocks, count, written); });
}

int32_t CH_read_input_desc(CHANLSYS* channel, int16_t* count, GX_INPUT_DESC** inputs) {
  *count = 0;
  *inputs = nullptr;
  const int32_t status =
      channel->transport == CH_XDR
          ? read_xdr(channel->xdr, [&](XdrFields& f) { wire::inputs(f, *count, *inputs); })
          : wire::in_process_only<ReadBlocks>(
                channel, [&](ReadBlocks& blocks) { wire::array(blocks, *count, *inputs); });
  // Comes after the transfer, when the count and the pointer have their final values.
  show_read(channel, status, Item::kInputDesc, *inputs, *count);
  return status;
}
