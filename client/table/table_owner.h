// Whose table a name means, for questions to the catalogue of a DBMS.
#ifndef KOB_CLIENT_TABLE_TABLE_OWNER_H_
#define KOB_CLIENT_TABLE_TABLE_OWNER_H_

#include "base/system/names.h"
#include "kob/types.h"

namespace kob {

// `written` is the owner's part of the name. Without one it is the schema in which the DBMS finds
// the table.
int32_t find_owner(GX_CONNECTION* handle, int32_t dbms, const WChar* table, TextView written,
                   NamePart* owner);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_TABLE_OWNER_H_
