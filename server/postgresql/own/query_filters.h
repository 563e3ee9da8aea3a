// How a query finds the rows that pass the spatial filters of its stream.
//
// The index finds those whose envelopes meet the windows of the filters, and the server tests their
// shapes itself, so that every database gives the same answers. It does so as the rows come, when
// each row that passes is one of the result. Where rows are counted, grouped or limited in number,
// the ids of those that pass are found first.
#ifndef KOB_SERVER_POSTGRESQL_OWN_QUERY_FILTERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_QUERY_FILTERS_H_

#include <string>
#include <vector>

#include "own/result.h"
#include "server/store/streams/layer_filters.h"

namespace kob::store {

class QueryFilters : public LayerFilters {
 public:
  QueryFilters(const Query& query, int32_t /* stream */) : LayerFilters(query) {}

  // The query with all of them, as a statement.
  int32_t make_sql(Session& s, Cursor& cursor, ReadBy reader, std::string* sql);
  // Before the statement is run: its markers behind those of the client get their values.
  int32_t begin(Session& s, Cursor& cursor, Result& result);
  int32_t num_markers() const { return has_query() ? num_markers_ : 0; }
  // Behind those of the client: the shape, if he has not asked for it.
  int16_t num_columns() const { return has_query() && has_own_shape_ ? 1 : 0; }
  // Of the current row.
  int32_t mask(const Result&, int, int filter) const { return masks_[static_cast<size_t>(filter)]; }
  // Nobody but the rows at a state asks for them.
  static std::vector<Window> windows_of(Session&, size_t) { return {}; }

 private:
  bool has_query() const { return !filters_.empty() && !query_.select.empty(); }
  bool takes_each_row() const;
  bool has_one_plan(const Statement& statement, int shape) const;
  int shape_in_select() const;
  std::string windows_sql(const std::string& shape, int first_marker) const;
  int32_t bind_windows(Statement& statement, int first_marker) const;
  int32_t find_ids(Session& s, const Cursor& cursor, std::string* ids);
  bool let_pass(Cell shape);

  bool tests_rows_ = false, has_own_shape_ = false;
  int shape_ = -1;  // the column of the result with it
  int first_marker_ = 0, num_markers_ = 0;
  std::vector<int32_t> masks_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_QUERY_FILTERS_H_
