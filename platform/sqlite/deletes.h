// The commands that delete many rows at once, or act on rows of a list or a log file otherwise.
#ifndef KOB_PLATFORM_SQLITE_DELETES_H_
#define KOB_PLATFORM_SQLITE_DELETES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void delete_by_ids(Session& s);
void delete_where(Session& s);
void define_deletion(Session& s);
void run_deletion(Session& s);

// What wants versions of rows, or log files.
void refuse_ids(Session& s);
void refuse_text_of_stream(Session& s);
void define_log_deletion(Session& s);
void refuse_branch_update(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_DELETES_H_
