#include "own/database/full_names.h"

#include <algorithm>
#include <initializer_list>
#include <utility>
#include <vector>

#include "own/database/dialect.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// Behind these an expression begins, and so a name with a parenthesis there is a function's.
constexpr std::string_view kBeforeExpressions[] = {
    "all",    "and",   "any",       "between", "by",      "case", "distinct", "else", "from",
    "having", "ilike", "in",        "join",    "lateral", "like", "limit",    "not",  "offset",
    "on",     "or",    "returning", "select",  "some",    "then", "using",    "when", "where"};
// And here it has ended.
constexpr std::string_view kBehindExpressions[] = {"as",     "asc",   "desc",  "do",        "end",
                                                   "except", "for",   "group", "intersect", "is",
                                                   "nulls",  "order", "set",   "union"};
// These are words of SQL.
constexpr std::string_view kNoFunctions[] = {
    "array",      "cast",         "coalesce",  "conflict",      "cube",          "exists",
    "extract",    "greatest",     "grouping",  "least",         "materialized",  "normalize",
    "nullif",     "operator",     "overlay",   "position",      "rollup",        "row",
    "substring",  "treat",        "trim",      "values",        "xmlattributes", "xmlconcat",
    "xmlelement", "xmlexists",    "xmlforest", "xmlnamespaces", "xmlparse",      "xmlpi",
    "xmlroot",    "xmlserialize", "xmltable"};
constexpr std::string_view kMoments[] = {"current_time", "current_timestamp", "localtime",
                                         "localtimestamp"};

class FullNames {
 public:
  explicit FullNames(std::string_view text) : text_(text) {
    size_t end = 0;
    bool is_clients = false;
    for (Tokens token(text); token; token.next()) {
      const std::string_view between = text.substr(end, token.begin() - end);
      const size_t begins = between.rfind(kBeginsClients), ends = between.rfind(kEndsClients);
      if (begins != ends)
        is_clients = ends == between.npos || (begins != between.npos && begins > ends);
      end = token.end();
      words_.push_back({token.begin(), end, is_clients});
    }
  }

  std::string sql() {
    for (size_t i = 0; i < words_.size(); ++i) {
      while (!closed_.empty() && closed_.back() == i) close();
      follow(i);
      if (is_query_ && !words_[i].is_clients) name(i);
    }
    while (!closed_.empty()) close();
    return std::move(sql_.append(text_.substr(copied_)));
  }

 private:
  struct Word {
    size_t begin, end;
    bool is_clients;
  };
  // "x BETWEEN ...", whose AND is still to come.
  struct Between {
    int depth;
    std::string_view value;
  };

  // Nothing outside of the text.
  std::string_view at(size_t i) const {
    return i < words_.size() ? text_.substr(words_[i].begin, words_[i].end - words_[i].begin) : "";
  }
  bool is(size_t i, std::string_view word) const { return is_same_word(at(i), word); }
  bool is_any(size_t i, std::initializer_list<std::string_view> words) const {
    return std::ranges::any_of(words, [&](std::string_view word) { return is(i, word); });
  }
  template <size_t N>
  bool is_in(const std::string_view (&words)[N], size_t i) const {
    return std::ranges::any_of(words, [&](std::string_view word) { return is(i, word); });
  }
  static bool is_name(std::string_view word) {
    if (word.empty()) return false;
    const char first = static_cast<char>(word[0] | 0x20);
    return (first >= 'a' && first <= 'z') || word[0] == '"' || word[0] == '_';
  }

  void replace(size_t begin, size_t end, std::string_view with) {
    sql_.append(text_.substr(copied_, begin - copied_)).append(with);
    copied_ = end;
  }
  void replace(size_t i, std::string_view with) { replace(words_[i].begin, words_[i].end, with); }

  // Definitions declare things, and their "=" is no operator.
  void follow(size_t i) {
    const std::string_view word = at(i);
    if (!i || (at(i - 1) == ";" && !depth_)) {
      is_definition_ = is(i, "CREATE");
      is_query_ = is_any(i, {"SELECT", "WITH", "INSERT", "UPDATE", "DELETE", "VALUES", "("});
      set_ = kNone;
    }
    is_query_ |= is_definition_ && is(i - 1, "AS") && is_any(i, {"SELECT", "WITH"});
    depth_ += (word == "(") - (word == ")");
    if (depth_ < set_ || (depth_ == set_ && is_any(i, {"WHERE", "FROM", "RETURNING"})))
      set_ = kNone;
    if (is(i, "SET")) set_ = depth_;
    if (set_ == depth_) sets_ |= is(i, "SET") || word == ",";
  }

  void name(size_t i) {
    if (is_operator(i))
      name_operator(i);
    else if (at(i + 1) == "(" && is_call(i))
      replace(words_[i].begin, words_[i].begin, "pg_catalog.");
    else if (is(i, "IN") && !is(i - 1, "NOT") && is_any(i + 2, {"SELECT", "WITH", "TABLE"}))
      replace(i, "OPERATOR(pg_catalog.=) ANY");
    else if (is(i, "LIKE") && !is(i - 1, "NOT"))
      put_operator("~~", i, i, true);
    else if (is(i, "BETWEEN"))
      begin_between(i);
    else if (is(i, "AND") && !betweens_.empty() && betweens_.back().depth == depth_)
      end_between(i);
  }

  // --- Operators ---

