// What a client asks for, as SQL in its parts.
#ifndef KOB_SERVER_STORE_STREAMS_QUERY_H_
#define KOB_SERVER_STORE_STREAMS_QUERY_H_

#include <string>
#include <vector>

#include "server/store/streams/stream_table.h"

namespace kob::store {

// The condition that the rows of a table are in a log file.
struct ListedRows {
  std::string sql;
  // The same where something else finds the rows: each is looked up, while `sql` takes all ids of
  // the log into a list before the first row.
  std::string for_few;
};

struct QueryText {
  std::string select, from, where, tail;

  std::string whole() const {
    return select + from + (where.empty() ? "" : " WHERE " + where) + tail;
  }
};

struct Query : QueryText {
  std::vector<ListedRows> logs;  // besides `where`
  std::vector<Source> sources;
  bool has_row_ids = false;  // as a last column of which the client does not know
  int16_t row_ids_at = -1;   // the column of the client's own with them
  bool can_join = false;     // another table in FROM, of one row for each, changes nothing
  bool is_count = false;     // of all rows of one table, if no condition is added
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_QUERY_H_
