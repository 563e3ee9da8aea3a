#include "platform/sqlite/row_id_column.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "client/base/system/wide_string.h"
#include "platform/sqlite/layers.h"

namespace kob::sqlite {
namespace {

const char kNewTable[] = "\"kob_new_table\"";

// What stands in the parentheses of a CREATE TABLE, and behind them.
struct Declaration {
  std::vector<std::string> parts;  // the columns, then the constraints
  std::string end;
};

// The statement is one that SQLite has accepted: quotes and comments end.
Declaration parse(std::string_view sql) {
  Declaration result;
  int depth = 0;
  size_t start = 0;
  for (size_t i = 0; i < sql.size(); ++i) {
    const char c = sql[i];
    if (strchr("'\"`[", c)) {
      i = sql.find(c == '[' ? ']' : c, i + 1);
    } else if (sql.substr(i).starts_with("--")) {
      i = sql.find('\n', i);
    } else if (sql.substr(i).starts_with("/*")) {
      i = sql.find("*/", i + 2) + 1;
    } else if (c == '(') {
      if (depth++ == 0) start = i + 1;
    } else if ((c == ')' && --depth == 0) || (c == ',' && depth == 1)) {
      result.parts.emplace_back(sql.substr(start, i - start));
      start = i + 1;
      if (depth == 0) break;
    }
  }
  result.end = sql.substr(start);
  return result;
}

struct Column {
  std::u16string name;
  bool is_key, is_computed;
};

std::vector<Column> columns_of(Session& s, std::u16string_view table) {
  std::vector<Column> columns;
  Statement row = s.database.prepare("SELECT name, pk, hidden FROM pragma_table_xinfo(?)");
  row.bind(1, table);
  while (row.step()) columns.push_back({row.text(0), row.number(1) > 0, row.number(2) > 0});
  return columns;
}

// Is the column SQLite's own id of the row, and does it count as is wanted?
bool is_row_id(Session& s, const std::u16string& table, const std::u16string& column, bool counts) {
  const Statement row = s.database.prepare("SELECT rowid FROM " + quoted(table));
  const auto* name =
      row.ok() ? static_cast<const WChar*>(sqlite3_column_origin_name16(row.get(), 0)) : nullptr;
  int has_counter = 0;
  sqlite3_table_column_metadata(s.database.get(), "main", to_utf8(table).c_str(),
                                to_utf8(column).c_str(), nullptr, nullptr, nullptr, nullptr,
                                &has_counter);
  return name && GXS_wstrcasecmp(name, column.c_str()) == 0 && (has_counter || !counts);
}

// What goes with a table that is dropped, as the statements that make it again.
std::string indexes_and_triggers(Session& s, std::u16string_view table) {
  std::string sql;
  Statement row = s.database.prepare(
      "SELECT sql FROM sqlite_schema WHERE tbl_name = ? COLLATE NOCASE AND sql IS NOT NULL AND "
      "type IN ('index', 'trigger') ORDER BY type");
  row.bind(1, table);
  while (row.step()) sql += to_utf8(row.text(0)) + ";";
  return sql;
}

// A table is replaced by another with its name. References to it hold all the same: foreign keys
// must not see the rows go, and other tables, views and triggers not that the name is missing.
class Replacement {
 public:
  explicit Replacement(Session& s) : database_(s.database.get()) {
    sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FKEY, -1, &foreign_keys_);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_LEGACY_ALTER_TABLE, -1, &legacy_alter_);
    set(0, 1);
  }
  ~Replacement() { set(foreign_keys_, legacy_alter_); }
  Replacement(const Replacement&) = delete;

 private:
  void set(int foreign_keys, int legacy_alter) {
    sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FKEY, foreign_keys, nullptr);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_LEGACY_ALTER_TABLE, legacy_alter, nullptr);
  }
  sqlite3* const database_;
  int foreign_keys_ = 1, legacy_alter_ = 0;
};

