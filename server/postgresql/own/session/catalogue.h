// The server's own tables (server/store/session/catalogue.h) as PostgreSQL has them: in a schema of
// their own (own_sql.h), and made all at once.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_CATALOGUE_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_CATALOGUE_H_

#include "server/store/session/catalogue.h"

namespace kob::store {

// Those with entries of tables, each by its name in `table_name`.
constexpr const char* kCatalogues[] = {"kob_layers",     "kob_registry", "kob_comments",
                                       "kob_columns",    "kob_metadata", "kob_raster_columns",
                                       "kob_xml_columns"};

// Is there a store, and may the session use it?
bool has_catalogue(Session& s);

// Behind make_catalogue(): a transaction that is older than the store doesn't see it.
int32_t check_store(Session& s);

// SQL that finds PostgreSQL's own functions, whatever others have put into the path of the session.
// For a transaction, which is undone when it fails.
std::string in_own_path(const std::string& sql);

// Of what can as well be done another time: nobody is told.
void forget_failure(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_CATALOGUE_H_
