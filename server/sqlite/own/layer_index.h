// The spatial index of a layer: an R-tree, and the triggers that keep it true. A layer without one
// has a view in its place, and is searched row by row.
#ifndef KOB_SERVER_SQLITE_OWN_LAYER_INDEX_H_
#define KOB_SERVER_SQLITE_OWN_LAYER_INDEX_H_

#include "own/layers.h"

namespace kob::store {

bool has_spatial_index(const Layer& layer);
int32_t drop_spatial_index(Session& s, const Layer& layer);
int32_t restore_spatial_index(Session& s, const Layer& layer);
// For a new layer, and for one that shall be without. What stands for the layer in the schema.
int32_t make_index(Session& s, const GX_LAYERINFO& info, int32_t layer);
int32_t leave_without_index(Session& s, const Layer& layer);
std::string drop_index_sql(const Layer& layer);
int32_t set_index_flag(Session& s, const Layer& layer, bool has_index);
// Another program may have dropped the table, and made it anew.
bool is_left_over(Session& s, const Layer& layer);

// After its rows got other ids.
int32_t fill_indexes(Session& s, std::u16string_view table);
// After another column holds the ids of its rows: the triggers name it.
int32_t make_update_triggers(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYER_INDEX_H_
