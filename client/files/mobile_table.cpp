/*
 * Builds an empty store table to match an open file, then completes it once the rows are in.
 * make() settles the column list first, and what follows works from that list: columns and layers,
 * cells, row ids, registration. add_indexes() and end_load() come after the rows and rely on what
 * make() left: the registration id, whether the server granted cells, and the layer records kept
 * by column place. A failed step hands its status to the caller, and nothing is undone here.
 */
#include "client/files/mobile_table.h"

#include <algorithm>

#include "base/projection/ku.h"
#include "base/protocol/layer_record.h"
#include "base/system/wide_string.h"
#include "client/files/mobile_cells.h"
#include "client/files/mobile_rows.h"
#include "kob/import_tools.h"
#include "kob/table.h"
#include "kob/table_cells.h"
#include "kob/table_index.h"

namespace kob {
namespace {

// A code by which others know the coordinate system. 0 when it has none, and for shapes that lie in
// no system: any other would make degrees or metres of them.
int32_t code_of(const GX_COORDREF& coordref) {
  // The reference's own numbers go before what its system tells, and a search comes last. With
  // srid 0 and id 4326 the answer is 4326, and the system isn't looked at.
  if (coordref.srid) return coordref.srid;
  if (coordref.id) return coordref.id;
  const KU_COORDSYS* system = coordref.coordsys;
  if (!system) return 0;
  if (int32_t code = ku_factory_code(system)) return code;
  if (int32_t code = ku_authority_authcode(ku_object_authority(system))) return code;
  return ku_factory_find(system);
}

// The general geometry type stands for several kinds, so such flags don't tell which one the file
// holds.
bool has_one_kind(uint32_t flags) {
  int32_t type = 0;
  GXS_eflags_to_geo_type(static_cast<int32_t>(flags), &type);
  return type != GX_GEOMETRY_TYPE;
}

}  // namespace

int32_t MobileTable::make(GX_FILEINFO* file, bool wants_cells, bool wants_sample) {
  if (int32_t status = columns_.take(store_, *file)) return status;
  if (int32_t status = make_columns(file)) return status;
  // Not before make_columns(): srid() and layer() look up the record of the shape column, and at()
  // throws while there is none.
  if (wants_cells && has_shapes())
    if (int32_t status = ask_for_cells()) return status;
  // The file brings no row id, so the store counts its own.
  if (columns_.row_id == MobileColumns::kNone) {
    counts_rows_ = true;
    columns_.row_id = columns_.append(free_column_name(u"ObjectID", columns_.in_store),
                                      GX_INT64_TYPE, 0, false, GX_ROWID_ENGINE_64);
  }
  // has_cells_ is true only for a table with shapes, so srid() has a layer to read here.
  if (wants_sample && has_cells_)
    cell_column_ =
        columns_.append(cell_column_name(srid()), GX_STRING_TYPE, 50, true, GX_ROWID_NONE);
  // The file's columns have the same places in both lists, so what lies beyond them was appended
  // above. With 5 columns in the file, a row id and a cell column take places 5 and 6.
  for (size_t i = columns_.in_file.size(); i < columns_.in_store.size(); ++i)
    if (int32_t status = GX_table_add_columnW(store_, name_, &columns_.in_store[i])) return status;
  // The registration names the row id column, which must be in the table by now.
  if (int32_t status = register_it()) return status;
  return columns_.uuid == MobileColumns::kNone ? GXE_SUCCESS : mark_uuids();
}

// Those of the file. Shapes come with their layers, which need a table.
int32_t MobileTable::make_columns(GX_FILEINFO* file) {
  constexpr WChar kFirst[] = u"TempID";  // a table can't be without any
  const int32_t dropped = GX_table_deleteW(store_, name_);
  if (dropped && dropped != GXE_TABLE_NOT_FOUND) return dropped;
  // The table starts with the columns before the first shapes, and the rest follow one by one,
  // which keeps the file's order. Of id, name, shape, area it is created with two; then shape
  // comes as a layer and area as a plain column.
  std::vector<GX_COLUMN_DEF> first = columns_.in_store;
  first.erase(std::ranges::find(first, GX_SHAPE_TYPE, &GX_COLUMN_DEF::kob_type), first.end());
  size_t made = first.size();
  if (!made) {
    first.resize(1);
    put(first[0].column_name, kFirst);
    first[0].kob_type = GX_INT64_TYPE;
    first[0].row_id_type = GX_ROWID_ENGINE_64;
  }
  int32_t status =
      GX_table_createW(store_, name_, static_cast<int16_t>(first.size()), first.data(), u"");
  // The loop moves `made` on, so whether TempID was needed is noted before it. TempID goes only
  // when the others are in.
  const bool needed_column = !made;
  for (; made < columns_.in_store.size() && !status; ++made) {
    const GX_COLUMN_DEF& column = columns_.in_store[made];
    status = column.kob_type == GX_SHAPE_TYPE ? make_layer(file, static_cast<int>(made))
                                              : GX_table_add_columnW(store_, name_, &column);
  }
  return status || !needed_column ? status : GX_table_drop_columnW(store_, name_, kFirst);
}

int32_t MobileTable::make_layer(GX_FILEINFO* file, int column) {
  constexpr double kRtree = -2;
  GX_LAYERINFO* layer = nullptr;
  if (int32_t status = GX_layerinfo_create(nullptr, &layer)) return status;
  // The map owns the record from here, so the returns below don't leak it.
  layers_[column].reset(layer);
  if (int32_t status = GX_fileinfo_get_layerinfo(file, layer)) return status;
  layer->coordref->srid = code_of(*layer->coordref);
  layer->config_keyword[0] = 0;
  // The rows go in without a spatial index; end_load() clears this flag behind them.
  layer->eflags |= layer_flag::kNoSpatialIndex;
  int32_t status = choose_shape_types(file, column, layer);
  if (!status) status = GX_layerinfo_set_grid_sizes(layer, kRtree, 0, 0);
  if (!status)
    status = GX_layerinfo_set_spatial_columnW(layer, name_, columns_.in_store[column].column_name);
  if (!status) status = GX_layer_create(store_, layer, 0, 0);
  // What the store made of the layer replaces what was asked for, and srid() and layer() answer
  // from that.
  return status ? status : read_layer(column);
}

// A file need not tell what it holds. Then it is what comes first. Of heights and measures it may
// tell several things, or what is wrong: they always go by the first shape, if there is one. Of
// further columns of shapes it tells nothing at all, and they take all kinds.
int32_t MobileTable::choose_shape_types(GX_FILEINFO* file, int column, GX_LAYERINFO* layer) {
  constexpr int32_t kAllKinds =
      GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK;
  const bool is_described = column == columns_.shape;
  const bool tells_kind = is_described && has_one_kind(layer->eflags);
  int32_t types = 0, has_z = 0, has_m = 0;
  int32_t status = GXS_mmvl_detect_shape_types(store_, file, columns_.in_file[column].column_name,
                                               layer->coordref, &types, &has_z, &has_m);
  if (status && status != GXE_NO_SHAPES_SELECTED) return status;
  // An empty file that tells its kind keeps the flags it came with, those for heights and measures
  // included.
  if (status && tells_kind) return GXE_SUCCESS;
  // Neither shapes nor a kind to go by: the described column takes points.
  if (status) types |= GX_POINT_TYPE_MASK;
  status = tells_kind
               ? int32_t{GXE_SUCCESS}
               : GX_layerinfo_set_shape_types(layer, is_described ? types : types | kAllKinds);
  if (!status) status = GX_layerinfo_set_3D(layer, has_z);
  return status ? status : GX_layerinfo_set_measured(layer, has_m);
}

int32_t MobileTable::read_layer(int column) {
  return GX_layer_get_infoW(store_, name_, columns_.in_store[column].column_name,
                            layers_[column].get());
}

int32_t MobileTable::enable_cells(const WChar* sample_table) {
  return GXS_mmvl_enable_aggregate_lod(store_, srid(), columns_.shape, name_,
                                       columns_.in_store.data(), sample_table);
}

// While the table is empty: what cells need costs time and room, and most servers have none.
int32_t MobileTable::ask_for_cells() {
  constexpr int32_t kGreatestCode = 299'999;
  // Outside these bounds the table simply has no cells, and make() goes on: code 299999 is still
  // asked for, 300000 is not.
  if (!(layer().eflags & GX_POINT_TYPE_MASK) || srid() < 1 || srid() > kGreatestCode)
    return GXE_SUCCESS;
  const int32_t status = enable_cells(nullptr);
  // No failure: has_cells_ stays false, and add_indexes() then leaves the cells out.
  if (status == GXE_DBMS_UNSUPPORTED) return GXE_SUCCESS;
  has_cells_ = !status;
  // Off again while the rows come in. add_indexes() enables them a second time, then with the
  // sample table.
  return status ? status : GX_table_aggregate_disable_lod(store_, name_);
}

int32_t MobileTable::register_it() {
  GX_REGINFO* info = nullptr;
  if (int32_t status = GX_reginfo_create(&info)) return status;
  const std::unique_ptr<GX_REGINFO, FreeRecord> owner(info);
  const GX_COLUMN_DEF& row_id = columns_.in_store[columns_.row_id];
  int32_t status = GX_reginfo_set_table_nameW(info, name_);
  if (!status) status = GX_reginfo_set_descriptionW(info, u"Imported from Parquet file.");
  if (!status) status = GX_reginfo_set_rowid_columnW(info, row_id.column_name, row_id.row_id_type);
  if (!status) status = GX_registration_create(store_, info);
  // Read back after registering, for the id that add_indexes() puts into the name of its index.
  if (!status) status = GX_registration_get_infoW(store_, name_, info);
  return status ? status : GX_reginfo_get_id(info, &registration_id_);
}

int32_t MobileTable::mark_uuids() {
  GX_COLUMNINFO** list = nullptr;
  int16_t count = 0;
  if (int32_t status = GX_table_get_column_listW(store_, name_, &list, &count)) return status;
  const WChar* name = columns_.in_store[columns_.uuid].column_name;
  // Stays so when no column has the name, and make() fails with it.
  int32_t status = GXE_COLUMN_NOT_FOUND;
  for (int16_t i = 0; i < count; ++i) {
    if (!equal_ignoring_case(view(list[i]->column_name), view(name))) continue;
    status = GX_columninfo_set_mvlflag(list[i], 1);
    if (!status) status = GX_table_alter_columnW(store_, name_, list[i]);
  }
  // The loop has no return in it, so the list is freed after a failed change, too.
  GX_table_free_column_list(count, list);
  return status;
}

int32_t MobileTable::add_indexes(const WChar* sample_table) {
  if (columns_.uuid != MobileColumns::kNone) {
    // Registration 12 gives UUID_12, so tables with different registrations don't share an index
    // name.
    const std::string index = "UUID_" + std::to_string(registration_id_);
    const WChar* column = columns_.in_store[columns_.uuid].column_name;
    if (int32_t status = GX_table_create_indexW(store_, name_, column, 1, 1,
                                                Text(index.begin(), index.end()).c_str(), u""))
      return status;
  }
  return has_cells_ ? enable_cells(sample_table) : GXE_SUCCESS;
}

int32_t MobileTable::end_load() {
  for (const auto& [column, layer] : layers_) {
    // The store's present record comes first, so that the change below doesn't write back what was
    // true before the load.
    if (int32_t status = read_layer(column)) return status;
    layer->eflags &= ~uint32_t{layer_flag::kNoSpatialIndex};
    int32_t status = GX_layerinfo_set_load_mode(layer.get(), 0);
    if (!status) status = GX_layer_alter(store_, layer.get());
    if (status) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob
