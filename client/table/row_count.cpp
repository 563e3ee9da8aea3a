#include "client/table/row_count.h"

#include <memory>

#include "client/base/system/connect_string.h"
#include "client/base/system/names.h"
#include "client/base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/connection/table_name.h"
#include "client/layer/table_rows.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/registration.h"
#include "kob/table.h"

namespace kob {
namespace {

// --- Is there any row? ---

// What was added to a table with versions lies in a table of its own.
int32_t is_empty_with_versions(GX_CONNECTION* handle, int32_t dbms, const GX_REGINFO& registration,
                               int32_t* is_empty) {
  const bool in_capitals = dbms == kOracle || dbms == kDb2 || dbms == kDb2Zos;
  Text added = in_capitals ? u"A" : u"a";
  for (const char digit : std::to_string(registration.reg_id)) added += static_cast<WChar>(digit);
  WChar name[420] = {};
  if (int32_t status = GX_table_make_qualified_nameW(
          handle, registration.database, registration.owner, added.c_str(), nullptr, name))
    return status;
  return GXS_table_check_empty(handle, name, dbms, is_empty);
}

int32_t is_empty(GX_CONNECTION* handle, const WChar* table, int32_t* answer) {
  if (int32_t status = check_handle(handle)) return status;
  if (int32_t status = check_table_name(table)) return status;
  if (!answer) return GXE_NULL_POINTER;
  *answer = 0;
  int32_t dbms = 0, found = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  if (int32_t status = GXS_table_check_empty(handle, table, dbms, &found)) return status;
  const bool has_versions = dbms < kTeradata || dbms > kSnowflake;
  if (!found || !has_versions) {
    *answer = found;
    return GXE_SUCCESS;
  }
  GX_REGINFO* made = nullptr;
  if (int32_t status = GX_reginfo_create(&made)) return status;
  const std::unique_ptr<GX_REGINFO, decltype(&GX_reginfo_free)> registration(made, GX_reginfo_free);
  const int32_t status = GX_registration_get_infoW(handle, table, made);
  if (status && status != GXE_TABLE_NOT_REGISTERED) return status;
  if (!status && GX_reginfo_is_multiversion(made)) {
    if (int32_t failed = is_empty_with_versions(handle, dbms, *made, &found)) return failed;
    // Rows that were deleted may still be in the archive, of which nothing is known here yet.
    if (found && GX_reginfo_is_archiving(made)) return GXE_NOT_IMPLEMENTED;
  }
  *answer = found;
  return GXE_SUCCESS;
}

// --- How many rows, by what the DBMS remembers? ---

struct Names {
  Text full, owner, table;
};

// Empty for a DBMS that remembers nothing.
Text estimate(int32_t dbms, const Names& names) {
  const Text owner = as_literal(names.owner), table = as_literal(names.table);
  const auto counted = [&] { return as_identifiers(names.full, dbms); };
  switch (dbms) {
    case kOracle:
      return u"SELECT NUM_ROWS FROM ALL_TABLES WHERE OWNER = " + owner + u" AND TABLE_NAME = " +
             table;
    case kSqlServer:
      return u"SELECT CONVERT(bigint, rows) FROM sysindexes WHERE id = OBJECT_ID(" +
             as_literal(names.full) + u") AND indid < 2";
    case kDb2:
      return u"SELECT CARD FROM SYSCAT.TABLES WHERE TABSCHEMA = " + owner + u" AND TABNAME = " +
             table;
    case kPostgresql:
      return u"SELECT reltuples::BIGINT FROM pg_class WHERE oid = to_regclass(" +
             as_literal(names.owner + u"." + names.table) + u")";
    case kDb2Zos:
      return u"SELECT CARD FROM SYSIBM.SYSTABLES WHERE CREATOR = " + owner + u" AND NAME = " +
             table;
    case kHana:
    case kBigquery:
      return u"SELECT COUNT(*) FROM " + counted();
    case kRedshift:
      return u"SELECT reltuples::BIGINT FROM pg_catalog.pg_class AS c JOIN "
             u"pg_catalog.pg_namespace AS ns ON c.relnamespace = ns.oid WHERE ns.nspname = LOWER(" +
             owner + u") AND c.relname = LOWER(" + table + u")";
    case kSnowflake:
      return u"SELECT CAST(COUNT(*) as BIGINT) from " + counted();
    default:
      return u"";
  }
}

// A tenth of the rows, ten times. Empty where that can't be had.
Text sample(int32_t dbms, const Names& names) {
  switch (dbms) {
    case kOracle:
      return u"SELECT COUNT(*) * 10 FROM " + as_identifiers(names.table, dbms) + u" SAMPLE(10)";
    case kDb2:
      return u"SELECT COUNT(*) * 10 FROM " + as_identifiers(names.full, dbms) +
             u" TABLESAMPLE BERNOULLI(10)";
    default:
      return u"";
  }
}

int32_t estimate(GX_CONNECTION* handle, const WChar* table, int64_t* count) {
  return request(handle, [&](Request&) {
    if (!table || !count) return GXE_NULL_POINTER;
    if (view(table).size() > kMaxTablePart) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(table)) return status;
    constexpr int32_t kAsSqlServerHasIt = 1;
    WChar full[420] = {}, database[129] = {}, owner[129] = {}, name[160] = {};
    if (int32_t status = GX_connection_make_dbms_caseW(handle, table, full, kAsSqlServerHasIt))
      return status;
    GXS_parse_table_name(handle, full, database, owner, name);
    const Names names{full, owner, name};
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    const Text statement = estimate(dbms, names);
    if (statement.empty()) return GXE_NOT_IMPLEMENTED;
    const int32_t status = GXS_table_read_row_count(handle, statement.c_str(), count);
    const bool is_unknown = status == GXE_NULL_VALUE || (!status && *count == -1);
    if (!is_unknown) return status;
    const Text sampled = sample(dbms, names);
    return sampled.empty() ? GXE_NO_STATISTICS
                           : GXS_table_read_row_count(handle, sampled.c_str(), count);
  });
}

int32_t read_count(GX_STREAM* stream, int64_t* count) {
  GX_COLUMN_DEF column{};
  if (int32_t status = GX_stream_describe_columnW(stream, 1, &column)) return status;
  int32_t small = 0, status = GXE_SUCCESS;
  double real = 0;
  switch (column.kob_type) {
    case GX_INT32_TYPE:
      status = GX_stream_get_integer(stream, 1, &small);
      *count = small;
      return status;
    case GX_FLOAT64_TYPE:
      status = GX_stream_get_double(stream, 1, &real);
      *count = static_cast<int64_t>(real);
      return status;
    case GX_INT64_TYPE:
      return GX_stream_get_int64(stream, 1, count);
    default:
      return GXE_SUCCESS;
  }
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_table_read_row_count(GX_CONNECTION* connection, const WChar* statement,
                                 int64_t* count) {
  return trace::detail::guarded([&]() {
    if (!statement || !count) return GXE_NULL_POINTER;
    OwnStream stream;
    if (int32_t status = run_question(connection, statement, &stream)) return status;
    *count = 0;
    int32_t status = GX_stream_fetch(stream.get());
    if (!status) status = read_count(stream.get(), count);
    if (!status) status = GX_stream_fetch(stream.get());
    return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
  });
}

int32_t GX_table_is_empty(GX_CONNECTION* handle, const WChar* table_name, int32_t* is_empty) {
  return TRACED(kob::is_empty(handle, table_name, is_empty), ADR(handle), IN(table_name),
                OUT(is_empty));
}
int32_t GX_table_estimated_row_count(GX_CONNECTION* handle, const WChar* table_name,
                                     int64_t* estimated_row_count) {
  return TRACED(estimate(handle, table_name, estimated_row_count), ADR(handle), IN(table_name),
                OUT(estimated_row_count));
}
