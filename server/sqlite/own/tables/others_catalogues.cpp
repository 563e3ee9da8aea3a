/*
 * Keeps the catalogues, spatial index tables and triggers of GeoPackages and SpatiaLite in step
 * when a table or column is renamed or dropped. An OthersNames has to be made before the change,
 * as it notes the names, root pages and columns that the catalogues know. Its follow() runs after
 * the change, compares these with the present schema, and renames or deletes what belongs to them.
 * The free functions ask the same catalogues about one table or column, and fit new columns and
 * triggers to them.
 */
#include "own/tables/others_catalogues.h"

#include <algorithm>
#include <utility>

#include "base/system/wide_string.h"
#include "own/database/stored_sql.h"
#include "own/tables/schema_changes.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

using Names = std::pair<std::u16string, std::u16string>;  // before and now

// Fields with the name of a table, and with that of one of its columns. Other tables than these may
// be anybody's.
constexpr struct {
  // The first is a pattern for LIKE, so one catalogue may fit several entries. An entry counts
  // only if the catalogue has the field for the table; the one for the column may be missing.
  const char *catalogues, *table, *column;
} kFields[] = {{"gpkg%", "table_name", "column_name"},
               {"gpkg%", "base_table_name", "base_primary_column"},
               {"gpkg%", "related_table_name", "related_primary_column"},
               {"gpkg%", "mapping_table_name", ""},
               {"%geometry_columns%", "f_table_name", "f_geometry_column"},
               {"%geometry_columns%", "f_table_name", "column_name"},
               {"views_geometry_columns%", "view_name", "view_geometry"},
               {"layer_styles", "f_table_name", "f_geometry_column"}};  // of QGIS

// The first of these is there when any is.
constexpr struct {
  const char16_t* catalogue;
  const char* table;
} kTables[] = {{u"gpkg_contents", "table_name"},
               {u"geometry_columns", "f_table_name"},
               {u"views_geometry_columns", "view_name"}};

// Holds what it says. A view or a computed column would run whatever its maker wants, with each
// table that is looked at.
constexpr char kIsPlain[] =
    "t.type = 'table' AND t.rootpage > 0 AND NOT EXISTS (SELECT 1 FROM pragma_table_xinfo(t.name) "
    "WHERE hidden > 1)";

// The name t has to stay, as kIsPlain refers to it. Views, virtual tables, whose root page is 0,
// and tables with generated columns count as missing.
bool has_catalogue(Session& s, std::u16string_view name) {
  Statement row = s.database.prepare(
      std::string("SELECT 1 FROM sqlite_schema t WHERE name = ? COLLATE NOCASE AND ") + kIsPlain);
  return row.ok() && row.bind(1, name).step();
}

// One catalogue gives several of these when it has several pairs of fields, and each is then
// updated by itself.
struct Fields {
  std::string catalogue, table, column;  // in quotes; without a column when it has none
  bool has_small_letters;                // SpatiaLite takes no others
};

std::vector<Fields> all_fields(Session& s) {
  std::vector<Fields> found;
  Statement row = s.database.prepare(
      std::string(
          "SELECT name, EXISTS (SELECT 1 FROM pragma_table_info(t.name) WHERE name = ?3), EXISTS "
          "(SELECT 1 FROM sqlite_schema WHERE name = 'geometry_columns_f_table_name_update') FROM "
          "sqlite_schema t WHERE name LIKE ?1 AND EXISTS (SELECT 1 FROM pragma_table_info(t.name) "
          "WHERE name = ?2) AND ") +
      kIsPlain);
  for (const auto& [catalogues, table, column] : kFields) {
    row.reset();
    row.bind(1, std::string_view(catalogues)).bind(2, std::string_view(table));
    row.bind(3, std::string_view(column));
    // The first letters tell the patterns apart: "gpkg%" and "layer_styles" never ask for small
    // letters. The others, which begin with "%" or "v", do so when SpatiaLite's trigger on
    // geometry_columns is there.
    while (row.step())
      found.push_back({quoted(row.text(0)), table, row.number(1) ? column : "",
                       catalogues[0] != 'g' && catalogues[0] != 'l' && row.number(2)});
  }
  return found;
}

