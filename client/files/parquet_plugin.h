// Parquet files, which a library of its own serves: zuruvovori.so. It is looked for where the
// server libraries are, when the first file is made, opened or asked for.
//
// Without it create and open give GXE_FAILED, exist gives 0, and the others GXE_OUT_OF_SEQUENCE.
#ifndef KOB_CLIENT_FILES_PARQUET_PLUGIN_H_
#define KOB_CLIENT_FILES_PARQUET_PLUGIN_H_

#include "kob/file.h"

namespace kob {

int32_t GXS_parquetfile_exist(const GX_FILEINFO* file);
int32_t GXS_parquetfile_create(GX_FILEINFO* file);
// Fills the record's layer and columns.
int32_t GXS_parquetfile_open(GX_FILEINFO* file);
int32_t GXS_parquetfile_close(GX_FILEINFO* file);
int32_t GXS_parquetfile_write_stream_row(GX_FILEINFO* file, const GX_STREAM_ROW* row);
int32_t GXS_parquetfile_init_stream_row_for_read(GX_FILEINFO* file, GX_STREAM_ROW* row);
int32_t GXS_parquetfile_read_stream_row(GX_FILEINFO* file, GX_STREAM_ROW* row);
int32_t GXS_parquetfile_get_row_count(const GX_FILEINFO* file, int64_t* count);
int32_t GXS_parquetfile_get_data_size(const GX_FILEINFO* file, int64_t* size);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_PARQUET_PLUGIN_H_
