// The spatial filters that a stream adds to its query.
#ifndef KOB_SERVER_SQLITE_OWN_QUERY_FILTERS_H_
#define KOB_SERVER_SQLITE_OWN_QUERY_FILTERS_H_

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "server/store/layers/layers.h"
#include "server/store/streams/query.h"
#include "server/store/streams/spatial_filter.h"

namespace kob::store {

// Rows must pass all of them. They stay when the query is another; those that name no layer take
// its first one.
class QueryFilters {
 public:
  // SQL asks the filters by the number of their stream.
  QueryFilters(const Query& query, int32_t stream) : query_(query), stream_(stream) {}
  ~QueryFilters() { drop(); }
  QueryFilters(const QueryFilters&) = delete;

  int32_t set(Session& s, Cursor& cursor, GivenFilters filters);
  void forget();
  // Before a query with other layers.
  void forget_layer() {
    if (!given_.list().empty() && given_.table().empty()) drop();
  }
  // Makes those that have waited for a query, and all when their layer has another reference.
  int32_t make(Session& s, Cursor& cursor);
  // The query with all of them, as a statement.
  std::string sql(Session& s) const;
  // What the index has to find of a table whose rows are those of a state.
  std::vector<Window> windows_of(Session& s, size_t source) const;

  // That is searched, or null.
  LayerPtr layer() const { return filters_.empty() ? nullptr : layer_; }
  double side(size_t filter, size_t side) const {
    return filter < filters_.size() ? filters_[filter]->side(side) : 0;
  }
  // Does the shape, as the store has it, pass them?
  int32_t matches(const void* blob, int32_t length, int32_t* result);
  // How the shape lies to that of a filter. The client may want to know it of every row: then the
  // masks are columns behind all others.
  int32_t mask_of(const void* blob, int32_t length, size_t filter, int32_t* mask);
  int16_t num_masks() const;
  bool wants_masks = false;
  bool have_changed = false;  // since the query was prepared

 private:
  void drop();
  int32_t take_tested(const void* blob, int32_t length);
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
  size_t filtered_source() const;
  std::string filtered_table() const;
  bool is_at_state() const;

  const Query& query_;
  const int32_t stream_;
  GivenFilters given_;
  std::vector<std::unique_ptr<SpatialFilter>> filters_;
  LayerPtr layer_;
  GX_SHAPE* tested_ = nullptr;  // used for one row after the other
};

// While it lives, a query has no masks: the server asks it for itself.
class WithoutMasks {
 public:
  explicit WithoutMasks(QueryFilters& filters)
      : filters_(filters), wanted_(std::exchange(filters.wants_masks, false)) {}
  ~WithoutMasks() { filters_.wants_masks = wanted_; }
  WithoutMasks(const WithoutMasks&) = delete;

 private:
  QueryFilters& filters_;
  const bool wanted_;
};

// The SQL functions by which conditions ask the filters of a stream.
void add_filter_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_QUERY_FILTERS_H_
