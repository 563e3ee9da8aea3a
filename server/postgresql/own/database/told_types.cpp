#include "own/database/told_types.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "kob/column.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

Oid type_of_bound(int32_t type) {
  constexpr Oid kMoment = 1114, kMomentInZone = 1184;
  switch (type) {
    case GX_INT16_TYPE:
      return kInt16;
    case GX_INT32_TYPE:
      return kInt32;
    case GX_INT64_TYPE:
      return kInt64;
    case GX_FLOAT32_TYPE:
      return kFloat32;
    case GX_FLOAT64_TYPE:
      return kFloat64;
    case GX_DATE_TYPE:
      return kMoment;
    case GX_TIMESTAMP_TZ:
      return kMomentInZone;
    default:
      return 0;
  }
}

bool is_whole(Oid type) {
  return type == kInt16 || type == kInt32 || type == kInt64;
}

bool is_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// The number of a marker, or 0 for any other word.
size_t number_of(std::string_view word) {
  size_t number = 0;
  if (word.starts_with('$')) std::from_chars(word.data() + 1, word.data() + word.size(), number);
  return number;
}

// The words on both sides of a marker. An operator counts by the sign that is next to it.
struct Neighbours {
  std::string_view before, behind;
  bool is_in_list = false;  // "x IN (?, ?)"

  static bool compares(std::string_view sign) {
    return sign == "=" || sign == "<" || sign == ">" || sign == "!";
  }
  // A name can't stand right behind a value: it is AND, THEN, ORDER or the like.
  bool is_last() const {
    return behind.empty() || behind == ")" || behind == "," || behind == ";" ||
           is_letter(behind[0]);
  }
  bool is_compared() const {
    const auto is = [&](std::string_view word) {
      return std::ranges::equal(before, word, {}, [](char c) { return c & ~0x20; });
    };
    if (compares(behind)) return before.empty() || before == "(" || is_letter(before[0]);
    return is_last() && (is_in_list || compares(before) || is("BETWEEN") || is("AND"));
  }
};

}  // namespace

std::vector<Oid> types_of_bound(const MarkerTypes& bound, const std::vector<int>& present) {
  std::vector<Oid> types;
  for (size_t i = 0; i < bound.size(); ++i) {
    const size_t number = present.empty()      ? i + 1
                          : i < present.size() ? static_cast<size_t>(present[i])
                                               : 0;
    if (!number) continue;
    if (number > types.size()) types.resize(number);
    types[number - 1] = type_of_bound(bound[i]);
  }
  return types;
}

std::vector<Oid> without_compared(std::vector<Oid> types, std::string_view sql) {
  if (std::ranges::all_of(types, [](Oid type) { return !type || is_whole(type); })) return types;
  std::vector<bool> lists;  // for each parenthesis that is open
  std::string_view last;
  for (Tokens token(sql); token;) {
    const std::string_view word = *token, before = last;
    if (word == "(")
      lists.push_back(before.size() == 2 && (before[0] | 0x20) == 'i' && (before[1] | 0x20) == 'n');
    if (word == ")" && !lists.empty()) lists.pop_back();
    last = word;
    token.next();
    const size_t number = number_of(word);
    if (!number || number > types.size() || is_whole(types[number - 1])) continue;
    const Neighbours around{before, token ? *token : std::string_view(),
                            !lists.empty() && lists.back()};
    if (around.is_compared()) types[number - 1] = 0;
  }
  return types;
}

namespace {

constexpr std::string_view kSignsOfOperators = "+-*/<>=~!@#%^&|`?:", kBlanks = " \t\r\n";

// The whole operator at the end of a text, or at its beginning.
std::string_view operator_before(std::string_view sql) {
  sql = sql.substr(0, sql.find_last_not_of(kBlanks) + 1);
  return sql.substr(sql.find_last_not_of(kSignsOfOperators) + 1);
}
std::string_view operator_behind(std::string_view sql) {
  sql.remove_prefix(std::min(sql.find_first_not_of(kBlanks), sql.size()));
  return sql.substr(0, sql.find_first_not_of(kSignsOfOperators));
}

// Of "x > ?", or of "? > x".
Compared comparison_by(std::string_view sign, bool is_behind) {
  if (sign == "=" || sign == "<>" || sign == "!=") return Compared::kAlike;
  if (sign == ">" || sign == "<=") return is_behind ? Compared::kFromHigh : Compared::kFromLow;
  if (sign == "<" || sign == ">=") return is_behind ? Compared::kFromLow : Compared::kFromHigh;
  return Compared::kNot;
}

// Goes from word to word, and tells of each marker how it is compared.
class ComparisonFinder {
 public:
  ComparisonFinder(std::string_view sql, size_t num_markers)
      : sql_(sql), all_(num_markers), is_known_(num_markers) {}

