// Spatial indexes by the names of their columns. Each belongs to a layer: a column that gets an
// index becomes one.
#include <algorithm>

#include "base/protocol/coordref_record.h"
#include "base/protocol/spatial_indexinfo_record.h"
#include "base/system/text.h"
#include "own/layers/layer_index.h"
#include "server/store/layers/extents.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/indexes.h"

namespace kob::store {
namespace {

int32_t name_index(Session& s, std::u16string_view table, std::u16string_view column,
                   std::u16string_view name) {
  return change_catalogue(
      s, "UPDATE kob_layers SET index_name = ? WHERE table_name = ? AND spatial_column = ?", name,
      table, column);
}

// The extents that callers expect don't matter: the index grows.
int32_t create(Session& s, Layer* layer, std::u16string_view table, std::u16string_view column,
               int32_t eflags, const double* grid_sizes, std::u16string_view name) {
  constexpr uint32_t kTypes =
      GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK;
  GX_LAYERINFO& info = layer->info;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  if (columns.empty()) return GXE_TABLE_NOT_FOUND;
  if (place_of(columns, column) < 0) return GXE_COLUMN_NOT_FOUND;
  const LayerPtr present = find_layer(s, table, column);
  if (present && is_registered(*present)) {
    if (!find_spatial_index(s, *present).empty()) return GXE_INDEX_EXISTS;
    const int32_t status = restore_spatial_index(s, *present);
    return status ? status : name_index(s, table, column, name);
  }
  if (int32_t status = put(info.table, table)) return status;
  if (int32_t status = put(info.spatial_column, column)) return status;
  info.eflags = static_cast<uint32_t>(eflags) | GX_NIL_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  if (!(info.eflags & kTypes)) info.eflags |= kTypes | GX_MULTIPART_TYPE_MASK;
  info.minimum_id = 1;
  std::copy_n(grid_sizes, 3, info.grid_sizes);
  const int32_t status = make_layer(s, info);
  return status ? status : name_index(s, table, column, name);
}

// The name that its maker gave it, or that in the database. Empty without an index.
std::u16string name_of_index(Session& s, const LayerPtr& layer) {
  const std::u16string found = layer ? find_spatial_index(s, *layer) : u"";
  if (found.empty()) return {};
  Statement row = ask_catalogue(s, "SELECT index_name FROM kob_layers WHERE layer_id = ?");
  const std::u16string name =
      row.ok() && row.bind(1, int64_t{layer->id()}).step() ? row.text(0) : u"";
  return name.empty() ? found : name;
}

}  // namespace

void create_spatial_index(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const auto eflags = s.read<int32_t>();
  Layer layer;
  s.pass(CH_read_coordref, layer.info.coordref);
  double sizes[11];  // those of the extents, then of the grid
  for (double& size : sizes) size = s.read<double>();
  s.answer(s.alone([&] { return create(s, &layer, table, column, eflags, sizes + 8, u""); }));
}

void create_described_spatial_index(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  Layer layer;
  GX_SPATIAL_INDEXINFO index{};
  index.coordref = layer.info.coordref;
  s.pass(CH_read_spatial_indexinfo, &index);
  s.answer(s.alone([&] {
    return create(s, &layer, table, column, index.eflags, index.grid_sizes, view(index.index_name));
  }));
}

void describe_spatial_index(Session& s, const LayerPtr& layer) {
  const std::u16string name = name_of_index(s, layer);
  if (name.empty()) return s.answer(why_not_found(s, GXE_INDEX_NOT_FOUND));
  const Extent extent = known_extent(s, *layer);
  GX_SPATIAL_INDEXINFO index{};
  put(index.index_name, name);
  index.envelope = extent.envelope;
  index.min_z = extent.min_z, index.max_z = extent.max_z;
  index.min_m = extent.min_m, index.max_m = extent.max_m;
  index.eflags = static_cast<int32_t>(layer->info.eflags);
  index.coordref = layer->info.coordref;
  std::copy_n(layer->info.grid_sizes, 3, index.grid_sizes);
  put(index.config_keyword, view(layer->info.config_keyword));
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_spatial_indexinfo, &index);
}

int32_t rebuild_spatial_index(Session& s, const LayerPtr& layer) {
  return layer && !find_spatial_index(s, *layer).empty()
             ? run_remaking(s, [&] { return fill_indexes(s, view(layer->info.table)); })
             : why_not_found(s, GXE_INDEX_NOT_FOUND);
}

int32_t drop_index_of_column(Session& s, const LayerPtr& layer) {
  return layer && !find_spatial_index(s, *layer).empty()
             ? alone_with(s, *layer, [&](const Layer& now) { return drop_spatial_index(s, now); })
             : why_not_found(s, GXE_INDEX_NOT_FOUND);
}

const Commands kCommands = {
    {Command::DbmsTableCreateSidx, served<create_spatial_index>},
    {Command::TableCreateSpatialIndexWithInfo, served<create_described_spatial_index>},
    {Command::TableDescribeSpatialIndex, served<describe_spatial_index>},
    {Command::DbmsTableRebuildSidx, served<rebuild_spatial_index>},
    {Command::TableDropSpatialIndex, served<drop_index_of_column>},
    {Command::TableAlterSpatialIndex, refuse<Text, Text, int32_t>},
};

}  // namespace kob::store
