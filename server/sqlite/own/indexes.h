// The commands on the indexes of tables. Those that the server has for itself, by names with
// "kob_", are none of them.
#ifndef KOB_SERVER_SQLITE_OWN_INDEXES_H_
#define KOB_SERVER_SQLITE_OWN_INDEXES_H_

#include "server/store/session/session.h"

namespace kob::store {

// The names of those that allow no two equal values, as a list for people. An application's own SQL
// has made them where a table has versions.
std::u16string unique_indexes(Session& s, std::u16string_view table);
// Does an index find the rows with a text in this column?
bool finds_texts_by_index(Session& s, std::u16string_view table, std::u16string_view column);
// Counts anew by what the database plans its queries: for one index, or for all of the table.
int32_t analyze(Session& s, std::u16string_view table, std::u16string_view index);

// "icufoldcase", an order of texts without regard to case in any script.
void add_collation(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_INDEXES_H_
