// Tables whose shapes are gathered into cells for maps at small scales.
//
//   kob_cells            a row for each table that has cells, with its grids and references
//   kob_cell_statistics  the statistics that its description names
#ifndef KOB_SERVER_STORE_TABLES_CELL_QUERIES_H_
#define KOB_SERVER_STORE_TABLES_CELL_QUERIES_H_

#include <string>
#include <vector>

#include "server/store/database/condition.h"
#include "server/store/database/summary.h"
#include "server/store/layers/layers.h"

namespace kob::store {

// How a table has its cells.
struct CellsDescription {
  LayerPtr layer;
  std::u16string side_table;
  std::vector<int32_t> bin_types, srids;
  bool is_static = false;
  int16_t min_lod = 0, max_lod = 0;
};

// What a client wants to know of each cell.
struct CellStatistic {
  bool counts_rows = false;  // by the column of shapes, which has one for each
  int32_t statistic = 0;     // GX_SUM_STATS and its like
  std::string column;        // as SQL names it
  int32_t type = 0;          // of the value: GX_INT32_TYPE and its like
  std::string name;          // that it has in the result, for SQL
};
constexpr int kMostCellStatistics = 100;
struct CellsQuery {
  LayerPtr layer;
  int32_t grid = 0, level = 0;              // GX_BIN_GEOHASH and its like; 1 is the coarsest level
  int32_t first_kept = 1, last_kept = 0;    // levels of all rows that a static description names
  std::vector<CellStatistic> statistics{};  // kMostCellStatistics at most
};
// Are these conditions for rows of the table? They may have so many markers.
int32_t try_conditions(Session& s, const Layer& layer, const Condition& conditions,
                       int most_markers, int* num_markers);

// --- What each database does in its own way ---

// A statement that gives the cells: `bin`, the outline under the name of the shape column, and the
// statistics. Clause and filter choose the rows that count.
int32_t write_cells_query(Session& s, const CellsQuery& query, const Text& clause,
                          const Text& filter, std::string* sql);
// The only statistic of a query over the cells of each level, from the first one to that of the
// query. Cells without a value count for none.
int32_t measure_cells(Session& s, const CellsQuery& query, int32_t first_level, const Text& clause,
                      std::vector<Summary>* levels);

// For a static description, when it is new, and whenever a client wants the cells computed anew.
// What isn't kept is counted when somebody asks.
int32_t keep_cells(Session& s, const CellsDescription& cells);
int32_t drop_kept_cells(Session& s, const Layer& layer);
bool are_kept(Session& s, const CellsQuery& query);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_CELL_QUERIES_H_
