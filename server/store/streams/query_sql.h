// Queries that a client describes, as statements of SQL.
#ifndef KOB_SERVER_STORE_STREAMS_QUERY_SQL_H_
#define KOB_SERVER_STORE_STREAMS_QUERY_SQL_H_

#include "kob/query.h"
#include "server/store/streams/cursor.h"

namespace kob::store {

// Gives the cursor the parts of the statement. What this server can't do is refused, but for hints.
int32_t take_query(Session& s, const GX_QUERYINFO& query, Cursor& cursor);

// A column, with its table or without, or an expression ("a + b", "width AS w", "COUNT(*)") unless
// a column has such a name.
std::string column_to_read(Session& s, const std::vector<Query::Source>& sources,
                           std::u16string_view given);

// "SELECT " with what a query wants before it ("WITH ...") or behind it ("DISTINCT").
std::string select_sql(std::u16string_view prefix);

// Do fewer rows come by what stands behind the conditions? An order alone only takes time.
bool limits_rows(std::string_view tail);

// Leaves only the rows that the log file lists.
int32_t limit_to_log(Session& s, std::u16string_view log, Cursor& cursor);

// The first layer of its tables, and how the statement names its column.
std::string first_layer(Session& s, const Query& query, LayerPtr* layer);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_QUERY_SQL_H_
