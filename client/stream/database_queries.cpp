// What a connection finds out by SQL: the time in UTC, and the schemas of SQL Server.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <thread>

#include "base/protocol/state_record.h"
#include "base/system/arrays.h"
#include "base/system/date.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "client/connection/dbms_id.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/database.h"

namespace kob {
namespace {

// Runs a statement whose first row holds the answer. The stream belongs to this function, so
// `read` has to copy what it wants before it returns. A result without rows comes back as the
// status of the fetch, and `read` is then not called.
template <class Read>
int32_t read_first(GX_CONNECTION* handle, const WChar* statement, Read&& read) {
  OwnStream stream;
  int32_t status = run_question(handle, statement, &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  return status ? status : read(stream.get());
}

// --- The clock ---

// Each DBMS says it in its own way: as a date, and as text with milliseconds.
struct Clock {
  int32_t dbms;
  // `text` is null where there is no statement for it, as for Teradata. get_utc_time then answers
  // GXE_DBMS_UNSUPPORTED, while get_utc_date still has its statement.
  const WChar *date, *text;
};
// Each text has to come out as year-month-day hour:minute:second.milliseconds, for get_utc_time
// takes the numbers in that order. The VARCHAR(23) of SQL Server is just that long: 10 characters
// of date, a blank, 8 of time, a point and 3 digits. Further digits of a datetime2 are cut off.
constexpr Clock kClocks[] = {
    {kOracle,
     u"SELECT TO_DATE(to_char(SYS_EXTRACT_UTC(current_timestamp), 'DD-MON-YYYY HH24:MI:SS'), \n "
     u"'DD-MON-YYYY HH24:MI:SS') FROM DUAL",
     u"SELECT TO_CHAR(SYS_EXTRACT_UTC(SYSTIMESTAMP),'YYYY-MM-DD HH24:MI:SS.FF3') FROM DUAL"},
    {kInformix, u"SELECT kob.current_UTC_time() FROM sysmaster:informix.sysdual",
     u"SELECT TO_CHAR ( kob.current_UTC_time(), '%Y-%m-%d %H:%M:%S.%F3' ) FROM "
     u"sysmaster:informix.sysdual"},
    {kSqlServer, u"SELECT GETUTCDATE()",
     u"SELECT CONVERT(VARCHAR(23),convert(datetime2,GETUTCDATE()))"},
    {kDb2, u"SELECT (CURRENT TIMESTAMP - CURRENT TIMEZONE) FROM SYSIBM.SYSDUMMY1",
     u"SELECT TO_CHAR (  ( CURRENT TIMESTAMP - CURRENT TIMEZONE ),  'YYYY-MM-DD HH24:MI:SS.FF3' ) "
     u"FROM SYSIBM.SYSDUMMY1"},
    {kPostgresql, u"SELECT CLOCK_TIMESTAMP() AT TIME ZONE 'UTC'",
     u"SELECT to_char(clock_timestamp() AT TIME ZONE 'UTC', 'YYYY-MM-DD "
     u"HH24:MI:SS.MS')::varchar(32)"},
    {kTeradata, u"SELECT current_timestamp AT TIME ZONE INTERVAL '00:00' HOUR TO MINUTE", nullptr},
    {kSqlite, u"SELECT JULIANDAY ('now')",
     u"select strftime('%Y-%m-%d %H:%M:%f',julianday ('now'))"},
    {kHana, u"SELECT CURRENT_UTCTIMESTAMP FROM DUMMY",
     u"SELECT TO_NCHAR(CURRENT_UTCTIMESTAMP,'YYYY-MM-DD HH24:MI:SS.FF3') FROM DUMMY"},
};
// Oracle with the engine's branches has functions of its own.
constexpr Clock kBranchClock = {kOracle,
                                u"SELECT KOB.branch_util.get_database_time_in_utc from dual",
                                u"SELECT KOB.branch_util.get_utc_time_string from dual"};

// Chooses the statements by the DBMS, and for Oracle by the release and properties of the instance
// too. `*clock` is set on success alone.
int32_t find_clock(GX_CONNECTION* handle, Clock* clock) {
  constexpr int64_t kHasBranches = 0x20000000;
  constexpr int32_t kFirstWithBranches = 106100;
  int32_t dbms = 0;
  int64_t properties = 0;
  GX_RELEASE instance{};
  if (int32_t status = GX_connection_get_dbms_info(handle, &dbms, &properties)) return status;
  if (int32_t status = GX_connection_get_instance_releaseW(handle, &instance)) return status;
  // Db2 for z/OS has no row of its own and shares that of Db2.
  if (dbms == kDb2Zos) dbms = kDb2;
  const auto* found = std::ranges::find(kClocks, dbms, &Clock::dbms);
  if (found == std::end(kClocks)) return GXE_DBMS_UNSUPPORTED;
  // Both are needed: release 106100 without the property, or the property with an older release,
  // gets the plain statements of Oracle.
  const bool has_branches = instance.release >= kFirstWithBranches && (properties & kHasBranches);
  *clock = dbms == kOracle && has_branches ? kBranchClock : *found;
  return GXE_SUCCESS;
}

int32_t get_utc_date(GX_CONNECTION* handle, GX_TM* date) {
  if (int32_t status = check_handle(handle)) return status;
  if (!date) return GXE_NULL_POINTER;
  Clock clock{};
  if (int32_t status = find_clock(handle, &clock)) return status;
  return read_first(handle, clock.date, [&](GX_STREAM* stream) {
    *date = {};
    const int32_t status = GX_stream_get_date(stream, 1, date);
    // UTC knows no daylight saving, so the flag is cleared after the read, whatever the read has
    // put there.
    date->tm_isdst = 0;
    return status;
  });
}

// A clock that was ahead once has left moments behind it. All that follows is later than these, so
// `time` is the last of them until the clock has caught up.
int32_t lift_to_last_change(GX_CONNECTION* handle, int32_t dbms, double* time) {
  if (!is_our_server(dbms)) return GXE_SUCCESS;
  return any_request(handle, [&](Request& r) {
    constexpr int32_t kDefault = 0;  // its own moment is that of the last change
    GX_BRANCHINFO branch{};
    // With a driver the branch is not asked for, and the time stays as the clock gave it.
    if (r.driver()) return GXE_SUCCESS;
    const int32_t status =
        r.call(Command::BranchGetById, kDefault,
               received([&](CHANLSYS* channel) { return CH_read_branch(channel, &branch); }));
    // Times count in days: with 45000.25 from the clock and a last change at 45000.5 the answer is
    // 45000.5. After an earlier change the time of the clock stands.
    if (!status) *time = std::max(*time, branch.branch_moment);
    return status;
  });
}

int32_t get_utc_time(GX_CONNECTION* handle, double* time) {
  if (int32_t status = check_handle(handle)) return status;
  if (!time) return GXE_NULL_POINTER;
  Clock clock{};
  if (int32_t status = find_clock(handle, &clock)) return status;
  if (!clock.text) return GXE_DBMS_UNSUPPORTED;
  // Whoever reads a table as of this time must see all that he has done, and nothing of what he
  // does next. Moments of changes lie behind the begin of their millisecond when there are several.
  // So this one begins later, and is over in the end.
  const auto end_millisecond = [] { std::this_thread::sleep_for(std::chrono::milliseconds(1)); };
  // After a change at 12:00:00.1234 a text read at once could say .123, which lies before it.
  // After the wait it says .124 or later.
  end_millisecond();
  Text read;
  if (int32_t status = read_first(handle, clock.text,
                                  [&](GX_STREAM* stream) { return read_text(stream, 1, &read); }))
    return status;
  // Text that can't be narrowed becomes empty. sscanf then finds no numbers, and the answer is
  // GXE_CONVERSION_ERROR.
  const std::string text = narrow(read).value_or("");
  GX_TM date{};
  int32_t milliseconds = 0;
  // Six numbers are enough: without a fraction the milliseconds stay 0. The seventh is read as a
  // whole number, so the statements must give three digits: .050 is 50, but .5 would be 5.
  if (std::sscanf(text.c_str(), "%d-%d-%d %d:%d:%d.%d", &date.tm_year, &date.tm_mon, &date.tm_mday,
                  &date.tm_hour, &date.tm_min, &date.tm_sec, &milliseconds) < 6) {
    return GXE_CONVERSION_ERROR;
  }
  // The structure counts years from 1900 and months from 0, so 2024-03 becomes 124 and 2.
  date.tm_year -= 1900;
  date.tm_mon -= 1;
  GXS_OleDateFromTm(&date, milliseconds, time);
  // Comes after the conversion, because the moment of the branch is compared in the same unit.
  if (int32_t status = lift_to_last_change(handle, clock.dbms, time)) return status;
  end_millisecond();
  return GXE_SUCCESS;
}

// --- Schemas ---

constexpr const WChar* kSchemas =
    u" FROM sys.database_principals WHERE name = default_schema_name    AND type_desc = 'SQL_USER'"
    u"    AND default_schema_name not in ('dbo','guest', 'kob')";
// Room for one name, used for the allocation and again as the limit when a name is put into the
// list.
constexpr int32_t kSchemaRoom = 420;

// The rows were counted by an earlier statement, so a schema may be gone by now. Running out of
// rows early is therefore a success, and rows beyond `count` are not fetched.
int32_t read_schemas(GX_STREAM* stream, int32_t count, WChar** list) {
  for (int32_t i = 0; i < count; ++i) {
    const int32_t status = GX_stream_fetch(stream);
    if (status) return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
    Text name;
    if (int32_t failed = read_text(stream, 1, &name)) return failed;
    if (int32_t failed = put({list[i], kSchemaRoom}, name)) return failed;
  }
  return GXE_SUCCESS;
}

int32_t list_schemas(GX_CONNECTION* handle, int32_t* count, WChar*** list) {
  int32_t dbms = 0;
  if (int32_t status = check_handle(handle)) return status;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  if (!count || !list) return GXE_NULL_POINTER;
  *count = 0;
  *list = nullptr;
  // Elsewhere the answer is an empty list and success, not an error.
  if (dbms != kSqlServer) return GXE_SUCCESS;
  int32_t found = 0;
  const Text counting = Text(u"SELECT count(default_schema_name)") + kSchemas;
  if (int32_t status = read_first(handle, counting.c_str(), [&](GX_STREAM* stream) {
        return GX_stream_get_integer(stream, 1, &found);
      })) {
    return status;
  }
  if (found < 1) return GXE_SUCCESS;
  OwnStream stream;
  const Text naming = Text(u"SELECT default_schema_name") + kSchemas;
  if (int32_t status = run_question(handle, naming.c_str(), &stream)) return status;
  WChar** names = nullptr;
  if (GXS_allocate_wstring_array(&names, found, kSchemaRoom)) return GXE_OUT_OF_MEMORY;
  if (int32_t status = read_schemas(stream.get(), found, names)) {
    // The same single free that GX_free_database_schema_list uses. The caller's count and list are
    // still 0 and null here, so he gets no pointer to freed memory.
    std::free(names);
    return status;
  }
  *count = found;
  *list = names;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_database_time_in_utc(GX_CONNECTION* handle, GX_TM* db_time) {
  return TRACED(get_utc_date(handle, db_time), ADR(handle), ADR(db_time), OUT(db_time));
}
int32_t GX_connection_utc_time(GX_CONNECTION* handle, double* db_time) {
  return TRACED(get_utc_time(handle, db_time), ADR(handle), ADR_AS(oledate, db_time),
                OUT_AS(oledate, db_time));
}
int32_t GX_database_schema_list(GX_CONNECTION* handle, int32_t* count, WChar*** schema_list) {
  // Done before the call, since list_schemas returns on a bad handle before it sets either of
  // them.
  empty_list(count, schema_list);
  return TRACED(list_schemas(handle, count, schema_list), ADR(handle), ADR(count),
                OPAQUE("CHAR", schema_list), OUT_ADR(count), OPAQUE_OUT("CHAR", schema_list));
}
void GX_free_database_schema_list(WChar** schema_list) {
  TRACED(std::free(schema_list), OPAQUE("CHAR", schema_list));
}
