// What clients ask for, as SQL in its parts.
#ifndef KOB_SERVER_STORE_STREAMS_QUERY_SQL_H_
#define KOB_SERVER_STORE_STREAMS_QUERY_SQL_H_

#include "kob/query.h"
#include "server/store/streams/query.h"

namespace kob::store {

// What this server can't do is refused, but for hints.
int32_t take_query(Session& s, const GX_QUERYINFO& given, const Seen& seen, Query* query);

// Leaves only the rows that the log file lists.
int32_t limit_to_log(Session& s, std::u16string_view log, Query* query);

// Other columns, for a question of the server's own about the same rows. `prefix` is what the
// client wants before them ("DISTINCT").
void ask_instead(std::u16string_view prefix, const std::string& columns, Query* query);

// A column, with its table or without, or an expression ("a + b", "width AS w", "COUNT(*)") unless
// a column has such a name.
std::string column_to_read(Session& s, const std::vector<Source>& sources,
                           std::u16string_view given);

// Do fewer rows come by what stands behind the conditions? An order alone only takes time.
bool limits_rows(std::string_view tail);

// The first layer of its tables, and how the statement names its column.
std::string first_layer(Session& s, const Query& query, LayerPtr* layer);
// The table that has the layer, or null.
Source* source_of(const Layer& layer, Query& query);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_QUERY_SQL_H_
