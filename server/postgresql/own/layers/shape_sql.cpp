#include "own/layers/shape_sql.h"

#include <cmath>

#include "base/protocol/layer_record.h"
#include "kob/layer_attributes.h"
#include "own/guards/guards.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_extras.h"
#include "own/layers/surround_sql.h"
#include "own/session/catalogue.h"
#include "own/tables/grid_sql.h"
#include "server/store/database/texts.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

constexpr uint32_t kLines = GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK;

// FNV-1a: in 64 bits, of which each half is computed by itself, since PostgreSQL refuses what
// overflows; and in 32 bits, as pack_extras() has it.
constexpr char kPlainFunctions[] = R"(
CREATE FUNCTION kob_store.kob_hash(bytes bytea) RETURNS bigint LANGUAGE plpgsql IMMUTABLE STRICT
PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  high bigint := 3421674724;
  low bigint := 2216829733;
  product bigint;
BEGIN
  FOR i IN 0 .. length(bytes) - 1 LOOP
    low := low # get_byte(bytes, i);
    product := low * 435;
    high := (high * 435 + (product >> 32) + (low << 8)) & 4294967295;
    low := product & 4294967295;
  END LOOP;
  RETURN (high << 32) | low;
END $$;

CREATE FUNCTION kob_store.kob_part(value anyelement) RETURNS bytea LANGUAGE plpgsql STABLE
PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  kind text := CASE WHEN pg_typeof(value) IN ('smallint', 'integer', 'bigint') THEN '1'
    WHEN pg_typeof(value) IN ('real', 'double precision', 'numeric') THEN '2'
    WHEN pg_typeof(value) = 'bytea'::regtype THEN '4' ELSE '3' END;
  bytes bytea;
BEGIN
  IF value IS NULL THEN RETURN '5:0:'::bytea; END IF;
  IF kind = '4' THEN bytes := value; ELSE bytes := convert_to(value::text, 'UTF8'); END IF;
  RETURN convert_to(kind || ':' || length(bytes) || ':', 'UTF8') || bytes;
END $$;

CREATE FUNCTION kob_store.kob_anno_text(ewkb bytea, extras bytea) RETURNS text LANGUAGE plpgsql
IMMUTABLE STRICT PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
DECLARE
  hash bigint := 2166136261;
  size bigint;