// SQLite has no other way to a new primary key than a new table.
int32_t make_anew(Session& s, const std::u16string& table, const std::u16string& column,
                  bool counts) {
  std::vector<Column> columns = columns_of(s, table);
  Declaration declaration;
  {
    Statement row = s.database.prepare(
        "SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE");
    if (!row.bind(1, table).step()) return GXE_TABLE_NOT_FOUND;
    declaration = parse(to_utf8(row.text(0)));
  }
  const auto found = std::ranges::find_if(columns, [&](const Column& c) {
    return GXS_wstrcasecmp(c.name.c_str(), column.c_str()) == 0;
  });
  const size_t index = found - columns.begin();
  const bool is_new = found == columns.end();
  if (is_new && !counts) return GXE_COLUMN_NOT_FOUND;
  const std::string key =
      quoted(column) + " INTEGER PRIMARY KEY" + (counts ? " AUTOINCREMENT" : "");
  std::vector<std::string>& parts = declaration.parts;
  if (is_new) {
    parts.insert(parts.begin() + index, key);
  } else {
    parts[index] = key;
    // The key may be declared behind the columns.
    if (std::ranges::count_if(columns, &Column::is_key) == 1 && found->is_key) {
      parts.erase(std::remove_if(parts.begin() + columns.size(), parts.end(),
                                 [](const std::string& constraint) {
                                   return sqlite3_strlike("%PRIMARY KEY%", constraint.c_str(), 0) ==
                                          0;
                                 }),
                  parts.end());
    }
  }
  std::string body, to, from;
  for (const std::string& part : parts) body += (body.empty() ? "" : ",") + part;
  for (const Column& c : columns) {
    if (c.is_computed) continue;
    to += (to.empty() ? "" : ",") + quoted(c.name);
  }
  from = to;
  if (is_new) {
    to += "," + quoted(column);
    from += ",rowid";
  }
  // Rows without an id get theirs when all others have them.
  const std::string order = is_new ? "" : " ORDER BY " + quoted(column) + " IS NULL";
  const std::string old = quoted(table), rest = indexes_and_triggers(s, table);
  const Replacement replacement(s);
  return s.run((std::string("CREATE TABLE ") + kNewTable + " (" + body + ")" + declaration.end +
                "; INSERT INTO " + kNewTable + " (" + to + ") SELECT " + from + " FROM " + old +
                order + "; DROP TABLE " + old + "; ALTER TABLE " + kNewTable + " RENAME TO " + old +
                ";" + rest)
                   .c_str());
}

}  // namespace

int32_t make_row_id_column(Session& s, const std::u16string& table, const std::u16string& column,
                           bool counts, int64_t first) {
  if (!is_row_id(s, table, column, counts)) {
    const bool rows_keep_ids = is_row_id(s, table, column, false);
    if (int32_t status = make_anew(s, table, column, counts)) return status;
    if (int32_t status = rows_keep_ids ? 0 : fill_indexes(s, table)) return status;
  }
  if (!counts) return GXE_SUCCESS;
  // The counter has a row only once there was an id.
  for (const char* sql :
       {"INSERT INTO sqlite_sequence (name, seq) SELECT ?1, ?2 - 1 WHERE NOT EXISTS "
        "(SELECT 1 FROM sqlite_sequence WHERE name = ?1)",
        "UPDATE sqlite_sequence SET seq = max(seq, ?2 - 1) WHERE name = ?1"}) {
    Statement statement = s.database.prepare(sql);
    if (!statement.ok() || !statement.bind(1, table).bind(2, first).run()) return s.dbms_error();
  }
  return GXE_SUCCESS;
}

int64_t reserve_ids(Session& s, const std::u16string& table, int64_t count) {
  // An id that was changed to a greater one is not in the counter.
  Statement row = s.database.prepare(
      "UPDATE sqlite_sequence SET seq = max(seq, (SELECT ifnull(max(rowid), 0) "
      "FROM " +
      quoted(table) + ")) + ?2 WHERE name = ?1 RETURNING seq");
  if (!row.ok() || !row.bind(1, table).bind(2, count).step()) return 0;
  const int64_t last = row.number(0);
  return row.run() ? last : 0;
}

void give_back_ids(Session& s, const std::u16string& table, int64_t next, int64_t last) {
  s.database.prepare("UPDATE sqlite_sequence SET seq = ?2 - 1 WHERE name = ?1 AND seq = ?3")
      .bind(1, table)
      .bind(2, next)
      .bind(3, last)
      .run();
}

}  // namespace kob::sqlite
