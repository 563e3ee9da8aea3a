#include "own/tables/row_id_column.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/protocol/registration_record.h"
#include "base/system/wide_string.h"
#include "own/database/columns.h"
#include "own/layers/layer_index.h"
#include "own/session/catalogue.h"
#include "own/tables/sequences.h"
#include "own/tables/table_definition.h"
#include "own/tables/whole_numbers.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/numbers.h"
#include "server/store/versions/archives.h"

namespace kob::store {
namespace {

bool has_64_bits(Session& s, const std::u16string& table, const std::u16string& column) {
  const auto declared = declaration_in(s, table, column);
  return declared && type_of(to_utf8(*declared)).kob_type == GX_INT64_TYPE;
}

// A column gets the ids of rows only if it holds whole numbers already: '007' would become 7.
int32_t check_holds_ids(Session& s, const std::u16string& table, const std::u16string& column) {
  const std::string declared = to_utf8(declaration_in(s, table, column).value_or(u""));
  const int32_t type = type_of(declared).kob_type;
  const bool is_number = declared.empty() || holds_numbers(type);
  const std::string name = quoted(column);
  Statement other =
      s.database.prepare("SELECT 1 FROM " + quoted(table) + " WHERE typeof(" + name +
                         ") NOT IN ('integer', 'null') AND (typeof(" + name + ") <> 'real' OR " +
                         name + " <> CAST(" + name + " AS INTEGER)) LIMIT 1");
  if (!other.ok()) return s.dbms_error();
  if (is_number && !other.step()) return why_not_found(s, GXE_SUCCESS);
  return s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_MISMATCH,
                 u"the column " + column + u" of the table " + table +
                     u" has other values than whole numbers, which it would lose as the column of "
                     u"row ids: name another column, or a new one");
}

// The rows lie in the index of its key, which then has no entry of its own.
bool is_without_ids(Session& s, std::u16string_view table) {
  Statement without = s.database.prepare(
      "SELECT 1 FROM pragma_index_list(?) WHERE origin = 'pk' AND name NOT IN (SELECT name FROM "
      "sqlite_schema WHERE type = 'index')");
  return without.bind(1, table).step();
}

// "REFERENCES t" without a column means the key of t.
std::u16string table_that_means_key(Session& s, std::u16string_view table) {
  Statement reference = s.database.prepare(
      "SELECT t.name FROM sqlite_schema t, pragma_foreign_key_list(t.name) r WHERE t.type = "
      "'table' AND r.\"table\" = ? COLLATE NOCASE AND r.\"to\" IS NULL");
  return reference.bind(1, table).step() ? reference.text(0) : u"";
}

// SQLite has one key, and that holds the ids. Any other that a table has had still tells its rows
// apart, but for numbers, which can be the ids.
int32_t release_other_key(Session& s, const std::u16string& table, const std::u16string& column,
                          const std::vector<ColumnOfTable>& columns, TableDefinition* definition) {
  std::vector<std::u16string> key;
  for (const ColumnOfTable& part : columns)
    if (part.is_key) key.push_back(part.name);
  if (key.empty() || (key.size() == 1 && is_same_name(key[0], column))) return GXE_SUCCESS;
  const std::u16string declared = declaration_in(s, table, key[0]).value_or(u"");
  if (key.size() == 1 && holds_whole_numbers(type_of(to_utf8(declared)).kob_type))
    return s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
                   u"the table has the primary key " + key[0] + u", and row ids need to be it");
  if (is_without_ids(s, table))
    return s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
                   u"the table " + table + u" is WITHOUT ROWID: its rows can't get ids");
  if (const std::u16string other = table_that_means_key(s, table); !other.empty())
    return s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
                   u"the table " + other + u" says REFERENCES " + table +
                       u" and names no column, which would mean the row ids: name its key there");
  release_key(definition, columns);
  return why_not_found(s, GXE_SUCCESS);
}

