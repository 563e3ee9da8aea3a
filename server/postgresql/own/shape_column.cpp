/*
 * Translates the shapes of one layer between stored values and features. A value that is read
 * passes the reader, if need be a query that turns curves into lines, and the check of its
 * dimensions, before extras are added. A shape that is written passes the writer first, since its
 * extras are packed against the finished value.
 */
#include "own/shape_column.h"

#include <algorithm>

#include "own/shape_type.h"

namespace kob::store {
namespace {

// The SRID is 0 where the type is closed, otherwise that of the layer; without a matching column
// the result is empty.
EwkbColumn column_of(Session& s, const Layer& layer) {
  for (const ShapeType& type : shape_types_of(s, view(layer.info.table)))
    if (is_same_name(type.column, view(layer.info.spatial_column)))
      return {type.type, type.dimensions, type.is_closed ? 0 : layer.info.coordref->srid};
  return {};
}

}  // namespace

ShapeColumn::ShapeColumn(Session& s, const Layer& layer)
    : session_(s),
      dimensions_(layer.info.eflags & (GX_3D_MASK | GX_MEASURE_MASK)),
      has_extras_(has_extras(layer.info)),
      reader_(*layer.info.coordref, layer.info.eflags),
      writer_(*layer.info.coordref, column_of(s, layer)) {}

int32_t ShapeColumn::find(std::string_view value, StoredFeature* feature) {
  const int32_t status = reader_.read(value, feature);
  if (!status) return check_dimensions(*feature);
  if (status != GXE_INVALID_GEOMETRY_TYPE) return status;
  // PostGIS has curves, too, and knows how to make lines of them.
  Statement lines = session_.database.prepare(
      "SELECT ST_CurveToLine(shape) FROM (SELECT ?::geometry AS shape) "
      "given WHERE ST_HasArc(shape)");
  // A value without arcs gives no row, so the reader's first status stands.
  if (!lines.lend_bytes(1, value).step()) return status;
  // Kept in a member, as the feature must outlast this statement.
  lines_ = lines.bytes(0);
  const int32_t read = reader_.read(lines_, feature);
  return read ? read : check_dimensions(*feature);
}

int32_t ShapeColumn::find(std::string_view value, const Result& row, int column,
                          StoredFeature* feature) {
  const int32_t status = find(value, feature);
  if (!status && has_extras_) add_extras(row.extras(column), value, feature, &feature_);
  return status;
}

int32_t ShapeColumn::make(GX_SHAPE* shape, std::string_view* value) {
  const int32_t status = writer_.write(*shape, value);
  if (!status && has_extras_) pack_extras(*shape, *value, &extras_);
  return status;
}

// Clients take what the layer has, and would drop all other heights and measures.
int32_t ShapeColumn::check_dimensions(const StoredFeature& feature) const {
  const uint32_t type = feature.header.geometry_type;
  const uint32_t found =
      (type & 2 ? uint32_t{GX_3D_MASK} : 0) | (type & 1 ? uint32_t{GX_MEASURE_MASK} : 0);
  // Heights (2) in a layer with measures only leave GX_3D_MASK over and are refused; a flat shape
  // (0) passes everywhere.
  return found & ~dimensions_ ? GXE_ENTITY_TYPE_NOT_ALLOWED : GXE_SUCCESS;
}

}  // namespace kob::store
