#include "own/layers/shape_sql.h"

#include <cmath>

#include "base/protocol/layer_record.h"
#include "kob/layer_attributes.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_extras.h"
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
constexpr char kShapeFunctions[] = R"(
DO $kob$ DECLARE path CONSTANT text := pg_catalog.current_setting('search_path'); BEGIN
PERFORM pg_catalog.set_config('search_path', pg_catalog.format('pg_catalog, %I', nspname::text), true)
  FROM pg_catalog.pg_extension JOIN pg_catalog.pg_namespace n ON n.oid = extnamespace
  WHERE extname = 'postgis';
IF FOUND AND to_regproc('kob_store.kob_boxes_meet') IS NULL THEN
CREATE FUNCTION kob_store.kob_entity_type(shape geometry, lines integer) RETURNS integer
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  CASE WHEN ST_IsEmpty(shape) THEN 0
    ELSE CASE ST_Dimension(shape) WHEN 0 THEN 1 WHEN 2 THEN 8
      ELSE CASE WHEN lines = 8 OR (lines = 12 AND ST_IsSimple(shape)) THEN 4 ELSE 2 END END
    + CASE WHEN ST_NumGeometries(shape) > 1 THEN 256 ELSE 0 END END;
CREATE FUNCTION kob_store.kob_shape_type(shape geometry, lines integer) RETURNS integer
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  greatest((kob_store.kob_entity_type(shape, lines) & 15) << 1, 1);
CREATE FUNCTION kob_store.kob_num_points(shape geometry) RETURNS integer
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  ST_NPoints(shape) + greatest(ST_NumGeometries(shape) - 1, 0);
CREATE FUNCTION kob_store.kob_length(shape geometry) RETURNS double precision
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN ST_Length(shape) + ST_Perimeter(shape);
CREATE FUNCTION kob_store.kob_height(shape geometry, is_least boolean) RETURNS double precision
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  CASE WHEN ST_Zmflag(shape) >= 2 THEN
    CASE WHEN is_least THEN ST_ZMin(shape) ELSE ST_ZMax(shape) END END;
CREATE FUNCTION kob_store.kob_measure(shape geometry, is_least boolean) RETURNS double precision
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  (SELECT CASE WHEN is_least THEN min(m) ELSE max(m) END FROM
    (SELECT ST_M(geom) AS m FROM ST_DumpPoints(shape)) points WHERE m <> 'NaN');
CREATE FUNCTION kob_store.kob_boxes_meet(shape geometry, other geometry) RETURNS boolean
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  shape && other AND ST_Intersects(ST_Envelope(shape), ST_Envelope(other));
CREATE FUNCTION kob_store.kob_transform(shape geometry, srid integer) RETURNS geometry
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN ST_Transform(shape, srid);
CREATE FUNCTION kob_store.kob_transformed(shape geometry, srid integer) RETURNS geometry
  LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE SET search_path = pg_catalog, pg_temp AS $$
  BEGIN
    RETURN kob_store.kob_transform(shape, srid);
  EXCEPTION WHEN internal_error OR data_exception THEN
    RETURN NULL;
  END $$;
END IF;
PERFORM pg_catalog.set_config('search_path', path, true);
END $kob$;
)";

// A plane that goes around the earth has each place once more a `turn` further. A window is only
// looked for there when it reaches out of the range from `low` to `high` (range_without_turns):
// that takes PostgreSQL as long as all else of a small one.
//
// PostgreSQL puts the bodies in place of the calls, as long as they are so plain. Then it works out
// all that only the window tells, and finds the rows by the index.
//
// kob_turned() is called as it is. PL/pgSQL begins faster than SQL, and finds PostGIS by the path
// that the function was made with.
//
// Where others may create functions beside those of PostGIS, one of theirs may fit better: so each
// argument has the very type that PostGIS and PostgreSQL have theirs for. kob_height() is made anew
// for that.
constexpr char kTurnFunctions[] = R"(
DO $kob$ DECLARE path CONSTANT text := pg_catalog.current_setting('search_path'); BEGIN
PERFORM pg_catalog.set_config('search_path', pg_catalog.format('pg_catalog, %I, pg_temp', nspname::text),
  true)
  FROM pg_catalog.pg_extension JOIN pg_catalog.pg_namespace n ON n.oid = extnamespace
  WHERE extname = 'postgis';
IF FOUND AND to_regproc('kob_store.kob_turned') IS NULL THEN
CREATE OR REPLACE FUNCTION kob_store.kob_height(shape geometry, is_least boolean)
  RETURNS double precision LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
  CASE WHEN ST_Zmflag(shape) >= 2 THEN
    CASE WHEN is_least THEN ST_ZMin(shape::box3d) ELSE ST_ZMax(shape::box3d) END END;
CREATE FUNCTION kob_store.kob_turned(shape geometry, turn double precision,
  middle double precision) RETURNS geometry[] LANGUAGE plpgsql IMMUTABLE STRICT PARALLEL SAFE
  SET search_path FROM CURRENT AS $$
