// Why a record of a version or a branch has no name. One with a dot is refused when it is set,
// where no connection can tell a reason, and most callers ask only when they use the record.
#ifndef KOB_CLIENT_VERSION_MISSING_NAME_H_
#define KOB_CLIENT_VERSION_MISSING_NAME_H_

#include "base/geometry/tq.h"
#include "kob/status.h"

namespace kob {

// Within a request. Gives the status of the record back.
inline int32_t explain_name(int32_t status) {
  if (status == GXE_INVALID_VERSION_NAME || status == GXE_INVALID_BRANCH_NAME)
    TqsSetReason(
        status,
        "the record has no name; a dot would part owner and name, so one with a dot stands "
        "in double quotes, as \"plan 1.2\"");
  return status;
}

}  // namespace kob

#endif  // KOB_CLIENT_VERSION_MISSING_NAME_H_
