// kob_raster(new, old, column): what UPDATE puts into a column of rasters. A row keeps the id that
// it has, and so its raster, unless other rows have it, too; NULL takes it away.
#ifndef KOB_SERVER_SQLITE_OWN_RASTERS_RASTER_FUNCTIONS_H_
#define KOB_SERVER_SQLITE_OWN_RASTERS_RASTER_FUNCTIONS_H_

#include "server/store/session/session.h"

namespace kob::store {

void add_raster_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_RASTERS_RASTER_FUNCTIONS_H_
