// What the functions on the records of rasters have in common.
#ifndef KOB_CLIENT_RASTER_RECORD_CHECKS_H_
#define KOB_CLIENT_RASTER_RECORD_CHECKS_H_

#include "base/system/date.h"
#include "base/system/record_tags.h"

namespace kob::raster {

// Checks the record, then the places for results.
template <class Record, class... Places>
int32_t check(const Record* record, const Places*... places) {
  if (int32_t status = record::check(record)) return status;
  return (places && ...) ? GXE_SUCCESS : GXE_NULL_POINTER;
}

// Seconds since 1970 in local time. All zero for 0 and less, which is no date.
inline int32_t put_date(int64_t seconds, GX_TM* date) {
  *date = {};
  return seconds < 1 ? GXE_SUCCESS : GXS_localtime(&seconds, date);
}

// Calls the wide twin with a text that has room for N units, its end included.
template <size_t N, class WideTwin>
int32_t call_widened(const char* text, WideTwin&& wide_twin) {
  if (!text) return GXE_NULL_POINTER;
  const std::optional<Text> wide = widen(text);
  if (!wide) return GXE_CODEPAGE_CONVERSION;
  return wide->size() < N ? wide_twin(wide->c_str()) : GXE_BUFFER_TOO_SMALL;
}

// Calls the wide twin with the names of a table, which must be shorter than `table_room`, and of a
// column.
template <class WideTwin>
int32_t call_with_names(const char* table, size_t table_room, const char* column,
                        WideTwin&& wide_twin) {
  if (!table || !column) return GXE_NULL_POINTER;
  if (!*table || std::strlen(table) >= table_room) return GXE_INVALID_PARAMETER;
  if (!*column || std::strlen(column) >= 129) return GXE_INVALID_PARAMETER;
  return call_widened<128>(column, [&](const WChar* wide_column) {
    return call_wide(wide_twin, NarrowText{table}, wide_column);
  });
}

// The classes throw what the functions of the flat interface give.
inline void throw_status(int32_t status) {
  if (status != GXE_SUCCESS) throw status;
}

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_RECORD_CHECKS_H_
