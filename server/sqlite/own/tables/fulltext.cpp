#include "own/tables/fulltext.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "own/database/columns.h"
#include "own/database/dialect.h"
#include "own/session/catalogue.h"
#include "own/tables/schema_changes.h"
#include "own/tables/table_definition.h"
#include "server/common/records.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/tables/search_text.h"

namespace kob::store {
namespace {

std::u16string index_table(std::u16string_view table) {
  return u"MVL_fts_" + std::u16string(table);
}

}  // namespace

FulltextIndex find_fulltext_index(Session& s, std::u16string_view table) {
  FulltextIndex index;
  Statement row = ask_catalogue(
      s, "SELECT index_name, column_name FROM kob_fulltext WHERE table_name = ? ORDER BY rowid");
  if (!row.ok()) return index;
  row.bind(1, table);
  while (row.step()) {
    index.name = row.text(0);
    index.columns.push_back(row.text(1));
  }
  return index;
}

namespace {

std::string list(const std::vector<std::u16string>& columns) {
  std::string names;
  for (const std::u16string& column : columns) add_to(names, quoted(column));
  return names;
}

bool is_xml(Session& s, std::u16string_view table, std::u16string_view column) {
  const auto declaration = declaration_in(s, table, column);
  return declaration && type_of(to_utf8(*declaration)).kob_type == GX_XML_TYPE;
}
std::string words_of(std::u16string_view column, const std::string& row) {
  return "kob_words(" + row + quoted(column) + ")";
}

// FTS5 finds Zürich for who writes zurich, since it takes marks away from letters. To Unicode these
// have none: so Iğdır would be another word than IĞDIR, whose letters it takes for those of igdir.
constexpr std::pair<char16_t, char16_t> kPlainLetters[] = {
    {u'ı', u'i'}, {u'ł', u'l'}, {u'Ł', u'L'}};

std::u16string in_plain_letters(std::u16string_view text) {
  std::u16string plain(text);
  for (const auto& [letter, other] : kPlainLetters) std::ranges::replace(plain, letter, other);
  return plain;
}
std::string in_plain_letters_sql(std::string value) {
  for (const auto& [letter, other] : kPlainLetters)
    value =
        "replace(" + value + ", '" + to_utf8({&letter, 1}) + "', '" + to_utf8({&other, 1}) + "')";
  return value;
}
// An index of an earlier release has all letters as they are.
bool has_plain_letters(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE tbl_name = ? COLLATE NOCASE AND name GLOB "
      "'kob_text_insert_*' AND instr(sql, ' replace(replace(')");
  return row.bind(1, table).step();
}

// What the index takes of a row: of a document the words that it says, not those of its tags.
std::string values(Session& s, std::u16string_view table,
                   const std::vector<std::u16string>& columns, bool is_plain,
                   const std::string& row = "") {
  std::string all;
  for (const std::u16string& column : columns) {
    const std::string value =
        is_xml(s, table, column) ? words_of(column, row) : row + quoted(column);
    add_to(all, is_plain ? in_plain_letters_sql(value) : value);
  }
  return all;
}

// Rows are found by these names, and others that the table has for its ids.
std::string watched_columns(Session& s, std::u16string_view table,
                            const std::vector<std::u16string>& columns) {
  std::string watched = list(columns) + ", rowid, oid, _rowid_";
  for (const ColumnOfTable& column : columns_of(s, table))
    if (column.is_key) add_to(watched, quoted(column.name));
  return watched;
}

std::string make_sql(Session& s, std::u16string_view table,
                     const std::vector<std::u16string>& columns, const std::string& number) {
  const std::string index = quoted(index_table(table)), of = quoted(table);
  const std::string trigger = "; CREATE TRIGGER kob_text_";
  const std::string add = " INSERT INTO " + index + " (rowid, " + list(columns) +
                          ") VALUES (NEW.rowid, " + values(s, table, columns, true, "NEW.") + ");";
  const auto remove = [&](const char* row) {
    return " DELETE FROM " + index + " WHERE rowid = " + row + ".rowid;";
  };
  std::string changed = "OLD.rowid <> NEW.rowid";
  for (const std::u16string& column : columns)
    changed += " OR OLD." + quoted(column) + " IS NOT NEW." + quoted(column);
  return "CREATE VIRTUAL TABLE " + index + " USING fts5(" + list(columns) + ")" + trigger +
         "insert_" + number + " AFTER INSERT ON " + of + " BEGIN" +
         remove("NEW") +  // REPLACE takes rows away of which no trigger hears
         add + " END" + trigger + "update_" + number + " AFTER UPDATE OF " +
         // Other programs can change the rest of a row, though they may not know kob_words().
         watched_columns(s, table, columns) + " ON " + of + " WHEN " + changed + " BEGIN" +
         remove("OLD") + remove("NEW") + add + " END" + trigger + "delete_" + number +
         " AFTER DELETE ON " + of + " BEGIN" + remove("OLD") +
         " END; "
         // Always empty: so VACUUM leaves the row ids as they are.
         "CREATE INDEX kob_text_rows_" +
         number + " ON " + of + " (1) WHERE 0;";
}

int32_t enter_column(Session& s, std::u16string_view table, std::u16string_view column,
                     std::u16string_view index) {
  Statement known = s.database.prepare(
      "SELECT name, type FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE");
  if (!known.bind(1, table).bind(2, column).step()) return GXE_COLUMN_NOT_FOUND;
  if (!has_words(type_of(to_utf8(known.text(1))).kob_type)) return GXE_INVALID_COLUMN_TYPE;
  Statement row = s.database.prepare("INSERT INTO kob_fulltext VALUES (?, ?, ?)");
  if (!row.ok() || !row.bind(1, table).bind(2, known.text(0)).bind(3, index).run())
    return s.dbms_error();
  return GXE_SUCCESS;
}

// From its entries.
int32_t make_index(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT ifnull(max(CAST(substr(name, 17) AS integer)), 0) + 1 FROM sqlite_schema WHERE name "
      "GLOB 'kob_text_insert_*'");
  if (!row.step()) return s.dbms_error();
  const std::string number = std::to_string(row.number(0));
  row.reset();
  const int32_t status =
      s.run(make_sql(s, table, find_fulltext_index(s, table).columns, number).c_str());
  return status ? status : fill_fulltext(s, table);
}

