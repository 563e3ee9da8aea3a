#include "server/store/streams/layer_filters.h"

#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {

void LayerFilters::forget() {
  drop();
  given_ = {};
  wants_masks = false;
}

void LayerFilters::drop() {
  filters_.clear();
  have_changed = true;
  tested_.reset();  // it is in the coordinates of the layer that was searched
}

int32_t LayerFilters::set(Session& s, Cursor& cursor, GivenFilters filters) {
  forget();
  given_ = std::move(filters);
  const bool has_layer = !given_.table().empty() || !query_.sources.empty();
  return has_layer ? make(s, cursor) : GXE_SUCCESS;
}

int32_t LayerFilters::make(Session& s, Cursor& cursor) {
  if (given_.list().empty() || (!filters_.empty() && !has_moved(s, *layer_))) return GXE_SUCCESS;
  drop();
  const std::u16string table = table_name(given_.table()), column = without_quotes(given_.column());
  LayerPtr layer;
  if (table.empty()) {
    first_layer(s, query_, &layer);
  } else {
    layer = find_layer(s, table, column);
    if (!layer) layer = find_layer(s, table, column_name(s, table, given_.column()));
    if (!layer && !s.has_failed) layer = layer_of_view(s, table, column);
  }
  if (!layer && s.has_failed) return s.error_status;
  if (!layer)
    return s.error(GXE_LAYER_NOT_FOUND, 0,
                   table.empty() ? u"the query has no layer for its filters"
                                 : told_name(table) + u" has no layer " + std::u16string(column));
  for (const GX_FILTER& filter : given_.list()) {
    auto made = std::make_unique<SpatialFilter>();
    if (int32_t status = made->set(s, cursor, filter, *layer)) {
      drop();  // some of them would let rows pass that the others keep back
      return status;
    }
    filters_.push_back(std::move(made));
  }
  layer_ = layer;
  tested_ = std::make_unique<StoredShape>(s, layer);
  return GXE_SUCCESS;
}

int16_t LayerFilters::num_masks() const {
  return wants_masks && !query_.select.empty() ? static_cast<int16_t>(filters_.size()) : int16_t{0};
}

size_t LayerFilters::filtered_source() const {
  size_t i = 0;
  while (i < query_.sources.size() &&
         !is_same_name(query_.sources[i].table, view(layer_->info.table)))
    ++i;
  return i;
}

std::string LayerFilters::filtered_table() const {
  const size_t source = filtered_source();
  return source == query_.sources.size() ? quoted_table(view(layer_->info.table))
                                         : query_.sources[source].name;
}
std::string LayerFilters::filtered_column() const {
  return filtered_table() + "." + quoted(view(layer_->info.spatial_column));
}

}  // namespace kob::store
