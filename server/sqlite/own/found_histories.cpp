#include "own/found_histories.h"

#include <algorithm>
#include <vector>

#include "own/archives.h"
#include "own/catalogue.h"
#include "own/stored_sql.h"

namespace kob::store {
namespace {

std::u16string index_of(const ArchivedTable& table) {
  return u"kob_history_" + from_utf8(table.id());
}

// The names of the history's own columns. A rename leaves all columns in their places, and the
// index has that in which a row's time ends; the one in which it begins stands before it.
int32_t find_own_columns(Session& s, ArchivedTable& table,
                         const std::vector<ColumnOfTable>& history) {
  Statement end = s.database.prepare("SELECT name FROM pragma_index_info(?) WHERE seqno = 1");
  const int place = end.bind(1, index_of(table)).step() ? place_of(history, end.text(0)) : -1;
  const auto key = std::ranges::find_if(history, &ColumnOfTable::is_key);
  if (place < 1 || key == history.end()) return GXE_NOT_ON_ARCHIVING_TABLE;
  table.from = history[place - 1].name;
  table.to = history[place].name;
  table.history_id = key->name;
  return change_catalogue(s,
                          "UPDATE kob_archives SET from_column = ?, to_column = ?, rowid_column = "
                          "? WHERE reg_id = ?",
                          table.from, table.to, table.history_id, int64_t{table.registration});
}

int32_t follow(Session& s, ArchivedTable table) {
  const std::vector<ColumnOfTable> history = columns_of(s, table.history);
  if (int32_t status = find_own_columns(s, table, history)) return status;
  std::vector<std::u16string> former;  // names of columns that have others in the table
  for (const ColumnOfTable& column : history) {
    const bool is_own = column.name == table.from || column.name == table.to || column.is_key;
    if (!is_own && place_of(table.columns, column.name) < 0) former.push_back(column.name);
  }
  std::string sql;
  size_t renamed = 0;
  for (const ColumnOfTable& column : table.columns) {
    if (place_of(history, column.name) >= 0) continue;
    sql += "ALTER TABLE " + quoted(table.history);
    if (renamed < former.size()) {
      sql += " RENAME COLUMN " + quoted(former[renamed++]) + " TO " + quoted(column.name) + ";";
    } else {
      const auto type = declaration_in(s, table.name, column.name);
      sql += " ADD COLUMN " + quoted(column.name) + " " + declared_type(type.value_or(u"")) + ";";
    }
  }
  if (sql.empty()) return GXE_SUCCESS;
  // Triggers that name a column which is missing would keep it from coming.
  int32_t status = leave_archived_table(s, table);
  if (!status) status = s.run(sql.c_str());
  return status ? status : watch_archived_table(s, table);
}

}  // namespace

int32_t restore_history(Session& s, int64_t registration) {
  Statement row = ask_catalogue(s, "SELECT table_name FROM kob_registry WHERE reg_id = ?");
  if (!row.ok() || !row.bind(1, registration).step()) return why_not_found(s, GXE_SUCCESS);
  const std::u16string name = row.text(0);
  row.reset();
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return why_not_found(s, GXE_SUCCESS);
  const std::vector<ColumnOfTable> history = columns_of(s, table->history);
  const auto has = [&](const std::u16string& column) { return place_of(history, column) >= 0; };
  if (!has(table->row_id) || !has(table->from) || !has(table->to) || !has(table->history_id))
    return forget_archive(s, name);
  return s.run(("CREATE INDEX " + quoted(index_of(*table)) + " ON " + quoted(table->history) +
                " (" + quoted(table->row_id) + ", " + quoted(table->to) + ")")
                   .c_str());
}

int32_t follow_histories(Session& s) {
  for (const std::u16string& name : archived_tables(s))
    if (const ArchivedPtr table = archived_table(s, name))
      if (int32_t status = follow(s, *table)) return status;
  return why_not_found(s, GXE_SUCCESS);
}

}  // namespace kob::store
