// The table in which the engine notes what was changed in which branch.
#ifndef KOB_CLIENT_TABLE_MODIFIED_IDS_H_
#define KOB_CLIENT_TABLE_MODIFIED_IDS_H_

#include "kob/connection.h"

// The qualified name of the table with the ids that were modified, into 420 units.
// GXE_DBMS_UNSUPPORTED where there are no branches.
GX_API int32_t GXS_branch_tables_modified_name(GX_CONNECTION* connection, WChar* qualified_name);

#endif  // KOB_CLIENT_TABLE_MODIFIED_IDS_H_
