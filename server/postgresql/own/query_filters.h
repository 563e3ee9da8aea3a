// The spatial filters that a stream adds to its query.
#ifndef KOB_SERVER_POSTGRESQL_OWN_QUERY_FILTERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_QUERY_FILTERS_H_

#include <string>
#include <utility>
#include <vector>

#include "server/store/layers/layers.h"
#include "server/store/streams/query.h"
#include "server/store/streams/spatial_filter.h"

namespace kob::store {

class QueryFilters {
 public:
  QueryFilters(const Query& query, int32_t /* stream */) : query_(query) {}

  int32_t set(Session&, Cursor&, GivenFilters filters) {
    return filters.list().empty() ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
  }
  void forget() { have_changed = true; }
  void forget_layer() {}
  int32_t make(Session&, Cursor&) { return GXE_SUCCESS; }
  // The query with all of them, as a statement.
  std::string sql(Session&) const {
    std::string all = query_.where.empty() ? "" : "(" + query_.where + ")";
    for (const ListedRows& rows : query_.logs) add_to(all, rows.sql, " AND ");
    return query_.select + query_.from + (all.empty() ? "" : " WHERE " + all) + query_.tail;
  }
  std::vector<Window> windows_of(Session&, size_t) const { return {}; }
  LayerPtr layer() const { return nullptr; }
  int16_t num_masks() const { return 0; }
  bool wants_masks = false;
  bool have_changed = false;  // since the query was prepared

 private:
  const Query& query_;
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

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_QUERY_FILTERS_H_
