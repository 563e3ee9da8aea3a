#include "own/versions/branch_tables.h"

#include <algorithm>

#include "own/database/sql_function.h"
#include "own/session/catalogue.h"
#include "own/versions/history_table.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/held_states.h"

namespace kob::store {
namespace {

// kob_before(): the kob_state of what a row of the default branch was before the present change.
// Whoever edits another branch must not change this one by SQL that knows no branches: his
// unfinished work would appear to everybody.
void before(sqlite3_context* context, int, sqlite3_value**) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const BranchSession& session = s.branch;
  if (!session.default_is_open && session.is_set && !s.database.file_at_work()) {
    if (session.id)
      return sqlite3_result_error(context, "kob: the connection edits another branch", -1);
    if (!session.edits)
      return sqlite3_result_error(context, "kob: the branch session only reads", -1);
  }
  const double moment = take_moment_at_work(s);
  if (!moment) return sqlite3_result_error(context, "The moment can't be kept", -1);
  sqlite3_result_int64(context, -whole_moment(moment));
}

// kob_posting(): the branch whose rows are being posted, or NULL.
void posting(sqlite3_context* context, int, sqlite3_value**) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  if (s.branch.posted && !s.database.file_at_work()) sqlite3_result_int(context, s.branch.posted);
}

void edit(sqlite3_context* context, int, sqlite3_value**) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  if (!s.branch.edit || s.branch.edit_kept != s.num_commands)
    return sqlite3_result_error(context, "kob: no branch is edited", -1);
  sqlite3_result_int64(context, s.branch.edit);
}

// The columns of an entry, each behind a comma, and what `row` has there. Of one that is gone only
// its id is kept.
std::pair<std::string, std::string> values_of_entry(const VersionedTable& table,
                                                    const std::string& row, bool is_gone) {
  std::string columns, values;
  for (const ColumnOfTable& column : table.columns) {
    if (column.is_computed || (is_gone && !table.is_row_id(column.name))) continue;
    columns += ", " + quoted(column.name);
    values += ", " + row + quoted(column.name);
  }
  return {columns, values};
}

// The conflict rule of the outer statement would replace one that stands here, so what is there
// already is asked for.
std::string enter_sql(const VersionedTable& table, const std::string& row, bool is_gone) {
  const std::string id = quoted(table.row_id);
  const auto [columns, values] = values_of_entry(table, row, is_gone);
  return "INSERT INTO " + table.changes() + " (kob_state, kob_gone, kob_post" + columns +
         ") SELECT kob_before(), " + (is_gone ? "1" : "0") + ", kob_posting()" + values +
         " WHERE NOT EXISTS (SELECT 1 FROM " + table.changes() + " WHERE " + id + " = " + row + id +
         " AND kob_state = kob_before()); ";
}

// Is a row changed otherwise in the transaction in which it was posted, then that is no mere post.
std::string disown_sql(const VersionedTable& table, const std::string& row) {
  const std::string id = quoted(table.row_id);
  return "UPDATE " + table.changes() + " SET kob_post = NULL WHERE " + id + " = " + row + id +
         " AND kob_state = kob_before() AND kob_post IS NOT NULL AND kob_post IS NOT "
         "kob_posting(); ";
}

}  // namespace

int32_t make_branches(Session& s) {
  if (int32_t status = make_clock(s)) return status;
  return s.run(
      "CREATE TABLE IF NOT EXISTS kob_branches (branch_id INTEGER PRIMARY KEY AUTOINCREMENT, "
      "name TEXT NOT NULL COLLATE NOCASE, owner TEXT NOT NULL COLLATE NOCASE, "
      "flags INTEGER NOT NULL, description TEXT NOT NULL, service_name TEXT NOT NULL, "
      "branch_guid TEXT NOT NULL, creation_time realdate, branch_moment realdate, "
      "ancestor_moment realdate, previous_ancestor_moment realdate, reconcile_moment realdate, "
      "validation_moment realdate, trimmed_moment realdate, trimmed_ancestor realdate, "
      "UNIQUE (owner, name));"
      "INSERT INTO kob_branches (branch_id, name, owner, flags, description, service_name, "
      "branch_guid, creation_time) SELECT 0, 'DEFAULT', 'kob', 1, '', '', '', julianday('now') "
      "WHERE NOT EXISTS (SELECT 1 FROM kob_branches);"
      "CREATE TABLE IF NOT EXISTS kob_branch_edits (edit_id INTEGER PRIMARY KEY AUTOINCREMENT, "
      "branch_id INTEGER NOT NULL, moment realdate NOT NULL, user_name TEXT NOT NULL);"
      "CREATE INDEX IF NOT EXISTS kob_edits_of_branch ON kob_branch_edits (branch_id, edit_id);"
      "CREATE TABLE IF NOT EXISTS kob_branch_tables (reg_id INTEGER PRIMARY KEY, "
      "start_moment realdate NOT NULL, last_pruned realdate, behavior_0 INTEGER NOT NULL, "
      "behavior_1 INTEGER NOT NULL);"
      // Clients note there which ids of rows they have reserved for a session.
      "CREATE TABLE IF NOT EXISTS MVL_Locks (type integer, registration_id integer, "
      "branch_id integer, num_ids integer, base_id_64 int64, session_id nvarchar(40), "
      "user_identity nvarchar(255), service_name nvarchar(512))");
}

