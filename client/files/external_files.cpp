// Files outside the store, whatever their type: making, opening, describing, closing.
#include <memory>

#include "base/system/arrays.h"
#include "base/system/empty_list.h"
#include "base/system/path.h"
#include "base/system/record_tags.h"
#include "base/system/verify.h"
#include "client/connection/record_list.h"
#include "client/files/export_file.h"
#include "client/files/external_file.h"
#include "client/files/mobile_store.h"
#include "client/files/parquet_plugin.h"
#include "client/table/narrow_forms.h"
#include "client/trace/traced.h"
#include "client/trace/value_texts.h"

namespace kob {
namespace {

constexpr int32_t kExport = GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT,
                  kParquet = GX_FILEINFO_OBJECT_TYPE_PARQUET;
bool is_of_plugin(const GX_FILEINFO& file) {
  return file.file_type >= kParquet && file.file_type <= 6;
}

// For what nobody serves: types 2 and 3 are known, others are none.
int32_t refuse_type(const GX_FILEINFO& file) {
  return file.file_type == GX_FILEINFO_OBJECT_TYPE_QUILLFORM ||
                 file.file_type == GX_FILEINFO_OBJECT_TYPE_COVERAGE
             ? GXE_NOT_IMPLEMENTED
             : GXE_INVALID_FILEINFO_TYPE;
}

int32_t check(const GX_FILEINFO* file) {
  const int32_t status = record::check(file);
  return status || !file->name[0] ? GXE_BAD_FILEINFO : GXE_SUCCESS;
}

int32_t narrow_name(const GX_FILEINFO& file, std::string* name) {
  const auto bytes = narrow(view(file.name));
  if (!bytes) return GXE_CODEPAGE_CONVERSION;
  *name = *bytes;
  return GXE_SUCCESS;
}

// --- Export files ---

int32_t create_export(GX_FILEINFO* file) {
  std::string name;
  if (int32_t status = narrow_name(*file, &name)) return status;
  for (int16_t i = 0; i < file->num_columns; ++i)
    file->column_defs[i].row_id_type = GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE;
  std::unique_ptr<GXS_kobxfile> made;
  int32_t status = GXS_kobxfile_alloc(&made);
  if (!status) status = GXS_kobxfile_set_layerinfo(made.get(), &file->layer);
  if (!status)
    status = GXS_kobxfile_set_column_defs(made.get(), file->num_columns, file->column_defs);
  if (!status) status = GXS_kobxfile_create(made.get(), name.c_str());
  if (!status) status = GXS_kobxfile_write_schema(made.get());
  if (status) return status;
  file->file_version = kExportVersion;
  file->extfile_handle = made.release();
  return GXE_SUCCESS;
}

int32_t refuse_version(const ExportVersion& version) {
  if (version.major >= 8) {
    std::fprintf(stderr, "KOBX %d.x exportfile is not supported. \n", version.major);
  } else if (version.major == 2) {
    std::fprintf(stderr, "KOBX 2.x exportfile is not supported. \n");
  } else {
    return GXE_BAD_FILEINFO;
  }
  return GXE_NO_EXPORT_FILES;
}

int32_t keep_columns(GX_FILEINFO* file, int16_t count, const GX_COLUMN_DEF* columns) {
  GX_COLUMN_DEF* copy = nullptr;
  int16_t copied = 0;
  if (count > 0)
    if (int32_t status = GXS_column_def_duplicate(count, columns, &copied, &copy)) return status;
  std::free(file->column_defs);
  file->column_defs = copy;
  file->num_columns = copied;
  return GXE_SUCCESS;
}

// The record tells from now on what the file holds, rasters among it, which no new file can have.
int32_t take_schema(GX_FILEINFO* file, const GXS_kobxfile& opened) {
  if (int32_t status = GX_layerinfo_duplicate(opened.layer, &file->layer)) return status;
  file->lyr_eflags = static_cast<int32_t>(opened.layer->eflags);
  GXS_decode_eflags(file->lyr_eflags, file->feat_class);
  return keep_columns(file, static_cast<int16_t>(opened.columns.size()), opened.columns.data());
}

int32_t open_export(GX_FILEINFO* file) {
  std::string name;
  if (int32_t status = narrow_name(*file, &name)) return status;
  std::unique_ptr<GXS_kobxfile> opened;
  ExportVersion version;
  if (int32_t status = GXS_kobxfile_alloc(&opened)) return status;
  const int32_t status = GXS_kobxfile_open_read(opened.get(), name.c_str(), &version);
  if (version.major) file->file_version = version.major;
  if (status) return status;
  if (version.major != kExportVersion) return refuse_version(version);
  if (int32_t failed = GXS_kobxfile_read_schema(opened.get())) return failed;
  if (int32_t failed = take_schema(file, *opened)) return failed;
  file->extfile_handle = opened.release();
  return GXE_SUCCESS;
}

// --- Parquet files ---

// DuckDB would wait for whoever writes to a pipe in the place of one.
int32_t check_place(const GX_FILEINFO& file) {
  std::string name;
  if (int32_t status = narrow_name(file, &name)) return status;
  return path::exists(name) && !path::is_file(name) ? GXE_FAILED : GXE_SUCCESS;
}

int32_t open_parquet(GX_FILEINFO* file) {
  const int32_t status = check_place(*file);
  return status ? status : GXS_parquetfile_open(file);
}

// --- Files of any type ---

int32_t create(GX_FILEINFO* file, int16_t count, const GX_COLUMN_DEF* columns) {
  if (int32_t status = check(file)) return status;
  if (file->extfile_handle) return GXE_OUT_OF_SEQUENCE;  // it is open
  if (count > 0)
    if (int32_t status = GXS_fileinfo_set_column_defs(file, count, columns)) return status;
  if (file->file_type == kExport) return create_export(file);
  if (!is_of_plugin(*file)) return refuse_type(*file);
  const int32_t status = GXS_parquetfile_create(file);
  if (!status) file->lyr_eflags = static_cast<int32_t>(file->layer.eflags);
  return status;
}

int32_t create(GX_FILEINFO* file, int16_t count, const GX_COLUMN_DEF_A* columns) {
  GX_COLUMN_DEF* wide = nullptr;
  if (int32_t status = check(file)) return status;
  if (count > 0 && !columns) return GXE_NULL_POINTER;
  if (count > 0)
    if (int32_t status =
            for_client(GXS_column_def_array_narrow_to_wide(nullptr, count, columns, &wide)))
      return status;
  const std::unique_ptr<GX_COLUMN_DEF, FreeMemory> owner(wide);
  return GX_file_createW(file, count, wide);
}

int32_t open(GX_FILEINFO* file) {
  if (int32_t status = check(file)) return status;
  if (file->extfile_handle) return GXE_OUT_OF_SEQUENCE;
  if (file->file_type == kExport) return open_export(file);
  if (file->file_type == kParquet) return open_parquet(file);
  return is_of_plugin(*file) ? GXE_NOT_IMPLEMENTED : refuse_type(*file);
}

// What is open goes by its handle, whatever the record is called by now.
int32_t close(GX_FILEINFO* file) {
  const bool is_open = record::is_live(file) && file->extfile_handle;
  if (int32_t status = is_open ? GXE_SUCCESS : check(file)) return status;
  if (file->file_type == kExport) {
    std::unique_ptr<GXS_kobxfile> opened(
        static_cast<GXS_kobxfile*>(std::exchange(file->extfile_handle, nullptr)));
    return opened ? GXS_kobxfile_close(std::move(opened)) : GXE_NULL_POINTER;
  }
  return is_of_plugin(*file) ? GXS_parquetfile_close(file) : refuse_type(*file);
}

int32_t exist(const GX_FILEINFO* file, int32_t* status) {
  if (!status) return 0;
  *status = check(file);
  if (*status) return 0;
  bool is_there = false;
  if (file->file_type == kExport) {
    std::string name;
    *status = narrow_name(*file, &name);
    if (*status) return 0;
    is_there = NewFile::exists(name);
  } else if (is_of_plugin(*file)) {
    is_there = GXS_parquetfile_exist(file) != 0;
  } else {
    *status = refuse_type(*file);
    return 0;
  }
  *status = is_there ? GXE_EXTERNAL_FILE_EXISTS : GXE_EXTERNAL_FILE_NOT_FOUND;
  return is_there;
}

int32_t describe(const GX_FILEINFO* file, int16_t* count, GX_COLUMN_DEF** columns) {
  empty_list(count, columns);
  if (!count || !columns) return GXE_NULL_POINTER;
  if (int32_t status = check(file)) return status;
  if (file->num_columns < 1 || !file->column_defs) return GXE_COLUMN_NOT_FOUND;
  return GXS_column_def_duplicate(file->num_columns, file->column_defs, count, columns);
}

int32_t describe(const GX_FILEINFO* file, int16_t* count, GX_COLUMN_DEF_A** columns) {
  empty_list(count, columns);
  if (!count || !columns) return GXE_NULL_POINTER;
  GX_COLUMN_DEF* wide = nullptr;
  int16_t found = 0;
  if (int32_t status = GX_file_describeW(file, &found, &wide)) return status;
  const std::unique_ptr<GX_COLUMN_DEF, FreeMemory> owner(wide);
  if (int32_t status =
          for_client(GXS_column_def_array_wide_to_narrow(nullptr, found, wide, columns)))
    return status;
  *count = found;
  return GXE_SUCCESS;
}

int32_t ask_plugin(const GX_FILEINFO* file, int64_t* answer,
                   int32_t (*ask)(const GX_FILEINFO*, int64_t*)) {
  if (int32_t status = check(file)) return status;
  if (!answer) return GXE_NULL_POINTER;
  if (file->file_type == kParquet) {
    const int32_t status = check_place(*file);
    return status ? status : ask(file, answer);
  }
  return file->file_type >= 1 && file->file_type <= 6 ? GXE_NOT_IMPLEMENTED
                                                      : GXE_INVALID_FILEINFO_TYPE;
}

int32_t copy_to_store(GX_FILEINFO* file, const WChar* destination, const WChar* table) {
  if (int32_t status = check(file)) return status;
  return file->file_type == kParquet ? GXS_fileinfo_copy_to_mmvl(file, destination, table)
                                     : GXE_UNSUPPORTED;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_fileinfo_set_column_defs(GX_FILEINFO* file, int16_t count,
                                     const GX_COLUMN_DEF* columns) {
  if (int32_t status = record::check(file)) return status;
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!columns) return GXE_NULL_POINTER;
  if (int32_t status = GXS_verify_column_def(count, columns)) return status;
  return keep_columns(file, count, columns);
}

int32_t GX_file_createW(GX_FILEINFO* fileinfo, int16_t num_columns,
                        const GX_COLUMN_DEF* column_defs) {
  return TRACED(create(fileinfo, num_columns, column_defs), IN(fileinfo), IN(num_columns),
                IN_EACH(column_defs, num_columns));
}
int32_t GX_file_create(GX_FILEINFO* fileinfo, int16_t num_columns,
                       const GX_COLUMN_DEF_A* column_defs) {
  return create(fileinfo, num_columns, column_defs);
}
int32_t GX_file_open(GX_FILEINFO* fileinfo) {
  return TRACED(open(fileinfo), IN(fileinfo));
}
int32_t GX_file_close(GX_FILEINFO* fileinfo) {
  return TRACED(close(fileinfo), IN(fileinfo));
}
int32_t GX_file_exist(const GX_FILEINFO* fileinfo, int32_t* status) {
  return TRACED(exist(fileinfo, status), IN(fileinfo), OUT(status));
}
int32_t GX_file_describeW(const GX_FILEINFO* fileinfo, int16_t* num_columns,
                          GX_COLUMN_DEF** column_defs) {
  return TRACED(describe(fileinfo, num_columns, column_defs), IN(fileinfo), OUT(num_columns),
                ADR(column_defs));
}
void GX_file_free_descriptionsW(GX_COLUMN_DEF* column_defs) {
  std::free(column_defs);
}
int32_t GX_file_describe(const GX_FILEINFO* fileinfo, int16_t* num_columns,
                         GX_COLUMN_DEF_A** column_defs) {
  return describe(fileinfo, num_columns, column_defs);
}
void GX_file_free_descriptions(GX_COLUMN_DEF_A* column_defs) {
  std::free(column_defs);
}
int32_t GX_file_get_row_count(const GX_FILEINFO* fileinfo, int64_t* row_count) {
  return TRACED(ask_plugin(fileinfo, row_count, GXS_parquetfile_get_row_count), IN(fileinfo),
                OUT(row_count));
}
int32_t GX_file_get_data_size(const GX_FILEINFO* fileinfo, int64_t* uncompressed_size) {
  return TRACED(ask_plugin(fileinfo, uncompressed_size, GXS_parquetfile_get_data_size),
                IN(fileinfo), OUT(uncompressed_size));
}
int32_t GX_fileinfo_copy_to_mmvl(GX_FILEINFO* fileinfo, const WChar* destination_path,
                                 const WChar* table_name) {
  return TRACED(copy_to_store(fileinfo, destination_path, table_name), IN(fileinfo),
                IN(destination_path), IN(table_name));
}