// SQLite has no other way to a new primary key than a new table.
int32_t make_anew(Session& s, const std::u16string& table, const std::u16string& column,
                  bool counts) {
  if (archived_table(s, table)) return GXE_NOT_ON_ARCHIVING_TABLE;  // it goes by the present ids
  TableDefinition definition;
  if (int32_t status = find_definition(s, table, &definition)) return status;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  const int place = place_of(columns, column);
  if (place < 0 && !counts) return GXE_COLUMN_NOT_FOUND;
  if (int32_t status = place < 0 ? 0 : check_holds_ids(s, table, column)) return status;
  if (int32_t status = release_other_key(s, table, column, columns, &definition)) return status;
  const std::string key =
      quoted(column) + " INTEGER PRIMARY KEY" + (counts ? " AUTOINCREMENT" : "");
  std::vector<std::string>& parts = definition.parts;
  const auto constraints = parts.begin() + static_cast<ptrdiff_t>(columns.size());
  if (place < 0) {
    parts.insert(constraints, key);
  } else {
    parts[place] = key;
    // The key may be declared behind the columns.
    if (std::ranges::count_if(columns, &ColumnOfTable::is_key) == 1 && columns[place].is_key) {
      parts.erase(std::remove_if(constraints, parts.end(),
                                 [](const std::string& constraint) {
                                   return sqlite3_strlike("%PRIMARY KEY%", constraint.c_str(), 0) ==
                                          0;
                                 }),
                  parts.end());
    }
  }
  const std::string old = " FROM " + quoted(table), all = names_of_stored(columns);
  // Rows without an id get theirs when all others have them.
  return place < 0 ? make_table_anew(s, table, definition, all + "," + quoted(column),
                                     all + ",rowid" + old)
                   : make_table_anew(s, table, definition, all,
                                     all + old + " ORDER BY " + quoted(column) + " IS NULL");
}

constexpr char kIsHidden[] =
    "c.name = 'rowid' COLLATE NOCASE AND NOT (c.pk = 1 AND c.type = 'INTEGER' COLLATE NOCASE)";

int32_t hidden_row_ids(Session& s) {
  return s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
                 u"a column with the name rowid hides the ids of the rows");
}

int64_t num_hidden(Session& s) {
  Statement row = ask_catalogue(
      s, std::string("SELECT count(*) FROM sqlite_schema t JOIN pragma_table_info(t.name) c ON ") +
             kIsHidden +
             " WHERE t.type = 'table' AND t.sql LIKE '%rowid%' AND t.name COLLATE NOCASE IN "
             "(SELECT table_name FROM kob_layers UNION SELECT table_name FROM kob_registry)");
  return row.ok() && row.step() ? row.number(0) : 0;
}

}  // namespace

bool is_row_id(Session& s, const std::u16string& table, const std::u16string& column) {
  s.database.notice_changed_tables();  // the statement may be from before it was
  const Statement row = s.database.prepare("SELECT rowid FROM " + quoted(table));
  return row.ok() && is_same_name(row.origin(0).column, column);
}

bool gives_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement key = s.database.prepare(
      "SELECT 1 FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE AND pk = 1 AND type = "
      "'INTEGER' COLLATE NOCASE");
  return key.ok() && key.bind(1, table).bind(2, column).step();
}

int32_t check_row_ids(Session& s, std::u16string_view table, std::u16string_view ids) {
  if (ids.empty() && is_without_ids(s, table))
    return s.error(
        GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
        u"the table " + std::u16string(table) + u" is WITHOUT ROWID: its rows have no ids");
  if (is_same_name(ids, u"rowid")) return GXE_SUCCESS;
  Statement column =
      s.database.prepare(std::string("SELECT 1 FROM pragma_table_info(?) c WHERE ") + kIsHidden);
  return column.bind(1, table).step() ? hidden_row_ids(s) : GXE_SUCCESS;
}

int32_t keep_row_ids(Session& s, const std::function<int32_t()>& change) {
  const int64_t before = num_hidden(s);  // another program may have left some
  if (int32_t status = change()) return status;
  return num_hidden(s) > before ? hidden_row_ids(s) : GXE_SUCCESS;
}

int32_t make_row_id_column(Session& s, const std::u16string& table, const std::u16string& column,
                           bool counts, int64_t first) {
  if (int32_t status = check_row_ids(s, table, column)) return status;
  if (int32_t status = settle_numbers(s, table)) return status;
  const bool rows_keep_ids = is_row_id(s, table, column);
  if (!rows_keep_ids || (counts && !s.database.key_column(table, column).counts)) {
    const bool is_long = has_64_bits(s, table, column);
    if (int32_t status = make_anew(s, table, column, counts)) return status;
    if (int32_t status = is_long ? mark_long_ids(s, table, column) : 0) return status;
    if (int32_t status = make_update_triggers(s, table)) return status;
    if (int32_t status = rows_keep_ids ? 0 : fill_indexes(s, table)) return status;
  }
  return counts ? count_from(s, table, first) : GXE_SUCCESS;
}

