// What SQL tells of the rows of a table, whichever type the database counts in.
#ifndef KOB_CLIENT_LAYER_TABLE_ROWS_H_
#define KOB_CLIENT_LAYER_TABLE_ROWS_H_

#include "kob/connection.h"
#include "kob/stream.h"

// `dbms_id` is the kind of the connection's database. The name may be qualified.
GX_API int32_t GXS_table_check_empty(GX_CONNECTION* handle, const WChar* table, int32_t dbms_id,
                                     int32_t* is_empty);

namespace kob {

// The first column of the current row, a whole number.
int32_t get_number(GX_STREAM* stream, int64_t* number);

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_TABLE_ROWS_H_
