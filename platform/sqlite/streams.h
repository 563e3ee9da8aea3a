// The commands on streams: statements, queries, and rows that are written.
#ifndef KOB_PLATFORM_SQLITE_STREAMS_H_
#define KOB_PLATFORM_SQLITE_STREAMS_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

// What commands on streams take and make.
Cursor& cursor_of(Session& s);
std::vector<std::u16string> read_names(Session& s);
std::vector<int64_t> read_ids(Session& s);         // their number and the ids of rows
void read_parameters(Session& s, Cursor& cursor);  // what the markers of a statement are
int32_t read_values(Session& s, Cursor& cursor);   // what stands for them this time
// The last place outside of double quotes, or npos.
size_t last_unquoted(std::u16string_view text, char16_t unit);
std::string table_sql(std::u16string_view name);
// A column, with its table or without, or an expression such as COUNT(*).
std::string column_sql(std::u16string_view name);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_STREAMS_H_
