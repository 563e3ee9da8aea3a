// What shapes a query or a column gives, and how far they reach.
#include <algorithm>
#include <bit>
#include <cstring>

#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/primitives.h"
#include "own/database/dialect.h"
#include "own/layers/layer_index.h"
#include "own/versions/versioned_tables.h"
#include "server/store/layers/extents.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

constexpr uint32_t kShapeTypes = 0x4001f, kDimensions = GX_3D_MASK | GX_MEASURE_MASK;
constexpr int32_t kPlane = 2;  // dimensions of the index

int32_t shape_types(uint32_t eflags) {
  return static_cast<int32_t>(eflags & kShapeTypes);
}
int32_t dimensions(uint32_t eflags) {
  return static_cast<int32_t>(eflags & kDimensions);
}

}  // namespace

void get_query_properties(Session& s, const Text& sql, int32_t /* who asks */) {
  Cursor cursor(s.channel());
  int32_t status = cursor.prepare(s, kBeginsClients + to_utf8(sql));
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
  s.write(num_shapes ? spatial_type_of(eflags) : 0);
  s.write(coordref->srid);
  s.write(dimensions(eflags));
  s.pass(CH_write_coordref, coordref);
  s.write(int32_t{0});  // srids are the store's own
  s.write(kPlane);
  GX_coordref_free(none);
}

void get_table_properties(Session& s, const ColumnName& name) {
  const auto& [table, column] = name;
  const LayerPtr layer = layer_of(shown_layers(s, table), column);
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
void get_table_coordref(Session& s, const ShownLayer& layer, int32_t /* srid */) {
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