BEGIN
  IF length(extras) < 8 THEN RETURN NULL; END IF;
  FOR i IN 0 .. length(ewkb) - 1 LOOP
    hash := ((hash # get_byte(ewkb, i)) * 16777619) & 4294967295;
  END LOOP;
  FOR i IN REVERSE 3 .. 0 LOOP
    IF get_byte(extras, i) <> (hash >> (8 * i)) & 255 THEN RETURN NULL; END IF;
    size := coalesce(size << 8, 0) + get_byte(extras, i + 4);
  END LOOP;
  RETURN nullif(convert_from(substr(extras, 9, size::integer), 'UTF8'), '');
END $$;
)";

// Bodies that are parsed now, and mean the same PostGIS whatever the path of a session is.
//
// A plane that goes around the earth has each place once more a `turn` further. A window is only
// looked for there when it reaches out of the range from `low` to `high` (range_without_turns):
// that takes PostgreSQL as long as all else of a small one.
//
// PostgreSQL puts the bodies in place of the calls, as long as they are so plain. Then it works out
// all that only the window tells, and finds the rows by the index.
//
// There two shapes are compared in one frame: a piece of the plane that is a turn wide. Most lie so
// to each other at one of their places already (kob_is_beside). The others are those that go around
// the earth, or seem to, since they are kept in two parts.
//
// What is in PL/pgSQL is called as it is. That begins faster than SQL, and finds PostGIS by the
// path that the function was made with.
//
// Where others may create functions beside those of PostGIS, one of theirs may fit better: so each
// argument has the very type that PostGIS and PostgreSQL have theirs for.
constexpr char kShapeFunctions[] = R"(
CREATE OR REPLACE FUNCTION kob_store.kob_entity_type(shape geometry, lines integer) RETURNS integer
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  CASE WHEN ST_IsEmpty(shape) THEN 0
    ELSE CASE ST_Dimension(shape) WHEN 0 THEN 1 WHEN 2 THEN 8
      ELSE CASE WHEN lines = 8 OR (lines = 12 AND ST_IsSimple(shape)) THEN 4 ELSE 2 END END
    + CASE WHEN ST_NumGeometries(shape) > 1 THEN 256 ELSE 0 END END;
CREATE OR REPLACE FUNCTION kob_store.kob_shape_type(shape geometry, lines integer) RETURNS integer
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  greatest((kob_store.kob_entity_type(shape, lines) & 15) << 1, 1);
CREATE OR REPLACE FUNCTION kob_store.kob_num_points(shape geometry) RETURNS integer
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  ST_NPoints(shape) + greatest(ST_NumGeometries(shape) - 1, 0);
CREATE OR REPLACE FUNCTION kob_store.kob_length(shape geometry) RETURNS double precision
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN ST_Length(shape) + ST_Perimeter(shape);
CREATE OR REPLACE FUNCTION kob_store.kob_measure(shape geometry, is_least boolean)
  RETURNS double precision LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  (SELECT CASE WHEN is_least THEN min(m) ELSE max(m) END FROM
    (SELECT ST_M(geom) AS m FROM ST_DumpPoints(shape)) points WHERE m <> 'NaN');
CREATE OR REPLACE FUNCTION kob_store.kob_boxes_meet(shape geometry, other geometry) RETURNS boolean
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  shape && other AND ST_Intersects(ST_Envelope(shape), ST_Envelope(other));
CREATE OR REPLACE FUNCTION kob_store.kob_transform(shape geometry, srid integer) RETURNS geometry
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN ST_Transform(shape, srid);
CREATE OR REPLACE FUNCTION kob_store.kob_transformed(shape geometry, srid integer) RETURNS geometry
  LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
  BEGIN
    RETURN kob_store.kob_transform(shape, srid);
  EXCEPTION WHEN internal_error OR data_exception THEN
    RETURN NULL;
  END $$;
CREATE OR REPLACE FUNCTION kob_store.kob_height(shape geometry, is_least boolean)
  RETURNS double precision LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  CASE WHEN ST_Zmflag(shape) >= 2 THEN
    CASE WHEN is_least THEN ST_ZMin(shape::box3d) ELSE ST_ZMax(shape::box3d) END END;
CREATE OR REPLACE FUNCTION kob_store.kob_width(shape geometry) RETURNS double precision
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  coalesce(ST_XMax(shape::box3d) - ST_XMin(shape::box3d), 0::float8);
CREATE OR REPLACE FUNCTION kob_store.kob_middle(shape geometry) RETURNS double precision
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  coalesce((ST_XMin(shape::box3d) + ST_XMax(shape::box3d)) / '2', 0::float8);
-- As is_on_earth() has it: metres in a layer of degrees lie at one place. Those along the equator
-- tell by their length.
CREATE OR REPLACE FUNCTION kob_store.kob_is_on_earth(shape geometry, turn double precision)
  RETURNS boolean LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  kob_store.kob_width(shape) <= turn * '5.1' AND
    greatest(-ST_YMin(shape::box3d), ST_YMax(shape::box3d), '0') <= turn *  -- 0 for an empty one
    CASE WHEN least(-ST_YMin(shape::box3d), ST_YMax(shape::box3d)) >= turn / '4' THEN '1' ELSE '0.51' END::float8;
CREATE OR REPLACE FUNCTION kob_store.kob_goes_around(shape geometry, turn double precision)
  RETURNS boolean LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  kob_store.kob_width(shape) > turn * '0.999999' AND kob_store.kob_is_on_earth(shape, turn);
CREATE OR REPLACE FUNCTION kob_store.kob_moved(shape geometry, way double precision)
  RETURNS geometry LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN  -- as moved_sql() has it
  ST_Affine(shape, 1::float8, 0::float8, 0::float8, 0::float8, 1::float8, 0::float8, 0::float8,
    0::float8, 1::float8, way, 0::float8, 0::float8);
-- What lies within the reach of a frame is moved there as it is. Of all else the frame has what lies
-- half a turn around its middle, as one: that may have been cut where the plane ends.
CREATE OR REPLACE FUNCTION kob_store.kob_framed(shape geometry, turn double precision,
  middle double precision, reach double precision) RETURNS geometry LANGUAGE plpgsql
  IMMUTABLE STRICT PARALLEL SAFE SET search_path FROM CURRENT AS $$
DECLARE
  half CONSTANT float8 := kob_store.kob_width(shape) / '2';
  far CONSTANT float8 := kob_store.kob_middle(shape) - middle;
  turns CONSTANT float8 := round(far / turn);
  -- Both ends of the plane are one place, however they were rounded.
  hair CONSTANT float8 := turn * '1e-9';
  way CONSTANT float8 := CASE WHEN abs(half * '2' - turn) < hair THEN half * '2' ELSE turn END;
  kind CONSTANT integer := ST_Dimension(shape) + 1;  -- as ST_CollectionExtract() has it
BEGIN
  IF abs(far - turns * turn) + half > reach - hair THEN
    RETURN (SELECT ST_Union(kob_store.kob_moved(ST_CollectionExtract(ST_Intersection(valid,
          ST_MakeEnvelope(middle + (i - '0.5') * turn, -turn, middle + (i + '0.5') * turn, turn,
            ST_SRID(shape)), (-1)::float8), kind), -i * way))
      FROM (SELECT ST_CollectionExtract(ST_MakeValid(shape), kind) AS valid OFFSET 0) given,
        (SELECT i::float8 FROM generate_series(round((far - half) / turn)::integer,
          round((far + half) / turn)::integer) i) turns);
  END IF;
  RETURN CASE WHEN turns <> '0' THEN kob_store.kob_moved(shape, -turns * turn) ELSE shape END;
END $$;
-- What seems to go around may only have been cut where the plane ends.
CREATE OR REPLACE FUNCTION kob_store.kob_whole(shape geometry, turn double precision)
  RETURNS geometry LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE SET search_path FROM CURRENT AS $$
DECLARE
  g geometry;
BEGIN
  IF NOT kob_store.kob_goes_around(shape, turn) THEN RETURN shape; END IF;
  g := kob_store.kob_framed(shape, turn, kob_store.kob_middle(shape) + turn / '2', turn / '2');
  RETURN CASE WHEN kob_store.kob_goes_around(g, turn) THEN shape ELSE g END;
END $$;
-- A shape and a whole one as they lie to each other, in a frame around one that has sides. Numbers
-- have fewer digits further out, where the same places are only the same when the other comes there.
CREATE OR REPLACE FUNCTION kob_store.kob_in_frame(shape geometry, other geometry,
  turn double precision) RETURNS geometry[] LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE
  SET search_path FROM CURRENT AS $$
DECLARE
  goes_around CONSTANT boolean := kob_store.kob_goes_around(other, turn);
  g CONSTANT geometry := CASE WHEN goes_around THEN kob_store.kob_whole(shape, turn) ELSE shape END;
  is_around_it CONSTANT boolean := NOT kob_store.kob_goes_around(g, turn) AND
    (goes_around OR abs(kob_store.kob_middle(g)) > abs(kob_store.kob_middle(other)));
  middle CONSTANT float8 := kob_store.kob_middle(CASE WHEN is_around_it THEN g ELSE other END);
  reach CONSTANT float8 := turn -
    least(turn, kob_store.kob_width(CASE WHEN is_around_it THEN g ELSE other END)) / '2';
BEGIN
  RETURN CASE WHEN kob_store.kob_is_on_earth(shape, turn) AND kob_store.kob_is_on_earth(other, turn)
    THEN ARRAY[kob_store.kob_framed(g, turn, middle, reach),
      kob_store.kob_framed(other, turn, middle, reach)]
    ELSE ARRAY[shape, other] END;
END $$;
-- All places of a shape around that of the layer. It comes first as it is given, with all digits.
CREATE OR REPLACE FUNCTION kob_store.kob_turned(shape geometry, turn double precision,
  middle double precision) RETURNS geometry[] LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE
  SET search_path FROM CURRENT AS $$
DECLARE
  whole CONSTANT geometry := kob_store.kob_whole(shape, turn);
  turns CONSTANT float8 := round((kob_store.kob_middle(whole) - middle) / turn);
  side CONSTANT float8 := sign(turns);
  g CONSTANT geometry := kob_store.kob_moved(whole, turn * (side - turns));
  -- A hair less leaves no gap where numbers were rounded.
  way CONSTANT float8 := CASE WHEN kob_store.kob_goes_around(g, turn)
    THEN least(turn, kob_store.kob_width(g)) * '0.999999999999' ELSE turn END;
BEGIN
  RETURN CASE WHEN NOT kob_store.kob_is_on_earth(shape, turn) THEN ARRAY[shape]
    WHEN side = '0' THEN ARRAY[g, kob_store.kob_moved(g, way), kob_store.kob_moved(g, -way)]
    ELSE ARRAY[g, kob_store.kob_moved(g, -side * way), kob_store.kob_moved(g, -side * '2' * way)] END;
END $$;
-- A line that goes straight down is a point there, for which ST_Relate would take nothing at all. It
-- would fail for the surface of a body, which no client can have.
CREATE OR REPLACE FUNCTION kob_store.kob_in_plan(shape geometry) RETURNS geometry
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN ST_Dimension(shape) = 1 AND ST_Length2D(shape) = '0' THEN ST_Points(shape)
    WHEN ST_GeometryType(shape) <> 'ST_PolyhedralSurface' THEN shape END;
CREATE OR REPLACE FUNCTION kob_store.kob_relates(shape geometry, other geometry, pattern text)
  RETURNS boolean LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN pattern IS NULL THEN kob_store.kob_boxes_meet(shape, other)
    WHEN pattern ~* '^[F*]{2}.[F*]{2}' THEN
      ST_Relate(kob_store.kob_in_plan(shape), other, pattern)
    ELSE shape && other AND ST_Relate(kob_store.kob_in_plan(shape), other, pattern) END;
CREATE OR REPLACE FUNCTION kob_store.kob_relates_in_frame(shape geometry, other geometry,
  pattern text, turn double precision) RETURNS boolean LANGUAGE plpgsql IMMUTABLE PARALLEL SAFE
  SET search_path FROM CURRENT AS $$
DECLARE
  framed CONSTANT geometry[] := kob_store.kob_in_frame(
    CASE WHEN pattern IS NULL THEN ST_Envelope(shape) ELSE kob_store.kob_in_plan(shape) END, other,
    turn);
BEGIN
  RETURN kob_store.kob_relates(framed[1], framed[2], pattern);
END $$;
-- Does a shape lie to another as it does to the one at this place? Then no frame is needed: so it is
-- for nearly all.
CREATE OR REPLACE FUNCTION kob_store.kob_is_beside(shape geometry, places geometry[], i integer,
  turn double precision) RETURNS boolean LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  places[2] IS NULL OR
  ST_XMin(shape::box3d) > ST_XMax(places[i]::box3d) - turn * '0.999999999' AND
  ST_XMax(shape::box3d) < ST_XMin(places[i]::box3d) + turn * '0.999999999' AND
  (i = 1 OR abs(kob_store.kob_middle(places[i])) >= abs(kob_store.kob_middle(places[1])) AND
    NOT kob_store.kob_goes_around(places[1], turn));
-- What was cut needs no frame to lie in an area: a part of it does so at one of the places.
-- The index finds the rows at each place, unless the relation may hold for shapes that are far apart.
CREATE OR REPLACE FUNCTION kob_store.kob_relates_to_turned(shape geometry, places geometry[],
  pattern text, turn double precision) RETURNS boolean LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  (coalesce(pattern ~* '^[F*]{2}.[F*]{2}', false) OR shape && places[1] OR shape && places[2] OR
    shape && places[3]) AND
  CASE WHEN kob_store.kob_is_beside(shape, places, 1, turn)
      THEN kob_store.kob_relates(shape, places[1], pattern)
    WHEN kob_store.kob_is_beside(shape, places, 2, turn)
      THEN kob_store.kob_relates(shape, places[2], pattern)
    WHEN kob_store.kob_is_beside(shape, places, 3, turn)
      THEN kob_store.kob_relates(shape, places[3], pattern)
    WHEN pattern = 'T********' AND ST_Dimension(places[1]) = 2
      THEN kob_store.kob_relates(shape, places[1], pattern) OR
        kob_store.kob_relates(shape, places[2], pattern) OR
        kob_store.kob_relates(shape, places[3], pattern)
    ELSE kob_store.kob_relates_in_frame(shape, places[1], pattern, turn) END;
CREATE OR REPLACE FUNCTION kob_store.kob_relates_around(shape geometry, other geometry, pattern text,
  turn double precision, low double precision, high double precision) RETURNS boolean
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN ST_XMin(other::box3d) <= low OR ST_XMax(other::box3d) >= high
    THEN kob_store.kob_relates_to_turned(shape, kob_store.kob_turned(
      CASE WHEN pattern IS NULL THEN ST_Envelope(other) ELSE other END, turn, (low + high) / '2'),
      pattern, turn)
    ELSE kob_store.kob_relates(shape, other, pattern) END;
-- A line that doesn't come back to where it began has been around a pole, which it gets then.
CREATE OR REPLACE FUNCTION kob_store.kob_unrolled_line(line geometry, turn double precision)
  RETURNS geometry LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  (SELECT CASE WHEN ST_IsClosed(line) AND abs(ST_X(ST_EndPoint(g)) - ST_X(ST_StartPoint(g))) >
      turn / '2' THEN ST_MakeLine(ARRAY[g,
        ST_SetSRID(ST_Point(ST_X(ST_EndPoint(g)), pole), ST_SRID(line)),
        ST_SetSRID(ST_Point(ST_X(ST_StartPoint(g)), pole), ST_SRID(line)), ST_StartPoint(g)])
    ELSE g END
  FROM (SELECT ST_SetSRID(ST_MakeLine(ST_Point(x, y) ORDER BY i), ST_SRID(line)) AS g,
      sign(avg(y)) * turn / '4' AS pole
    FROM (SELECT i, x - turn * sum(turns) OVER (ORDER BY i) AS x, y
      FROM (SELECT path[1] AS i, ST_X(geom) AS x, ST_Y(geom) AS y,
          round((ST_X(geom) - pg_catalog.lag(ST_X(geom), 1, ST_X(geom)) OVER (ORDER BY path[1])) /
            turn) AS turns
        FROM ST_DumpPoints(line)) given) places) unrolled);
CREATE OR REPLACE FUNCTION kob_store.kob_unrolled(shape geometry, turn double precision)
  RETURNS geometry LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  CASE WHEN ST_XMax(shape::box3d) - ST_XMin(shape::box3d) > turn / '2' AND ST_Dimension(shape) > 0
    THEN (SELECT ST_Union(CASE ST_Dimension(geom) WHEN 0 THEN geom
        WHEN 1 THEN kob_store.kob_unrolled_line(geom, turn) ELSE
        (SELECT coalesce(ST_Difference(area, ST_Union(kob_store.kob_turned(holes, turn, 0::float8)),
            (-1)::float8), area)
          FROM (SELECT ST_Union(g) FILTER (WHERE i = 0) AS area,
              ST_Union(g) FILTER (WHERE i > 0) AS holes
            FROM (SELECT r.path[1] AS i, ST_MakePolygon(kob_store.kob_unrolled_line(
                ST_ExteriorRing(r.geom), turn)) AS g FROM ST_DumpRings(geom) r) rings) sides) END)
      FROM ST_Dump(shape) parts)
    ELSE shape END;
)";

