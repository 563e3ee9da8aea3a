// The commands on views.
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "base/geometry/tq.h"
#include "base/protocol/layer_record.h"
#include "own/layers/layer_index.h"
#include "own/layers/shape_column.h"
#include "own/streams/client_statements.h"
#include "own/tables/row_id_column.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/layers/layers.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/session/noted_before.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/stream_table.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// The columns of the view and what they show, each behind both of the numbers.
struct Columns {
  std::vector<std::u16string> names, shown;
};

std::vector<std::u16string> read_columns(Session& s, int16_t count) {
  std::vector<std::u16string> names;
  for (int16_t i = 0; i < count; ++i) names.push_back(s.read_text());
  return names;
}

// A plain column gets its name: else that of the view would change with it where a database follows
// names into views, and views above this one would miss it.
std::string with_name(const std::string& column) {
  std::string_view name;
  for (Tokens token(column); token; token.next()) {
    if (*token != "." && (*token)[0] != '"') return column;
    name = *token;
  }
  return column + " AS " + std::string(name);
}

int32_t create(Session& s, std::u16string_view view, Columns columns,
               const GX_SQL_CONSTRUCT& from) {
  if (int32_t status = check_new_table(view)) return status;
  if (exists(s, view)) return GXE_TABLE_EXISTS;
  for (const std::u16string& name : columns.names)
    if (int32_t status = check_new_part(name)) return status;
  std::vector<Source> tables;
  for (int32_t i = 0; i < from.num_tables; ++i) {
    const std::u16string table = table_name(from.tables[i]);
    tables.push_back({table, quoted_table(table), {}});
  }
  const Condition condition(kob::view(from.where));
  const std::string shown =
      "SELECT " +
      joined(columns.shown,
             [&](const auto& column) { return with_name(column_to_read(s, tables, column)); }) +
      " FROM " + joined(tables, [](const auto& table) { return table.name; }) + condition.where() +
      condition.tail();
  const std::string query = query_with_extras(s, shown, &columns.names);
  std::string sql = "CREATE VIEW " + quoted_table(view);
  if (!columns.names.empty()) sql += " (" + joined(columns.names, quoted) + ")";
  Statement statement = s.database.prepare(declare_types(s, sql + " AS " + query));
  if (!statement.ok() || !statement.run()) return s.dbms_error();
  // Some databases look at the query only when the view is read.
  s.database.notice_changed_tables();
  return s.database.prepare("SELECT * FROM " + quoted_table(view)).ok() ? GXE_SUCCESS
                                                                        : s.dbms_error();
}

}  // namespace

template <>
Columns Session::read<Columns>() {
  const auto num_names = read<int16_t>(), num_shown = read<int16_t>();
  return {read_columns(*this, num_names), read_columns(*this, num_shown)};
}

int32_t create_view(Session& s, const TableName& view, const Columns& columns,
                    const GX_SQL_CONSTRUCT& from) {
  return s.alone([&] { return create(s, view, columns, from); });
}

void get_view_definition(Session& s, const TableName& view) {
  const auto query = query_of_relation(s, view);
  s.answer(query ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND);
  if (query) s.pass(CH_write_dynamic_string, from_utf8(*query).c_str());
}

namespace {

// The layer in a column of a result, or null.
LayerPtr layer_in(Session& s, const Statement& row, int column) {
  const Origin origin = row.origin(column);
  return origin ? layer_of_result(s, row, column, find_layer(s, origin.table, origin.column))
                : nullptr;
}

}  // namespace

std::vector<LayerPtr> shown_layers(Session& s, std::u16string_view table) {
  std::vector<LayerPtr> layers;
  if (!is_temporary(s, table)) {  // else it hides what the store has by this name
    layers = layers_of(s, table);
    if (!layers.empty() || s.has_failed) return layers;
    const auto relation = find_relation(s, table);
    if (!relation || !relation->is_view) return layers;
  }
  const Statement row = s.database.prepare("SELECT * FROM " + quoted_table(table));
  for (int i = 0; row.ok() && i < row.num_columns(); ++i) {
    const LayerPtr shown = layer_in(s, row, i);
    if (!shown) continue;
    const auto layer = copy_layer(*shown, table, row.column_name(i));
    layer->is_of_view = true;
    layer->info.eflags |= layer_flag::kNoSpatialIndex;
    layers.push_back(layer);
  }
  return layers;
}
LayerPtr layer_of_view(Session& s, std::u16string_view view, std::u16string_view column) {
  return layer_of(shown_layers(s, view), column);
}

namespace {

// Some databases tell of a view's column only that it is one of the view. What that shows stands in
// its query, under the same name.
LayerPtr base_layer(Session& s, LayerPtr layer) {
  while (layer) {
    const auto query = query_of_relation(s, kob::view(layer->info.table));
    if (!query) break;
    const Statement shown = s.database.prepare(*query);
    const std::u16string column(kob::view(layer->info.spatial_column));
    layer = nullptr;
    for (int i = 0; shown.ok() && i < shown.num_columns(); ++i)
      if (shown.column_name(i) == column) layer = layer_in(s, shown, i);
  }
  return layer;
}

}  // namespace

