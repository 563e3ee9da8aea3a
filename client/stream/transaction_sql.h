// Statements of SQL that begin or end a transaction. Rows that streams gather lie on this side of
// the channel, where the DBMS knows nothing of them: they are sent or dropped with such a statement
// as they are by GX_connection_commit_transaction() and its like.
#ifndef KOB_CLIENT_STREAM_TRANSACTION_SQL_H_
#define KOB_CLIENT_STREAM_TRANSACTION_SQL_H_

#include <algorithm>

#include "client/stream/stream.h"

namespace kob {

enum class TransactionSql : int32_t {
  kNone = 0,
  kBegin = -1,
  kSavepoint = -2,  // or its release
  kCommit = -3,
  kRollback = -4,
  kRollbackToSavepoint = -5
};

// A stream runs either a query that the server keeps under a number, which is above 0, or a
// statement: so both are kept in one place.
inline void keep_transaction_sql(Stream& stream, TransactionSql statement) {
  stream.predefined_query = static_cast<int32_t>(statement);
}
inline TransactionSql transaction_sql(const Stream& stream) {
  return TransactionSql{std::min(stream.predefined_query, 0)};
}

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_TRANSACTION_SQL_H_
