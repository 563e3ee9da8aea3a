// What the parts of this folder share. A file is one of these: an export file (export_file.h), or
// what the Parquet plug-in serves (parquet_plugin.h).
#ifndef KOB_CLIENT_FILES_EXTERNAL_FILE_H_
#define KOB_CLIENT_FILES_EXTERNAL_FILE_H_

#include <string>

#include "base/geometry/tq.h"
#include "base/system/text.h"
#include "kob/file.h"

namespace kob {

constexpr int32_t kExportVersion = 3;  // of export files, the only one that is written

// The value of the first pair with this key, or null.
const WChar* metadata_value(const GX_FILEINFO& file, TextView key);

// For a row without a value where null is not allowed.
inline int32_t refuse_null(const std::string& column) {
  TqsSetReason(GXE_INVALID_COLUMN_VALUE, (column + " must not be null").c_str());
  return GXE_INVALID_COLUMN_VALUE;
}

}  // namespace kob

// The place of a column, or -1. One with exactly this name comes before one that differs in case.
int16_t GXS_get_coldefs_idW(const WChar* column, int16_t count, const GX_COLUMN_DEF* columns);

// GXE_INVALID_PARAMETER below one column, else what is wrong with them. The record gets a copy.
GX_API int32_t GXS_fileinfo_set_column_defs(GX_FILEINFO* file, int16_t count,
                                            const GX_COLUMN_DEF* columns);

// For a stream that is defined on a file; GXE_INVALID_STREAM_OPERATION for others. The row is the
// stream's own.
GX_API int32_t GXS_stream_is_external_file(const GX_STREAM* stream);
GX_API int32_t GXS_stream_execute_init_file_query(GX_STREAM* stream);
GX_API int32_t GXS_stream_read_row_from_file(GX_STREAM* stream);
GX_API int32_t GXS_stream_write_row_to_file(GX_STREAM* stream);

#endif  // KOB_CLIENT_FILES_EXTERNAL_FILE_H_
