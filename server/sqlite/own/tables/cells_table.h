// The cells of a layer as a table for SQL, counted when it is asked:
//
//   SELECT bin, shape, rows, number_1 FROM kob_index_3_cells
//   WHERE grid = 3 AND level = 8 AND meets = 'POLYGON (...)' AND statistics = 'avg("price")'
//
//   bin           the code of the cell; NULL for the rows that lie beyond the grid
//   shape         its outline; NULL when that can't be stored
//   rows          whose centres it holds
//   count_1, integer_1, number_1, date_1, text_1, ntext_1
//                 the first statistic, as a column of that type, and so on to the hundredth
//   grid, level   GX_BIN_GEOHASH and its like; 1 is the coarsest level
//   meets         a shape, as rows have it or as text, whose envelope those of the rows must meet
//   statistics    functions of columns
//   clause        a condition for the rows, which may have one marker
//   value         for that
//
// All but the grid and its level may be left out.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_CELLS_TABLE_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_CELLS_TABLE_H_

#include <string_view>

#include "server/store/tables/cell_queries.h"

namespace kob::store {

// By which the column begins that holds the values of a statistic.
const char* column_for(const CellStatistic& statistic);

// After SQLite's complaint that there is no such table: adds it to the session if it is one of
// these.
bool add_missing_cells(Session& s, std::string_view complaint);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_CELLS_TABLE_H_