namespace {

// From the condition of a CHECK to behind its last parenthesis.
size_t end_of_parentheses(Tokens* token) {
  size_t end = token->end();
  for (int depth = 0; *token; token->next()) {
    depth += (**token == "(") - (**token == ")");
    end = token->end();
    if (depth == 0) break;
  }
  if (*token) token->next();
  return end;
}

// Behind NOT NULL, and what it may say of conflicts: "ON CONFLICT ABORT".
size_t end_of_not_null(Tokens* token) {
  size_t end = token->end();
  token->next();
  const bool has_rule = token->is("ON");
  for (int i = 0; has_rule && i < 3 && *token; ++i, token->next()) end = token->end();
  return end;
}

}  // namespace

std::string without_gone_rows(const std::string& part, const std::string& column) {
  std::string sql;
  size_t copied = 0;
  const auto replace = [&](size_t begin, size_t end, const std::string& condition) {
    sql += part.substr(copied, begin - copied) + "CHECK (kob_gone = 1 OR " + condition + ")";
    copied = end;
  };
  for (Tokens token(part); token;) {
    const size_t begin = token.begin();
    const bool is_check = token.is("CHECK"), is_not = token.is("NOT");
    if (!is_check && !is_not) {
      token.skip();
      continue;
    }
    token.next();
    const size_t condition = token.begin();
    if (is_check) {
      const size_t end = end_of_parentheses(&token);
      replace(begin, end, part.substr(condition, end - condition));
    } else if (token.is("NULL")) {
      replace(begin, end_of_not_null(&token), column + " IS NOT NULL");
    }
  }
  return sql + part.substr(copied);
}

// REPLACE takes rows away of which no other trigger hears than one that comes before.
std::string history_triggers_sql(const VersionedTable& table) {
  const std::string number = std::to_string(table.registration), id = quoted(table.row_id),
                    name = quoted(table.name), moves = "OLD." + id + " <> NEW." + id;
  const auto trigger = [&](const char* kind, const std::string& event, const std::string& work) {
    return std::string("CREATE TRIGGER kob_branch_") + kind + "_" + number + " " + event +
           " BEGIN " + work + "END;";
  };
  // What is there already under the new id, as `row` has it.
  std::string columns, values;
  for (const ColumnOfTable& column : table.columns) {
    if (column.is_computed) continue;
    columns += ", " + quoted(column.name);
    values += ", replaced." + quoted(column.name);
  }
  const std::string replaces =
                        "EXISTS (SELECT 1 FROM " + name + " WHERE " + id + " = NEW." + id + ")",
                    enter_replaced =
                        "INSERT INTO " + table.changes() + " (kob_state, kob_gone, kob_post" +
                        columns + ") SELECT kob_before(), 0, kob_posting()" + values + " FROM " +
                        name + " replaced WHERE replaced." + id + " = NEW." + id +
                        " AND NOT EXISTS (SELECT 1 FROM " + table.changes() + " WHERE " + id +
                        " = NEW." + id + " AND kob_state = kob_before()); ";
  return trigger("replace", "BEFORE INSERT ON " + name + " WHEN " + replaces, enter_replaced) +
         trigger("move", "BEFORE UPDATE ON " + name + " WHEN " + moves + " AND " + replaces,
                 enter_replaced) +
         trigger("insert",
                 "AFTER INSERT ON " + name + " WHEN kob_archived(" + number + ", NEW." + id + ")",
                 enter_sql(table, "NEW.", true) + disown_sql(table, "NEW.")) +
         trigger("update", "AFTER UPDATE ON " + name,
                 enter_sql(table, "OLD.", false) + disown_sql(table, "OLD.")) +
         trigger("moved", "AFTER UPDATE ON " + name + " WHEN " + moves,
                 enter_sql(table, "NEW.", true) + disown_sql(table, "NEW.")) +
         trigger("delete", "AFTER DELETE ON " + name,
                 enter_sql(table, "OLD.", false) + disown_sql(table, "OLD."));
}

