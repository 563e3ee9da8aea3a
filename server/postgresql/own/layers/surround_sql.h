// What lies within a distance of a shape in degrees, measured on the earth.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_SURROUND_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_SURROUND_SQL_H_

#include <string>

namespace kob::store {

// Makes kob_around(shape, metres), which surrounds what is too large for one map, by functions of
// shape_sql.cpp.
std::string surround_functions_sql();

// `shape` is one as a statement calls it. The result goes on beyond the 180th meridian; it is NULL
// around what lies nowhere on the earth.
std::string surround_on_earth(const std::string& shape, double metres);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_SURROUND_SQL_H_
