// The commands on the columns of tables that are there.
#ifndef KOB_SERVER_STORE_TABLES_TABLE_COLUMNS_H_
#define KOB_SERVER_STORE_TABLES_TABLE_COLUMNS_H_

#include "server/store/streams/cursor.h"

namespace kob::store {

// All columns of the table, also with what only the table itself knows of them.
int32_t describe_columns(Session& s, std::u16string_view table, Cursor* cursor);

// With all that belongs to it, within a transaction; the second within change_schema().
int32_t add_column(Session& s, std::u16string_view table, std::u16string_view name,
                   const std::string& declaration);
int32_t drop_column(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_TABLE_COLUMNS_H_
