// The types of HANA's columns, as its SQL wants them whenever anything of a column is changed.
#ifndef KOB_CLIENT_TABLE_HANA_COLUMN_TYPE_H_
#define KOB_CLIENT_TABLE_HANA_COLUMN_TYPE_H_

#include "base/system/text.h"
#include "kob/connection.h"

namespace kob {

// "VARCHAR(20) NOT NULL". A table without an owner is the user's. GXE_WRONG_COLUMN_TYPE for shapes,
// which take no default; GXE_STREAM_FINISHED for a column that is not there.
int32_t describe_hana_type(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                           Text* type);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_HANA_COLUMN_TYPE_H_
