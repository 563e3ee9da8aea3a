/*
 * Sends requests for the upkeep of a table and changes the default value of a column. The
 * functions at the end trace their call and pass it to a worker above, except for the narrow form
 * of the lock, which converts its texts and calls the wide form. A worker runs inside request(),
 * checks its arguments and returns the first status that isn't 0. Locking, truncating, resetting
 * row ids and marking dirty areas each end in one command to the server, whereas a default becomes
 * an ALTER TABLE statement, which is built here for the DBMS and run as SQL.
 */
#include "kob/table_upkeep.h"

#include "base/system/dbms.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/table/column_parts.h"
#include "client/table/found_names.h"
#include "client/table/hana_column_type.h"
#include "client/trace/traced.h"
#include "kob/table_lock.h"

namespace kob {
namespace {

constexpr int32_t kUpkeep = 103007;  // the first release of servers that know it

int32_t lock_and_wait(GX_CONNECTION* handle, const WChar* table, int32_t mode, const WChar* filter,
                      int32_t wait) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxFilter = 4095;
    if (!table) return GXE_NULL_POINTER;
    if (!*table) return GXE_INVALID_PARAMETER;
    if (mode != GX_TABLE_SHARED_SCHEMA_LOCK && mode != GX_TABLE_EXCLUSIVE_SCHEMA_LOCK)
      return GXE_INVALID_LOCK_MODE;
    // A wait of 0 is accepted, and so is a filter of exactly 4095 characters; one of 4096 is not.
    if (wait < 0 || view(filter).size() > kMaxFilter) return GXE_INVALID_PARAMETER;
    // The last of the checks made before the call, so a wrong mode together with a bad name is
    // reported as the wrong mode.
    if (int32_t status = check_table_name(table)) return status;
    return r.call(Command::TableLockWait, table, mode, filter, wait);
  });
}

// A number that the server may have to do without: a flag, and the number if there is one.
template <class Write>
auto optional_number(const double* number, Write&& write) {
  // The lambda keeps the pointer and not the number, so the number must stay in place until the
  // request has been written. The callers here use the result within the same r.call.
  return sent([number, write](CHANLSYS* channel) {
    const int32_t status = CH_write_short(channel, number != nullptr);
    // Ends with the flag's status if writing it failed, and with 0 if there is no number. So null
    // sends just a 0, and a number sends a 1 followed by its value.
    return status || !number ? status : write(channel, *number);
  });
}

int32_t truncate_archive(GX_CONNECTION* handle, const WChar* table, const double* moment) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_NULL_POINTER;
    // Asked after the check for null, so a null table gives GXE_NULL_POINTER whatever the server's
    // release is.
    if (int32_t status = r.needs(kUpkeep)) return status;
    return r.call(Command::NvaTableTruncate, dynamic(table),
                  optional_number(moment, CH_write_oledate));
  });
}

int32_t reset_row_ids(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kUpkeep)) return status;
    return r.call(Command::ResetRowidSequence, dynamic(table));
  });
}

int32_t mark_dirty_areas(GX_CONNECTION* handle, const WChar* table, int32_t network, int32_t source,
                         const double* buffer) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_NULL_POINTER;
    // An id of 0 is accepted. The buffer isn't checked here but passed on as it is, with its flag
    // in front.
    if (network < 0 || source < 0) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kUpkeep)) return status;
    return r.call(Command::CreateDirtyareasTrigger, dynamic(table), network, source,
                  optional_number(buffer, CH_write_lfloat));
  });
}

// --- Defaults of columns ---

// Empty for a DBMS that can't change them.
Text default_sql(int32_t dbms, const Text& table, const Text& column, const Text& expression) {
  const Text begin = u"ALTER TABLE " + table;
  // For table o.t, column c and expression 0, Oracle gets "ALTER TABLE o.t MODIFY c DEFAULT 0",
  // SQL Server "ALTER TABLE o.t ADD DEFAULT 0 FOR c" and the next three "ALTER TABLE o.t ALTER
  // COLUMN c SET DEFAULT 0".
  switch (dbms) {
    case kOracle:
      return begin + u" MODIFY " + column + u" DEFAULT " + expression;
    case kSqlServer:
      return begin + u" ADD DEFAULT " + expression + u" FOR " + column;
    case kDb2:
    case kDb2Zos:
    case kPostgresql:
      return begin + u" ALTER COLUMN " + column + u" SET DEFAULT " + expression;
    default:
      // HANA ends up here too; set_default then fills the text by hana_default_sql.
      return {};
  }
}

