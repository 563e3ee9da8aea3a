// Columns of rasters: a column of a user's table, declared `raster`, holds the ids of its rasters;
// NULL is none. docs/store.md shows the tables behind it.
//
// An id names one raster among those of all columns, and never another one later: so what SQL does
// with ids is always clear. Rows of one column may share a raster. Whose id comes into another
// column is copied for the row, which gets the id of the copy, and an id that names none is
// refused. Rasters go with the last row that names them. Triggers do all this, so that it holds for
// whatever any program does. They, and how ids are drawn, are each database's own
// (raster_tables.cpp in its folder).
#ifndef KOB_SERVER_STORE_RASTERS_RASTER_COLUMNS_H_
#define KOB_SERVER_STORE_RASTERS_RASTER_COLUMNS_H_

#include <memory>
#include <optional>
#include <string>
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
// Those that a column's table shows, by the names that they have there: it may be a view.
std::vector<RasterColumn> shown_raster_columns(Session& s, const Origin& column);

// The tables behind the columns, in the words of all databases.
extern const char kRasterTables[];
// Behind make_catalogue(), before a column is made.
int32_t make_raster_tables(Session& s);

// A new raster of the column, empty as yet. It comes before the row that names it.
int32_t make_raster(Session& s, const RasterColumn& column, int32_t* id);
int32_t delete_raster(Session& s, int32_t id);
// Gives all that one has to another one, which is empty.
int32_t copy_raster(Session& s, int32_t from, int32_t to);
// The same as SQL, where each is an expression. The tables lie in `schema`, which ends with a dot.
std::string copy_sql(const std::string& from, const std::string& to,
                     const std::string& schema = "");

// Makes the triggers and the index for the rows with rasters, and takes them away.
int32_t watch_raster_column(Session& s, const RasterColumn& column);
int32_t unwatch_raster_column(Session& s, const RasterColumn& column);

// Until the transaction ends nobody else changes the raster, nor what belongs to it.
int32_t hold_raster(Session& s, int64_t column, int64_t raster);
// Do all statements within a OneLook see the same? Else an image may change between them.
bool looks_are_whole();

// Behind an UPDATE that has given a row an image: notes what became of the one that the row had
// (Session::raster_update).
int32_t note_raster_update(Session& s);

// Before a table or a column goes, with all that the column has.
int32_t forget_raster_column(Session& s, const RasterColumn& column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_RASTER_COLUMNS_H_
