/*
 * Finds the tables in a text of SQL in one pass over its words, without parsing it in full. A flag
 * tells whether a table may stand at the present word, and a stack of levels, one for the text and
 * one for each open parenthesis, tells what commas and keywords mean there. Signs, keywords and
 * names each take their own words off the shared tokens and set the flag for what follows. A name
 * that is no function is noted for its rows if the flag was set, else as the table of a column if
 * it has at least three parts.
 */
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

// "AS" is not among the exceptions, so "roads AS r" counts as having an alias just as "roads r"
// does.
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
      // The parts move up by one: "main.roads" leaves `schema` empty, "main" in `table` and
      // "roads" in `column`, which is why take_name() shifts them where rows are asked for.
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

// Goes from word to word, and knows whether a table may stand there.
class TableFinder {
 public:
  explicit TableFinder(std::string_view sql) : token_(sql) {}

  std::vector<NamedTable> find() {
    while (token_) {
      const std::string_view word = *token_;
      if (!is_name(word) && !(is_next_ && word[0] == '\''))
        take_sign();
      else if (!take_keyword())
        take_name();
      last_but_one_ = std::exchange(last_, word);
    }
    return std::move(tables_);
  }

 private:
  void take_sign() {
    const bool begins = *token_ == "(";
    if (!begins) is_next_ = *token_ == "," && levels_.back().has_tables;
    // The level inherits the flag: commas in "FROM (a, b)" divide tables, those in "count(a, b)"
    // don't.
    if (begins) levels_.push_back({false, is_next_});
    // The level of the text itself stays even after a surplus ")", since levels_.back() needs one.
    if (*token_ == ")" && levels_.size() > 1) levels_.pop_back();
    token_.next();
  }

  // False for a name.
  bool take_keyword() {
    Level& level = levels_.back();
    if (token_.is("SELECT")) {
      level = {true, false};
      is_next_ = false;
    } else if (token_.is("FROM")) {
      // In "extract(year FROM d)" the parenthesis has a level of its own where nothing selects, so
      // that `d` is no table.
      if (level.selects && !is_compared()) level = {false, is_next_ = true};
    } else if (level.has_tables && token_.is("JOIN")) {
      is_next_ = true;
    } else if (level.has_tables && ends_tables(token_)) {
      level.has_tables = is_next_ = false;
    } else if (is_next_ && is_any(token_, {"ONLY", "LATERAL", "WITH"})) {
      is_next_ = !token_.is("WITH");
    } else if (token_.is("TABLE") || (kTakesTableBehindIn && token_.is("IN"))) {
      token_.next();
      is_next_ = *token_ != "(";
      // Behind "x IN roads" no alias can stand, so none is wanted. "x IN (" leaves the rest to the
      // new level.
      takes_alias_ = !is_next_;
      return true;
    } else {
      return false;
    }
    token_.next();
    return true;
  }

  // "IS DISTINCT FROM" begins no tables.
  bool is_compared() const {
    return is_same_word(last_, "DISTINCT") &&
           (is_same_word(last_but_one_, "IS") || is_same_word(last_but_one_, "NOT"));
  }

  void take_name() {
    const Name name(token_);
    // The token is behind the name by now. With the flag cleared, an alias that follows is passed
    // over as a name of one part, and the arguments of a function in FROM open a level without
    // tables.
    const bool asks_rows = std::exchange(is_next_, false),
               wants_alias = std::exchange(takes_alias_, true) && asks_rows && !is_alias(token_),
               is_function = *token_ == "(";
    if (is_function) return;
    if (asks_rows)
      tables_.push_back(
          {NamedTable::kRows, name.table, name.column, name.begin, name.end, wants_alias});
    else if (name.num_parts > 2)
      tables_.push_back(
          {NamedTable::kColumn, name.schema, name.table, name.begin, name.end_of_table, false});
  }

  Tokens token_;
  std::vector<NamedTable> tables_;
  std::vector<Level> levels_ = std::vector<Level>(1);
  bool is_next_ = false;                  // a table may stand here
  bool takes_alias_ = true;               // ... and another name behind it
  std::string_view last_, last_but_one_;  // words
};

}  // namespace

std::vector<NamedTable> tables_in(std::string_view sql) {
  return TableFinder(sql).find();
}

}  // namespace kob::store
