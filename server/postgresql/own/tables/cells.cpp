// Cells are counted by a query in PostgreSQL's own SQL, which any program can run:
//
//   SELECT code AS bin, outline AS shape, kob_1 AS n FROM
//     (SELECT kob_x, kob_y, count(*) AS kob_1 FROM rows by their cells GROUP BY 1, 2)
#include "server/store/tables/cells.h"

#include "kob/statistics.h"
#include "own/database/dialect.h"
#include "own/database/shown_shapes.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_sql.h"
#include "own/tables/kept_cells.h"
#include "server/store/database/condition.h"
#include "server/store/database/numbers.h"
#include "server/store/layers/analyses.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/tables/cell_queries.h"

namespace kob::store {
namespace {

// With the type that clients expect, of the column that is called so.
std::string statistic_sql(const CellStatistic& wanted, const std::string& column) {
  if (wanted.counts_rows) return "count(*)::integer";
  const char* const type = wanted.statistic == GX_COUNT_STATS ? "::integer"
                           : holds_whole_numbers(wanted.type) ? "::bigint"
                           : holds_numbers(wanted.type)       ? "::float8"
                                                              : "";
  const char* const read_as = wanted.type == GX_UUID_TYPE ? "::text" : "";
  return own_aggregate(function_of_statistic(wanted.statistic)) + "(" + column + read_as + ")" +
         type;
}

// The cells by their numbers, as a table with the columns kob_x, kob_y and kob_1 for the first
// statistic.
std::string counted_sql(Session& s, const CellsQuery& query, const GridSql& grid,
                        const Condition& given) {
  const GX_LAYERINFO& layer = query.layer->info;
  std::string columns, names, statistics;
  for (size_t i = 0; i < query.statistics.size(); ++i) {
    const CellStatistic& wanted = query.statistics[i];
    const std::string name = "kob_" + std::to_string(i + 1);
    if (!wanted.counts_rows) {
      columns += ", " + wanted.column + " AS " + name;
      names += ", " + name;
    }
    statistics += ", " + statistic_sql(wanted, name) + " AS " + name;
  }
  const std::string kept = kept_cells_of(s, query, grid);
  Condition condition = given;
  if (!kept.empty()) condition.also("NOT " + has_kept_cells(*query.layer));
  const std::string places = "(SELECT kob_store.kob_once(" +
                             place_of_shape(
                                 plane_sql(*query.layer, quoted(view(layer.spatial_column)))) +
                             ") AS kob_at" + columns + " FROM " + quoted_table(view(layer.table)) +
                             condition.where() + condition.tail() + ") kob_places",
                    counted = "SELECT kob_x, kob_y" + statistics + " FROM " +
                              in_cells(grid, places, names) + " GROUP BY 1, 2";
  return "(" + (kept.empty() ? counted : kept + " UNION ALL " + counted) + ") kob_counted";
}

// Nothing where the plane leaves less than a layer can store.
std::string outline_sql(double unit) {
  const auto is_wide = [&](const std::string& axis) {
    return "kob_gis.ST_" + axis + "Max(kob_outline::kob_gis.box3d) - kob_gis.ST_" + axis +
           "Min(kob_outline::kob_gis.box3d) >= " + float_sql(unit);
  };
  return "CASE WHEN " + is_wide("X") + " AND " + is_wide("Y") + " THEN kob_outline END";
}

int32_t read_conditions(Session& s, const Layer& layer, const Text& clause, const Text& filter,
                        Condition* conditions) {
  *conditions = Condition(clause);
  if (!filter.empty()) conditions->also("(" + piece_of_sql(filter) + ")");
  int num_markers = 0;
  return try_conditions(s, layer, *conditions, 1, &num_markers);
}

}  // namespace

int32_t write_cells_query(Session& s, const CellsQuery& query, const Text& clause,
                          const Text& filter, std::string* sql) {
  const Layer& layer = *query.layer;
  OwnCoordref plane;
  GridSql grid;
  Condition conditions;
  GX_ENVELOPE range;
  int32_t status = need_shape_functions(s);
  if (!status) status = copy_with_system(*layer.info.coordref, &plane);
  if (!status) status = make_grid_sql(s, *plane, query.grid, query.level, &grid);
  if (!status) status = GXS_map_shape_error_to_kob(TqCoordRefGetXYEnvelope(plane.get(), &range));
  if (!status) status = read_conditions(s, layer, clause, filter, &conditions);
  if (status) return status;
  std::string statistics;
  for (size_t i = 0; i < query.statistics.size(); ++i)
    statistics += ", kob_" + std::to_string(i + 1) + " AS " + query.statistics[i].name;
  const std::string range_sql = "'BOX(" + digits_of(range.minx) + " " + digits_of(range.miny) +
                                "," + digits_of(range.maxx) + " " + digits_of(range.maxy) +
                                ")'::kob_gis.box2d";
  *sql = "SELECT " + grid.code + " AS bin, " + outline_sql(1 / plane->xyunits) + " AS " +
         quoted(view(layer.info.spatial_column)) + statistics +
         " FROM (SELECT kob_counted.*, kob_gis.ST_ClipByBox2D(" + grid.outline + ", " + range_sql +
         ") AS kob_outline FROM " + counted_sql(s, query, grid, conditions) +
         " OFFSET 0) kob_drawn" + shapes_are_of(table_of_cells(layer.id()));
  return GXE_SUCCESS;
}

int32_t measure_cells(Session& s, const CellsQuery& query, int32_t first_level, const Text& clause,
                      std::vector<Summary>* levels) {
  const int32_t type = query.statistics[0].type;
  const bool is_date = type == GX_DATE_TYPE;
  if (!is_date && !holds_numbers(type)) return GXE_INVALID_COLUMN_TYPE;
  OwnCoordref plane;
  Condition conditions;
  int32_t status = need_shape_functions(s);
  if (!status) status = copy_with_system(*query.layer->info.coordref, &plane);
  if (!status) status = read_conditions(s, *query.layer, clause, {}, &conditions);
  CellsQuery one = query;
  for (one.level = first_level; !status && one.level <= query.level; ++one.level) {
    GridSql grid;
    if (int32_t refused = make_grid_sql(s, *plane, one.grid, one.level, &grid)) return refused;
    Statement cell = s.database.prepare(
        "SELECT " + std::string(is_date ? "kob_julian_day(kob_1)" : "kob_1::float8") + " FROM " +
        counted_sql(s, one, grid, conditions) + " WHERE kob_x IS NOT NULL AND kob_1 IS NOT NULL");
    Summary& level = levels->emplace_back();
    while (cell.step()) level.add(cell.real(0));
    if (!cell.is_done()) status = s.dbms_error();
  }
  return status;
}

}  // namespace kob::store
