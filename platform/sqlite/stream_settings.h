// What streams are told of their rows, and what they ask for without a definition.
#ifndef KOB_PLATFORM_SQLITE_STREAM_SETTINGS_H_
#define KOB_PLATFORM_SQLITE_STREAM_SETTINGS_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

// There are no versions, branches, log files, archives or stored queries: only what means the rows
// as they are is taken.
void set_state(Session& s);
void set_branch_moment(Session& s);
void set_srid_filter(Session& s);
void set_column_coordref(Session& s);
void refuse_dimensions(Session& s);
void refuse_predefined_query(Session& s);
void refuse_archive_query(Session& s);

void log_rows_by_uuid(Session& s);
void list_rows_by_uuid(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_STREAM_SETTINGS_H_
