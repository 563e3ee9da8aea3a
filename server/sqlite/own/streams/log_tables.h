// How log files (log_files.h) lie in a store. SQLite's columns hold values of every type.
#ifndef KOB_SERVER_SQLITE_OWN_STREAMS_LOG_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_STREAMS_LOG_TABLES_H_

#include <string>
#include <vector>

#include "server/store/streams/log_files.h"

namespace kob::store {

// The columns of what a log lists, in their order, and those of an id and of a text.
inline constexpr char kListed[] = "value", kListedId[] = "value", kListedText[] = "value";
inline constexpr char kIsId[] = "typeof(value) = 'integer'", kIsText[] = "typeof(value) = 'text'";

// What a log for this column takes of its value `kob_logged`, and how an entry compares with what
// the function `read_by` makes of the column, if there is one.
struct ListedValue {
  std::string taken = "kob_logged", compared = "value", read_by = "";
};
inline ListedValue listed_value(Session&, const LogFile&) {
  return {};
}

// Ids that are added or taken away: a statement, which costs little, has one of them.
inline constexpr char kAddsIds[] = "VALUES (?, ?)", kIsAmongIds[] = "value = ?";
inline const std::vector<int64_t>& in_lists(const std::vector<int64_t>& ids) {
  return ids;
}

// Whether a log is that of ?2. A file has no users who could own some, so that all are anybody's.
inline std::string is_log_of_owner(Session&, bool /* is_temporary */) {
  return "true";
}

inline int32_t check_maker(Session&, const LogFile&, std::u16string_view /* table */) {
  return GXE_SUCCESS;
}
inline std::string seems_empty(bool /* is_temporary */) {
  return "false";
}
// Temporary logs are in no store, where whoever follows a table with another name would give it to
// them. So each has the number of its table's registration, and its session gives it the name that
// this has when others have changed tables.
int32_t note_logged_table(Session& s, int64_t log, std::u16string_view table);
int32_t follow_logged_tables(Session& s);
// The logs of a kind, with the names that their tables have now.
inline std::string present_logs(bool is_temporary) {
  return log_prefix(is_temporary) + std::string("logfiles");
}

// Unless they are there.
int32_t make_log_tables(Session& s, bool is_temporary);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_STREAMS_LOG_TABLES_H_
