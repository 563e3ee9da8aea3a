/*
 * Opens, fills, reads and closes an export file, and ties its columns to those of a stream's row.
 * The records themselves are coded by the GXS_kobxfile_XDR functions; here are the order of steps,
 * the state of the volume and the column map. Each row passes through use_row, which tests mode
 * and earlier failures and renews the map when the row has other columns. The volume's has_failed
 * is the shared memory of a failure: once set, further rows are refused.
 */
#include "client/files/export_file.h"

#include <algorithm>
#include <cstdio>
#include <new>
#include <utility>

#include "base/system/text.h"
#include "base/system/verify.h"
#include "client/files/external_file.h"
#include "client/trace/describe.h"

namespace kob {
namespace {

// Two columns of a file may differ in case alone: the one that has exactly the name goes first.
int32_t make_map(GXS_kobxfile* file, const GX_STREAM_ROW& row) {
  // One entry for each column of the file, with its place in the row or kNowhere.
  ColumnMap map(file->columns.size(), kNowhere);
  // Suppose the file has "Name" and "NAME" and the stream has "NAME". The first pass gives the
  // place to the second column; in the next pass "Name" finds it taken and stays at kNowhere. A
  // single pass would have given it to "Name".
  for (const bool exactly : {true, false}) {
    for (size_t i = 0; i < map.size(); ++i) {
      const GX_COLUMN_DEF& column = file->columns[i];
      const int16_t place = GXS_get_coldefs_idW(column.column_name, row.num_columns, row.columns);
      if (place == kNowhere || std::ranges::find(map, place) != map.end()) continue;
      if (exactly && view(row.columns[place].column_name) != view(column.column_name)) continue;
      // Returns before the new map is stored, so the file keeps its former one.
      if (row.columns[place].kob_type != column.kob_type) return GXE_SHAPE_TEXT_OTHER_TYPE;
      map[i] = place;
    }
  }
  file->map = std::move(map);
  // The columns are known again by their address alone; their contents aren't compared. That is
  // why the init functions clear this pointer.
  file->mapped = row.columns;
  return GXE_SUCCESS;
}

// Several streams may be defined on a file, and it may have been opened anew under them.
int32_t use_row(GXS_kobxfile* file, KBXVOLINFO::Mode mode, const GX_STREAM_ROW& row) {
  if (file->volume->mode != mode) return GXE_OUT_OF_SEQUENCE;
  if (file->volume->has_failed) return GXE_FAILED;
  return file->mapped == row.columns ? GXE_SUCCESS : make_map(file, row);
}

}  // namespace

GXS_kobxfile::GXS_kobxfile() = default;
GXS_kobxfile::~GXS_kobxfile() {
  if (volume) KBXVOLINFO_destroy(volume);
  GX_layerinfo_free(layer);
}

int32_t GXS_kobxfile_alloc(std::unique_ptr<GXS_kobxfile>* file) {
  *file = std::make_unique<GXS_kobxfile>();
  return GX_layerinfo_create(nullptr, &(*file)->layer);
}

int32_t GXS_kobxfile_set_layerinfo(GXS_kobxfile* file, const GX_LAYERINFO* layer) {
  return layer ? GX_layerinfo_duplicate(layer, file->layer) : GXE_NULL_POINTER;
}

int32_t GXS_kobxfile_set_column_defs(GXS_kobxfile* file, int16_t count,
                                     const GX_COLUMN_DEF* columns) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!columns) return GXE_NULL_POINTER;
  // Everything is checked before the assignment, so a refused list leaves the file's columns as
  // they were.
  for (int16_t i = 0; i < count; ++i)
    if (columns[i].kob_type == GX_RASTER_TYPE || columns[i].kob_type == GX_TIMESTAMP_TZ)
      return GXE_INVALID_COLUMN_TYPE;
  if (int32_t status = GXS_verify_column_def(count, columns)) return status;
  file->columns.assign(columns, columns + count);
  return GXE_SUCCESS;
}

int32_t GXS_kobxfile_create(GXS_kobxfile* file, const char* name) {
  // The name "-" stands for standard output. The file's bytes go there, so listings have to move
  // to stderr or they would end up among them.
  const bool is_standard = std::string_view(name) == "-";
  const int32_t status = is_standard ? GXE_SUCCESS : file->made.begin(name);
  // This status goes back without a message; other failures print one and become GXE_FAILED.
  if (status == GXE_EXTERNAL_FILE_EXISTS) return status;
  // Programs that list a file count on it.
  GXS_list_set_output(is_standard ? stderr : stdout);
  if (status) {
    std::printf("Unable to create file %s\n", name);
    return GXE_FAILED;
  }
  // Writes to the path that NewFile gives, not to the name asked for; finish() in
  // GXS_kobxfile_close completes the file.
  return KBXVOLINFO_create(&file->volume, is_standard ? name : file->made.path().c_str(),
                           KBXVOLINFO::kWrite);
}

