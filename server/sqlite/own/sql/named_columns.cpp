/*
 * Gives columns their names where a star or a bare SELECT leaves them open. Three passes stand
 * side by side, each with its own entry point: one names the rows that an INSERT or UPDATE writes,
 * one replaces stars in rows that are compared, and one replaces the stars of joins that share
 * columns. Each tests the words of the text before it asks for the tree, collects edits at the
 * places the tree points to, and gives back the changed text.
 */
#include "own/sql/named_columns.h"

#include <algorithm>
#include <set>
#include <vector>

#include "own/sql/dated_statement.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// Looks at the items of every united select, but not into sub-selects or into expressions such as
// count(*).
bool has_star(const SqlQuery& rows) {
  return std::ranges::any_of(rows.selects, [](const auto& select) {
    return std::ranges::any_of(select->items,
                               [](const auto& item) { return item.value.kind == Kind::kStar; });
  });
}

// Is it decided by the values of all rows which of them come, and in which order? Moments of one
// day are apart until they are written into a column of days.
static bool compares_rows(const SqlQuery& rows) {
  // An order, DISTINCT or GROUP BY counts; a LIMIT alone does not, since it looks at no values.
  return rows.is_distinct || !rows.order.empty() ||
         std::ranges::any_of(rows.selects, [](const auto& select) {
           return select->is_distinct || !select->groups.empty();
         });
}

// In the order of written_columns, because names and values meet by their place.
std::vector<std::string> names_of_all_columns(Session& s, const SqlStatement& statement) {
  std::vector<std::string> names;
  for (const auto& column : written_columns(s, name_of(statement.target())))
    names.push_back(quoted(from_utf8(column.name)));
  return names;
}

std::string with_named_values(Session& s, const WordedText& text) {
  if (!has_letters_of(text.sql(), "select")) return {};
  const SqlStatement& statement = text.tree();
  if (statement.verb() != "INSERT" && statement.verb() != "UPDATE") return {};
  SqlEdits edits(text.sql());
  const auto name_columns = [&](const SqlQuery& rows, const auto& names) {
    if (!has_star(rows) && !compares_rows(rows)) return;
    std::string all;
    for (const std::string_view name : names) add_to(all, name);
    // The names go in twice, as the columns of kob_given and as what is taken from it, so the
    // places stay the same. Behind a bare FROM, SQLite would read the ON of an ON CONFLICT as the
    // condition of a join; "WHERE true" keeps them apart.
    edits.surround(rows.text, "WITH kob_given (" + all + ") AS (",
                   ") SELECT " + all + " FROM kob_given WHERE true");
  };
  if (statement.source()) {
    if (statement.columns().empty())
      name_columns(*statement.source(), names_of_all_columns(s, statement));
    else
      name_columns(*statement.source(), statement.columns());
  }
  // A single column whose value is a SELECT without a star is left alone, even if that has an
  // order. The others still have to pass the test in name_columns.
  for (const SqlStatement::Set& set : statement.sets())
    if (set.value.kind == Kind::kSelect && (set.columns.size() > 1 || has_star(*set.value.query)))
      name_columns(*set.value.query, set.columns);
  return edits.changed_text();
}

// --- Rows that are compared ---------------------------------------------------------------------

// The queries of which whole rows are compared with others.
static std::set<const SqlQuery*> compared_queries(const SqlStatement& statement) {
  // A set, as a query may be DISTINCT and stand behind IN at once, and its stars must be replaced
  // only once.
  std::set<const SqlQuery*> found;
  for (const SqlQuery* query : queries_of(statement))
    if (query->is_distinct || std::ranges::any_of(query->selects, &SqlSelect::is_distinct))
      found.insert(query);
  visit(statement, [&](const SqlExpression& e) {
    if (e.is("IN") && e.parts[1].kind == Kind::kSelect) found.insert(e.parts[1].query.get());
  });
  return found;
}

// "visits JOIN north.visits"
static bool has_same_names(const SqlSelect& select) {
  for (size_t i = 1; i < select.tables.size(); ++i)
    for (size_t j = 0; j < i; ++j)
      if (is_same_word(unquoted(select.tables[i].called()), unquoted(select.tables[j].called())))
        return true;
  return false;
}

// The columns that a star means, or empty where it may stay.
static std::string columns_of_star(const SqlSelect& select, const SqlExpression& star,
                                   ExpressionTypes& types) {
  std::string all;
  bool has_dates = false;
  // The owner in front of a column could not tell such tables apart.
  if (has_same_names(select)) return {};
  for (const SqlTable& table : select.tables) {
    const bool is_meant =
        star.text == "*" || is_same_word(unquoted(owner_in(star.text)), unquoted(table.called()));
    if (!is_meant) continue;
    for (const std::string& column : types.columns_of(select, table)) {
      // One date, UUID or text among the columns is enough, and then all are written out in their
      // order. For visits with a date day and a number n that is "visits.day, visits.n"; with
      // numbers alone the star stays.
      const int32_t type = types.of_column(select, table, column).kob_type;
      has_dates |= is_date(type) || type == GX_UUID_TYPE || type == GX_STRING_TYPE;
      add_to(all, table.owner() + column);
    }
  }
  return has_dates ? all : "";
}

