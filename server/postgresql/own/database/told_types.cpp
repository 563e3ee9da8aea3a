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

}  // namespace

std::vector<Compared> comparisons(std::string_view sql, size_t num_markers) {
  std::vector<Compared> all(num_markers);
  std::vector<bool> is_known(num_markers), lists;  // of each parenthesis that is open: behind IN?
  // How many of them, and one more, are around the BETWEEN whose AND is still to come, and around
  // the SET whose values are no comparisons.
  size_t between = 0, set = 0;
  std::string_view last;
  for (Tokens token(sql); token;) {
    const std::string_view word = *token, before = std::exchange(last, word);
    const size_t begin = token.begin(), end = token.end();
    if (word == "(") lists.push_back(is_same_word(before, "IN"));
    if (word == ")" && !lists.empty()) lists.pop_back();
    const size_t depth = lists.size() + 1;
    if (token.is("SET")) set = depth;
    if (set == depth && (token.is("WHERE") || token.is("FROM"))) set = 0;
    const bool is_low = is_same_word(before, "BETWEEN"),
               is_high = is_same_word(before, "AND") && between == depth;
    if (is_high) between = 0;
    if (is_low) between = token.is("SYMMETRIC") ? 0 : depth;  // that has its bounds in any order
    token.next();
    const size_t number = number_of(word);
    if (!number || number > num_markers) continue;
    const Neighbours around{before, token ? *token : std::string_view(),
                            !lists.empty() && lists.back()};
    const std::string_view sign_before = operator_before(sql.substr(0, begin)),
                           sign_behind = operator_behind(sql.substr(end));
    Compared how = Compared::kNot;
    if (!around.is_compared() || (set == depth && sign_before == "="))
      how = Compared::kNot;
    else if (!sign_before.empty() || !sign_behind.empty())
      how = sign_before.empty() ? comparison_by(sign_behind, true)
                                : comparison_by(sign_before, false);
    else if (is_low || is_high)
      how = is_low ? Compared::kFromHigh : Compared::kFromLow;
    else if (around.is_in_list && (before == "(" || before == ","))
      how = Compared::kAlike;
    // One that stands at several places has one value in all of them.
    if (is_known[number - 1] && all[number - 1] != how) how = Compared::kNot;
    is_known[number - 1] = true;
    all[number - 1] = how;
  }
  return all;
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
