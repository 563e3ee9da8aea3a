#include "own/sql/former_rows.h"

#include <algorithm>
#include <vector>

#include "own/sql/former_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// Can a sub-select have rows of the table?
bool may_read(Session& s, const SqlStatement& update, const SqlExpression& select) {
  return std::ranges::any_of(queries_of(update), [&](const SqlQuery* query) {
    return is_within(query->text, select.text) &&
           std::ranges::any_of(query->selects, [&](const auto& part) {
             return std::ranges::any_of(part->tables, [&](const SqlTable& table) {
               return may_show_changes(s, update, table);
             });
           });
  });
}

// Of a CASE, a function or a condition that may do without some of its parts.
bool chooses(const SqlExpression& e) {
  constexpr std::string_view kChoosing[] = {"coalesce", "ifnull", "iif"};
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  return e.kind == Kind::kCase || e.is("AND") || e.is("OR") ||
         (e.kind == Kind::kFunction && std::ranges::any_of(kChoosing, is));
}

// Does a new value ask the table itself, when some of its rows may have changed? A sub-select that
// can't be prepared by itself has names of the row that is changed, so that it is run for each.
// Others are run once, when they are wanted first: that is before any row changes, but in a choice.
bool asks_among_changes(Session& s, const SqlStatement& update, const SqlExpression& e,
                        bool is_chosen = false) {
  if (e.kind == Kind::kSelect && may_read(s, update, e) &&
      (is_chosen || !s.database.prepare(e.query->text).ok()))
    return true;
  is_chosen |= chooses(e);
  return std::ranges::any_of(e.parts, [&](const SqlExpression& part) {
    return asks_among_changes(s, update, part, is_chosen);
  });
}

// By what a row is found again: its number, or the key of a table WITHOUT ROWID. A view has none.
std::vector<std::string> key_of(Session& s, const SqlTable& table) {
  if (has_row_ids(s, table)) return {"_rowid_"};
  const std::string schema = unquoted(table.schema), name = unquoted(table.name);
  std::vector<std::string> key;
  Statement columns =
      s.database.prepare("SELECT name FROM pragma_table_info(?1, ?2) WHERE pk > 0 ORDER BY pk");
  columns.bind(1, std::string_view(name));
  if (!schema.empty()) columns.bind(2, std::string_view(schema));
  while (columns.step()) key.push_back(quoted(columns.text(0)));
  return key;
}

// A text for several places, at which its markers keep their numbers.
std::string repeatable(const SqlStatement& statement, std::string_view text) {
  SqlEdits edits(text);
  visit(statement, [&](const SqlExpression& e) {
    if (e.kind == Kind::kMarker && e.word == "?" && is_within(e.word, text))
      edits.replace(e.word, "?" + std::to_string(e.place));
  });
  return edits.text();
}

// What the columns of a SET become, each by itself.
std::vector<std::string> new_values(const SqlStatement& update, const SqlStatement::Set& set) {
  if (set.columns.size() == 1) return {std::string(set.value.text)};
  std::vector<std::string> values;
  if (set.value.kind == Kind::kList)
    for (const SqlExpression& part : set.value.parts) values.emplace_back(part.text);
  if (set.value.kind != Kind::kSelect) return values;
  std::string names;
  for (size_t i = 0; i < set.columns.size(); ++i) add_to(names, "c" + std::to_string(i));
  const std::string row = repeatable(update, set.value.query->text);
  for (size_t i = 0; i < set.columns.size(); ++i)
    values.push_back("(WITH kob_row (" + names + ") AS (" + row + ") SELECT c" + std::to_string(i) +
                     " FROM kob_row)");
  return values;
}

// The new values of an UPDATE, as a sub-select has them of the rows as they were, and as its SET
// takes them from there. False when they can't be told one by one.
bool write_values(const SqlStatement& update, const char* begin, std::string* values,
                  std::string* sets) {
  for (const SqlStatement::Set& set : update.sets()) {
    const std::vector<std::string> of_set = new_values(update, set);
    if (of_set.size() != set.columns.size()) return false;
    for (size_t i = 0; i < of_set.size(); ++i) {
      const std::string name = "c" + std::to_string(set.columns[i].data() - begin);
      add_to(*sets, std::string(set.columns[i]) + " = kob_former." + name);
      add_to(*values, of_set[i] + " AS " + name);
    }
  }
  return true;
}

