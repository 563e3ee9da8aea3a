// Rows that REPLACE takes away.
//
// No trigger hears of them, so what the engine keeps beside a table would go on as if they were
// there: an archive would show them for ever, an index refuse new rows with their ids, images stay.
// But SQLite itself tells of them while they go. So what the triggers of a DELETE would have done
// is done behind the statement.
//
// PRAGMA recursive_triggers would be no way: then triggers of users that note the time of a change
// call themselves for ever.
#ifndef KOB_SERVER_SQLITE_OWN_STREAMS_REPLACED_ROWS_H_
#define KOB_SERVER_SQLITE_OWN_STREAMS_REPLACED_ROWS_H_

#include <functional>

#include "own/rasters/left_images.h"
#include "server/store/session/session.h"

namespace kob::store {

// Could the statement of a client replace rows?
bool can_replace(Session& s, const Statement& statement);
int32_t run_and_settle(Session& s, const Statement& statement, const std::function<int32_t()>& run);

// Runs such a statement, and settles what it has replaced. All of it is done or nothing.
template <class Run>
int32_t run_replacing(Session& s, const Statement& statement, Run&& run) {
  const bool can = can_replace(s, statement);
  // What failed before the statement would else be told as its failure, when its rows are there.
  if (s.database.has_failure()) return s.heed(GXE_SUCCESS);
  const auto run_all = [&] {
    return may_exchange_images(statement) ? run_keeping_images(s, run) : run();
  };
  return can ? run_and_settle(s, statement, run_all) : run_all();
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_STREAMS_REPLACED_ROWS_H_
