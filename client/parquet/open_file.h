// A Parquet file while it is open: one that is read (reader.cpp) or one that is written
// (writer.cpp).
#ifndef KOB_CLIENT_PARQUET_OPEN_FILE_H_
#define KOB_CLIENT_PARQUET_OPEN_FILE_H_

#include <memory>
#include <string>

#include "base/system/folded_name.h"
#include "kob/file.h"
#include "kob/shape.h"

namespace kob::parquet {

class OpenFile {
 public:
  virtual ~OpenFile() = default;
  virtual int32_t begin_reading(const GX_FILEINFO&, const GX_STREAM_ROW&) {
    return GXE_OUT_OF_SEQUENCE;
  }
  virtual int32_t read_row(const GX_FILEINFO&, GX_STREAM_ROW*) { return GXE_OUT_OF_SEQUENCE; }
  virtual int32_t write_row(const GX_FILEINFO&, const GX_STREAM_ROW&) {
    return GXE_OUT_OF_SEQUENCE;
  }
  virtual int32_t close() { return GXE_SUCCESS; }
};

// Fill the record with what the file has, or make a file for the record's columns.
int32_t open_reader(GX_FILEINFO* info, std::unique_ptr<OpenFile>* file);
int32_t open_writer(const GX_FILEINFO& info, std::unique_ptr<OpenFile>* file);

// The metadata that name the column with the row ids, and that with ids for all the world.
constexpr char kRowIdKey[] = "kob_row_id", kGlobalIdKey[] = "kob_global_id";

struct FreeShape {
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
};
using OwnShape = std::unique_ptr<GX_SHAPE, FreeShape>;

// As DuckDB has it: to it "Masse" and "Maße" are two, and so are "öl" and "Öl".
inline bool is_same(const WChar* name, const GX_COLUMN_DEF& column) {
  return is_same_when_folded(view(name), view(column.column_name));
}

}  // namespace kob::parquet

#endif  // KOB_CLIENT_PARQUET_OPEN_FILE_H_
