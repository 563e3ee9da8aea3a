// Images whose column has gone.
//
// What a client drops takes its images along. Another program may have dropped a table because it
// has made it anew, and the copy has the numbers of the images: so these stay until nobody can need
// them. They belong to no table, so only the owner of the store sees them.
#ifndef KOB_SERVER_POSTGRESQL_OWN_RASTERS_LOST_IMAGES_H_
#define KOB_SERVER_POSTGRESQL_OWN_RASTERS_LOST_IMAGES_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

std::string lost_images_sql();
std::string named_images_sql();  // the function that looks whether a column has their numbers

// For the owner of the store: those that nobody needs go.
int32_t clear_lost_images(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_RASTERS_LOST_IMAGES_H_
