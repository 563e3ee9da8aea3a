/*
 * Keeps the columns of each history in step with its table, and takes the SQL of the insert
 * trigger as the record of how they matched before. The trigger lists the history's columns beside
 * the NEW values written to them: a pair with two names is a rename, and a column it doesn't list
 * is new or has come back. rename_history_columns() has to run before follow_archives(), which
 * would take a renamed column for a missing one. columns_of_histories() and check_histories()
 * stand before and after a change and compare what the archives need with what is left.
 */
#include "own/versions/history_columns.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/system/decimal.h"
#include "own/database/stored_sql.h"
#include "own/session/catalogue.h"
#include "own/tables/schema_changes.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {
namespace {

bool contains(const std::vector<std::u16string>& names, std::u16string_view name) {
  return std::ranges::any_of(names,
                             [name](const std::u16string& one) { return is_same_name(one, name); });
}

constexpr char kInsertTriggers[] =
    "SELECT sql, tbl_name FROM sqlite_schema WHERE type = 'trigger' AND name GLOB ";

// For a column of the history that stays there while the table has another one with its name.
std::u16string name_of_former(const std::vector<ColumnOfTable>& history,
                              const std::vector<ColumnOfTable>& table, std::u16string_view name) {
  // For A at place 3 the first try is A_4, then A_5, until neither the history nor the table has
  // the name.
  std::u16string free;
  int place = place_of(history, name) + 1;
  do {
    free = std::u16string(name) + u"_" + decimal(place++);
  } while (place_of(history, free) >= 0 || place_of(table, free) >= 0);
  return free;
}

int32_t refuse_former(Session& s, std::u16string_view name) {
  return s.error(GXE_NOT_ON_ARCHIVING_TABLE, SQLITE_CONSTRAINT,
                 u"the history has another column \"" + std::u16string(name) + u"\", from before");
}

std::u16string type_in(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement row =
      s.database.prepare("SELECT type FROM pragma_table_xinfo(?) WHERE name = ? COLLATE NOCASE");
  return row.bind(1, table).bind(2, column).step() ? row.text(0) : u"";
}

// Does the history go on with a column of its own for a new one of the table, which has its name?
bool goes_on(Session& s, const ArchivedTable& table, std::u16string_view column) {
  // The moments and the entry's id can't stand for a column of the table, even if the types agree.
  // For others the declared type decides: a new INTEGER column doesn't go on with one that was
  // TEXT.
  return !contains({table.from, table.to, table.history_id}, column) &&
         is_same_name(type_in(s, table.history, column), type_in(s, table.name, column));
}

// The columns of the history are renamed as those of the table were, of which its trigger tells.
int32_t rename_columns(Session& s, std::u16string_view table, const TriggerInsert& insert,
                       ChangedBy who) {
  const ArchivedPtr archive = archived_table(s, table);
  const std::vector<ColumnOfTable> history = columns_of(s, insert.table),
                                   present = columns_of(s, table);
  const std::vector<std::u16string> written(
      insert.columns.begin(),
      insert.columns.begin() + std::min(insert.columns.size(), insert.values.size()));
  const std::string rename = "ALTER TABLE " + quoted(insert.table) + " RENAME COLUMN ";
  std::string away, back;
  // A rename in the table makes SQLite turn NEW.A into NEW.B in the trigger, while the history's
  // column beside it stays A. If A and B were exchanged, they first become kob_renamed_0 and
  // kob_renamed_1, then B and A. Done directly, the first rename would meet a name still in use.
  for (size_t i = 0; i < written.size(); ++i) {
    const std::u16string& name = insert.values[i];
    if (is_same_name(written[i], name)) continue;
    const std::string between = "kob_renamed_" + std::to_string(i);  // two may exchange their names
    away += rename + quoted(written[i]) + " TO " + between + ";";
    back += rename + between + " TO " + quoted(name) + ";";
  }
  for (const ColumnOfTable& column : present) {
    const std::u16string& name = column.name;
    if (place_of(history, name) < 0 || contains(written, name)) continue;
    // A name that isn't among the values was added, not renamed. One that is there comes from a
    // rename, and the history's old column of that name stands in its way.
    const bool is_new = !contains(insert.values, name);
    if (is_new && (who == ChangedBy::kClient || !archive || goes_on(s, *archive, name)))
      continue;  // see follow()
    if (who == ChangedBy::kClient) return refuse_former(s, name);
    // This belongs to the first steps, so that the name is free when the later ones give it to the
    // renamed column.
    away += rename + quoted(name) + " TO " + quoted(name_of_former(history, present, name)) + ";";
  }
  if (away.empty()) return GXE_SUCCESS;
  return run_change(s, [&] { return s.run((away + back).c_str()); });
}

// SQLite computes it for each entry from what the row was then.
int32_t add_computed(Session& s, const ArchivedTable& table, const std::string& add,
                     std::u16string_view column) {
  TableDefinition definition;
  if (int32_t status = find_definition(s, table.name, &definition)) return status;
  const std::string& part = definition.parts[place_of(table.columns, column)];
  // kob_computed is a virtual generated column over the entry's other columns. Its values are then
  // copied to a plain column, so it can be dropped again. The line break before the parenthesis
  // ends a line comment with which the expression may close.
  if (int32_t status = run_stored(s, {add + "kob_computed AS (" + expression_of(part) + "\n)",
                                      add + declaration_in_history(s, table.name, column)}))
    return status;
  const std::string history = quoted(table.history);
  return s.run(("UPDATE " + history + " SET " + quoted(column) + " = kob_computed; ALTER TABLE " +
                history + " DROP COLUMN kob_computed")
                   .c_str());
}

// Rows that were there before tell then and now what new ones have in it. When that is no constant,
// or when another program has taken the column from the history, it is what each of them has now.
int32_t add_column(Session& s, const ArchivedTable& table, const ColumnOfTable& column,
                   bool is_lost) {
  const std::string history = quoted(table.history), name = quoted(column.name),
                    add = "ALTER TABLE " + history + " ADD COLUMN ",
                    declared = add + declaration_in_history(s, table.name, column.name);
  if (column.is_computed) return add_computed(s, table, add, column.name);
  if (!is_lost) {
    // ADD COLUMN gives the default to the entries already there, as it does to rows of the table.
    // Without a default they have NULL.
    Statement value =
        s.database.prepare("SELECT dflt_value FROM pragma_table_info(?) WHERE name = ?");
    const bool has_value =
        value.bind(1, table.name).bind(2, column.name).step() && !value.is_null(0);
    const std::string otherwise = has_value ? " DEFAULT (" + to_utf8(value.text(0)) + "\n)" : "";
    value.reset();
    const int32_t status = run_stored(s, {declared + otherwise});
    // SQLite adds no column to existing rows whose default isn't constant, such as
    // CURRENT_TIMESTAMP. Only a failure with this text is taken back, and the column is then added
    // below without the default; others are returned.
    if (!status || !s.error_message.starts_with(u"Cannot add a column ")) return status;
    s.has_failed = false;
  }
  if (int32_t status = run_stored(s, {declared})) return status;
  const std::string id = quoted(table.row_id);
  // Entries of rows that the table no longer has get NULL, since the subquery finds nothing for
  // them.
  return s.run(("UPDATE " + history + " AS h SET " + name + " = (SELECT r." + name + " FROM main." +
                quoted(table.name) + " r WHERE r." + id + " = h." + id + ")")
                   .c_str());
}

int32_t follow(Session& s, const ArchivedTable& table) {
  Statement trigger = s.database.prepare(std::string(kInsertTriggers) + "?");
  if (!trigger.bind(1, "kob_archive_insert_" + table.id()).step()) return why_not_found(s, 0);
  const std::string sql = to_utf8(trigger.text(0));
  const TriggerInsert insert = insert_of(sql);
  // triggers_sql() puts kob_states into the insert trigger when the table has versions, so the
  // text tells for which kind of table it was made.
  const bool knows_states = sql.find("kob_states") != sql.npos;
  trigger.reset();
  const std::vector<ColumnOfTable> history = columns_of(s, table.history);
  std::vector<ColumnOfTable> missing;
  bool comes_back = false;
  // A column that the history lacks is added later. One that is there and written by the trigger
  // needs nothing. One that is there but not written has come anew to the table, under a name the
  // history had kept.
  for (const ColumnOfTable& column : table.columns) {
    const bool is_there = place_of(history, column.name) >= 0;
    if (contains({table.from, table.to, table.history_id}, column.name)) return GXE_COLUMN_EXISTS;
    if (!is_there) missing.push_back(column);
    if (!is_there || contains(insert.columns, column.name)) continue;
    if (!goes_on(s, table, column.name)) return refuse_former(s, column.name);
    comes_back = true;
  }
  // Earlier releases take versions from a table and leave its triggers as they were.
  if (missing.empty() && !comes_back)
    return knows_states == (versioned_table(s, table.name) != nullptr)
               ? GXE_SUCCESS
               : change_archive(s, table.name);
  // Triggers that name a column which is missing would keep it from coming.
  int32_t status = leave_archived_table(s, table);
  // A missing column that the old trigger wrote was taken from the history; one that it didn't
  // write is new in the table. The trigger's text was read before it was dropped, so this can
  // still be told.
  for (const ColumnOfTable& column : missing)
    if (!status) status = add_column(s, table, column, contains(insert.columns, column.name));
  if (!status) status = watch_archived_table(s, table);
  return status || !comes_back ? status : catch_up(s, table.name);
}

}  // namespace

