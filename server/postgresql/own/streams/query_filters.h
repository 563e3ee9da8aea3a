// How a query finds the rows that pass the spatial filters of its stream.
//
// The index finds those whose envelopes meet the windows of the filters, and the server tests their
// shapes itself, so that every database gives the same answers. It does so as the rows come, when
// each row that passes is one of the result. Where rows are counted, grouped or limited in number,
// the ids of those that pass are found first.
#ifndef KOB_SERVER_POSTGRESQL_OWN_STREAMS_QUERY_FILTERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_STREAMS_QUERY_FILTERS_H_

#include <vector>

#include "own/database/result.h"

namespace kob::store {

class Session;
struct StreamSettings;

// What is left to test of the rows that the index finds.
struct RowTest {
  // Before the statement is run: its markers behind those of the client get their values, and the
  // result leaves out what doesn't pass.
  int32_t begin(Session& s, StreamSettings& stream, Statement& statement, Result& result);
  int32_t num_markers() const { return num_own_markers; }
  // Does begin() find the ids of rows that the statement then reads?
  bool asks_first() const { return how == kIdsFirst; }
  // Behind those of the client: the shape, if he has not asked for it.
  int16_t num_columns() const { return has_own_shape; }
  // Of the current row.
  int32_t mask(const Result&, int, int filter) const { return masks[static_cast<size_t>(filter)]; }

  int16_t num_masks = 0;
  enum { kNothing, kEachRow, kIdsFirst } how = kNothing;
  int shape = -1;              // the column of the result with it
  bool has_own_shape = false;  // ... which is the last one
  bool has_one_plan = false;   // whatever the windows are, if the table is none of a view
  int first_marker = 0, num_own_markers = 0;
  std::vector<int32_t> masks;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_STREAMS_QUERY_FILTERS_H_