std::string drop_history_triggers_sql(int32_t registration) {
  std::string sql;
  for (const char* kind : {"replace", "move", "insert", "update", "moved", "delete"})
    sql += std::string("DROP TRIGGER IF EXISTS kob_branch_") + kind + "_" +
           std::to_string(registration) + ";";
  return sql;
}

int32_t enter_rows(Session& s, const VersionedTable& table, const RowRanges& ranges, bool are_new) {
  const std::string id = quoted(table.row_id), entries = table.changes(),
                    rows = gathered_rows_sql(table.name, "kob_row." + id);
  const auto& [columns, values] = values_of_entry(table, "kob_row.", are_new);
  const int32_t status =
      run_for_gathered(s,
                       "INSERT INTO " + entries + " (kob_state, kob_gone" + columns + ") " +
                           gathered_rows_sql(table.name, std::string("kob_before(), ") +
                                                             (are_new ? "1" : "0") + values) +
                           " AND NOT EXISTS (SELECT 1 FROM " + entries + " WHERE " + id +
                           " = kob_row." + id + " AND kob_state = kob_before())",
                       ranges);
  return status ? status
                : run_for_gathered(s,
                                   "UPDATE " + entries +
                                       " SET kob_post = NULL WHERE kob_state = kob_before() AND "
                                       "kob_post IS NOT NULL AND " +
                                       id + " IN (" + rows + ")",
                                   ranges);
}

// --- What others do in another way (branches.h) ---

bool has_branches(Session& s) {
  return exists(s, u"kob_branches");
}

// Whoever writes is the only one.
int32_t keep_branch(Session&, int32_t) {
  return GXE_SUCCESS;
}
int32_t keep_rows(Session&, const VersionedTable&, const std::string&) {
  return GXE_SUCCESS;
}

// They have it since they were made.
int32_t settle_changes(Session&, double) {
  return GXE_SUCCESS;
}

int32_t pass_moment(Session& s, double moment) {
  if (s.archive_moment.value <= moment) s.archive_moment.value = 0;
  return change_catalogue(s, "UPDATE kob_clock SET last = ?1 WHERE last < ?1", moment);
}

int32_t show_edit(Session&) {
  return GXE_SUCCESS;  // kob_edit() looks there
}

int64_t last_edit(Session& s, int32_t) {
  return s.database.last_id();
}

// Its edits lie between two ids, and few tables have others there.
std::vector<VersionedPtr> edited_tables(Session& s, int32_t branch) {
  const std::string edits = " FROM kob_branch_edits WHERE branch_id = " + std::to_string(branch),
                    is_edited = "kob_state BETWEEN (SELECT min(edit_id)" + edits +
                                ") AND (SELECT max(edit_id)" + edits + ") AND EXISTS (SELECT 1" +
                                edits + " AND edit_id = kob_state)";
  std::vector<VersionedPtr> tables = versioned_tables(s);
  std::erase_if(tables, [&](const VersionedPtr& table) {
    return !table->has_branches || !is_changed(s, *table, is_edited);
  });
  return tables;
}

// It has had its columns since the command began, and whoever writes may change all tables.
int32_t take_edited_table(Session&, int32_t, VersionedPtr*) {
  return GXE_SUCCESS;
}

std::string is_one_of(Session& s, const VersionedTable& table, const std::string& row,
                      std::vector<int64_t> ids) {
  constexpr int32_t kChosen = -1;  // no stream has this number
  std::ranges::sort(ids);
  s.states.lines[kChosen] = std::make_shared<const Lines>(std::move(ids), Line());
  return sees_state(kHere.of(kChosen), row + "." + quoted(table.row_id));
}

void add_branch_functions(Session& s) {
  constexpr int kInTriggers = SQLITE_UTF8 | SQLITE_INNOCUOUS;
  add_function<before>(s.database.get(), "kob_before", 0, kInTriggers, &s);
  add_function<posting>(s.database.get(), "kob_posting", 0, kInTriggers, &s);
  add_function<edit>(s.database.get(), "kob_edit", 0, SQLITE_UTF8 | SQLITE_DIRECTONLY, &s);
}

}  // namespace kob::store