template <class... Values>
int32_t change(Session& s, const std::string& sql, const Values&... values) {
  Statement statement = s.database.prepare(sql);
  if (!statement.ok()) return s.dbms_error();
  // The values go to ?1, ?2 and so on in the order given, so the SQL may use one of them twice.
  int place = 0;
  (statement.bind(++place, std::u16string_view(values)), ...);
  return statement.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t rename_entries(Session& s, const Names& table) {
  for (const Fields& in : all_fields(s))
    if (int32_t status = change(s,
                                "UPDATE " + in.catalogue + " SET " + in.table + " = " +
                                    (in.has_small_letters ? "lower(?2)" : "?2") + " WHERE " +
                                    in.table + " = ?1 COLLATE NOCASE",
                                table.first, table.second))
      return status;
  // The loop has already put the new name into table_name, so the row is found by ?2 while its
  // identifier is still compared with the old name.
  if (!has_catalogue(s, u"gpkg_contents")) return GXE_SUCCESS;
  // What people are shown is the name, too, unless somebody has chosen another text.
  return change(s,
                "UPDATE gpkg_contents SET identifier = ?2 WHERE table_name = ?2 AND identifier = "
                "?1 COLLATE NOCASE",
                table.first, table.second);
}

// Expects the table's present name: after a renaming, rename_entries has to run first, or no row
// is found.
int32_t rename_column_entries(Session& s, const std::u16string& table, const Names& column) {
  for (const Fields& in : all_fields(s)) {
    if (in.column.empty()) continue;
    if (int32_t status =
            change(s,
                   "UPDATE " + in.catalogue + " SET " + in.column + " = " +
                       (in.has_small_letters ? "lower(?3)" : "?3") + " WHERE " + in.table +
                       " = ?1 COLLATE NOCASE AND " + in.column + " = ?2 COLLATE NOCASE",
                   table, column.first, column.second))
      return status;
  }
  return GXE_SUCCESS;
}

// Those of the whole table, or of one of its columns.
int32_t drop_entries(Session& s, const std::u16string& table, const std::u16string& column = {}) {
  for (const Fields& in : all_fields(s)) {
    // When only a column goes, entries that name just the table have to stay.
    if (!column.empty() && in.column.empty()) continue;
    const std::string where = column.empty() ? "" : " AND " + in.column + " = ?2 COLLATE NOCASE";
    const std::string sql =
        "DELETE FROM " + in.catalogue + " WHERE " + in.table + " = ?1 COLLATE NOCASE" + where;
    // ?2 is in the SQL only when there is a column, so a second value is bound only then.
    if (int32_t status = column.empty() ? change(s, sql, table) : change(s, sql, table, column))
      return status;
  }
  return GXE_SUCCESS;
}

// --- Spatial indexes and triggers ---------------------------------------------------------------

// Before "_table_column": tables, and triggers of SpatiaLite. Those of a GeoPackage go on behind
// it.
constexpr const char16_t* kIndexes[] = {u"rtree", u"idx", u"cache"};
constexpr const char16_t* kTriggers[] = {u"ggi", u"ggu", u"gii", u"giu", u"gid", u"gci",
                                         u"gcu", u"gcd", u"tmi", u"tmu", u"tmd"};

// "idx", "roads" and "geom" give "idx_roads_geom". An empty prefix gives "_roads_geom", the part
// that all these names share.
std::u16string part_of(std::u16string_view prefix, std::u16string_view table,
                       std::u16string_view column) {
  return std::u16string(prefix).append(u"_").append(table).append(u"_").append(column);
}

// The SQL is the text that SQLite stores, from which with_texts makes the new trigger.
struct Trigger {
  std::u16string name;
  std::string sql;
};
// After a renaming the two tables differ: SQLite already lists the trigger under the new table,
// but the trigger's own name still holds the old one.
std::vector<Trigger> triggers_of_column(Session& s, std::u16string_view table,
                                        std::u16string_view on_table, std::u16string_view column) {
  std::vector<Trigger> found;
  // The last underscore keeps columns apart: "rtree_roads_geom_" fits "rtree_roads_geom_insert"
  // but not "rtree_roads_geometry_insert", which belongs to the column "geometry".
  const std::u16string in_package = part_of(u"rtree", table, column) + u"_";
  Statement row = s.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE");
  row.bind(1, on_table);
  while (row.step()) {
    const std::u16string name = row.text(0);
    const bool is_part = is_same_name(name.substr(0, in_package.size()), in_package) ||
                         std::ranges::any_of(kTriggers, [&](const char16_t* prefix) {
                           return is_same_name(name, part_of(prefix, table, column));
                         });
    if (is_part) found.push_back({name, to_utf8(row.text(1))});
  }
  return found;
}

std::string text_in_sql(std::u16string_view text) {
  std::string sql = "'";
  // A quote is doubled: O'Hara becomes 'O''Hara'. Going byte by byte can't split a letter, as this
  // byte is never part of a longer one in UTF-8.
  for (const char letter : to_utf8(text)) sql.append(letter == '\'' ? 2 : 1, letter);
  return sql + "'";
}

// A trigger gets another name by being made anew. SQLite has changed names in it, but no texts.
std::string with_texts(const Trigger& trigger, const std::u16string& name,
                       const std::vector<std::pair<std::string, std::string>>& texts) {
  // All up to the old name is replaced by a new beginning. What stands behind the name is copied,
  // except for the texts that change.
  Tokens token(trigger.sql);
  while (token && !token.is("TRIGGER")) token.next();
  token.next();
  std::string made = "CREATE TRIGGER " + quoted(name);
  size_t copied = token.end();
  // The table and its column may have one name.
  bool is_column = false;
  for (; token; token.next()) {
    if (token.is("f_geometry_column")) is_column = true;
    if (token.is("f_table_name")) is_column = false;
    // The first pair has to be the table's. Behind f_geometry_column it is passed over: if table
    // and column are both 'geom', the text there gets the column's new name, and the one behind
    // f_table_name the table's.
    for (size_t i = is_column ? 1 : 0; i < texts.size(); ++i) {
      if (!is_same_word(*token, texts[i].first)) continue;
      made.append(trigger.sql, copied, token.begin() - copied).append(texts[i].second);
      // Copying goes on behind the replaced text. Whatever lies between two replacements is taken
      // over as it was, with its spaces and comments.
      copied = token.end();
      break;
    }
  }
  return made.append(trigger.sql, copied);
}

// All old triggers go before the first new one is made, since a new one may have the name of an
// old one. With an empty second list they are only dropped.
int32_t make_anew(Session& s, const std::vector<Trigger>& before,
                  const std::vector<std::string>& after) {
  std::string drop;
  for (const Trigger& trigger : before) drop += "DROP TRIGGER " + quoted(trigger.name) + ";";
  const int32_t status = s.run(drop.c_str());
  return status ? status : run_stored(s, after);
}

int32_t rename_counts(Session& s, const Names& table) {
  std::vector<Trigger> before;
  std::vector<std::string> after;
  Statement row = s.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND name IN "
      "('trigger_insert_feature_count_' || ?1, 'trigger_delete_feature_count_' || ?1)");
  row.bind(1, table.first);
  while (row.step()) {
    before.push_back({row.text(0), to_utf8(row.text(1))});
    const std::u16string& name = before.back().name;
    // The old table's name is cut off the end and the new one put there:
    // "trigger_insert_feature_count_roads" becomes "trigger_insert_feature_count_streets".
    after.push_back(with_texts(before.back(),
                               name.substr(0, name.size() - table.first.size()) + table.second,
                               {{text_in_sql(table.first), text_in_sql(table.second)}}));
  }
  // Ends the reading of the schema before the triggers in it are changed.
  row.reset();
  return make_anew(s, before, after);
}

