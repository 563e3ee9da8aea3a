/*
 * Takes CREATE and ALTER TABLE statements apart, token by token, and finds the expressions in them
 * together with the rows in which their names have a meaning. DefinedName reads the beginning and
 * leaves `behind` where the rest starts; from there defined_expressions() goes on with the reader
 * for an index, a trigger or a table. word_definition() gives each expression to its caller and
 * puts the answer in its place. The expressions found are views into the given text, so it must
 * outlive them, and they come in the order in which they stand there.
 */
#include "own/sql/sql_definitions.h"

#include <algorithm>
#include <cstddef>
#include <utility>

#include "own/database/columns.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

using DefinedExpressions = std::vector<DefinedExpression>;

// Goes behind those of these words that stand here one after the other.
void skip_words(Tokens* token, std::initializer_list<std::string_view> words) {
  for (const std::string_view word : words)
    if (token->is(word)) token->next();
}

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

// What stands in the parentheses at which the token is. It goes behind them.
std::string_view take_parentheses(std::string_view sql, Tokens* token) {
  // Inner parentheses are passed as a whole by skip(), so the first closing one met is the right
  // one. Where it is missing, all the rest of the text is taken.
  const size_t begin = token->end();
  token->next();
  while (*token && **token != ")") token->skip();
  const size_t end = std::min(token->begin(), sql.size());
  token->next();
  return sql.substr(begin, end - begin);
}

// --- Columns ------------------------------------------------------------------------------------

bool is_one_of(const Tokens& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return token.is(word); });
}

// A closing parenthesis isn't among these: the list of columns has been cut out of its own before
// it is read, and ALTER TABLE has none around its column.
bool ends_definition(const Tokens& token) {
  return !token || *token == "," || *token == ";";
}

// The token goes to the comma behind it, or to the end.
std::string_view read_to_end(std::string_view sql, Tokens* token) {
  const size_t begin = std::min(token->begin(), sql.size());
  while (!ends_definition(*token)) token->skip();
  return sql.substr(begin, std::min(token->begin(), sql.size()) - begin);
}

// Of "amount numeric(10, 2) NOT NULL" the name is "amount", the type "numeric(10, 2)" and the
// constraints are "NOT NULL". A column without a type gets an empty one. The token stays at the
// comma, which the caller passes.
DefinedColumn read_column(std::string_view sql, Tokens* token) {
  DefinedColumn column{**token, {}, {}};
  token->next();
  const size_t begin = std::min(token->begin(), sql.size());
  size_t end = begin;
  // The depth keeps the comma in "(10, 2)" from ending the column: it is 1 there, and 0 again
  // behind the closing parenthesis.
  for (int depth = 0; *token; token->next()) {
    if (!depth && (ends_definition(*token) ||
                   is_one_of(*token, {"CONSTRAINT", "PRIMARY", "UNIQUE", "CHECK", "NOT", "NULL",
                                      "DEFAULT", "COLLATE", "REFERENCES", "GENERATED", "AS"})))
      break;
    depth += (**token == "(") - (**token == ")");
    end = token->end();
  }
  column.type = sql.substr(begin, end - begin);
  column.constraints = read_to_end(sql, token);
  return column;
}

// A default without parentheses: "-1.5", "DATE '2021-01-31'", "'2021-01-31'::date".
std::string_view read_default(std::string_view sql, const Tokens& token) {
  // Works on a copy, so the caller's token stays at the default. The first token that begins with
  // neither a quote nor a colon ends it, so a NOT NULL behind it isn't taken along.
  Tokens next = token;
  if (*next == "-" || *next == "+") next.next();
  size_t end = next.end();
  for (next.next(); next && ((*next)[0] == '\'' || (*next)[0] == ':'); next.next())
    end = next.end();
  return sql.substr(token.begin(), end - token.begin());
}

// The expressions in what is said of a column, or of the whole table.
void find_expressions(std::string_view constraints, std::string_view type,
                      DefinedExpressions* all) {
  for (Tokens token(constraints); token;) {
    const bool is_default = token.is("DEFAULT");
    // Whoever reads a text as a default finds a date in it, but none in CURRENT_DATE + 30.
    const bool has_expression = token.is("CHECK") || token.is("AS") ||
                                (is_default && type_of(type).kob_type == GX_DATE_TYPE);
    // Behind the keyword there are three cases. Parentheses after CHECK or AS, or after the
    // DEFAULT of a date, hold an expression; a DEFAULT without them is a plain value; other
    // parentheses are passed as a whole in the next round, with whatever words they contain.
    token.skip();
    if (has_expression && *token == "(")
      all->push_back({DefinedExpression::kValue, take_parentheses(constraints, &token), {}});
    else if (is_default && token && *token != "(")
      all->push_back(
          {DefinedExpression::kDefault, read_default(constraints, token), std::string(type)});
  }
}