// Drops the index. Its entries in the catalogue stay.
int32_t drop_index(Session& s, std::u16string_view table) {
  std::string sql;
  Statement row = s.database.prepare(
      "SELECT type, name FROM sqlite_schema WHERE tbl_name = ? COLLATE NOCASE AND type IN "
      "('trigger', 'index') AND name GLOB 'kob_text_*'");
  row.bind(1, table);
  while (row.step()) sql += "DROP " + to_utf8(row.text(0)) + " " + quoted(row.text(1)) + ";";
  row.reset();
  return s.run((sql + "DROP TABLE IF EXISTS " + stored_table(index_table(table))).c_str());
}

// The names that the index has for its columns.
std::vector<std::u16string> own_columns(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare("SELECT name FROM pragma_table_info(?)");
  row.bind(1, index_table(table));
  std::vector<std::u16string> names;
  while (row.step()) names.push_back(row.text(0));
  return names;
}

int32_t create(Session& s, std::u16string_view name, const GX_FULLTEXTINDEXINFO& wanted) {
  if (wanted.num_columns < 1) return GXE_INVALID_PARAMETER;
  Statement found = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE");
  if (!found.bind(1, name).step()) return GXE_TABLE_NOT_FOUND;
  const std::u16string table = found.text(0);
  found.reset();
  if (int32_t status = make_catalogue(s)) return status;
  if (!find_fulltext_index(s, table).columns.empty()) return GXE_INDEX_EXISTS;
  for (int16_t i = 0; i < wanted.num_columns; ++i)
    if (int32_t status =
            enter_column(s, table, view(wanted.column_names[i]), view(wanted.index_name)))
      return status;
  return make_index(s, table);
}

}  // namespace

bool takes_words(Session& s, std::u16string_view table, std::u16string_view column,
                 std::string_view insert_trigger) {
  const bool takes = insert_trigger.find(words_of(column, "NEW.")) != insert_trigger.npos;
  return takes == is_xml(s, table, column);
}

std::u16string fulltext_index(Session& s, std::u16string_view table) {
  return find_fulltext_index(s, table).columns.empty() ? u"" : index_table(table);
}

int32_t fill_fulltext(Session& s, std::u16string_view table) {
  const FulltextIndex index = find_fulltext_index(s, table);
  if (index.columns.empty()) return GXE_SUCCESS;
  const std::string to = quoted(index_table(table));
  return s.run(("DELETE FROM " + to + "; INSERT INTO " + to + " (rowid, " + list(index.columns) +
                ") SELECT rowid, " + values(s, table, index.columns, has_plain_letters(s, table)) +
                " FROM " + quoted(table))
                   .c_str());
}

int32_t rename_fulltext(Session& s, std::u16string_view from, std::u16string_view to) {
  // The catalogue has the new name already.
  if (is_same_name(from, to) || find_fulltext_index(s, to).columns.empty()) return GXE_SUCCESS;
  const std::string sql =
      "ALTER TABLE " + quoted(index_table(from)) + " RENAME TO " + quoted(index_table(to));
  return run_change(s, [&] { return s.run(sql.c_str()); });
}

int32_t drop_fulltext(Session& s, std::u16string_view table) {
  if (find_fulltext_index(s, table).columns.empty()) return GXE_SUCCESS;
  if (int32_t status = drop_index(s, table)) return status;
  return change_catalogue(s, "DELETE FROM kob_fulltext WHERE table_name = ?", table);
}

int32_t release_from_fulltext(Session& s, std::u16string_view table, std::u16string_view column) {
  const FulltextIndex index = find_fulltext_index(s, table);
  const auto is_it = [&](const std::u16string& name) { return is_same_name(name, column); };
  if (std::ranges::none_of(index.columns, is_it)) return GXE_SUCCESS;
  if (int32_t status = drop_index(s, table)) return status;
  return change_catalogue(
      s, "DELETE FROM kob_fulltext WHERE table_name = ? AND column_name = ? COLLATE NOCASE", table,
      column);
}

