// The commands on descriptions of whole tables.
#ifndef KOB_PLATFORM_SQLITE_TABLE_METADATA_H_
#define KOB_PLATFORM_SQLITE_TABLE_METADATA_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void get_table_metadata(Session& s);
void create_table_with_metadata(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_TABLE_METADATA_H_