// A new table can't be read yet, so a sub-select stands in for it: for visits (id integer) that is
// (SELECT CAST(NULL AS integer) AS id) AS visits. A table that gets a column is there already, and
// the new one is put beside its own. Any other statement has no columns here and gives nothing.
DefinedExpressions of_columns(const DefinedTable& table) {
  DefinedExpressions all;
  std::string columns;
  for (const DefinedColumn& column : table.columns) {
    // A column of "date" holds texts, unlike a CAST to that.
    const bool is_text = type_of(column.type).kob_type == GX_STRING_TYPE;
    add_to(columns, "CAST(NULL AS " + (is_text ? "text" : std::string(column.type)) + ") AS " +
                        std::string(column.name));
    find_expressions(column.constraints, column.type, &all);
  }
  for (const std::string_view constraint : table.constraints)
    find_expressions(constraint, "", &all);
  const std::string name = quoted(from_utf8(table.name)), schema = quoted(from_utf8(table.schema)),
                    others = table.is_new
                                 ? ""
                                 : " FROM " + (table.schema.empty() ? "" : schema + ".") + name;
  // This must wait until all columns are known, since a CHECK may name one that comes later.
  for (DefinedExpression& e : all)
    if (e.kind == DefinedExpression::kValue)
      e.rows = "(SELECT " + (table.is_new ? columns : "*, " + columns) + others + ") AS " + name;
  return all;
}

// --- Others -------------------------------------------------------------------------------------

std::string_view rest_of(std::string_view sql, size_t begin) {
  // Where only blanks and semicolons are left, find_last_not_of() gives npos, and adding 1 makes
  // that 0: an empty text.
  const std::string_view rest = sql.substr(std::min(begin, sql.size()));
  return rest.substr(0, rest.find_last_not_of("; \t\r\n") + 1);
}

// The next term of an index, which the token passes.
DefinedExpression take_indexed(std::string_view sql, Tokens* token, const std::string& table) {
  const auto is_at_end = [&] { return ends_definition(*token) || **token == ")"; };
  const size_t begin = token->begin();
  const std::string_view name = **token;
  const bool is_name = name != "(";
  token->skip();
  // A name counts as a column only when the term ends behind it or goes on with one of these
  // words. "name DESC" is a key, "name"; in "lower(name) DESC" a parenthesis follows, so it is the
  // value "lower(name)".
  if (is_name && (is_at_end() || is_one_of(*token, {"COLLATE", "ASC", "DESC"}))) {
    while (!is_at_end()) token->skip();
    return {DefinedExpression::kKey, name, table};
  }
  while (!is_at_end() && !is_one_of(*token, {"ASC", "DESC"})) token->skip();
  const std::string_view term = sql.substr(begin, token->begin() - begin);
  while (!is_at_end()) token->skip();
  return {DefinedExpression::kValue, term.substr(0, term.find_last_not_of(" \t\r\n") + 1), table};
}

DefinedExpressions of_index(std::string_view sql, const DefinedName& index) {
  const std::string table(index.table);
  Tokens token = index.behind;
  DefinedExpressions all;
  while (token && *token != ")") {
    token.next();  // the parenthesis, or a comma
    DefinedExpression term = take_indexed(sql, &token, table);
    // Plain columns are passed on only for a unique index; expressions are for either kind.
    if (term.kind != DefinedExpression::kKey || index.is_unique) all.push_back(std::move(term));
  }
  token.next();
  // The condition of a partial index, which goes to the end of the text.
  if (token.is("WHERE"))
    all.push_back({DefinedExpression::kValue, rest_of(sql, token.end()), table});
  return all;
}

// Both NEW and OLD are offered, whatever the trigger is for. The condition behind WHEN and each
// statement of the body become expressions of their own.
DefinedExpressions of_trigger(std::string_view sql, const DefinedName& trigger) {
  DefinedExpressions all;
  Tokens token = trigger.behind;
  // It lies beside its trigger (own_file.h).
  const std::string table(trigger.is_temporary() ? trigger.table : column_in(trigger.table));
  const std::string rows = table + " AS new, " + table + " AS old";
  skip_words(&token, {"FOR", "EACH", "ROW"});
  const size_t condition = token.end();
  const bool has_condition = token.is("WHEN");
  while (token && !token.is("BEGIN")) {
    if (*token == ".") token.next();  // "new.begin"
    token.skip();
  }
  if (has_condition && token)
    all.push_back(
        {DefinedExpression::kValue, sql.substr(condition, token.begin() - condition), rows});
  // END is looked for only where a statement would begin, so that of a CASE inside one doesn't end
  // the body. A statement counts once its semicolon has been found.
  for (token.next(); token && !token.is("END"); token.next()) {
    const size_t begin = token.begin();
    while (token && *token != ";") token.skip();
    if (token)
      all.push_back(
          {DefinedExpression::kStatement, sql.substr(begin, token.begin() - begin), rows});
  }
  return all;
}

