// A number as SQL and names write it.
#ifndef KOB_BASE_SYSTEM_DECIMAL_H_
#define KOB_BASE_SYSTEM_DECIMAL_H_

#include <string>

#include "base/system/text.h"

namespace kob {

inline Text decimal(int64_t number) {
  const std::string digits = std::to_string(number);
  return Text(digits.begin(), digits.end());
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_DECIMAL_H_
