#include "own/layers/layer_index.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/geometry/tq.h"
#include "own/guards/guards.h"
#include "own/layers/shape_extras.h"
#include "own/layers/shape_sql.h"
#include "own/session/catalogue.h"
#include "own/session/errands.h"
#include "own/session/foreign_changes.h"
#include "own/tables/remade_indexes.h"
#include "own/tables/retyped_columns.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

constexpr uint32_t kNoIndex = layer_flag::kNoSpatialIndex;

std::string sql_of_column(const GX_LAYERINFO& info) {
  return quoted(view(info.spatial_column));
}

std::string type_of_column(Session& s, const GX_LAYERINFO& info) {
  return "kob_gis.geometry(" + type_of_shapes(info.eflags) + "," +
         std::to_string(srid_of(s, *info.coordref)) + ")";
}

// As SQL takes them.
std::vector<std::string> indexes_of(Session& s, const GX_LAYERINFO& info) {
  std::vector<std::string> names;
  Statement row = s.database.prepare(
      std::string(
          "SELECT indexrelid::regclass FROM pg_catalog.pg_index JOIN pg_catalog.pg_class c ON "
          "c.oid = indexrelid JOIN pg_catalog.pg_am am ON am.oid = relam JOIN "
          "pg_catalog.pg_attribute ON attrelid = indrelid AND attnum = indkey[0] WHERE indrelid = "
          "to_regclass(?) AND attname = ?::text AND amname IN ('gist', 'spgist', 'brin') AND "
          "indpred IS NULL AND NOT ") +
      kIsLeft);
  row.bind(1, quoted_table(view(info.table))).bind(2, view(info.spatial_column));
  while (row.step()) names.push_back(to_utf8(row.text(0)));
  return names;
}

}  // namespace

// --- The column ---------------------------------------------------------------------------------

static int32_t make_column(Session& s, const GX_LAYERINFO& info) {
  const std::string type = type_of_column(s, info);
  const std::string alter = "ALTER TABLE " + quoted_table(view(info.table)),
                    column = sql_of_column(info);
  const auto declared = declaration_in(s, view(info.table), view(info.spatial_column));
  if (!declared) {
    const int32_t status = check_new_part(view(info.spatial_column));
    return status ? status : s.run((alter + " ADD COLUMN " + column + " " + type).c_str());
  }
  const bool is_shape = *declared == u"geometry" || *declared == u"geography";
  if (is_shape)
    for (const ShapeType& known : shape_types_of(s, view(info.table)))
      if (known.column == view(info.spatial_column) && known.is_closed) return GXE_SUCCESS;
  if (!is_shape && *declared != u"bytea")
    return s.error(
        GXE_INVALID_COLUMN_TYPE, sqlstate("42804"),
        u"column " + std::u16string(view(info.spatial_column)) + u" is declared as " + *declared);
  Statement value = s.database.prepare("SELECT 1 FROM " + quoted_table(view(info.table)) +
                                       " WHERE " + column + " IS NOT NULL LIMIT 1");
  const bool has_values = value.step();
  value.reset();
  if (has_values) return is_shape ? GXE_SUCCESS : GXE_INVALID_COLUMN_TYPE;
  return s.run((alter + " ALTER COLUMN " + column + " TYPE " + type + " USING NULL").c_str());
}

// One that has no shapes yet gets the right type. That of another program stays as it is.
int32_t make_shape_column(Session& s, const GX_LAYERINFO& info) {
  const int32_t status = make_column(s, info);
  return status ? status : make_extras_column(s, info);
}

namespace {

// The shapes that a column has, as another type of column takes them.
std::string converted(const std::string& column, const GX_LAYERINFO& from, const GX_LAYERINFO& to,
                      int32_t srid) {
  constexpr uint32_t kDimensions = GX_3D_MASK | GX_MEASURE_MASK;
  std::string shape = column;
  const std::string type = type_of_shapes(to.eflags);
  if (type.starts_with("Multi"))
    shape = "kob_gis.ST_Multi(" + shape + ")";
  else if (!type.starts_with("Geometry"))
    shape = "CASE WHEN kob_gis.ST_NumGeometries(" + shape + ") = 1 THEN kob_gis.ST_GeometryN(" +
            shape + ", 1) ELSE " + shape + " END";
  if ((from.eflags ^ to.eflags) & kDimensions) {
    const bool has_z = to.eflags & GX_3D_MASK, has_m = to.eflags & GX_MEASURE_MASK;
    shape = has_z && has_m ? with_heights_and_measures_sql(shape)
            : has_z        ? "kob_gis.ST_Force3DZ(" + shape + ", 0::float8)"
            : has_m        ? "kob_gis.ST_Force3DM(" + shape + ", 0::float8)"
                           : "kob_gis.ST_Force2D(" + shape + ")";
  }
  // PostgreSQL refuses those of other systems.
  return "CASE WHEN kob_gis.ST_SRID(" + column + ") IN (0, " + std::to_string(from.coordref->srid) +
         ") THEN kob_gis.ST_SetSRID(" + shape + ", " + std::to_string(srid) + ") ELSE " + column +
         " END";
}

}  // namespace

