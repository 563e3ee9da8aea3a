// What a user finds to be done when he logs in: other programs have changed his tables, and some of
// what follows from that only their owner can do.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_CATCH_UP_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_CATCH_UP_H_

#include "server/store/session/session.h"

namespace kob::store {

// `needs_rights`: the owner of the store is no superuser, so that others share their tables with
// him. Nobody stays outside for what could not be done: somebody at work may have noticed the same
// and keep the entries until his transaction ends, or what belongs to a table of others be such
// that it can't be done. Commands look for themselves.
//
// The names that entries have for tables and columns are none of this: a store may have thousands
// of tables, and whoever names one looks at it (notice_other_names).
//
// True when there was nothing to do.
bool catch_up_with_others(Session& s, bool needs_rights, bool owns_store);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_CATCH_UP_H_
