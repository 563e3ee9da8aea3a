// Statements behind which a session is what it was before: PostgreSQL runs nothing for them that
// others have written, and that could leave settings, locks, temporary tables or statements. A
// pooled connection that has run no others needs no reset for its next client.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_PLAIN_STATEMENT_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_PLAIN_STATEMENT_H_

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kob::store {

class StatementCache;

// Reads, changes or deletes a row by its key, reads those in a window, or adds one. Nothing in its
// text calls a function, but for that of the window.
struct PlainStatement {
  enum class Kind { kByKey, kWindow, kInsert };
  Kind kind = Kind::kByKey;
  std::string table, key;            // as SQL has them
  std::vector<std::string> written;  // columns, in the same way
  std::vector<int> keys;             // the markers with which keys are compared, from 1
};
// `postgis` is the schema of PostGIS.
std::optional<PlainStatement> plain_statement(std::string_view sql, std::string_view postgis);

// Has its table neither triggers nor rules, conditions, or types of others? That is known until the
// table changes. False when it can't be asked.
bool runs_nothing_of_others(StatementCache& ask, const PlainStatement& statement);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_PLAIN_STATEMENT_H_
