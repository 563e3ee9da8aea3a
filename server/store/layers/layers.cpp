#include "server/store/layers/layers.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <optional>
#include <utility>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "base/protocol/layer_record.h"
#include "client/stream/input_shape.h"
#include "own/layers/layer_index.h"
#include "own/session/foreign_changes.h"
#include "own/tables/row_id_column.h"
#include "own/versions/versioned_tables.h"
#include "server/store/layers/extents.h"
#include "server/store/layers/moved_shapes.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/catalogue_row.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/cells.h"
#include "server/store/tables/drop_column.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/archives.h"

namespace kob::store {

template <class Columns>
void columns(Columns& c, GX_LAYERINFO& r) {
  c("table_name", r.table);
  c("spatial_column", r.spatial_column);
  c("description", r.description);
  c("config_keyword", r.config_keyword);
  c("eflags", r.eflags);
  c("options", r.options);
  c("minimum_id", r.minimum_id);
  c("creation_date", r.creation_date);
  c("grid1", r.grid_sizes[0]);
  c("grid2", r.grid_sizes[1]);
  c("grid3", r.grid_sizes[2]);
  c(r.coordref);
}

namespace {

constexpr uint32_t kNoIndex = layer_flag::kNoSpatialIndex;

// Who names no precision leaves the choice to the server. Stores have layers for which earlier
// releases made none: without the flag they would take no coordinate above 32 bits.
void choose_precision(GX_LAYERINFO* info) {
  if (info->options & GX_LAYER_PRECISION_UNKNOWN) info->eflags |= GX_HIGH_PRECISION_MASK;
  info->options &= ~GX_LAYER_PRECISION_UNKNOWN;
}

// Null without memory.
std::shared_ptr<Layer> read_row(const Statement& row) {
  auto layer = std::make_shared<Layer>();
  GX_LAYERINFO& info = layer->info;
  if (!info.coordref) return nullptr;
  info.layer_id = static_cast<int32_t>(row.number(0));
  info.coordref->srid = static_cast<int32_t>(row.number(1));
  read_columns(row, 2, info);
  choose_precision(&info);
  info.eflags = with_storage(info.eflags);
  info.privileges =
      GX_SELECT_PRIVILEGE | GX_UPDATE_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  return layer;
}

// Into a new row, or that of a layer. All its shapes are in the one reference.
int32_t store(Session& s, GX_LAYERINFO info, int32_t layer = 0) {
  info.eflags &= ~kNoIndex;
  info.options &= ~uint32_t{GX_LAYER_HAS_SECONDARY};
  const ColumnList& list = columns_of<GX_LAYERINFO>();
  Statement statement = s.database.prepare(
      layer ? "UPDATE kob_layers SET (" + list.names + ", srid) = (" + list.markers +
                  ", ?) WHERE layer_id = " + std::to_string(layer)
            : "INSERT INTO kob_layers (" + list.names + ", srid) VALUES (" + list.markers + ", ?)");
  if (!statement.ok()) return s.dbms_error();
  const int last = bind_columns(statement, info);
  return statement.bind(last, int64_t{srid_of(s, *info.coordref)}).run() ? GXE_SUCCESS
                                                                         : s.dbms_error();
}

// Others may have changed or renamed what was read before.
void forget_if_changed(Session& s) {
  const int64_t version = s.database.moment().others;
  if (version != s.layers.version) s.layers.forget();
  s.layers.version = version;
}

}  // namespace

LayerPtr layer_by_id(Session& s, int64_t id) {
  if (id < 0) return found_layer(s, id);
  const auto known = s.layers.by_id.find(static_cast<int32_t>(id));
  if (known != s.layers.by_id.end()) return known->second;
  Statement row = ask_catalogue(s, "SELECT layer_id, srid, " + columns_of<GX_LAYERINFO>().names +
                                       " FROM kob_layers WHERE layer_id = ?");
  if (!row.ok()) return nullptr;
  if (!row.bind(1, id).step()) {
    if (!row.is_done()) s.note_dbms_error();
    return nullptr;
  }
  const std::shared_ptr<Layer> layer = read_row(row);
  row.reset();
  if (layer) follow_column(s, &layer->info);
  if (layer) return s.layers.by_id[layer->id()] = layer;
  s.database.note({kNoMemory, u"out of memory"});
  s.note_dbms_error();
  return nullptr;
}

static Statement layers_in_schema(Session& s, std::u16string_view schema, const char* condition) {
  return s.database.prepare("SELECT layer_id, srid, " + columns_of<GX_LAYERINFO>().names +
                            " FROM " + quoted(schema) + ".kob_layers WHERE " + condition);
}

LayerPtr layer_in_schema(Session& s, std::u16string_view schema, std::u16string_view table,
                         std::u16string_view column) {
  Statement row = layers_in_schema(s, schema, "table_name = ? AND spatial_column = ?");
  return row.ok() && row.bind(1, table).bind(2, column).step() ? read_row(row) : nullptr;
}
LayerPtr layer_in_schema(Session& s, std::u16string_view schema, int64_t id) {
  Statement row = layers_in_schema(s, schema, "layer_id = ?");
  return row.ok() && row.bind(1, id).step() ? read_row(row) : nullptr;
}

namespace {

bool has_same_grid(const GX_COORDREF& a, const GX_COORDREF& b) {
  return a.falsex == b.falsex && a.falsey == b.falsey && a.xyunits == b.xyunits &&
         a.falsez == b.falsez && a.zunits == b.zunits && a.falsem == b.falsem &&
         a.munits == b.munits;
}

}  // namespace

bool has_same_reference(const Layer& a, const Layer& b) {
  return has_same_grid(*a.info.coordref, *b.info.coordref) &&
         std::strcmp(text_of(*a.info.coordref), text_of(*b.info.coordref)) == 0;
}

bool has_moved(Session& s, const Layer& known) {
  forget_if_changed(s);
  const LayerPtr now = layer_by_id(s, known.id());
  if (now.get() == &known) return false;
  const bool has_name = !known.is_in_its_table() ||
                        (now && is_same_name(view(now->info.table), view(known.info.table)));
  return !now || !has_name || !has_same_reference(*now, known);
}

namespace {

// The layers that a question for ids finds; none when one of them can't be read.
std::vector<LayerPtr> read_layers(Session& s, Statement& ids) {
  std::vector<LayerPtr> layers;
  while (ids.step()) {
    const int64_t id = ids.number(0);
    if (id > INT32_MAX) {
      s.database.note({kIsDamaged, u"kob_layers has an id that no layer can have"});
      s.note_dbms_error();
      return {};
    }
    layers.push_back(layer_by_id(s, id));
    if (!layers.back()) return {};
  }
  if (!ids.is_done()) s.note_dbms_error();
  return layers;
}

// --- Creation ---

int32_t seconds_now() {
  return static_cast<int32_t>(std::time(nullptr));
}

// Has each of them a system, and not the same one?
int32_t compare_systems(const GX_COORDREF& first, const GX_COORDREF& second, bool* differ) {
  if (std::strcmp(text_of(first), text_of(second)) == 0) return GXE_SUCCESS;
  OwnCoordref one, other;
  if (int32_t status = copy_with_system(first, &one)) return status;
  if (int32_t status = copy_with_system(second, &other)) return status;
  *differ = one->coordsys && other->coordsys && !ku_coordsys_eq(one->coordsys, other->coordsys);
  return GXE_SUCCESS;
}

// A column that other programs know has the system that they have given it, and so has its layer.
int32_t check_system_of_column(Session& s, const Layer& column, const GX_LAYERINFO& info) {
  bool differ = false;
  const int32_t status = compare_systems(*column.info.coordref, *info.coordref, &differ);
  if (status || !differ) return status;
  return s.error(GXE_INCOMPATIBLE_COORDREFS, 0,
                 u"column " + std::u16string(view(info.spatial_column)) +
                     u" is in another coordinate system: create the layer in that one, which "
                     u"GX_table_get_coordref tells, or change the column before");
}

int32_t create(Session& s, const GX_LAYERINFO& info) {
  if (int32_t status = make_catalogue(s)) return status;
  if (int32_t status = check_layer_table(s, view(info.table))) return status;
  if (int32_t status = check_no_archive(s, view(info.table))) return status;
  const LayerPtr known = find_layer(s, view(info.table), view(info.spatial_column));
  if (known && is_registered(*known)) {
    if (!is_left_over(s, *known)) return GXE_LAYER_EXISTS;
    if (int32_t status = forget_layers(s, view(info.table))) return status;
  } else if (known) {
    if (int32_t status = check_system_of_column(s, *known, info)) return status;
  }
  if (int32_t status = settle_numbers(s, view(info.table))) return status;
  if (int32_t status = make_shape_column(s, info)) return status;
  GX_LAYERINFO made = info;
  made.creation_date = seconds_now();
  if (int32_t status = store(s, made)) return status;
  const auto id = static_cast<int32_t>(s.database.last_id());
  const LayerPtr layer = layer_by_id(s, id);
  if (!layer) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  if (int32_t status =
          info.eflags & kNoIndex ? leave_without_index(s, *layer) : make_index(s, info, id))
    return status;
  const VersionedPtr versions = versioned_table(s, view(info.table));
  if (!versions) return GXE_SUCCESS;
  const int32_t status = follow_versioned_tables(s);  // which gives it the column
  if (!status) add_to_multiversion_view(s, view(info.table));
  return status ? status : index_changes(s, *versions, *layer);
}

// Shapes that the layer has and takes no more could be neither changed nor moved.
constexpr uint32_t kShapesTaken = GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK |
                                  GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK |
                                  GX_MULTIPART_TYPE_MASK | GX_3D_MASK | GX_MEASURE_MASK |
                                  GX_ANNO_MASK | GX_CAD_MASK;
int32_t check_shapes(Session& s, const LayerPtr& layer, uint32_t eflags) {
  if (!(layer->info.eflags & ~eflags & kShapesTaken)) return GXE_SUCCESS;
  const std::u16string_view table = view(layer->info.table);
  const std::string column = quoted(view(layer->info.spatial_column)),
                    is_there = " WHERE " + column + " IS NOT NULL";
  std::string shapes = "SELECT " + column + " FROM " + quoted_table(table) + is_there;
  if (const VersionedPtr versions = versioned_table(s, table))
    shapes += " UNION ALL SELECT " + column + " FROM " + versions->changes() + is_there +
              " AND kob_gone = 0";
  Statement row = s.database.prepare(shapes);
  StoredShape shape(s, layer);
  while (row.step()) {
    int32_t status = shape.read(row, 0);
    if (!status) status = GXS_verify_allowable_features(nullptr, shape.shape(), eflags);
    if (status) return s.error(status, 0, u"the layer has shapes that it would not take any more");
  }
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

bool has_system(const GX_COORDREF& coordref) {
  return coordref.coordsys || *text_of(coordref);
}

// Who describes a layer by a record that he has made for it, and not read, means neither to round
// its coordinates to whole numbers nor to take its system away. So a reference without a system
// changes only the axes on which it is no longer as a new one.
int32_t complete_coordref(const Layer& layer, const GX_COORDREF& given, OwnCoordref* coordref) {
  const GX_COORDREF& from = has_system(given) ? given : *layer.info.coordref;
  if (int32_t status = copy_coordref(&from, *coordref)) return status;
  GX_COORDREF* made = coordref->get();
  made->description = strdup(text_of(from));
  if (!made->description) return GXE_OUT_OF_MEMORY;
  if (&from == &given) return GXE_SUCCESS;
  if (given.falsex != 0 || given.falsey != 0 || given.xyunits != 1)
    TqCoordRefSetXY(made, given.falsex, given.falsey, given.xyunits);
  if (given.falsez != 0 || given.zunits != 1) TqCoordRefSetZ(made, given.falsez, given.zunits);
  if (given.falsem != 0 || given.munits != 1) TqCoordRefSetM(made, given.falsem, given.munits);
  for (double GX_COORDREF::*tolerance :
       {&GX_COORDREF::xy_cluster_tol, &GX_COORDREF::z_cluster_tol, &GX_COORDREF::m_cluster_tol})
    if (given.*tolerance != 0) made->*tolerance = given.*tolerance;
  return GXE_SUCCESS;
}

// Nothing projects the shapes: by another system they would be elsewhere. And its grid may be so
// coarse that they could not be brought back.
int32_t check_system(Session& s, const Layer& layer, const GX_LAYERINFO& info) {
  bool differ = false;
  const int32_t status = compare_systems(*layer.info.coordref, *info.coordref, &differ);
  if (status || !differ) return status;
  const std::string there = " WHERE " + quoted(view(info.spatial_column)) + " IS NOT NULL";
  std::string shapes = "SELECT 1 FROM " + quoted_table(view(info.table)) + there;
  if (const VersionedPtr versions = versioned_table(s, view(info.table)))
    shapes += " UNION ALL SELECT 1 FROM " + versions->changes() + there;
  Statement shape = s.database.prepare(shapes + " LIMIT 1");
  if (shape.step())
    return s.error(
        GXE_INCOMPATIBLE_COORDREFS, 0,
        u"the layer has shapes in another coordinate system: project them into a new one");
  return shape.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// The layer as it was stored just now, for what goes on with it.
template <class Work>
int32_t with_present(Session& s, const Layer& former, Work&& work) {
  const LayerPtr layer = layer_by_id(s, former.id());
  return layer ? work(layer) : why_not_found(s, GXE_LAYER_NOT_FOUND);
}

// Shapes that are there follow the reference of their layer to another grid.
int32_t follow_grid(Session& s, const LayerPtr& former, const GX_LAYERINFO& info) {
  if (TqsHasSameGrid(former->info.coordref, info.coordref)) return GXE_SUCCESS;
  if (versioned_table(s, view(info.table))) return GXE_NOT_ON_MULTIVERSION;
  if (archived_table(s, view(info.table))) return GXE_NOT_ON_ARCHIVING_TABLE;
  return with_present(s, *former,
                      [&](const LayerPtr& layer) { return move_shapes(s, former, layer); });
}

int32_t follow_index_flag(Session& s, const Layer& former, const GX_LAYERINFO& info) {
  const bool wants_index = !(info.eflags & kNoIndex);
  if (wants_index == has_spatial_index(former)) return GXE_SUCCESS;
  return with_present(s, former, [&](const LayerPtr& layer) {
    return wants_index ? restore_spatial_index(s, *layer) : drop_spatial_index(s, *layer);
  });
}

int32_t alter(Session& s, GX_LAYERINFO info);

// A history takes what its table does, and keeps what that has had before.
int32_t alter_history(Session& s, int32_t layer, const GX_LAYERINFO& info) {
  const ArchivedPtr archive = archived_table(s, view(info.table));
  if (!archive) return why_not_found(s, GXE_SUCCESS);
  for (const auto& [present, past] : archive->layers) {
    const LayerPtr history = present == layer ? layer_by_id(s, past) : nullptr;
    const uint32_t missing = history ? info.eflags & ~history->info.eflags & kShapesTaken : 0;
    if (!missing) continue;
    const auto wanted = copy_layer(*history, archive->history, view(history->info.spatial_column));
    wanted->info.eflags |= missing;
    if (int32_t status = alter(s, wanted->info)) return status;
  }
  return GXE_SUCCESS;
}

int32_t alter(Session& s, GX_LAYERINFO info) {
  const LayerPtr old = find_layer(s, view(info.table), view(info.spatial_column));
  if (!old || !is_registered(*old)) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  OwnCoordref coordref;
  if (int32_t status = complete_coordref(*old, *info.coordref, &coordref)) return status;
  info.coordref = coordref.get();
  const VersionedPtr versions = versioned_table(s, view(info.table));
  if (versions && (info.eflags & layer_flag::kLoadMode)) return GXE_LOAD_ONLY_CONFLICT;
  if (int32_t status = check_shapes(s, old, info.eflags)) return status;
  if (int32_t status = check_system(s, *old, info)) return status;
  info.creation_date = old->info.creation_date ? old->info.creation_date : seconds_now();
  if (int32_t status = store(s, info, old->id())) return status;
  if (int32_t status = change_shape_column(s, *old, info)) return status;
  if (versions)
    if (int32_t status = follow_versioned_tables(s)) return status;
  if (int32_t status = set_index_flag(s, *old, has_spatial_index(*old))) return status;
  s.layers.forget();
  if (int32_t status = alter_history(s, old->id(), info)) return status;
  if (int32_t status = follow_grid(s, old, info)) return status;
  if (int32_t status = follow_index_flag(s, *old, info)) return status;
  return tell_others_of_layers(s);
}

// A layer that CREATE TABLE AS has brought along was made by nobody yet (forget_maker()).
int32_t create_or_describe(Session& s, const GX_LAYERINFO& info) {
  const LayerPtr known = find_layer(s, view(info.table), view(info.spatial_column));
  const bool has_come_along = known && is_registered(*known) && !known->info.creation_date;
  return has_come_along && !is_left_over(s, *known) ? alter(s, info) : create(s, info);
}

int32_t remove(Session& s, const Layer& layer, bool with_column) {
  if (versioned_table(s, view(layer.info.table))) return GXE_NOT_ON_MULTIVERSION;
  const std::string table = quoted_table(view(layer.info.table)),
                    column = quoted(view(layer.info.spatial_column)),
                    id = std::to_string(layer.id());
  if (!with_column) return s.run(("UPDATE " + table + " SET " + column + " = NULL").c_str());
  s.layers.by_id.erase(layer.id());
  int32_t status = lose_locks(s, LockKind::kLayer, {layer.id()});
  if (!status)
    status =
        s.run((drop_index_sql(layer) + "DELETE FROM kob_layers WHERE layer_id = " + id).c_str());
  const std::optional<Relation> relation = find_relation(s, view(layer.info.table));
  if (status || (relation && relation->shows_others())) return status;  // it keeps the column
  return drop_bare_column(s, view(layer.info.table), view(layer.info.spatial_column));
}

}  // namespace

Layer::Layer() {
  memcpy(info.tag, "LaY", 4);
  TqCoordRefCreate(&info.coordref);
}
Layer::~Layer() {
  TqCoordRefFree(info.coordref);
  TqCoordRefFree(info.secondary_coordref);
}

int32_t Layer::find_turn(shape::Turn* turn) const {
  if (!turn_) {
    OwnCoordref coordref;
    const int32_t status = copy_with_system(*info.coordref, &coordref);
    if (lacks_memory(status)) return status;
    turn_ = status ? shape::Turn{} : shape::find_turn_of(coordref->coordsys);
  }
  *turn = turn_.value_or(shape::Turn{});
  return GXE_SUCCESS;
}

std::shared_ptr<Layer> copy_layer(const Layer& layer, std::u16string_view table,
                                  std::u16string_view column) {
  auto copy = std::make_shared<Layer>();
  GX_COORDREF* const coordref = copy->info.coordref;
  if (!coordref || TqCoordRefDuplicate(layer.info.coordref, coordref)) throw std::bad_alloc();
  // The system is a text, which the copy lacks.
  if (const char* text = layer.info.coordref->description) coordref->description = strdup(text);
  copy->info = layer.info;
  copy->info.coordref = coordref;
  copy->info.secondary_coordref = nullptr;
  put(copy->info.table, table);
  put(copy->info.spatial_column, column);
  return copy;
}

LayerPtr find_layer(Session& s, std::u16string_view table, std::u16string_view column) {
  return layer_of(layers_of(s, table), column);
}
int32_t alone_with(Session& s, const Layer& found,
                   const std::function<int32_t(const Layer&)>& work) {
  return s.alone([&] {
    keep_table(s, view(found.info.table));
    const LayerPtr layer = find_layer(s, view(found.info.table), view(found.info.spatial_column));
    return layer ? work(*layer) : why_not_found(s, GXE_LAYER_NOT_FOUND);
  });
}
template <>
LayerPtr Session::read<LayerPtr>() {
  const auto [table, column] = read<ColumnName>();
  return find_layer(*this, table, column);
}
template <>
ShownLayer Session::read<ShownLayer>() {
  const auto [table, column] = read<ColumnName>();
  return {layer_of(shown_layers(*this, table), column)};
}

LayerPtr layer_of(const std::vector<LayerPtr>& layers, std::u16string_view column) {
  const auto is_it = [column](const LayerPtr& layer) {
    return is_same_name(view(layer->info.spatial_column), column);
  };
  const auto found = std::ranges::find_if(layers, is_it);
  return found == layers.end() ? nullptr : *found;
}

std::vector<LayerPtr> layers_of(Session& s, std::u16string_view table) {
  const auto found = s.has_failed ? std::vector<LayerPtr>() : found_layers_of(s, table);
  std::vector<LayerPtr> layers = s.layers.of_tables.get(s, table, [&]() -> std::vector<LayerPtr> {
    if (const int32_t cells = layer_of_cells(table)) {
      const LayerPtr outlines = outlines_of_cells(s, cells);
      return outlines ? std::vector{outlines} : std::vector<LayerPtr>();
    }
    // The first one stays the first when another is added.
    Statement row =
        ask_catalogue(s, "SELECT layer_id FROM kob_layers WHERE table_name = ? ORDER BY layer_id");
    if (!row.ok()) return {};
    forget_if_changed(s);
    return read_layers(s, row.bind(1, table));
  });
  if (!s.has_failed) add_found_layers(s, found, &layers);
  return layers;
}

int32_t make_layer(Session& s, const GX_LAYERINFO& info) {
  return create(s, info);
}
int32_t drop_layer(Session& s, const Layer& layer) {
  return is_registered(layer)
             ? remove(s, layer, true)
             : drop_bare_column(s, view(layer.info.table), view(layer.info.spatial_column));
}

int32_t forget_layers(Session& s, std::u16string_view table) {
  std::string sql;
  std::vector<int64_t> gone;
  for (const LayerPtr& layer : layers_of(s, table)) {
    if (!is_registered(*layer)) continue;
    const std::string id = std::to_string(layer->id());
    gone.push_back(layer->id());
    s.layers.by_id.erase(layer->id());
    sql += forget_index_sql(*layer) + "DELETE FROM kob_layers WHERE layer_id = " + id + ";";
  }
  if (int32_t status = lose_locks(s, LockKind::kLayer, gone)) return status;
  return sql.empty() ? GXE_SUCCESS : s.run(sql.c_str());
}

namespace {

void read(Session& s, GX_LAYERINFO* info) {
  s.pass(CH_read_layer, info);
  const std::u16string table = table_name(view(info->table));
  put(info->spatial_column, column_name(s, table, view(info->spatial_column)));
  put(info->table, table);
  choose_precision(info);
}

}  // namespace

void create_layer(Session& s) {
  Layer layer;
  read(s, &layer.info);
  s.read<int32_t>();  // how many rows are expected, and how many points in each: the index grows
  s.read<int32_t>();
  s.answer(s.alone([&] { return create_or_describe(s, layer.info); }));
}

void delete_layer(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const bool with_column = s.read<int32_t>() != 0;
  const LayerPtr layer = find_layer(s, table, column);
  if (!layer || !is_registered(*layer)) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  s.answer(alone_with(s, *layer, [&](const Layer& now) {
    return is_registered(now) ? remove(s, now, with_column) : int32_t{GXE_LAYER_NOT_FOUND};
  }));
}

namespace {

// Whoever may not read the shapes is not told either how far they reach.
GX_LAYERINFO described(Session& s, const Layer& layer) {
  GX_LAYERINFO info = layer.info;  // the references stay the layer's
  put(info.table, told_name(view(info.table)));
  info.privileges = static_cast<uint32_t>(permissions_on(s, view(layer.info.table)));
  const Extent x = info.privileges & GX_SELECT_PRIVILEGE ? known_extent(s, layer) : Extent();
  info.envelope = x.envelope;
  info.min_z = x.min_z;
  info.max_z = x.max_z;
  info.min_m = x.min_m;
  info.max_m = x.max_m;
  return info;
}

void answer(Session& s, LayerPtr layer) {
  if (layer) layer = present_layer(s, layer);
  if (layer && !(exists(s, view(layer->info.table)) && has_column(s, *layer))) layer = nullptr;
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const GX_LAYERINFO info = described(s, *layer);
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_layer, &info);
}

}  // namespace

void alter_layer(Session& s) {
  Layer layer;
  read(s, &layer.info);
  s.answer(s.alone([&] { return alter(s, layer.info); }));
}

void get_layer(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const std::vector<LayerPtr> all = shown_layers(s, table);
  const LayerPtr layer = layer_of(all, column);
  const bool is_any = column == u" ";  // whichever column it is
  answer(s, !layer && is_any && !all.empty() ? all[0] : layer);
}
void get_layer_by_id(Session& s) {
  const auto id = s.read<int32_t>();
  forget_if_changed(s);
  answer(s, layer_by_id(s, id));
}

// Another program may have dropped the table of a layer.
void list_layers(Session& s) {
  std::vector<LayerPtr> layers;
  std::vector<GX_LAYERINFO> all;
  follow_before_list(s);
  ask_for_shape_types(s);
  forget_if_changed(s);
  Statement row = ask_catalogue(
      s,
      std::string(
          "SELECT layer_id FROM kob_layers WHERE table_name COLLATE NOCASE IN (SELECT name FROM ") +
          kOpenTables + ") ORDER BY layer_id");
  if (row.ok()) layers = read_layers(s, row);
  if (s.has_failed) return s.answer(s.error_status);
  for (const LayerPtr& layer : layers)
    if (const LayerPtr now = present_layer(s, layer)) all.push_back(described(s, *now));
  s.answer_list(CH_write_layer_list, all);
}

// A list also tells how far the shapes of layers reach. So it is old as soon as anybody has changed
// anything, in this session or outside.
void get_layers_stamp(Session& s) {
  constexpr int64_t kPrime = 1'000'003;
  const int64_t version = (s.database.version_of_tables() * kPrime +
                           s.database.commits_of_others() + moment_of_extents()) *
                              kPrime +
                          s.database.num_changed_ever();
  if (std::exchange(s.layers.list_version, version) != version) ++s.layers.list_stamp;
  s.write(int32_t{s.layers.list_stamp});
}

// Shapes are stored in one way only.
void migrate_layer(Session& s) {
  s.read_text();
  s.read_text();
  s.read_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

const Commands kCommands = {
    {Command::LayerCreate, served<create_layer>},
    {Command::LayerAlter, served<alter_layer>},
    {Command::LayerDelete, served<delete_layer>},
    {Command::GetFeatureType, served<get_layer_by_id>},
    {Command::GetAllFeatureTypes, served<list_layers>},
    {Command::LayersTableLastModified,
     served<get_layers_stamp>},  // another one when any layer is new, changed or gone
    {Command::MigrateGeometryStorage, served<migrate_layer>},
    {Command::GetFeatureTypeByName, served<get_layer>},
    {Command::ConvertBinaryLayer, refuse<Text, Text, int32_t>},
};

}  // namespace kob::store
