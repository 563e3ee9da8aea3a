// The commands on the columns of tables that are there.
#ifndef KOB_SERVER_SQLITE_OWN_TABLE_COLUMNS_H_
#define KOB_SERVER_SQLITE_OWN_TABLE_COLUMNS_H_

#include "server/store/streams/cursor.h"

namespace kob::store {

// All columns of the table, also with what only the table itself knows of them.
int32_t describe_columns(Session& s, std::u16string_view table, Cursor* cursor);

// With all that belongs to it, within a transaction; the second within change_schema().
int32_t add_column(Session& s, std::u16string_view table, std::u16string_view name,
                   const std::string& declaration);
int32_t drop_column(Session& s, std::u16string_view table, std::u16string_view column);

// A default as SQL. It is a value, never SQL itself, but for the words that stand for the time.
// Nothing for a text that is no number where one is needed.
std::optional<std::string> default_literal(int32_t type, std::u16string_view value);
// What stands behind the name of a new column. A status for what no column can be.
int32_t declare(const GX_COLUMN_METADATA& column, std::string* declaration);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLE_COLUMNS_H_
