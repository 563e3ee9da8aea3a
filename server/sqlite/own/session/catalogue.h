// The server's own tables (server/store/session/catalogue.h) as SQLite has them. A table that only
// a later release knows is no new format: it is made before its own first entry, and older programs
// go on working with the store.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_CATALOGUE_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_CATALOGUE_H_

#include "server/store/session/catalogue.h"

namespace kob::store {

// Those with entries of tables, each by its name in `table_name`. Most stores have not all.
constexpr const char* kCatalogues[] = {"kob_layers",   "kob_registry",        "kob_comments",
                                       "kob_columns",  "kob_fulltext",        "kob_metadata",
                                       "kob_logfiles", "kob_temp_logfiles",   "kob_raster_columns",
                                       "kob_cells",    "kob_cell_statistics", "kob_xml_columns"};

// Before a command: open_catalogue() when others have changed tables since. False when that fails:
// then the session has noted why, and the command must not go by the old names.
bool follow_others(Session& s);
// See Results::AsSeen.
bool have_others_changed_tables(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_CATALOGUE_H_
