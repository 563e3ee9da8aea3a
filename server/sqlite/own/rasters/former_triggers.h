// Triggers on columns of images that earlier releases have made, with words that SQLite has known
// only since 2020. Where an older one reads the file it finds a mistake in the schema, and opens no
// table.
#ifndef KOB_SERVER_SQLITE_OWN_RASTERS_FORMER_TRIGGERS_H_
#define KOB_SERVER_SQLITE_OWN_RASTERS_FORMER_TRIGGERS_H_

#include <string>
#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

bool needs_new_sqlite(std::string_view trigger);
// Makes them anew in the words of this release. Empty where there are none.
std::string renewed_triggers_sql(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_RASTERS_FORMER_TRIGGERS_H_
