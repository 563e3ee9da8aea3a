/*
 * Takes apart the CREATE TABLE text that SQLite keeps of a table, edits single parts of it and
 * builds the table again from them. find_definition() reads the text from sqlite_schema and
 * divides it, with the columns first, in the order of columns_of(). with_type(), with_default(),
 * release_column() and release_key() change parts token by token and copy the rest as it stood.
 * make_table_anew() takes the outcome, creates the table, moves the rows and makes indexes and
 * triggers again. Columns are found by their place, so a list from columns_of() fits only as long
 * as no column is added to or taken from the parts.
 */
#include "own/tables/table_definition.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <ranges>

#include "own/database/stored_sql.h"
#include "own/tables/fulltext.h"
#include "own/tables/schema_changes.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// Divides at the commas of the outer bracket only: skip() passes an inner one whole, so
// DECIMAL(10, 2) stays together. "CREATE TABLE t (a INT, b TEXT) STRICT" gives the parts "a INT"
// and " b TEXT" and the end " STRICT".
TableDefinition parse(std::string_view sql) {
  TableDefinition result;
  Tokens token(sql);
  while (token && *token != "(") token.next();
  while (token && *token != ")") {
    const size_t start = token.end();
    token.next();
    while (token && *token != "," && *token != ")") token.skip();
    result.parts.emplace_back(sql.substr(start, token.begin() - start));
  }
  if (token) result.end = sql.substr(token.end());
  return result;
}

// A type may have several words, as DOUBLE PRECISION has, so it ends only where one of these
// begins.
bool begins_constraint(const Tokens& token) {
  constexpr const char* kWords[] = {"CONSTRAINT", "PRIMARY",   "NOT",     "NULL",
                                    "UNIQUE",     "CHECK",     "DEFAULT", "COLLATE",
                                    "REFERENCES", "GENERATED", "AS"};
  return std::ranges::any_of(kWords, [&](const char* word) { return token.is(word); });
}

// What goes with a table that is dropped, as the statements that make it again.
std::vector<std::string> indexes_and_triggers(Session& s, std::u16string_view table) {
  std::vector<std::string> sql;
  // Indexes that SQLite makes for UNIQUE and PRIMARY KEY have no sql: CREATE TABLE brings them
  // back by itself. Ordered by type, indexes come before triggers.
  Statement row = s.database.prepare(
      "SELECT sql FROM sqlite_schema WHERE tbl_name = ? COLLATE NOCASE AND sql IS NOT NULL AND "
      "type IN ('index', 'trigger') ORDER BY type");
  row.bind(1, table);
  while (row.step()) sql.push_back(to_utf8(row.text(0)));
  return sql;
}

// A table is replaced by another with its name. References to it hold all the same: foreign keys
// must not see the rows go, and other tables, views and triggers not that the name is missing.
class Replacement {
 public:
  explicit Replacement(Session& s) : database_(s.database.get()) {
    // With -1 nothing is changed, only the present setting is told. The destructor puts it back,
    // also when an exception ends the work.
    sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FKEY, -1, &foreign_keys_);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_LEGACY_ALTER_TABLE, -1, &legacy_alter_);
    set(0, 1);
  }
  ~Replacement() { set(foreign_keys_, legacy_alter_); }
  Replacement(const Replacement&) = delete;

 private:
  // With foreign keys on, DROP TABLE deletes the rows first, and ON DELETE CASCADE would take
  // those of other tables along. The legacy ALTER TABLE leaves the texts of views and triggers
  // alone.
  void set(int foreign_keys, int legacy_alter) {
    sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FKEY, foreign_keys, nullptr);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_LEGACY_ALTER_TABLE, legacy_alter, nullptr);
  }
  sqlite3* const database_;
  int foreign_keys_ = 1, legacy_alter_ = 0;
};

// A name in any of the quotes that SQLite knows.
std::u16string name_in(std::string_view token) {
  const char first = token.empty() ? ' ' : token[0];
  if (first != '"' && first != '\'' && first != '`' && first != '[') return from_utf8(token);
  std::string name;
  // Runs from behind the opening quote to before the closing one: "a""b" gives a"b. Square
  // brackets know no doubling.
  for (size_t i = 1; i + 1 < token.size(); ++i) {
    name += token[i];
    if (first != '[' && token[i] == first) ++i;  // a doubled quote
  }
  return from_utf8(name);
}

