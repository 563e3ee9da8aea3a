// Pieces of SQL for clients that write their own statements.
#include "base/geometry/tq.h"
#include "base/protocol/primitives.h"
#include "kob/layer_attributes.h"
#include "own/layers/shape_sql.h"
#include "own/tables/row_key.h"
#include "server/store/layers/layers.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// A column as clients name it: `table.column` or `column`, with quotes or without.
struct GivenColumn {
  // Its table may be known besides.
  GivenColumn(Session& s, std::u16string_view given, std::u16string_view of = {}) {
    const size_t dot = last_unquoted(given, u'.');
    const std::u16string_view bare = given.substr(dot == given.npos ? 0 : dot + 1);
    if (dot != given.npos) table = table_name(given.substr(0, dot));
    const std::u16string_view known = of.empty() ? table : of;
    column = known.empty() ? letters_of_name(bare) : column_name(s, known, bare);
    sql = quoted(column);
    if (dot == given.npos) return;
    // Statements may have a name of their own for a table.
    source =
        (exists(s, table) ? quoted_table(table) : quoted(letters_of_name(given.substr(0, dot)))) +
        ".";
    sql = source + sql;
  }
  std::u16string table, column;  // the table is empty when nobody says it
  std::string source, sql;
};

// The layer of a column that may lack its table. Any of that name will do when the shapes of all
// are in the same coordinates.
LayerPtr layer_of_column(Session& s, const GivenColumn& given) {
  if (!given.table.empty()) return layer_of(shown_layers(s, given.table), given.column);
  std::vector<int64_t> ids;
  {
    Statement row = ask_catalogue(s, "SELECT layer_id FROM kob_layers WHERE spatial_column = ?");
    if (row.ok()) row.bind(1, given.column);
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

// Shapes of several parts have types of their own. A column that no layer is known for may be a
// part of a statement all the same.
std::string has_type(Session& s, const GivenColumn& given, int32_t type) {
  const LayerPtr layer = layer_of_column(s, given);
  const bool is_line = (type & ~GX_MULTIPART) == GX_LINE && layer &&
                       !(layer->info.eflags & GX_SIMPLE_LINE_TYPE_MASK);  // so are simple ones
  return type_sql(layer.get(), given.sql) +
         (is_line ? " IN (" + std::to_string(type - GX_LINE + GX_SIMPLE_LINE) + ", " : " IN (") +
         std::to_string(type) + ")";
}

void answer(Session& s, const std::string& sql) {
  s.answer(need_shape_functions(s), from_utf8(s.database.told_sql(sql)).c_str());
}

}  // namespace

// The marker takes a shape as text.
void get_spatial_filter(Session& s) {
  constexpr int32_t kOnlyEnvelopes = 1, kPattern = 8;
  const GivenColumn column(s, s.read_text());
  s.read<int32_t>();  // there is one spatial type
  const auto type = s.read<int32_t>();
  const std::u16string pattern = type == kPattern ? s.read_text() : u"";
  if (type != kPattern && (type < 0 || type > kOnlyEnvelopes))
    return s.answer(GXE_DBMS_UNSUPPORTED);
  const LayerPtr layer = layer_of_column(s, column);
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  answer(s, filter_sql(s, *layer, column.sql, pattern));
}

// Functions on shapes need their layer, so no template holds for all columns: clients ask for each
// name by itself.
void tell_no_templates(Session& s) {
  constexpr int32_t kTemplates = 0, kCount = GX_SHAPE_ATTRIBUTE_FID + 1;
  s.answer(GXE_SUCCESS, kTemplates, kCount);
  for (int32_t i = 0; i < kCount; ++i) s.pass(CH_write_dynamic_string, u"");
}

void name_property(Session& s, const TableName& table, const Text& column, int32_t property) {
  const GivenColumn given(s, column, table);
  const LayerPtr layer = layer_of(shown_layers(s, table), given.column);
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const bool is_id = property == GX_SHAPE_ATTRIBUTE_FID;
  if (is_id && !has_row_ids(s, table)) return s.answer(GXE_INVALID_ROW_ID_COLUMN);
  const std::string sql = is_id ? given.source + row_id_of(s, table)
                                : property_sql(*layer, given.source, given.sql, property);
  const int32_t status = sql.empty() ? int32_t{GXE_INVALID_PARAMETER} : need_shape_functions(s);
  s.answer(status);
  if (!status) s.pass(CH_write_dynamic_string, from_utf8(s.database.told_sql(sql)).c_str());
}

// There is one spatial type in the database.
void get_type_filter(Session& s, const Text& column, int32_t /* spatial type */, int32_t type) {
  answer(s, has_type(s, GivenColumn(s, column), type));
}

// All shapes of a column are in the reference of its layer. A column whose table nobody knows may
// be of any that has one with the name.
void get_srid_filter(Session& s, const Text& column, int32_t /* spatial type */, int32_t srid,
                     int32_t type) {
  const GivenColumn given(s, column);
  int64_t known = 0;
  if (!given.table.empty() && exists(s, given.table)) {
    const LayerPtr layer = layer_of_column(s, given);
    if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
    known = layer->info.coordref->srid;
  } else {
    Statement row = ask_catalogue(s,
                                  "SELECT min(srid), max(srid) FROM kob_layers WHERE "
                                  "spatial_column = ? COLLATE NOCASE");
    if (!row.ok() || !row.bind(1, given.column).step() || row.is_null(0) ||
        row.number(0) != row.number(1))
      return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
    known = row.number(0);
  }
  answer(s, has_type(s, given, type) + (known == srid ? "" : " AND 1 = 0"));
}

void get_hash(Session& s) {
  std::vector<std::string> columns;
  for (int16_t left = s.read<int16_t>(); left > 0; --left) {
    const std::u16string column = s.read_text();
    if (!column.empty()) columns.push_back(GivenColumn(s, column).sql);
  }
  answer(s, hash_sql(columns));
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
