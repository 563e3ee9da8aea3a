#include "server/store/streams/layer_filters.h"

#include <algorithm>
#include <utility>

#include "base/geometry/tq.h"
#include "server/store/session/names.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {

void LayerFilters::forget() {
  drop();
  given_ = {};
  have_masks_ = false;
}

void LayerFilters::drop() {
  filters_.clear();
  layer_.reset();
  tested_.reset();
  have_changed = true;
}

void LayerFilters::follow_layer(const Sight& sight) {
  if (std::ranges::any_of(filters_, [&](const auto& made) { return made->is_outdated(sight); }))
    drop();
}

int32_t LayerFilters::set(Session& s, Sight& sight, const Query& query, GivenFilters filters,
                          bool with_masks) {
  forget();
  given_ = std::move(filters);
  have_masks_ = with_masks;
  const bool has_layer = !given_.table().empty() || !query.sources.empty();
  const int32_t status = has_layer ? make(s, sight, query) : GXE_SUCCESS;
  if (status) forget();
  return status;
}

// A filter may have no way to the layer's coordinates.
static int32_t explain(Session& s, int32_t status) {
  char reason[200] = "";
  TqsGetReason(status, reason, sizeof reason);
  return reason[0] && !s.has_failed ? s.error(status, 0, from_utf8(reason)) : status;
}

int32_t LayerFilters::make(Session& s, Sight& sight, const Query& query) {
  if (given_.list().empty() || (!filters_.empty() && !has_moved(s, *layer_))) return GXE_SUCCESS;
  drop();
  const std::u16string table = table_name(given_.table()), column = without_quotes(given_.column());
  LayerPtr layer;
  if (table.empty()) {
    first_layer(s, query, &layer);
  } else {
    layer = layer_of_view(s, table, column);
    if (!layer && !s.has_failed)
      layer = find_layer(s, table, column_name(s, table, given_.column()));
  }
  if (!layer && s.has_failed) return s.error_status;
  if (!layer)
    return s.error(GXE_LAYER_NOT_FOUND, 0,
                   table.empty() ? u"the query has no layer for its filters"
                                 : told_name(table) + u" has no layer " + std::u16string(column));
  TqsForgetReason();
  for (const GX_FILTER& filter : given_.list()) {
    auto made = std::make_unique<SpatialFilter>();
    if (int32_t status = made->set(s, sight, filter, *layer)) {
      drop();  // some of them would let rows pass that the others keep back
      return explain(s, status);
    }
    filters_.push_back(std::move(made));
  }
  layer_ = layer;
  tested_ = std::make_unique<StoredShape>(s, layer);
  return GXE_SUCCESS;
}

}  // namespace kob::store