// Was the text divided as SQLite divides it? Whatever is done to a column by its place would else
// hit another one, or none.
bool has_columns(const TableDefinition& definition, const std::vector<ColumnOfTable>& columns) {
  if (definition.parts.size() < columns.size()) return false;
  return std::ranges::equal(columns, definition.parts | std::views::take(columns.size()),
                            [](const ColumnOfTable& column, const std::string& part) {
                              return name_in(*Tokens(part)) == column.name;
                            });
}

}  // namespace

// After success there are at least as many parts as columns, and in the same order;
// release_column() and release_key() count on that when they go by place. If the last check fails,
// `definition` is filled already, but its places mean nothing.
int32_t find_definition(Session& s, std::u16string_view table, TableDefinition* definition) {
  Statement row = s.database.prepare(
      "SELECT sql, type = 'view' FROM sqlite_schema WHERE type IN ('table', 'view') AND name = ? "
      "COLLATE NOCASE");
  if (!row.bind(1, table).step()) return GXE_TABLE_NOT_FOUND;
  if (row.number(1)) return GXE_NOT_ON_A_VIEW;
  const std::string sql = to_utf8(row.text(0));
  if (sql.starts_with("CREATE VIRTUAL")) return GXE_DBMS_UNSUPPORTED;
  *definition = parse(sql);
  if (has_columns(*definition, columns_of(s, table))) return GXE_SUCCESS;
  return s.error(GXE_DBMS_ERROR, SQLITE_CORRUPT,
                 u"the columns can't be found in the text of table " + std::u16string(table));
}

std::vector<ColumnOfTable> columns_of(Session& s, std::u16string_view table) {
  std::vector<ColumnOfTable> columns;
  // Unlike table_info, table_xinfo also lists computed columns. They have a part in the text, too,
  // and without them the places would shift. pk counts from 1 within the key and is 0 outside it.
  Statement row =
      s.database.prepare("SELECT name, pk, hidden, \"notnull\" FROM pragma_table_xinfo(?)");
  row.bind(1, table);
  while (row.step()) {
    // Where the table counts ids no row is without one, though a NULL may ask for the next.
    const bool is_not_null = row.number(3) || s.database.key_column(table, row.text(0)).counts;
    columns.push_back({row.text(0), row.number(1) > 0, row.number(2) > 0, is_not_null});
  }
  return columns;
}

std::vector<std::u16string> names_of_columns(Session& s, std::u16string_view table) {
  return s.names_of_columns.get(s, table, [&] {
    std::vector<std::u16string> names;
    Statement row = s.database.prepare("SELECT name FROM pragma_table_xinfo(?)");
    row.bind(1, table);
    while (row.step()) names.push_back(row.text(0));
    return names;
  });
}

std::optional<std::u16string> declaration_in(Session& s, std::u16string_view table,
                                             std::u16string_view column) {
  // A column declared without a type gives an empty text. An unknown one gives nothing, and so
  // does a computed one, which table_info leaves out.
  Statement row =
      s.database.prepare("SELECT type FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE");
  return row.bind(1, table).bind(2, column).step() ? std::optional(row.text(0)) : std::nullopt;
}

