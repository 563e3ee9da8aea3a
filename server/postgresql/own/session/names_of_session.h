// Which tables are meant, and whether they are as they were.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_NAMES_OF_SESSION_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_NAMES_OF_SESSION_H_

#include <cstdint>
#include <string_view>

namespace kob::store {

class Session;

// Looks at a table, if nobody has in this look (facts.h). Gives Database::changes_of_tables(),
// which is another number when the table has changed since the last one.
int64_t changes_of(Session& s, std::u16string_view table);
// Does the present command read or write the rows of a table? Then it waits for whoever changes the
// table just now. All others are told of it, of its locks or its columns at once.
bool needs_rows(const Session& s);
// Looks at the tables of all layers at once.
void look_at_layers(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_NAMES_OF_SESSION_H_
