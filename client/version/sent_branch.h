// A branch as a part of a request (request.h).
#ifndef KOB_CLIENT_VERSION_SENT_BRANCH_H_
#define KOB_CLIENT_VERSION_SENT_BRANCH_H_

#include "client/connection/request.h"
#include "client/protocol/state_record.h"

namespace kob {

inline auto sent_branch(const GX_BRANCHINFO* branch) {
  return sent([branch](CHANLSYS* channel) { return CH_write_branch(channel, branch); });
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_SENT_BRANCH_H_
