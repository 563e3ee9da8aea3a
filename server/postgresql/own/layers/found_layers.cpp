/*
 * Gives layers to shape columns that no entry describes, and keeps registered layers true to
 * columns that may have changed. found_layers_of() builds the layers of a table from the types of
 * its columns and hands them to the session with the table's number of changes. Their ids are
 * places in the session's list of found columns, by which found_layer() gets back to table and
 * column. present_layer() compares a layer with its column as it is now, by the same test that
 * follow_column() uses before it corrects one.
 */
#include "own/layers/found_layers.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_extras.h"
#include "own/layers/shape_type.h"
#include "own/session/names_of_session.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/versions/locked_layer.h"

namespace kob::store {
namespace {

struct FreeCoordref {
  void operator()(GX_COORDREF* coordref) const { GX_coordref_free(coordref); }
};
using Reference = std::unique_ptr<GX_COORDREF, FreeCoordref>;

// Of a system with heights the library has the part for x and y.
bool set_horizontal(GX_COORDREF* coordref, const std::string& description) {
  const std::unique_ptr<KU_COORDSYS, decltype(&ku_coordsys_del)> system(
      ku_horizontal_from_string(description.c_str()), ku_coordsys_del);
  return system && !GX_coordref_set_coordsys(coordref, system.get());
}

// The reference that the library chooses for a system.
Reference reference_for(Session& s, int32_t srid) {
  GX_COORDREF* made = nullptr;
  if (GX_coordref_create(&made)) return nullptr;
  Reference coordref(made);
  Statement row = s.database.prepare(
      "SELECT CASE WHEN auth_name::text = 'EPSG' THEN auth_srid ELSE 0 END, srtext FROM "
      "kob_gis.spatial_ref_sys WHERE srid = ?");
  // An EPSG number is tried first. The text of the system serves for other authorities, and where
  // the library refuses the number.
  const bool is_known =
      srid > 0 && row.bind(1, int64_t{srid}).step() &&
      ((row.number(0) > 0 && !GX_coordref_set_by_id(made, static_cast<int32_t>(row.number(0)))) ||
       set_horizontal(made, to_utf8(row.text(1))));
  if (is_known) return coordref;
  // Without a system the numbers may be anything, from degrees to millimetres; heights and measures
  // are taken as every system has them.
  constexpr double kMost = 1 << 30, kUnits = 4e6, kLowest = -100'000, kThousandths = 1000;
  // With 4e6 steps to a unit, the way from -2^30 to 2^30 has 2^31 * 4e6 steps, about 8.6e15. That
  // is below 2^53, up to which a double holds whole numbers exactly.
  TqCoordRefSetXY(made, -kMost, -kMost, kUnits);
  TqCoordRefSetZ(made, kLowest, kThousandths);
  TqCoordRefSetM(made, kLowest, kThousandths);
  return coordref;
}

// As the references of all layers are kept: with their system as a text.
void take_reference(const GX_COORDREF& from, int32_t srid, GX_COORDREF* to) {
  // `to` must be a new reference, as a description that it already had would be replaced without
  // being freed.
  TqCoordRefSetXY(to, from.falsex, from.falsey, from.xyunits);
  TqCoordRefSetZ(to, from.falsez, from.zunits);
  TqCoordRefSetM(to, from.falsem, from.munits);
  to->srid = srid;
  TqCoordRefGetId(&from, &to->id);
  std::string text(4096, '\0');
  if (!TqCoordRefGetDescription(&from, text.data(), static_cast<int32_t>(text.size())))
    to->description = strdup(text.c_str());
}

// The first column of a session gets -1, the third -3. Entries are only added at the end here, so
// a column keeps its id when its layer is built again.
int32_t id_of(Session& s, std::u16string_view table, std::u16string_view column) {
  const std::pair<std::u16string, std::u16string> name(table, column);
  const auto known = std::ranges::find(s.found_columns, name);
  const auto place = static_cast<int32_t>(known - s.found_columns.begin());
  if (known == s.found_columns.end()) s.found_columns.push_back(name);
  return -1 - place;
}

LayerPtr make(Session& s, std::u16string_view table, const ShapeType& type) {
  auto layer = std::make_shared<Layer>();
  GX_LAYERINFO& info = layer->info;
  const Reference coordref = reference_for(s, type.srid);
  if (!info.coordref || !coordref) return nullptr;
  take_reference(*coordref, type.srid, info.coordref);
  info.layer_id = id_of(s, table, type.column);
  put(info.table, table);
  put(info.spatial_column, type.column);
  info.eflags = eflags_of(type) | (type.has_extras ? extras_found_in(s, table) : 0);
  info.minimum_id = 1;
  info.privileges =
      GX_SELECT_PRIVILEGE | GX_UPDATE_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  return layer;
}

// Does the layer have what its column tells of its shapes?
bool agree(const ShapeType& type, const GX_LAYERINFO& layer) {
  // The flags agree when limiting them to what the column allows changes nothing. A column without
  // one system for all its shapes cannot contradict the layer's.
  return layer.eflags == eflags_within(type, layer.eflags) &&
         (!type.has_one_srid || type.srid == layer.coordref->srid);
}

}  // namespace

std::vector<LayerPtr> found_layers_of(Session& s, std::u16string_view table) {
  forget_guesses(s, table);
  const int64_t changes = changes_of(s, table);
  return s.found_layers.get(s.database.backend(), std::u16string(table), changes, [&] {
    std::vector<LayerPtr> layers;
    for (const ShapeType& type : shape_types_of(s, table))
      if (LayerPtr layer = make(s, table, type)) layers.push_back(std::move(layer));
    return layers;
  });
}

void add_found_layers(Session& s, const std::vector<LayerPtr>& found,
                      std::vector<LayerPtr>* layers) {
  for (const LayerPtr& layer : found) {
    // A copy of the pointer, not a reference into the list, because replace() below writes to that
    // list while it still compares with it.
    const LayerPtr known = layer_of(*layers, view(layer->info.spatial_column));
    if (!known)
      layers->push_back(layer);
    else if (const LayerPtr now = present_layer(s, known); now && now != known)
      std::ranges::replace(*layers, known, now);
  }
}

int64_t number_in_locks(Session& s, const Layer& layer) {
  if (is_registered(layer)) return layer.id();
  Statement column = s.database.prepare(
      "SELECT attrelid, attnum FROM pg_catalog.pg_attribute WHERE attrelid = to_regclass(?) AND "
      "attname = ?::text");
  column.bind(1, quoted_table(view(layer.info.table))).bind(2, view(layer.info.spatial_column));
  if (!column.step()) return layer.id();
  // The locks have 32 bits for it. Two columns that share a number by chance only wait for each
  // other.
  constexpr int64_t kMostColumns = 1600;
  // Ids of found layers depend on the order in which a session met them, so locks take the
  // column's numbers in the catalogue, which all sessions share. Column 3 of relation 20000 gives
  // 20000 * 1601 + 3 = 32020003, and so -32020004. The remainder keeps larger ones between
  // -INT32_MAX and -1.
  return -1 - (column.number(0) * (kMostColumns + 1) + column.number(1)) % INT32_MAX;
}

void follow_column(Session& s, GX_LAYERINFO* info) {
  const std::optional<ShapeType> type = shape_type_of(s, *info);
  if (!type || agree(*type, *info)) return;
  info->eflags = eflags_within(*type, info->eflags);
  if (!type->has_one_srid || type->srid == info->coordref->srid) return;
  // Where PostGIS knows no system the layer still does.
  info->coordref->srid = 0;
  // A column with system 0 leaves the layer its old coordinates under number 0, and the two agree
  // from then on.
  if (!type->srid) return;
  const Reference coordref = reference_for(s, type->srid);
  GX_COORDREF* own = nullptr;
  if (!coordref || TqCoordRefCreate(&own)) return;
  // The old reference goes only when both new ones exist. If either cannot be made, the layer
  // keeps it with number 0, still disagrees with its column, and is tried again at the next call.
  TqCoordRefFree(std::exchange(info->coordref, own));
  take_reference(*coordref, type->srid, own);
}

LayerPtr present_layer(Session& s, const LayerPtr& layer) {
  if (!is_registered(*layer)) return found_layer(s, layer->id());
  const std::optional<ShapeType> type = shape_type_of(s, layer->info);
  if (!type) return nullptr;
  // The column may be again as it was before the last look.
  const auto known = s.layers.by_id.find(layer->id());
  // The layer given may be older than the one the session keeps, so each is compared by itself.
  // Without erasing the kept one, layer_by_id() below could find it again.
  if (known != s.layers.by_id.end() && !agree(*type, known->second->info))
    s.layers.by_id.erase(known);
  return agree(*type, layer->info) ? layer : layer_by_id(s, layer->id());
}

// Who has waited until another layer had this name reads from it before the notice of that comes.
LayerPtr layer_of_result(Session& s, const Statement& result, int column, LayerPtr of_table) {
  // A result with system 4326 for a layer with 3857 shows that the layer is out of date. Number 0
  // proves nothing, so then the layer is taken as it is.
  const int32_t srid = result.prepared().columns[static_cast<size_t>(column)].srid();
  const auto fits = [srid](const LayerPtr& layer) {
    return !layer || !srid || layer->info.coordref->srid == srid;
  };
  if (fits(of_table)) return of_table;
  look_anew(s);
  s.layers.forget();
  const Origin origin = result.origin(column);
  const LayerPtr now = find_layer(s, origin.table, origin.column);
  // If even the new look does not fit the result, the caller's layer stays.
  return fits(now) ? now : of_table;
}

LayerPtr found_layer(Session& s, int64_t id) {
  // Undoes id_of(): -3 gives place 2. An id of zero or more becomes a huge unsigned number here,
  // which the next line turns away.
  const auto place = static_cast<size_t>(-1 - id);
  if (place >= s.found_columns.size()) return nullptr;
  // Copies, because found_layers_of() may add to the list and move its entries while these names
  // are in use.
  const auto [table, column] = s.found_columns[place];
  return layer_of(found_layers_of(s, table), column);
}

}  // namespace kob::store