int32_t rename_parts(Session& s, const Names& table, const Names& column) {
  const std::u16string from = part_of(u"", table.first, column.first),
                       to = part_of(u"", table.second, column.second);
  if (from == to) return GXE_SUCCESS;
  // with_texts relies on this order: the table comes first, then the column. Longer texts with
  // both names follow below.
  std::vector<std::pair<std::string, std::string>> texts = {
      {text_in_sql(table.first), text_in_sql(table.second)},
      {text_in_sql(column.first), text_in_sql(column.second)}};
  for (const std::u16string prefix : kIndexes) {
    // Added even when there is no such index, as a trigger may still hold its name as a text.
    texts.emplace_back(text_in_sql(prefix + from), text_in_sql(prefix + to));
    if (!exists(s, prefix + from)) continue;
    const std::string rename =
        "ALTER TABLE " + quoted(prefix + from) + " RENAME TO " + quoted(prefix + to);
    if (int32_t status = past_refusals(s, [&] { return s.run(rename.c_str()); })) return status;
  }
  constexpr char16_t kComplaint[] =
      u" violates Geometry constraint [geom-type or SRID not allowed]";
  texts.emplace_back(text_in_sql(table.first + u"." + column.first + kComplaint),
                     text_in_sql(table.second + u"." + column.second + kComplaint));
  // Read only after the indexes have their new names, so that the stored SQL already has what
  // SQLite changed in it. Making triggers from an earlier text would bring the old names back.
  const std::vector<Trigger> before =
      triggers_of_column(s, table.first, table.second, column.first);
  std::vector<std::string> after;
  for (const Trigger& trigger : before) {
    // No prefix has an underscore, so the first one ends it. In "rtree_roads_geom_insert" it is at
    // 5, and "_roads_geom" has 11 letters: the first 5, "_streets_geom" and all from 16 on make
    // "rtree_streets_geom_insert".
    const size_t place = trigger.name.find(u'_');
    after.push_back(with_texts(
        trigger, trigger.name.substr(0, place) + to + trigger.name.substr(place + from.size()),
        texts));
  }
  return make_anew(s, before, after);
}

