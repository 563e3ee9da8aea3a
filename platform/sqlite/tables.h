// The commands on whole tables.
#ifndef KOB_PLATFORM_SQLITE_TABLES_H_
#define KOB_PLATFORM_SQLITE_TABLES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void create_table(Session& s);
void delete_table(Session& s);  // or only its rows
void describe_table(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_TABLES_H_
