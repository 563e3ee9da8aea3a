// SQL that writes what a client's clause says: "n = n + 1", or an expression for a column.
#ifndef KOB_SERVER_STORE_TABLES_WRITTEN_CLAUSES_H_
#define KOB_SERVER_STORE_TABLES_WRITTEN_CLAUSES_H_

#include <cstdint>
#include <string>

namespace kob::store {

class Session;

// Runs a statement with such a clause in it. It counts as SQL of the client's own: what it writes
// fits its column, or is refused. Nobody can bind a value for it. Gives 0, or the status of the
// failure.
int32_t run_clause(Session& s, const std::string& sql);
// Looks only whether the statement could be run.
int32_t check_clause(Session& s, const std::string& sql);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_WRITTEN_CLAUSES_H_
