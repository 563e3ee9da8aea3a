// Rows that a statement replaces: PostgreSQL changes them in their place, and its triggers hear of
// it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_STREAMS_REPLACED_ROWS_H_
#define KOB_SERVER_POSTGRESQL_OWN_STREAMS_REPLACED_ROWS_H_

#include "server/store/session/session.h"

namespace kob::store {

template <class Run>
int32_t run_replacing(Session&, const Statement&, Run&& run) {
  return run();
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_STREAMS_REPLACED_ROWS_H_
