// Ids of states as servers take them: old ones know 32 bits.
#ifndef KOB_CLIENT_VERSION_STATE_IDS_H_
#define KOB_CLIENT_VERSION_STATE_IDS_H_

#include <algorithm>
#include <initializer_list>

#include "client/connection/request.h"

namespace kob {

constexpr int32_t kWideStates = 92004;  // the first release with 64 bits

inline int32_t check_range(const Request& r, std::initializer_list<int64_t> ids) {
  return r.needs(kWideStates) && std::max(ids) > INT32_MAX ? GXE_INVALID_ID_RANGE : GXE_SUCCESS;
}

inline auto state_id(const Request& r, int64_t id) {
  return sent([id, is_narrow = r.needs(kWideStates) != 0](CHANLSYS* channel) {
    return is_narrow ? CH_write_long(channel, static_cast<int32_t>(id))
                     : CH_write_int64(channel, id);
  });
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_STATE_IDS_H_
