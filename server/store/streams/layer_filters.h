// The spatial filters of a stream, and the layer that they search. How a query finds the rows that
// pass is each database's own (own/streams/query_filters.h).
#ifndef KOB_SERVER_STORE_STREAMS_LAYER_FILTERS_H_
#define KOB_SERVER_STORE_STREAMS_LAYER_FILTERS_H_

#include <memory>
#include <vector>

#include "server/store/layers/stored_shape.h"
#include "server/store/streams/query.h"
#include "server/store/streams/spatial_filter.h"

namespace kob::store {

// Rows must pass all of them. They stay when the query is another; those that name no layer take
// its first one.
class LayerFilters {
 public:
  LayerFilters() = default;
  LayerFilters(const LayerFilters&) = delete;

  // Those that find no layer yet wait for a query. A failure leaves none.
  int32_t set(Session& s, Sight& sight, const Query& query, GivenFilters filters, bool with_masks);
  void forget();
  // Before a query with other layers.
  void forget_layer() {
    if (!given_.list().empty() && given_.table().empty()) drop();
  }
  // Makes those that have waited for a query, and all when their layer has another reference.
  int32_t make(Session& s, Sight& sight, const Query& query);

  // Leaves them to be made anew where the layer has got shapes that they don't look for.
  void follow_layer(const Sight& sight);

  const std::vector<std::unique_ptr<SpatialFilter>>& list() const { return filters_; }
  const LayerPtr& layer() const { return layer_; }  // that is searched; null without filters
  const SpatialFilter* find(size_t filter) const {
    return filter < filters_.size() ? filters_[filter].get() : nullptr;
  }
  // For the rows that are tested, one after the other; null without filters.
  StoredShape* tested() const { return tested_.get(); }
  // The client wants to know of every row how its shape lies to that of each filter.
  bool have_masks() const { return have_masks_; }
  bool have_changed = false;  // since the query was prepared

 private:
  void drop();

  GivenFilters given_;
  bool have_masks_ = false;
  std::vector<std::unique_ptr<SpatialFilter>> filters_;
  LayerPtr layer_;
  std::unique_ptr<StoredShape> tested_;  // in the coordinates of the layer
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_LAYER_FILTERS_H_
