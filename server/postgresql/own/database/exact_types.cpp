/*
 * Inserts casts and quotes into a text of SQL, judging by neighbouring tokens and not by a
 * grammar. The constructor splits the text into all_ and visits the tokens in order, since in_set_
 * carries over from one to the next. look_at() handles calls, casts and column names,
 * look_at_number() whole numbers, and both note in added_ what goes where. sql() then copies the
 * text with these insertions. A cast to oid is added only where is_compared() finds a comparison
 * around the expression.
 */
#include "own/database/exact_types.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

class ExactTypes {
 public:
  explicit ExactTypes(std::string_view text) : text_(text) {
    for (Tokens token(text); token; token.next()) all_.push_back({token.begin(), token.end()});
    for (size_t i = 0; i < all_.size(); ++i) look_at(i);
  }
  // Copies the text up to each place, then what is added there. The differences are unsigned, so
  // the places have to be in the order of the text.
  std::string sql() const {
    std::string sql;
    size_t copied = 0;
    for (const auto& [place, what] : added_) {
      sql.append(text_.substr(copied, place - copied)).append(what);
      copied = place;
    }
    return sql.append(text_.substr(copied));
  }

 private:
  struct Place {
    size_t begin, end;
  };

  // Nothing outside of the text.
  std::string_view at(size_t i) const {
    // An index below the first token wraps round to a huge size_t and gives "" as well, so callers
    // may ask for i - 3 without a check.
    return i < all_.size() ? text_.substr(all_[i].begin, all_[i].end - all_[i].begin) : "";
  }
  bool is(size_t i, std::string_view word) const { return is_same_word(at(i), word); }
  bool is_comparison(size_t i) const { return at(i) == "=" || at(i) == "<" || at(i) == ">"; }
  static bool is_number(std::string_view word) {
    return !word.empty() && std::ranges::all_of(word, [](char c) { return c >= '0' && c <= '9'; });
  }

  // What stands from token `first` to `last`.
  bool is_compared(size_t first, size_t last) const {
    const size_t next = last + 1;
    // NOT may stand between IS and DISTINCT, hence next + 2. The last case is the column in "x IN
    // (SELECT this", which is compared with x.
    return is_comparison(first - 1) || is_comparison(next) || is(next, "IN") ||
           (is(next, "NOT") && is(next + 1, "IN")) ||
           (is(next, "IS") && (is(next + 1, "DISTINCT") || is(next + 2, "DISTINCT"))) ||
           (is(first - 1, "FROM") && is(first - 2, "DISTINCT")) || is_listed(first) ||
           (is(first - 1, "SELECT") && at(first - 2) == "(" && is(first - 3, "IN"));
  }
  // x IN (this, ...)
  bool is_listed(size_t i) const {
    int depth = 0;
    if (at(i - 1) != "(" && at(i - 1) != ",") return false;
    while (i-- > 0) {
      // Going back, depth falls below zero at the "(" that is still open around the token. For the
      // 3 in "x IN (1, f(2), 3)" it is 1 at ")", 0 at the "(" of f, and -1 behind IN.
      depth += (at(i) == ")") - (at(i) == "(");
      if (depth < 0) return is(i - 1, "IN");
    }
    return false;
  }
  size_t begin_of_name(size_t i) const { return at(i - 1) == "." ? i - 2 : i; }
  size_t end_of_call(size_t i) const {
    int depth = 0;
    for (++i; i < all_.size(); ++i) {
      depth += (at(i) == "(") - (at(i) == ")");
      if (!depth) break;
    }
    return i;
  }
  bool is_marker(size_t i) const {
    return at(i) == "?" || at(i).starts_with('$') || (is_number(at(i)) && at(i - 1) == "?");
  }

  void look_at(size_t i) {
    // Each list has to stay sorted for binary_search.
    constexpr std::string_view kTypes[] = {"regclass",     "regnamespace", "regproc",
                                           "regprocedure", "regrole",      "regtype"},
                               kNumbers[] = {"changes_id", "history_id", "notes_id", "table_id",
                                             "typinput"},
                               kNames[] = {"attname", "conname", "nspname",
                                           "relname", "rolname", "typname"};
    const std::string_view word = at(i);
    in_set_ = is(i, "SET") || (in_set_ && !is(i, "WHERE") && !is(i, "FROM"));
    if (at(i + 1) == ":") return;  // its type is given
    if (word.starts_with("to_reg") && at(i + 1) == "(") {
      const size_t end = end_of_call(i);
      // Without its ")" the call ends at all_.size(), where add() would find no token.
      const bool is_closed = end < all_.size();
      if (is_closed && at(end + 1) != ":" && is_compared(begin_of_name(i), end)) add(end, "::oid");
    } else if (std::ranges::binary_search(kTypes, word) && at(i - 1) == ":" && at(i + 1) != "[") {
      const size_t value = i - 3, begin = is_marker(value) && at(value) != "?" ? value - 1 : value;
      if (is_compared(begin, i)) add(i, "::oid");
    } else if (std::ranges::binary_search(kNumbers, word)) {
      // The column that gets a value in "SET table_id = 5" is not compared, and PostgreSQL takes
      // no cast there.
      const bool is_set = in_set_ && at(i + 1) == "=" && (is(i - 1, "SET") || at(i - 1) == ",");
      if (!is_set && is_compared(begin_of_name(i), i)) add(i, "::oid");
    } else if (std::ranges::binary_search(kNames, word)) {
      if (at(i + 1) == "|" || at(begin_of_name(i) - 1) == "|") add(i, "::text");
    } else if (is_number(word)) {
      look_at_number(i);
    }
  }
  // Beside a marker it gives that its type.
  void look_at_number(size_t i) {
    constexpr std::string_view kArithmetic = "+-*/%.|&[:";
    // Passes over all signs, so that "<>" counts as one comparison. "attnum > 0" becomes "attnum >
    // '0'", and PostgreSQL gives such a literal the type of attnum.
    size_t other = i - 1;
    while (is_comparison(other)) --other;
    const bool is_right = other != i - 1 && !is_marker(other),
               is_case = is(i - 1, "WHEN") || is_listed(i),
               is_nullif = at(i - 1) == "," && at(i + 1) == ")" && is_second_of_nullif(i),
               is_part = !at(i + 1).empty() && kArithmetic.find(at(i + 1)[0]) != kArithmetic.npos;
    // A number that begins a larger expression, as in "x = 2 + y", or has a cast behind it, stays.
    if (is_part || !(is_right || is_case || is_nullif)) return;
    added_.emplace_back(all_[i].begin, "'");
    add(i, "'");
  }
  bool is_second_of_nullif(size_t i) const {
    int depth = 0;
    while (i-- > 0) {
      depth += (at(i) == ")") - (at(i) == "(");
      if (depth < 0) return is(i - 1, "nullif");
    }
    return false;
  }
  void add(size_t behind, const char* what) { added_.emplace_back(all_[behind].end, what); }

  const std::string_view text_;
  std::vector<Place> all_;
  std::vector<std::pair<size_t, const char*>> added_;
  bool in_set_ = false;
};

}  // namespace

std::string with_exact_types(std::string_view question) {
  return ExactTypes(question).sql();
}

}  // namespace kob::store
