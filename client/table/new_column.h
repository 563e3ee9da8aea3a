// Which types a new column can have.
#ifndef KOB_CLIENT_TABLE_NEW_COLUMN_H_
#define KOB_CLIENT_TABLE_NEW_COLUMN_H_

#include "client/connection/request.h"
#include "kob/column.h"

namespace kob {

// Do the engine's tables know the newer types?
bool has_new_types(const Request& r, int32_t dbms);

// GXE_INVALID_COLUMN_TYPE for what is no type of a column, GXE_RELEASE_UNSUPPORTED where the server
// or the engine's tables are too old for it.
int32_t check_new_type(const Request& r, int32_t dbms, const GX_COLUMN_DEF& column);
int32_t check_half_date(const Request& r, int32_t dbms);  // a date without time, or the reverse

// Gives the status, with a reason of its own: the server may remember an older failure with the
// same one, and the text of that would be told.
int32_t refuse_column(const Request& r, const GX_COLUMN_DEF& column, int32_t status, TextView why);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_NEW_COLUMN_H_
