// Spatial indexes by the names of their columns. Each belongs to a layer: a column that gets an
// index becomes one.
#include <algorithm>

#include "client/base/system/text.h"
#include "client/protocol/coordref_record.h"
#include "client/protocol/spatial_indexinfo_record.h"
#include "platform/sqlite/commands.h"
#include "platform/sqlite/extents.h"
#include "platform/sqlite/layers.h"
#include "platform/sqlite/names.h"
#include "platform/sqlite/table_definition.h"

namespace kob::sqlite {
namespace {

// The extents that callers expect don't matter: the index grows.
int32_t create(Session& s, Layer* layer, std::u16string_view table, std::u16string_view column,
               int32_t eflags, const double* grid_sizes) {
  constexpr uint32_t kTypes =
      GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK;
  GX_LAYERINFO& info = layer->info;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  if (columns.empty()) return GXE_TABLE_NOT_FOUND;
  if (place_of(columns, column) < 0) return GXE_COLUMN_NOT_FOUND;
  if (find_layer(s, table, column)) return GXE_INDEX_EXISTS;
  if (int32_t status = put(info.table, table)) return status;
  if (int32_t status = put(info.spatial_column, column)) return status;
  info.eflags = static_cast<uint32_t>(eflags) | GX_NIL_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  if (!(info.eflags & kTypes)) info.eflags |= kTypes | GX_MULTIPART_TYPE_MASK;
  info.minimum_id = 1;
  std::copy_n(grid_sizes, 3, info.grid_sizes);
  return make_layer(s, info);
}

}  // namespace

void create_spatial_index(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const auto eflags = s.read<int32_t>();
  Layer layer;
  if (!s.is_lost()) s.check(CH_read_coordref(s.channel(), layer.info.coordref));
  double sizes[11];  // those of the extents, then of the grid
  for (double& size : sizes) size = s.read<double>();
  if (s.is_lost()) return;
  s.answer(s.whole([&] { return create(s, &layer, table, column, eflags, sizes + 8); }));
}

void create_described_spatial_index(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  Layer layer;
  GX_SPATIAL_INDEXINFO index{};
  index.coordref = layer.info.coordref;
  if (!s.is_lost()) s.check(CH_read_spatial_indexinfo(s.channel(), &index));
  if (s.is_lost()) return;
  s.answer(
      s.whole([&] { return create(s, &layer, table, column, index.eflags, index.grid_sizes); }));
}

void describe_spatial_index(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const LayerPtr layer = find_layer(s, table, column);
  if (!layer) return s.answer(GXE_INDEX_NOT_FOUND);
  const Extent extent = known_extent(s, *layer);
  GX_SPATIAL_INDEXINFO index{};
  const std::string id = std::to_string(layer->id());
  put(index.index_name, u"kob_index_" + std::u16string(id.begin(), id.end()));
  index.envelope = extent.envelope;
  index.min_z = extent.min_z, index.max_z = extent.max_z;
  index.min_m = extent.min_m, index.max_m = extent.max_m;
  index.eflags = static_cast<int32_t>(layer->info.eflags);
  index.coordref = layer->info.coordref;
  std::copy_n(layer->info.grid_sizes, 3, index.grid_sizes);
  put(index.config_keyword, view(layer->info.config_keyword));
  s.answer(GXE_SUCCESS);
  if (!s.is_lost()) s.check(CH_write_spatial_indexinfo(s.channel(), &index));
}

void rebuild_spatial_index(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  s.answer(find_layer(s, table, column) ? s.whole([&] { return fill_indexes(s, table); })
                                        : GXE_INDEX_NOT_FOUND);
}

const Commands kCommands = {
    {Command::DbmsTableCreateSidx, create_spatial_index},
    {Command::TableCreateSpatialIndexWithInfo, create_described_spatial_index},
    {Command::TableDescribeSpatialIndex, describe_spatial_index},
    {Command::DbmsTableRebuildSidx, rebuild_spatial_index},
    {Command::TableDropSpatialIndex, refuse<Text, Text>},
    {Command::TableAlterSpatialIndex, refuse<Text, Text, int32_t>},
};

}  // namespace kob::sqlite
