// The spatial filters of a stream, and the layer that they search. How a query finds the rows that
// pass is each database's own (own/query_filters.h).
#ifndef KOB_SERVER_STORE_STREAMS_LAYER_FILTERS_H_
#define KOB_SERVER_STORE_STREAMS_LAYER_FILTERS_H_

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "server/store/layers/stored_shape.h"
#include "server/store/streams/query.h"
#include "server/store/streams/spatial_filter.h"

namespace kob::store {

// Rows must pass all of them. They stay when the query is another; those that name no layer take
// its first one.
class LayerFilters {
 public:
  explicit LayerFilters(const Query& query) : query_(query) {}
  LayerFilters(const LayerFilters&) = delete;

  int32_t set(Session& s, Cursor& cursor, GivenFilters filters);
  void forget();
  // Before a query with other layers.
  void forget_layer() {
    if (!given_.list().empty() && given_.table().empty()) drop();
  }
  // Makes those that have waited for a query, and all when their layer has another reference.
  int32_t make(Session& s, Cursor& cursor);

  // That is searched, or null.
  LayerPtr layer() const { return filters_.empty() ? nullptr : layer_; }
  // The client may want to know of every row how its shape lies to that of each filter.
  int16_t num_masks() const;
  bool wants_masks = false;
  bool have_changed = false;  // since the query was prepared

 protected:
  ~LayerFilters() = default;
  void drop();
  size_t filtered_source() const;
  std::string filtered_table() const;  // as the statement calls it
  std::string filtered_column() const;

  const Query& query_;
  std::vector<std::unique_ptr<SpatialFilter>> filters_;
  LayerPtr layer_;
  std::unique_ptr<StoredShape> tested_;  // used for one row after the other

 private:
  GivenFilters given_;
};

// While it lives, a query has no masks: the server asks it for itself.
class WithoutMasks {
 public:
  explicit WithoutMasks(LayerFilters& filters)
      : filters_(filters), wanted_(std::exchange(filters.wants_masks, false)) {}
  ~WithoutMasks() { filters_.wants_masks = wanted_; }
  WithoutMasks(const WithoutMasks&) = delete;

 private:
  LayerFilters& filters_;
  const bool wanted_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_LAYER_FILTERS_H_