// Beside the name of a layer's column stands its place, as beside the name of its table the table's
// number.
//
// A dump gives other places to the columns behind a dropped one, so they are computed from the
// names (kob_place_of): a restored store has those of its own columns. Only where nobody had
// followed a new name before the dump, the place that it brings along has to do. What lies beside
// the shapes has no entry, and keeps its place while the shapes have another name than it.
constexpr char kPlaces[] = R"(
ALTER TABLE kob_store.kob_layers ADD COLUMN column_place smallint
  GENERATED ALWAYS AS (kob_store.kob_place_of(table_id, spatial_column)) STORED,
  ADD COLUMN extras_place smallint, ADD COLUMN dumped_place smallint;
CREATE OR REPLACE FUNCTION kob_store.kob_note_shapes() RETURNS trigger LANGUAGE plpgsql
SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  -- The place is computed anew with each change of the entry, whatever the column is called by now.
  IF TG_OP = 'UPDATE' AND NEW.spatial_column = OLD.spatial_column AND NEW.table_id = OLD.table_id
  THEN
    NEW.spatial_column := coalesce((SELECT attname FROM pg_attribute
      WHERE attrelid = OLD.table_id AND attnum = OLD.column_place AND NOT attisdropped),
      OLD.spatial_column);
  END IF;
  NEW.dumped_place := coalesce(
    kob_store.kob_place_of(NEW.table_id, NEW.spatial_column), NEW.dumped_place);
  NEW.extras_place := coalesce(
    kob_store.kob_place_of(NEW.table_id, NEW.spatial_column || '_kob'), NEW.extras_place);
  RETURN NEW;
