// Checks of records before anything goes to the server. Each gives the status of the first rule
// that is broken and changes nothing.
#ifndef KOB_BASE_SYSTEM_VERIFY_H_
#define KOB_BASE_SYSTEM_VERIFY_H_

#include "base/system/text.h"
#include "kob/branch.h"
#include "kob/column.h"
#include "kob/locator.h"
#include "kob/query.h"
#include "kob/registration.h"
#include "kob/version.h"

// `limit` is the length of column names in the DBMS, 30 to 128. A selected column may also be an
// expression, such as a function call or a name with an alias.
GX_API int32_t GXS_queryinfo_verify_column_names(const GX_QUERYINFO* query, int32_t limit);
GX_API int32_t GXS_verify_column_def(int32_t count, const GX_COLUMN_DEF* columns);
GX_API int32_t GXS_verify_registration(const GX_REGINFO* registration, int32_t limit);
GX_API int32_t GXS_verify_locator(const GX_LOCATORINFO* locator);
GX_API int32_t GXS_verify_branch(const GX_BRANCHINFO* branch);
GX_API int32_t GXS_verify_version(const GX_VERSIONINFO* version);

namespace kob {

// Whether a query selects more than a column by this: it may be longer than a name.
bool is_expression(TextView selected);

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_VERIFY_H_
