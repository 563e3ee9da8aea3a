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

void create_stream(Session& s);
void close_stream(Session& s);
void delete_stream(Session& s);
void get_stream_spec(Session& s);
void set_stream_spec(Session& s);

void prepare_sql(Session& s);
void query_with_info(Session& s);
void query_log(Session& s);  // of the rows that a log file lists
void set_spatial_constraints(Session& s);
void run_query(Session& s);  // a statement or a query
void next_block(Session& s);
void send_object(Session& s);
void fetch_row(Session& s);
void get_column_coordref(Session& s);
void get_last_generated_id(Session& s);

void insert_table(Session& s);
void update_table(Session& s);
void update_log_rows(Session& s);  // those that a log file lists
void update_row(Session& s);
void update_ordered(Session& s);
void set_row(Session& s);
void insert_row(Session& s);        // one, or a block of them
void update_row_by_id(Session& s);  // the same
void update_rows(Session& s);       // those that a where clause finds
void set_write_mode(Session& s);
void set_copy_mode(Session& s);
void flush_rows(Session& s);
void delete_row(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_STREAMS_H_
