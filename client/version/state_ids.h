// Ids of states as servers take them: old ones know 32 bits.
#ifndef KOB_CLIENT_VERSION_STATE_IDS_H_
#define KOB_CLIENT_VERSION_STATE_IDS_H_

#include <algorithm>
#include <initializer_list>

#include "client/connection/request.h"

namespace kob {

inline int32_t check_range(const Request& r, std::initializer_list<int64_t> ids) {
  return r.needs(kWideStates) && std::max(ids) > INT32_MAX ? GXE_INVALID_ID_RANGE : GXE_SUCCESS;
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_STATE_IDS_H_
