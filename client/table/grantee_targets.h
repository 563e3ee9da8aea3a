// The list of those to whom rights can be given, while it grows.
#ifndef KOB_CLIENT_TABLE_GRANTEE_TARGETS_H_
#define KOB_CLIENT_TABLE_GRANTEE_TARGETS_H_

#include "kob/types.h"

// One more entry, unless `check_duplicates` is set and it is there. Without memory both lists are
// freed, and empty.
GX_API int32_t GXS_add_grantee_target(const WChar* name, int32_t type, int32_t check_duplicates,
                                      WChar*** targets, int32_t** target_types,
                                      int32_t* target_count);

#endif  // KOB_CLIENT_TABLE_GRANTEE_TARGETS_H_