// Writes the name, the type and then each constraint that may stay. "a INT NOT NULL DEFAULT 1"
// with the type TEXT becomes "a TEXT DEFAULT 1" if nulls are allowed. If not, it keeps its NOT
// NULL, and one is added at the end only where there was none.
std::string with_type(std::string_view column, const std::optional<std::string>& type,
                      bool allows_nulls) {
  Tokens token(column);
  std::string result = std::string(*token) + " ";
  token.next();
  // Their collation belongs to the type (columns.cpp).
  const bool had_uuids = type && token.is("uuid");
  const size_t type_begin = token ? token.begin() : column.size();
  while (token && !begins_constraint(token)) token.skip();
  const size_t type_end = token ? token.begin() : column.size();
  result += type.value_or(std::string(column.substr(type_begin, type_end - type_begin))) + " ";
  bool is_not_null = false;
  while (token) {
    const size_t start = token.begin();
    if (token.is("NOT")) {
      token.skip();
      token.skip();
      // Passes all three tokens, ON, CONFLICT and the action, or none: only the first is tested.
      for (int i = 0; i < 3 && (i || token.is("ON")); ++i) token.skip();  // ON CONFLICT ...
      is_not_null = !allows_nulls;
      // Goes on without the copy below, which is how the constraint gets lost.
      if (allows_nulls) continue;
    } else if (had_uuids && token.is("COLLATE")) {
      token.skip();
      token.skip();
      continue;
    } else {
      token.skip();
    }
    result += column.substr(start, (token ? token.begin() : column.size()) - start);
  }
  return result + (allows_nulls || is_not_null ? "" : " NOT NULL");
}

namespace {

// The text without the tokens from where `begins` says yes to where `end` leaves them.
template <class Begins, class End>
std::string without(std::string_view text, Begins&& begins, End&& end) {
  // `end` has to move the token on, or the loop would never finish. Where it stops, `begins` is
  // asked again, so two such places in a row both go.
  std::string rest;
  size_t copied = 0;
  for (Tokens token(text); token;) {
    if (!begins(token)) {
      token.skip();
      continue;
    }
    rest += text.substr(copied, token.begin() - copied);
    end(token);
    copied = token ? token.begin() : text.size();
  }
  return rest + std::string(text.substr(copied));
}

std::string without_unique(std::string_view column) {
  return without(
      column, [](const Tokens& token) { return token.is("UNIQUE"); },
      [](Tokens& token) {
        token.skip();
        for (int i = 0; i < 3 && (i || token.is("ON")); ++i) token.skip();  // ON CONFLICT ...
      });
}

// UNIQUE (a), perhaps with a name before it.
bool is_unique_alone(std::string_view constraint, std::u16string_view column) {
  Tokens token(constraint);
  if (token.is("CONSTRAINT")) {
    token.next();
    token.next();
  }
  if (!token || !token.is("UNIQUE")) return false;
  token.next();
  token.next();
  // UNIQUE (a DESC) counts as well, since the loop passes what follows the name. UNIQUE (a, b)
  // does not: the loop stops at the comma.
  const bool is_it = token && is_same_name(name_in(*token), column);
  while (token && *token != ")" && *token != ",") token.next();
  return is_it && token && *token == ")";
}

// "PRIMARY KEY" as "UNIQUE", which takes an order only behind all columns.
std::string with_unique(std::string_view part) {
  std::string result;
  size_t copied = 0;
  // "a INTEGER PRIMARY KEY DESC NOT NULL" becomes "a INTEGER UNIQUE NOT NULL". Only an order right
  // behind KEY is dropped, so PRIMARY KEY (a DESC) turns into UNIQUE (a DESC).
  for (Tokens token(part); token; token.skip()) {
    if (!token.is("PRIMARY")) continue;
    result += std::string(part.substr(copied, token.begin() - copied)) + "UNIQUE";
    token.next();
    copied = token.end();
    token.next();
    if (!token) break;
    if (token.is("ASC") || token.is("DESC")) copied = token.end();
  }
  return result + std::string(part.substr(copied));
}

}  // namespace

// A sign is a token of its own and goes with its number: "a INT DEFAULT -1 NOT NULL" with "
// DEFAULT 2" becomes "a INT NOT NULL DEFAULT 2". `value` is put at the very end, so it has to
// bring its leading blank.
std::string with_default(std::string_view column, const std::string& value) {
  return without(
             column, [](const Tokens& token) { return token.is("DEFAULT"); },
             [](Tokens& token) {
               token.next();
               if (token && (*token == "-" || *token == "+")) token.next();
               token.skip();
             }) +
         value;
}

void release_column(TableDefinition* definition, const std::vector<ColumnOfTable>& columns,
                    std::u16string_view name) {
  std::vector<std::string>& parts = definition->parts;
  const int place = place_of(columns, name);
  if (place >= 0) parts[place] = without_unique(parts[place]);
  // The constraints begin at columns.size(). One over several columns stays, even if this column
  // is among them.
  parts.erase(
      std::remove_if(parts.begin() + static_cast<ptrdiff_t>(columns.size()), parts.end(),
                     [name](const std::string& part) { return is_unique_alone(part, name); }),
      parts.end());
}

