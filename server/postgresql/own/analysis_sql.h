// What a database does by itself for the results of analyses that are kept.
#ifndef KOB_SERVER_POSTGRESQL_OWN_ANALYSIS_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_ANALYSIS_SQL_H_

#include "server/store/streams/cursor.h"

namespace kob::store {

// Functions of SQL, for a sample.
inline constexpr char kVariance[] = "var_samp", kDeviation[] = "stddev_samp";

// Makes a table with the columns and the rows of a query, which has been described.
int32_t copy_result(Session& s, std::u16string_view table, const Cursor& result);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_ANALYSIS_SQL_H_