END $$;
-- Triggers come in the order of their names: kob_note has found the table.
CREATE TRIGGER kob_note_shapes BEFORE INSERT OR UPDATE ON kob_store.kob_layers
  FOR EACH ROW EXECUTE FUNCTION kob_store.kob_note_shapes();
)";

std::string call(const char* function, const std::string& arguments) {
  return "kob_store." + std::string(function) + "(" + arguments + ")";
}

// As the functions of the plane take it.
std::string geometry_sql(const Layer* layer, const std::string& shape) {
  const bool is_geography = layer && (layer->info.eflags & layer_flag::kGeography);
  return is_geography ? shape + "::kob_gis.geometry" : shape;
}

// The types of lines that a layer takes, in its flags.
std::string lines_of(const Layer* layer) {
  const uint32_t lines = layer ? layer->info.eflags & kLines : kLines;
  return ", " + std::to_string(lines);
}

// The last arguments of kob_relates_around(), with a comma in front. Empty where no plane begins
// again.
std::string range_without_turns(Session& s, const Layer& layer) {
  constexpr double kLittle = 1.0 / 18;  // of a turn: what goes on there hardly goes further
  shape::Turn turn;
  if (layer.find_turn(&turn) || turn.length == 0) return {};
  const double length = std::abs(turn.length),
               reach = length * (may_lie_beyond_end(s, layer, turn) ? 1 : kLittle);
  return ", " + digits_of(length) + ", " + digits_of(turn.middle - length / 2 + reach) + ", " +
         digits_of(turn.middle + length / 2 - reach);
}

}  // namespace

