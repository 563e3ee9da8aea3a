// Pieces of SQL for clients that write their own statements.
#include "client/protocol/primitives.h"
#include "kob/layer_attributes.h"
#include "own/catalogue.h"
#include "platform/shape/tq.h"
#include "server/store/layers/layers.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// `table.column` or `column`, with quotes or without.
std::string name_in_sql(std::u16string_view given) {
  const size_t dot = last_unquoted(given, u'.');
  const std::string column = quoted(table_name(given.substr(dot == given.npos ? 0 : dot + 1)));
  return dot == given.npos ? column : quoted(table_name(given.substr(0, dot))) + "." + column;
}

// Shapes of several parts have types of their own.
std::string has_type(std::u16string_view column, int32_t type) {
  return "kob_entity_type(" + name_in_sql(column) + ") = " + std::to_string(type);
}

// The layer of a column that may lack its table. Any of that name will do when the shapes of all
// are in the same coordinates.
LayerPtr layer_of_column(Session& s, std::u16string_view given) {
  const size_t dot = last_unquoted(given, u'.');
  const std::u16string column = table_name(given.substr(dot == given.npos ? 0 : dot + 1));
  if (dot != given.npos) return find_layer(s, table_name(given.substr(0, dot)), column);
  std::vector<int64_t> ids;
  {
    Statement row = ask_catalogue(s, "SELECT layer_id FROM kob_layers WHERE spatial_column = ?");
    if (row.ok()) row.bind(1, column);
    while (row.ok() && row.step()) ids.push_back(row.number(0));
  }
  LayerPtr first;
  for (const int64_t id : ids) {
    const LayerPtr layer = layer_by_id(s, id);
    if (!first) first = layer;
    if (!layer || !TqCoordRefIsEqualEx(first->info.coordref, layer->info.coordref, 0))
      return nullptr;
  }
  return first;
}

}  // namespace

// The marker takes a shape as text.
void get_spatial_filter(Session& s) {
  constexpr int32_t kOnlyEnvelopes = 1, kPattern = 8;
  const std::u16string column = s.read_text();
  s.read<int32_t>();  // there is one spatial type
  const auto type = s.read<int32_t>();
  const std::u16string pattern = type == kPattern ? s.read_text() : u"";
  if (type != kPattern && (type < 0 || type > kOnlyEnvelopes))
    return s.answer(GXE_DBMS_UNSUPPORTED);
  const LayerPtr layer = layer_of_column(s, column);
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const std::string relation = type == kPattern ? as_value(pattern) : "0";
  const std::string sql = "kob_meets(" + name_in_sql(column) + ", ?, " +
                          std::to_string(layer->id()) + ", " + relation + ") = 1";
  s.answer(GXE_SUCCESS, from_utf8(sql).c_str());
}

// Functions on shapes need their layer, so no template holds for all columns: clients ask for each
// name by itself.
void tell_no_templates(Session& s) {
  constexpr int32_t kTemplates = 0, kCount = GX_SHAPE_ATTRIBUTE_FID + 1;
  s.answer(GXE_SUCCESS, kTemplates, kCount);
  for (int32_t i = 0; i < kCount; ++i) s.pass(CH_write_dynamic_string, u"");
}

void name_property(Session& s, const TableName& table, const Text& column, int32_t property) {
  const size_t dot = last_unquoted(column, u'.');
  const LayerPtr layer =
      find_layer(s, table, table_name(column.substr(dot == column.npos ? 0 : dot + 1)));
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  std::string sql = "rowid";
  if (property != GX_SHAPE_ATTRIBUTE_FID)
    sql = "kob_shape(" + name_in_sql(column) + ", " + std::to_string(property) + ", " +
          std::to_string(layer->id()) + ")";
  else if (dot != column.npos)
    sql = quoted(table_name(column.substr(0, dot))) + ".rowid";
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_dynamic_string, from_utf8(sql).c_str());
}

// There is one spatial type in the database.
void get_type_filter(Session& s, const Text& column, int32_t /* spatial type */, int32_t type) {
  s.answer(GXE_SUCCESS, from_utf8(has_type(column, type)).c_str());
}

// All shapes of a column are in the reference of its layer. A column without its table may be of
// any that has one with the name.
void get_srid_filter(Session& s, const Text& column, int32_t /* spatial type */, int32_t srid,
                     int32_t type) {
  const size_t dot = last_unquoted(column, u'.');
  if (dot == column.npos) {
    Statement row = ask_catalogue(s,
                                  "SELECT count(DISTINCT srid) FROM kob_layers WHERE "
                                  "spatial_column = ? COLLATE NOCASE");
    if (!row.ok() || !row.bind(1, table_name(column)).step() || row.number(0) != 1)
      return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  }
  const auto text = [](std::u16string_view name) { return as_value(table_name(name)); };
  const std::string table =
      dot == column.npos ? "" : " AND table_name = " + text(column.substr(0, dot));
  const std::string layer =
      "(SELECT 1 FROM kob_layers WHERE srid = " + std::to_string(srid) +
      " AND spatial_column = " + text(column.substr(dot == column.npos ? 0 : dot + 1)) + table +
      ")";
  s.answer(GXE_SUCCESS, from_utf8(has_type(column, type) + " AND EXISTS " + layer).c_str());
}

void get_hash(Session& s) {
  std::string columns;
  for (int16_t left = s.read<int16_t>(); left > 0; --left) {
    const std::u16string column = s.read_text();
    if (!column.empty()) add_to(columns, name_in_sql(column));
  }
  s.answer(GXE_SUCCESS, from_utf8("kob_hash(" + columns + ")").c_str());
}

void is_analysis_possible(Session& s, const ColumnName& name, int32_t) {
  const auto& [table, column] = name;
  const int32_t missing = exists(s, table) ? GXE_LAYER_NOT_FOUND : GXE_TABLE_NOT_FOUND;
  s.answer(find_layer(s, table, column) ? GXE_SUCCESS : why_not_found(s, missing), int16_t{1});
}

const Commands kCommands = {
    {Command::IsSpatialOperationAllowed, served<is_analysis_possible>},
    {Command::GetSpatialFunction, refuse<int32_t, int32_t, int32_t>},
    {Command::GetSpatialFilterSql, served<get_spatial_filter>},
    {Command::LayerShapeAttributeName, served<tell_no_templates>},
    {Command::LayerShapeAttrNameResolve, served<name_property>},
    {Command::GetEntityFilterSql, served<get_type_filter>},
    {Command::GetSRIDShapeTypeFilterSql, served<get_srid_filter>},
    {Command::GetOidHashSql, served<get_hash>},
};

}  // namespace kob::store
