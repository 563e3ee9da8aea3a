// The columns of a stream, as the server describes them.
#ifndef KOB_CLIENT_STREAM_DEFINE_H_
#define KOB_CLIENT_STREAM_DEFINE_H_

#include "client/stream/stream.h"

namespace kob {

// Descriptions differ in what follows for a shape column: its entity flags, for rows that are read
// its shape flags, for a statement its spatial type; then its coordinate reference.
enum class DescriptionOf { kRowsToWrite, kQuery, kRowById, kStatement };

// Reads the description to its end, also when something in it is wrong.
int32_t read_columns(Stream& stream, Request& r, DescriptionOf kind);

std::vector<GX_INPUT_DESC> parameter_descriptions(const Stream& stream);
int32_t write_parameter_descriptions(CHANLSYS* channel, const Stream& stream);

// May the table and the columns be named in a definition that reads rows?
int32_t check_rows_of(Request& r, const WChar* table, int16_t count, const WChar* const* columns);

// Their number and the names, as an argument.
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
