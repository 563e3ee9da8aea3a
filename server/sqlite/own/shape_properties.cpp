#include "own/shape_properties.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "client/protocol/column_record.h"
#include "client/protocol/coordref_record.h"
#include "client/protocol/primitives.h"
#include "own/catalogue.h"
#include "own/names.h"
#include "own/tables.h"
#include "own/versioned_tables.h"
#include "server/store/layers/extents.h"
#include "server/store/session/commands.h"
#include "server/store/streams/cursor.h"

namespace kob::store {
namespace {

constexpr uint32_t kShapeTypes = 0x4001f, kDimensions = GX_3D_MASK | GX_MEASURE_MASK;
constexpr int32_t kGeometry = 11;  // the store has one type for all
constexpr int32_t kPlane = 2;      // dimensions of the index

int32_t shape_types(uint32_t eflags) {
  return static_cast<int32_t>(eflags & kShapeTypes);
}
int32_t dimensions(uint32_t eflags) {
  return static_cast<int32_t>(eflags & kDimensions);
}

float big_endian_float(const uint8_t* bytes) {
  uint32_t bits = 0;
  for (int i = 0; i < 4; ++i) bits = bits << 8 | bytes[i];
  return std::bit_cast<float>(bits);
}

// For a layer whose index was dropped: a view takes its place.
GX_ENVELOPE measured_envelope(Session& s, const Layer& layer) {
  Statement row =
      s.database.prepare("SELECT min(minx), min(miny), max(maxx), max(maxy) FROM kob_index_" +
                         std::to_string(layer.id()));
  if (!row.ok() || !row.step() || row.is_null(0))
    return {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  return {row.real(0), row.real(1), row.real(2), row.real(3)};
}

// Extends an envelope by the root of an R-tree. False when there is none.
bool add_root(Session& s, const std::string& index, GX_ENVELOPE* envelope) {
  GX_ENVELOPE& all = *envelope;
  // A node of SQLite's R-tree: 2 bytes, the number of entries in 2, and for each entry an id of 8
  // bytes and least x, greatest x, least y, greatest y as floats, all big-endian. Node 1 is the
  // root.
  constexpr int kHead = 4, kEntry = 24, kId = 8;
  Statement node = s.database.prepare("SELECT data FROM " + index + "_node WHERE nodeno = 1");
  if (!node.ok() || !node.step()) return node.ok();
  const std::string_view data = node.bytes(0);
  const auto* bytes = reinterpret_cast<const uint8_t*>(data.data());
  const auto size = static_cast<int>(data.size());
  const int count = size < kHead ? 0 : bytes[2] << 8 | bytes[3];
  for (int i = 0; i < count && kHead + (i + 1) * kEntry <= size; ++i) {
    const uint8_t* sides = bytes + kHead + i * kEntry + kId;
    all.minx = std::min<double>(all.minx, big_endian_float(sides));
    all.maxx = std::max<double>(all.maxx, big_endian_float(sides + 4));
    all.miny = std::min<double>(all.miny, big_endian_float(sides + 8));
    all.maxy = std::max<double>(all.maxy, big_endian_float(sides + 12));
  }
  return true;
}

}  // namespace

GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer) {
  GX_ENVELOPE all = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  const std::string id = std::to_string(layer.id());
  if (!add_root(s, "kob_index_" + id, &all)) all = measured_envelope(s, layer);
  // What is new at a state must not lie outside of the map.
  if (versioned_table(s, view(layer.info.table))) add_root(s, "kob_vindex_" + id, &all);
  return all;
}

void get_query_properties(Session& s, const Text& sql, int32_t /* who asks */) {
  Cursor cursor(s.channel());
  int32_t status = cursor.prepare(s, to_utf8(sql));
  if (!status) status = cursor.describe_result(s);
  if (status) return s.answer(status);

  const GX_STREAM_ROW& row = cursor.row;
  std::vector<int32_t> types;
  int16_t shape = -1, num_shapes = 0;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    types.push_back(row.columns[i].kob_type);
    if (!cursor.coordref_of(i)) continue;
    if (!num_shapes++) shape = i;
  }
  const uint32_t eflags = num_shapes ? row.entity_flags[shape] : 0;
  GX_COORDREF* none = nullptr;  // the answer has a reference in any case
  if (!num_shapes && GX_coordref_create(&none)) return s.answer(GXE_OUT_OF_SERVER_MEMORY);
  const GX_COORDREF* coordref = none ? none : cursor.coordref_of(shape);

  s.write(num_shapes == 1 ? GXE_SUCCESS
          : num_shapes    ? GXE_ONLY_ONE_SPATIAL_COLUMN
                          : GXE_NO_SHAPES_SELECTED);
  s.pass(CH_write_column_def, row.num_columns, row.columns);
  if (!types.empty())
    s.pass(CH_write_long_array, types.data(), static_cast<uint32_t>(types.size()));
  s.write(shape_types(eflags));
  s.write(num_shapes ? kGeometry : 0);
  s.write(coordref->srid);
  s.write(dimensions(eflags));
  s.pass(CH_write_coordref, coordref);
  s.write(int32_t{0});  // srids are the store's own
  s.write(kPlane);
  GX_coordref_free(none);
}

void get_table_properties(Session& s, const ColumnName& name) {
  const auto& [table, column] = name;
  const LayerPtr layer = find_layer(s, table, column);
  if (!layer)
    return s.answer(why_not_found(s, exists(s, table) ? GXE_LAYER_NOT_FOUND : GXE_TABLE_NOT_FOUND));
  const GX_LAYERINFO& info = layer->info;
  const Extent x = known_extent(s, *layer);
  const GX_ENVELOPE& e = x.envelope;
  s.answer(GXE_SUCCESS, shape_types(info.eflags), info.coordref->srid, int32_t{0},
           dimensions(info.eflags), kPlane, e.minx, e.miny, e.maxx, e.maxy, x.min_z, x.max_z,
           x.min_m, x.max_m);
}

// A column has one reference.
void get_table_coordref(Session& s, const LayerPtr& layer, int32_t /* srid */) {
  s.answer(layer ? GXE_SUCCESS : why_not_found(s, GXE_LAYER_NOT_FOUND));
  if (layer) s.pass(CH_write_coordref, layer->info.coordref);
}

const Commands kCommands = {
    {Command::QueryGetShapeType, served<get_query_properties>},
    {Command::SDOQueryGetShapeProps, refuse<Text, int32_t>},
    {Command::TableGetShapeType, served<get_table_properties>},
    {Command::TableGetCoordref, served<get_table_coordref>},
};

}  // namespace kob::store
