// The cells of a layer, as SQL has them: kob_index_3_cells are those of layer 3. The server adds
// the table when a statement names it.
#ifndef KOB_SERVER_STORE_TABLES_CELLS_H_
#define KOB_SERVER_STORE_TABLES_CELLS_H_

#include "server/store/layers/layers.h"

namespace kob::store {

// Begins as the name of the layer's index does, so that a result is known to read that.
std::string table_of_cells(int32_t layer);
// The layer that a name tells, or 0 for any other.
int32_t layer_of_cells(std::u16string_view table);
// The column `shape`, whose areas are in the layer's reference. Null without the layer.
LayerPtr outlines_of_cells(Session& s, int32_t layer);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_CELLS_H_
