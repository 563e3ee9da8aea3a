// The way of a query, from what a client asks for to the rows that he gets.
//
//   take_query()   writes it as SQL in its parts (query_sql.h), once for each definition:
//                    the tables, with the rows that the stream sees of each,
//                    the columns,
//                    the conditions: his own, words of the full text, ids of a log file ...
//   plan_query()   makes a statement of that, again whenever the stream has other filters:
//                    what there is by now of the state or branch that the stream sees,
//                    the layer that the filters search,
//                    their windows, and what the index does for them,
//                    the SQL,
//                    what the server still tests of each row.
//   Cursor::run()  binds the values, and reads the rows.
#ifndef KOB_SERVER_STORE_STREAMS_QUERY_PLAN_H_
#define KOB_SERVER_STORE_STREAMS_QUERY_PLAN_H_

#include <string>

#include "own/streams/query_filters.h"
#include "server/store/streams/query.h"
#include "server/store/streams/stream_settings.h"

namespace kob::store {

// Who takes the rows of a query: a client, from the result of its stream, or the server itself,
// from the statement.
enum class ReadBy { kResult, kServer };

struct QueryPlan {
  bool has_query() const { return !query.select.empty(); }

  Query query;
  std::string sql;
  RowTest test;
};

// Makes the rest of the plan for its query.
int32_t plan_query(Session& s, StreamSettings& stream, ReadBy reader, QueryPlan* plan);

// --- What each database does in its own way ---

// The windows of the filters, of which there are some, and what the index does for them. Adds it to
// the text of the query, or to the windows of a table whose rows are others, and notes what is left
// to test.
int32_t add_filters(Session& s, StreamSettings& stream, ReadBy reader, QueryPlan* plan,
                    QueryText* text);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_QUERY_PLAN_H_
