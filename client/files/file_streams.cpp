// Rows into files and out of them, by the usual calls of streams.
#include <algorithm>

#include "base/system/record_tags.h"
#include "base/system/wide_string.h"
#include "client/files/export_file.h"
#include "client/files/external_file.h"
#include "client/files/parquet_plugin.h"
#include "client/stream/define.h"
#include "client/stream/driver_rows.h"
#include "client/stream/file_rows.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

constexpr int32_t kExport = GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT,
                  kParquet = GX_FILEINFO_OBJECT_TYPE_PARQUET;

// --- Definitions ---

int32_t check_names(int16_t count, const WChar* const* columns) {
  constexpr size_t kLongest = 128;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!columns) return GXE_NULL_POINTER;
  for (int16_t i = 0; i < count; ++i) {
    if (!columns[i]) return GXE_NULL_POINTER;
    if (!*columns[i] || view(columns[i]).size() > kLongest) return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

int32_t take_columns(Stream& stream, const GX_FILEINFO& file, int16_t count,
                     const WChar* const* names, bool in_any_case) {
  stream.forget_row();
  stream.row.columns = static_cast<GX_COLUMN_DEF*>(std::calloc(count, sizeof(GX_COLUMN_DEF)));
  stream.row.entity_flags = static_cast<uint32_t*>(std::calloc(count, sizeof(uint32_t)));
  if (!stream.row.columns || !stream.row.entity_flags) return GXE_OUT_OF_MEMORY;
  stream.columns.resize(count);
  stream.row.num_columns = count;
  for (int16_t i = 0; i < count; ++i) {
    const int16_t place = GXS_get_coldefs_idW(names[i], file.num_columns, file.column_defs);
    if (place < 0) return GXE_COLUMN_NOT_FOUND;
    const GX_COLUMN_DEF* column = &file.column_defs[place];
    if (!in_any_case && view(column->column_name) != view(names[i])) return GXE_COLUMN_NOT_FOUND;
    stream.row.columns[i] = *column;
    stream.row.columns[i].row_id_type = GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE;
    if (column->kob_type != GX_SHAPE_TYPE) continue;
    if (int32_t status = take_layer(file.layer, &stream.row.entity_flags[i], &stream.columns[i]))
      return status;
  }
  return GXE_SUCCESS;
}

GXS_kobxfile* export_of(const GX_FILEINFO& file) {
  return static_cast<GXS_kobxfile*>(file.extfile_handle);
}

int32_t begin_insert(Stream& stream, const GX_FILEINFO& file) {
  if (int32_t status = stream.allocate_row()) return status;
  if (file.file_type == kExport)
    return export_of(file) ? GXS_kobxfile_init_insert(export_of(file), stream.row)
                           : GXE_OUT_OF_SEQUENCE;
  return file.file_type >= kParquet && file.file_type <= 6 ? GXE_SUCCESS
                                                           : GXE_INVALID_FILEINFO_TYPE;
}

int32_t define_on(GX_STREAM* handle, GX_FILEINFO* file, int16_t count, const WChar* const* names,
                  StreamOperation operation) {
  const auto check = [&](Request&) -> int32_t {
    if (record::check(file) || !file->name[0]) return GXE_BAD_FILEINFO;
    return check_names(count, names);
  };
  return define(
      handle, check,
      [&](Stream& stream, Request&) {
        const bool reads = operation == kFileQuery;
        int32_t status = take_columns(stream, *file, count, names, reads);
        if (!status && !reads) status = begin_insert(stream, *file);
        if (status) {
          stream.forget_row();
          return status;
        }
        stream.file = file;
        stream.registration_id = 0;
        stream.ids_left = 0;
        stream.operation = operation;
        stream.status = kInitialize;
        return int32_t{GXE_SUCCESS};
      },
      kAnyConnection);
}

template <class Twin>
int32_t with_wide_names(GX_STREAM* stream, GX_FILEINFO* file, int16_t count,
                        const char* const* names, Twin&& wide_twin) try {
  if (count < 1) return GXE_INVALID_PARAMETER;
  const WidenedArray wide(count, names);
  return wide.status() ? wide.status() : wide_twin(stream, file, count, wide.get());
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

// --- Rows ---

// The file may have been closed under the stream.
int32_t check_open(const GX_FILEINFO* file) {
  if (!record::is_live(file)) return GXE_INVALID_STREAM_OPERATION;
  return file->file_type == kExport && !file->extfile_handle ? GXE_OUT_OF_SEQUENCE : GXE_SUCCESS;
}

int32_t begin_query(Stream& stream) {
  GX_FILEINFO& file = *stream.file;
  if (int32_t status = check_open(&file)) return status;
  if (file.file_type == kExport) return GXS_kobxfile_init_query(export_of(file), stream.row);
  return file.file_type == kParquet ? GXS_parquetfile_init_stream_row_for_read(&file, &stream.row)
                                    : GXE_INVALID_FILEINFO_TYPE;
}

int32_t read_row(Stream& stream) {
  GX_FILEINFO& file = *stream.file;
  if (int32_t status = check_open(&file)) return status;
  if (file.file_type == kExport) return GXS_kobxfile_read_stream_row(export_of(file), &stream.row);
  return file.file_type == kParquet ? GXS_parquetfile_read_stream_row(&file, &stream.row)
                                    : GXE_INVALID_FILEINFO_TYPE;
}

int32_t write_row(Stream& stream) {
  GX_FILEINFO& file = *stream.file;
  if (int32_t status = check_open(&file)) return status;
  return file.file_type == kExport ? GXS_kobxfile_write_stream_row(export_of(file), stream.row)
                                   : GXS_parquetfile_write_stream_row(&file, &stream.row);
}

constexpr FileRows kFileRows{begin_query, read_row, write_row};
const bool rows_are_set = [] {
  file_rows = &kFileRows;
  return true;
}();

template <class Call>
int32_t on_file(const GX_STREAM* handle, Call&& call) {
  Stream* stream = find_stream(handle);
  if (!stream) return GXE_STREAM_NOT_FOUND;
  return stream->file ? call(*stream) : GXE_INVALID_STREAM_OPERATION;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_stream_is_external_file(const GX_STREAM* stream) {
  const Stream* state = find_stream(stream);
  return state && record::is_live(state->file);
}
int32_t GXS_stream_execute_init_file_query(GX_STREAM* stream) {
  return on_file(stream, begin_query);
}
int32_t GXS_stream_read_row_from_file(GX_STREAM* stream) {
  return on_file(stream, read_row);
}
int32_t GXS_stream_write_row_to_file(GX_STREAM* stream) {
  return on_file(stream, write_row);
}

int32_t GX_stream_insert_into_fileW(GX_STREAM* stream, GX_FILEINFO* fileinfo,
                                    int16_t num_attributes, const WChar* const* columns) {
  return TRACED(define_on(stream, fileinfo, num_attributes, columns, kInsertRow), ADR(stream),
                IN(fileinfo), IN(num_attributes), IN_EACH(columns, num_attributes));
}
int32_t GX_stream_insert_into_file(GX_STREAM* stream, GX_FILEINFO* fileinfo, int16_t num_attributes,
                                   const char* const* columns) {
  return with_wide_names(stream, fileinfo, num_attributes, columns, GX_stream_insert_into_fileW);
}
int32_t GX_stream_query_from_fileW(GX_STREAM* stream, GX_FILEINFO* fileinfo, int16_t num_attributes,
                                   const WChar* const* columns) {
  return TRACED(define_on(stream, fileinfo, num_attributes, columns, kFileQuery), ADR(stream),
                IN(fileinfo), IN(num_attributes), IN_EACH(columns, num_attributes));
}
int32_t GX_stream_query_from_file(GX_STREAM* stream, GX_FILEINFO* fileinfo, int16_t num_attributes,
                                  const char* const* columns) {
  return with_wide_names(stream, fileinfo, num_attributes, columns, GX_stream_query_from_fileW);
}