int32_t drop_indexes(Session& s, const std::u16string& table, const std::u16string& column) {
  for (const char16_t* prefix : kIndexes)
    if (const std::u16string index = part_of(prefix, table, column); exists(s, index))
      if (int32_t status = s.run(("DROP TABLE " + quoted(index)).c_str())) return status;
  return GXE_SUCCESS;
}

// "SELECT name ..." of all tables that these catalogues have; empty without any.
std::string named_tables(Session& s) {
  // With the first two catalogues this gives "SELECT table_name ... UNION SELECT f_table_name
  // ...". It is put in brackets behind IN, so callers that can't do with an empty list check for
  // that first.
  std::string sql;
  for (const auto& [catalogue, table] : kTables)
    if (has_catalogue(s, catalogue))
      sql += (sql.empty() ? "SELECT " : " UNION SELECT ") + std::string(table) +
             " COLLATE NOCASE FROM " + quoted(catalogue);
  return sql;
}

bool has_name(const std::vector<std::u16string>& names, const std::u16string& wanted) {
  return std::ranges::any_of(
      names, [&](const std::u16string& name) { return is_same_name(name, wanted); });
}

}  // namespace

OthersNames::OthersNames(Session& s) {
  const std::string named = named_tables(s);
  if (named.empty()) return;
  // Virtual tables are left out, as their root page is 0. A view has 0 as well, but is let in by
  // its type.
  Statement row = s.database.prepare(
      "SELECT name, rootpage FROM sqlite_schema WHERE (type = 'table' AND rootpage > 0 OR type = "
      "'view') AND name COLLATE NOCASE IN (" +
      named + ")");
  while (row.step()) tables_.push_back({row.text(0), row.number(1), {}});
  // Their order matters: follow_columns finds a renamed column by its place.
  for (Table& table : tables_) table.columns = names_of_columns(s, table.name);
}

namespace {

// The name that a table has now; empty when it has gone. Another one may have moved to the page of
// one that was dropped.
std::u16string present_name(Session& s, const std::u16string& table, int64_t page) {
  // A table that still has its old name comes first. Otherwise the one on the old page is taken,
  // unless the catalogues already name it, for then it is another of their tables. Views have page
  // 0 and are found by name only.
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type IN ('table', 'view') AND (name = ?1 OR rootpage = "
      "?2 AND ?2 > 0 AND name COLLATE NOCASE NOT IN (" +
      named_tables(s) + ")) ORDER BY name <> ?1");
  return row.bind(1, table).bind(2, page).step() ? row.text(0) : u"";
}

int32_t forget_table(Session& s, const std::u16string& table,
                     const std::vector<std::u16string>& columns) {
  int32_t status = drop_entries(s, table);
  // The table can't be asked for its columns any more, so those noted before the change are used.
  // The first failure stops the rest.
  for (const std::u16string& column : columns)
    if (!status) status = drop_indexes(s, table, column);
  return status;
}

int32_t follow_column(Session& s, const Names& table, const Names& column) {
  const int32_t status =
      column.first == column.second ? GXE_SUCCESS : rename_column_entries(s, table.second, column);
  // Needed even when the column keeps its name, because the names of indexes and triggers hold the
  // table's, too.
  return status ? status : rename_parts(s, table, column);
}

// `before`: the columns that the table had. One that has lost a column has renamed none.
int32_t follow_columns(Session& s, const Names& table, const std::vector<std::u16string>& before) {
  const std::vector<std::u16string> present = names_of_columns(s, table.second);
  // With {id, geom, name} before and {id, shape, name} now, the second place tells that geom
  // became shape. With {id, name} now, places have shifted: columns are looked up by name, and
  // geom counts as dropped. If none was lost, there are at least as many as before, so present[i]
  // exists.
  const bool has_lost_some = present.size() < before.size();
  int32_t status = GXE_SUCCESS;
  for (size_t i = 0; i < before.size() && !status; ++i) {
    const std::u16string& column = before[i];
    if (!has_lost_some || has_name(present, column)) {
      status = follow_column(s, table, {column, has_lost_some ? column : present[i]});
    } else {
      status = drop_entries(s, table.second, column);
      if (!status) status = drop_indexes(s, table.second, column);
    }
  }
  return status;
}

}  // namespace

