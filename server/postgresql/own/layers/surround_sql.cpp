/*
 * Writes SQL and runs none of it: surround_on_earth gives an expression for the server to
 * evaluate, which may call kob_around, so the text of surround_functions_sql has to be run first.
 * There are three ways: a ring of corners around a point, a geography buffer for what is small,
 * and kob_around for the rest. The distance settles here which of them are offered, and the server
 * chooses among those by the box of the shape.
 */
#include "own/layers/surround_sql.h"

#include <cmath>

#include "own/layers/shape_sql.h"
#include "own/tables/grid_sql.h"

namespace kob::store {
namespace {

// Made like the functions of shape_sql.cpp, with arguments of the very types for the same reason.
constexpr char kSurroundFunctions[] = R"(
-- What is left of an area without others, which may lie a turn away.
CREATE OR REPLACE FUNCTION kob_store.kob_without(area geometry, others geometry,
  turn double precision) RETURNS geometry LANGUAGE plpgsql IMMUTABLE PARALLEL SAFE
  SET search_path FROM CURRENT AS $$
BEGIN
  FOR i IN -1 .. 1 LOOP
    area := coalesce(ST_Difference(area, kob_store.kob_moved(others, turn * i::float8),
      (-1)::float8), area);
  END LOOP;
  RETURN area;
END $$;
-- In degrees, from a plane around a place in which distances from there are the true ones.
CREATE OR REPLACE FUNCTION kob_store.kob_on_earth(areas geometry, middle geography,
  turn double precision) RETURNS geometry LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  (SELECT kob_store.kob_without(ST_Union(area) FILTER (WHERE i = 0),
      ST_Union(area) FILTER (WHERE i > 0), turn)
    FROM (SELECT i, ST_MakeValid(kob_store.kob_unrolled(ST_MakePolygon(ring), turn)) AS area
      FROM (SELECT r.path[1] AS i, ST_MakeLine(ST_Project(middle, sqrt(ST_X(p.geom) ^ '2' +
            ST_Y(p.geom) ^ '2'), atan2(ST_X(p.geom), ST_Y(p.geom)))::geometry ORDER BY p.path) AS ring
        FROM ST_Dump(areas) a, ST_DumpRings(a.geom) r, ST_DumpPoints(r.geom) p
        GROUP BY a.path, r.path) rings) sides);
-- What lies within a distance of a shape: of an area it and what lies so near its border, or without
-- that. Lines are surrounded piece by piece, each in a plane of its own.
CREATE OR REPLACE FUNCTION kob_store.kob_around(shape geometry, metres double precision)
  RETURNS geometry LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE SET search_path FROM CURRENT SET jit = off AS $$
DECLARE
  turn CONSTANT float8 := 360;
  far CONSTANT float8 := 1e6;
  short CONSTANT float8 := 1e5;
  degree CONSTANT float8 := 111000;
  step CONSTANT float8 := least('100' * sqrt(abs(metres)), short);
  is_area CONSTANT boolean := ST_Dimension(shape) = 2;
  lines geometry := CASE WHEN is_area THEN ST_Boundary(shape) ELSE shape END;
  o CONSTANT float8 := 0;
  place record;
  first geometry;
  away float8;
  azimuth float8;
  flat geometry[];
  is_polar boolean;
  around geometry;
  near geometry[];
BEGIN
  IF metres < '0' AND NOT is_area THEN RETURN ST_Buffer(shape, metres, 1); END IF;
  -- An area has no border where it goes on at the other end, and none along a pole.
  IF is_area AND ST_XMax(shape::box3d) - ST_XMin(shape::box3d) >= turn THEN
    lines := ST_Difference(lines, ST_Union(ARRAY[
      kob_store.kob_moved(lines, turn), kob_store.kob_moved(lines, -turn),
      ST_SetSRID(ST_MakeLine(ST_Point(-far, turn / '4'), ST_Point(far, turn / '4')), ST_SRID(shape)),
      ST_SetSRID(ST_MakeLine(ST_Point(-far, -turn / '4'), ST_Point(far, -turn / '4')), ST_SRID(shape))]),
      (-1)::float8);
  END IF;
  -- Of a line that is closed GEOS spares what lies within, and finds that wrongly when the buffer is
  -- much wider: so each has two pieces at least.
  FOR place IN SELECT p.geom, coalesce(p.path[1] IN (count / 2 + 1, count), true) AS ends,
        coalesce(p.path[1] = count, true) AS is_last
      FROM (SELECT line, ST_NPoints(line) AS count FROM
          (SELECT ST_Segmentize(geom, step / degree) AS line FROM ST_Dump(lines) OFFSET 0) finer
        OFFSET 0) parts, ST_DumpPoints(line) p LOOP
    first := coalesce(first, place.geom);
    away := ST_Distance(first::geography, place.geom::geography, true);
    azimuth := coalesce(ST_Azimuth(first::geography, place.geom::geography), o);
    flat := pg_catalog.array_append(coalesce(flat, ARRAY[ST_Point(o, o)]),
      ST_Point(away * sin(azimuth), away * cos(azimuth)));
    IF place.ends OR away > short THEN
      -- Beside a pole what is straight there is no more so in degrees.
      is_polar := (turn / '4' - abs(ST_Y(first))) * degree < '2' * short + abs(metres);
      around := kob_store.kob_on_earth(ST_Segmentize(
        ST_Buffer(ST_MakeLine(flat), abs(metres), 64),
        CASE WHEN is_polar THEN greatest(step / '30', abs(metres) / '50') ELSE step END),
        first::geography, turn);
      near := pg_catalog.array_append(near, kob_store.kob_moved(around,
        turn * round((ST_X(first) - ST_X(ST_Centroid(ST_Envelope(around)))) / turn)));
      first := CASE WHEN NOT place.is_last THEN place.geom END;
      flat := NULL;
    END IF;
  END LOOP;
  IF near IS NULL THEN RETURN shape; END IF;  -- the whole earth has no border
  around := ST_Union(near);
  IF NOT is_area THEN RETURN around; END IF;
  RETURN CASE WHEN metres > '0' THEN ST_Union(shape, around)
    ELSE kob_store.kob_without(shape, around, turn) END;
END $$;
)";

}  // namespace

