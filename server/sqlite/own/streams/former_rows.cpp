/*
 * Rewrites an UPDATE whose new values come from subqueries that read the changed table row by row,
 * so that they see the rows as they were before it. The values are first computed in a derived
 * table, keyed by row id, and then joined back by UPDATE ... FROM. Cheap checks of the words come
 * before parsing and preparing. An empty result means that the statement isn't rewritten.
 */
#include "own/streams/former_rows.h"

#include <algorithm>

#include "own/database/sql_tree.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

bool names(std::string_view sql, std::string_view table) {
  const std::string wanted = unquoted(table);
  for (Tokens token(sql); token; token.next())
    if (is_same_word(unquoted(*token), wanted)) return true;
  return false;
}

// One that can't be prepared by itself has names of the row that is changed, so that it is run for
// each. Others are run once, before the first row changes.
bool asks_for_each_row(Session& s, const SqlStatement& update, std::string_view table) {
  bool asks = false;
  visit(update, [&](const SqlExpression& e) {
    // The name is sought first, so that only subqueries that mention the table are prepared.
    asks |= e.kind == SqlExpression::Kind::kSelect && names(e.text, table) &&
            !s.database.prepare(e.query->text).ok();
  });
  return asks;
}

// Neither views nor tables that are ordered by another key have such ids.
bool has_ids(Session& s, const SqlTable& table) {
  const std::string schema = unquoted(table.schema), name = unquoted(table.name);
  // With null for the schema SQLite searches all attached databases.
  return sqlite3_table_column_metadata(s.database.get(), schema.empty() ? nullptr : schema.c_str(),
                                       name.c_str(), "_rowid_", nullptr, nullptr, nullptr, nullptr,
                                       nullptr) == SQLITE_OK;
}

}  // namespace

// "UPDATE t SET a = (SELECT ...) WHERE b > 0" becomes "UPDATE t SET a = kob_former.c0 FROM (SELECT
// _rowid_ AS kob_id, (SELECT ...) AS c0 FROM t WHERE b > 0) AS kob_former WHERE t._rowid_ =
// kob_former.kob_id".
std::string update_by_former_rows(Session& s, std::string_view sql) {
  const Tokens first(sql);
  if (!(first.is("UPDATE") || first.is("WITH")) || !names(sql, "SELECT")) return {};
  const SqlStatement update(sql);
  if (update.verb() != "UPDATE" || !update.query().order.empty()) return {};
  const SqlSelect& rows = *update.query().selects[0];
  const SqlTable& table = rows.tables[0];
  const bool is_simple =
      rows.tables.size() == 1 &&
      std::ranges::all_of(update.sets(), [](const auto& set) { return set.columns.size() == 1; });
  if (!is_simple || !asks_for_each_row(s, update, table.name) || !has_ids(s, table)) return {};
  std::string sets, values;
  for (const SqlStatement::Set& set : update.sets()) {
    const std::string value = "c" + std::to_string(&set - update.sets().data());
    add_to(sets, std::string(set.columns[0]) + " = kob_former." + value);
    values += ", " + std::string(set.value.text) + " AS " + value;
  }
  const std::string from(rows.from[0]), name(table.alias.empty() ? table.name : table.alias);
  // Without a condition, the replaced part ends with the last value.
  std::string_view last = update.sets().back().value.text;
  std::string where;
  if (!rows.conditions.empty()) {
    last = rows.conditions[0].text;
    where = " WHERE " + std::string(last);
  }
  // These pointers must lie in `sql` itself: what precedes the first column, such as WITH, and
  // what follows `last` are copied unchanged.
  const char* const begin = update.sets()[0].columns[0].data();
  const char* const end = last.data() + last.size();
  return std::string(sql.data(), begin) + sets + " FROM (SELECT _rowid_ AS kob_id" + values +
         " FROM " + from + where + ") AS kob_former WHERE " + name +
         "._rowid_ = kob_former.kob_id" + std::string(end, sql.data() + sql.size());
}

}  // namespace kob::store
