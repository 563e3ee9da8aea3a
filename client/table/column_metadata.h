// Descriptions of columns within other records.
#ifndef KOB_CLIENT_TABLE_COLUMN_METADATA_H_
#define KOB_CLIENT_TABLE_COLUMN_METADATA_H_

#include "kob/column.h"

namespace kob {

// Has the column sizes of grids? Only some databases index shapes with them.
bool has_grids(const GX_COLUMN_METADATA& column);
// All but the original type. The target keeps a default of its own, which it may have already.
int32_t copy_column(const GX_COLUMN_METADATA& source, GX_COLUMN_METADATA* target);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_COLUMN_METADATA_H_