int32_t OthersNames::follow(Session& s) const {
  if (tables_.empty()) return GXE_SUCCESS;
  // The entries of a table point to each other.
  if (int32_t status = s.run("PRAGMA defer_foreign_keys = ON")) return status;
  for (const Table& table : tables_) {
    const Names name = {table.name, present_name(s, table.name, table.page)};
    int32_t status = GXE_SUCCESS;
    if (name.second.empty()) {
      status = forget_table(s, table.name, table.columns);
    } else {
      // The entries come first, as follow_columns looks for them under the new name.
      if (name.first != name.second) status = rename_entries(s, name);
      if (!status && name.first != name.second) status = rename_counts(s, name);
      if (!status) status = follow_columns(s, name, table.columns);
    }
    if (status) return status;
  }
  return GXE_SUCCESS;
}

// A schema that can't be read counts as no such file. Unlike has_catalogue, this goes by the name
// and type alone.
bool is_file_of_others(Session& s, std::string_view schema) {
  Statement catalogue = s.database.prepare("SELECT 1 FROM " + quoted(from_utf8(schema)) +
                                           ".sqlite_schema WHERE type = 'table' AND name COLLATE "
                                           "NOCASE IN ('gpkg_contents', 'geometry_columns')");
  return catalogue.ok() && catalogue.step();
}

bool is_named_by_others(Session& s, std::u16string_view table) {
  const std::string named = named_tables(s);
  if (named.empty()) return false;
  Statement row = s.database.prepare("SELECT 1 WHERE ? COLLATE NOCASE IN (" + named + ")");
  return row.ok() && row.bind(1, table).step();
}

std::string in_words_of_others(Session& s, std::u16string_view table,
                               const std::string& declaration) {
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {{"int16", "SMALLINT"},
                                                                      {"int32", "MEDIUMINT"},
                                                                      {"double", "DOUBLE"},
                                                                      {"varchar", "TEXT"},
                                                                      {"geometry", "BLOB"}};
  // Without a blank or bracket the whole declaration is the word. "int32(10) NOT NULL" gives
  // "int32" and becomes "MEDIUMINT NOT NULL"; "varchar(50)" becomes "TEXT(50)".
  const size_t end = std::min(declaration.find_first_of(" ("), declaration.size());
  const auto* word = std::ranges::find(kWords, std::string_view(declaration).substr(0, end),
                                       &std::pair<std::string_view, std::string_view>::first);
  // The word is looked up first, so the catalogues are read only for a type that would change.
  if (word == std::end(kWords) || !is_named_by_others(s, table)) return declaration;
  // Of these only texts have a size.
  const bool has_digits = declaration[end] == '(' && word->second != "TEXT";
  return std::string(word->second) +
         declaration.substr(has_digits ? declaration.find(')') + 1 : end);
}

bool has_foreign_geometries(Session& s, std::u16string_view table, std::u16string_view column) {
  constexpr struct {
    const char16_t* name;
    const char *table, *column;
  } kCatalogues[] = {{u"gpkg_geometry_columns", "table_name", "column_name"},
                     {u"geometry_columns", "f_table_name", "f_geometry_column"}};
  for (const auto& catalogue : kCatalogues) {
    if (!has_catalogue(s, catalogue.name)) continue;
    Statement row =
        s.database.prepare("SELECT 1 FROM " + quoted(catalogue.name) + " WHERE " + catalogue.table +
                           " = ? COLLATE NOCASE AND " + catalogue.column + " = ? COLLATE NOCASE");
    // A column that the first catalogue lacks may still be in the second, so only a hit ends the
    // search.
    if (row.ok() && row.bind(1, table).bind(2, column).step()) return true;
  }
  return false;
}

// To be called while table and column still have the names that the catalogues know. Columns that
// these don't name keep their triggers.
int32_t drop_geometry_triggers(Session& s, std::u16string_view table, std::u16string_view column) {
  if (!has_foreign_geometries(s, table, column)) return GXE_SUCCESS;
  return make_anew(s, triggers_of_column(s, table, table, column), {});
}

}  // namespace kob::store
