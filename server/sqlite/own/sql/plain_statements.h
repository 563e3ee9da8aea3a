// Statements that write values as they stand there, one by one, as programs do that put each row
// into a text of its own:
//
//   INSERT INTO visits (id, name) VALUES (1, 'a')
//   UPDATE visits SET name = 'a', seen = '2021-01-31' WHERE id = 1
//   DELETE FROM visits WHERE id = 1
//
// To take them all apart would take half as long as SQLite needs for them. So they are looked at on
// the way from token to token, and everything else is left to DatedStatement.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_PLAIN_STATEMENTS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_PLAIN_STATEMENTS_H_

#include <optional>
#include <string_view>

#include "own/database/statement.h"

namespace kob::store {

class Session;

// What SQLite must be told of such a statement of a client's. Nothing for what needs a closer look,
// as values that don't fit do: that tells why.
std::optional<Wording> word_plain_statement(Session& s, std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_PLAIN_STATEMENTS_H_
