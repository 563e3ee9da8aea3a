// What SQL can ask about the store and its shapes, beside the functions of layers.h.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_STORE_FUNCTIONS_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_STORE_FUNCTIONS_H_

#include "server/store/session/session.h"

namespace kob::store {

// MapvaultType() is 'kob'. ST_IsValid(shape) is 1 or 0, 0 for what is no shape, and NULL for NULL.
// kob_in_transaction() tells clients whether they have one open.
void add_store_functions(Session& s);
// "icufoldcase", an order of texts without regard to case in any script.
void add_collation(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_STORE_FUNCTIONS_H_