// HANA's statement repeats the type of the column, so the type is read first and put back
// unchanged; a shorter one would alter the column itself. The expression is written as a literal
// here, unlike in default_sql: it's becomes 'it''s'. On failure *sql is left as it was.
int32_t hana_default_sql(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                         const WChar* expression, Text* sql) {
  Text type;
  if (int32_t status = describe_hana_type(handle, table, column, &type)) return status;
  *sql = u"ALTER TABLE " + as_identifiers(table, kHana) + u" ALTER (" +
         as_identifier(NamePart(view(column)), kHana) + u" " + type + u" DEFAULT " +
         as_literal(expression, kHana) + u")";
  return GXE_SUCCESS;
}

int32_t set_default(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                    const WChar* expression) {
  return request(handle, [&](Request& r) {
    if (!table || !column || !expression) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The limit is the one that the connection holds for its column names, not a constant.
    if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.allowed))
      return status;
    bool is_versioned = false;
    // A failure ends the call and doesn't count as "no versions", since the statement could then
    // reach a table that must be refused.
    if (int32_t status = has_versions(handle, table, &is_versioned)) return status;
    if (is_versioned) return GXE_UNSUPPORTED;  // only half of its rows are in it
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    FoundNames names;
    // The statement from default_sql is built with the names found here, while hana_default_sql
    // takes those of the caller.
    if (int32_t status = find_names(handle, dbms, view(table), {view(column)}, &names))
      return status;
    Text sql = default_sql(dbms, as_identifiers(names.table, dbms),
                           as_identifier(NamePart(names.columns[0]), dbms), expression);
    if (dbms == kHana)
      if (int32_t status = hana_default_sql(handle, table, column, expression, &sql)) return status;
    // Still empty means that there is no statement for this DBMS, and then nothing is run.
    return sql.empty() ? GXE_NOT_IMPLEMENTED : run_statement(r, sql);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_lock_waitW(GX_CONNECTION* handle, const WChar* table, int32_t mode,
                            const WChar* row_filter, int32_t wait) {
  return TRACED(lock_and_wait(handle, table, mode, row_filter, wait), ADR(handle), IN(table),
                IN(mode), IN(row_filter), IN(wait));
}
int32_t GX_table_lock_wait(GX_CONNECTION* handle, const char* table, int32_t mode,
                           const char* row_filter, int32_t wait) {
  // The table name is given a limit for its conversion and the filter none; lock_and_wait measures
  // the filter once it is wide.
  return call_wide(GX_table_lock_waitW, handle, NarrowText{table, kMaxTableName}, mode,
                   NarrowText{row_filter}, wait);
}

int32_t GX_table_nva_truncate(GX_CONNECTION* connection, const WChar* table_name,
                              const double* retire_moment) {
  return TRACED(truncate_archive(connection, table_name, retire_moment), ADR(connection),
                IN(table_name), ADR(retire_moment), trace::before([&] {
                  // The moment is optional, so its value is traced only if there is one; the
                  // pointer itself is traced in either case.
                  if (retire_moment)
                    GXS_apitrace_oledate("retire_moment value", retire_moment, trace::kInput);
                }));
}
int32_t GX_table_reset_rowid_sequence(GX_CONNECTION* connection, const WChar* table_name) {
  return TRACED(reset_row_ids(connection, table_name), ADR(connection), IN(table_name));
}
int32_t GX_table_set_column_default_value(GX_CONNECTION* connection, const WChar* table_name,
                                          const WChar* column_name, const WChar* expression) {
  return TRACED(set_default(connection, table_name, column_name, expression), ADR(connection),
                IN(table_name), IN(column_name), IN(expression));
}
int32_t GX_utility_network_create_dirty_areas_trigger(GX_CONNECTION* connection,
                                                      const WChar* table_name, int32_t unet_id,
                                                      int32_t source_id, const double* buffer) {
  return TRACED(mark_dirty_areas(connection, table_name, unet_id, source_id, buffer),
                ADR(connection), IN(table_name), IN(unet_id), IN(source_id), IN(buffer));
}