DECLARE
  sides CONSTANT box3d := shape::box3d;
  width CONSTANT float8 := ST_XMax(sides) - ST_XMin(sides);
  has_sides CONSTANT boolean := width < turn * '0.999999';
  o CONSTANT float8 := 0;
  l CONSTANT float8 := 1;
  -- A hair less leaves no gap where numbers were rounded.
  way CONSTANT float8 := CASE WHEN has_sides THEN turn
    ELSE least(turn, width) * '0.999999999999' END;
  turns CONSTANT float8 := round(((ST_XMin(sides) + ST_XMax(sides)) / '2' - middle) / turn);
  -- As moved_sql() has it.
  g CONSTANT geometry := ST_Affine(shape, l, o, o, o, l, o, o, o, l, -turn * turns, o, o);
  places CONSTANT geometry[] := ARRAY[g, ST_Affine(g, l, o, o, o, l, o, o, o, l, way, o, o),
    ST_Affine(g, l, o, o, o, l, o, o, o, l, -way, o, o)];
BEGIN
  -- As is_on_earth() has it: metres in a layer of degrees lie at one place. What is cut at the end has
  -- no sides, either, and may lie within another shape as it is.
  RETURN CASE WHEN greatest(-ST_YMin(sides), ST_YMax(sides)) > turn * '0.51' THEN ARRAY[shape]
    WHEN has_sides THEN places ELSE ARRAY[ST_Union(places), g] END;
END $$;
-- A line that goes straight down is a point there, for which ST_Relate would take nothing at all.
CREATE FUNCTION kob_store.kob_in_plan(shape geometry) RETURNS geometry
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN ST_Dimension(shape) = 1 AND ST_Length2D(shape) = '0' THEN ST_Points(shape)
    ELSE shape END;
CREATE FUNCTION kob_store.kob_relates(shape geometry, other geometry, pattern text) RETURNS boolean
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN pattern IS NULL THEN kob_store.kob_boxes_meet(shape, other)
    WHEN pattern ~* '^[F*]{2}.[F*]{2}' THEN
      ST_Relate(kob_store.kob_in_plan(shape), other, pattern)
    ELSE shape && other AND ST_Relate(kob_store.kob_in_plan(shape), other, pattern) END;
-- What holds for shapes that are far apart holds for others only if it does at each place.
CREATE FUNCTION kob_store.kob_relates_to_any(shape geometry, others geometry[], pattern text)
  RETURNS boolean LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN pattern ~* '^[F*]{2}.[F*]{2}' THEN kob_store.kob_relates(shape, others[1], pattern)
      AND (others[2] IS NULL OR kob_store.kob_relates(shape, others[2], pattern))
      AND (others[3] IS NULL OR kob_store.kob_relates(shape, others[3], pattern))
    ELSE kob_store.kob_relates(shape, others[1], pattern)
      OR (others[2] IS NOT NULL AND kob_store.kob_relates(shape, others[2], pattern))
      OR (others[3] IS NOT NULL AND kob_store.kob_relates(shape, others[3], pattern)) END;
CREATE FUNCTION kob_store.kob_relates_around(shape geometry, other geometry, pattern text,
  turn double precision, low double precision, high double precision) RETURNS boolean
  LANGUAGE sql IMMUTABLE PARALLEL SAFE RETURN
  CASE WHEN ST_XMin(other::box3d) <= low OR ST_XMax(other::box3d) >= high
    THEN kob_store.kob_relates_to_any(shape, kob_store.kob_turned(other, turn, (low + high) / '2'),
      pattern)
    ELSE kob_store.kob_relates(shape, other, pattern) END;
-- A line that doesn't come back to where it began has been around a pole, which it gets then.
CREATE FUNCTION kob_store.kob_unrolled_line(line geometry, turn double precision) RETURNS geometry
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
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
CREATE FUNCTION kob_store.kob_unrolled(shape geometry, turn double precision) RETURNS geometry
  LANGUAGE sql IMMUTABLE STRICT PARALLEL SAFE RETURN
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
END IF;
PERFORM pg_catalog.set_config('search_path', path, true);
END $kob$;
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
  return std::string(kPlainFunctions) + kShapeFunctions + kPlaces;
}
std::string turn_functions_sql() {
  return kTurnFunctions;
}

// A store may be older than this server's functions, or than PostGIS in its database.
int32_t need_shape_functions(Session& s) {
  const auto are_there = [&] {
    Statement row = s.database.prepare("SELECT to_regproc('kob_store.kob_turned') IS NOT NULL");
    return row.step() && row.number(0);
  };
  if (are_there()) return GXE_SUCCESS;
  int32_t status = s.alone([&] {
    const int32_t made = make_catalogue(s);
    return made ? made : s.run((std::string(kShapeFunctions) + kTurnFunctions).c_str());
  });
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
  const std::string all = geometry_sql(&layer, shape) + ", kob_gis.ST_GeomFromText(?, " +
                          std::to_string(layer.info.coordref->srid) + "), " +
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
