// Numbers of rows, by SQL.
#ifndef KOB_CLIENT_TABLE_ROW_COUNT_H_
#define KOB_CLIENT_TABLE_ROW_COUNT_H_

#include "kob/connection.h"

// The number in the first column of the first row; 0 without a row or for another type.
GX_API int32_t GXS_table_read_row_count(GX_CONNECTION* connection, const WChar* statement,
                                        int64_t* count);

#endif  // KOB_CLIENT_TABLE_ROW_COUNT_H_
