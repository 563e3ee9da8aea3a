// Log files: named lists of row ids, or of UUIDs, for a table.
//
// Those that stay are rows of kob_logfiles, with what they list in kob_logfile_data. Temporary ones
// are in tables of the same form that only this session sees, also where it may not write.
#ifndef KOB_SERVER_STORE_STREAMS_LOG_FILES_H_
#define KOB_SERVER_STORE_STREAMS_LOG_FILES_H_

#include "server/store/session/session.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/columns_of_table.h"

namespace kob::store {

// Ids of temporary logs begin here, so that an id tells where its log is.
inline constexpr int64_t kFirstTemporaryLog = 1 << 30;
// How the names of the tables begin with logs of this kind.
inline const char* log_prefix(bool is_temporary) {
  return is_temporary ? "kob_temp_" : "kob_";
}

struct LogFile {
  int64_t id = 0;  // 0: there is none
  std::u16string table, column;
  int32_t flags = 0;
  ColumnPlace column_place = {};  // when it was made
  bool is_hidden = false;         // what it lists, from this user
};
LogFile find_log(Session& s, std::u16string_view name);
LogFile open_log(Session& s, int32_t handle);
// The column whose values it lists. Nothing for the ids of rows, also when the log is for a layer.
std::u16string listed_column(Session& s, const LogFile& log);
// After a rollback: another log may soon have the id of one that is gone.
void close_undone_logs(Session& s);
// One for the rows of this table, by which they may be changed: GXE_LOGFILE_NOT_OPEN, or a refusal
// when it is for another one, of which other rows have the same ids. A view may show its rows.
int32_t open_log_of(Session& s, int32_t handle, std::u16string_view table, LogFile* log);
// The table of a query to which the rows of the log belong, or null. A log may be for any.
const Source* source_of(const LogFile& log, const Query& query);
// Refuses to limit a query of this table by a log of another one, as open_log_of() does for
// changes. Views may show its rows, and those of views may be the table's.
int32_t check_log_for(Session& s, const LogFile& log, std::u16string_view table);
// The column of a table or view whose values the log lists. GXE_INVALID_PARAMETER when its name has
// become that of another column, of which other rows have the same values.
int32_t find_listed_column(Session& s, const LogFile& log, std::u16string_view table,
                           std::string* column);
// The condition that a row of the table, which the statement calls by another name, is in the log.
int32_t make_condition(Session& s, const LogFile& log, std::u16string_view table,
                       const std::string& called, ListedRows* condition);
// The same for a log that is open, by which rows of the table may be changed: see open_log_of().
int32_t find_logged_rows(Session& s, int32_t handle, std::u16string_view table,
                         const std::string& called, std::string* condition);
// Enters the rows of the cursor's query into the log that it was given.
int32_t log_result(Session& s, Cursor& cursor);
// Enters rows into that log one by one. The query has a marker for each of their ids, and gives the
// listed column as `kob_logged`.
int32_t log_each(Session& s, const LogFile& log, const std::string& query,
                 const std::vector<int64_t>& ids);
// A new temporary log of these rows.
int32_t log_rows(Session& s, std::u16string_view table, const std::vector<int64_t>& ids,
                 GX_LOGINFO* info);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_LOG_FILES_H_
