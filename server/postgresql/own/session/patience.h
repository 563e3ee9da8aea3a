// How long a session waits for what others have locked.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_PATIENCE_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_PATIENCE_H_

#include <algorithm>
#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// Work that waits so long for what others have locked, or for ever if that is 0.
template <class Work>
int32_t with_patience(Session& s, int64_t milliseconds, Work&& work) {
  const auto wait = [&](int64_t longest) {
    return s.run(("SET lock_timeout = " + std::to_string(longest)).c_str());
  };
  if (int32_t status = wait(std::min<int64_t>(milliseconds, INT32_MAX))) return status;
  const int32_t status = work(), restored = wait(Database::kPatience);
  return status ? status : restored;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_PATIENCE_H_