static_assert(GX_LINE_TYPE_MASK == 4 &&
              GX_SIMPLE_LINE_TYPE_MASK == 8);  // as the functions have them

std::string shape_data_sql() {
  return std::string(kPlainFunctions) + kPlaces;
}
// A superuser may have made some of them in somebody's store. These he alone can replace, and they
// stay as they were.
std::string shape_functions_sql() {
  constexpr std::string_view kFunction = "\nCREATE OR REPLACE FUNCTION ";
  const std::string functions = kShapeFunctions + surround_functions_sql();
  std::string sql = R"(
DO $kob$ DECLARE path CONSTANT text := pg_catalog.current_setting('search_path'); BEGIN
PERFORM pg_catalog.set_config('search_path', pg_catalog.format('pg_catalog, %I, pg_temp', nspname::text),
  true)
  FROM pg_catalog.pg_extension JOIN pg_catalog.pg_namespace n ON n.oid = extnamespace
  WHERE extname = 'postgis';
IF FOUND THEN)";
  for (size_t next, at = functions.find(kFunction); at != functions.npos; at = next) {
    next = functions.find(kFunction, at + 1);
    sql += "\nBEGIN" + functions.substr(at, next - at) +
           "\nEXCEPTION WHEN insufficient_privilege THEN NULL; END;";
  }
  return sql + "\nEND IF; PERFORM pg_catalog.set_config('search_path', path, true); END $kob$;\n";
}

