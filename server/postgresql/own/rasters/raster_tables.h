// The tables with rasters, and who may do what with them.
//
// Images have the rights of the table to whose rows they belong: row security asks for these at
// each image, band and tile. An image that is being made belongs to nobody's row yet for others, so
// the transaction that makes it may do all with it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_RASTERS_RASTER_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_RASTERS_RASTER_TABLES_H_

#include <string>

namespace kob::store {

std::string raster_tables_sql();
// Who may do what with them.
std::string raster_rights_sql();
// The functions by which an image goes with its last row.
std::string followed_rows_sql();
// What becomes of an id that SQL puts into a row. Behind the tables.
std::string copied_images_sql();
// The function by which a copy gets its pixels.
std::string copy_raster_sql();

// Has the row of a column of rasters in `kob_raster_columns` as `c`: how its column is called now.
inline constexpr char kPresentRasterColumn[] =
    "(kob_store.kob_raster_place(c.column_id)).column_name";

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_RASTERS_RASTER_TABLES_H_