std::string declaration_in_history(Session& s, std::u16string_view table,
                                   std::u16string_view column) {
  const char* collation = nullptr;
  sqlite3_table_column_metadata(s.database.get(), "main", to_utf8(table).c_str(),
                                to_utf8(column).c_str(), nullptr, &collation, nullptr, nullptr,
                                nullptr);
  std::string declaration = quoted(column) + " " + declared_type(type_in(s, table, column));
  // BINARY is SQLite's default and needs no mention. Any collation besides these two is left out,
  // as are NOT NULL, UNIQUE and the default.
  for (const char* known : {"NOCASE", "RTRIM"})
    if (collation && is_same_word(collation, known))
      declaration += std::string(" COLLATE ") + known;
  return declaration;
}

int32_t rename_history_columns(Session& s, ChangedBy who) {
  std::vector<std::pair<std::u16string, TriggerInsert>> inserts;
  // All triggers are read before the first rename, which changes the schema that this statement
  // goes through.
  Statement row = s.database.prepare(std::string(kInsertTriggers) + "'kob_archive_insert_*'");
  while (row.step()) inserts.push_back({row.text(1), insert_of(to_utf8(row.text(0)))});
  for (const auto& [table, insert] : inserts)
    if (int32_t status = rename_columns(s, table, insert, who)) return status;
  return GXE_SUCCESS;
}