int32_t change_shape_column(Session& s, const Layer& old, const GX_LAYERINFO& info) {
  if (old.info.eflags & layer_flag::kGeography) return GXE_SUCCESS;
  const std::string type = type_of_column(s, info), column = sql_of_column(info);
  if (type != type_of_column(s, old.info)) {
    const std::string shapes = converted(column, old.info, info, srid_of(s, *info.coordref));
    if (int32_t status =
            retype(s, "ALTER TABLE " + quoted_table(view(info.table)) + " ALTER COLUMN " + column +
                          " TYPE " + type + " USING " + shapes))
      return status;
  }
  return make_extras_column(s, info);
}

int32_t check_column_type(Session& s, int32_t type) {
  const bool is_shape =
      type == GX_SHAPE_TYPE || (type >= GX_POINT_TYPE && type <= GX_GEOMETRY_TYPE);
  return !is_shape || s.database.has_shapes()
             ? GXE_SUCCESS
             : s.error(GXE_DBMS_UNSUPPORTED, kUnsupported, u"the database has no PostGIS");
}

// An entry of a table that is gone would be in the way of a new one.
int32_t check_layer_table(Session& s, std::u16string_view table) {
  if (int32_t status = follow_foreign_changes(s)) return status;
  if (int32_t status = check_users_table(s, table)) return status;
  if (int32_t status = check_column_type(s, GX_SHAPE_TYPE)) return status;
  return exists(s, table) ? GXE_SUCCESS : refuse_missing(s, table);
}

bool is_left_over(Session& s, const Layer& layer) {
  return !has_column(s, layer);
}
bool has_column(Session& s, const Layer& layer) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_attribute JOIN pg_catalog.pg_type t ON t.oid = atttypid WHERE "
      "attrelid = to_regclass(?) AND attname = ?::text AND NOT attisdropped AND "
      "coalesce(nullif(typbasetype, '0'), t.oid) IN " +
      s.database.types_of_shapes());
  row.bind(1, quoted_table(view(layer.info.table))).bind(2, view(layer.info.spatial_column));
  return row.step();
}

// --- The index ----------------------------------------------------------------------------------

bool has_spatial_index(const Layer& layer) {
  return !(layer.info.eflags & kNoIndex);
}

std::u16string find_spatial_index(Session& s, const Layer& layer) {
  const std::vector<std::string> names = indexes_of(s, layer.info);
  if (names.empty()) return {};
  const std::u16string name = from_utf8(names[0]);
  return letters_of_name(std::u16string_view(name).substr(last_unquoted(name, u'.') + 1));
}

// Unless the column has one. Of views and foreign tables those behind them have theirs.
int32_t make_index(Session& s, const GX_LAYERINFO& info, int32_t layer) {
  const std::optional<Relation> relation = find_relation(s, view(info.table));
  if (relation && relation->shows_others() && !relation->is_materialized) return GXE_SUCCESS;
  if (!indexes_of(s, info).empty()) return GXE_SUCCESS;
  return s.run(("CREATE INDEX kob_index_" + std::to_string(layer) + " ON " +
                quoted_table(view(info.table)) + " USING gist (" + sql_of_column(info) + ")")
                   .c_str());
}

// Nobody else can read the table until the transaction ends, so it has to be one without rows.
bool put_index_off(Session& s, const Layer& layer) {
  const std::string table = quoted_table(view(layer.info.table));
  const auto is_empty = [&] {
    Statement row = s.database.prepare("SELECT 1 FROM " + table + " LIMIT 1");
    return !row.step() && row.is_done();
  };
  const auto run = [&](const std::string& sql) { return s.database.run(sql.c_str()); };
  const std::vector<std::string> indexes = indexes_of(s, layer.info);
  const bool is_own =
      indexes.size() == 1 && indexes[0].ends_with("kob_index_" + std::to_string(layer.id()));
  const bool has_gone = is_own && is_empty() &&
                        run("LOCK TABLE " + table + " IN ACCESS EXCLUSIVE MODE NOWAIT") &&
                        is_empty() && run("DROP INDEX " + indexes[0]);
  s.database.forget_failure();
  return has_gone;
}

