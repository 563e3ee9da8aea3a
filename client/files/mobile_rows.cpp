/*
 * Carries rows from a file's query to an insert through one set of buffers, and decides which
 * shapes and values may pass. BoundRow allocates a buffer and an indicator for each column and
 * binds both streams to them, so a fetched row can be inserted without being copied in between.
 * The order is allocate, bind, then for each row fetch_row, clear_unfit and the insert. The shape
 * checks here serve the spatial index as well as the copy, which keeps the two in step about which
 * rows exist.
 */
#include "client/files/mobile_rows.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/row_values.h"
#include "base/system/date.h"
#include "base/system/text.h"
#include "client/shape/shape.h"
#include "client/stream/input_shape.h"

namespace kob {
namespace {

// The size of a value as streams read and write it; 0 for a type that is not copied.
size_t size_of(const GX_COLUMN_DEF& column) {
  switch (column.kob_type) {
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      // One more unit for the terminator: a size of 10 takes 22 bytes, as WChar has two.
      return (static_cast<size_t>(column.size) + 1) * sizeof(WChar);
    case GX_UUID_TYPE:
      return 39 * sizeof(WChar);
    default:
      return fixed_size(column.kob_type);
  }
}

// The server would refuse the row, and with it the copy. Files count days up to the year 290,000,
// and Spark writes such where somebody meant "for ever".
bool is_far_off(const GX_COLUMN_DEF& column, const void* value) {
  if (column.kob_type == GX_TIMESTAMP_TZ)
    return !GXS_timestamptz_is_valid(static_cast<const GX_DBTIMESTAMPTZINFO*>(value));
  if (column.kob_type != GX_DATE_TYPE) return false;
  constexpr double kFirst = -2415018.5, kEnd = 2958466;  // Julian day 0, and the year 10,000
  double date;
  std::memcpy(&date, value, sizeof date);
  // The whole part is the day and the fraction counts forward from it, even before day 0: -1.25 is
  // a quarter into day -1, thus -0.75.
  const double day = std::trunc(date), moment = day + std::fabs(date - day);
  // Put as "not inside", so that a NaN, which fails both comparisons, is far off too.
  return !(moment >= kFirst && moment < kEnd);
}

}  // namespace

int32_t create_stream(GX_CONNECTION* connection, OwnStream* stream) {
  GX_STREAM* made = nullptr;
  const int32_t status = GX_stream_create(connection, &made);
  stream->reset(made);
  return status;
}

// The pointers lead into the columns' own names, so the columns must outlive the result.
std::vector<const WChar*> names_of(std::span<const GX_COLUMN_DEF> columns) {
  std::vector<const WChar*> names;
  for (const GX_COLUMN_DEF& column : columns) names.push_back(column.column_name);
  return names;
}

bool takes(const GX_LAYERINFO& layer, const GX_SHAPE& shape) {
  const bool has_z = layer.eflags & GX_3D_MASK, has_m = layer.eflags & GX_MEASURE_MASK;
  // An empty shape has no coordinates to compare, so only the check of features below applies to
  // it.
  if (shape.entity_type != GX_NIL &&
      (has_z != (shape.z != nullptr) || has_m != (shape.m != nullptr)))
    return false;
  return GXS_verify_allowable_features(nullptr, &shape, layer.eflags) == GXE_SUCCESS;
}

// The end of the rows still comes back as GXE_STREAM_FINISHED, which callers must tell from a
// failure.
int32_t fetch_row(GX_STREAM* query) {
  const int32_t status = GX_stream_fetch(query);
  return status == GXE_INVALID_COLUMN_VALUE ? GXE_SUCCESS : status;
}

int32_t GXS_mmvl_detect_shape_types(GX_CONNECTION* connection, GX_FILEINFO* file,
                                    const WChar* shape_column, const GX_COORDREF* coordref,
                                    int32_t* shape_types, int32_t* has_z, int32_t* has_m) {
  *shape_types = GX_NIL_TYPE_MASK | GX_MULTIPART_TYPE_MASK;
  *has_z = *has_m = 0;
  GX_SHAPE* made = nullptr;
  if (int32_t status = GX_shape_create(coordref, &made)) return status;
  const OwnShape shape(made);
  OwnStream query;
  uint16_t indicator = GX_VALUE_NULL;
  int32_t status = create_stream(connection, &query);
  if (!status) status = GX_stream_query_from_fileW(query.get(), file, 1, &shape_column);
  if (!status) status = GX_stream_bind_output_columnW(query.get(), 1, made, &indicator);
  if (!status) status = GX_stream_execute(query.get());
  // The break leaves status at zero, while the end of the rows or an error makes it nonzero; found
  // rests on that.
  while (!status && !(status = fetch_row(query.get())))
    if (indicator == GX_VALUE_PRESENT && made->entity_type != GX_NIL) break;
  const bool found = !status;
  if (status && status != GXE_STREAM_FINISHED) return status;
  query.reset();
  if (found) {
    *has_z = made->z != nullptr;
    *has_m = made->m != nullptr;
    const int32_t type = made->entity_type & ~GX_MULTIPART;
    // Either kind of line allows both. For other kinds the mask is the code shifted by one, so
    // that a code of 8 would give 16.
    const bool is_line = type == GX_LINE || type == GX_SIMPLE_LINE;
    *shape_types |= is_line ? GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK : type << 1;
  }
  return found ? GXE_SUCCESS : GXE_NO_SHAPES_SELECTED;
}

void GXS_mmvl_free_bind_buffers(const GX_COLUMN_DEF* columns, int16_t count, void** values,
                                uint16_t* indicators) {
  // Copes with a row that was only partly allocated: values may be null, and so may single
  // entries. Shapes are skipped because they have another owner.
  for (int16_t i = 0; values && i < count; ++i) {
    if (!values[i] || columns[i].kob_type == GX_SHAPE_TYPE) continue;
    // The buffer hangs on the record, so it has to go before the record does.
    if (is_large_object(columns[i].kob_type))
      std::free(static_cast<GX_BLOB_INFO*>(values[i])->blob_buffer);
    std::free(values[i]);
  }
  std::free(values);
  std::free(indicators);
}

BoundRow::~BoundRow() {
  // The column types are read again here, so the columns given to allocate must still exist.
  GXS_mmvl_free_bind_buffers(columns_.data(), static_cast<int16_t>(columns_.size()), values_,
                             indicators_);
}

// To be called once, before any binding. When it fails midway, the zeroed arrays let the
// destructor free just what was made.
int32_t BoundRow::allocate(std::span<const GX_COLUMN_DEF> columns, const GX_COORDREF* coordref) {
  columns_ = columns;
  values_ = static_cast<void**>(std::calloc(columns.size(), sizeof(void*)));
  indicators_ = static_cast<uint16_t*>(std::calloc(columns.size(), sizeof(uint16_t)));
  if (!values_ || !indicators_) return GXE_OUT_OF_MEMORY;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].kob_type == GX_SHAPE_TYPE) {
      GX_SHAPE* made = nullptr;
      if (int32_t status = GX_shape_create(coordref, &made)) return status;
      shapes_.emplace_back(made);
      // Only borrowed: shapes_ owns the shape and frees it.
      values_[i] = made;
      continue;
    }
    const size_t size = size_of(columns[i]);
    if (!size) return GXE_FAILED;
    values_[i] = std::calloc(1, size);
    if (!values_[i]) return GXE_OUT_OF_MEMORY;
    if (columns[i].kob_type == GX_TIMESTAMP_TZ) std::memcpy(values_[i], "TtZ", 4);
  }
  return GXE_SUCCESS;
}

