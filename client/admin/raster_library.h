// The library of the type ST_Pixgrid in the database, which a set-up may need first.
#ifndef KOB_CLIENT_ADMIN_RASTER_LIBRARY_H_
#define KOB_CLIENT_ADMIN_RASTER_LIBRARY_H_

#include "client/connection/request.h"

namespace kob {

struct RasterLibrary {
  bool is_usable = true;
  bool needs_sysadmin = false;   // only he can install it
  int32_t status = GXE_SUCCESS;  // of one that is not usable: 0, or why nobody can know
};

// The message is for what is missing.
RasterLibrary check_raster_library(Request& r, Text* message);

}  // namespace kob

#endif  // KOB_CLIENT_ADMIN_RASTER_LIBRARY_H_
