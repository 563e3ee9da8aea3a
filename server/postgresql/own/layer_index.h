// The column of a layer, and its spatial index, which PostgreSQL keeps true by itself.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYER_INDEX_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYER_INDEX_H_

#include <chrono>

#include "client/protocol/layer_record.h"
#include "own/found_layers.h"
#include "own/shape_type.h"

namespace kob::store {

// --- The column ---

// Makes the column of a new layer, or gives one without shapes the right type. That of another
// program stays as it is. GXE_INVALID_COLUMN_TYPE for one with other values.
int32_t make_shape_column(Session& s, const GX_LAYERINFO& info);
// Before a layer takes other shapes than until now.
int32_t change_shape_column(Session& s, const Layer& old, const GX_LAYERINFO& info);
// Another program may have given the column another system. Then the layer has the reference that
// the library chooses for that one.
void follow_column(Session& s, GX_LAYERINFO* info);
int32_t check_layer_table(Session& s, std::u16string_view table);
// Has another program dropped the column?
bool is_left_over(Session& s, const Layer& layer);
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
inline constexpr uint32_t kStorageFlags = layer_flag::kExternal;  // of all layers
inline int32_t common_srid_of(Session& s, const GX_COORDREF& coordref) {
  return srid_of(s, coordref);
}
// By which clients know the type of the column.
inline int32_t spatial_type_of(uint32_t eflags) {
  constexpr int32_t kGeometry = 8, kGeography = 15;
  return eflags & layer_flag::kGeography ? kGeography : kGeometry;
}

// --- The index ---

bool has_spatial_index(const Layer& layer);
// For a new layer, unless its column has one.
int32_t make_index(Session& s, const GX_LAYERINFO& info, int32_t layer);
int32_t leave_without_index(Session& s, const Layer& layer);
int32_t drop_spatial_index(Session& s, const Layer& layer);
int32_t restore_spatial_index(Session& s, const Layer& layer);
// Before a load within a transaction: drops the index, which make_index() makes at its end for all
// rows at once. False when it stays: the table has rows, somebody is looking at it, or the index is
// not the engine's own.
bool put_index_off(Session& s, const Layer& layer);
int32_t set_index_flag(Session& s, const Layer& layer, bool has_index);
int32_t fill_indexes(Session& s, std::u16string_view table);
// It goes with its column, and with its table.
inline std::string drop_index_sql(const Layer&) {
  return {};
}
inline std::string forget_index_sql(const Layer&) {
  return {};
}

// The envelope of all shapes, from the index where there is one. It may be larger by what 32 bits
// round away, and by shapes that have gone. Empty without shapes.
GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer);
// The same, counted: that of the index never shrinks.
GX_ENVELOPE present_envelope(Session& s, const Layer& layer);
// A condition for the rows whose envelopes meet one of some windows. Each has four markers: the
// least x, the least y, the greatest x and the greatest y. `table` is what the statement calls it.
std::string rows_in_windows(Session& s, const Layer& layer, const std::string& table, size_t count);
// The shape of a row as the plane has it. The edges of a geography are the shortest ways on the
// earth, and get points there.
std::string plane_sql(const Layer& layer, const std::string& shape);
// Does it meet a window with these sides?
std::string meets_window(const Layer& layer, const std::string& shape, const std::string& sides);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYER_INDEX_H_