// UNIQUE allows NULLs, so NOT NULL is written out where the key implied it: "a INTEGER PRIMARY
// KEY" in a table that counts ids becomes "a INTEGER UNIQUE NOT NULL". All parts are searched, as
// a key may stand at its column or behind all of them.
void release_key(TableDefinition* definition, const std::vector<ColumnOfTable>& columns) {
  std::vector<std::string>& parts = definition->parts;
  for (size_t i = 0; i < columns.size(); ++i)  // in a STRICT table the key alone says NOT NULL
    if (columns[i].is_key && columns[i].is_not_null) parts[i] = with_type(parts[i], {}, false);
  std::ranges::transform(parts, parts.begin(), with_unique);
}

std::string expression_of(std::string_view column) {
  for (Tokens token(column); token; token.skip()) {
    if (!token.is("AS")) continue;
    token.next();
    const size_t start = token.end();
    token.skip();
    // In "c AS (a * (b + 1)) STORED" this ends before STORED. The last bracket in it closes the
    // expression, which is "a * (b + 1)".
    const std::string_view rest = column.substr(0, token ? token.begin() : column.size());
    return std::string(column.substr(start, rest.rfind(')') - start));
  }
  return "";
}

// Only a name with PRIMARY right behind it counts; those of other constraints are passed over.
std::u16string name_of_key(const TableDefinition& definition) {
  for (const std::string& part : definition.parts)
    for (Tokens token(part); token; token.skip()) {
      if (!token.is("CONSTRAINT")) continue;
      token.next();
      const std::string_view name = *token;
      token.next();
      if (token && token.is("PRIMARY")) return name_in(name);
    }
  return u"";
}

std::string query_of_view(std::string_view sql) {
  // Column names in brackets before the AS are passed whole. A text without AS comes back
  // unchanged.
  Tokens token(sql);
  while (token && !token.is("AS")) token.skip();
  if (token) token.next();
  return std::string(token ? sql.substr(token.begin()) : sql);
}

// `to` and `from` are lists that match one by one, such as "a, b" and "a, upper(b)"; they matter
// only if there are rows. The first failure skips the steps behind it and is returned.
int32_t make_table_anew(Session& s, std::u16string_view table, const TableDefinition& definition,
                        const std::string& to, const std::string& from) {
  if (versioned_table(s, table)) return GXE_NOT_ON_MULTIVERSION;  // its changes would not follow
  const std::string old = quoted(table), drop = "DROP TABLE " + old;
  // To rename a table SQLite reads all others, too. One without rows can have its name at once.
  const bool has_rows = s.database.prepare("SELECT 1 FROM " + old + " LIMIT 1").step();
  // With rows, the new table stands beside the old one until they are copied. Without, the old one
  // goes first and leaves its name free.
  const std::string made = has_rows ? "\"kob_new_table\"" : old;
  // Has to be read before the drop, which takes indexes and triggers out of sqlite_schema along
  // with the table.
  const std::vector<std::string> rest = indexes_and_triggers(s, table);
  std::string body;
  for (const std::string& part : definition.parts) add_to(body, part, ",");
  const Replacement replacement(s);
  int32_t status = has_rows ? GXE_SUCCESS : s.run(drop.c_str());
  if (!status)
    status = run_stored(s, {"CREATE TABLE " + made + " (" + body + "\n)" + definition.end});
  if (has_rows) {
    const std::string copy = "INSERT INTO " + made + " (" + to + ") SELECT " + from + "; " + drop,
                      rename = "ALTER TABLE " + made + " RENAME TO " + old;
    if (!status) status = s.run(copy.c_str());
    if (!status) status = past_refusals(s, [&] { return s.run(rename.c_str()); });
  }
  // Not before this point: the drop has freed their names, the table has the name that their texts
  // use, and no trigger fires for the copied rows.
  if (!status) status = run_stored(s, rest);
  return status ? status : fill_fulltext(s, table);
}

}  // namespace kob::store
