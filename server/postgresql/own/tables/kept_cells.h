// The cells of tables with a static description, so that a map of many rows takes no longer than
// its cells. What is kept of them lies in one table of the server, and is added up by whoever reads
// it:
//
//   table_id          whose rows they are
//   grid, level, x, y the cell, see grid_sql.h. Grid 0: a place, where rows were added, changed or
//                     deleted since the cells were counted
//   num_rows          how many more there are, below 0 for fewer
//   counts, sums      the same for each column that the description names, of values and their sum
//
// So those who edit a table don't wait for each other, and need no cells: a trigger notes the
// places. A cell has many of these rows until somebody brings them together (keep_cells).
//
// kob_keeps_cells(table) tells whether they count. They don't when the table was written anew, has
// lost a trigger, or has parts, nor for users from whom it may hide rows. The statement that reads
// them asks, and goes to the table itself then.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_KEPT_CELLS_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_KEPT_CELLS_H_

#include <string>

#include "own/tables/grid_sql.h"
#include "server/store/tables/cell_queries.h"

namespace kob::store {

std::string kept_cells_sql();
// Who reads them, and for whom they count.
std::string kept_cells_rights_sql();

// The condition that kept cells count for a layer.
std::string has_kept_cells(const Layer& layer);
// A query for them, as a table with kob_x, kob_y and the statistics kob_1 and so on. Empty for what
// isn't kept.
std::string kept_cells_of(Session& s, const CellsQuery& query, const GridSql& grid);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_KEPT_CELLS_H_
