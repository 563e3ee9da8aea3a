// A statement of SQL taken apart, as SQLite 3.40 reads it: its SELECTs, wherever they stand, with
// their tables and expressions.
//
//   const std::string sql = "DELETE FROM visits WHERE seen < '2021-01-01' OR n IN (SELECT ...)";
//   const SqlStatement statement(sql);
//   visit(statement, [&](const SqlExpression& e) {
//     if (e.is("<")) ...   // e.parts[0].text is "seen", e.parts[1].text is "'2021-01-01'"
//   });
//
// All texts are parts of the one that was given, which must stay: `e.text.data() - sql.data()` is
// where an expression begins. What type it has, expression_types.h tells.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_SQL_TREE_H_
#define KOB_SERVER_SQLITE_OWN_SQL_SQL_TREE_H_

#include <algorithm>
#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "server/store/database/sql_tokens.h"

namespace kob::store {

// Of a token: "1.5e+3", ".5", "0x1f".
bool is_number(std::string_view token);

struct SqlQuery;
struct SqlSelect;

struct SqlExpression {
  enum class Kind {
    kName,      // of a column: born, t.born, main.t.born. `word` is that, without parentheses
    kStar,      // * or t.*
    kNumber,    // 5, 1.5
    kText,      // 'a'
    kBlob,      // x'00'
    kConstant,  // NULL, TRUE, FALSE, CURRENT_DATE, CURRENT_TIME, CURRENT_TIMESTAMP
    kMarker,    // ?, with its `place`
    kOperator,  // `word` is one of those below, `parts` are its operands
    kFunction,  // `word` is its name, `parts` are its arguments
    kCast,      // the one of `parts` AS `word`
    kCase,      // parts: what is compared (kNone without it), WHEN, THEN, WHEN, THEN, ..., ELSE
    kSelect,    // the value of `query`
    kList,      // (a, b), and what stands behind IN: of a table `parts` is empty
    kNone,
  };
  // Operators, in capitals, whatever the text has. NOT in front of one is left out, and so are
  // DISTINCT FROM and ESCAPE with its text: "IS", "IN", "LIKE", "GLOB", "REGEXP", "MATCH",
  // "BETWEEN" (three operands), "ISNULL" (also NOTNULL and NOT NULL), "=" (also ==), "<>" (also
  // !=), "<", "<=", ">",
  // ">=", "AND", "OR", "NOT", "EXISTS", "||", "->", "->>", "+", "-", "*", "/", "%", "&", "|", "<<",
  // ">>", "~", "COLLATE". A sign in front of one operand is "+" or "-" with one.
  bool is(std::string_view operation) const { return kind == Kind::kOperator && word == operation; }
  bool calls(std::string_view function) const {
    return kind == Kind::kFunction && is_same_word(word, function);
  }

  Kind kind = Kind::kNone;
  std::string_view text;  // all of it, with its parentheses
  std::string_view word;
  int place = 0;             // of a marker, counted from 1 as SQLite counts them
  bool is_distinct = false;  // count(DISTINCT a)
  std::vector<SqlExpression> parts;
  std::vector<SqlExpression> others;  // of a function: in ORDER BY, FILTER and OVER
  std::shared_ptr<const SqlQuery> query;
  // Whose tables it sees first.
  const SqlSelect* scope = nullptr;
  int levels = 0;  // of parts within parts
};

// What stands in a FROM clause, or the table that is written.
struct SqlTable {
  std::string_view text;          // as it is named, without its alias
  std::string_view schema, name;  // as the text has them, with quotes; empty for a sub-select
  std::string_view alias;
  std::vector<SqlExpression> arguments;  // of a function that gives rows
  std::shared_ptr<const SqlQuery> query;
  // What stands in front of its columns; empty for a sub-select without an alias.
  std::string_view called() const { return alias.empty() ? name : alias; }
  std::string owner() const { return called().empty() ? "" : std::string(called()) + "."; }
};

// Columns that tables have in common, by USING or NATURAL: those before `right` with those from
// there on.
struct SqlJoin {
  size_t left = 0, right = 0, end = 0;   // places among the tables
  std::vector<std::string_view> shared;  // none by NATURAL
};

// One SELECT; one row of VALUES, which is a SELECT without tables; or what UPDATE, DELETE and
// INSERT see of their tables.
struct SqlSelect {
  struct Item {
    SqlExpression value;
    std::string_view name;  // behind AS, with its quotes
  };
  std::string_view text;    // up to ORDER BY; of a SELECT alone
  std::vector<Item> items;  // of UPDATE, DELETE and INSERT those behind RETURNING
  std::vector<SqlTable> tables;
  std::vector<SqlJoin> joins;
  std::vector<std::string_view> from;        // the pieces of its clause, see from_clause()
  std::vector<SqlExpression> conditions;     // ON, WHERE, HAVING, windows
  std::string_view where;                    // the one behind WHERE, or empty
  std::vector<SqlExpression> groups;         // behind GROUP BY
  bool is_distinct = false, is_row = false;  // of VALUES
  const SqlQuery* query = nullptr;           // of which it is a part
};

// SELECTs that give one result, by UNION and its like.
struct SqlQuery {
  struct Named {  // of WITH
    std::string_view name;
    std::vector<std::string_view> columns;  // that stand behind the name
    std::shared_ptr<const SqlQuery> query;
  };
  std::string_view text;
  std::string_view with;  // "WITH a AS (...), b AS (...)", or empty
  std::vector<Named> named;
  std::vector<std::unique_ptr<SqlSelect>> selects;
  bool is_distinct = false;          // with other words between them than UNION ALL
  std::vector<SqlExpression> order;  // terms of ORDER BY, and LIMIT
  // Around it. Only the value of an expression sees the tables there (`outer`); a sub-select in
  // FROM and one of WITH don't, but they see what `around` has by WITH.
  const SqlQuery* around = nullptr;
  const SqlSelect* outer = nullptr;
};

// SQLite refuses "DATE '2021-01-31'", "seen::date", "EXTRACT(YEAR FROM seen)" and "INTERVAL '1
// day'", or takes the first one for a column with another name. Where they are understood, the
// first two are a kCast, and the others a kFunction.
enum class SqlForms { kSqlite, kStandardToo };

class SqlStatement {
 public:
  // `rows` are those around it that it sees, too, as they stand behind FROM: a statement within a
  // trigger has "visits AS new, visits AS old". They must stay as well.
  explicit SqlStatement(std::string_view sql, std::string_view rows = {},
                        SqlForms forms = SqlForms::kSqlite);
  SqlStatement(const SqlStatement&) = delete;

