// The spatial index of a layer: an R-tree, kob_index_ID, of the envelopes by row id. Triggers keep
// it true, also when SQL writes the column, and refuse what is no shape. A layer without one has a
// view in its place, and is searched row by row.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_INDEX_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_INDEX_H_

#include "base/protocol/layer_record.h"
#include "own/layers/temporary_layers.h"
#include "server/store/layers/layer_index.h"

namespace kob::store {

// A blob takes any shape, whatever a layer is made to take.
inline int32_t change_shape_column(Session&, const Layer&, const GX_LAYERINFO&) {
  return GXE_SUCCESS;
}
// Nobody but the layer knows the reference of the shapes.
inline void follow_column(Session&, GX_LAYERINFO*) {}
// Who writes shapes in a transaction keeps others from giving the layer another one meanwhile.
inline constexpr bool kKeepsReferences = true;
// Clients and other sessions see that something about layers is new.
int32_t tell_others_of_layers(Session& s);

// What stands for the layer in the schema goes.
std::string drop_index_sql(const Layer& layer);
std::string forget_index_sql(const Layer& layer);  // of a table that goes with its triggers
// This session has the layer as if it had no index.
std::string hide_index_sql(const Layer& layer);

// --- What SQLite doesn't tell of a column of shapes: only temporary tables have other layers ---

inline std::vector<LayerPtr> found_layers_of(Session&, std::u16string_view) {
  return {};
}
inline void add_found_layers(Session&, const std::vector<LayerPtr>&, std::vector<LayerPtr>*) {}
inline LayerPtr found_layer(Session& s, int64_t id) {
  return temporary_layer(s, id);
}
inline LayerPtr present_layer(Session&, const LayerPtr& layer) {
  return layer;
}
inline void ask_for_shape_types(Session&) {}
inline bool has_column(Session&, const Layer&) {
  return true;
}
inline int64_t moment_of_extents() {
  return 0;
}
// To look there costs less than to know.
inline bool may_lie_beyond_end(Session&, const Layer&, const shape::Turn&) {
  return true;
}
// A client may have asked for another form, and is told that it has it.
inline uint32_t with_storage(uint32_t eflags) {
  return eflags & layer_flag::kStorage ? eflags : eflags | layer_flag::kBinary;
}
inline int32_t srid_of(Session&, const GX_COORDREF& coordref) {
  return coordref.srid;
}
// By which other programs know the system, too.
inline int32_t common_srid_of(Session&, const GX_COORDREF&) {
  return 0;
}
inline std::u16string text_of_common_srid(Session&, int32_t) {
  return {};
}
inline int32_t spatial_type_of(uint32_t) {
  return 11;  // the store has one type for all
}

// That of the index, whatever was there before.
inline GX_ENVELOPE present_envelope(Session& s, const Layer& layer) {
  return indexed_envelope(s, layer);
}

// After another column holds the ids of its rows: the triggers name it.
int32_t make_update_triggers(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_INDEX_H_
