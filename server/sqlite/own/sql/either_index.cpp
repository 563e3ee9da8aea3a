#include "own/sql/either_index.h"

#include <algorithm>

#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/worded_text.h"
#include "server/store/database/columns.h"

namespace kob::store {

// The order in which SQLite compares a column of texts; empty for all else.
static std::string order_of(Session& s, const SqlExpression& e, ExpressionTypes& types) {
  if (e.kind != SqlExpression::Kind::kName || !has_letters(type_of(types.declaration(e)).kob_type))
    return {};
  const Origin column = types.origin(e);
  const char* order = nullptr;
  sqlite3_table_column_metadata(s.database.get(), nullptr, to_utf8(column.table).c_str(),
                                to_utf8(column.column).c_str(), nullptr, &order, nullptr, nullptr,
                                nullptr);
  return order ? order : "";
}

// What "a = b" says in the order of b; empty where they have the same one, or somebody has named
// one.
static std::string in_other_order(Session& s, const SqlExpression& a, const SqlExpression& b,
                                  ExpressionTypes& types) {
  const std::string left = order_of(s, a, types), right = order_of(s, b, types);
  const std::string first(a.text), second(b.text), code = "rtrim(" + first + ")";
  if (left == "BINARY" && right == "RTRIM") return second + " = " + first;
  if (left != "RTRIM" || right != "BINARY") return {};
  return second + " >= " + code + " AND " + second + " < " + code + " || '!'";
}

std::string with_either_index(Session& s, const WordedText& text, const Prepared& statement) {
  const auto may_meet = [&](const FoundTable& table) {
    return !is_sqlites(table.name) && !is_servers(table.name) && has_padded(s, table);
  };
  const bool needs_look = !statement.changes_everything && statement.tables.size() > 1 &&
                          std::ranges::any_of(statement.tables, may_meet);
  if (!needs_look || !text.tree().is_whole()) return {};
  ExpressionTypes& types = text.types(s);
  SqlEdits edits(text.sql());
  visit(text.tree(), [&](const SqlExpression& e) {
    const std::string other = e.is("=") ? in_other_order(s, e.parts[0], e.parts[1], types) : "";
    if (!other.empty()) edits.surround(e.text, "(", " AND " + other + ")");
  });
  edits.keep_names(text.tree());
  // Where SQLite 3.40 makes an index by itself, it looks there first by a Bloom filter, which knows
  // texts by their length: 'AB  ' finds no 'AB'. So sessions that compare these go without.
  constexpr int kBloomFilters = 0x80000;
  if (!edits.empty())
    sqlite3_test_control(SQLITE_TESTCTRL_OPTIMIZATIONS, s.database.get(), kBloomFilters);
  return edits.changed_text();
}

}  // namespace kob::store
