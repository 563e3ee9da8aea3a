// How log files (log_files.h) lie in a store. Each column has one type here, so there are two:
// whole numbers, such as ids, and the text of everything else.
#ifndef KOB_SERVER_POSTGRESQL_OWN_STREAMS_LOG_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_STREAMS_LOG_TABLES_H_

#include <string>
#include <vector>

#include "server/store/streams/log_files.h"

namespace kob::store {

// The columns of what a log lists, in their order, and those of an id and of a text.
inline constexpr char kListed[] = "number, text", kListedId[] = "number", kListedText[] = "text";
inline constexpr char kIsId[] = "number IS NOT NULL", kIsText[] = "text IS NOT NULL";

// What a log for this column takes of its value `kob_logged`, and how an entry compares with what
// the function `read_by` makes of the column, if there is one.
struct ListedValue {
  std::string taken = "kob_logged, CAST(NULL AS text)", compared = "number", read_by = "";
};
ListedValue listed_value(Session& s, const LogFile& log);

// Ids that are added or taken away: a statement, whose rights are looked at each time, has many of
// them, as one array.
inline constexpr char kAddsIds[] = "SELECT ?::bigint, \"pg_catalog\".unnest(?::bigint[])",
                      kIsAmongIds[] = "number = ANY (?::bigint[])";
std::vector<std::string> in_lists(const std::vector<int64_t>& ids);

// Whether a log is that of ?2, who may be given in other letters than the role has. Temporary ones
// are seen by their session alone.
std::string is_log_of_owner(Session& s, bool is_temporary);
// All users share the names of logs. So one that somebody else has made chooses the rows that
// change only if he may change the table himself.
int32_t check_maker(Session& s, const LogFile& log, std::u16string_view table);
// The condition that the user finds one empty whatever it lists.
std::string seems_empty(bool is_temporary);

// The logs of a kind, with the names that their tables have now. Those of a store get them from
// whoever follows the tables (foreign_changes.h), who doesn't see the temporary ones of others.
std::string present_logs(bool is_temporary);
// A trigger has done so.
inline int32_t note_logged_table(Session&, int64_t /* log */, std::u16string_view /* table */) {
  return GXE_SUCCESS;
}

// Those of a store are made with all others of the server (server_tables.h).
std::string log_tables_sql(bool is_temporary);
// Unless they are there.
int32_t make_log_tables(Session& s, bool is_temporary);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_STREAMS_LOG_TABLES_H_
