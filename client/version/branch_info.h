// Records of branches for the library's own lists.
#ifndef KOB_CLIENT_VERSION_BRANCH_INFO_H_
#define KOB_CLIENT_VERSION_BRANCH_INFO_H_

#include "kob/branch.h"

// Makes memory that the caller owns a live record. Texts, the last reconcile and the ancestor
// moment before the last stay as they are.
GX_API void GXS_initialize_branchinfo(GX_BRANCHINFO* branch);
GX_API int32_t GXS_branch_info_ok(const GX_BRANCHINFO* branch);

// A record of the session in which a connection edits a branch.
GX_API void GXS_initialize_branchsession(GX_BRANCHSESSION* session);
GX_API int32_t GXS_branch_session_ok(const GX_BRANCHSESSION* session);

namespace kob {

// Just before the year 10000, where OLE dates end.
constexpr double kMomentLimit = 2958464.99999;

// Within the bound and the limit, which no NaN is.
inline bool is_moment(double moment, double lowest) {
  return moment >= lowest && moment < kMomentLimit;
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_BRANCH_INFO_H_
