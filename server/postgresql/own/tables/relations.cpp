#include "server/store/tables/relations.h"

#include "own/database/table_path.h"
#include "own/session/names_of_session.h"

namespace kob::store {
namespace {

// Of a row of pg_class: a table, also a partitioned or foreign one, or a view.
constexpr char kIsRelation[] = "relkind IN ('r', 'p', 'f', 'v', 'm')";

// What the user may do with such a row: GX_SELECT_PRIVILEGE and its like.
constexpr char kPrivileges[] =
    "(has_table_privilege(c.oid, 'SELECT')::int * 2 + has_table_privilege(c.oid, 'UPDATE')::int * "
    "4 + has_table_privilege(c.oid, 'INSERT')::int * 8 + has_table_privilege(c.oid, "
    "'DELETE')::int * 16)";

Statement find(Session& s, std::u16string_view name, const std::string& what) {
  Statement row =
      s.database.prepare("SELECT " + what +
                         " FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON "
                         "n.oid = relnamespace WHERE c.oid = to_regclass(?) AND " +
                         kIsRelation);
  row.bind(1, quoted_table(name));
  return row;
}

}  // namespace

const char* const kAllTables = [] {
  static const auto& sql = *new std::string(
      std::string("(SELECT ") + kTableNameSql +
      " AS name, n.oid AS schema_id FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON "
      "n.oid = relnamespace WHERE " +
      kIsRelation + ") kob_relations");
  return sql.c_str();
}();
const char* const kOpenTables = [] {
  static const auto& sql =
      *new std::string(std::string(kAllTables) + " WHERE has_schema_privilege(schema_id, 'USAGE')");
  return sql.c_str();
}();

std::optional<Relation> find_relation(Session& s, std::u16string_view name) {
  Statement row = find(s, name, std::string(kTableNameSql) + ", relkind");
  if (!row.step()) return {};
  Relation found{row.text(0)};
  const std::u16string kind = row.text(1);
  found.is_materialized = kind == u"m";
  found.is_view = kind == u"v" || found.is_materialized;
  found.is_foreign = kind == u"f";
  found.kind = kind == u"v"            ? "VIEW"
               : found.is_materialized ? "MATERIALIZED VIEW"
               : found.is_foreign      ? "FOREIGN TABLE"
                                       : "TABLE";
  return found;
}

bool exists(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare("SELECT to_regclass(?) IS NOT NULL");
  return row.bind(1, quoted_table(table)).step() && row.number(0);
}

int32_t permissions_on(Session& s, std::u16string_view table) {
  Statement row = find(s, table, kPrivileges);
  return row.step() ? static_cast<int32_t>(row.number(0)) : 0;
}

bool may_read(Session& s, std::u16string_view table) {
  const int64_t changes = changes_of(s, table);
  return s.database.readable.get(s.database.backend(), std::u16string(table), changes, [&] {
    return (permissions_on(s, table) & GX_SELECT_PRIVILEGE) != 0;
  });
}

bool may_fill(Session& s, std::u16string_view table, std::u16string_view column) {
  const int64_t changes = changes_of(s, table);
  const std::pair place{std::u16string(table), std::u16string(column)};
  return s.database.fillable.get(s.database.backend(), place, changes, [&] {
    Statement row = s.database.prepare("SELECT has_column_privilege(to_regclass(?), ?, 'INSERT')");
    return !row.bind(1, quoted_table(table)).bind(2, column).step() || row.number(0) != 0;
  });
}

// What an extension has brought is none of the users'.
std::vector<std::u16string> list_relations(Session& s, int32_t privileges) {
  std::vector<std::u16string> names;
  Statement row = s.database.prepare(
      std::string("SELECT ") + kTableNameSql +
      " FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE " +
      kIsRelation +
      " AND nspname NOT IN ('kob', 'kob_store', 'information_schema') AND nspname !~ '^pg_' AND "
      "relname !~ '^kob_' AND " +
      kPrivileges +
      " & ?::int & CASE WHEN relkind IN ('v', 'm') THEN 2 ELSE -1 END <> 0 AND NOT EXISTS (SELECT "
      "1 FROM pg_catalog.pg_depend WHERE classid = 'pg_catalog.pg_class'::regclass AND objid = "
      "c.oid AND deptype = 'e') ORDER "
      "BY relname, nspname");
  row.bind(1, int64_t{privileges});
  while (row.step()) names.push_back(row.text(0));
  return names;
}

// At once, when nobody has to hear of each row: no trigger, and no table that refers to it.
int32_t empty_table(Session& s, std::u16string_view table) {
  Statement trigger =
      s.database.prepare("SELECT 1 FROM pg_catalog.pg_trigger WHERE tgrelid = to_regclass(?)");
  const bool has_listeners = trigger.bind(1, quoted_table(table)).step();
  return s.run(((has_listeners ? "DELETE FROM " : "TRUNCATE ") + quoted_table(table)).c_str());
}

int32_t rename_relation(Session& s, const std::u16string& from, const std::u16string& to) {
  if (exists(s, to)) return GXE_TABLE_EXISTS;
  const TablePath before = path_of(from), after = path_of(to);
  const std::string between = TablePath{before.schema, after.table}.sql();
  std::string sql;
  if (before.table != after.table)
    sql = "ALTER TABLE " + before.sql() + " RENAME TO " + quoted(after.table) + ";";
  if (before.schema != after.schema)
    sql += "ALTER TABLE " + between + " SET SCHEMA " + quoted(after.schema);
  return s.run(sql.c_str());
}

std::optional<std::string> query_of_relation(Session& s, std::u16string_view view) {
  Statement row = find(s, view, "rtrim(pg_get_viewdef(c.oid), ';'), relkind IN ('v', 'm')");
  if (!row.step() || !row.number(1)) return std::nullopt;
  return to_utf8(row.text(0));
}

std::u16string find_marked_view(Session& s, const std::string& comment) {
  Statement row = s.database.prepare(
      std::string("SELECT ") + kTableNameSql +
      " FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE "
      "relkind = 'v' AND obj_description(c.oid, 'pg_class') = ?");
  return row.bind(1, comment).step() ? row.text(0) : u"";
}

int32_t replace_view(Session& s, std::u16string_view view, const std::string& query) {
  return s.run(("CREATE OR REPLACE VIEW " + quoted_table(view) + " AS " + query).c_str());
}

}  // namespace kob::store
