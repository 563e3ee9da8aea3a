// A branch as a part of a request (request.h).
#ifndef KOB_CLIENT_VERSION_SENT_BRANCH_H_
#define KOB_CLIENT_VERSION_SENT_BRANCH_H_

#include "base/protocol/state_record.h"
#include "base/system/verify.h"
#include "client/connection/request.h"
#include "client/version/branch_info.h"
#include "client/version/missing_name.h"

namespace kob {

// Is it a live record that says a branch?
inline int32_t check_branch(const GX_BRANCHINFO* branch) {
  const int32_t status = GXS_branch_info_ok(branch);
  return status ? status : explain_name(GXS_verify_branch(branch));
}

inline auto sent_branch(const GX_BRANCHINFO* branch) {
  return sent([branch](CHANLSYS* channel) { return CH_write_branch(channel, branch); });
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_SENT_BRANCH_H_
