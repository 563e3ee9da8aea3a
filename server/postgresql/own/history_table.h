// The history of an archived table (archives.h). This server does not keep any yet.
#ifndef KOB_SERVER_POSTGRESQL_OWN_HISTORY_TABLE_H_
#define KOB_SERVER_POSTGRESQL_OWN_HISTORY_TABLE_H_

#include "server/store/versions/archives.h"

namespace kob::store {

inline constexpr bool kHasArchives = false;

// Refuses, so that there is nothing behind it.
inline int32_t make_archives(Session&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t make_history(Session&, const ArchivedTable&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t leave_history(Session&, const ArchivedTable&) {
  return GXE_SUCCESS;
}
inline int32_t watch_archived_table(Session&, const ArchivedTable&) {
  return GXE_SUCCESS;
}
inline int32_t leave_archived_table(Session&, const ArchivedTable&) {
  return GXE_SUCCESS;
}
inline int32_t follow_archives(Session&) {
  return GXE_SUCCESS;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_HISTORY_TABLE_H_
