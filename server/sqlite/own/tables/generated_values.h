// Values that the store gives by itself: ids that are reserved by the name of their table, the next
// one of a column that counts, and UUIDs.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_GENERATED_VALUES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_GENERATED_VALUES_H_

#include "server/store/session/session.h"

namespace kob::store {

// What a column without nulls holds until it is filled.
constexpr char kNoUuid[] = "{00000000-0000-0000-0000-000000000000}";

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_GENERATED_VALUES_H_
