// Log files: named lists of row ids, or of UUIDs, for a table.
//
// Those that stay are rows of kob_logfiles, with what they list in kob_logfile_data. Temporary ones
// are in tables of the same form that only this session sees, also where it may not write.
#ifndef KOB_SERVER_SQLITE_STREAMS_LOG_FILES_H_
#define KOB_SERVER_SQLITE_STREAMS_LOG_FILES_H_

#include "server/sqlite/session/session.h"
#include "server/sqlite/streams/cursor.h"

namespace kob::sqlite {

struct LogFile {
  int64_t id = 0;  // 0: there is none
  std::u16string table, column;
  int32_t flags = 0;
};
LogFile find_log(Session& s, std::u16string_view name);
LogFile open_log(Session& s, int32_t handle);
// Enters rows into an open log. Those that it lists already stay where they are.
int32_t add_to_log(Session& s, int32_t handle, const std::vector<int64_t>& ids);
// The condition that a row of the table, which the statement calls by this name, is in the log.
std::string is_listed(Session& s, const LogFile& log, const std::string& table);
// Enters the rows of the cursor's query into the log that it was given.
int32_t log_result(Session& s, Cursor& cursor);
// A new temporary log of these rows.
int32_t log_rows(Session& s, std::u16string_view table, const std::vector<int64_t>& ids,
                 GX_LOGINFO* info);

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_STREAMS_LOG_FILES_H_
