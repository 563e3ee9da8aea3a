// Names as PostgreSQL has them when they are written without quotes.
#ifndef KOB_BASE_SYSTEM_FOLDED_NAME_H_
#define KOB_BASE_SYSTEM_FOLDED_NAME_H_

#include <algorithm>

#include "base/system/text.h"

namespace kob {

// In small letters, but only A to Z have such: "Ämter" stays what it is.
inline WChar folded_letter(WChar c) {
  return c >= u'A' && c <= u'Z' ? static_cast<WChar>(c + (u'a' - u'A')) : c;
}
inline Text folded(TextView name) {
  Text letters(name);
  for (WChar& c : letters) c = folded_letter(c);
  return letters;
}
// Are they one name there? SQLite and DuckDB have the same rule.
inline bool is_same_when_folded(TextView a, TextView b) {
  return std::ranges::equal(
      a, b, [](WChar one, WChar other) { return folded_letter(one) == folded_letter(other); });
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_FOLDED_NAME_H_