// Behind the name of the table.
void read_columns(std::string_view sql, Tokens token, DefinedTable* table) {
  // CREATE TABLE ... AS SELECT has no such list and leaves the table without columns.
  if (*token != "(") return;
  const std::string_view list = take_parentheses(sql, &token);
  // Both readers stop at the comma behind their part, and next() passes it.
  for (Tokens part(list); part; part.next()) {
    if (is_one_of(part, {"CONSTRAINT", "PRIMARY", "UNIQUE", "CHECK", "FOREIGN"}))
      table->constraints.push_back(read_to_end(list, &part));
    else
      table->columns.push_back(read_column(list, &part));
  }
  table->options = sql.substr(std::min(token.begin(), sql.size()));
}

// "ALTER TABLE shop.visits ADD COLUMN day date"
DefinedTable changed_table(std::string_view sql) {
  // Only ADD brings a column. Other changes, such as RENAME, give just the names, and a text that
  // isn't ALTER TABLE gives an empty table.
  DefinedTable table;
  Tokens token(sql);
  for (const std::string_view word : {"ALTER", "TABLE"}) {
    if (!token.is(word)) return table;
    token.next();
  }
  const std::string_view name = take_name(sql, &token);
  table.schema = unquoted(owner_in(name));
  table.name = unquoted(column_in(name));
  if (!token.is("ADD")) return table;
  token.next();
  skip_words(&token, {"COLUMN"});
  table.columns.push_back(read_column(sql, &token));
  return table;
}

}  // namespace

// For CREATE UNIQUE INDEX a ON visits (name) this finds the name "a" and the table "visits", and
// `behind` stops at the parenthesis. For a table or view it stops right behind the name. With any
// other word after CREATE, `kind` isn't set and no name is read.
DefinedName::DefinedName(std::string_view sql) : behind(sql) {
  if (!behind.is("CREATE")) return;
  behind.next();
  says_temporary = is_one_of(behind, {"TEMP", "TEMPORARY"});
  is_unique = behind.is("UNIQUE");
  if (says_temporary || is_unique) behind.next();
  if (!is_one_of(behind, {"TABLE", "VIEW", "INDEX", "TRIGGER"})) return;
  kind = *behind;
  behind.next();
  skip_words(&behind, {"IF", "NOT", "EXISTS"});
  const std::string_view named = take_name(sql, &behind);
  schema = owner_in(named);
  name = column_in(named);
  if (!is("INDEX") && !is("TRIGGER")) return;
  while (behind && !behind.is("ON")) behind.next();
  behind.next();
  table = take_name(sql, &behind);
}

// The word TEMP isn't needed: the schema "temp" before its own name, or before that of the table
// it is for, says the same.
bool DefinedName::is_temporary() const {
  return says_temporary || is_same_word(unquoted(schema), "temp") ||
         is_same_word(unquoted(owner_in(table)), "temp");
}

DefinedTable defined_table(std::string_view sql) {
  const DefinedName made(sql);
  if (!made.is("TABLE")) return changed_table(sql);
  DefinedTable table;
  table.schema = unquoted(made.schema);
  table.name = unquoted(made.name);
  table.is_new = true;
  table.is_temporary = made.says_temporary;
  read_columns(sql, made.behind, &table);
  return table;
}

bool has_word(std::string_view sql, std::string_view word) {
  // A word within parentheses doesn't count, since skip() goes past them as a whole.
  for (Tokens token(sql); token; token.skip())
    if (token.is(word)) return true;
  return false;
}

std::vector<DefinedExpression> defined_expressions(std::string_view sql) {
  const DefinedName made(sql);
  if (unquoted(made.name).starts_with("kob_")) return {};
  return made.is("INDEX")     ? of_index(sql, made)
         : made.is("TRIGGER") ? of_trigger(sql, made)
                              : of_columns(defined_table(sql));
}

Wording word_definition(
    std::string_view sql,
    const std::function<Wording(const DefinedExpression&, std::string_view)>& word) {
  Wording all;
  const char* copied = sql.data();
  for (const DefinedExpression& e : defined_expressions(sql)) {
    const bool is_value = e.kind == DefinedExpression::kValue;
    // A value alone is no statement, so it is shown as the condition of a SELECT from its rows.
    // The answer must begin with the same words, for exactly as many characters are cut from it
    // below. Keys, defaults and statements are handed over as they stand.
    const std::string before = is_value ? "SELECT * FROM " + e.rows + " WHERE " : "";
    const Wording one = word(e, before + std::string(e.text));
    if (one.refused) return one;
    // An empty answer means no change. `copied` stays where it is, and the text is taken over
    // unchanged with the next piece.
    if (one.sql.empty()) continue;
    // First what stands between the last replaced expression and this one, then the answer without
    // its beginning. This works only because the expressions come in the order of the text.
    all.sql.append(copied, e.text.data()).append(one.sql, before.size());
    copied = e.text.data() + e.text.size();
  }
  // Without any change the result stays empty instead of repeating the text.
  if (!all.sql.empty()) all.sql.append(copied, sql.data() + sql.size());
  return all;
}

}  // namespace kob::store