int32_t GXS_kobxfile_write_schema(GXS_kobxfile* file) {
  KBXVOLINFO& volume = *file->volume;
  int32_t status = GXS_kobxfile_XDR_write_layer(volume, *file->layer);
  if (!status) status = GXS_kobxfile_XDR_write_coordref(volume, *file->layer->coordref);
  if (!status)
    status = GXS_kobxfile_XDR_write_column_defs(volume, static_cast<int16_t>(file->columns.size()),
                                                file->columns.data());
  // Brings a failure of the disk to light now, before rows are accepted.
  if (!status) status = KBXVOLINFO_flush(&volume);
  if (status) volume.has_failed = true;  // half a schema is no file
  return status;
}

int32_t GXS_kobxfile_open_read(GXS_kobxfile* file, const char* name, ExportVersion* version) {
  const std::string found = std::string_view(name) == "-" ? name : find_export_file(name);
  if (found.empty()) return GXE_EXTERNAL_FILE_NOT_FOUND;
  GXS_list_set_output(stdout);
  const int32_t status = KBXVOLINFO_create(&file->volume, found.c_str(), KBXVOLINFO::kRead);
  // A volume may be there although opening it failed, and then its version is told all the same.
  if (file->volume) *version = file->volume->version;
  return status;
}

int32_t GXS_kobxfile_read_schema(GXS_kobxfile* file) {
  KBXVOLINFO& volume = *file->volume;
  int32_t status = GXS_kobxfile_XDR_read_layer(volume, file->layer);
  if (!status) status = GXS_kobxfile_XDR_read_coordref(volume, file->layer->coordref);
  if (!status) status = GXS_kobxfile_XDR_read_column_defs(volume, &file->columns);
  return status ? GXE_INVALID_EXPORT_FILE : GXE_SUCCESS;
}

int32_t GXS_kobxfile_init_insert(GXS_kobxfile* file, const GX_STREAM_ROW& row) {
  // Another stream's columns may lie at the address of earlier ones, so the map is made anew.
  file->mapped = nullptr;
  return use_row(file, KBXVOLINFO::kWrite, row);
}
int32_t GXS_kobxfile_init_query(GXS_kobxfile* file, const GX_STREAM_ROW& row) {
  file->mapped = nullptr;
  return use_row(file, KBXVOLINFO::kRead, row);
}

// A row is written as one record, which is ended on success and dropped on failure, also when
// memory runs out halfway.
int32_t GXS_kobxfile_write_stream_row(GXS_kobxfile* file, const GX_STREAM_ROW& row) try {
  if (int32_t status = use_row(file, KBXVOLINFO::kWrite, row)) return status;
  const int32_t status = GXS_kobxfile_XDR_write_row(*file->volume, file->columns, file->map, row);
  if (!status) return KBXVOLINFO_end_record(file->volume);
  KBXVOLINFO_drop_record(file->volume);
  return status;
} catch (const std::bad_alloc&) {
  KBXVOLINFO_drop_record(file->volume);
  return GXE_OUT_OF_MEMORY;
}
int32_t GXS_kobxfile_read_stream_row(GXS_kobxfile* file, GX_STREAM_ROW* row) {
  if (int32_t status = use_row(file, KBXVOLINFO::kRead, *row)) return status;
  const int32_t status = GXS_kobxfile_XDR_read_row(*file->volume, file->columns, file->map, row);
  KBXVOLINFO& volume = *file->volume;
  if (status == GXE_FAILED)
    TqsSetReason(status, volume.has_failed  ? "the file can't be read"
                         : volume.has_ended ? "the file ends within a row: the rest is missing"
                                            : "the file is damaged");
  // After a failure the position may be in the middle of a row, so nothing more can be read. The
  // regular end of the stream isn't a failure.
  if (status && status != GXE_STREAM_FINISHED) volume.has_failed = true;
  return status;
}

int32_t GXS_kobxfile_close(std::unique_ptr<GXS_kobxfile> file) {
  // Taken out of the object so that its destructor doesn't destroy the volume a second time.
  KBXVOLINFO* volume = std::exchange(file->volume, nullptr);
  if (!volume) return GXE_SUCCESS;
  // Asked before KBXVOLINFO_destroy, since the volume is gone afterwards.
  const bool is_new = volume->mode == KBXVOLINFO::kWrite && !volume->is_standard();
  const int32_t status = KBXVOLINFO_destroy(volume);
  // The new file is finished only when the volume was closed without failure; files that were read
  // and standard output have nothing to finish.
  return status || !is_new ? status : file->made.finish();
}

}  // namespace kob
