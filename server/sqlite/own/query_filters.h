// The spatial filters that a stream adds to its query.
#ifndef KOB_SERVER_SQLITE_OWN_QUERY_FILTERS_H_
#define KOB_SERVER_SQLITE_OWN_QUERY_FILTERS_H_

#include <string>
#include <vector>

#include "own/result.h"
#include "server/store/streams/layer_filters.h"

namespace kob::store {

class QueryFilters : public LayerFilters {
 public:
  // SQL asks the filters by the number of their stream.
  QueryFilters(const Query& query, int32_t stream) : LayerFilters(query), stream_(stream) {}

  int32_t make(Session& s, Cursor& cursor);
  // The query with all of them, as a statement.
  int32_t make_sql(Session& s, Cursor& cursor, ReadBy reader, std::string* sql) const;
  // What the index has to find of a table whose rows are those of a state.
  std::vector<Window> windows_of(Session& s, size_t source) const;

  // SQLite tests the rows, and computes the masks in columns behind all others.
  static int32_t begin(Session&, Cursor&, Result&) { return 0; }
  static int32_t num_markers() { return 0; }
  int16_t num_columns() const { return num_masks(); }
  static int32_t mask(const Result& result, int first, int filter) {
    return static_cast<int32_t>(Cell(result.cell(first + filter)).number());
  }

  double side(size_t filter, size_t side) const {
    return filter < filters_.size() ? filters_[filter]->side(static_cast<int>(side)) : 0;
  }
  // Does the shape, as the store has it, pass them?
  int32_t matches(std::string_view shape, int32_t* result);
  // How the shape lies to that of a filter.
  int32_t mask_of(std::string_view shape, size_t filter, int32_t* mask);

 private:
  int32_t take_tested(std::string_view shape);
  std::string mask_sql() const;
  std::string conditions() const;
  std::string side_sql(size_t filter, int side) const;
  std::string box_sql(size_t filter) const;
  std::string exact_box_sql(size_t filter, const std::string& shape) const;
  std::string window_arguments(size_t filter) const;
  std::string joined_sql(size_t filter, bool is_small) const;
  std::string count_sql() const;
  size_t first_box() const;
  size_t joined_filter() const;
  bool is_small_window(Session& s, size_t filter) const;
  int32_t searched_index() const;
  bool is_at_state() const;

  const int32_t stream_;
};

// The SQL functions by which conditions ask the filters of a stream.
void add_filter_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_QUERY_FILTERS_H_
