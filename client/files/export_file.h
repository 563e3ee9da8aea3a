// An export file that is open, and its rows from and to the row of a stream.
//
//   writing: GXS_kobxfile_alloc, _set_layerinfo, _set_column_defs, _create, _write_schema, then for
//            a stream _init_insert and _write_stream_row for each row, _close
//   reading: GXS_kobxfile_alloc, _open_read, _read_schema, then for a stream _init_query and
//            _read_stream_row until GXE_STREAM_FINISHED, _close
#ifndef KOB_CLIENT_FILES_EXPORT_FILE_H_
#define KOB_CLIENT_FILES_EXPORT_FILE_H_

#include <memory>
#include <vector>

#include "client/files/export_records.h"
#include "client/files/work_folder.h"

namespace kob {

struct GXS_kobxfile {
  GXS_kobxfile();
  ~GXS_kobxfile();  // without a word on what could not be written: that is for _close
  GXS_kobxfile(const GXS_kobxfile&) = delete;

  GX_LAYERINFO* layer = nullptr;
  std::vector<GX_COLUMN_DEF> columns;
  NewFile made;  // what is written into
  KBXVOLINFO* volume = nullptr;
  ColumnMap map;                          // to the row of the stream that used the file last
  const GX_COLUMN_DEF* mapped = nullptr;  // the columns of that row
};

int32_t GXS_kobxfile_alloc(std::unique_ptr<GXS_kobxfile>* file);
int32_t GXS_kobxfile_set_layerinfo(GXS_kobxfile* file, const GX_LAYERINFO* layer);
// GXE_INVALID_COLUMN_TYPE for rasters and moments with a zone, which no export file can hold.
int32_t GXS_kobxfile_set_column_defs(GXS_kobxfile* file, int16_t count,
                                     const GX_COLUMN_DEF* columns);
// GXE_EXTERNAL_FILE_EXISTS for a file that is there. The new one is there when it is closed.
int32_t GXS_kobxfile_create(GXS_kobxfile* file, const char* name);
int32_t GXS_kobxfile_write_schema(GXS_kobxfile* file);
// Stores the version also for a file that is refused.
int32_t GXS_kobxfile_open_read(GXS_kobxfile* file, const char* name, ExportVersion* version);
int32_t GXS_kobxfile_read_schema(GXS_kobxfile* file);

// GXE_SHAPE_TEXT_OTHER_TYPE when a column of the stream has another type than that of the file,
// GXE_OUT_OF_SEQUENCE for rows into a file that is read, or out of one that is written. A row that
// is refused leaves nothing in the file. Nothing can follow half a row that was read, nor a failure
// of the disk: all further rows fail, and so does _close.
int32_t GXS_kobxfile_init_insert(GXS_kobxfile* file, const GX_STREAM_ROW& row);
int32_t GXS_kobxfile_write_stream_row(GXS_kobxfile* file, const GX_STREAM_ROW& row);
int32_t GXS_kobxfile_init_query(GXS_kobxfile* file, const GX_STREAM_ROW& row);
int32_t GXS_kobxfile_read_stream_row(GXS_kobxfile* file, GX_STREAM_ROW* row);

// Frees the file in any case, and tells whether everything has reached the disk.
int32_t GXS_kobxfile_close(std::unique_ptr<GXS_kobxfile> file);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_EXPORT_FILE_H_
