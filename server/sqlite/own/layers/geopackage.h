// The functions by which the triggers of a GeoPackage keep its spatial indexes: ST_IsEmpty,
// ST_MinX, ST_MaxX, ST_MinY and ST_MaxY. Without them nobody could add rows to its tables.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_GEOPACKAGE_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_GEOPACKAGE_H_

struct sqlite3;

namespace kob::store {

void add_geopackage_functions(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_GEOPACKAGE_H_
