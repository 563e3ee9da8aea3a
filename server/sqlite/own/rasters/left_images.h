// Images that one statement takes from some rows and gives to others.
//
// SQLite changes row after row, and with the last row that names an image its triggers take that
// away: also when the next row is about to get it. So while an UPDATE runs the images stay, and
// those that no row names then go behind it.
#ifndef KOB_SERVER_SQLITE_OWN_RASTERS_LEFT_IMAGES_H_
#define KOB_SERVER_SQLITE_OWN_RASTERS_LEFT_IMAGES_H_

#include <functional>
#include <string>

#include "server/store/session/session.h"

namespace kob::store {

struct RasterColumn;

// Deletes an image, ?1, unless a row names it. Its tables lie in `schema`, which ends with a dot.
std::string end_of_image_sql(const RasterColumn& column, const std::string& schema);

bool may_exchange_images(const Statement& statement);
// All of it is done or nothing.
int32_t run_keeping_images(Session& s, const std::function<int32_t()>& run);

// kob_is_left(column, image): is the image to stay until the statement has ended? Notes it then.
void add_left_images(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_RASTERS_LEFT_IMAGES_H_
