// What the copy into a mobile store says to it in SQL, and the connections over which it does.
#ifndef KOB_CLIENT_FILES_MOBILE_SQL_H_
#define KOB_CLIENT_FILES_MOBILE_SQL_H_

#include <memory>
#include <string>

#include "base/system/text.h"
#include "kob/connection.h"

namespace kob {

struct FreeConnection {
  void operator()(GX_CONNECTION* connection) const { GX_connection_free(connection); }
};
using OwnConnection = std::unique_ptr<GX_CONNECTION, FreeConnection>;

// To a store, by its path or a URI of SQLite's.
int32_t connect(const std::string& store, const WChar* user, OwnConnection* connection);
// ... which counts only when it is whole: what is written is neither flushed nor kept twice.
int32_t open_for_load(const std::string& store, const WChar* user, OwnConnection* connection);

// A name in SQL. Quotes that it has belong to it.
Text sql_name(TextView name);

// On a stream of its own.
int32_t run_sql(GX_CONNECTION* connection, const Text& statement);
int32_t GXS_mmvl_detach(GX_CONNECTION* connection, const WChar* schema);

}  // namespace kob

#endif  // KOB_CLIENT_FILES_MOBILE_SQL_H_
