#include "server/store/tables/drop_column.h"

#include <algorithm>
#include <vector>

#include "own/tables/others_catalogues.h"
#include "own/tables/schema_changes.h"
#include "own/tables/table_definition.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/tables/column_changes.h"

namespace kob::store {
namespace {

// SQLite names the first index that it could not have without the column.
std::u16string index_in_the_way(Session& s) {
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type = 'index' AND instr(?, 'error in index ' || name "
      "|| ' after drop column: ') = 1 ORDER BY length(name) DESC");
  return row.bind(1, s.error_message).step() ? row.text(0) : u"";
}

int32_t drop_with_indexes(Session& s, const std::string& sql) {
  for (;;) {
    const int32_t status = s.run(sql.c_str());
    const std::u16string index = status ? index_in_the_way(s) : u"";
    if (index.empty()) return status;
    if (int32_t failed = s.run(("DROP INDEX " + quoted(index)).c_str())) return failed;
    s.has_failed = false;
  }
}

// Of a computed column or a constraint SQLite tells only the table. Its text, or nothing.
std::string part_that_needs(Session& s, std::u16string_view table, std::u16string_view column) {
  TableDefinition definition;
  if (find_definition(s, table, &definition)) return "";
  const std::string name = to_utf8(column), in_quotes = quoted(column);
  for (const std::string& part : definition.parts) {
    Tokens token(part);
    const auto is_it = [&] { return token.is(name) || token.is(in_quotes); };
    const size_t start = token.begin();
    if (is_it()) continue;  // the column itself
    while (token && !is_it()) token.next();
    if (token) return part.substr(start);
  }
  return "";
}

// --- What SQLite does not look into ---

// All ways in which triggers that name the table, and foreign keys to it, take part: one statement
// for each table and way.
std::vector<std::string> writes_with_company(Session& s, std::u16string_view table,
                                             std::u16string_view column) {
  std::vector<std::string> writes;
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type IN ('table', 'view') AND (name COLLATE NOCASE IN "
      "(SELECT tbl_name FROM sqlite_schema WHERE type = 'trigger' AND instr(replace(lower(sql), "
      "'\"\"', '\"'), replace(lower(?1), '\"\"', '\"'))) OR type = 'table' AND EXISTS (SELECT 1 "
      "FROM pragma_foreign_key_list(name) WHERE \"table\" = ?1 COLLATE NOCASE))");
  row.bind(1, table);
  while (row.step()) {
    const std::u16string name = row.text(0);
    std::string values;
    for (const ColumnOfTable& each : columns_of(s, name)) {
      const bool stays = !is_same_name(name, table) || !is_same_name(each.name, column);
      if (stays && !each.is_computed) add_to(values, quoted(each.name) + " = " + quoted(each.name));
    }
    writes.push_back("INSERT INTO " + quoted(name) + " DEFAULT VALUES");
    writes.push_back("DELETE FROM " + quoted(name));
    if (!values.empty()) writes.push_back("UPDATE " + quoted(name) + " SET " + values);
  }
  return writes;
}

// SQLite doesn't say in which trigger the mistake is. It is in the one without which the statement
// can be run, or fails for another reason. Whoever asks gives all up, so that the triggers come
// back.
std::u16string trigger_behind(Session& s, const std::string& write, std::u16string_view reason) {
  std::vector<std::u16string> triggers;
  {
    Statement row = s.database.prepare("SELECT name FROM sqlite_schema WHERE type = 'trigger'");
    while (row.step()) triggers.push_back(row.text(0));
  }
  for (const std::u16string& trigger : triggers) {
    if (!s.database.run(("DROP TRIGGER " + quoted(trigger)).c_str())) return u"";
    s.database.notice_changed_tables();
    if (s.database.prepare(write).ok() || s.database.message() != reason) return trigger;
  }
  return u"";
}

int32_t refuse_broken(Session& s, const std::vector<std::string>& writes) {
  s.database.notice_changed_tables();
  for (const std::string& write : writes) {
    if (s.database.prepare(write).ok()) continue;
    const int number = s.database.number();
    const std::u16string reason = s.database.message(), trigger = trigger_behind(s, write, reason);
    return s.error(GXE_OBJECT_HAS_DEPENDENTS, number,
                   (trigger.empty() ? u"error" : u"error in trigger " + trigger) +
                       u" after drop column: " + reason);
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t drop_bare_column(Session& s, std::u16string_view table, std::u16string_view column) {
  std::vector<std::string> writes = writes_with_company(s, table, column);
  std::erase_if(writes, [&](const std::string& write) { return !s.database.prepare(write).ok(); });
  const std::string sql = "ALTER TABLE " + quoted(table) + " DROP COLUMN " + quoted(column);
  const auto drop = [&] { return drop_with_indexes(s, sql); };
  int32_t status = run_change(s, [&] {
    const int32_t failed = drop_geometry_triggers(s, table, column);
    return failed ? failed : drop();
  });
  // The index of a column that is declared as unique goes with it, too.
  if (status && s.error_message.starts_with(u"cannot drop UNIQUE column: ")) {
    s.has_failed = false;
    if (int32_t failed = end_unique(s, table, column)) return failed;
    status = run_change(s, drop);
  }
  if (!status) return refuse_broken(s, writes);
  std::u16string message = s.error_message;
  if (message.find(u" after drop column: ") == message.npos) {
    if (status != GXE_COLUMN_NOT_FOUND) return status;
    // SQLite puts quotes around the name as it stands in the statement, which has some.
    return s.error(status, s.error_number, u"no such column: \"" + std::u16string(column) + u"\"");
  }
  if (message.starts_with(u"error in table "))
    if (const std::string part = part_that_needs(s, table, column); !part.empty())
      message += u" in " + from_utf8(part);
  return s.error(GXE_OBJECT_HAS_DEPENDENTS, s.error_number, std::move(message));
}

}  // namespace kob::store
