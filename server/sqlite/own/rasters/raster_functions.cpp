#include "own/rasters/raster_functions.h"

#include "own/database/sql_function.h"
#include "server/store/rasters/raster_rows.h"

namespace kob::store {
namespace {

void choose_id(sqlite3_context* context, int, sqlite3_value** arguments) {
  auto& s = *static_cast<Session*>(sqlite3_user_data(context));
  const Cell given = arguments[0], former = arguments[1], column = arguments[2];
  const bool keeps =
      !given.is_null() && !former.is_null() && keeps_raster(s, column.number(), former.number());
  sqlite3_result_value(context, keeps ? former.get() : given.get());
}

}  // namespace

void add_raster_functions(Session& s) {
  // It notes what it was asked for, by which rows are changed: no view or trigger may do that.
  add_function<choose_id>(s.database.get(), "kob_raster", 3, SQLITE_UTF8 | SQLITE_DIRECTONLY, &s);
}

}  // namespace kob::store