bool raise_counter(Session& s, std::u16string_view table, int64_t last) {
  // The counter has a row only once there was an id.
  for (const char* sql : {"INSERT INTO main.sqlite_sequence (name, seq) SELECT ?1, ?2 WHERE NOT "
                          "EXISTS (SELECT 1 FROM main.sqlite_sequence WHERE name = ?1)",
                          "UPDATE main.sqlite_sequence SET seq = max(seq, ?2) WHERE name = ?1"}) {
    Statement statement = s.database.prepare(sql);
    if (!statement.ok() || !statement.bind(1, table).bind(2, last).run()) return false;
  }
  return true;
}
int32_t count_from(Session& s, std::u16string_view table, int64_t first) {
  return raise_counter(s, table, first - 1) ? GXE_SUCCESS : s.dbms_error();
}

bool has_long_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  if (!s.database.key_column(table, column).is_key) return false;
  return s.long_ids.get(s, std::u16string(table) + u'\0' + std::u16string(column), [&] {
    Statement row =
        ask_catalogue(s, "SELECT mark FROM kob_columns WHERE table_name = ? AND column_name = ?");
    return row.ok() && row.bind(1, table).bind(2, column).step() && (row.number(0) & kLongIds) != 0;
  });
}

int32_t mark_long_ids(Session& s, std::u16string_view table, std::u16string_view column) {
  if (int32_t status = make_catalogue(s)) return status;
  Statement row = s.database.prepare(
      "INSERT INTO kob_columns SELECT ?1, ?2, ifnull(max(description), ''), ifnull(max(mark), 0) | "
      "?3 FROM kob_columns WHERE table_name = ?1 AND column_name = ?2");
  return row.bind(1, table).bind(2, column).bind(3, kLongIds).run() ? GXE_SUCCESS : s.dbms_error();
}

// The greatest id that a row of a state or a branch has, or 0.
static int64_t greatest_edited_id(Session& s, const std::u16string& table) {
  const VersionedPtr versions = versioned_table(s, table);
  if (!versions) return 0;
  Statement highest = s.database.prepare("SELECT max(" + quoted(versions->row_id) + ") FROM " +
                                         versions->changes());
  return highest.step() ? highest.number(0) : 0;
}

int32_t keep_giving_ids(Session& s, const std::u16string& table) {
  const RowIdColumn ids = row_id_column(s, table);
  if (!ids.is_maintained()) return GXE_SUCCESS;
  Statement counter = s.database.prepare("SELECT seq FROM main.sqlite_sequence WHERE name = ?");
  if (s.database.key_column(table, ids.name).counts && counter.bind(1, table).step()) {
    // Other programs "repair" the counter by what the table itself has, and two rows would get one
    // id.
    const int64_t last = counter.number(0), edited = greatest_edited_id(s, table);
    counter.reset();
    return edited > last ? count_from(s, table, std::min(edited, INT64_MAX - 1) + 1) : GXE_SUCCESS;
  }
  counter.reset();
  const int32_t status = s.alone([&] { return make_row_id_column(s, table, ids.name, true, 1); });
  return !status || s.has_failed ? status
                                 : s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
                                           table + u" can't give ids in its column " + ids.name +
                                               u", as its registration says");
}

int64_t reserve_ids(Session& s, const std::u16string& table, int64_t count) {
  if (take_noted_ids(s, table) || keep_giving_ids(s, table)) return 0;
  // An id that was changed to a greater one is not in the counter. Where "+" would go on with a
  // real number, sum() fails; and an id must be left, or no row could be inserted any more.
  Statement row = s.database.prepare(
      "UPDATE main.sqlite_sequence SET seq = (SELECT sum(part) FROM (SELECT CAST(max(seq, (SELECT "
      "ifnull(max(rowid), 0) FROM " +
      quoted(table) +
      ")) AS INTEGER) AS part UNION ALL SELECT ?2 UNION ALL SELECT 1)) - 1 WHERE name = ?1 "
      "RETURNING seq");
  if (!row.ok() || !row.bind(1, table).bind(2, count).step()) return 0;
  const int64_t last = row.number(0);
  return row.run() ? last : 0;
}

void give_back_ids(Session& s, const std::u16string& table, int64_t next, int64_t last) {
  // A caller may have chosen one of them for a row that only a state has, where nobody looks who
  // reserves ids.
  next = std::max(next, std::min(greatest_edited_id(s, table), INT64_MAX - 1) + 1);
  if (s.database.has_failure()) return;
  if (next > last) return;
  s.database.prepare("UPDATE main.sqlite_sequence SET seq = ?2 - 1 WHERE name = ?1 AND seq = ?3")
      .bind(1, table)
      .bind(2, next)
      .bind(3, last)
      .run();
}

}  // namespace kob::store
