// The parts of a table's name as the DBMS of a connection writes them.
#ifndef KOB_CLIENT_CONNECTION_TABLE_NAME_H_
#define KOB_CLIENT_CONNECTION_TABLE_NAME_H_

#include "client/connection/connection.h"

namespace kob {

struct TableName {
  Text database, owner, table;
};
// GXE_QUALIFIED_NAME_TOO_LONG for a part that is too long, GXE_INVALID_PARAMETER for one part too
// many. A part in double quotes is never split.
int32_t split_table_name(const NamingRules& rules, TextView name, TableName* parts);

// Fills the connection's naming rules, which the server is asked for once. For use within a
// request.
int32_t ask_naming_rules(GX_CONNECTION* handle);

}  // namespace kob

// Splits a name by the connection's rules. For use within a request. The buffers hold 129, 129 and
// 160 units.
GX_API int32_t GXS_parse_table_name(GX_CONNECTION* connection, const WChar* name, WChar* database,
                                    WChar* owner, WChar* table);

#endif  // KOB_CLIENT_CONNECTION_TABLE_NAME_H_
