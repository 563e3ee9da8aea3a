// The tables with rasters, and who may do what with them.
//
// Images have the rights of the table to whose rows they belong: row security asks for these at
// each image, band and tile. An image that is being made belongs to nobody's row yet for others, so
// the transaction that makes it may do all with it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_RASTERS_RASTER_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_RASTERS_RASTER_TABLES_H_

#include <string>

namespace kob::store {

// The format that has brought them (kAdditions in server_tables.cpp).
inline constexpr int32_t kFormatOfRasters = 4;

std::string raster_tables_sql();
// The function behind the triggers of tables with images.
std::string follow_row_sql();
// That of a column of images that is entered.
std::string check_raster_column_sql();
std::string new_images_sql();
std::string hidden_images_sql();

// Has the row of a column of rasters in `kob_raster_columns` as `c`: how its column is called now.
inline constexpr char kPresentRasterColumn[] =
    "(kob_store.kob_raster_place(c.column_id)).column_name";

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_RASTERS_RASTER_TABLES_H_
