// Columns of shapes that nobody has made a layer: those of other programs. They are read and
// written as if they were one, on a grid that is fine enough for all that their system has. The ids
// of these layers are below zero, and last as long as the session.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_FOUND_LAYERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_FOUND_LAYERS_H_

#include "server/store/layers/layers.h"

namespace kob::store {

// Those of a table or a view. To look for them may show that it is another one by now: so they come
// before all that is asked of its registered ones.
std::vector<LayerPtr> found_layers_of(Session& s, std::u16string_view table);
// Adds them to the registered ones, which follow their columns.
void add_found_layers(Session& s, const std::vector<LayerPtr>& found,
                      std::vector<LayerPtr>* layers);
// A layer as its column is by now, which any program may have given another type. Null when that is
// none for shapes.
LayerPtr present_layer(Session& s, const LayerPtr& layer);
// The layer of a column in a result, whose table has the layer `of_table` by what is known of it.
LayerPtr layer_of_result(Session& s, const Statement& result, int column, LayerPtr of_table);
// Temporary tables tell their layers as all others do.
inline bool is_temporary(Session&, std::u16string_view /* table */) {
  return false;
}
// Null when the column has gone.
LayerPtr found_layer(Session& s, int64_t id);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_FOUND_LAYERS_H_
