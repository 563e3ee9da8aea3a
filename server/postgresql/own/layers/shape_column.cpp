#include "own/layers/shape_column.h"

#include "own/layers/shape_sql.h"
#include "own/tables/grid_sql.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// Of a column that SQL doesn't tell nothing can be said against its shapes.
ShapeType type_of_column(Session& s, const Layer& layer) {
  ShapeType unknown;
  unknown.is_closed = unknown.names_srid = true;
  return shape_type_of(s, layer.info).value_or(unknown);
}

std::string numbers(std::initializer_list<double> values) {
  std::string sql;
  for (const double value : values) add_to(sql, float_sql(value));
  return sql;
}

// What puts a shape on the grid of a reference.
std::string snapped_to(const GX_COORDREF& r, const std::string& shape) {
  return "kob_gis.ST_SnapToGrid(" + shape + ", kob_gis.ST_MakePoint(" +
         numbers({r.falsex, r.falsey, r.falsez, r.falsem}) + "), " +
         numbers({1 / r.xyunits, 1 / r.xyunits, 1 / r.zunits, 1 / r.munits}) + ")";
}
// The same in units of the grid, reckoned as clients do it, step by step: those of a column without
// a system are as small as a number can tell. Where a height is missing PostGIS loses the place.
std::string in_units_of(const GX_COORDREF& r, const std::string& shape) {
  const std::string moved = moved_sql(shape, float_sql(-r.falsex), float_sql(-r.falsey));
  return "kob_gis.ST_SnapToGrid(" + scaled_sql(moved, r.xyunits, r.xyunits) +
         ", kob_gis.ST_MakePoint(" + numbers({0, 0, r.falsez, r.falsem}) + "), " +
         numbers({1, 1, 1 / r.zunits, 1 / r.munits}) + ")";
}

}  // namespace

ShapeColumn::ShapeColumn(Session& s, const Layer& layer)
    : session_(s),
      type_(type_of_column(s, layer)),
      eflags_(layer.info.eflags),
      coordref_(*layer.info.coordref),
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
  Statement lines = session_.database.prepare("SELECT " + lines_of_arcs_sql("?::kob_gis.geometry"));
  if (!lines.lend_bytes(1, value).step()) return status;
  lines_ = lines.bytes(0);
  const int32_t read = reader_.read(lines_, feature);
  return read ? read : check_system(*feature);
}

int32_t ShapeColumn::find(std::string_view value, const Result& row, int column,
                          StoredFeature* feature) {
  const StoredFeature* const known = row.read_shape(value, coordref_);
  if (known) *feature = *known;
  const int32_t status = known ? GXE_SUCCESS : find(value, feature);
  if (!status && has_extras_) add_extras(row.extras(column), value, feature, &feature_);
  return status;
}

int32_t ShapeColumn::make(GX_SHAPE* shape, std::string_view* value) {
  const int32_t status = writer_.write(*shape, value);
  if (!status && has_extras_) pack_extras(*shape, *value, &extras_);
  return status;
}

namespace {

// How clients have the shapes of a column: on the grid of the layer, with lines for arcs, and areas
// to the left of their borders.
struct ClientForm {
  ClientForm(int32_t type, const GX_COORDREF& grid)
      : grid(grid),
        may_be_any(type == 0),
        may_have_arcs(may_be_any || type >= kCompoundCurve),
        may_be_area(may_have_arcs || type == kPolygon || type == kMultiPolygon) {}

  std::string of(const std::string& shape, decltype(snapped_to)* put = snapped_to) const {
    const std::string lines = may_have_arcs ? lines_of_arcs_sql(shape) : shape,
                      on_grid = put(grid, lines);
    const std::string turned =
        may_be_area ? "kob_gis.ST_ForcePolygonCCW(" + on_grid + ")" : on_grid;
    // To clients one polygon is the same as several of which there is one.
    return may_be_any ? "kob_gis.ST_Multi(" + turned + ")" : turned;
  }

  static constexpr int32_t kPolygon = 3, kMultiPolygon = 6, kCompoundCurve = 9;
  const GX_COORDREF& grid;
  const bool may_be_any, may_have_arcs, may_be_area;
};

}  // namespace

// What lies beside a shape belongs to its very bytes.
std::string ShapeColumn::changed_value(const std::string& name, const std::string& marker) const {
  if (has_extras_) return marker;
  const ClientForm form(static_cast<int32_t>(type_.type), coordref_);
  const std::string column = type_.is_geography ? name + "::kob_gis.geometry" : name,
                    given = marker + "::kob_gis.geometry", snapped = form.of(given),
                    has_all_points = " AND kob_gis.ST_NPoints(" + snapped +
                                     ") = kob_gis.ST_NPoints(" + given + ")";
  std::string sql = "CASE WHEN kob_gis.ST_IsEmpty(" + column + ") AND kob_gis.ST_IsEmpty(" + given +
                    ") THEN " + column + " ";
  // Clients have none of these, and the grid takes not all of them.
  if (form.may_be_any)
    sql += "WHEN kob_gis.ST_GeometryType(" + column +
           ") IN ('ST_GeometryCollection', 'ST_PolyhedralSurface') THEN " + given + " ";
  // The grid takes away points that fall together: then the new shape may be another one all the
  // same.
  sql += "WHEN kob_gis.ST_OrderingEquals(" + form.of(column, in_units_of) + ", " +
         form.of(given, in_units_of) + ")" + has_all_points + " THEN " + column;
  // Heights that are not there were read as 0, or not at all.
  if ((type_.dimensions | type_.found) & GX_3D_MASK) {
    const auto with_all = [](const std::string& shape) {
      return "replace(kob_gis.ST_AsText(" + with_heights_and_measures_sql(shape) + "), 'NaN', '0')";
    };
    sql += " WHEN kob_gis.ST_OrderingEquals(kob_gis.ST_Force2D(" + form.of(column) +
           "), kob_gis.ST_Force2D(" + snapped + "))" + has_all_points +
           " THEN CASE WHEN strpos(kob_gis.ST_AsText(" + column + "), 'NaN') > 0 AND " +
           with_all(form.of(column)) + " = " + with_all(snapped) + " THEN " + column + " ELSE " +
           given + " END";
  }
  return sql + " ELSE " + given + " END";
}

// By the layer's reference a shape of another system would lie somewhere else. One that names none
// has that of the layer, if somebody has made it one.
int32_t ShapeColumn::check_system(const StoredFeature& feature) const {
  const auto srid = static_cast<int32_t>(feature.header.srid);
  const bool is_of_layer = type_.names_srid || srid == srid_ || (srid == 0 && is_registered_);
  return is_of_layer ? GXE_SUCCESS : GXE_INCOMPATIBLE_COORDREFS;
}

}  // namespace kob::store