bool may_ask_itself(std::string_view sql) {
  const Tokens first(sql);
  const bool inserts = first.is("INSERT") || first.is("REPLACE");
  if (inserts && !says_word(sql, "CONFLICT") && !says_word(sql, "RETURNING")) return false;
  return (inserts || first.is("UPDATE") || first.is("DELETE") || first.is("WITH")) &&
         says_word(sql, "SELECT");
}

bool asks_itself(Session& s, const SqlStatement& statement, const SqlExpression& e) {
  return (e.kind == Kind::kSelect && may_read(s, statement, e)) ||
         std::ranges::any_of(e.parts,
                             [&](const auto& part) { return asks_itself(s, statement, part); });
}

// For "parent IN (SELECT id FROM p)" SQLite looks into an index of the table itself, of which it
// has changed or deleted the rows before this one. And what a condition asks only for some of its
// rows, it may ask when others have changed.
std::string choose_rows_first(Session& s, const SqlStatement& statement, std::string_view sql) {
  const SqlSelect& rows = *statement.query().selects[0];
  if (rows.where.empty() || !asks_itself(s, statement, rows.conditions[0])) return {};
  std::string key;
  const std::vector<std::string> columns = key_of(s, rows.tables[0]);
  for (const std::string& column : columns) add_to(key, column);
  if (key.empty()) return {};
  SqlEdits edits(sql);
  edits.surround(rows.where,
                 (columns.size() > 1 ? "(" + key + ")" : key) + " IN (SELECT " + key + " FROM " +
                     std::string(rows.from[0]) + " WHERE ",
                 ")");
  return edits.text();
}

std::string choose_values_first(Session& s, const SqlStatement& update, std::string_view sql) {
  const auto asks = [&](const SqlStatement::Set& set) {
    return asks_among_changes(s, update, set.value);
  };
  if (std::ranges::none_of(update.sets(), asks)) return {};
  const SqlSelect& rows = *update.query().selects[0];
  const SqlTable& table = rows.tables[0];
  const std::vector<std::string> key = key_of(s, table);
  std::string values, sets, is_same_row;
  if (key.empty() || !write_values(update, sql.data(), &values, &sets)) return {};
  const std::string name(table.alias.empty() ? table.name : table.alias);
  for (size_t i = 0; i < key.size(); ++i) {
    const std::string id = "kob_id" + std::to_string(i);
    values += ", " + key[i] + " AS " + id;
    add_to(is_same_row, name + "." + key[i] + " = kob_former." + id, " AND ");
  }
  // "UPDATE table SET", and what may stand behind the condition.
  const std::string_view from = rows.from[0];
  const std::string_view behind_table = sql.substr(from.data() + from.size() - sql.data());
  const char* const behind_set = behind_table.data() + Tokens(behind_table).end();
  const std::string_view last = rows.where.empty() ? update.sets().back().value.text : rows.where;
  const std::string where = rows.where.empty() ? "" : " WHERE " + std::string(last);
  SqlEdits edits(sql);
  edits.replace({behind_set, last.data() + last.size()},
                " " + sets + " FROM (SELECT " + values + " FROM " + std::string(from) + where +
                    ") AS kob_former WHERE " + is_same_row);
  return edits.text();
}

std::string choose_first(Session& s, const WordedText& text) {
  const SqlStatement& statement = text.tree();
  const SqlQuery& target = statement.query();
  // With others beside it SQLite itself finds all rows first, and all values.
  if (statement.verb() == "INSERT" || !target.order.empty() || target.selects.empty() ||
      target.selects[0]->tables.size() > 1)
    return {};
  const std::string chosen =
      statement.verb() == "UPDATE" ? choose_values_first(s, statement, text.sql()) : "";
  return chosen.empty() ? choose_rows_first(s, statement, text.sql()) : chosen;
}

}  // namespace

std::string by_former_rows(Session& s, const WordedText& text) {
  if (!may_ask_itself(text.sql())) return {};
  const SqlStatement& statement = text.tree();
  if (!statement.writes()) return {};
  const std::string copied = with_former_tables(s, statement, text.sql());
  const std::string chosen =
      copied.empty() ? choose_first(s, text) : choose_first(s, WordedText(copied));
  return chosen.empty() ? copied : chosen;
}

}  // namespace kob::store
