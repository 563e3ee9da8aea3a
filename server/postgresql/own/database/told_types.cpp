#include "own/database/told_types.h"

#include <algorithm>
#include <charconv>

#include "kob/column.h"
#include "server/store/database/sql_tokens.h"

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
