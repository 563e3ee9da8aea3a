// Tables and columns that are renamed or dropped, also by the application's own SQL. What the
// server keeps of them by their names follows, in each database in its own way.
#ifndef KOB_SERVER_STORE_TABLES_SCHEMA_CHANGES_H_
#define KOB_SERVER_STORE_TABLES_SCHEMA_CHANGES_H_

#include <functional>

#include "server/store/session/session.h"

namespace kob::store {

// Is it an ALTER or a DROP, which may give tables or columns other names?
bool changes_schema(std::string_view sql);
// May this table go, or do others refer to it?
int32_t check_references(Session& s, std::u16string_view dropped);
// Runs one of them past faults of the database, and lets follow what other programs keep of names,
// and triggers of clients that have one of the `words`; all of them when it is empty.
int32_t run_change(Session& s, const std::function<int32_t()>& change, std::string_view words = {});
// Runs one of them, whole or not at all. `sql`: that of a client.
int32_t change_schema(Session& s, const std::function<int32_t()>& change,
                      std::string_view sql = {});

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_SCHEMA_CHANGES_H_