  bool is_sign(size_t i) const {
    constexpr std::string_view kSigns = "+-*/<>=~!@#%^&|`?";
    return !at(i).empty() && kSigns.find(at(i)[0]) != kSigns.npos;
  }
  bool goes_on(size_t i) const { return is_sign(i) && words_[i].begin == words_[i - 1].end; }
  // That begins here, and stands for itself.
  bool is_operator(size_t i) const {
    return is_sign(i) && at(i - 1) != "." && at(i - 1) != ":" && !(is_sign(i - 1) && goes_on(i));
  }
  size_t end_of_operator(size_t i) const {
    while (goes_on(i + 1)) ++i;
    return i;
  }
  std::string_view whole_operator(size_t i) const {
    const size_t begin = words_[i].begin;
    return text_.substr(begin, words_[end_of_operator(i)].end - begin);
  }
  static bool is_arithmetic(std::string_view sign) {
    return sign.size() == 1 && std::string_view("+-*/%^").find(sign[0]) != sign.npos;
  }
  static bool compares(std::string_view sign) {  // and doesn't shift bits
    return sign.find_first_not_of("<>=!") == sign.npos && sign != "<<" && sign != ">>";
  }
  void name_operator(size_t i) {
    const std::string_view sign = whole_operator(i);
    const bool is_set = sign == "=" && set_ == depth_ && std::exchange(sets_, false);
    if (!is_set && !is_arithmetic(sign)) put_operator(sign, i, end_of_operator(i), compares(sign));
  }
  void put_operator(std::string_view sign, size_t first, size_t last, bool compares) {
    const size_t end = compares ? end_of_right_side(last + 1) : 0;
    replace(words_[first].begin, words_[last].end,
            " OPERATOR(pg_catalog." + std::string(sign) + (end ? ") (" : ") "));
    if (end) closed_.push_back(end);
  }
  // With a schema a comparison comes no longer behind all other operators. So what it is compared
  // with gets parentheses when it has some of these. Else 0.
  size_t end_of_right_side(size_t i) const {
    bool has_operator = false;
    for (int depth = 0; i < words_.size(); ++i) {
      depth += (at(i) == "(") - (at(i) == ")");
      const bool ends = at(i) == "," || at(i) == ";" || is_in(kBeforeExpressions, i) ||
                        is_in(kBehindExpressions, i);
      if (depth < 0 || (!depth && ends)) break;
      has_operator |=
          !depth && (is(i, "OPERATOR") || (is_operator(i) && !is_arithmetic(whole_operator(i))));
    }
    return has_operator ? i : 0;
  }
  void close() {
    const size_t end = std::max(words_[closed_.back() - 1].end, copied_);
    replace(end, end, ")");
    closed_.pop_back();
  }

  // "x BETWEEN a AND b" is "x >= a AND x <= b". The rows of a window are no value.
  void begin_between(size_t i) {
    if (is_any(i - 1, {"ROWS", "RANGE", "GROUPS"})) return;
    size_t first = i - 1;
    while (at(first - 1) == ".") first -= 2;
    const bool is_whole = at(first - 1) == "(" || at(first - 1) == "," ||
                          (is_in(kBeforeExpressions, first - 1) && !is(first - 1, "NOT"));
    if (!is_whole || !is_name(at(first)) || is(i - 1, "NOT")) return;
    const size_t begin = words_[first].begin;
    betweens_.push_back({depth_, text_.substr(begin, words_[i - 1].end - begin)});
    replace(i, "OPERATOR(pg_catalog.>=)");
  }
  void end_between(size_t i) {
    replace(i, "AND " + std::string(betweens_.back().value) + " OPERATOR(pg_catalog.<=)");
    betweens_.pop_back();
  }

  // --- Functions ---

  bool is_call(size_t i) const {
    const std::string_view before = at(i - 1);
    const bool is_expression =
        is_name(before) ? is_in(kBeforeExpressions, i - 1)
                        : before == "(" || before == "," || before == "[" || is_sign(i - 1);
    return is_expression && is_name(at(i)) && !at(i).starts_with("kob_") &&
           !is_in(kBeforeExpressions, i) && !is_in(kNoFunctions, i) && !is_in(kMoments, i) &&
           !names_expression(i);
  }
  // "WITH a AS (...), b (columns) AS (...)"
  bool names_expression(size_t i) const {
    if (at(i - 1) != ",") return false;
    int depth = 0;
    for (++i; i < words_.size(); ++i) {
      depth += (at(i) == "(") - (at(i) == ")");
      if (!depth) break;
    }
    return is(i + 1, "AS") && (at(i + 2) == "(" || is_any(i + 2, {"MATERIALIZED", "NOT"}));
  }

  static constexpr int kNone = -1;

  const std::string_view text_;
  std::vector<Word> words_;
  std::string sql_;
  size_t copied_ = 0;  // up to there
  bool is_definition_ = false, is_query_ = false;
  int depth_ = 0, set_ = kNone;  // how deep the SET stands whose columns get values
  bool sets_ = false;            // the next "=" there gives one
  std::vector<Between> betweens_;
  std::vector<size_t> closed_;  // the words in front of which a parenthesis is closed
};

}  // namespace

std::string with_full_names(std::string_view sql) {
  const bool is_clients = sql.starts_with(kBeginsClients) && sql.find(kEndsClients) == sql.npos;
  return is_clients ? std::string(sql) : FullNames(sql).sql();
}

}  // namespace kob::store
