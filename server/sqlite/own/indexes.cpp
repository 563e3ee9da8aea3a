#include "server/store/tables/indexes.h"

namespace kob::store {

std::vector<Index> indexes_of(Session& s, std::u16string_view table) {
  std::vector<Index> indexes;
  Statement row = s.database.prepare(
      "SELECT name, \"unique\" FROM pragma_index_list(?) WHERE name NOT GLOB 'kob_*' AND name NOT "
      "GLOB 'sqlite_autoindex_*' AND NOT partial ORDER BY seq DESC");
  // A record has room for columns only. Without its expressions or its condition an index would be
  // another one, which could refuse rows that this one takes.
  Statement column = s.database.prepare(
      "SELECT name, \"desc\" FROM pragma_index_xinfo(?1) WHERE key AND NOT EXISTS (SELECT 1 FROM "
      "pragma_index_xinfo(?1) WHERE key AND name IS NULL)");
  row.bind(1, table);
  while (row.step()) {
    Index index{row.text(0), row.number(1) != 0, {}, {}};
    column.reset();
    column.bind(1, index.name);
    while (column.step()) {
      index.columns.push_back(column.text(0));
      index.ascending.push_back(column.number(1) == 0);
    }
    if (!index.columns.empty()) indexes.push_back(std::move(index));
  }
  return indexes;
}

bool has_index(Session& s, std::u16string_view index) {
  Statement found = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ? COLLATE NOCASE");
  return found.bind(1, index).step();
}

bool has_users_index(Session& s, std::u16string_view table, std::u16string_view index) {
  Statement found = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ?1 COLLATE NOCASE AND name NOT "
      "GLOB 'kob_*' AND (?2 = '' OR tbl_name = ?2 COLLATE NOCASE)");
  return found.bind(1, index).bind(2, table).step();
}

int32_t remake_indexes(Session& s, std::u16string_view table) {
  return s.run(("REINDEX " + quoted(table)).c_str());
}

std::u16string unique_indexes(Session& s, std::u16string_view table) {
  std::u16string names;
  Statement row = s.database.prepare("SELECT name FROM pragma_index_list(?) WHERE \"unique\"");
  row.bind(1, table);
  while (row.step()) names += (names.empty() ? u"" : u", ") + row.text(0);
  return names;
}

bool finds_texts_by_index(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement index = s.database.prepare(
      "SELECT 1 FROM pragma_index_list(?) list, pragma_index_xinfo(list.name) part WHERE NOT "
      "list.partial AND part.seqno = 0 AND part.name = ? COLLATE NOCASE AND part.coll = 'BINARY'");
  return index.bind(1, table).bind(2, column).step();
}

int32_t analyze(Session& s, std::u16string_view table, std::u16string_view index) {
  if (index.empty()) return s.run(("ANALYZE " + stored_table(table)).c_str());
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type = 'index' AND name = ? COLLATE NOCASE AND "
      "tbl_name = ? COLLATE NOCASE");
  if (!row.bind(1, index).bind(2, table).step()) return GXE_INDEX_NOT_FOUND;
  const std::string name = stored_table(row.text(0));
  row.reset();
  return s.run(("ANALYZE " + name).c_str());
}

}  // namespace kob::store
