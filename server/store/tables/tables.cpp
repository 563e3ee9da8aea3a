#include "server/store/tables/tables.h"

#include <cstdlib>
#include <vector>

#include "base/protocol/column_record.h"
#include "own/database/columns.h"
#include "own/layers/layer_index.h"
#include "own/session/catalogue.h"
#include "own/session/foreign_changes.h"
#include "own/tables/fulltext.h"
#include "own/tables/row_id_column.h"
#include "own/versions/versioned_tables.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/column_changes.h"
#include "server/store/tables/schema_changes.h"
#include "server/store/tables/table_columns.h"
#include "server/store/versions/archives.h"

namespace kob::store {
namespace {

int32_t forget_rasters(Session& s, std::u16string_view table) {
  for (const RasterColumn& column : raster_columns_of(s, table))
    if (int32_t status = forget_raster_column(s, column)) return status;
  return GXE_SUCCESS;
}

int32_t drop(Session& s, std::u16string_view table) {
  if (int32_t status = check_users_table(s, table)) return status;
  const auto found = find_relation(s, table);
  std::string sql =
      std::string("DROP ") + (found ? found->kind : "TABLE") + " " + quoted_table(table);
  // Some databases keep a table as long as a view shows it.
  if (const VersionedPtr versions = versioned_table(s, table))
    if (const std::u16string view = multiversion_view(s, *versions); !view.empty())
      sql = "DROP VIEW " + quoted_table(view) + ";" + sql;
  // What PostgreSQL has beside an archived table is found by it, so it goes first. And whoever
  // finds that the table has gone ends its entries, by which its images are found.
  int32_t status = check_references(s, table);
  if (!status) status = forget_archive(s, table);
  if (!status) status = forget_rasters(s, table);
  const auto drop = [&] { return s.run(sql.c_str()); };
  if (!status) status = run_change(s, drop, quoted_table(table));
  if (!status) status = lose_table_locks(s, table);
  if (!status) status = forget_what_is_known(s, table);
  return status ? status : look_for_foreign_changes(s);  // some entries belong to others
}

int32_t truncate(Session& s, std::u16string_view table) {
  if (int32_t status = check_users_table(s, table)) return status;
  if (int32_t status = check_no_history(s, table)) return status;  // it has the present rows, too
  // Branches go on without the rows of the default one, and have its history.
  const VersionedPtr versions = multiversion_table(s, table);
  if (versions && has_changes(s, *versions)) return GXE_DELTA_TABLES_NOT_EMPTY;
  const ArchivedPtr archive = archived_table(s, table);
  return archive ? empty_archived_table(s, *archive) : empty_table(s, table);
}

int32_t rename(Session& s, const std::u16string& from, const std::u16string& to) {
  if (int32_t status = check_users_table(s, from)) return status;
  if (!exists(s, from)) return refuse_missing(s, from);
  if (from == to) return GXE_SUCCESS;
  if (int32_t status = check_new_table(to)) return status;
  int32_t status = rename_relation(s, from, to);
  if (!status) status = rename_table_locks(s, from, to);
  if (!status) status = rename_what_is_known(s, from, to);
  return status ? status : look_for_foreign_changes(s);
}

struct Listed {
  std::u16string table, spatial_column;
  int64_t layer = 0;
  int32_t type = spatial_type_of(0);  // of a column that is no layer
};
std::vector<Listed> list_with_shapes(Session& s) {
  std::vector<Listed> tables;
  const std::map<std::u16string, FoundColumn> found = find_shape_columns(s);
  Statement layer =
      ask_catalogue(s, "SELECT spatial_column, layer_id FROM kob_layers WHERE table_name = ?");
  for (std::u16string& name : list_relations(s, GX_SELECT_PRIVILEGE)) {
    Listed& table = tables.emplace_back(Listed{std::move(name), {}});
    if (const auto known = found.find(table.table); known != found.end())
      table.spatial_column = known->second.name, table.type = known->second.type;
    if (!layer.ok()) continue;
    layer.reset();
    if (!layer.bind(1, table.table).step()) continue;
    table.spatial_column = layer.text(0);
    table.layer = layer.number(1);
  }
  return tables;
}

// Entries of the instance have a name, too, which may be that of a table.
const char* of_tables(std::string_view catalogue) {
  return catalogue == "kob_metadata" ? " AND object_type <> 4" : "";
}

}  // namespace

int32_t forget_what_is_known(Session& s, std::u16string_view table) {
  s.row_ids.last.erase(to_utf8(table));
  if (const VersionedPtr versions = versioned_table(s, table))
    if (int32_t status = drop_changes(s, *versions)) return status;
  if (int32_t status = forget_archive(s, table)) return status;
  if (int32_t status = forget_layers(s, table)) return status;
  if (int32_t status = drop_fulltext(s, table)) return status;
  if (int32_t status = forget_rasters(s, table)) return status;
  return forget_entries(s, table);
}

int32_t rename_what_is_known(Session& s, std::u16string_view from, std::u16string_view to) {
  const int32_t status = check_no_history(s, from);
  return status ? status : rename_entries(s, from, to);
}

int32_t forget_entries(Session& s, std::u16string_view table) {
  s.forget_names();
  for (const std::string catalogue : kCatalogues)
    if (int32_t status = change_catalogue(
            s, "DELETE FROM " + catalogue + " WHERE table_name = ?" + of_tables(catalogue), table))
      return status;
  return GXE_SUCCESS;
}

int32_t rename_entries(Session& s, std::u16string_view from, std::u16string_view to) {
  s.forget_names();
  if (auto last = s.row_ids.last.extract(to_utf8(from))) {
    last.key() = to_utf8(to);
    s.row_ids.last.insert(std::move(last));
  }
  for (const std::string catalogue : kCatalogues)
    if (int32_t status =
            change_catalogue(s,
                             "UPDATE " + catalogue + " SET table_name = ? WHERE table_name = ?" +
                                 of_tables(catalogue),
                             to, from))
      return status;
  if (int32_t status = change_catalogue(
          s, "UPDATE kob_archives SET history_table = ? WHERE history_table = ?", to, from))
    return status;
  return rename_fulltext(s, from, to);
}

void create_table(Session& s) {
  const std::u16string table = read_table(s);
  s.read<int16_t>();  // the list tells it again
  GX_COLUMN_DEF* columns = nullptr;
  int16_t count = 0;
  s.pass(CH_read_column_def, &count, &columns);
  const std::unique_ptr<GX_COLUMN_DEF, decltype(&std::free)> owner(columns, std::free);
  s.read_text();  // where the rows are to lie; there is only one place
  std::string sql;
  int32_t status = count > 0 ? GXE_SUCCESS : GXE_INVALID_COLUMN_DEFINITION;
  for (int16_t i = 0; i < count; ++i) {
    const std::string declaration = declaration_of(columns[i]);
    if (declaration.empty()) status = GXE_INVALID_COLUMN_TYPE;
    const std::u16string name = new_column_name(table, view(columns[i].column_name));
    if (int32_t refused = check_new_part(name)) status = refused;
    if (int32_t refused = check_column_type(s, columns[i].kob_type)) status = refused;
    sql += (i ? ", " : "") + quoted(name) + " " + declaration +
           (columns[i].nulls_allowed ? "" : " NOT NULL");
  }
  if (!status) status = check_new_table(table);
  if (!status && exists(s, table)) status = GXE_TABLE_EXISTS;
  if (!status)
    status = s.whole([&] {
      const std::string create = "CREATE TABLE " + quoted_table(table) + " (" + sql + ")";
      const auto make = [&] { return s.run(create.c_str()); };
      const int32_t made = run_change(s, make, quoted_table(table));
      return made ? made : note_digits(s, table, {columns, static_cast<size_t>(count)});
    });
  s.answer(status);
}

void delete_table(Session& s) {
  const std::u16string table = read_table(s);
  const bool whole = s.read<int32_t>() != 0;
  s.answer(s.alone([&] { return whole ? drop(s, table) : truncate(s, table); }));
}
int32_t delete_table_by_force(Session& s, const TableName& table) {
  return s.alone([&] { return drop(s, table); });
}

int32_t rename_table(Session& s, const TableName& from, const TableName& to) {
  return s.alone([&] { return rename(s, from, to); });
}

void describe_table(Session& s) {
  Cursor cursor(s.channel());
  const std::u16string table = read_table(s);
  versioned_table(s, table);  // the owner brings its versions the columns that others have changed
  const int32_t status = describe_columns(s, table, &cursor);
  s.answer(status);
  if (!status) s.pass(CH_write_column_def, cursor.row.num_columns, cursor.row.columns);
}

void list_tables(Session& s) {
  const std::vector<std::u16string> tables = list_relations(s, s.read<int32_t>());
  s.answer(GXE_SUCCESS, static_cast<int32_t>(tables.size()));
  for (const std::u16string& table : tables) s.write(told_name(table).c_str());
}

void list_tables_with_shapes(Session& s) {
  constexpr int32_t kOnlySpatial = 8, kPlain = 1, kSpatial = 2;
  const bool only_spatial = s.read<int32_t>() == kOnlySpatial;
  std::vector<Listed> tables = list_with_shapes(s);
  if (only_spatial) std::erase_if(tables, [](const Listed& t) { return t.spatial_column.empty(); });
  std::vector<int32_t> types;
  ask_for_shape_types(s);
  for (const Listed& table : tables) {
    const LayerPtr layer = table.layer ? layer_by_id(s, table.layer) : nullptr;
    types.push_back(layer ? spatial_type_of(layer->info.eflags) : table.type);
  }
  if (s.has_failed) return s.answer(s.error_status);
  s.answer(GXE_SUCCESS, static_cast<int32_t>(tables.size()));
  for (size_t i = 0; i < tables.size(); ++i) {
    const Listed& table = tables[i];
    s.write(told_name(table.table).c_str());
    s.write(table.spatial_column.empty() ? kPlain : kSpatial);
    if (table.spatial_column.empty()) continue;
    s.write(table.spatial_column.c_str());
    s.write(types[i]);
  }
}

void get_permissions(Session& s, const TableName& table) {
  const int32_t permissions = permissions_on(s, table);
  s.answer(permissions ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND, permissions);
}

void get_comment(Session& s, const TableName& table) {
  if (!exists(s, table)) return s.answer(GXE_TABLE_NOT_FOUND);
  Statement row = ask_catalogue(s, "SELECT comment FROM kob_comments WHERE table_name = ?");
  const bool found = row.ok() && row.bind(1, table).step();
  s.answer(why_not_found(s, GXE_SUCCESS), found ? row.text(0).c_str() : u"");
}

int32_t set_comment(Session& s, const TableName& table, const Text& comment) {
  if (!exists(s, table)) return GXE_TABLE_NOT_FOUND;
  return s.alone([&]() {
    if (int32_t status = make_catalogue(s)) return status;
    Statement row = s.database.prepare(
        "INSERT INTO kob_comments VALUES (?, ?) ON CONFLICT (table_name) DO UPDATE SET comment = "
        "excluded.comment");
    return row.bind(1, table).bind(2, comment).run() ? GXE_SUCCESS : s.dbms_error();
  });
}

// Others may have changed the table.
int32_t clear_caches(Session& s, const Text&) {
  s.layers.forget();
  return look_for_foreign_changes(s);
}

const Commands kCommands = {
    {Command::TableCreate, served<create_table>},
    {Command::TableDelete, served<delete_table>},  // or only its rows
    {Command::TableDescribe, served<describe_table>},
    {Command::TableDeleteForce, served<delete_table_by_force>},
    {Command::TableGetPermissions, served<get_permissions>},
    {Command::TableRename, served<rename_table>},  // with all that the server knows it by
    {Command::TableList, served<list_tables>},
    {Command::TableListTables, served<list_tables_with_shapes>},
    {Command::TableGetLocator, list_nothing<Text>},
    {Command::TableGetComment, served<get_comment>},
    {Command::TableSetComment, served<set_comment>},
    {Command::TableClearCaches, served<clear_caches>},
    {Command::TableSchemaAlter, refuse<Text, Text>},
    {Command::ConvertBinaryTable, refuse<Text, int32_t>},
    {Command::MigrateAttributeBinaryStorage, refuse<Text, Text, Text>},
};

}  // namespace kob::store
