// For a first look at a text, which takes no tokens.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_BLANKS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_BLANKS_H_

#include <string_view>

namespace kob::store {

// What SQLite takes for blanks between two words, with the bytes of a byte order mark.
constexpr std::string_view kBlanksOfSql = " \t\n\v\f\r\xEF\xBB\xBF";

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_BLANKS_H_
