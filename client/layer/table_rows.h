// Whether a table has rows.
#ifndef KOB_CLIENT_LAYER_TABLE_ROWS_H_
#define KOB_CLIENT_LAYER_TABLE_ROWS_H_

#include "kob/connection.h"

// `dbms_id` is the kind of the connection's database. The name may be qualified.
GX_API int32_t GXS_table_check_empty(GX_CONNECTION* handle, const WChar* table, int32_t dbms_id,
                                     int32_t* is_empty);

#endif  // KOB_CLIENT_LAYER_TABLE_ROWS_H_
