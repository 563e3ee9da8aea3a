#include "client/table/row_count.h"

#include "base/protocol/state_record.h"
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/connection/table_name.h"
#include "client/layer/registration.h"
#include "client/layer/table_rows.h"
#include "client/stream/sql_question.h"
#include "client/table/column_parts.h"
#include "client/table/found_names.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/table.h"

namespace kob {
namespace {

// --- Is there any row? ---

int32_t is_empty_with_archive(GX_CONNECTION* handle, const WChar* table, int32_t dbms,
                              int32_t* is_empty) {
  GX_ARCHIVEINFO archive{};
  const int32_t status = request(handle, [&](Request& r) {
    return r.call(Command::ArchiveGetByArchivingTable, table,
                  received([&](CHANLSYS* channel) { return CH_read_archive(channel, &archive); }));
  });
  return status ? status : GXS_table_check_empty(handle, archive.history_table, dbms, is_empty);
}

// Are there rows that only states or branches have? Our own servers keep those of branches beside
// the table, others in it.
bool has_rows_beside(const GX_REGINFO& registration, int32_t dbms) {
  return GX_reginfo_is_multiversion(&registration) ||
         (is_our_server(dbms) && GX_reginfo_is_multibranch(&registration));
}

int32_t is_empty(GX_CONNECTION* handle, const WChar* table, int32_t* answer) {
  if (int32_t status = check_handle(handle)) return status;
  if (int32_t status = check_table_name(table)) return status;
  if (!answer) return GXE_NULL_POINTER;
  *answer = 0;
  int32_t dbms = 0, found = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  Text known;
  if (int32_t status = find_table(handle, dbms, view(table), &known)) return status;
  if (int32_t status = GXS_table_check_empty(handle, known.c_str(), dbms, &found)) return status;
  const bool has_versions = dbms < kTeradata || dbms > kSnowflake || dbms == kSqlite;
  if (!found || !has_versions) {
    *answer = found;
    return GXE_SUCCESS;
  }
  GX_REGINFO registration = new_registration();
  const int32_t status = GX_registration_get_infoW(handle, table, &registration);
  if (status && status != GXE_TABLE_NOT_REGISTERED) return status;
  if (!status && has_rows_beside(registration, dbms)) {
    Text added;
    if (int32_t failed = name_added_rows(handle, dbms, registration, &added)) return failed;
    if (int32_t failed = GXS_table_check_empty(handle, added.c_str(), dbms, &found)) return failed;
    // Rows that were deleted may still be in the archive.
    if (found && GX_reginfo_is_archiving(&registration))
      if (int32_t failed = is_empty_with_archive(handle, table, dbms, &found)) return failed;
  }
  *answer = found;
  return GXE_SUCCESS;
}

// --- How many rows, by what the DBMS remembers? ---

struct Names {
  Text full;  // as SQL takes it
  NamePart owner, table;
};

// Empty for a DBMS that remembers nothing.
Text estimate(int32_t dbms, const Names& names) {
  const Text owner = as_catalogue_text(names.owner, dbms, dbms == kRedshift ? u"LOWER" : u""),
             table = as_catalogue_text(names.table, dbms, dbms == kRedshift ? u"LOWER" : u"");
  switch (dbms) {
    case kOracle:
      return u"SELECT NUM_ROWS FROM ALL_TABLES WHERE OWNER = " + owner + u" AND TABLE_NAME = " +
             table;
    case kSqlServer:
      return u"SELECT CONVERT(bigint, rows) FROM sysindexes WHERE id = OBJECT_ID(" +
             as_literal(names.full, dbms) + u") AND indid < 2";
    case kDb2:
      return u"SELECT CARD FROM SYSCAT.TABLES WHERE TABSCHEMA = " + owner + u" AND TABNAME = " +
             table;
    case kPostgresql:
      return u"SELECT reltuples::BIGINT FROM pg_class WHERE oid = to_regclass(" +
             as_literal(names.full, dbms) + u")";
    case kDb2Zos:
      return u"SELECT CARD FROM SYSIBM.SYSTABLES WHERE CREATOR = " + owner + u" AND NAME = " +
             table;
    case kHana:
    case kBigquery:
      return u"SELECT COUNT(*) FROM " + names.full;
    case kRedshift:
      return u"SELECT reltuples::BIGINT FROM pg_catalog.pg_class AS c JOIN "
             u"pg_catalog.pg_namespace AS ns ON c.relnamespace = ns.oid WHERE ns.nspname = " +
             owner + u" AND c.relname = " + table;
    case kSnowflake:
      return u"SELECT CAST(COUNT(*) as BIGINT) from " + names.full;
    default:
      return u"";
  }
}

// A tenth of the rows, ten times. Empty where that can't be had.
Text sample(int32_t dbms, const Names& names) {
  switch (dbms) {
    case kOracle:
      return u"SELECT COUNT(*) * 10 FROM " + names.full + u" SAMPLE(10)";
    case kDb2:
      return u"SELECT COUNT(*) * 10 FROM " + names.full + u" TABLESAMPLE BERNOULLI(10)";
    default:
      return u"";
  }
}

// Parts without quotes come in the case of the DBMS.
int32_t take_apart(GX_CONNECTION* handle, int32_t dbms, const WChar* table, Names* names) {
  constexpr int32_t kAsSqlServerHasIt = 1;
  struct Parts {
    WChar database[129] = {}, owner[129] = {}, table[160] = {};
  } written, folded;
  WChar full[420] = {};
  if (int32_t status = GX_connection_make_dbms_caseW(handle, table, full, kAsSqlServerHasIt))
    return status;
  for (const auto& [name, parts] : {std::pair{table, &written}, {view(full).data(), &folded}})
    if (int32_t status =
            GXS_parse_table_name(handle, name, parts->database, parts->owner, parts->table))
      return status;
  const bool asks_by_owner =
      dbms == kOracle || dbms == kDb2 || dbms == kDb2Zos || dbms == kRedshift;
  if (!*written.owner && asks_by_owner) {
    WChar user[130] = {};
    if (int32_t status = GX_connection_get_user_nameW(handle, user)) return status;
    if (int32_t status =
            GX_connection_make_dbms_caseW(handle, user, folded.owner, kAsSqlServerHasIt))
      return status;
  }
  const auto part = [dbms](const WChar* as_written, const WChar* as_folded) {
    const NamePart exact(view(as_written), dbms);
    return exact.is_exact ? exact : NamePart(view(as_folded));
  };
  names->owner = part(written.owner, folded.owner);
  names->table = part(written.table, folded.table);
  for (const NamePart& one : {part(written.database, folded.database), names->owner, names->table})
    if (!one.letters.empty())
      names->full.append(names->full.empty() ? u"" : u".").append(as_identifier(one, dbms));
  return GXE_SUCCESS;
}

// GXE_STREAM_FINISHED without a row, GXE_WRONG_COLUMN_TYPE for what is no number.
int32_t ask_count(GX_CONNECTION* handle, const Text& statement, int64_t* count) {
  *count = 0;
  OwnStream stream;
  int32_t status = run_question(handle, statement.c_str(), &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  return status ? status : get_number(stream.get(), count);
}

int32_t estimate(GX_CONNECTION* handle, const WChar* table, int64_t* count) {
  return request(handle, [&](Request&) {
    if (!table || !count) return GXE_NULL_POINTER;
    if (view(table).size() > kMaxTablePart) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(table)) return status;
    int32_t dbms = 0;
    Text known;
    Names names;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (int32_t status = find_table(handle, dbms, view(table), &known)) return status;
    if (int32_t status = take_apart(handle, dbms, known.c_str(), &names)) return status;
    const Text statement = estimate(dbms, names), sampled = sample(dbms, names);
    if (statement.empty()) return GXE_NOT_IMPLEMENTED;
    int32_t status = ask_count(handle, statement, count);
    const bool is_unknown = status == GXE_NULL_VALUE || (!status && *count == -1);
    if (is_unknown && !sampled.empty()) {
      status = ask_count(handle, sampled, count);
    } else if (is_unknown) {
      return GXE_NO_STATISTICS;
    }
    // No row is no table that the catalogue knows.
    return status == GXE_STREAM_FINISHED ? GXE_NO_STATISTICS : status;
  });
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
    if (!status) status = get_number(stream.get(), count);
    if (status == GXE_WRONG_COLUMN_TYPE) status = GXE_SUCCESS;  // counts as none
    if (!status) status = GX_stream_fetch(stream.get());
    return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
  });
}

int32_t GX_table_is_empty(GX_CONNECTION* handle, const WChar* table_name, int32_t* is_empty) {
  return TRACED(told_by(handle, kob::is_empty(handle, table_name, is_empty)), ADR(handle),
                IN(table_name), OUT(is_empty));
}
int32_t GX_table_estimated_row_count(GX_CONNECTION* handle, const WChar* table_name,
                                     int64_t* estimated_row_count) {
  return TRACED(estimate(handle, table_name, estimated_row_count), ADR(handle), IN(table_name),
                OUT(estimated_row_count));
}
