#include "own/layers/shape_column.h"

namespace kob::store {
namespace {

// Of a column that SQL doesn't tell nothing can be said against its shapes.
ShapeType type_of_column(Session& s, const Layer& layer) {
  ShapeType unknown;
  unknown.is_closed = unknown.names_srid = true;
  return shape_type_of(s, layer.info).value_or(unknown);
}

}  // namespace

ShapeColumn::ShapeColumn(Session& s, const Layer& layer)
    : session_(s),
      type_(type_of_column(s, layer)),
      eflags_(layer.info.eflags),
      srid_(layer.info.coordref->srid),
      is_registered_(is_registered(layer)),
      has_extras_(has_extras(layer.info)),
      reader_(*layer.info.coordref, layer.info.eflags),
      writer_(*layer.info.coordref,
              {type_.type, type_.dimensions,
               type_.names_srid ? type_.srid : layer.info.coordref->srid, type_.has_parts}) {}

uint32_t ShapeColumn::flags_to_write() const {
  const bool takes_all = !type_.is_closed && !is_registered_;
  return eflags_ | (takes_all ? uint32_t{GX_3D_MASK | GX_MEASURE_MASK} : 0);
}

int32_t ShapeColumn::find(std::string_view value, StoredFeature* feature) {
  const int32_t status = reader_.read(value, feature);
  if (!status) return check_system(*feature);
  if (status != GXE_INVALID_GEOMETRY_TYPE) return status;
  // PostGIS has curves, too, and knows how to make lines of them, also of those without an arc.
  Statement lines = session_.database.prepare("SELECT ST_CurveToLine(?::geometry)");
  if (!lines.lend_bytes(1, value).step()) return status;
  lines_ = lines.bytes(0);
  const int32_t read = reader_.read(lines_, feature);
  return read ? read : check_system(*feature);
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

// By the layer's reference a shape of another system would lie somewhere else. One that names none
// has that of the layer, if somebody has made it one.
int32_t ShapeColumn::check_system(const StoredFeature& feature) const {
  const auto srid = static_cast<int32_t>(feature.header.srid);
  const bool is_of_layer = type_.names_srid || srid == srid_ || (srid == 0 && is_registered_);
  return is_of_layer ? GXE_SUCCESS : GXE_INCOMPATIBLE_COORDREFS;
}

}  // namespace kob::store