int32_t follow_archives(Session& s) {
  for (const std::u16string& name : archived_tables(s))
    if (const ArchivedPtr table = archived_table(s, name))
      if (int32_t status = follow(s, *table)) return status;
  return why_not_found(s, GXE_SUCCESS);
}

std::vector<HistoryColumns> columns_of_histories(Session& s) {
  std::vector<HistoryColumns> all;
  for (const std::u16string& name : archived_tables(s)) {
    const ArchivedPtr table = archived_table(s, name);
    if (!table) continue;
    HistoryColumns columns{table->history, {table->from, table->to, table->history_id}};
    for (const ColumnOfTable& column : table->columns) columns.names.push_back(column.name);
    // Another program may have taken some before.
    const std::vector<ColumnOfTable> present = columns_of(s, table->history);
    // Without this, check_histories() would blame the next change for a column that had gone
    // before it.
    std::erase_if(columns.names,
                  [&](const std::u16string& column) { return place_of(present, column) < 0; });
    all.push_back(std::move(columns));
  }
  return all;
}

int32_t check_histories(Session& s, const std::vector<HistoryColumns>& before) {
  for (const auto& [history, names] : before) {
    const std::vector<ColumnOfTable> present = columns_of(s, history);
    // Only names are compared, so a renamed column counts as gone, while an added one or another
    // type passes.
    for (const std::u16string& name : names)
      if (place_of(present, name) < 0) return GXE_NOT_ON_ARCHIVING_TABLE;
  }
  return GXE_SUCCESS;
}

std::u16string leave_for_dropped_column(Session& s) {
  // The message must begin with the whole name and the words after it, so a failure in
  // kob_archive_insert_12 isn't taken for one in kob_archive_insert_1.
  Statement trigger = s.database.prepare(
      "SELECT tbl_name FROM sqlite_schema WHERE type = 'trigger' AND name GLOB 'kob_archive_*' AND "
      "instr(?, 'error in trigger ' || name || ' after drop column: ') = 1");
  if (!trigger.bind(1, s.error_message).step()) return u"";
  const std::u16string name = trigger.text(0);
  trigger.reset();
  const ArchivedPtr table = archived_table(s, name);
  // The result is also empty when the triggers could not be dropped, so a name means that they are
  // gone and have to be made again.
  return table && !leave_archived_table(s, *table) ? table->name : u"";
}

}  // namespace kob::store