int32_t restore_fulltext(Session& s, std::u16string_view table) {
  for (const std::u16string& column : find_fulltext_index(s, table).columns)
    if (!declaration_in(s, table, column)) return drop_fulltext(s, table);
  const int32_t status = drop_index(s, table);
  return status ? status : make_index(s, table);
}

int32_t renew_fulltext(Session& s) {
  std::vector<std::u16string> tables;
  {
    Statement row = ask_catalogue(s, "SELECT DISTINCT table_name FROM kob_fulltext");
    while (row.ok() && row.step()) tables.push_back(row.text(0));
  }
  for (const std::u16string& table : tables) {
    std::vector<std::u16string> own = own_columns(s, table);
    const FulltextIndex index = find_fulltext_index(s, table);
    if (std::ranges::equal(own, index.columns, is_same_name)) continue;
    if (int32_t status = own.empty() ? 0 : drop_index(s, table)) return status;
    if (int32_t status = make_index(s, table)) return status;
  }
  return GXE_SUCCESS;
}

std::string fulltext_condition(Session& s, std::u16string_view table, const std::string& called,
                               std::u16string_view query, int32_t* status) {
  *status =
      find_fulltext_index(s, table).columns.empty() ? why_not_found(s, GXE_NO_FULLTEXT_INDEX) : 0;
  if (*status) return "";
  const std::string index = quoted(index_table(table));
  const std::u16string search =
      as_search(query, has_plain_letters(s, table) ? in_plain_letters : nullptr);
  // A mistake in the query is told now, not when the rows are fetched.
  Statement trial =
      s.database.prepare("SELECT 1 FROM " + index + " WHERE " + index + " MATCH ? LIMIT 1");
  if (!trial.ok() || !trial.bind(1, search).run()) *status = s.dbms_error();
  return called + ".rowid IN (SELECT rowid FROM " + index + " WHERE " + index + " MATCH " +
         as_value(search) + ")";
}

std::u16string searched_table(Session& s, std::u16string_view index) {
  const std::u16string prefix = index_table(u"");
  if (!is_same_word(index.substr(0, prefix.size()), prefix)) return {};
  const std::u16string table = table_name(index.substr(prefix.size()));
  return find_fulltext_index(s, table).columns.empty() ? u"" : table;
}

std::string search_among(Session& s, std::u16string_view table, const std::string& rows,
                         std::string_view text, size_t* end) {
  const std::string index = quoted(index_table(table));
  Tokens token(text.substr(*end));
  const auto takes = [&](bool is_it) {
    if (is_it) token.next();
    return is_it;
  };
  // Who asks the index for anything else would get the words of the wrong rows.
  if (!takes(token.is("WHERE")) || !takes(is_same_quoted(*token, index)) ||
      !takes(token.is("MATCH")) || !(*token).starts_with('\''))
    return quoted(u"the full-text index of " + std::u16string(table) +
                  u", which has what the default branch shows now,");
  const std::string query(*token), stored = stored_table(table);
  *end += token.end();
  const std::vector<std::u16string> columns = find_fulltext_index(s, table).columns;
  std::string is_same = "b.rowid = r.rowid";
  for (const std::u16string& column : columns)
    is_same += " AND b." + quoted(column) + " IS r." + quoted(column);
  return "(SELECT r.rowid AS rowid FROM " + rows + " r WHERE CASE WHEN EXISTS (SELECT 1 FROM " +
         stored + " b WHERE " + is_same + ") THEN r.rowid IN (SELECT rowid FROM main." + index +
         " WHERE " + index + " MATCH " + query + ") ELSE kob_finds(" + query + ", " +
         as_value(from_utf8(list(columns))) + ", " +
         values(s, table, columns, has_plain_letters(s, table), "r.") + ") END)";
}

int32_t create_fulltext_index(Session& s, const TableName& table,
                              const GX_FULLTEXTINDEXINFO& index) {
  return s.alone([&] { return create(s, table, index); });
}

// By the name of the table, that of the index, or both.
int32_t delete_fulltext_index(Session& s, const TableName& table, const Text& index) {
  Statement row = ask_catalogue(
      s,
      "SELECT table_name FROM kob_fulltext WHERE (?1 = '' OR table_name = ?1) AND (?2 = '' OR "
      "index_name = ?2) AND ?1 || ?2 <> ''");
  if (!row.ok() || !row.bind(1, table).bind(2, index).step())
    return why_not_found(s, GXE_INDEX_NOT_FOUND);
  const std::u16string found = row.text(0);
  row.reset();
  return s.alone([&] { return drop_fulltext(s, found); });
}

const Commands kCommands = {
    {Command::TableCreateFulltextIndex, served<create_fulltext_index>},
    {Command::TableDeleteFulltextIndex, served<delete_fulltext_index>},
};

}  // namespace kob::store
