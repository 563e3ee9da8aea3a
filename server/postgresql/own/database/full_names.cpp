#include "own/database/full_names.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "own/database/dialect.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

bool is_any(std::string_view word, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view one) { return is_same_word(word, one); });
}
bool is_sign(std::string_view word) {
  return !word.empty() && std::string_view("+-*/<>=~!@#%^&|`?").find(word[0]) != word.npos;
}

// Goes through a text once, word by word.
class FullNames {
 public:
  explicit FullNames(std::string_view text) : text_(text), token_(text) {
    while (token_) take_word();
    sql.append(text_.substr(copied_));
  }

  std::string sql;

 private:
  void take_word() {
    look_for_marks();
    const std::string_view word = *token_;
    const size_t begin = token_.begin();
    end_ = token_.end();
    token_.next();
    follow(word);
    if (is_sign(word))
      take_operator(begin);
    else if (is_function(word))
      replace(begin, begin, "pg_catalog.");
    else if (word == "IN" && before_ != "NOT" && is_query_behind())
      replace(begin, end_, "OPERATOR(pg_catalog.=) ANY");
    before_ = word;
  }

  void look_for_marks() {
    const std::string_view between = text_.substr(end_, token_.begin() - end_);
    if (between.size() < 2) return;
    const size_t begins = between.rfind(kBeginsClients), ends = between.rfind(kEndsClients);
    if (begins != ends)
      is_clients_ = ends == between.npos || (begins != between.npos && begins > ends);
  }

  void follow(std::string_view word) {
    depth_ += (word == "(") - (word == ")");
    // Definitions declare things, and their "=" is no operator. Conditions and defaults in them may
    // be those of others.
    if (before_.empty() || (before_ == ";" && !depth_))
      is_query_ = is_any(word, {"DELETE", "INSERT", "UPDATE", "VALUES", "WITH"});
    is_query_ |= is_any(word, {"SELECT"});
    if (depth_ < set_ || (depth_ == set_ && is_any(word, {"WHERE", "FROM", "RETURNING", ";"})))
      set_ = kNone;
    if (is_any(word, {"SET"})) set_ = depth_;
    if (set_ == depth_) sets_ |= word == "," || is_any(word, {"SET"});
  }

  // What definitions and clients have written stays.
  void replace(size_t begin, size_t end, std::string_view with) {
    if (!is_query_ || is_clients_) return;
    sql.append(text_.substr(copied_, begin - copied_)).append(with);
    copied_ = end;
  }

  void take_operator(size_t begin) {
    for (; token_.begin() == end_ && is_sign(*token_); token_.next()) end_ = token_.end();
    const std::string_view sign = text_.substr(begin, end_ - begin);
    const bool is_set = sign == "=" && set_ == depth_ && std::exchange(sets_, false),
               is_arithmetic = is_any(sign, {"+", "-", "*", "/", "%", "^"});
    if (!is_set && !is_arithmetic && before_ != "." && sign != "=>")
      replace(begin, end_, " OPERATOR(pg_catalog." + std::string(sign) + ")");
  }

  // "max(x)". Behind names, casts and AS stand types and columns: "::varchar(9)", "AS found(id)".
  bool is_function(std::string_view word) const {
    const char first = before_.empty() ? ';' : before_[0];
    const bool is_behind_keyword =
        first >= 'A' && first <= 'Z' && !is_any(before_, {"AS", "ORDINALITY"});
    return word[0] >= 'a' && word[0] <= 'z' && text_.substr(end_).starts_with('(') &&
           (is_behind_keyword || is_any(before_, {"(", ",", "["}) || is_sign(before_)) &&
           !is_any(word, {"coalesce", "greatest", "least", "nullif"}) &&  // words of SQL
           !names_rows();
  }
  // PostgreSQL writes that of views as "WITH found(id, name) AS (SELECT".
  bool names_rows() const {
    const size_t end = text_.find_first_of("')", end_);  // there are no texts among them
    const std::string_view behind = text_.substr(std::min(end, text_.size()));
    return behind.starts_with(") AS (") || behind.starts_with(") AS MATERIALIZED (") ||
           behind.starts_with(") AS NOT MATERIALIZED (");
  }
  bool is_query_behind() const {
    Tokens next = token_;
    next.next();
    return is_any(*next, {"SELECT", "TABLE", "WITH"});
  }

  static constexpr int kNone = -1;

  const std::string_view text_;
  Tokens token_;             // the one behind the word that is looked at
  std::string_view before_;  // and the one before it
  size_t end_ = 0;           // of the word
  size_t copied_ = 0;        // up to there
  bool is_query_ = false, is_clients_ = false;
  int depth_ = 0, set_ = kNone;  // how deep the SET stands whose columns get values
  bool sets_ = false;            // the next "=" there gives one
};

}  // namespace

std::string with_full_names(std::string_view sql) {
  // No mark stands before his words: hints for the planner have to be the first comment, and others
  // know a statement by its text, in pg_stat_activity and by current_query().
  const size_t mark = sql.starts_with(kBeginsClients) ? sizeof kBeginsClients - 1 : 0;
  const bool is_his = mark && sql.find(kEndsClients) == sql.npos;
  return is_his ? std::string(sql.substr(mark)) : FullNames(sql).sql.substr(mark);
}

}  // namespace kob::store
