// Names of columns that may say their table and its owner, and SQL that is run for its effect.
#ifndef KOB_CLIENT_TABLE_COLUMN_PARTS_H_
#define KOB_CLIENT_TABLE_COLUMN_PARTS_H_

#include <new>

#include "client/connection/request.h"
#include "kob/connection.h"

// In capitals, but for parts in quotes. `database` comes out empty. A table without an owner has
// the default one, a bare column neither. Rooms: 129, 129, 160 and 129 units.
int32_t GXS_split_column_name(GX_CONNECTION* connection, const WChar* name,
                              const WChar* default_owner, WChar* database, WChar* owner,
                              WChar* table, WChar* column);

namespace kob {

struct ColumnParts {
  WChar owner[129] = u"", table[160] = u"", column[129] = u"";
};
// The default owner is the user of the connection.
int32_t split_column(GX_CONNECTION* handle, const WChar* name, ColumnParts* parts);

// A table with versions has a second one beside it, for the rows that were added; on our own
// servers one with branches, too. Each DBMS names it in its own way after the registration. The
// second function gives nothing for a table without versions.
int32_t name_added_rows(GX_CONNECTION* handle, int32_t dbms, const GX_REGINFO& registration,
                        Text* name);
int32_t find_added_rows(GX_CONNECTION* handle, int32_t dbms, const WChar* table, Text* name);

// A table that is not registered has none.
int32_t has_versions(GX_CONNECTION* handle, const WChar* table, bool* answer);

// Runs a statement. What the DBMS says of a failure goes into the connection's error record.
int32_t run_statement(Request& r, const Text& sql);

// Runs the work, which gives a status, in a transaction of its own, or in that of the caller, who
// ends it. What the connection has been told of a failure outlives the rollback.
template <class Work>
int32_t in_transaction(Request& r, Work&& work) {
  const int32_t started = GX_connection_start_transaction(r.handle());
  if (started && started != GXE_TRANSACTION_IN_PROGRESS) return started;
  int32_t status = GXE_OUT_OF_MEMORY;
  try {
    status = work();
  } catch (const std::bad_alloc&) {  // must not leave the transaction open behind the caller
  }
  if (started) return status;
  if (!status) status = GX_connection_commit_transaction(r.handle());
  if (!status) return GXE_SUCCESS;
  const GX_ERROR error = r.connection().error;
  GX_connection_rollback_transaction(r.handle());
  r.connection().error = error;
  return status;
}

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_COLUMN_PARTS_H_
