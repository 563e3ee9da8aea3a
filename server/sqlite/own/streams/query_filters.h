// How a query finds the rows that pass the spatial filters of its stream.
//
// SQLite searches the window of a filter in the index, and calls the server for each row whose
// shape has to be tested.
#ifndef KOB_SERVER_SQLITE_OWN_STREAMS_QUERY_FILTERS_H_
#define KOB_SERVER_SQLITE_OWN_STREAMS_QUERY_FILTERS_H_

#include "own/database/result.h"

namespace kob::store {

class Session;
struct StreamSettings;

// Nothing is left to test when a row comes. The masks are computed with it, in columns behind all
// others.
struct RowTest {
  static int32_t begin(Session&, StreamSettings&, Statement&, Result&) { return 0; }
  static int32_t num_markers() { return 0; }
  static bool asks_first() { return false; }
  int16_t num_columns() const { return num_masks; }
  static int32_t mask(const Result& result, int first, int filter) {
    return static_cast<int32_t>(Cell(result.cell(first + filter)).number());
  }

  int16_t num_masks = 0;
};

// The SQL functions by which conditions ask the filters of a stream.
void add_filter_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_STREAMS_QUERY_FILTERS_H_
