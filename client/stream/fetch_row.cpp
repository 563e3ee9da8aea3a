// Rows that are fetched by their ids.
#include <algorithm>
#include <utility>

#include "base/protocol/row_transfer.h"
#include "base/protocol/row_writer.h"
#include "client/stream/define.h"
#include "client/trace/traced.h"

namespace kob {

// True only for the same table and the same columns in the same order: after A, B a request for B,
// A isn't a repetition, as the values would land in each other's places. A null among the wanted
// names never matches, and an empty table never does either.
bool FetchedRow::is(TextView wanted, std::span<const WChar* const> columns_wanted) const {
  return !wanted.empty() && table == wanted &&
         std::ranges::equal(names, columns_wanted, [](const Text& name, const WChar* other) {
           return other && name == other;
         });
}

// An empty table is what makes is() false, so the old names can stay: they count for nothing until
// a new table is set.
void FetchedRow::forget() {
  table.clear();
  free_row(&row);
  columns.clear();
}

// Puts the stream's row and columns aside in `fetched`, so that read_next can fill the same row
// again without a new description. It does so only for a row fetched by its id, with a table
// remembered, and of a kind that RowWriter knows.
void Stream::rest_row() {
  const bool has_row = operation == kFetchRow && row.columns;
  if (!has_row || fetched.table.empty() || !RowWriter::knows(row)) return;
  // The row put aside earlier is freed first, or its memory would be lost. The exchange then
  // leaves stream.row empty, so that each row has one owner and is freed once.
  free_row(&fetched.row);
  fetched.row = std::exchange(row, {});
  columns.swap(fetched.columns);
}

namespace {

// A row with the description of its columns in front.
int32_t read_described(Stream& stream, Request& r) {
  // Most failures of the description don't end the reading, because the row follows it on the
  // channel all the same. Only after a network error is there nothing more to read.
  const int32_t described = read_columns(stream, r, DescriptionOf::kRowById);
  if (described == GXE_NETWORK_IO) return described;
  if (stream.logfile_only) {  // no row follows
    if (described) return stream.forget_row(), described;
    stream.operation = kFetchRow;
    stream.status = kFinished;
    return GXE_SUCCESS;
  }
  if (int32_t status = described == GXE_OUT_OF_MEMORY ? described : stream.allocate_row()) {
    // The row is on its way and can't be taken: nothing that follows would be in step.
    stream.forget_row();
    // Without columns there is no place to read the row into, so the connection is given up rather
    // than left with unread bytes.
    return r.lose(status);
  }
  // The row is taken also when its shapes are in a reference that can't be made.
  const int32_t status = GXS_read_out_of_band_row(r.channel(), &stream.row, 1);
  // Only now, with the row off the channel, can it be thrown away. A failure in reading the row is
  // reported before one in its description.
  if (described) stream.forget_row();
  if (status || described)
    return status == kNoMemory ? GXE_OUT_OF_MEMORY : status ? status : described;
  stream.operation = kFetchRow;
  stream.status = kFetch;
  return GXE_SUCCESS;
}

// A row whose columns are those of the one before, in a block.
int32_t read_next(Stream& stream, Request& r) {
  // Uses the row and columns that rest_row put aside: the block is received, decoded into that
  // row, and both are moved back into the stream.
  SB_BUFFER* block = stream.block.get();
  stream.use_block_for(SB_RECEIVE);
  GX_STREAM_ROW& row = stream.fetched.row;
  if (!row.columns) return r.lose();  // the server has told nothing yet
  int32_t status = SB_receive_buffer(r.channel(), block);
  if (!status) status = SB_get_row(block, &row);
  if (status == SB_OUT_OF_BAND) status = GXS_read_out_of_band_row(r.channel(), &row, 1);
  if (status) return for_client(status);
  // Moved only after a success. A failure above leaves the row in `fetched`, which still owns it.
  stream.row = std::exchange(row, {});
  stream.columns.swap(stream.fetched.columns);
  // The columns come back with the marks of the row before, such as a binding or a reading by a
  // getter; they are cleared, so the new row starts untouched.
  for (StreamColumn& column : stream.columns) column.bind = StreamColumn::kUntouched;
  stream.operation = kFetchRow;
  stream.status = kFetch;
  stream.fetched.is_whole = true;
  return GXE_SUCCESS;
}

// Sends only the id. The server answers whether a description comes with the row, and that decides
// which of the two readers fits what is on the channel.
int32_t fetch_next(Stream& stream, Request& r, int64_t id) {
  // A reference, so that it shows the new count after the call. If reset_at and the count were
  // both 41 and the call makes the count 42, reset_at is moved to 42 too: this request alone
  // doesn't make the stream count as changed since its reset.
  const int64_t& requests = r.connection().num_requests;
  const bool has_no_settings = stream.reset_at == requests;
  int32_t is_described = 0;
  const int32_t status = r.call(Command::FetchNextRow, stream.id, id, out(&is_described));
  if (has_no_settings) stream.reset_at = requests;
  if (status) return status;
  return is_described ? read_described(stream, r) : read_next(stream, r);
}

// Chooses between the short request for a row like the last one and the full one that names table
// and columns. The full one, when it succeeds, remembers them for the next call.
int32_t fetch_by_id(GX_STREAM* handle, const WChar* table, int64_t id, int16_t count,
                    const WChar* const* columns) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    constexpr int32_t kWithNextRows = 109505;
    if (int32_t status = check_id(r, id)) return status;
    // The count must be above 0 before the cast, as a negative one would become a huge length for
    // the span.
    const bool is_next = table && columns && count > 0 &&
                         stream.fetched.is(view(table), {columns, static_cast<size_t>(count)});
    // The checks of table and columns are left out here, since the same names have passed them in
    // an earlier call.
    if (is_next && stream.is_definable()) return fetch_next(stream, r, id);
    if (int32_t status = check_rows_of(r, table, count, columns)) return status;
    if (!stream.is_definable()) return GXE_STREAM_IN_PROGRESS;
    // Forgotten before the request, and remembered again only at the end. A call that fails in
    // between can't leave names behind that don't belong to the stream's row.
    stream.fetched.forget();
    if (int32_t status = r.call(Command::FetchRow, stream.id, table, sized(id, kWideIds),
                                column_names(count, columns)))
      return status;
    if (int32_t status = read_described(stream, r)) return status;
    // Returns without remembering the names, so is() stays false and the next call sends the full
    // request again.
    if (r.needs(kWithNextRows)) return GXE_SUCCESS;
    stream.fetched.names.assign(columns, columns + count);
    stream.fetched.table = table;
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

// The other three variants end here, so a call by any of them passes this trace.
int32_t GX_stream_fetch_row64W(GX_STREAM* stream, const WChar* table, int64_t feature_id,
                               int16_t num_attributes, const WChar* const* columns) {
  return TRACED(fetch_by_id(stream, table, feature_id, num_attributes, columns), ADR(stream),
                IN(table), IN(feature_id), IN(num_attributes), IN_EACH(columns, num_attributes));
}
int32_t GX_stream_fetch_rowW(GX_STREAM* stream, const WChar* table, int32_t feature_id,
                             int16_t num_attributes, const WChar* const* columns) {
  return GX_stream_fetch_row64W(stream, table, feature_id, num_attributes, columns);
}
int32_t GX_stream_fetch_row64(GX_STREAM* stream, const char* table, int64_t feature_id,
                              int16_t num_attributes, const char* const* columns) {
  return call_wide(
      [&](auto name) {
        // The widened names must live until the call below returns, since it gets only pointers to
        // them. If widening fails, its status is returned and nothing is sent.
        const WidenedArray wide(num_attributes, columns);
        return wide.status()
                   ? wide.status()
                   : GX_stream_fetch_row64W(stream, name, feature_id, num_attributes, wide.get());
      },
      NarrowText{table, 420});
}
int32_t GX_stream_fetch_row(GX_STREAM* stream, const char* table, int32_t feature_id,
                            int16_t num_attributes, const char* const* columns) {
  return GX_stream_fetch_row64(stream, table, feature_id, num_attributes, columns);
}