int BoundRow::clear_unfit(int64_t row) {
  int cleared = 0;
  for (size_t i = 0; i < columns_.size(); ++i) {
    // Only a present value is looked at, as the buffer of another need not hold one of this row.
    const bool is_far = indicators_[i] == GX_VALUE_PRESENT && is_far_off(columns_[i], values_[i]);
    if (indicators_[i] != kUnfitValue && !is_far) continue;
    indicators_[i] = GX_VALUE_NULL;
    // The count goes up for each cleared value, but a reason is set only if the first one is a
    // far-off day. An unfit value followed by such a day gives 2 and leaves the file's reason in
    // place.
    if (cleared++ || !is_far) continue;  // the file has told why the others can't be had
    const std::string column = narrow(view(columns_[i].column_name)).value_or("");
    TqsSetReason(
        GXE_INVALID_COLUMN_VALUE,
        ("row " + std::to_string(row) + ", " + column + ": a day that no store has").c_str());
  }
  return cleared;
}

int32_t BoundRow::bind_output(GX_STREAM* query, int16_t number, int column) const {
  // The stream gets the addresses of the buffers, so this object must stay alive while the stream
  // uses them.
  return GX_stream_bind_output_columnW(query, number, values_[column], &indicators_[column]);
}
int32_t BoundRow::bind_input(GX_STREAM* insert, int16_t number, int column) const {
  return GX_stream_bind_input_columnW(insert, number, values_[column], &indicators_[column]);
}

}  // namespace kob