int32_t set_index_flag(Session& s, const Layer& layer, bool has_index) {
  Statement update = s.database.prepare(
      "UPDATE kob_layers SET eflags = (eflags & ~ ?1::bigint) | ?2::bigint WHERE layer_id = ?3");
  update.bind(1, int64_t{kNoIndex}).bind(2, has_index ? 0 : int64_t{kNoIndex});
  s.layers.forget();
  return update.bind(3, int64_t{layer.id()}).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t leave_without_index(Session& s, const Layer& layer) {
  return set_index_flag(s, layer, false);
}

int32_t drop_spatial_index(Session& s, const Layer& layer) {
  for (const std::string& index : indexes_of(s, layer.info))
    if (int32_t status = s.run(("DROP INDEX " + index).c_str())) return status;
  return leave_without_index(s, layer);
}

int32_t restore_spatial_index(Session& s, const Layer& layer) {
  const int32_t status = make_index(s, layer.info, layer.id());
  return status ? status : set_index_flag(s, layer, true);
}

int32_t fill_indexes(Session& s, std::u16string_view table) {
  for (const LayerPtr& layer : layers_of(s, table))
    for (const std::string& index : indexes_of(s, layer->info))
      if (int32_t status = remake(s, "INDEX " + index, table)) return status;
  return GXE_SUCCESS;
}

namespace {

GX_ENVELOPE envelope_in(Statement& row) {
  if (!row.step() || row.is_null(0))
    return {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  return {row.real(0), row.real(1), row.real(2), row.real(3)};
}
// Of the type that PostGIS has these functions for. Where others may create some, there may be one
// that fits another type better.
constexpr char kSides[] =
    "SELECT kob_gis.ST_XMin(e::kob_gis.box3d), kob_gis.ST_YMin(e::kob_gis.box3d), "
    "kob_gis.ST_XMax(e::kob_gis.box3d), kob_gis.ST_YMax(e::kob_gis.box3d) FROM ";

// The table, and that with its changes in states.
std::vector<std::string> tables_with_shapes(Session& s, const Layer& layer) {
  std::vector<std::string> tables = {quoted_table(view(layer.info.table))};
  const VersionedPtr versions = versioned_table(s, view(layer.info.table));
  if (versions && !versions->hides_rows) tables.push_back(versions->changes());
  return tables;
}

// A condition for the shapes that are read, where the column takes those of other systems, too.
std::string of_its_system(Session& s, const Layer& layer) {
  const std::optional<ShapeType> type = shape_type_of(s, layer.info);
  if (!type || type->names_srid || type->has_one_srid) return "TRUE";
  return "kob_gis.ST_SRID(" + sql_of_column(layer.info) + "::kob_gis.geometry) IN (" +
         std::to_string(layer.info.coordref->srid) + (is_registered(layer) ? ", 0)" : ")");
}

GX_ENVELOPE range_of(const Layer& layer) {
  GX_ENVELOPE range{};
  TqCoordRefGetXYEnvelope(layer.info.coordref, &range);
  return range;
}

// Of types that fit exactly, for the same reason.
std::string box_sql(const SidesSql& sides) {
  std::string sql;
  for (const std::string& side : sides) sql += side + "::float8, ";
  return "kob_gis.ST_MakeEnvelope(" + sql + "0)";
}

// A condition for shapes that lie within a range: no others are read. One without a
// number passes most comparisons, and would put an end to what ST_Extent had found until then. In
// brackets no index is taken for it, which would have to find all rows.
std::string lies_in_range(const std::string& shape, const SidesSql& sides) {
  const std::string range = box_sql(sides);
  return "(" + shape + " OPERATOR(kob_gis.@) " + range + " AND " + shape +
         " OPERATOR(kob_gis.&<) " + range + " AND " + shape + " OPERATOR(kob_gis.&<|) " + range +
         ") IS TRUE";
}

std::string counted_sql(Session& s, const Layer& layer, const std::string& table,
                        const SidesSql& range) {
  const std::string shape = sql_of_column(layer.info) + "::kob_gis.geometry";
  return std::string(kSides) + "(SELECT kob_gis.ST_Extent(" + shape + ") AS e FROM " + table +
         " WHERE " + of_its_system(s, layer) + " AND " + lies_in_range(shape, range) + ") counted";
}

GX_ENVELOPE counted_envelope(Session& s, const Layer& layer, const std::string& table) {
  Statement row = s.database.prepare(counted_sql(s, layer, table, {"?1", "?2", "?3", "?4"}));
  const GX_ENVELOPE range = range_of(layer);
  row.bind(1, range.minx).bind(2, range.miny).bind(3, range.maxx).bind(4, range.maxy);
  return envelope_in(row);
}

// How far the index reaches, also for rows that have gone, or never came to be. It tells nothing of
// a view, nor of a table in parts. Without an index for all rows PostGIS would tell what was there
// at the last ANALYZE.
GX_ENVELOPE reach_of_index(Session& s, const Layer& layer, const std::string& table) {
  Statement row = s.database.prepare(
      std::string(kSides) +
      "(SELECT kob_gis.ST_EstimatedExtent(replace(nspname, '\"', '\"\"'), replace(relname, '\"', "
      "'\"\"'), "
      "?2) AS e FROM pg_catalog.pg_class c JOIN "
      "pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE c.oid = to_regclass(?1) AND relkind "
      "= 'r' AND (SELECT bool_and(indpred IS NULL AND indisvalid) FROM pg_catalog.pg_index JOIN "
      "pg_catalog.pg_class i ON i.oid = indexrelid JOIN pg_catalog.pg_am am ON am.oid = i.relam "
      "JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND attnum = ANY (indkey) WHERE "
      "indrelid = c.oid AND amname = 'gist' AND attname = ?2::text)) known");
  row.bind(1, table).bind(2, view(layer.info.spatial_column));
  return envelope_in(row);
}

// Without such an index the table's owner looks. He may lack rights there himself, and on a standby
// nobody goes on errands. They bring whole numbers: so each side comes as its bits.
GX_ENVELOPE envelope_by_owner(Session& s, const Layer& layer, const std::string& table) {
  const GX_ENVELOPE reach = reach_of_index(s, layer, table), range = range_of(layer);
  if (reach.minx <= reach.maxx || s.database.has_failure()) return reach;
  std::string bits;
  for (const std::string side : {"minx", "miny", "maxx", "maxy"})
    add_to(bits,
           "('x'::text || \"pg_catalog\".encode(\"pg_catalog\".float8send(" + side +
               "), 'hex'))::bit(64)::bigint AS " + side,
           ", ");
  const std::vector<int64_t> sides =
      numbers_in_table(s, view(layer.info.table),
                       "SELECT " + bits + " FROM (" +
                           counted_sql(s, layer, table,
                                       {digits_of(range.minx), digits_of(range.miny),
                                        digits_of(range.maxx), digits_of(range.maxy)}) +
                           ") known (minx, miny, maxx, maxy) WHERE minx IS NOT NULL");
  s.database.forget_failure();
  const auto side = [&](size_t i) { return std::bit_cast<double>(sides[i]); };
  return sides.size() == 4 ? GX_ENVELOPE{side(0), side(1), side(2), side(3)} : reach;
}

// The index has 32 bits of each side, so it can't tell which of two rows reaches a little further.
double rounded(double side, double outwards) {
  return std::nextafter(static_cast<float>(side), static_cast<float>(outwards));
}

// The index finds the row that is nearest to each side of what it has.
GX_ENVELOPE known_envelope(Session& s, const Layer& layer, const std::string& table) {
  const GX_ENVELOPE all = reach_of_index(s, layer, table);
  const GX_ENVELOPE range = range_of(layer);
  // An index without shapes has a point there, too. Where a shape lies too far to be read, or has
  // no place, nothing is nearest to the sides.
  const bool is_sure = (all.minx < all.maxx || all.miny < all.maxy) && all.minx >= range.minx &&
                       all.miny >= range.miny && all.maxx <= range.maxx && all.maxy <= range.maxy;
  if (!is_sure) return counted_envelope(s, layer, table);
  const std::string shape = sql_of_column(layer.info) + "::kob_gis.geometry",
                    from = " FROM " + table + " WHERE " + shape + " IS NOT NULL AND " +
                           of_its_system(s, layer) + " ORDER BY " + shape +
                           " OPERATOR(kob_gis.<#>) ";
  const auto nearest = [&](const char* function, const SidesSql& side) {
    return "(SELECT " + std::string(function) + "(" + shape + "::kob_gis.box3d)" + from +
           box_sql(side) + " LIMIT 1)";
  };
  Statement row =
      s.database.prepare("SELECT " + nearest("kob_gis.ST_XMin", {"?1", "?2", "?1", "?4"}) + ", " +
                         nearest("kob_gis.ST_YMin", {"?1", "?2", "?3", "?2"}) + ", " +
                         nearest("kob_gis.ST_XMax", {"?3", "?2", "?3", "?4"}) + ", " +
                         nearest("kob_gis.ST_YMax", {"?1", "?4", "?3", "?4"}));
  row.bind(1, all.minx).bind(2, all.miny).bind(3, all.maxx).bind(4, all.maxy);
  const GX_ENVELOPE e = envelope_in(row);
  if (e.minx > e.maxx) return e;
  return {rounded(e.minx, -HUGE_VAL), rounded(e.miny, -HUGE_VAL), rounded(e.maxx, HUGE_VAL),
          rounded(e.maxy, HUGE_VAL)};
}

template <class Measure>
GX_ENVELOPE envelope_of_all(Session& s, const Layer& layer, Measure&& measure) {
  GX_ENVELOPE all{GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  for (const std::string& table : tables_with_shapes(s, layer)) {
    const GX_ENVELOPE e = measure(s, layer, table);
    if (e.minx > e.maxx) continue;
    const bool is_first = all.minx > all.maxx;
    all = is_first ? e
                   : GX_ENVELOPE{std::min(all.minx, e.minx), std::min(all.miny, e.miny),
                                 std::max(all.maxx, e.maxx), std::max(all.maxy, e.maxy)};
  }
  return all;
}

}  // namespace

GX_ENVELOPE present_envelope(Session& s, const Layer& layer) {
  return envelope_of_all(s, layer, counted_envelope);
}

GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer) {
  // The index tells this without a query, which would run what its owner has written.
  const RowsReadBy reader = rows_read_by(s, view(layer.info.table));
  if (reader == RowsReadBy::kNobody) return envelope_of_all(s, layer, reach_of_index);
  if (reader == RowsReadBy::kOwner) return envelope_of_all(s, layer, envelope_by_owner);
  const bool is_geography = layer.info.eflags & layer_flag::kGeography,  // which lies on the globe
      has_index = is_registered(layer) && has_spatial_index(layer) && !is_geography;
  return has_index ? envelope_of_all(s, layer, known_envelope) : present_envelope(s, layer);
}

// To look there makes each search slower by a tenth. So the index is asked again after a second, or
// when this session has changed rows.
bool may_lie_beyond_end(Session& s, const Layer& layer, const shape::Turn& turn) {
  if (layer.info.eflags & layer_flag::kGeography) return false;  // the globe has no end
  if (s.database.has_failure()) return true;                     // which somebody has to hear of
  const LayerPtr shown = layer.is_of_view ? layer_by_id(s, layer.id()) : nullptr;
  const Layer& stored = shown ? *shown : layer;
  BeyondEnd& known = s.beyond_ends[layer.id()];
  const BeyondEnd now{moment_of_extents(), s.database.num_changed_ever()};
  if (known.second == now.second && known.num_changed == now.num_changed)
    return known.may_lie_there;
  known = now;
  known.may_lie_there = std::ranges::any_of(tables_with_shapes(s, stored), [&](const std::string&
                                                                                   table) {
    const GX_ENVELOPE reach = reach_of_index(s, stored, table);
    return reach.minx > reach.maxx || shape::is_beyond_end({reach.minx, 0, reach.maxx, 0}, turn);
  });
  s.database.forget_failure();  // without the right to ask the user searches there each time
  return known.may_lie_there;
}

std::string plane_sql(const Layer& layer, const std::string& shape) {
  constexpr char kLongestEdge[] = "'50000'::float8";  // metres
  return layer.info.eflags & layer_flag::kGeography
             ? "kob_gis.ST_Segmentize(" + shape + "::kob_gis.geography, " + kLongestEdge +
                   ")::kob_gis.geometry"
             : shape;
}

// The index of a `geography` is one of the globe, which a window of the plane does not fit. The
// type of the column may be a domain, for which others may have an operator that fits better.
std::string meets_window(const Layer& layer, const std::string& shape, const SidesSql& sides) {
  const bool is_geography = layer.info.eflags & layer_flag::kGeography;
  return (is_geography ? plane_sql(layer, shape) : shape + "::kob_gis.geometry") +
         " OPERATOR(kob_gis.&&) " + box_sql(sides);
}

std::string rows_in_windows(Session&, const Layer& layer, const std::string& table, size_t count) {
  const std::string shape = table + "." + sql_of_column(layer.info);
  std::string all;
  for (size_t i = 0; i < count; ++i)
    add_to(all, meets_window(layer, shape, {"?", "?", "?", "?"}), " OR ");
  return "(" + all + ")";
}

}  // namespace kob::store
