// Tables with branches. This server does not make any yet.
#ifndef KOB_SERVER_POSTGRESQL_OWN_BRANCH_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_BRANCH_TABLES_H_

#include "own/versioned_tables.h"

namespace kob::store {

constexpr bool kHasBranches = false;

inline int32_t make_branches(Session&) {
  return GXE_DBMS_UNSUPPORTED;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_BRANCH_TABLES_H_
