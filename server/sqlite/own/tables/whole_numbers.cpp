/*
 * Finds how many bits clients get for a column of whole numbers, from its declaration, its ids and
 * some of its rows. type_of_column sends columns whose words say nothing to type_of_values, and
 * short integers to type_of_numbers, which asks known_types about the whole table. Both ways keep
 * their answers in s.numbers, and forget_old_types has to run before each look there.
 * settle_numbers goes the other way: it reads the rows and writes the types they need into the
 * table's own text.
 */
#include "own/tables/whole_numbers.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/system/wide_string.h"
#include "own/database/columns.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/tables/others_catalogues.h"
#include "own/tables/row_id_column.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/numbers.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/noted_before.h"
#include "server/store/tables/columns_of_table.h"

namespace kob::store {

// What the rows of one table tell of its integer columns. A column without an entry in `needed`
// keeps the type of its declaration.
struct NumberTypes {
  bool are_long = false;  // as the programs mean them to which the table belongs
  std::map<std::u16string, int32_t, std::less<>> needed;
};

namespace {

bool is_one_of(std::string_view declaration, std::initializer_list<std::string_view> names) {
  // Only the first word counts: "INT(11)" is INT, but "UNSIGNED INT" is not.
  const std::string_view name = declaration.substr(0, declaration.find_first_of(" ("));
  return std::ranges::any_of(names,
                             [&](std::string_view word) { return is_same_word(name, word); });
}

// The least type for each column, by its place, as far as these rows tell. Values that are no whole
// numbers fit none.
std::vector<int32_t> types_of_rows(Session& s, const std::vector<std::u16string>& columns,
                                   const std::string& rows) {
  std::string names, types;
  for (const std::u16string& column : columns) {
    const std::string name = quoted(column);
    add_to(names, name);
    // 5 asks for 16 bits, 40000 for 32 and 3000000000 for 64, while NULL, texts and fractions give
    // 0. max finds the longest only as long as the constants rise with the length.
    add_to(types, "max(CASE WHEN typeof(" + name + ") <> 'integer' THEN 0 WHEN " + name +
                      " BETWEEN -32768 AND 32767 THEN " + std::to_string(GX_INT16_TYPE) + " WHEN " +
                      name + " BETWEEN -2147483648 AND 2147483647 THEN " +
                      std::to_string(GX_INT32_TYPE) + " ELSE " + std::to_string(GX_INT64_TYPE) +
                      " END)");
  }
  std::vector<int32_t> found;
  if (columns.empty()) return found;
  // A LIMIT in `rows` has to stand in the inner SELECT. Behind the outer one it would limit the
  // single row of results, not the rows that are read.
  Statement row =
      s.database.prepare("SELECT " + types + " FROM (SELECT " + names + " FROM " + rows + ")");
  // When the SELECT fails the list stays empty, so callers must go by its size and not by that of
  // `columns`.
  if (row.ok() && row.step())
    for (size_t i = 0; i < columns.size(); ++i)
      found.push_back(static_cast<int32_t>(row.number(static_cast<int>(i))));
  return found;
}

// A mistake in SQL is one in the expression of a computed column, which may come from any program.
void forget_mistake(Session& s) {
  if (!s.database.has_failure()) return;
  Failure failure = s.database.take_failure();
  // Other failures are noted again, for callers that ask has_failure before they keep an answer.
  if (failure.kind() != SQLITE_ERROR) s.database.note(std::move(failure));
}

// Those that were written last are found at once. Virtual tables would sort all of their rows.
constexpr char kLastFirst[] = " ORDER BY rowid DESC";
bool has_last_rows(Session& s, std::u16string_view table) {
  // Views and virtual tables have no root page. A table WITHOUT ROWID has one, but ordering it by
  // rowid is a mistake in SQL, which forget_mistake drops.
  Statement stored =
      s.database.prepare("SELECT 1 FROM sqlite_schema WHERE name = ? AND rootpage > 0");
  return stored.bind(1, table).step();
}

// `which` limits the columns.
void add_types(Session& s, std::u16string_view table, const char* which, NumberTypes* types) {
  std::vector<std::u16string> columns;
  // The pattern also finds words like POINT. Their entries go unread, since type_of_numbers asks
  // may_grow first.
  Statement row = s.database.prepare(
      std::string("SELECT name FROM pragma_table_xinfo(?) WHERE type LIKE '%int%' AND ") + which);
  row.bind(1, table);
  while (row.step()) columns.push_back(row.text(0));
  const auto add = [&](const std::string& order) {
    const NotedBefore noted(s.database);
    const std::string rows = quoted(table) + order + " LIMIT 100";
    const std::vector<int32_t> found = types_of_rows(s, columns, rows);
    forget_mistake(s);
    for (size_t i = 0; i < found.size(); ++i) {
      int32_t& type = types->needed[columns[i]];
      // The two ends are joined: with 7 among the first rows and 5000000000 among the last, the
      // column needs 64 bits.
      type = std::max(type, found[i]);
    }
  };
  add("");
  if (has_last_rows(s, table)) add(kLastFirst);
}

void add_long_key(Session& s, std::u16string_view table, NumberTypes* types) {
  // The mark is sought in the text of the whole table, and i.pk then tells which column is the
  // key. So a marked key is long even in an empty table.
  Statement key = s.database.prepare(
      "SELECT i.name FROM sqlite_schema t, pragma_table_info(t.name) i WHERE t.name = ? COLLATE "
      "NOCASE AND instr(t.sql, ?) AND i.pk");
  if (key.bind(1, table).bind(2, std::string_view(kLongKey)).step())
    types->needed[key.text(0)] = GX_INT64_TYPE;
}

std::shared_ptr<const NumberTypes> types_in(Session& s, std::u16string_view table) {
  auto types = std::make_shared<NumberTypes>();
  types->are_long = is_named_by_others(s, table);
  add_types(s, table, "hidden = 0", types.get());
  // They are read apart from the others because one faulty expression fails the whole SELECT, and
  // the plain columns would lose their types with it.
  add_types(s, table, "hidden > 1", types.get());  // computed ones
  add_long_key(s, table, types.get());
  return types;
}

void forget_old_types(Session& s) {
  auto& known = s.numbers;
  // Rows may have changed by commits of others, by a new schema or by this session's own writes.
  // If any of the three numbers has moved, or the first can't be had, all answers go and the stamp
  // rises by one.
  const int64_t by_others = s.database.commits_of_others(), tables = s.database.version_of_tables();
  if (by_others < 0 || known.by_others != by_others || known.tables != tables ||
      known.by_sql != s.num_sql_writes)
    known = {by_others, tables, s.num_sql_writes, known.stamp + 1, {}, {}};
}

std::shared_ptr<const NumberTypes> known_types(Session& s, const std::u16string& table) {
  forget_old_types(s);
  auto& known = s.numbers;
  if (const auto found = known.types.find(table); found != known.types.end()) return found->second;
  auto types = types_in(s, table);
  // After a failure the answer may rest on too few rows. The caller gets it, but it must not last.
  if (!s.database.has_failure()) known.types.emplace(table, types);
  return types;
}

// The least type that holds the first values and the last ones as well as they are, or 0. Where
// there are more, whole numbers may become large.
int32_t type_of_values(Session& s, const Origin& origin) {
  forget_old_types(s);
  // The zero between the names keeps "ab" and "c" apart from "a" and "bc".
  const std::u16string name = origin.table + u'\0' + origin.column;
  auto& known = s.numbers.of_values;
  if (const auto found = known.find(name); found != known.end()) return found->second;
  int32_t type = 0;
  const auto has_more = [&](const std::string& order) {
    const NotedBefore noted(s.database);
    constexpr int kMost = 1000;
    // SQLite reads no photographs to tell what they are.
    const std::string column = quoted(origin.column);
    Statement row = s.database.prepare("SELECT CASE typeof(" + column +
                                       ") WHEN 'blob' THEN x'' WHEN 'text' THEN '' ELSE " + column +
                                       " END FROM " + quoted(origin.table) + order + " LIMIT " +
                                       std::to_string(kMost + 1));
    // Up to 1001 rows are read. The last of them is not judged; it only shows that there are more
    // than 1000.
    int count = 0;
    while (row.step() && ++count <= kMost) type = common_type(type, row.cell(0));
    forget_mistake(s);
    return count > kMost;
  };
  // An index would show the least ones first.
  if (has_more(" NOT INDEXED")) {
    if (has_last_rows(s, origin.table)) has_more(kLastFirst);
    // Rows between the two ends were not seen, and one may need 64 bits. Where 1000 rows or fewer
    // exist all were judged, and 32 bits stay.
    if (type == GX_INT32_TYPE) type = GX_INT64_TYPE;
  }
  if (!s.database.has_failure()) known.emplace(name, type);
  return type;
}

// "MONEY" and "NUMBER(10,2)", also as long as there are whole ones alone, or none.
bool takes_fractions(std::string_view declaration) {
  // The digits are read as those of a "numeric": "NUMBER(10,2)" becomes "numeric(10,2)" and has
  // two decimals. Without a parenthesis nothing is added to the word.
  const size_t digits = std::min(declaration.find('('), declaration.size());
  return is_one_of(declaration, {"MONEY", "SMALLMONEY", "CURRENCY"}) ||
         type_of("numeric" + std::string(declaration.substr(digits))).decimal_digits > 0;
}

}  // namespace

int64_t stamp_of_types(Session& s) {
  // Changes are noticed when somebody asks, so this call itself may raise the stamp.
  forget_old_types(s);
  return s.numbers.stamp;
}

DeclaredType type_of_column(Session& s, const Origin& origin, std::string_view declaration) {
  DeclaredType type = type_of(declaration);
  if (!origin) return type;
  if (!tells_type(declaration)) {
    int32_t found = type_of_values(s, origin);
    // A MONEY column with 5 and 7 alone, or with no rows at all, is still one of fractions.
    if ((!found || holds_whole_numbers(found)) && takes_fractions(declaration))
      found = GX_FLOAT64_TYPE;
    return found && found != GX_STRING_TYPE ? DeclaredType{found, 0} : type;
  }
  if (type.kob_type == GX_RASTER_TYPE) return {GX_INT32_TYPE, 0};
  if (type.kob_type != GX_INT16_TYPE && type.kob_type != GX_INT32_TYPE) return type;
  const RowIdColumn ids = row_id_column(s, origin.table);
  // The column of registered ids follows its registration before any row is looked at. The
  // comparison relies on the order of the GX_ROWID constants.
  type.kob_type = ids.is(origin.column) && ids.type >= GX_ROWID_ENGINE_64
                      ? GX_INT64_TYPE
                      : type_of_numbers(s, origin, declaration, type.kob_type);
  return type;
}

void take_type_of_values(Session& s, const Origin& origin, std::string_view declaration,
                         GX_COLUMN_DEF* column) {
  constexpr int32_t kOfUnknown = 65535;  // and of "text"
  // Columns of "text" have this size too, and tells_type leaves them as they are.
  if (column->size < kOfUnknown || tells_type(declaration)) return;
  const DeclaredType type = type_of_column(s, origin, declaration);
  column->kob_type = type.kob_type;
  column->size = type.size;
}

static bool may_be_long(std::string_view declaration) {
  return is_one_of(declaration, {"INT", "INTEGER"});
}
bool may_grow(std::string_view declaration) {
  return may_be_long(declaration) ||
         is_one_of(declaration, {"MEDIUMINT", "SMALLINT", "TINYINT", "INT2"});
}

int32_t type_of_numbers(Session& s, const Origin& origin, std::string_view declaration,
                        int32_t type) {
  if (!may_grow(declaration)) return type;
  const bool is_long = may_be_long(declaration);
  // Stands before known_types, which may have to read rows.
  if (is_long && has_long_ids(s, origin.table, origin.column)) return GX_INT64_TYPE;
  const auto types = known_types(s, origin.table);
  // Of registered ids the registration tells how long they are.
  if (is_long && types->are_long && !row_id_column(s, origin.table).is(origin.column))
    return GX_INT64_TYPE;
  const auto needed = types->needed.find(origin.column);
  // Rows can only lengthen a type: an INTEGER with nothing but small numbers keeps what it
  // declares.
  return needed == types->needed.end() ? type : std::max(type, needed->second);
}

bool declares_numbers(Session& s, std::u16string_view table, const GX_COLUMN_DEF& column) {
  const std::u16string_view name = view(column.column_name);
  const auto declared = declaration_in(s, table, name);
  if (!declared || s.database.key_column(table, name).is_key) return true;
  const std::string declaration = to_utf8(*declared);
  const bool is_unknown = !declaration.empty() && !tells_type(declaration);
  if (is_unknown || (may_grow(declaration) && !is_named_by_others(s, table))) return false;
  // An int64 whose words give something shorter has its length from elsewhere, so the words alone
  // don't tell it.
  return column.kob_type != GX_INT64_TYPE || type_of(declaration).kob_type == column.kob_type;
}

namespace {

// Other words for a table that holds the same by them. SQLite has no statement for that, and to
// make the table anew takes as long as it has rows.
int32_t change_text(Session& s, std::u16string_view table, const std::string& sql) {
  const int64_t version = s.database.version_of_tables();
  if (int32_t status = version < 0 ? s.dbms_error() : s.run("PRAGMA writable_schema = ON"))
    return status;
  Statement change = s.database.prepare(
      "UPDATE main.sqlite_schema SET sql = ? WHERE type = 'table' AND name = ? COLLATE NOCASE");
  int32_t status = change.bind(1, std::string_view(sql)).bind(2, table).run() ? 0 : s.dbms_error();
  change.reset();
  // Other connections read the texts again when this number changes, and this one by the RESET.
  const std::string next = "PRAGMA main.schema_version = " + std::to_string(version + 1);
  if (!status) status = s.run(next.c_str());
  // Runs after a failure as well, or the schema would stay writable for this connection. The first
  // failure is the one returned.
  const int32_t ended = s.run("PRAGMA writable_schema = RESET");
  return status ? status : ended;
}

}  // namespace

int32_t settle_numbers(Session& s, std::u16string_view table) {
  // Where others name the table, their programs know the words that it has.
  if (is_named_by_others(s, table) || versioned_table(s, table)) return GXE_SUCCESS;
  Statement row = s.database.prepare(
      "SELECT sql FROM main.sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE");
  // A copy is needed, because `words` point into this text until the edits are made, long after
  // the statement is reset.
  const std::string sql(row.bind(1, table).step() ? row.bytes(0) : "");
  row.reset();
  const DefinedTable defined = defined_table(sql);
  std::vector<std::u16string> columns;
  std::vector<std::string_view> words;
  for (const DefinedColumn& column : defined.columns) {
    const std::u16string name = from_utf8(unquoted(column.name));
    // A key must keep its word: only as INTEGER PRIMARY KEY is it the rowid itself.
    if (!may_grow(column.type) || s.database.key_column(table, name).is_key) continue;
    columns.push_back(name);
    words.push_back(column.type);
  }
  // A STRICT table takes only a few names of types, so another word could make its text unreadable
  // to SQLite.
  if (columns.empty() || has_word(defined.options, "STRICT")) return GXE_SUCCESS;
  // There is no LIMIT here: the new words will stay, so every row has to be heard.
  const std::vector<int32_t> needed = types_of_rows(s, columns, quoted(table));
  SqlEdits edits(sql);
  for (size_t i = 0; i < needed.size(); ++i) {
    GX_COLUMN_DEF column{};
    // The declared type is the least, so an empty table gets no shorter ones.
    column.kob_type = std::max(type_of(words[i]).kob_type, needed[i]);
    edits.replace(words[i], declaration_of(column));
  }
  // There are no edits either when the rows could not be read, so why_not_found is asked before
  // this counts as success.
  return edits.empty() ? why_not_found(s, GXE_SUCCESS) : change_text(s, table, edits.text());
}

}  // namespace kob::store
