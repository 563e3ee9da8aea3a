#include "own/tables/grid_sql.h"

#include <cmath>

#include "base/geometry/cell_math.h"
#include "client/shape/shape.h"
#include "kob/aggregate_lod.h"
#include "own/layers/shape_sql.h"
#include "server/store/database/texts.h"

namespace kob::store {

std::string float_sql(double value) {
  return "'" + digits_of(value) + "'::float8";
}

std::string place_of_shape(const std::string& shape) {
  return "@@ (" + shape +
         "::box # box(point(1e30::float8, 1e30::float8), point(-1e30::float8, -1e30::float8)))";
}

namespace {

std::string point_sql(double x, double y) {
  return "'(" + digits_of(x) + "," + digits_of(y) + ")'::point";
}
std::string box_sql(const GX_ENVELOPE& box) {
  return "'(" + digits_of(box.minx) + "," + digits_of(box.miny) + "),(" + digits_of(box.maxx) +
         "," + digits_of(box.maxy) + ")'::box";
}

// A range that is cut into 2^times pieces.
struct PiecesSql {
  double low, high;
  int32_t times;
  double size() const { return std::ldexp(high - low, -times); }
  // The last piece has the end of the range, too.
  std::string holding(const std::string& value) const {
    return "least(floor((" + value + " - " + float_sql(low) + ") / " + float_sql(size()) + "), " +
           float_sql(std::ldexp(1, times) - 1) + ")";
  }
  std::string edge(const std::string& piece, double unit = 1) const {
    return "(" + piece + " * " + float_sql(size() / unit) + " + " + float_sql(low / unit) + ")";
  }
};

std::string rectangle_sql(const PiecesSql& x, const PiecesSql& y, double unit, int32_t srid) {
  return "kob_gis.ST_MakeEnvelope(" + x.edge("kob_x", unit) + ", " + y.edge("kob_y", unit) + ", " +
         x.edge("(kob_x + 1::float8)", unit) + ", " + y.edge("(kob_y + 1::float8)", unit) + ", " +
         std::to_string(srid) + ")";
}

void set_pieces(const PiecesSql& x, const PiecesSql& y, GridSql* sql) {
  const std::string is_inside =
      "CASE WHEN kob_at <@ " + box_sql({x.low, y.low, x.high, y.high}) + " THEN ";
  sql->x = is_inside + x.holding("kob_at[0]") + " END";
  sql->y = is_inside + y.holding("kob_at[1]") + " END";
}

// Each digit tells a bit of x, and 2 where y has none. So it is the sum of two numbers whose digits
// are bits, without a carry.
GridSql squares_sql(const TqGeoShapeInfo& info, int32_t level, int32_t srid) {
  const double half = info.topEdgeLength / 2;
  const PiecesSql pieces{-half, half, level};
  const std::string digits = std::to_string(level);
  const auto bits = [&](const std::string& number) {
    return "(" + number + ")::bit(" + digits + ")::text::numeric";
  };
  GridSql sql;
  set_pieces(pieces, pieces, &sql);
  sql.code = "lpad((" + bits("kob_x::bigint") + " + 2::numeric * " + bits("~kob_y::bigint") +
             ")::text, " + digits + ", '0')";
  sql.outline = rectangle_sql(pieces, pieces, 1, srid);
  return sql;
}

GridSql geohashes_sql(const GX_COORDREF& plane, int32_t level, int32_t srid) {
  constexpr int32_t kEarth = 4326;
  const PiecesSql x{-180, 180, shape::halvings_of_x(level)},
      y{-90, 90, shape::halvings_of_y(level)};
  GridSql sql;
  set_pieces(x, y, &sql);
  // The centre of a cell lies on no edge.
  sql.code = "kob_gis.ST_GeoHash(kob_gis.ST_Point(" + x.edge("(kob_x + 0.5::float8)") + ", " +
             y.edge("(kob_y + 0.5::float8)") + "), " + std::to_string(level) + ")";
  if (shape::has_degrees_of_geohash(plane)) {
    const double degrees =
        plane.coordsys ? ku_unit_factor(ku_geogcs_unit(plane.coordsys)) / shape::kDegree : 1;
    if (degrees != 1) sql.place = "kob_at * " + point_sql(degrees, 0);
    sql.outline = rectangle_sql(x, y, degrees, srid);
    return sql;
  }
  const auto transformed = [](const std::string& shape, int32_t to) {
    return "kob_store.kob_transformed(" + shape + ", " + std::to_string(to) + ")";
  };
  // What has no place on the earth lies beyond the grid. On a map cells have curves for edges.
  constexpr int kPoints = 16;
  sql.place =
      "CASE WHEN kob_at IS NOT NULL THEN coalesce(" +
      transformed("kob_gis.ST_SetSRID(kob_at::kob_gis.geometry, " + std::to_string(srid) + ")",
                  kEarth) +
      "::point, " + point_sql(1000, 1000) + ") END";
  sql.outline = transformed("kob_gis.ST_Segmentize(" + rectangle_sql(x, y, 1, kEarth) + ", " +
                                float_sql(y.size() / kPoints) + ")",
                            srid);
  return sql;
}

// A point on a plane of triangles, in units of their sides.
std::string place_on_triangles(const shape::TrianglePlane& plane, bool is_pointy, double num_rows) {
  const GX_POINT corner = plane.leave(0, 0);
  const double height = plane.side() * (std::sqrt(3.0) / 2);
  const std::string rows = float_sql(num_rows), x = is_pointy ? "kob_at[1]" : "kob_at[0]",
                    y = is_pointy ? "kob_at[0]" : "kob_at[1]",
                    v = "((" + y + " + " + float_sql(is_pointy ? -corner.x : -corner.y) + ") / " +
                        float_sql(height) + ")",
                    u = "((" + x + " + " + float_sql(plane.side() / 2) + ") / " +
                        float_sql(plane.side()) + " - " + v + " / " + float_sql(2) + ")";
  return "point(" + u + " * " + rows + ", " + v + " * " + rows + ")";
}

// Each hexagon has the number of the corner at its centre, which is every third one
// (base/geometry/grid.cpp).
void set_hexagon(double num_rows, GridSql* sql) {
  const std::string i = "floor(kob_at[0])", j = "floor(kob_at[1])",
                    is_on_head = "(kob_at[0] - " + i + " + (kob_at[1] - " + j +
                                 ") >= 1::float8)::integer::float8",
                    is_inside =
                        "CASE WHEN kob_at[0] >= 0::float8 AND kob_at[1] >= 0::float8 AND kob_at[0] "
                        "+ kob_at[1] < " +
                        float_sql(num_rows) + " THEN ",
                    kind = "CASE ((" + i + " - " + j +
                           ")::bigint % 3::bigint + 3::bigint) % 3::bigint WHEN 0 THEN " +
                           is_on_head;
  sql->x = is_inside + i + " + " + kind + " WHEN 1 THEN 0 ELSE 1 END END";
  sql->y = is_inside + j + " + " + kind + " WHEN 1 THEN 1 ELSE 0 END END";
}

// Six corners, moved to the centre.
std::string outline_of_hexagon(const shape::TrianglePlane& plane, double num_rows, int32_t srid) {
  constexpr int kAround[7][2] = {{1, 0}, {0, 1}, {-1, 1}, {-1, 0}, {0, -1}, {1, -1}, {1, 0}};
  const GX_POINT corner = plane.leave(0, 0), along_u = plane.leave(1, 0),
                 along_v = plane.leave(0, 1);
  const auto along = [&](double GX_POINT::*axis, double on_u, double on_v) {
    return ((along_u.*axis - corner.*axis) * on_u + (along_v.*axis - corner.*axis) * on_v) /
           num_rows;
  };
  std::string corners;
  for (const auto& [on_u, on_v] : kAround)
    add_to(corners, digits_of(along(&GX_POINT::x, on_u, on_v)) + " " +
                        digits_of(along(&GX_POINT::y, on_u, on_v)));
  const auto centre = [&](double GX_POINT::*axis) {
    return float_sql(corner.*axis) + " + kob_x * " + float_sql(along(axis, 1, 0)) + " + kob_y * " +
           float_sql(along(axis, 0, 1));
  };
  return moved_sql(
      "kob_gis.ST_GeomFromText('POLYGON((" + corners + "))', " + std::to_string(srid) + ")",
      centre(&GX_POINT::x), centre(&GX_POINT::y));
}

GridSql hexagons_sql(const TqGeoShapeInfo& info, int32_t level, bool is_pointy, int32_t srid) {
  const shape::TrianglePlane plane(info, is_pointy);
  const double num_rows = std::ldexp(1, level);
  GridSql sql;
  sql.place = place_on_triangles(plane, is_pointy, num_rows);
  set_hexagon(num_rows, &sql);
  sql.code =
      "kob_store.kob_code_of_hexagon(kob_x::bigint, kob_y::bigint, " + std::to_string(level) + ")";
  sql.outline = outline_of_hexagon(plane, num_rows, srid);
  return sql;
}

}  // namespace

int32_t make_grid_sql(Session& s, const GX_COORDREF& plane, int32_t type, int32_t level,
                      GridSql* sql) {
  TqGeoShapeInfo info{};
  if (int32_t fault = TqCoordRefCalcGeoShapeInfo(&plane, &info))
    return GXS_map_shape_error_to_kob(fault);
  const int32_t srid = plane.srid;
  if (type == GX_BIN_ZIDARIROZ) {
    *sql = squares_sql(info, level, srid);
  } else if (type != GX_BIN_GEOHASH) {
    *sql = hexagons_sql(info, level, type == GX_BIN_POINTY_GEOHEX, srid);
  } else if (srid || shape::has_degrees_of_geohash(plane)) {
    *sql = geohashes_sql(plane, level, srid);
  } else {
    return s.error(GXE_DBMS_UNSUPPORTED, kUnsupported,
                   u"PostGIS has no number for the system of the layer");
  }
  return GXE_SUCCESS;
}

std::string in_cells(const GridSql& grid, const std::string& places, const std::string& columns) {
  const bool is_there = grid.place == "kob_at";
  return "(SELECT " + grid.x + " AS kob_x, " + grid.y + " AS kob_y" + columns + " FROM " +
         (is_there ? places
                   : "(SELECT kob_store.kob_once(" + grid.place + ") AS kob_at" + columns +
                         " FROM " + places + ") kob_on_grid") +
         " WHERE kob_at IS NOT NULL) kob_in_cells";
}

}  // namespace kob::store
