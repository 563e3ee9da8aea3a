/*
 * Reads a table's indexes from SQLite's schema, finds them by name, and rebuilds or analyzes them.
 * The list leaves out indexes named kob_*, those that SQLite makes by itself, and those that a
 * record of plain columns can't describe. find_index turns a caller's spelling into the stored
 * name, from which analyze builds its command. Nothing is kept between calls: the schema is asked
 * again.
 */
#include "server/store/tables/indexes.h"

#include "server/store/session/names.h"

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
    // Prepared once for all indexes, so it has to be reset before it takes the next name.
    column.reset();
    column.bind(1, index.name);
    while (column.step()) {
      index.columns.push_back(column.text(0));
      index.ascending.push_back(column.number(1) == 0);
    }
    // An index with an expression gives no rows above, since an expression has no name there, and
    // is left out here.
    if (!index.columns.empty()) indexes.push_back(std::move(index));
  }
  return indexes;
}

// Names of indexes are unique in a whole SQLite schema, so the table isn't needed.
bool has_index(Session& s, std::u16string_view /* table */, std::u16string_view index) {
  Statement found = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ? COLLATE NOCASE");
  return found.bind(1, index).step();
}

std::optional<NamedIndex> find_index(Session& s, std::u16string_view table,
                                     std::u16string_view given) {
  // An empty table means any. The name as given comes before the one without its quotes when both
  // are there, as false sorts before true.
  Statement found = s.database.prepare(
      "SELECT tbl_name, name FROM sqlite_schema WHERE type = 'index' AND name COLLATE NOCASE IN "
      "(?1, ?2) AND name NOT GLOB 'kob_*' AND (?3 = '' OR tbl_name = ?3 COLLATE NOCASE) ORDER BY "
      "name <> ?1 COLLATE NOCASE");
  if (!found.bind(1, given).bind(2, without_quotes(given)).bind(3, table).step())
    return std::nullopt;
  return NamedIndex{found.text(0), found.text(1)};
}

int32_t run_remaking(Session& s, const std::function<int32_t()>& work) {
  return s.alone(work);
}
int32_t remake_indexes(Session& s, std::u16string_view table) {
  return s.run(("REINDEX " + quoted(table)).c_str());
}

// Unlike indexes_of, this also names partial indexes and those that SQLite makes for constraints.
std::u16string unique_indexes(Session& s, std::u16string_view table) {
  std::u16string names;
  Statement row = s.database.prepare("SELECT name FROM pragma_index_list(?) WHERE \"unique\"");
  row.bind(1, table);
  while (row.step()) names += (names.empty() ? u"" : u", ") + row.text(0);
  return names;
}

bool finds_texts_by_index(Session& s, std::u16string_view table, std::u16string_view column) {
  const char* collation = nullptr;
  sqlite3_table_column_metadata(s.database.get(), nullptr, to_utf8(table).c_str(),
                                to_utf8(column).c_str(), nullptr, &collation, nullptr, nullptr,
                                nullptr);
  // Without an answer, SQLite's default is taken. An index counts only when it begins with the
  // column and compares texts as the column itself does.
  const std::u16string compared = from_utf8(collation ? collation : "BINARY");
  Statement index = s.database.prepare(
      "SELECT 1 FROM pragma_index_list(?) list, pragma_index_xinfo(list.name) part WHERE NOT "
      "list.partial AND part.seqno = 0 AND part.name = ? COLLATE NOCASE AND part.coll = ? COLLATE "
      "NOCASE");
  return index.bind(1, table).bind(2, column).bind(3, compared).step();
}

int32_t analyze(Session& s, std::u16string_view table, std::u16string_view index) {
  if (index.empty()) return s.run(("ANALYZE " + stored_table(table)).c_str());
  const auto found = find_index(s, table, index);
  return found ? s.run(("ANALYZE " + stored_table(found->name)).c_str())
               : s.heed(GXE_INDEX_NOT_FOUND);
}

}  // namespace kob::store
