/*
 * Makes SQL that clients write fit to stand within the server's own statements. divide() walks
 * once through the tokens of a text, puts kMistake into a piece that reaches beyond its place, and
 * for a Condition parts off what begins with ORDER, LIMIT and the like. Nothing is reported at
 * that point: the mistake shows when the statement is prepared.
 */
#include "server/store/database/condition.h"

#include <algorithm>
#include <array>

#include "own/database/database.h"
#include "own/database/dialect.h"
#include "own/database/statement.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// Nothing can stand behind it: the parenthesis never ends.
constexpr char kMistake[] = "(;";

constexpr std::array<std::string_view, 6> kEndsOfConditions = {"ORDER", "GROUP",     "LIMIT",
                                                               "UNION", "INTERSECT", "EXCEPT"};

struct Pieces {
  std::string first, rest;
};

std::string clients(const std::string& sql) {
  return sql.empty() ? sql : kBeginsClients + sql + kEndsClients;
}

// A sound text, up to the first word that ends a condition, and from there on.
Pieces divide(std::u16string_view text, bool is_condition) {
  std::string sql = to_utf8(text);
  if (sql.empty() && !text.empty()) return {kMistake, ""};  // half a character
  // People end what they write as if it were a statement.
  const size_t last = sql.find_last_not_of(" \t\r\n");
  // A lone ";" stays here and is refused in the loop.
  if (last != sql.npos && last > 0 && sql[last] == ';') sql.resize(last);
  size_t first = sql.npos;
  int depth = 0;
  Tokens token(sql);
  for (; token; token.next()) {
    depth += (*token == "(") - (*token == ")");
    if (depth < 0 || *token == ";") return {sql.substr(0, token.begin()) + kMistake, ""};
    const auto is = [&](std::string_view word) { return token.is(word); };
    // Words within parentheses don't count: "n IN (SELECT m FROM t LIMIT 3) ORDER BY n" is divided
    // at ORDER, not at LIMIT.
    if (is_condition && first == sql.npos && depth == 0 &&
        std::ranges::any_of(kEndsOfConditions, is))
      first = token.begin();
  }
  if (depth > 0 || token.is_open()) return {kMistake, ""};
  // Without the line feed the comment would swallow the parenthesis that the constructor puts
  // behind the piece.
  const std::string whole = sql + (token.ends_in_comment() ? "\n" : "");
  return {clients(whole.substr(0, first)), first == sql.npos ? "" : clients(whole.substr(first))};
}

}  // namespace

std::string piece_of_sql(std::u16string_view text) {
  return divide(text, false).first;
}

Condition::Condition(std::u16string_view text) {
  if (text.empty()) return;
  const Pieces pieces = divide(text, true);
  sql_ = "(" + pieces.first + ")";
  if (!pieces.rest.empty()) tail_ = " " + pieces.rest;
}

Condition Condition::on_names(std::u16string_view text) {
  const std::string sql = to_utf8(text);
  std::string with_letters;
  size_t copied = 0;
  bool is_pattern = false;
  for (Tokens token(sql); token; token.next()) {
    // In "name LIKE 'a%' AND n = 1" kByLetters goes right behind 'a%', and the return adds the
    // rest from there.
    if (is_pattern && (*token)[0] == '\'') {
      with_letters.append(sql, copied, token.end() - copied).append(kByLetters);
      copied = token.end();
    }
    is_pattern = token.is("LIKE") || token.is("ILIKE");
  }
  return Condition(copied ? from_utf8(with_letters + sql.substr(copied)) : std::u16string(text));
}

Condition& Condition::also(std::string_view condition) {
  // The constructor has put sql_ in parentheses, so a client's OR doesn't mix with this AND.
  add_to(sql_, condition, " AND ");
  return *this;
}

Statement prepare_clause(Database& database, const std::string& sql, int own_markers) {
  return without_markers(database, database.prepare(sql), own_markers);
}

Statement without_markers(Database& database, Statement statement, int own_markers) {
  // With own_markers at 2, a third marker in the clause leads to an empty Statement.
  if (statement.num_markers() <= own_markers) return statement;
  database.note({kNotBound, u"a marker can have no value here: write that into the clause"});
  return {};
}

}  // namespace kob::store