// A store may be older than this server's functions, or than PostGIS in its database.
int32_t need_shape_functions(Session& s) {
  const auto are_there = [&] {
    Statement row = s.database.prepare("SELECT to_regproc('kob_store.kob_around') IS NOT NULL");
    return row.step() && row.number(0);
  };
  if (are_there()) return GXE_SUCCESS;
  int32_t status = s.alone([&] {
    const int32_t made = make_catalogue(s);
    return made ? made : s.run(shape_functions_sql().c_str());
  });
  if (!status) status = s.whole([&] { return s.run(in_own_path(given_to_owner_sql()).c_str()); });
  if (!status && are_there()) return GXE_SUCCESS;
  return s.error(GXE_RELEASE_UNSUPPORTED, kUnsupported,
                 u"the store lacks functions for shapes: its owner must connect once");
}

std::string type_sql(const Layer* layer, const std::string& shape) {
  return call("kob_entity_type", geometry_sql(layer, shape) + lines_of(layer));
}
// What kob_shape_type() gives. Within a query PostgreSQL calls that for each row, for a hundred
// times as long.
std::string type_mask_sql(const Layer& layer, const std::string& shape) {
  const std::string of_shape = "(" + geometry_sql(&layer, shape) + ")";
  const uint32_t lines = layer.info.eflags & kLines;
  const std::string line = lines == kLines
                               ? "CASE WHEN kob_gis.ST_IsSimple" + of_shape + " THEN 8 ELSE 4 END"
                           : lines == GX_SIMPLE_LINE_TYPE_MASK ? "8"
                                                               : "4";
  return "CASE WHEN kob_gis.ST_IsEmpty" + of_shape + " THEN 1 ELSE CASE kob_gis.ST_Dimension" +
         of_shape + " WHEN 0 THEN 2 WHEN 1 THEN " + line + " WHEN 2 THEN 16 END END";
}

