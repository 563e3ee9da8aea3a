// What log files list: rows of kob_logfile_data, or of the temporary table like it. For the files
// that serve them.
#ifndef KOB_SERVER_STORE_STREAMS_LOG_VALUES_H_
#define KOB_SERVER_STORE_STREAMS_LOG_VALUES_H_

#include <string>

#include "base/protocol/metadata_record.h"
#include "own/streams/log_tables.h"
#include "server/store/streams/log_files.h"

namespace kob::store {

// The table with what a log lists, and that of the log itself.
inline std::string data_of(int64_t id) {
  return std::string(log_prefix(id >= kFirstTemporaryLog)) + "logfile_data";
}
inline std::string logs_of(int64_t id) {
  return std::string(log_prefix(id >= kFirstTemporaryLog)) + "logfiles";
}
// What it lists, or something of that.
inline std::string values_of(int64_t id, const std::string& columns = kListed) {
  return "SELECT " + columns + " FROM " + data_of(id) + " WHERE logfile_id = " + std::to_string(id);
}
// Before the values of a new entry.
inline std::string entry_of(int64_t id, const char* columns) {
  return "INSERT INTO " + data_of(id) + " (logfile_id, " + columns + ") ";
}
// Of values that it may list already.
inline std::string addition_to(int64_t id, const char* column,
                               const char* values = "VALUES (?, ?)") {
  return entry_of(id, column) + values + " ON CONFLICT DO NOTHING";
}

inline bool is_persistent(const LogFile& log) {
  return (log.flags & log_flag::kPersistent) != 0;
}
// Those of a column that the user has chosen, in place of the ids of rows.
inline bool lists_column(const LogFile& log) {
  return (log.flags & (log_flag::kUserColumn | log_flag::kUuidColumn)) != 0;
}
ColumnPlace find_column_place(Session& s, const LogFile& log);
// Refuses a log whose column has left its name to another one.
int32_t check_listed_column(Session& s, const LogFile& log);
// The place stands in the upper half of the flags, which earlier builds don't read.
inline int64_t stored_flags(const LogFile& log) {
  return int64_t{log.column_place.num_places} << 48 | int64_t{log.column_place.place} << 32 |
         static_cast<uint32_t>(log.flags);
}
inline ColumnPlace stored_place(int64_t flags) {
  return {static_cast<int16_t>(flags >> 32), static_cast<int16_t>(flags >> 48)};
}
// Either may be for any table.
bool is_of_table(const LogFile& log, std::u16string_view table);
int32_t refuse_other_table(Session& s, const LogFile& log);
// Whoever wants the rows that a log doesn't list would take all for these.
int32_t check_shown(Session& s, const LogFile& log);
int32_t open_to_write(Session& s, int32_t handle, LogFile* log);

// All of the work or nothing of it. The file is not locked for what is temporary. Whoever writes
// into the file has the right to do so before he looks at it, as in Session::whole(): it can't be
// had any more when somebody else has written in between.
template <class Work>
int32_t together(Session& s, bool is_persistent, Work&& work) {
  return is_persistent ? s.whole(work) : s.whole(work, "BEGIN");
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_LOG_VALUES_H_
