#include "server/store/tables/indexes.h"

#include "own/tables/remade_indexes.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"

namespace kob::store {

// A record has room for columns only. Without its expressions or its condition an index would be
// another one, which could refuse rows that this one takes.
std::vector<Index> indexes_of(Session& s, std::u16string_view table) {
  std::vector<Index> indexes;
  Statement row = s.database.prepare(
      "SELECT relname, indisunique, attname, (indoption[part.place - 1] & '1') = 0 FROM "
      "pg_catalog.pg_index JOIN pg_catalog.pg_class c ON c.oid = indexrelid CROSS JOIN "
      "unnest(indkey::int2[]) WITH ORDINALITY AS part (number, place) JOIN pg_catalog.pg_attribute "
      "ON attrelid = indrelid AND attnum = part.number WHERE indrelid = to_regclass(?) AND NOT "
      "indisprimary AND indpred IS NULL AND indexprs IS NULL AND part.place <= indnkeyatts AND "
      "relname !~ '^kob_' AND relam = (SELECT oid FROM pg_catalog.pg_am WHERE amname = 'btree') "
      "ORDER BY indexrelid, part.place");
  row.bind(1, quoted_table(table));
  while (row.step()) {
    const std::u16string name = row.text(0);
    if (indexes.empty() || indexes.back().name != name)
      indexes.push_back({name, row.number(1) != 0, {}, {}});
    indexes.back().columns.push_back(row.text(2));
    indexes.back().ascending.push_back(row.number(3) != 0);
  }
  return indexes;
}

// An index lies where its table does, beside all tables there.
bool has_index(Session& s, std::u16string_view table, std::u16string_view index) {
  return exists(s, TablePath{path_of(table).schema, std::u16string(index)}.name());
}

std::optional<NamedIndex> find_index(Session& s, std::u16string_view table,
                                     std::u16string_view given) {
  const TablePath path = path_of(given, Capitals::kKept);
  Statement found = s.database.prepare(
      std::string("SELECT (SELECT ") + kTableNameSql +
      " FROM pg_catalog.pg_class t JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE "
      "t.oid = indrelid), " +
      kTableNameSql +
      " FROM pg_catalog.pg_index JOIN pg_catalog.pg_class c ON c.oid = indexrelid JOIN "
      "pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE relname !~ '^kob_' AND "
      "(relname = ?5::text OR lower(relname) IN (lower(?1 COLLATE \"C\"), lower(?2 COLLATE "
      "\"C\"))) AND CASE WHEN ?3 <> '' THEN indrelid = to_regclass(?3) WHEN ?4 <> '' THEN nspname "
      "= ?4::text ELSE pg_table_is_visible(c.oid) END ORDER BY relname = ?1::text DESC, relname = "
      "?2::text DESC, relname = ?5::text DESC LIMIT 1");
  found.bind(1, given).bind(2, path.table).bind(5, folded_name(path.table));
  found.bind(3, table.empty() ? std::string() : quoted_table(table)).bind(4, path.schema);
  if (!found.step()) return std::nullopt;
  return NamedIndex{found.text(0), found.text(1)};
}

int32_t run_remaking(Session&, const std::function<int32_t()>& work) {
  return work();
}

// What PostgreSQL leaves when it couldn't end such work: nobody uses it, but every change fills it.
static int32_t drop_left_indexes(Session& s, std::u16string_view table) {
  std::vector<std::string> names;
  Statement left = s.database.prepare(
      std::string("SELECT indexrelid::regclass FROM pg_catalog.pg_index JOIN pg_catalog.pg_class "
                  "ON oid = indexrelid WHERE indrelid = to_regclass(?) AND ") +
      kIsLeft);
  for (left.bind(1, quoted_table(table)); left.step();) names.push_back(to_utf8(left.text(0)));
  left.reset();
  for (const std::string& name : names)
    if (int32_t status = s.run(("DROP INDEX CONCURRENTLY " + name).c_str())) return status;
  return GXE_SUCCESS;
}

// Else nobody could read the table while an editor who has looked at it is at lunch.
int32_t remake(Session& s, const std::string& indexes, std::u16string_view table) {
  if (s.database.in_transaction()) return s.run(("REINDEX " + indexes).c_str());
  if (int32_t status = drop_left_indexes(s, table)) return status;
  const size_t name = indexes.find(' ');
  return s.run(
      ("REINDEX " + indexes.substr(0, name) + " CONCURRENTLY" + indexes.substr(name)).c_str());
}

int32_t remake_indexes(Session& s, std::u16string_view table) {
  return remake(s, "TABLE " + quoted_table(table), table);
}

std::u16string unique_indexes(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT coalesce(string_agg(relname, ', '), '') FROM pg_catalog.pg_index JOIN "
      "pg_catalog.pg_class c ON c.oid = indexrelid WHERE indrelid = to_regclass(?) AND indisunique "
      "AND NOT indisprimary");
  return row.bind(1, quoted_table(table)).step() ? row.text(0) : u"";
}

bool finds_texts_by_index(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement index = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_index JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND "
      "attnum = indkey[0] WHERE indrelid = to_regclass(?) AND attname = ?::text AND indpred IS "
      "NULL");
  return index.bind(1, quoted_table(table)).bind(2, column).step();
}

int32_t analyze(Session& s, std::u16string_view table, std::u16string_view index) {
  if (!index.empty() && !find_index(s, table, index)) return s.heed(GXE_INDEX_NOT_FOUND);
  return s.run(("ANALYZE " + quoted_table(table)).c_str());
}

}  // namespace kob::store
