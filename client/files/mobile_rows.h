// The rows of a file on their way into a table.
#ifndef KOB_CLIENT_FILES_MOBILE_ROWS_H_
#define KOB_CLIENT_FILES_MOBILE_ROWS_H_

#include <vector>

#include "client/files/mobile_columns.h"
#include "client/shape/shape.h"
#include "client/stream/sql_question.h"
#include "kob/layer.h"

namespace kob {

int32_t create_stream(GX_CONNECTION* connection, OwnStream* stream);
// Names as the functions that define a stream take them.
std::vector<const WChar*> names_of(std::span<const GX_COLUMN_DEF> columns);

// Does the layer take shapes of this kind? They have heights and measures exactly if it has: where
// they lack them the store would tell of heights of 0.
bool takes(const GX_LAYERINFO& layer, const GX_SHAPE& shape);

// Fetches a row. One of which a value can't be had is there all the same, with the indicator
// kUnfitValue in its place.
int32_t fetch_row(GX_STREAM* query);

// What the layer of a file leaves open, by the first shape that is not empty: the types of its
// shapes, 0x40001 and that of the shape, and whether they have heights and measures.
// GXE_NO_SHAPES_SELECTED when all are. The next query of the file begins with its first row.
int32_t GXS_mmvl_detect_shape_types(GX_CONNECTION* connection, GX_FILEINFO* file,
                                    const WChar* shape_column, const GX_COORDREF* coordref,
                                    int32_t* shape_types, int32_t* has_z, int32_t* has_m);

// Gives back the values, but for shapes, and then both arrays.
void GXS_mmvl_free_bind_buffers(const GX_COLUMN_DEF* columns, int16_t count, void** values,
                                uint16_t* indicators);

// The values of the present row: a query reads them, and an insert writes them.
class BoundRow {
 public:
  BoundRow() = default;
  ~BoundRow();
  BoundRow(const BoundRow&) = delete;

  // GXE_FAILED for a column of a type that is not copied. The reference is that of all shapes, and
  // null without any.
  int32_t allocate(std::span<const GX_COLUMN_DEF> columns, const GX_COORDREF* coordref);
  // Of a column of shapes; null when the row has none.
  GX_SHAPE* shape(int column) const {
    return indicators_[column] == GX_VALUE_NULL ? nullptr : static_cast<GX_SHAPE*>(values_[column]);
  }
  void set_null(int column) { indicators_[column] = GX_VALUE_NULL; }
  // Null in the place of values that can't be had, and of days that no store has. Gives their
  // number; the first is told as the reason for GXE_INVALID_COLUMN_VALUE, with the row's.
  int clear_unfit(int64_t row);
  // To a column of a stream, by its number from 1 on.
  int32_t bind_output(GX_STREAM* query, int16_t number, int column) const;
  int32_t bind_input(GX_STREAM* insert, int16_t number, int column) const;

 private:
  std::span<const GX_COLUMN_DEF> columns_;
  std::vector<OwnShape> shapes_;
  void** values_ = nullptr;
  uint16_t* indicators_ = nullptr;
};

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_ROWS_H_
