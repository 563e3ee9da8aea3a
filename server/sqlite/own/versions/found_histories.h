// Histories (archives.h) that another program has renamed, changed or dropped.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_FOUND_HISTORIES_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_FOUND_HISTORIES_H_

#include "server/store/session/session.h"

namespace kob::store {

// The history has lost its index. If it was made anew with all its columns it gets another one; if
// it has gone, the archive ends: no row of its table could be changed any more.
int32_t restore_history(Session& s, int64_t registration);
// Each history has the columns of its table again, under their present names.
int32_t follow_histories(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_FOUND_HISTORIES_H_