  // Was all of it understood? SQLite refuses most of what isn't, but for statements without tables
  // and expressions, such as PRAGMA and CREATE TABLE t (...).
  bool is_whole() const { return is_whole_; }
  // "SELECT" (also for VALUES), "INSERT" (also for REPLACE), "UPDATE", "DELETE", "CREATE" for a
  // table or view AS SELECT; or empty.
  std::string_view verb() const { return verb_; }
  // Is it an INSERT, UPDATE or DELETE? And the table whose rows it writes.
  bool writes() const { return !verb_.empty() && verb_ != "SELECT" && verb_ != "CREATE"; }
  const SqlTable& target() const { return query_->selects[0]->tables[0]; }

  // What SELECT gives. For the other verbs one SELECT with the tables that they see, of which the
  // first is the target; but a CREATE has its SELECT here.
  const SqlQuery& query() const { return *query_; }
  // Of INSERT: the rows that it takes, or null.
  const SqlQuery* source() const { return source_.get(); }
  // Of CREATE: the table or view, as it is named there.
  std::string_view made() const { return made_; }
  bool makes_view() const { return makes_view_; }
  // The names behind the target of INSERT or CREATE.
  const std::vector<std::string_view>& columns() const { return columns_; }
  // Of UPDATE, and behind ON CONFLICT. (a, b) = (1, 2) has two columns.
  struct Set {
    std::vector<std::string_view> columns;
    SqlExpression value;
  };
  const std::vector<Set>& sets() const { return sets_; }

 private:
  friend class SqlParser;
  void see(std::string_view rows);  // around it
  bool is_whole_ = false, makes_view_ = false;
  std::string excluded_;  // what stands behind FROM for the rows that meet a conflict
  std::string_view verb_, made_;
  std::shared_ptr<SqlQuery> around_, query_, source_;
  std::vector<std::string_view> columns_;
  std::vector<Set> sets_;
};

// Shows each expression, those of sub-selects too, and one before its parts.
void visit(const SqlStatement& statement, const std::function<void(const SqlExpression&)>& show);
void visit(const SqlExpression& e, const std::function<void(const SqlExpression&)>& show);
// All of its queries, wherever they stand.
std::vector<const SqlQuery*> queries_of(const SqlStatement& statement);

// "=", "<>", "<", "<=", ">", ">=", "IS" and "IN"
bool is_comparison(const SqlExpression& e);
// Shows each two values that a comparison, BETWEEN or CASE holds against each other. Rows meet
// column by column.
void visit_pairs(const SqlExpression& e,
                 const std::function<void(const SqlExpression&, const SqlExpression&)>& show);
// "+", "-", "*" and "/"
bool is_arithmetic(const SqlExpression& e);

// Both are parts of the same text.
inline bool is_within(std::string_view part, std::string_view text) {
  return part.data() >= text.data() && part.data() + part.size() <= text.data() + text.size();
}
// The letters of a name that may stand in quotes.
std::string unquoted(std::string_view name);
// The parts of "main.t.id", as they stand there; empty where it has fewer.
std::string_view column_in(std::string_view name);
std::string_view owner_in(std::string_view name);
std::string_view schema_in(std::string_view name);
// What stands behind EXPLAIN, whose plan is that of the statement as SQLite gets it.
std::string_view explained(std::string_view sql);
// What SQLite calls a column of the result, but for capitals.
std::string name_of(const SqlSelect& select, const SqlSelect::Item& item);
// Has the statement itself made this table of its query, by WITH or in place?
bool is_table_expression(const SqlTable& table, const SqlQuery* query);
// The SELECT whose columns one sees, too, besides those of its own tables; or null.
const SqlSelect* around(const SqlSelect& select);
// " FROM visits, places", the rows that a SELECT is about; or empty.
std::string from_clause(const SqlSelect& select);
// The nearest WITH whose tables a query sees, with a blank behind it; or empty.
std::string with_clause(const SqlQuery* query);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_SQL_TREE_H_
