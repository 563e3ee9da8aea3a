// By what SQL finds the rows of a table or a view that a client knows by their ids.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_ROW_KEY_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_ROW_KEY_H_

#include <string>

#include "own/database/dialect.h"
#include "server/store/session/session.h"

namespace kob::store {

// The column of the registered ids, or `rowid`. GXE_NO_ROW_ID_OR_SHAPE for a view without such
// ids, whose `rowid` SQLite would take for NULL, and for a table WITHOUT ROWID.
int32_t find_row_key(Session& s, std::u16string_view table, std::string* column);
// By which a statement finds the rows of each table again. `name` is what it calls the table.
inline std::string place_of_rows(Session& s, std::u16string_view table, const std::string& name) {
  return name + "." + row_id_of(s, table);
}
// Which column has them, too: to read it once is faster. `rowid` where there is none.
std::string column_of_row_ids(Session& s, std::u16string_view table);
// Does a table or a view have ids at all?
bool has_row_ids(Session& s, std::u16string_view table);
// Clients that name a row by its id mean the registered column, or else a key of whole numbers.
// GXE_INVALID_ROW_ID_COLUMN where SQLite has ids beside it: that would be another row.
int32_t check_given_ids(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_ROW_KEY_H_