std::string filter_sql(Session& s, const Layer& layer, const std::string& shape,
                       const std::u16string& pattern) {
  const std::string geometry = geometry_sql(&layer, shape);
  // Whoever may not look at the rows learns from each of them in which system it is.
  const std::optional<ShapeType> type = shape_type_of(s, layer.info);
  const bool is_known = layer.info.coordref->srid || !type || type->has_one_srid;
  const std::string srid =
      is_known ? std::to_string(layer.info.coordref->srid) : "kob_gis.ST_SRID(" + geometry + ")";
  const std::string all = geometry + ", kob_gis.ST_GeomFromText(?, " + srid + "), " +
                          (pattern.empty() ? "NULL::text" : as_value(pattern));
  const std::string range = range_without_turns(s, layer);
  return range.empty() ? call("kob_relates", all) : call("kob_relates_around", all + range);
}

std::string property_sql(const Layer& layer, const std::string& table, const std::string& shape,
                         int32_t property) {
  const std::string geometry = geometry_sql(&layer, shape);
  switch (property) {
    case GX_SHAPE_ATTRIBUTE_NUM_POINTS:
      return call("kob_num_points", geometry);
    case GX_SHAPE_ATTRIBUTE_ENTITY:
      return type_sql(&layer, shape);
    case GX_SHAPE_ATTRIBUTE_MINX:
      return "kob_gis.ST_XMin(" + geometry + "::kob_gis.box3d)";
    case GX_SHAPE_ATTRIBUTE_MAXX:
      return "kob_gis.ST_XMax(" + geometry + "::kob_gis.box3d)";
    case GX_SHAPE_ATTRIBUTE_MINY:
      return "kob_gis.ST_YMin(" + geometry + "::kob_gis.box3d)";
    case GX_SHAPE_ATTRIBUTE_MAXY:
      return "kob_gis.ST_YMax(" + geometry + "::kob_gis.box3d)";
    case GX_SHAPE_ATTRIBUTE_MINZ:
      return call("kob_height", geometry + ", true");
    case GX_SHAPE_ATTRIBUTE_MAXZ:
      return call("kob_height", geometry + ", false");
    case GX_SHAPE_ATTRIBUTE_MIN_MEASURE:
      return call("kob_measure", geometry + ", true");
    case GX_SHAPE_ATTRIBUTE_MAX_MEASURE:
      return call("kob_measure", geometry + ", false");
    case GX_SHAPE_ATTRIBUTE_AREA:
      return "kob_gis.ST_Area(" + geometry + ")";
    case GX_SHAPE_ATTRIBUTE_LENGTH:
      return call("kob_length", geometry);
    case GX_SHAPE_ATTRIBUTE_ANNO_TEXT:
      return has_extras(layer.info)
                 ? call("kob_anno_text", "kob_gis.ST_AsEWKB(kob_gis.ST_SetSRID(" + geometry +
                                             ", 0)), " + table + column_of_extras(layer))
                 : "NULL::text";
    default:
      return {};
  }
}

std::string moved_sql(const std::string& shape, const std::string& x, const std::string& y) {
  constexpr char kAsItIs[] =
      "1::float8, 0::float8, 0::float8, 0::float8, 1::float8, 0::float8, "
      "0::float8, 0::float8, 1::float8, ";
  return "kob_gis.ST_Affine(" + shape + ", " + kAsItIs + x + ", " + y + ", 0::float8)";
}
std::string scaled_sql(const std::string& shape, double x, double y) {
  return "kob_gis.ST_Scale(" + shape + ", kob_gis.ST_MakePoint(" + float_sql(x) + ", " +
         float_sql(y) + ", 1::float8, 1::float8))";
}

std::string lines_of_arcs_sql(const std::string& shape) {
  return "kob_gis.ST_CurveToLine(" + shape + ", 32::float8, 0::integer, 0::integer)";
}
std::string with_heights_and_measures_sql(const std::string& shape) {
  return "kob_gis.ST_Force4D(" + shape + ", 0::float8, 0::float8)";
}

std::string hash_sql(const std::vector<std::string>& columns) {
  std::string parts;
  for (const std::string& column : columns) add_to(parts, call("kob_part", column), " || ");
  return call("kob_hash", parts);
}

}  // namespace kob::store
