/*
 * Rewrites a statement that changes rows so that sub-selects behind RETURNING and ON CONFLICT read
 * copies of the tables, filled before the first change. The expressions at risk are gathered
 * first, then each table in them that may show changes becomes a materialized name in WITH. A
 * condition that holds for every row is added where SQLite looks for its first row, and asking it
 * fills the copies. The result is empty when nothing needs a copy or there is no place for the
 * condition.
 */
#include "own/sql/former_tables.h"

#include <algorithm>
#include <vector>

#include "own/sql/sql_edits.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

constexpr std::string_view kCopy = "kob_former";

// An empty piece that still points into the statement, so that replacing it inserts text there.
std::string_view last_of(std::string_view text) {
  return text.substr(text.size());
}

// The expressions that SQLite looks at while rows change.
std::vector<const SqlExpression*> asked_among_changes(const SqlStatement& statement) {
  const SqlSelect& rows = *statement.query().selects[0];
  std::vector<const SqlExpression*> asked;
  // In a statement that writes, these are the values behind RETURNING. An UPDATE or DELETE needs
  // no more here, as former_rows.cpp deals with its SET and WHERE.
  for (const SqlSelect::Item& item : rows.items) asked.push_back(&item.value);
  if (statement.verb() != "INSERT") return asked;
  // One row meets its conflict before anything has changed.
  const SqlQuery* source = statement.source();
  if (!source || (source->selects.size() == 1 && source->selects[0]->is_row)) return asked;
  for (const SqlStatement::Set& set : statement.sets()) asked.push_back(&set.value);
  for (const SqlExpression& condition : rows.conditions) asked.push_back(&condition);
  return asked;
}

class FormerTables {
 public:
  FormerTables(Session& s, const SqlStatement& statement, std::string_view sql)
      : s_(s), statement_(statement), sql_(sql), edits_(sql) {}

  std::string text() {
    // This must come before copy_first(), which writes one condition for each copy found here.
    for (const SqlExpression* e : asked_among_changes(statement_)) read_copies_in(e->text);
    if (copied_.empty() || !copy_first()) return {};
    edits_.keep_names(statement_.query());
    const std::string_view with = statement_.query().with;
    if (with.empty()) return "WITH " + copies_ + " " + edits_.text();
    edits_.replace(last_of(with), ", " + copies_);
    return edits_.text();
  }

 private:
  void read_copies_in(std::string_view text) {
    std::vector<const SqlQuery*> queries = queries_of(statement_);
    std::erase_if(queries, [&](const SqlQuery* query) { return !is_within(query->text, text); });
    // A name that a WITH inside the expression defines hides the table of that name, unless a
    // schema stands before it.
    const auto is_named_there = [&](const SqlTable& table) {
      return table.schema.empty() && std::ranges::any_of(queries, [&](const SqlQuery* query) {
               return std::ranges::any_of(query->named, [&](const SqlQuery::Named& one) {
                 return is_same_word(unquoted(one.name), unquoted(table.name));
               });
             });
    };
    for (const SqlQuery* query : queries)
      for (const auto& select : query->selects)
        for (const SqlTable& table : select->tables)
          if (!is_named_there(table) && may_show_changes(s_, statement_, table)) read_copy(table);
  }

  void read_copy(const SqlTable& table) {
    const auto known = std::ranges::find(copied_, table.text);
    // For a table not met before, this is the next free number: with two copies known, the third
    // is kob_former2. The same text again finds its first copy.
    const std::string copy = std::string(kCopy) + std::to_string(known - copied_.begin());
    if (known == copied_.end()) {
      copied_.push_back(table.text);
      // Without MATERIALIZED, SQLite might fold the copy into the query and read the changed table
      // after all.
      add_to(copies_, copy + " AS MATERIALIZED (SELECT * FROM " + std::string(table.text) + ")");
    }
    // "FROM p" becomes "FROM kob_former0 AS p", so that p.id still finds its column.
    edits_.replace(table.text,
                   table.alias.empty() ? copy + " AS " + std::string(table.name) : copy);
  }

  // Where SQLite looks for the first row. False without such a place: one row of defaults.
  bool copy_first() {
    std::string copied;
    // The sub-select gives 1, or NULL for an empty table, and neither is 2: so no row is lost.
    for (size_t i = 0; i < copied_.size(); ++i)
      add_to(copied,
             "(SELECT 1 FROM " + std::string(kCopy) + std::to_string(i) + " LIMIT 1) IS NOT 2",
             " AND ");
    const SqlSelect& rows = *statement_.query().selects[0];
    if (const SqlQuery* source = statement_.source())
      edits_.surround(source->text, "SELECT * FROM (", ") WHERE " + copied);
    else if (statement_.verb() == "INSERT")
      return false;
    else if (!rows.where.empty())
      edits_.surround(rows.where, "(", ") AND " + copied);
    else
      edits_.replace(last_of(rows.tables.size() > 1 || statement_.verb() == "DELETE"
                                 ? rows.from.back()
                                 : statement_.sets().back().value.text),
                     " WHERE " + copied);
    return true;
  }

  Session& s_;
  const SqlStatement& statement_;
  const std::string_view sql_;
  SqlEdits edits_;
  std::vector<std::string_view> copied_;  // as the text names them
  std::string copies_;
};

}  // namespace

bool has_row_ids(Session& s, const SqlTable& table) {
  const std::string schema = unquoted(table.schema), name = unquoted(table.name);
  // Only the return code counts: SQLite reports an error for a view and for a table WITHOUT ROWID,
  // which have no such column.
  return sqlite3_table_column_metadata(s.database.get(), schema.empty() ? nullptr : schema.c_str(),
                                       name.c_str(), "_rowid_", nullptr, nullptr, nullptr, nullptr,
                                       nullptr) == SQLITE_OK;
}

bool may_show_changes(Session& s, const SqlStatement& statement, const SqlTable& table) {
  if (table.query || !table.arguments.empty() || table.name.starts_with(kCopy)) return false;
  const std::string changed = unquoted(statement.target().name);
  // Schemas aren't compared, so a namesake elsewhere is copied too. What has no row ids may be a
  // view that reads the changed table.
  return is_same_word(unquoted(table.name), changed) || !has_row_ids(s, table);
}

std::string with_former_tables(Session& s, const SqlStatement& statement, std::string_view sql) {
  return FormerTables(s, statement, sql).text();
}

}  // namespace kob::store
