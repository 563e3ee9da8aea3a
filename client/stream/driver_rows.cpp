/*
 * Fills a stream from a driver where there is no server to ask. A prepare or a query gets a
 * description from the driver, which is copied into the stream's row and columns and leaves the
 * stream initialized, ready to be executed. After that, rows are fetched one at a time: plain
 * values are pointed to where the driver has them, shapes are copied. A large object begins with
 * the piece that lies in the fetched row, and the rest is asked for in segments, so it can be read
 * only after its row was fetched.
 */
#include "client/stream/driver_rows.h"

#include <cstring>
#include <memory>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "client/connection/coordsys_text.h"
#include "client/stream/define.h"
#include "client/stream/parameters.h"

namespace kob {
namespace {

// What a driver tells of a result. The arrays are lent; the layers they lead to stay the driver's.
struct Description {
  int32_t count = 0;
  GX_COLUMN_DEF* columns = nullptr;
  GX_LAYERINFO** layers = nullptr;  // per column, or null
  // Stays null after a layer query, which has no such output.
  int32_t* spatial_types = nullptr;
};

// A null source still makes an empty coordref, so after success the column has one in every case.
int32_t copy_coordref(const GX_COORDREF* from, OwnCoordref* copy) {
  GX_COORDREF* made = nullptr;
  if (int32_t code = TqCoordRefCreate(&made)) return GXS_map_shape_error_to_client(code);
  // Handed to its owner before anything else can fail, so that an error in the duplication does
  // not leak it.
  copy->reset(made);
  if (!from) return GXE_SUCCESS;
  if (int32_t code = TqCoordRefDuplicate(from, made)) return GXS_map_shape_error_to_client(code);
  return rebuild_copy(from, made);
}

int32_t take_columns(Stream& stream, const Description& told) {
  // num_columns has 16 bits, so 32767 columns are the most. No columns at all is a valid result,
  // and then the array may be null.
  if (told.count < 0 || told.count > INT16_MAX || (told.count > 0 && !told.columns))
    return GXE_FAILED;
  const size_t count = static_cast<size_t>(told.count);
  stream.forget_row();
  // One element more than needed, as calloc may return null for none, which would look like a lack
  // of memory. The zeros also serve as the flags of columns that have no layer.
  stream.row.columns = static_cast<GX_COLUMN_DEF*>(std::calloc(count + 1, sizeof(GX_COLUMN_DEF)));
  stream.row.entity_flags = static_cast<uint32_t*>(std::calloc(count + 1, sizeof(uint32_t)));
  if (!stream.row.columns || !stream.row.entity_flags) return GXE_OUT_OF_MEMORY;
  std::copy_n(told.columns, count, stream.row.columns);
  stream.row.num_columns = static_cast<int16_t>(count);
  stream.columns.resize(count);
  for (size_t i = 0; i < count; ++i) {
    if (stream.row.columns[i].kob_type != GX_SHAPE_TYPE || !told.layers || !told.layers[i])
      continue;
    if (told.spatial_types) stream.columns[i].spatial_type = told.spatial_types[i];
    if (int32_t status =
            take_layer(*told.layers[i], &stream.row.entity_flags[i], &stream.columns[i]))
      return status;
  }
  return GXE_SUCCESS;
}

// Copies the description and only then marks the stream as initialized. The guards come first, so
// that they cover the copy on both ways out.
int32_t finish(Stream& stream, const NoServerDriver& driver, const Description& told,
               StreamOperation operation) {
  const Lent columns(driver.link, told.columns);
  const Lent layers(driver.link, told.layers);
  const Lent types(driver.link, told.spatial_types);
  if (int32_t status = take_columns(stream, told)) {
    // The copy may have stopped halfway through the columns. They are dropped together, and
    // operation and status keep their former values.
    stream.forget_row();
    return status;
  }
  stream.operation = operation;
  // In this state run_query allocates the row's buffers, into which shapes are later copied.
  stream.status = kInitialize;
  return GXE_SUCCESS;
}

// Into the row's own record, as from a block of rows.
int32_t copy_feature(const GX_SHAPE& from, uint32_t entity_flags, GX_SHAPE* to) {
  to->feature_id = from.feature_id;
  to->num_points = from.num_points;
  to->entity_type = from.entity_type;
  // The record is used again for row after row, so what is not taken from the driver's shape is
  // cleared and nothing of the row before remains.
  to->envelope = {};
  to->min_z = to->max_z = to->min_m = to->max_m = 0;
  to->area = to->length = 0;
  to->parametric_flags = 0;
  const int32_t size = GXS_get_compressed_buffer_size(&from);
  if (int32_t status = GXS_comp_feature_alloc_by_size(to, entity_flags, size))
    return for_client(status);
  // Must follow the allocation, which makes the room. A shape without compressed bytes skips the
  // copy, as its pointer need not lead anywhere.
  if (size > 0) memcpy(to->compressed, from.compressed, size);
  return GXE_SUCCESS;
}

}  // namespace

int32_t take_layer(const GX_LAYERINFO& layer, uint32_t* entity_flags, StreamColumn* column) {
  *entity_flags = layer.eflags;
  column->shape_flags = static_cast<int32_t>(layer.options);
  if (int32_t status = copy_coordref(layer.coordref, &column->coordref)) return status;
  // The second coordref is made only where the layer's options say there is one; otherwise the
  // column's own is left alone.
  return layer.options & GX_LAYER_HAS_SECONDARY
             ? copy_coordref(layer.secondary_coordref, &column->second_coordref)
             : GXE_SUCCESS;
}

int32_t append_object(const char* bytes, int32_t length, GX_BLOB_INFO* object) {
  // Subtracting avoids an overflow in the test itself. With 2147483600 bytes held, 47 more are
  // accepted and 48 are refused.
  if (length < 0 || length > INT32_MAX - object->blob_length) return GXE_FAILED;
  const size_t size = static_cast<size_t>(object->blob_length) + length;
  // At least one byte, because realloc to size 0 may free the buffer and return null. If it fails,
  // the old buffer still belongs to the object, which is why the result is checked before it is
  // stored.
  void* buffer = std::realloc(object->blob_buffer, std::max<size_t>(size, 1));
  if (!buffer) return GXE_OUT_OF_MEMORY;
  object->blob_buffer = static_cast<char*>(buffer);
  if (length) memcpy(object->blob_buffer + object->blob_length, bytes, length);
  object->blob_length = static_cast<int32_t>(size);
  return GXE_SUCCESS;
}

int32_t prepare_with_driver(Stream& stream, const NoServerDriver& driver, const WChar* statement) {
  Description told;
  // Taken from the parameters bound so far, so binding has to come before the prepare.
  const std::vector<GX_INPUT_DESC> markers = parameter_descriptions(stream);
  if (int32_t status = driver.stream_prepare_sql(
          stream.id, statement, static_cast<int32_t>(markers.size()), markers.data(), &told.count,
          &told.columns, &told.layers, &told.spatial_types))
    return status;
  return finish(stream, driver, told, kPreparedSql);
}

int32_t query_with_driver(Stream& stream, const NoServerDriver& driver, const GX_QUERYINFO& query) {
  Description told;
  int32_t raster_column = 0;
  if (int32_t status = driver.stream_query_with_info(stream.id, &query, &told.count, &told.columns,
                                                     &told.layers, &raster_column))
    return status;
  const int32_t status = finish(stream, driver, told, kLayerQuery);
  // The driver names one raster column for the whole query, and all columns are given it.
  for (StreamColumn& column : stream.columns) column.raster_column_id = raster_column;
  return status;
}

int32_t fetch_from_driver(Stream& stream, const NoServerDriver& driver) {
  const DriverRow* row = nullptr;
  if (int32_t status = driver.stream_fetch_row(stream.id, &row)) return status;
  if (!row) return GXE_FAILED;
  // Copies as many masks as the stream has, so the driver must supply no fewer.
  if (row->masks) std::copy_n(row->masks, stream.masks.size(), stream.masks.begin());
  for (int16_t i = 0; i < stream.row.num_columns; ++i) {
    stream.row.indicators[i] = row->indicators[i];
    // For a null the indicator is all that counts; values[i] may still hold the pointer of an
    // earlier row.
    if (row->indicators[i] == GX_VALUE_NULL) continue;
    if (!row->values[i]) return GXE_FAILED;
    stream.row.values[i] = row->values[i];
    if (stream.definition(i).kob_type != GX_SHAPE_TYPE) continue;
    auto* shape = static_cast<GX_SHAPE*>(stream.row.buffers[i]);
    // Replaces the driver's pointer, set just above, with the row's own record, so that later
    // writes to the shape do not touch the driver's.
    stream.row.values[i] = shape;
    if (int32_t status = copy_feature(*static_cast<const GX_SHAPE*>(row->values[i]),
                                      stream.row.entity_flags[i], shape))
      return status;
  }
  return GXE_SUCCESS;
}

// An object of 130,000 bytes comes as 60,000 from the row, then 60,000 and 10,000 from the driver,
// and the short piece ends it. One of exactly 120,000 takes a further call, which yields 0 bytes.
int32_t read_driver_object(const Stream& stream, const NoServerDriver& driver, int16_t column,
                           GX_BLOB_INFO* object) {
  constexpr int32_t kSegment = 60'000;  // a piece of this size is not the last
  const auto& first = *static_cast<const GX_BLOB_INFO*>(stream.row.values[column]);
  object->blob_length = 0;  // that of the row before
  if (int32_t status = append_object(first.blob_buffer, first.blob_length, object)) return status;
  if (first.blob_length != kSegment) return GXE_SUCCESS;
  const auto bytes = std::make_unique<char[]>(kSegment);
  for (int32_t length = kSegment; length == kSegment;) {
    // Cleared before the call, so that a driver that sets no length ends the loop instead of
    // repeating the last piece.
    length = 0;
    if (int32_t status = driver.stream_get_blob_segment(
            stream.id, column, kSegment, stream.definition(column).kob_type, &length, bytes.get()))
      return status;
    if (length > kSegment) return GXE_FAILED;
    if (int32_t status = append_object(bytes.get(), length, object)) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob
