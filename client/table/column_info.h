// Column records within lists, whose memory is the list's.
#ifndef KOB_CLIENT_TABLE_COLUMN_INFO_H_
#define KOB_CLIENT_TABLE_COLUMN_INFO_H_

#include "kob/column.h"

GX_API int32_t GXS_column_info_ok(const GX_COLUMNINFO* column);
GX_API int32_t GXS_initialize_columninfo(GX_COLUMNINFO* column);

#endif  // KOB_CLIENT_TABLE_COLUMN_INFO_H_