std::string with_compared_columns(Session& s, const WordedText& text) {
  const std::string_view sql = text.sql();
  const auto has = [&](std::string_view word) { return has_letters_of(sql, word); };
  const bool may_compare =
      sql.find('*') != sql.npos &&
      (has("distinct") || has("union") || has("except") || has("intersect") || has("in"));
  if (!may_compare) return {};
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole() || statement.makes_view()) return {};
  ExpressionTypes& types = text.types(s);
  SqlEdits edits(sql);
  for (const SqlQuery* query : compared_queries(statement)) {
    for (const auto& select : query->selects) {
      if (!select->joins.empty()) continue;  // which have their columns once
      for (const SqlSelect::Item& item : select->items) {
        if (item.value.kind != Kind::kStar) continue;
        const std::string columns = columns_of_star(*select, item.value, types);
        if (!columns.empty()) edits.replace(item.value.text, columns);
      }
    }
  }
  return edits.changed_text();
}

// --- Joins --------------------------------------------------------------------------------------

namespace {

struct JoinedColumn {
  std::string owner, name;  // the owner with its point
  bool is_shared = false;   // by tables, of which the owner is the first
};
using JoinedColumns = std::vector<JoinedColumn>;

JoinedColumns::const_iterator find(const JoinedColumns& columns, std::string_view name) {
  return std::ranges::find_if(columns,
                              [&](const auto& one) { return is_same_quoted(one.name, name); });
}

// What both sides have by USING or NATURAL.
std::vector<std::string> names_in_common(const SqlJoin& join, const JoinedColumns& left,
                                         const JoinedColumns& right) {
  std::vector<std::string> names;
  for (const std::string_view name : join.shared)
    names.push_back(quoted(from_utf8(unquoted(name))));
  // Only called for a join, so without USING it is a NATURAL one: what both sides have, in the
  // order of the left. (n, place) beside (place, n) gives n, then place.
  if (names.empty())
    for (const JoinedColumn& column : left)
      if (find(right, column.name) != right.end()) names.push_back(column.name);
  return names;
}

// In the order of the standard, and in SQLite's own.
class JoinedRows {
 public:
  // Take visits (n, place) JOIN places (place, name) USING (place). The first table fills both
  // lists with n, place. With the second, `first` is place, owned by visits; meant_ becomes place,
  // n, name, while given_ only gets name at its end: n, place, name.
  void add(const JoinedColumns& table, const SqlJoin* join) {
    JoinedColumns first;
    if (join)
      for (const std::string& name : names_in_common(*join, meant_, table))
        if (const auto left = find(meant_, name); left != meant_.end())
          first.push_back({left->owner, name, true});
    const auto add_rest = [&](const JoinedColumns& columns, JoinedColumns* to) {
      for (const JoinedColumn& column : columns)
        if (find(first, column.name) == first.end()) to->push_back(column);
    };
    JoinedColumns all = first;
    add_rest(meant_, &all);
    add_rest(table, &all);
    add_rest(table, &given_);
    meant_ = std::move(all);
  }
  std::string text() const {
    // Only names are compared, place by place; if they agree, "*" already gives the right order
    // and nothing has to be written.
    if (std::ranges::equal(meant_, given_, is_same_quoted, &JoinedColumn::name,
                           &JoinedColumn::name))
      return {};
    std::string all;
    for (const auto& [owner, name, is_shared] : meant_) {
      // By its name alone it is the value of either side, unless a third table has it, too.
      const auto is_it = [&](const JoinedColumn& one) { return is_same_quoted(one.name, name); };
      // If a and b share k and a further table c has a k of its own, k is there twice and needs
      // its owner: a.k.
      const bool is_clear = is_shared && std::ranges::count_if(meant_, is_it) == 1;
      add_to(all, is_clear ? name : owner + name);
    }
    return all;
  }

 private:
  JoinedColumns meant_, given_;
};

// Empty where "*" has the right order, brackets join tables among themselves, or two of them are
// called alike.
std::string columns_of_join(const SqlSelect& select, ExpressionTypes& types) {
  if (has_same_names(select)) return {};
  JoinedRows rows;
  for (size_t i = 0; i < select.tables.size(); ++i) {
    const SqlTable& table = select.tables[i];
    JoinedColumns columns;
    for (const std::string& name : types.columns_of(select, table))
      columns.push_back({table.owner(), name});
    const auto join = std::ranges::find(select.joins, i, &SqlJoin::right);
    const bool is_joined = join != select.joins.end();
    // The left side must begin at the first table and the right be this table alone, for `rows` to
    // hold just what is on the left: for the third table, left is 0 and end is 3. A table without
    // known columns also leaves the star as it is.
    if (columns.empty() || (is_joined && (join->left != 0 || join->end != i + 1))) return {};
    rows.add(columns, is_joined ? &*join : nullptr);
  }
  return rows.text();
}

}  // namespace

std::string with_joined_columns(Session& s, const WordedText& text) {
  const std::string_view sql = text.sql();
  const bool may_join =
      sql.find('*') != sql.npos && (has_letters_of(sql, "using") || has_letters_of(sql, "natural"));
  if (!may_join) return {};
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole()) return {};
  ExpressionTypes& types = text.types(s);
  SqlEdits edits(sql);
  for (const SqlQuery* query : queries_of(statement))
    for (const auto& select : query->selects)
      for (const SqlSelect::Item& item : select->items) {
        // A star with an owner has only the columns of what it names, so the order of the join
        // does not matter to it.
        if (item.value.text != "*" || select->joins.empty()) continue;
        const std::string columns = columns_of_join(*select, types);
        if (!columns.empty()) edits.replace(item.value.text, columns);
      }
  return edits.changed_text();
}

}  // namespace kob::store