  std::vector<Compared> find() {
    std::string_view last;
    for (Tokens token(sql_); token;) {
      const std::string_view word = *token, before = std::exchange(last, word);
      const size_t begin = token.begin(), end = token.end();
      follow(token, before);
      token.next();
      const size_t number = number_of(word);
      if (!number || number > all_.size()) continue;
      const Neighbours around{before, token ? *token : std::string_view(),
                              !lists_.empty() && lists_.back()};
      note(number - 1, comparison(around, operator_before(sql_.substr(0, begin)),
                                  operator_behind(sql_.substr(end))));
    }
    return std::move(all_);
  }

 private:
  size_t depth() const { return lists_.size() + 1; }

  void follow(const Tokens& token, std::string_view before) {
    if (*token == "(") lists_.push_back(is_same_word(before, "IN"));
    if (*token == ")" && !lists_.empty()) lists_.pop_back();
    if (token.is("SET")) set_ = depth();
    if (set_ == depth() && (token.is("WHERE") || token.is("FROM"))) set_ = 0;
    is_low_ = is_same_word(before, "BETWEEN");
    is_high_ = is_same_word(before, "AND") && between_ == depth();
    if (is_high_) between_ = 0;
    if (is_low_)
      between_ = token.is("SYMMETRIC") ? 0 : depth();  // that has its bounds in any order
  }

  Compared comparison(const Neighbours& around, std::string_view sign_before,
                      std::string_view sign_behind) const {
    const bool is_set = set_ == depth() && sign_before == "=";
    if (!around.is_compared() || is_set) return Compared::kNot;
    if (!sign_before.empty()) return comparison_by(sign_before, false);
    if (!sign_behind.empty()) return comparison_by(sign_behind, true);
    if (is_low_) return Compared::kFromHigh;
    if (is_high_) return Compared::kFromLow;
    const bool is_member = around.is_in_list && (around.before == "(" || around.before == ",");
    return is_member ? Compared::kAlike : Compared::kNot;
  }

  // One that stands at several places has one value in all of them.
  void note(size_t marker, Compared how) {
    const bool is_same = !is_known_[marker] || all_[marker] == how;
    all_[marker] = is_same ? how : Compared::kNot;
    is_known_[marker] = true;
  }

  const std::string_view sql_;
  std::vector<Compared> all_;
  std::vector<bool> is_known_;
  std::vector<bool> lists_;  // of each parenthesis that is open: behind IN?
  // How deep the BETWEEN stands whose AND is still to come, and the SET whose values are no
  // comparisons; 0 without one.
  size_t between_ = 0, set_ = 0;
  bool is_low_ = false, is_high_ = false;  // the word is a bound of a BETWEEN
};

}  // namespace

std::vector<Compared> comparisons(std::string_view sql, size_t num_markers) {
  return ComparisonFinder(sql, num_markers).find();
}

bool is_about_types(const Failure& failure) {
  // No such function or operator, or several; types that don't fit each other; none at all.
  constexpr std::string_view kRefusals[] = {"42883", "42725", "42804", "42846",
                                            "42P08", "42P18", "22P02"};
  return std::ranges::any_of(kRefusals, [&](std::string_view state) { return failure.is(state); });
}

size_t undetermined_marker(const Failure& failure) {
  const size_t place = failure.message.find(u'$');
  if (!failure.is("42P18") || place == failure.message.npos) return 0;
  size_t number = 0;
  for (size_t i = place + 1; i < failure.message.size() && number < 65536; ++i) {
    const char16_t digit = failure.message[i];
    if (digit < u'0' || digit > u'9') break;
    number = number * 10 + static_cast<size_t>(digit - u'0');
  }
  return number;
}

}  // namespace kob::store
