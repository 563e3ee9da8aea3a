// Layers: columns whose blobs are shapes, with a coordinate reference and a spatial index.
//
// A layer is a row of kob_layers and a spatial index (own/layers/layer_index.h).
#ifndef KOB_SERVER_STORE_LAYERS_LAYERS_H_
#define KOB_SERVER_STORE_LAYERS_LAYERS_H_

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/geometry/turn.h"
#include "kob/layer.h"
#include "server/store/session/session.h"

namespace kob::store {

struct Layer {
  Layer();
  ~Layer();
  Layer(const Layer&) = delete;
  int32_t id() const { return info.layer_id; }
  // Else it has the id of one in another table, whose reference it follows.
  bool is_in_its_table() const { return !is_of_view && !is_of_cells; }
  // Where the plane of its shapes begins again.
  int32_t find_turn(shape::Turn* turn) const;

  GX_LAYERINFO info{};
  bool is_of_view = false;   // see layer_of_view()
  bool is_of_cells = false;  // see outlines_of_cells()

 private:
  mutable std::optional<shape::Turn> turn_;  // once somebody has asked
};
using LayerPtr = std::shared_ptr<const Layer>;
// A column of shapes that another program has made is a layer, too, where the database can tell
// that it is one. It has an id below zero, and no entry.
inline bool is_registered(const Layer& layer) {
  return layer.id() > 0;
}

// The layer of a column, or null. These find nothing, too, when the server's tables can't be
// read; then the session has an error.
LayerPtr find_layer(Session& s, std::u16string_view table, std::u16string_view column);
// Session::alone() with a layer that was found before: others may have given its name to another
// one until then, and that is meant.
int32_t alone_with(Session& s, const Layer& found,
                   const std::function<int32_t(const Layer&)>& work);
// The layer that a column of a view shows, by the names that it has there. No index finds its rows.
LayerPtr layer_of_view(Session& s, std::u16string_view view, std::u16string_view column);
// The layers of a table, or those that a view or a temporary table shows. Whoever changes layers
// asks for layers_of(): what a view shows has the id of its table's layer.
std::vector<LayerPtr> shown_layers(Session& s, std::u16string_view table);
// Another column with the same reference. Out of memory it throws.
std::shared_ptr<Layer> copy_layer(const Layer& layer, std::u16string_view table,
                                  std::u16string_view column);
// As the argument of a command: the layer of the column that the client names.
template <>
LayerPtr Session::read<LayerPtr>();
// ... of a command that only reads: also one that a view shows.
struct ShownLayer : LayerPtr {};
template <>
ShownLayer Session::read<ShownLayer>();

LayerPtr layer_by_id(Session& s, int64_t id);
// That of a column in another store, whose catalogue is in a schema of this session; or null.
LayerPtr layer_in_schema(Session& s, std::u16string_view schema, std::u16string_view table,
                         std::u16string_view column);
LayerPtr layer_in_schema(Session& s, std::u16string_view schema,
                         int64_t id);  // by its number there
// Have shapes the same coordinates in both?
bool has_same_reference(const Layer& a, const Layer& b);
// Has a layer that somebody knows another reference or another table by now, or is it gone? True,
// too, when nobody can know; then the session has an error.
bool has_moved(Session& s, const Layer& known);

std::vector<LayerPtr> layers_of(Session& s, std::u16string_view table);
LayerPtr layer_of(const std::vector<LayerPtr>& layers, std::u16string_view column);

// For a column that is there or not.
int32_t make_layer(Session& s, const GX_LAYERINFO& info);
// With its column.
int32_t drop_layer(Session& s, const Layer& layer);
// Before a table goes: its layers, whose index would stay.
int32_t forget_layers(Session& s, std::u16string_view table);
}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_LAYERS_H_
