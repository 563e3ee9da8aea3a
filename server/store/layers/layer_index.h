// The column of a layer and its spatial index, which each database has in its own way
// (own/layers/layer_index.h).
#ifndef KOB_SERVER_STORE_LAYERS_LAYER_INDEX_H_
#define KOB_SERVER_STORE_LAYERS_LAYER_INDEX_H_

#include <map>
#include <string>

#include "server/store/layers/layers.h"

namespace kob::store {

// --- The column ---

// Makes that of a new layer, if it is not there. GXE_INVALID_COLUMN_TYPE for one that holds
// something else.
int32_t make_shape_column(Session& s, const GX_LAYERINFO& info);
// Can there be columns of this type? Shapes may need what a database doesn't have.
int32_t check_column_type(Session& s, int32_t type);
// Can the table have layers?
int32_t check_layer_table(Session& s, std::u16string_view table);
// Columns of shapes that are no layers, as other programs make them: the first one of each table
// and view, with the type that clients know.
struct FoundColumn {
  std::u16string name;
  int32_t type;
};
std::map<std::u16string, FoundColumn> find_shape_columns(Session& s);
// Has another program dropped the column, perhaps with its table?
bool is_left_over(Session& s, const Layer& layer);

// --- The index ---

bool has_spatial_index(const Layer& layer);  // as far as its entry tells
// The name of the index that is there; empty without one. Another program may have made or dropped
// it.
std::u16string find_spatial_index(Session& s, const Layer& layer);
int32_t drop_spatial_index(Session& s, const Layer& layer);
int32_t restore_spatial_index(Session& s, const Layer& layer);
// For a new layer, and for one that shall be without.
int32_t make_index(Session& s, const GX_LAYERINFO& info, int32_t layer);
int32_t leave_without_index(Session& s, const Layer& layer);
int32_t set_index_flag(Session& s, const Layer& layer, bool has_index);
// After the rows of a table got other ids.
int32_t fill_indexes(Session& s, std::u16string_view table);

// A condition for the rows whose envelopes meet one of some windows. Each has four markers: the
// least x, the least y, the greatest x and the greatest y. `table` is what the statement calls it.
std::string rows_in_windows(Session& s, const Layer& layer, const std::string& table, size_t count);
// The envelope of all shapes, from the index where there is one. It may be larger by what 32 bits
// round away, and by shapes that have gone. Empty without shapes.
GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer);
// May there be shapes that reach beyond an end of the plane, which begins again there?
bool may_lie_beyond_end(Session& s, const Layer& layer, const shape::Turn& turn);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_LAYER_INDEX_H_
