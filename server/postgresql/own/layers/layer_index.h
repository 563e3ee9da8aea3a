// The column of a layer, and its spatial index, which PostgreSQL keeps true by itself.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_LAYER_INDEX_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_LAYER_INDEX_H_

#include <array>
#include <chrono>

#include "base/protocol/layer_record.h"
#include "own/layers/found_layers.h"
#include "own/layers/shape_type.h"
#include "server/store/layers/layer_index.h"

namespace kob::store {

// --- The column ---

// Before a layer takes other shapes than until now.
int32_t change_shape_column(Session& s, const Layer& old, const GX_LAYERINFO& info);
// Another program may have given the column another system. Then the layer has the reference that
// the library chooses for that one.
void follow_column(Session& s, GX_LAYERINFO* info);
// No transaction keeps others from that: PostgreSQL refuses shapes in the system of before.
inline constexpr bool kKeepsReferences = false;
// Is it still there, whatever other programs did?
bool has_column(Session& s, const Layer& layer);
// Of rows that others change PostgreSQL tells nobody: another number each second.
inline int64_t moment_of_extents() {
  using namespace std::chrono;
  return duration_cast<seconds>(steady_clock::now().time_since_epoch()).count();
}
// Whoever changes an entry has told it already.
inline int32_t tell_others_of_layers(Session&) {
  return GXE_SUCCESS;
}
// Shapes are PostGIS's, whatever the client has asked for.
inline uint32_t with_storage(uint32_t eflags) {
  return (eflags & ~uint32_t{layer_flag::kStorage}) | layer_flag::kExternal;
}
inline int32_t common_srid_of(Session& s, const GX_COORDREF& coordref) {
  return srid_of(s, coordref);
}
// By which clients know the type of the column.
inline int32_t spatial_type_of(uint32_t eflags) {
  constexpr int32_t kGeometry = 8, kGeography = 15;
  return eflags & layer_flag::kGeography ? kGeography : kGeometry;
}

// --- The index ---

// Before a load within a transaction: drops the index, which make_index() makes at its end for all
// rows at once. False when it stays: the table has rows, somebody is looking at it, or the index is
// not the engine's own.
bool put_index_off(Session& s, const Layer& layer);
// It goes with its column, and with its table.
inline std::string drop_index_sql(const Layer&) {
  return {};
}
inline std::string forget_index_sql(const Layer&) {
  return {};
}

// The envelope of all shapes, counted: that of the index never shrinks.
GX_ENVELOPE present_envelope(Session& s, const Layer& layer);
// The shape of a row as the plane has it. The edges of a geography are the shortest ways on the
// earth, and get points there.
std::string plane_sql(const Layer& layer, const std::string& shape);
// Does it meet a window with these sides? The least x and y, and the greatest.
using SidesSql = std::array<std::string, 4>;
std::string meets_window(const Layer& layer, const std::string& shape, const SidesSql& sides);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_LAYER_INDEX_H_
