// The table and the columns that a caller's names mean, for SQL of the client's own.
#ifndef KOB_CLIENT_TABLE_FOUND_NAMES_H_
#define KOB_CLIENT_TABLE_FOUND_NAMES_H_

#include <vector>

#include "base/system/text.h"
#include "kob/types.h"

namespace kob {

// A name without quotes is the one with these very letters, or else the one in small letters
// (kob/table.h). PostgreSQL's SQL finds only the latter: so the server tells which of them is
// there, and the name comes back in quotes if it needs them. Any other name stays as it is.
struct FoundNames {
  Text table;
  std::vector<Text> columns;  // in their order
};
int32_t find_names(GX_CONNECTION* handle, int32_t dbms, TextView table,
                   const std::vector<TextView>& columns, FoundNames* names);
int32_t find_table(GX_CONNECTION* handle, int32_t dbms, TextView table, Text* name);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_FOUND_NAMES_H_
