// Columns of rasters: a column of a user's table, declared `raster`, holds the ids of its rasters;
// NULL is none. docs/store.md shows the tables behind it.
//
// Rasters go with the last row that names them, whoever deletes it: triggers do it, so that other
// programs leave nothing behind either.
#ifndef KOB_SERVER_STORE_RASTERS_RASTER_COLUMNS_H_
#define KOB_SERVER_STORE_RASTERS_RASTER_COLUMNS_H_

#include <memory>
#include <optional>
#include <vector>

#include "kob/layer.h"
#include "kob/raster_column.h"
#include "server/store/session/session.h"

namespace kob::store {

struct RasterColumn {
  int64_t id = 0;
  std::u16string table, name;
};

// Nothing for a column that is none, or with an error of the session when nobody can know.
std::optional<RasterColumn> find_raster_column(Session& s, int64_t id);
std::optional<RasterColumn> find_raster_column(Session& s, std::u16string_view table,
                                               std::u16string_view column);
std::vector<RasterColumn> raster_columns_of(Session& s, std::u16string_view table);

// The next id of a raster of the column. Ids never come twice.
int32_t take_raster_id(Session& s, const RasterColumn& column, int32_t* id);

// Makes what takes rasters away with the last row that names them.
int32_t watch_raster_column(Session& s, const RasterColumn& column);

// Before a table or a column goes, with all that the column has.
int32_t forget_raster_column(Session& s, const RasterColumn& column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_RASTER_COLUMNS_H_
