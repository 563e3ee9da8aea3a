// The columns of a stream, as the server describes them.
#ifndef KOB_CLIENT_STREAM_DEFINE_H_
#define KOB_CLIENT_STREAM_DEFINE_H_

#include "client/stream/stream.h"

namespace kob {

// Since this release statements have markers, and can be executed again.
constexpr int32_t kMarkers = 90000;

// Descriptions differ in what follows for a shape column: its entity flags, for rows that are read
// its shape flags, for a statement its spatial type; then its coordinate reference. Only that of a
// query tells of rasters. An analysis has one reference for all its shapes.
enum class DescriptionOf { kRowsToWrite, kQuery, kRowById, kStatement, kColumnsAlone, kAnalysis };

// Reads a coordinate reference off the channel. What is wrong with it is told in the end: whatever
// follows it must be read in any case.
int32_t read_coordref(CHANLSYS* channel, OwnCoordref* coordref, int32_t* problem);

// Reads the description to its end, also when something in it is wrong.
int32_t read_columns(Stream& stream, Request& r, DescriptionOf kind);
// Reads it, and the stream is defined. For rows that are written it has room for their values.
int32_t set_up_reading(Stream& stream, Request& r, DescriptionOf kind, StreamOperation operation);
int32_t set_up_writing(Stream& stream, Request& r, StreamOperation operation,
                       DescriptionOf kind = DescriptionOf::kRowsToWrite);

// The frame of all definitions: checks first, then the request, then the columns.
template <class Check, class Define>
int32_t define(GX_STREAM* handle, Check&& check, Define&& body, uint32_t kinds = kWithServer) {
  return stream_call(
      handle,
      [&](Stream& stream, Request& r) {
        if (int32_t status = check(r)) return status;
        if (!stream.is_definable()) return GXE_STREAM_IN_PROGRESS;
        return body(stream, r);
      },
      kinds);
}

int32_t check_table(const WChar* table, size_t limit);
int32_t check_columns(int16_t count, const WChar* const* columns, int32_t limit);
int32_t check_id(Request& r, int64_t id);
int32_t refuse_low_id();
int32_t check_column_count(Request& r, int16_t count);

// A list of row ids as an argument, and its check. 32-bit ids travel as wide as others.
template <class Id>
int32_t check_ids(Request& r, const Id* ids, int64_t count, int64_t least = INT64_MIN) {
  const int64_t most = r.needs(kWideIds) ? INT32_MAX : INT64_MAX;
  if (count > most) return GXE_OVERFLOW_32BIT;
  for (int64_t i = 0; i < count; ++i) {
    if (ids[i] < least) return GXE_INVALID_PARAMETER;
    if (ids[i] > most) return GXE_OVERFLOW_32BIT;
  }
  return GXE_SUCCESS;
}
template <class Id>
auto row_ids(const Id* ids, int64_t count) {
  std::vector<int64_t> wide;
  if constexpr (sizeof(Id) < 8) wide.assign(ids, ids + count);
  return sent([ids, count, wide = std::move(wide)](CHANLSYS* channel) {
    if (int32_t status = sized(count, kWideIds).write(channel)) return status;
    if constexpr (sizeof(Id) == 8) return CH_write_fid_array(channel, ids, count);
    return CH_write_fid_array(channel, wide.data(), count);
  });
}

// May the table and the columns be named in a definition that reads rows?
int32_t check_rows_of(Request& r, const WChar* table, int16_t count, const WChar* const* columns);

// The number of columns and their names, as an argument.
inline auto column_names(int16_t count, const WChar* const* columns) {
  return sent([=](CHANLSYS* channel) {
    int32_t status = CH_write_short(channel, count);
    for (int16_t i = 0; i < count && !status; ++i)
      status = CH_write_dynamic_string(channel, columns[i]);
    return status;
  });
}

// Does the column take ids that the server reserves?
bool has_reserved_ids(const GX_COLUMN_DEF& column);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_DEFINE_H_
