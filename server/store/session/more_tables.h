// Tables of the server that few stores need. Where it makes all its tables at once these come along,
// else with their first entry.
#ifndef KOB_SERVER_STORE_SESSION_MORE_TABLES_H_
#define KOB_SERVER_STORE_SESSION_MORE_TABLES_H_

#include "server/store/session/session.h"

namespace kob::store {

extern const char kLocatorTables[], kStorageTable[];

// Behind make_catalogue(), before an entry is made.
int32_t make_more_tables(Session& s, const char* sql);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_MORE_TABLES_H_
