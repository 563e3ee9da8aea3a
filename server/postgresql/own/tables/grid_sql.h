// The grids of base/geometry/cells.h in PostgreSQL's own SQL, reckoned in the same steps: so a
// place on the edge of two cells is in the same one of them for all.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_GRID_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_GRID_SQL_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

std::string float_sql(double value);
// One of PostgreSQL's. Others may have one for the type of a column. The quotes tell it from a
// question to the catalogue (own_sql.cpp), where a client's clause would get another meaning.
inline std::string own_aggregate(const char* function) {
  return "\"pg_catalog\"." + std::string(function);
}

// The centre of what a shape covers, NULL where that lies beyond all maps: other programs store
// such shapes, and PostgreSQL would fail to reckon with them.
std::string place_of_shape(const std::string& shape);

// How SQL finds the cell of a row, and says what it is.
struct GridSql {
  // `kob_at`, the centre of a row's shape, as the grid has it. Rows without one lie nowhere.
  std::string place = "kob_at";
  // The numbers of the cell of such a place; NULL beyond the grid.
  std::string x, y;
  // Of the cell (kob_x, kob_y).
  std::string code, outline;
};
// `plane` is the reference of a layer, with its system.
int32_t make_grid_sql(Session& s, const GX_COORDREF& plane, int32_t type, int32_t level,
                      GridSql* sql);

// The rows of a table expression, which has `kob_at` and these columns (", a, b"), with the numbers
// of their cells as kob_x and kob_y. Each place is reckoned once (kob_once), since it is needed
// many times.
std::string in_cells(const GridSql& grid, const std::string& places, const std::string& columns);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_GRID_SQL_H_
