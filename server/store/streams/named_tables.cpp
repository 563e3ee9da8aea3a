#include "server/store/streams/named_tables.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "own/database/dialect.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

bool is_any(const Tokens& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return token.is(word); });
}

// With or without quotes.
bool is_name(std::string_view word) {
  const char c = word.empty() ? ' ' : word[0];
  const bool is_letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' ||
                         static_cast<unsigned char>(c) > 127;
  return is_letter || (word.size() > 1 && (c == '"' || c == '`' || c == '['));
}

bool ends_tables(const Tokens& token) {
  return is_any(token, {"WHERE", "GROUP", "HAVING", "WINDOW", "ORDER", "LIMIT", "OFFSET", "FETCH",
                        "FOR", "UNION", "INTERSECT", "EXCEPT", "RETURNING", "VALUES"});
}

bool is_alias(const Tokens& token) {
  return is_name(*token) && !ends_tables(token) &&
         !is_any(token, {"ON", "USING", "JOIN", "INNER", "LEFT", "RIGHT", "FULL", "CROSS",
                         "NATURAL", "TABLESAMPLE", "INDEXED", "NOT"});
}

// What stands between two parentheses, or outside of all.
struct Level {
  bool selects = false;     // columns, which no FROM has ended yet
  bool has_tables = false;  // which commas and JOIN divide
};

// A name with its parts, of which the last three count.
struct Name {
  explicit Name(Tokens& token) : begin(token.begin()) {
    for (bool goes_on = true; token && goes_on;) {
      schema = std::exchange(table, std::exchange(column, *token));
      end_of_table = std::exchange(end, token.end());
      ++num_parts;
      token.next();
      goes_on = *token == ".";
      if (goes_on) token.next();
    }
  }
  std::string_view schema, table, column;
  const size_t begin;
  size_t end_of_table = 0, end = 0;
  int num_parts = 0;
};

}  // namespace

std::vector<NamedTable> tables_in(std::string_view sql) {
  std::vector<NamedTable> tables;
  std::vector<Level> levels(1);
  bool is_next = false;                 // a table may stand here
  bool takes_alias = true;              // ... and another name behind it
  std::string_view last, last_but_one;  // words
  for (Tokens token(sql); token;) {
    Level& level = levels.back();
    const std::string_view word = *token;
    const bool is_compared =  // "IS DISTINCT FROM" begins no tables
        is_same_word(last, "DISTINCT") &&
        (is_same_word(last_but_one, "IS") || is_same_word(last_but_one, "NOT"));
    last_but_one = std::exchange(last, word);
    if (!is_name(word) && !(is_next && word[0] == '\'')) {
      if (word == "(") levels.push_back({false, is_next});
      if (word == ")" && levels.size() > 1) levels.pop_back();
      is_next = word == "(" ? is_next : word == "," && level.has_tables;
    } else if (token.is("SELECT")) {
      level = {true, false};
      is_next = false;
    } else if (token.is("FROM")) {
      if (level.selects && !is_compared) level = {false, is_next = true};
    } else if (level.has_tables && token.is("JOIN")) {
      is_next = true;
    } else if (level.has_tables && ends_tables(token)) {
      level.has_tables = is_next = false;
    } else if (is_next && is_any(token, {"ONLY", "LATERAL", "WITH"})) {
      is_next = !token.is("WITH");
    } else if (token.is("TABLE") || (kTakesTableBehindIn && token.is("IN"))) {
      token.next();
      is_next = *token != "(";
      takes_alias = !is_next;
      continue;
    } else {
      const Name name(token);
      const bool asks_rows = std::exchange(is_next, false),
                 wants_alias = std::exchange(takes_alias, true) && asks_rows && !is_alias(token);
      if (*token == "(") continue;  // a function
      if (asks_rows)
        tables.push_back(
            {NamedTable::kRows, name.table, name.column, name.begin, name.end, wants_alias});
      else if (name.num_parts > 2)
        tables.push_back(
            {NamedTable::kColumn, name.schema, name.table, name.begin, name.end_of_table, false});
      continue;
    }
    token.next();
  }
  return tables;
}

}  // namespace kob::store