void get_base_layer(Session& s, const TableName& view) {
  s.database.notice_changed_tables();
  const Statement row = s.database.prepare("SELECT * FROM " + quoted_table(view));
  if (!row.ok()) return s.answer(s.dbms_error());
  for (int i = 0; i < row.num_columns(); ++i)
    if (const LayerPtr layer = base_layer(s, layer_in(s, row, i)))
      return s.answer(GXE_SUCCESS, u"", told_name(kob::view(layer->info.table)).c_str());
  s.answer(GXE_LAYER_NOT_FOUND);
}

// --- Versions for programs that know nothing of them ---

namespace {

int32_t why_without_versions(Session& s, std::u16string_view table) {
  if (!exists(s, table)) return why_not_found(s, GXE_TABLE_NOT_FOUND);
  const bool is_registered = row_id_column(s, table).registration_id != 0;
  return why_not_found(s, is_registered ? GXE_TABLE_NOT_MULTIVERSION : GXE_TABLE_NOT_REGISTERED);
}

// By this the view is known again.
std::string mark_of(const VersionedTable& table) {
  return (table.has_branches ? "/* kob_b" : "/* kob_v") + std::to_string(table.registration) +
         " */";
}

std::string query_of_default(const VersionedTable& table) {
  return mark_of(table) + " " + rows_of_default(table);
}

int32_t create(Session& s, std::u16string_view table, std::u16string_view view) {
  const VersionedPtr versions = versioned_table(s, table);
  if (!versions) return why_without_versions(s, table);
  if (!multiversion_view(s, *versions).empty()) return GXE_VIEW_EXISTS;
  if (int32_t status = check_new_table(view)) return status;
  if (exists(s, view)) return GXE_TABLE_EXISTS;
  return s.run(("CREATE VIEW " + quoted_table(view) + " AS " + query_of_default(*versions) +
                keep_comment_sql(view, mark_of(*versions)))
                   .c_str());
}

// What `change` does with the view of a table, and with the columns that it has.
template <class Change>
void follow_in_view(Session& s, std::u16string_view table, Change&& change) {
  const VersionedPtr versions = versioned_table(s, table);
  const std::u16string view = versions ? multiversion_view(s, *versions) : u"";
  if (view.empty()) return;
  const NotedBefore noted(s.database);
  if (!s.whole([&] { return change(*versions, view, columns_of(s, view)); })) return;
  s.has_failed = false;
  s.database.forget_failure();
}

}  // namespace

std::u16string multiversion_view(Session& s, const VersionedTable& table) {
  return find_marked_view(s, mark_of(table));
}

using Known = std::vector<ColumnOfTable>;

void add_to_multiversion_view(Session& s, std::u16string_view table) {
  follow_in_view(s, table, [&](VersionedTable present, const auto& view, const Known& known) {
    // Those that it has stay where they are.
    std::ranges::stable_sort(present.columns, {}, [&](const ColumnOfTable& column) {
      const int place = place_of(known, column.name);
      return place < 0 ? known.size() : static_cast<size_t>(place);
    });
    return replace_view(s, view, query_of_default(present));
  });
}

// Some databases do that by themselves.
void rename_in_multiversion_view(Session& s, std::u16string_view table, std::u16string_view from,
                                 std::u16string_view to) {
  follow_in_view(s, table, [&](const auto&, const auto& view, const Known& known) {
    if (place_of(known, from) < 0) return int32_t{GXE_SUCCESS};
    return s.run(("ALTER TABLE " + quoted_table(view) + " RENAME COLUMN " + quoted(from) + " TO " +
                  quoted(to))
                     .c_str());
  });
}

int32_t create_multiversion_view(Session& s, const TableName& table, const TableName& view) {
  return s.alone([&] { return create(s, table, view); });
}

int32_t delete_multiversion_view(Session& s, const TableName& table) {
  return s.alone([&]() -> int32_t {
    const VersionedPtr versions = versioned_table(s, table);
    if (!versions) return why_without_versions(s, table);
    const std::u16string view = multiversion_view(s, *versions);
    return view.empty() ? GXE_TABLE_NOT_FOUND : s.run(("DROP VIEW " + quoted_table(view)).c_str());
  });
}

const Commands kCommands = {
    {Command::TableCreateView, served<create_view>},
    {Command::DbmsTableGetViewDefinition, served<get_view_definition>},
    {Command::DbmsViewGetBaseLyrName, served<get_base_layer>},
    {Command::TableCreateIMVView, served<create_multiversion_view>},
    {Command::TableDeleteIMVView, served<delete_multiversion_view>},
    {Command::MaterializedViewCreate, refuse<Text, Text>},
};

}  // namespace kob::store
