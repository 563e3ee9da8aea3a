#include "own/sql/sql_definitions.h"

#include <algorithm>
#include <cstddef>
#include <initializer_list>

#include "own/database/columns.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

using DefinedExpressions = std::vector<DefinedExpression>;

// "main.visits": its last name is where the token stands in the end, and then behind it.
std::string_view take_name(std::string_view sql, Tokens* token) {
  const size_t begin = token->begin();
  size_t end = token->end();
  for (token->next(); *token && **token == "."; token->next()) {
    token->next();
    end = token->end();
  }
  return sql.substr(begin, end - begin);
}
void skip_words(Tokens* token, std::initializer_list<std::string_view> words) {
  for (const std::string_view word : words)
    if (token->is(word)) token->next();
}

// What stands in the parentheses at which the token is. It goes behind them.
std::string_view take_parentheses(std::string_view sql, Tokens* token) {
  const size_t begin = token->end();
  token->next();
  while (*token && **token != ")") token->skip();
  const size_t end = std::min(token->begin(), sql.size());
  token->next();
  return sql.substr(begin, end - begin);
}

// --- Columns ------------------------------------------------------------------------------------

struct Definitions {
  std::string columns;  // "CAST(NULL AS realdate) AS seen, ..."
  DefinedExpressions expressions;
};

bool is_one_of(const Tokens& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return token.is(word); });
}

// The name of a column and its declared type, which it gives.
std::string read_column(std::string_view sql, Tokens* token, Definitions* all) {
  const std::string name(**token);
  token->next();
  const size_t begin = std::min(token->begin(), sql.size());
  size_t end = begin;
  while (*token && **token != "," &&
         !is_one_of(*token, {"CONSTRAINT", "PRIMARY", "UNIQUE", "CHECK", "NOT", "NULL", "DEFAULT",
                             "COLLATE", "REFERENCES", "GENERATED", "AS"})) {
    token->skip();
    end = std::min(token->begin(), sql.size());
  }
  std::string declaration(sql.substr(begin, end - begin));
  while (declaration.ends_with(' ') || declaration.ends_with(',')) declaration.pop_back();
  // A column of "date" holds texts, unlike a CAST to that.
  const bool is_text = type_of(declaration).kob_type == GX_STRING_TYPE;
  add_to(all->columns, "CAST(NULL AS " + (is_text ? "text" : declaration) + ") AS " + name);
  return declaration;
}

// A default without parentheses: "DATE '2021-01-31'", "'2021-01-31'::date".
std::string_view read_default(std::string_view sql, const Tokens& token) {
  size_t end = token.end();
  Tokens next = token;
  for (next.next(); next && ((*next)[0] == '\'' || (*next)[0] == ':'); next.next())
    end = next.end();
  return sql.substr(token.begin(), end - token.begin());
}

// One column or constraint; the token goes to the comma behind it, or to the end.
void read_definition(std::string_view sql, Tokens* token, Definitions* all) {
  const bool is_constraint =
      is_one_of(*token, {"CONSTRAINT", "PRIMARY", "UNIQUE", "CHECK", "FOREIGN"});
  const std::string declaration = is_constraint ? std::string() : read_column(sql, token, all);
  while (*token && **token != ",") {
    const bool is_default = token->is("DEFAULT");
    // Whoever reads a text as a default finds a date in it, but none in CURRENT_DATE + 30.
    const bool has_expression = token->is("CHECK") || token->is("AS") ||
                                (is_default && type_of(declaration).kob_type == GX_DATE_TYPE);
    token->skip();
    if (has_expression && *token && **token == "(")
      all->expressions.push_back({DefinedExpression::kValue, take_parentheses(sql, token), {}});
    else if (is_default && *token && **token != "(")
      all->expressions.push_back(
          {DefinedExpression::kDefault, read_default(sql, *token), declaration});
  }
}

void see_rows(const std::string& rows, Definitions* all) {
  for (DefinedExpression& e : all->expressions)
    if (e.kind == DefinedExpression::kValue) e.rows = rows;
}

