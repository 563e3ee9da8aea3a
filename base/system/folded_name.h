// Names as PostgreSQL has them when they are written without quotes.
#ifndef KOB_BASE_SYSTEM_FOLDED_NAME_H_
#define KOB_BASE_SYSTEM_FOLDED_NAME_H_

#include "base/system/text.h"

namespace kob {

// In small letters, but only A to Z have such: "Ämter" stays what it is.
inline Text folded(TextView name) {
  Text letters(name);
  for (WChar& c : letters)
    if (c >= u'A' && c <= u'Z') c += u'a' - u'A';
  return letters;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_FOLDED_NAME_H_
