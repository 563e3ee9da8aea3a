// The shapes of temporary tables. The catalogue has none of their layers, which would outlive them.
// So the column itself says which one it has, "geometry_as(3)", and SQLite moves that along when
// the table is renamed, copied or rolled back. The layers stay as long as the session.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_TEMPORARY_LAYERS_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_TEMPORARY_LAYERS_H_

#include <string>

#include "server/store/layers/layers.h"

namespace kob::store {

// One that has shapes as this one has them.
LayerPtr temporary_layer_like(Session& s, const Layer& like);
// Declares a column for these.
std::string declare_temporary_layer(Session& s, const Layer& like);
// By its id, which is below zero; or null.
LayerPtr temporary_layer(Session& s, int64_t id);
// The layer of a column in a result. `of_table` is the one that its table has in the store, which a
// temporary table of the same name doesn't share.
LayerPtr layer_of_result(Session& s, const Statement& result, int column, LayerPtr of_table);
// Is it a table or a view of this session alone? Only results tell which layers it has.
bool is_temporary(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_TEMPORARY_LAYERS_H_
