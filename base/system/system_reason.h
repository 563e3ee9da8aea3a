// Why the system has refused something.
#ifndef KOB_BASE_SYSTEM_SYSTEM_REASON_H_
#define KOB_BASE_SYSTEM_SYSTEM_REASON_H_

#include <cstring>
#include <string>

namespace kob {

// Of an errno. The text that strerror() has for people is in the character set of the machine,
// which need not be UTF-8.
inline std::string system_reason(int error) {
  const char* const reason = strerrordesc_np(error);
  return reason ? reason : "error " + std::to_string(error);
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_SYSTEM_REASON_H_