DefinedExpressions of_table(std::string_view sql, Tokens token) {
  const std::string name(take_name(sql, &token));
  if (*token != "(") return {};
  const std::string_view list = take_parentheses(sql, &token);
  Definitions all;
  for (Tokens part(list); part; part.next()) read_definition(list, &part, &all);
  see_rows("(SELECT " + all.columns + ") AS " + name.substr(name.rfind('.') + 1), &all);
  return all.expressions;
}

DefinedExpressions of_new_column(std::string_view sql, Tokens token) {
  const std::string name(take_name(sql, &token));
  if (!token.is("ADD")) return {};
  token.next();
  skip_words(&token, {"COLUMN"});
  Definitions all;
  read_definition(sql, &token, &all);
  see_rows(
      "(SELECT *, " + all.columns + " FROM " + name + ") AS " + name.substr(name.rfind('.') + 1),
      &all);
  return all.expressions;
}

// --- Others -------------------------------------------------------------------------------------

std::string_view rest_of(std::string_view sql, size_t begin) {
  const std::string_view rest = sql.substr(std::min(begin, sql.size()));
  return rest.substr(0, rest.find_last_not_of("; \t\r\n") + 1);
}

DefinedExpressions of_index(std::string_view sql, Tokens token) {
  while (token && !token.is("ON")) token.next();
  token.next();
  const std::string table(take_name(sql, &token));
  DefinedExpressions all;
  for (token.next(); token && *token != ")";) {
    if (*token == "(") {
      all.push_back({DefinedExpression::kValue, take_parentheses(sql, &token), table});
    } else {
      token.next();
    }
  }
  token.next();
  if (token.is("WHERE"))
    all.push_back({DefinedExpression::kValue, rest_of(sql, token.end()), table});
  return all;
}

DefinedExpressions of_trigger(std::string_view sql, Tokens token) {
  DefinedExpressions all;
  while (token && !token.is("ON")) token.next();
  token.next();
  const std::string table(take_name(sql, &token));
  const std::string rows = table + " AS new, " + table + " AS old";
  skip_words(&token, {"FOR", "EACH", "ROW"});
  const size_t condition = token.end();
  const bool has_condition = token.is("WHEN");
  while (token && !token.is("BEGIN")) token.skip();
  if (has_condition && token)
    all.push_back(
        {DefinedExpression::kValue, sql.substr(condition, token.begin() - condition), rows});
  for (token.next(); token && !token.is("END"); token.next()) {
    const size_t begin = token.begin();
    while (token && *token != ";") token.skip();
    if (token)
      all.push_back(
          {DefinedExpression::kStatement, sql.substr(begin, token.begin() - begin), rows});
  }
  return all;
}

}  // namespace

std::vector<DefinedExpression> defined_expressions(std::string_view sql) {
  Tokens token(sql);
  if (token.is("ALTER")) {
    token.next();
    token.next();
    return of_new_column(sql, token);
  }
  if (!token.is("CREATE")) return {};
  token.next();
  skip_words(&token, {"TEMP", "TEMPORARY", "UNIQUE"});
  const bool is_table = token.is("TABLE"), is_index = token.is("INDEX"),
             is_trigger = token.is("TRIGGER");
  token.next();
  skip_words(&token, {"IF", "NOT", "EXISTS"});
  if (unquoted(*token).starts_with("kob_")) return {};
  return is_table     ? of_table(sql, token)
         : is_index   ? of_index(sql, token)
         : is_trigger ? of_trigger(sql, token)
                      : DefinedExpressions();
}

Wording word_definition(
    std::string_view sql,
    const std::function<Wording(const DefinedExpression&, std::string_view)>& word) {
  Wording all;
  const char* copied = sql.data();
  for (const DefinedExpression& e : defined_expressions(sql)) {
    const bool is_value = e.kind == DefinedExpression::kValue;
    const std::string before = is_value ? "SELECT * FROM " + e.rows + " WHERE " : "";
    const Wording one = word(e, before + std::string(e.text));
    if (one.refused) return one;
    if (one.sql.empty()) continue;
    all.sql.append(copied, e.text.data()).append(one.sql, before.size());
    copied = e.text.data() + e.text.size();
  }
  if (!all.sql.empty()) all.sql.append(copied, sql.data() + sql.size());
  return all;
}

}  // namespace kob::store