// kob_around walks along the lines and closes a piece at its end or once a point is over 100 km
// from its first. The point that closes a piece begins the next, so their buffers overlap and
// leave no gap. Below zero it takes what surrounds the border away from the area.
std::string surround_functions_sql() {
  // The order in this text counts: kob_on_earth has a RETURN body, which PostgreSQL resolves when
  // it is created, so kob_without, kob_moved and kob_unrolled must be there before it. The
  // search_path of that moment must lead to PostGIS, as the names ST_... stand bare.
  return kSurroundFunctions;
}

// PostGIS makes a buffer on a map that about fits the place, and gives it in WGS 84. That is fast,
// and good enough for what is small and far from the poles. Around a point each corner is found on
// the earth, which is faster still.
std::string surround_on_earth(const std::string& shape, double metres) {
  // The ring has 257 points, for i from 0 to 256. With i % 256 the last is computed just like the
  // first, and ST_MakePolygon refuses a ring that is not closed. i = 64 gives a quarter turn,
  // which is due east.
  constexpr int kCorners = 256;
  // kFar is in metres, the others in degrees. kPole is about 1e-13 above 90, so that a pole with a
  // rounding error still counts as on the earth. kMostAround is five turns.
  constexpr double kFar = 2e5, kPole = 90 * (1 + 1e-15), kMostAround = 1800;
  const auto side = [](const std::string& name) { return "kob_gis.ST_" + name + "(box)"; };
  // All these are pieces of SQL, in which g and box are columns of the subqueries at the end.
  // Latitude is the one farther from the equator: from -50 to -40 it is 50. The shape is cut finer
  // before the buffer, so that its sides keep to straight lines in degrees: for 400 m into pieces
  // of 0.02 degrees. As a piece strays by the square of its length, the root keeps that error in
  // proportion to the distance.
  const std::string distance = float_sql(metres), corners = std::to_string(kCorners),
                    width = side("XMax") + " - " + side("XMin"),
                    size = "greatest(" + width + ", " + side("YMax") + " - " + side("YMin") + ")",
                    latitude = "greatest(" + side("YMax") + ", -" + side("YMin") + ")",
                    around = "kob_store.kob_around(g, " + distance + ")",
                    buffer = "kob_gis.ST_Buffer(kob_gis.ST_Segmentize(g, " +
                             float_sql(std::sqrt(std::abs(metres)) / 1000) +
                             ")::kob_gis.geography, " + distance + ", 64)::kob_gis.geometry",
                    in_its_system = "kob_gis.ST_Transform(" + buffer + ", kob_gis.ST_SRID(g))",
                    corner = "kob_gis.ST_Project(kob_gis.ST_GeometryN(g, 1)::kob_gis.geography, " +
                             distance + ", (i % " + corners + ")::float8 * " +
                             float_sql(2 * M_PI / kCorners) + ")::kob_gis.geometry",
                    circle = "(SELECT kob_gis.ST_MakePolygon(kob_gis.ST_MakeLine(" + corner +
                             " ORDER BY i)) FROM \"pg_catalog\".generate_series(0, " + corners +
                             ") i)";
  // Around a point at 179.9 degrees some corners come out near -180, and the ring would span the
  // whole earth. What kob_around returns needs none of this, since kob_on_earth does it for each
  // ring.
  const auto unrolled = [](const std::string& area) {
    return "kob_store.kob_unrolled(" + area + ", " + float_sql(360) + ")";
  };
  // For 500 m both cases are written, for -500 only the second, for 300000 only the first. For
  // -300000 there is none, and kob_around must stand alone, as a CASE without WHEN is no SQL.
  std::string cases;
  // Several points in one place have the size 0, too, so the first stands for all. Below zero
  // ST_Project would go backwards and still make a circle, where nothing should be left of a
  // point; kob_around leaves that to ST_Buffer.
  if (metres > 0)
    cases += " WHEN kob_gis.ST_Dimension(g) = 0 AND " + size + " = " + float_sql(0) + " THEN " +
             unrolled(circle);
  // Both the distance and the shape must be small for one map: 3 degrees at latitude 60 pass, but
  // at 86 they go to kob_around. Points that the first case has not taken go there as well, for
  // their size is not above 0.
  if (std::abs(metres) <= kFar)
    cases += " WHEN " + size + " > " + float_sql(0) + " AND " + size + " < " + float_sql(5) +
             " AND " + latitude + " < " + float_sql(85) + " THEN " + unrolled(in_its_system);
  // Nothing is near to what lies nowhere on the earth, as metres do in a layer of degrees. Those
  // along the equator tell by their length. Nor is there a TIN on it.
  return "(SELECT CASE WHEN " + latitude + " <= " + float_sql(kPole) + " AND " + width +
         " <= " + float_sql(kMostAround) + " AND kob_gis.ST_GeometryType(g) <> 'ST_Tin'::text " +
         "THEN kob_gis.ST_SetSRID(" +
         (cases.empty() ? around : "CASE" + cases + " ELSE " + around + " END") +
         ", kob_gis.ST_SRID(given)) END FROM (SELECT given, g, g::kob_gis.box3d AS box FROM "
         "(SELECT given, kob_gis.ST_SetSRID(given, CASE kob_gis.ST_SRID(given) WHEN 0 THEN 4326 "
         "ELSE kob_gis.ST_SRID(given) END) AS g FROM (SELECT " +
         lines_of_arcs_sql(shape) +
         " AS given OFFSET 0) kob_one OFFSET 0) kob_placed OFFSET 0) kob_boxed)";
}

}  // namespace kob::store
