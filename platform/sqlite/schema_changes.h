// Tables that the application's own SQL renames or drops. What the server keeps of them by their
// names, and by the names of their columns, follows.
#ifndef KOB_PLATFORM_SQLITE_SCHEMA_CHANGES_H_
#define KOB_PLATFORM_SQLITE_SCHEMA_CHANGES_H_

#include "platform/sqlite/cursor.h"

namespace kob::sqlite {

// Is it an ALTER or a DROP?
bool changes_schema(std::string_view sql);
int32_t run_schema_change(Session& s, Cursor& cursor);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_SCHEMA_CHANGES_H_
