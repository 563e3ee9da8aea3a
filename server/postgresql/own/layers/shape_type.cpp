#include "own/layers/shape_type.h"

#include <algorithm>
#include <map>

#include "base/geometry/tq.h"
#include "base/protocol/layer_record.h"
#include "own/guards/guards.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_sql.h"
#include "own/session/catalogue.h"
#include "own/session/errands.h"
#include "own/session/names_of_session.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/base_rows.h"

namespace kob::store {
namespace {

// By their numbers in well-known binary. Those without a name here are known as any geometry.
constexpr std::string_view kTypes[] = {
    "Geometry",     "Point", "LineString", "Polygon",       "MultiPoint",   "MultiLineString",
    "MultiPolygon", {},      {},           "CompoundCurve", "CurvePolygon", "MultiCurve",
    "MultiSurface"};
constexpr uint32_t kCompoundCurve = 9, kCurvePolygon = 10;  // of one part
constexpr uint32_t kLines = GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK;
constexpr uint32_t kOfOnePart[] = {0, GX_POINT_TYPE_MASK, kLines, GX_AREA_TYPE_MASK};

// The type of a single part. Their numbers come in the same order for all that have several.
uint32_t part_of(const ShapeType& type) {
  return type.type == kCompoundCurve ? 2 : type.type == kCurvePolygon ? 3 : (type.type - 1) % 3 + 1;
}

// A column that takes any shapes is known by its first rows, for those who may read them. False
// when there are none yet.
bool look_at_rows(Session& s, std::u16string_view table, RowsReadBy reader, ShapeType* type) {
  if (!(permissions_on(s, table) & GX_SELECT_PRIVILEGE)) return true;
  const std::string query =
      "SELECT bool_or(flag >= 2)::integer AS has_z, bool_or(flag IN (1, 3))::integer AS has_m, "
      "\"pg_catalog\".mode() WITHIN GROUP (ORDER BY srid DESC) AS srid, "
      "\"pg_catalog\".count(DISTINCT srid) AS srids, bool_and(type LIKE 'MULTI%')::integer AS "
      "parts FROM (SELECT kob_gis.ST_Zmflag(shape) AS flag, kob_gis.ST_SRID(shape) AS srid, "
      "kob_gis.GeometryType(shape) AS type FROM (SELECT " +
      quoted(type->column) + "::kob_gis.geometry AS shape FROM " + quoted_table(table) +
      ") shapes WHERE shape IS NOT NULL LIMIT 100) first_ones";
  const std::vector<int64_t> found =
      reader == RowsReadBy::kOwner ? numbers_in_table(s, table, query) : numbers_as_user(s, query);
  if (found.empty() || !found[3]) return false;
  if (!type->is_closed && found[0]) type->found |= GX_3D_MASK;
  if (!type->is_closed && found[1]) type->found |= GX_MEASURE_MASK;
  type->srid = static_cast<int32_t>(found[2]);
  type->has_one_srid = found[3] == 1;
  type->has_parts = found[4] != 0;
  return true;
}

// Somebody may change the table just now, and keep all others from its rows. For who doesn't need
// them they are what they were until then.
bool look_again_at_rows(Session& s, std::u16string_view table, RowsReadBy reader, ShapeType* type) {
  const auto& [former_table, types] = s.former_shapes;
  const ShapeType* former = nullptr;
  if (types && former_table == table && !needs_rows(s) && !s.database.has_failure())
    for (const ShapeType& known : *types)
      if (known.column == type->column && known.place == type->place) former = &known;
  if (!former) return look_at_rows(s, table, reader, type);
  const Backend::Hurry hurry(s.database.backend());
  const bool has_some = look_at_rows(s, table, reader, type);
  if (!s.database.has_failure() || s.database.number() != sqlstate("57014")) return has_some;
  s.database.forget_failure();
  *type = *former;
  return true;
}

// The number of a type by its name; 0 for all others. Behind it stand letters for its dimensions.
uint32_t number_of(std::string_view name) {
  const auto* known = std::ranges::find_if(
      kTypes, [name](std::string_view type) { return !type.empty() && is_same_word(type, name); });
  return known == std::end(kTypes) ? 0 : static_cast<uint32_t>(known - kTypes);
}

// Columns of older programs have conditions in place of a type (AddGeometryColumn).
void look_at_conditions(Session& s, std::u16string_view table, ShapeType* type) {
  Statement row = s.database.prepare(
      "SELECT rtrim(type, 'M'), srid FROM kob_gis.geometry_columns JOIN pg_catalog.pg_class c ON "
      "relname = f_table_name JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace AND nspname = "
      "f_table_schema WHERE c.oid = to_regclass(?) AND f_geometry_column = ? AND srid <> 0");
  if (!row.bind(1, quoted_table(table)).bind(2, type->column).step()) return;
  type->type = number_of(to_utf8(row.text(0)));
  type->srid = static_cast<int32_t>(row.number(1));
  type->has_one_srid = true;
}

// The columns of shapes in some tables, which a domain may declare, too. No function of PostGIS is
// asked: who may not use its schema still works with tables without shapes. Who may read shapes,
// but not what lies beside them, goes without that.
std::string types_sql(const Session& s, const std::string& tables) {
  return "SELECT attname, typmod, typname = 'geography', attrelid, attnum, EXISTS (SELECT 1 FROM "
         "pg_catalog.pg_attribute beside WHERE beside.attrelid = known.attrelid AND beside.attname "
         "= (known.attname || '_kob') AND beside.atttypid = 'bytea'::regtype AND "
         "has_column_privilege(beside.attrelid, beside.attnum, 'SELECT') >= "
         "has_column_privilege(known.attrelid, known.attnum, 'SELECT')) FROM (SELECT "
         "attrelid, attname, attnum, CASE typtype WHEN 'd' THEN typbasetype ELSE t.oid END AS "
         "type_id, CASE typtype WHEN 'd' THEN typtypmod ELSE atttypmod END AS typmod FROM "
         "pg_catalog.pg_attribute JOIN pg_catalog.pg_type t ON t.oid = atttypid WHERE attrelid " +
         tables +
         " AND attnum > 0 AND NOT attisdropped) known JOIN pg_catalog.pg_type ON oid = type_id "
         "WHERE type_id IN " +
         s.database.types_of_shapes() + " ORDER BY attrelid, attnum";
}

// As PostGIS packs it into the modifier of a type.
ShapeType type_in(const Statement& row) {
  ShapeType type;
  type.column = row.text(0);
  type.place = row.number(4);
  type.is_geography = row.number(2) != 0;
  type.has_extras = !type.is_geography && row.number(5) != 0;
  const auto packed = static_cast<int32_t>(row.number(1));
  type.is_closed = packed >= 0;
  if (!type.is_closed) return type;
  const auto number = static_cast<uint32_t>(packed >> 2 & 0x3f);
  type.type = number < std::size(kTypes) && !kTypes[number].empty() ? number : 0;
  type.dimensions = (packed & 2 ? GX_3D_MASK : 0) | (packed & 1 ? GX_MEASURE_MASK : 0);
  type.srid = packed >> 8 & 0xfffff;
  type.names_srid = type.has_one_srid = type.srid != 0;
  return type;
}
bool tells_all(const ShapeType& type) {
  return type.is_closed && type.names_srid;
}

std::vector<ShapeType> read_shape_types(Session& s, std::u16string_view table) {
  std::vector<ShapeType> types;
  if (!s.database.has_shapes()) return types;
  Statement row = s.database.prepare(types_sql(s, "= to_regclass(?)"));
  row.bind(1, quoted_table(table));
  while (row.step()) types.push_back(type_in(row));
  row.reset();
  for (ShapeType& type : types) {
    if (!type.is_closed && !type.is_geography) look_at_conditions(s, table, &type);
    if (tells_all(type)) continue;
    const auto begin = std::chrono::steady_clock::now();
    type.until = begin;
    const RowsReadBy reader = rows_read_by(s, table);
    if (reader == RowsReadBy::kNobody) continue;  // who works with the table looks there
    const bool was_well = !s.database.has_failure();
    const bool has_some = look_again_at_rows(s, table, reader, &type);
    // An owner may lack rights there himself, and on a standby nobody goes on errands.
    if (was_well && reader == RowsReadBy::kOwner) s.database.forget_failure();
    // The first ones may come at any time, in any system. But nobody goes through a long table
    // without any at each command.
    constexpr std::chrono::milliseconds kShort(5);
    const auto end = std::chrono::steady_clock::now();
    if (has_some || end - begin > kShort) type.until = end + std::chrono::seconds(1);
    type.looked_in = s.num_commands;
  }
  return types;
}

}  // namespace

std::vector<ShapeType> shape_types_of(Session& s, std::u16string_view table) {
  forget_guesses(s, table);
  const int64_t changes = changes_of(s, table);
  return *s.shape_types.get(s.database.backend(), std::u16string(table), changes, [&] {
    return std::make_shared<const std::vector<ShapeType>>(read_shape_types(s, table));
  });
}

void notice_shapes(Session& s, std::u16string_view table, std::u16string_view column,
                   int64_t place) {
  const std::u16string name(table);
  const auto known = s.shape_types.peek(name);
  const auto is_it = [&](const ShapeType& type) {
    return type.column == column && type.place == place;
  };
  if (!known || std::ranges::any_of(**known, is_it)) return;
  s.shape_types.forget(name);
  s.found_layers.forget(name);
}

void forget_guesses(Session& s, std::u16string_view table) {
  const std::u16string name(table);
  const auto known = s.shape_types.peek(name);
  const auto now = std::chrono::steady_clock::now();
  const auto holds = [&](const ShapeType& type) {
    return now < type.until || type.looked_in == s.num_commands;
  };
  if (!known || std::ranges::all_of(**known, holds)) return;
  s.former_shapes = {name, *known};
  s.shape_types.forget(name);
  s.found_layers.forget(name);
}

void ask_for_shape_types(Session& s) {
  begin_list(s);
  if (!s.database.has_shapes()) return;
  look_at_layers(s);
  std::map<int64_t, std::u16string> names;
  std::map<int64_t, std::vector<ShapeType>> all;
  Statement name = ask_catalogue(s, "SELECT table_id::oid, table_name FROM kob_layers");
  while (name.ok() && name.step()) names[name.number(0)] = name.text(1);
  Statement row = ask_catalogue(s, types_sql(s, "IN (SELECT table_id FROM kob_layers)"));
  while (row.ok() && row.step()) all[row.number(3)].push_back(type_in(row));
  for (auto& [table, types] : all)
    if (std::ranges::all_of(types, tells_all))
      s.shape_types.get(s.database.backend(), names[table], s.database.changes_of_tables(),
                        [&types = types] {
                          return std::make_shared<const std::vector<ShapeType>>(std::move(types));
                        });
}

std::map<std::u16string, FoundColumn> find_shape_columns(Session& s) {
  std::map<std::u16string, FoundColumn> all;
  if (!s.database.has_shapes()) return all;
  std::map<int64_t, FoundColumn> columns;
  Statement row = s.database.prepare(types_sql(s, "IN (SELECT oid FROM pg_catalog.pg_class)"));
  while (row.step()) {
    const ShapeType type = type_in(row);
    columns.try_emplace(row.number(3), type.column, spatial_type_of(eflags_of(type)));
  }
  Statement table = s.database.prepare(
      std::string("SELECT c.oid, ") + kTableNameSql +
      " FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace");
  while (table.step())
    if (const auto known = columns.find(table.number(0)); known != columns.end())
      all.emplace(table.text(1), known->second);
  return all;
}

std::optional<ShapeType> shape_type_of(Session& s, const GX_LAYERINFO& layer) {
  for (const ShapeType& type : shape_types_of(s, view(layer.table)))
    if (is_same_name(type.column, view(layer.spatial_column))) return type;
  return std::nullopt;
}

std::string type_of_shapes(uint32_t eflags) {
  uint32_t type = 0;
  for (uint32_t i = 1; i < std::size(kOfOnePart); ++i)
    if (eflags & kOfOnePart[i]) type = type ? UINT32_MAX : i;
  if (type == UINT32_MAX) type = 0;
  if (type && (eflags & GX_MULTIPART_TYPE_MASK)) type += 3;
  return std::string(kTypes[type]) + (eflags & GX_3D_MASK ? "Z" : "") +
         (eflags & GX_MEASURE_MASK ? "M" : "");
}

// Lines of others may cross themselves. A layer for such takes all lines.
uint32_t eflags_of(const ShapeType& type) {
  uint32_t eflags = GX_NIL_TYPE_MASK | GX_HIGH_PRECISION_MASK | layer_flag::kExternal |
                    (type.is_geography ? uint32_t{layer_flag::kGeography} : 0);
  eflags |= type.dimensions | type.found;
  if (!type.type || (type.type > 3 && type.type != kCompoundCurve && type.type != kCurvePolygon))
    eflags |= GX_MULTIPART_TYPE_MASK;
  const auto of = [](uint32_t part) { return kOfOnePart[part] & ~GX_SIMPLE_LINE_TYPE_MASK; };
  return eflags | (type.type ? of(part_of(type)) : of(1) | of(2) | of(3));
}

uint32_t eflags_within(const ShapeType& type, uint32_t eflags) {
  constexpr uint32_t kDimensions = GX_3D_MASK | GX_MEASURE_MASK,
                     kGeography = layer_flag::kGeography,
                     kAll =
                         GX_POINT_TYPE_MASK | kLines | GX_AREA_TYPE_MASK | GX_MULTIPART_TYPE_MASK;
  eflags = (eflags & ~kGeography) | (type.is_geography ? kGeography : 0);
  if (!type.is_closed) return eflags;
  eflags = (eflags & ~kDimensions) | type.dimensions;
  if (!type.type) return eflags;
  const uint32_t of_column = eflags_of(type) & kAll, both = eflags & kOfOnePart[part_of(type)];
  return (eflags & ~kAll) | (both ? both | (of_column & GX_MULTIPART_TYPE_MASK) : of_column);
}

int32_t srid_of(Session& s, const GX_COORDREF& coordref) {
  OwnCoordref system;
  int32_t id = coordref.id;
  if (id <= 0 && (copy_with_system(coordref, &system) || TqCoordRefGetId(system.get(), &id)))
    return 0;
  if (id <= 0 || !s.database.has_shapes()) return 0;
  Statement row = s.database.prepare(
      "SELECT 1 FROM kob_gis.spatial_ref_sys WHERE srid = ?1 AND auth_srid = ?1 AND "
      "auth_name::text = 'EPSG'");
  return row.bind(1, int64_t{id}).step() ? id : 0;
}

std::u16string text_of_common_srid(Session& s, int32_t srid) {
  if (!s.database.has_shapes()) return {};
  Statement row = s.database.prepare("SELECT srtext FROM kob_gis.spatial_ref_sys WHERE srid = ?");
  return row.bind(1, int64_t{srid}).step() ? row.text(0) : std::u16string();
}

}  // namespace kob::store
