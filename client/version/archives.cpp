// Archives: the history of a table's rows, kept in a table of its own.
#include <ctime>

#include "base/protocol/state_record.h"
#include "base/system/date.h"
#include "base/system/dbms.h"
#include "client/connection/dbms_id.h"
#include "client/connection/no_server.h"
#include "client/stream/stream.h"
#include "client/version/accessors.h"
#include "client/version/dates.h"
#include "kob/archive.h"

namespace kob {
namespace {

// The value 1 also lets get_undo_redo() return the masked bit directly as 0 or 1.
constexpr int64_t kUndoRedo = 1;      // a flag of the record
// One second after the start of 1970. set_start_time() stores it for that one date, and create()
// sends it on without a shift to another zone.
constexpr int64_t kFromTheStart = 1;  // a start time that is none
// Rooms in units, terminator included. The record's table fields have 421 units, one more than
// callers provide, which is why their getters cut the text.
constexpr size_t kRoomForTable = 420, kRoomForColumn = 129;

// --- The record ---

int32_t check_length(const GX_ARCHIVEINFO* archive, const WChar* name, size_t longest) {
  if (int32_t status = record::check(archive)) return status;
  if (!name) return GXE_NULL_POINTER;
  return !*name || view(name).size() > longest ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// A table name passes two tests: the length of the whole against kMaxTableName, then
// GXS_verify_table_name_length(). The field type admits only the record's members of 421 units.
int32_t set_table(GX_ARCHIVEINFO* archive, WChar (GX_ARCHIVEINFO::*field)[421],
                  const WChar* table) {
  if (int32_t status = check_length(archive, table, kMaxTableName)) return status;
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  return record::set(archive, field, table);
}

// The longest column name is 128 units, which leaves one of the 129 for the terminator.
int32_t set_rowid_column(GX_ARCHIVEINFO* archive, const WChar* column) {
  const int32_t status = check_length(archive, column, kRoomForColumn - 1);
  return status ? status : record::set(archive, &GX_ARCHIVEINFO::rowid_column, column);
}

// Both buffers are checked before the first is filled, so a missing one leaves the other
// untouched. No size is passed; callers must have room for a column name in each.
int32_t get_date_columns(const GX_ARCHIVEINFO* archive, WChar* from, WChar* to) {
  if (int32_t status = record::check(archive)) return status;
  if (!from || !to) return GXE_NULL_POINTER;
  record::get(archive, &GX_ARCHIVEINFO::from_date, from);
  return record::get(archive, &GX_ARCHIVEINFO::to_date, to);
}

// Both names are tested in full before either is stored. A bad second name therefore can't leave a
// new start column paired with an old end column.
int32_t set_date_columns(GX_ARCHIVEINFO* archive, const WChar* from, const WChar* to) {
  if (int32_t status = record::check(archive)) return status;
  if (!from || !to) return GXE_NULL_POINTER;
  if (int32_t status = check_length(archive, from, kRoomForColumn - 1)) return status;
  if (int32_t status = check_length(archive, to, kRoomForColumn - 1)) return status;
  record::set(archive, &GX_ARCHIVEINFO::from_date, from);
  return record::set(archive, &GX_ARCHIVEINFO::to_date, to);
}

int32_t get_start_time(const GX_ARCHIVEINFO* archive, GX_TM* time) {
  if (int32_t status = record::check(archive)) return status;
  if (!time) return GXE_NULL_POINTER;
  // With a history table of its own, an archive has a start time in true seconds, which is shown
  // in local time. Otherwise create() has sent local clock time as if it were UTC, so reading it
  // as UTC gives the same clock time back. A history table with the same name as the archiving
  // table counts as none.
  const TextView history = view(archive->history_table);
  const bool is_local = !history.empty() && history != view(archive->archiving_table);
  (is_local ? GXS_localtime : GXS_gmtime)(&archive->start_time, time);
  return GXE_SUCCESS;
}

// Seconds since 1970 of a time that is read as local, or -1.
int64_t local_seconds(const GX_TM& time) {
  // Only the fields that mktime() reads are copied; it works out the day of the week and of the
  // year itself. It also normalizes, so 32 January is taken as 1 February. That happens in this
  // copy, and the caller's time stays as it is.
  std::tm local{};
  local.tm_sec = time.tm_sec;
  local.tm_min = time.tm_min;
  local.tm_hour = time.tm_hour;
  local.tm_mday = time.tm_mday;
  local.tm_mon = time.tm_mon;
  local.tm_year = time.tm_year;
  local.tm_isdst = time.tm_isdst;
  return std::mktime(&local);
}

// Reads the time as local, with one exception, and stores seconds. The record keeps its former
// start time when the conversion fails.
int32_t set_start_time(GX_ARCHIVEINFO* archive, const GX_TM* time) {
  if (int32_t status = record::check(archive)) return status;
  if (!time) return GXE_NULL_POINTER;
  // 1970-01-01 00:00:01, with months counted from 0 and years from 1900. It is recognized by its
  // fields before any conversion, because mktime() would turn it into a different number in each
  // time zone.
  const bool is_mark = time->tm_sec == 1 && !time->tm_min && !time->tm_hour && time->tm_mday == 1 &&
                       !time->tm_mon && time->tm_year == 70;
  int64_t seconds = kFromTheStart;
  if (!is_mark) {
    seconds = local_seconds(*time);
    // mktime() returns -1 on failure, which is also the value of the last second before 1970 in
    // UTC. That one second can't be set.
    if (seconds == -1) return GXE_INVALID_PARAMETER;
  }
  archive->start_time = seconds;
  return GXE_SUCCESS;
}

int32_t get_undo_redo(const GX_ARCHIVEINFO* archive, int32_t* undo_redo) {
  if (int32_t status = record::check(archive)) return status;
  if (!undo_redo) return GXE_NULL_POINTER;
  *undo_redo = archive->flags & kUndoRedo;
  return GXE_SUCCESS;
}

// --- On the server ---

constexpr int32_t kArchives = 92004, kKeepsArchive = 102000;  // first releases

// Stops at the first name that fails. The permitted length belongs to the connection, so this
// can't be tested earlier, when the names are put into the record.
int32_t check_columns(const Request& r, std::initializer_list<const WChar*> names) {
  for (const WChar* name : names)
    if (int32_t status = GXS_verify_column_name_length(name, r.connection().column_names.allowed))
      return status;
  return GXE_SUCCESS;
}

// Undo and redo are accepted on SQLite only. The DBMS is asked for only when the flag is set, so
// other archives don't depend on that call.
int32_t check_undo_redo(const Request& r, const GX_ARCHIVEINFO* archive) {
  if (!(archive->flags & kUndoRedo)) return GXE_SUCCESS;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &dbms)) return status;
  return dbms == kSqlite ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}

// The lambda keeps the pointer and not the record, which must therefore live until the call is
// over.
auto sent_archive(const GX_ARCHIVEINFO* archive) {
  return sent([archive](CHANLSYS* channel) { return CH_write_archive(channel, archive); });
}

// Without daylight saving, as broken-down times arrive in set_start_time(): what UTC reads is never
// marked as such.
int64_t local_offset() {
  // Takes the current UTC clock time, reads it as local and measures the distance. One hour east
  // of UTC, 12:00 UTC read as local is 11:00 UTC, so the result is 3600; west of UTC it is
  // negative. The offset is that of now, not of the archive's start.
  const int64_t now = std::time(nullptr);
  GX_TM utc{};
  GXS_gmtime(&now, &utc);
  return now - local_seconds(utc);
}

// Tests the record and the server's release first, then the names, then undo and redo, and only
// then sends anything.
int32_t create(GX_CONNECTION* handle, const GX_ARCHIVEINFO* archive) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(archive)) return status;
    if (int32_t status = r.needs(kArchives)) return status;
    if (int32_t status = check_columns(r, {archive->rowid_column})) return status;
    // The date columns are looked at only if a history table is named; without one, whatever they
    // hold is sent without a test.
    const bool has_history = archive->history_table[0];
    if (has_history)
      if (int32_t status = check_columns(r, {archive->to_date, archive->from_date})) return status;
    if (int32_t status = check_undo_redo(r, archive)) return status;
    // The start time may be shifted below. Doing that in the caller's record would shift it again
    // with every further create() from the same record.
    GX_ARCHIVEINFO copy = *archive;
    if (!has_history) {
      // Without a history table, a start time of 0 counts as not given. A caller who wants no
      // particular start sets the mark kFromTheStart instead, which passes unshifted. For example,
      // 12:00 local at one hour east is stored as 11:00 UTC and sent as 12:00 UTC.
      if (copy.start_time == 0) return GXE_INVALID_DATE;
      // Without a table of its own the history begins in UTC, told as if it were local time.
      if (copy.start_time != kFromTheStart) copy.start_time += local_offset();
    }
    return r.call(Command::ArchiveCreate, sent_archive(&copy));
  });
}

int32_t alter(GX_CONNECTION* handle, const GX_ARCHIVEINFO* archive) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(archive)) return status;
    if (int32_t status = r.needs(kArchives)) return status;
    if (int32_t status = check_columns(r, {archive->rowid_column})) return status;
    // An empty date column is allowed here, with or without a history table, and each is tested on
    // its own. create() insists on both once there is a history table.
    for (const WChar* column : {archive->to_date, archive->from_date})
      if (*column)
        if (int32_t status = check_columns(r, {column})) return status;
    if (int32_t status = check_undo_redo(r, archive)) return status;
    return r.call(Command::ArchiveAlter, sent_archive(archive));
  });
}

// Connections with a driver skip the test of the server's release, since no server answers them.
// The name is tested for both kinds.
int32_t check_table(const Request& r, const WChar* table) {
  if (!table) return GXE_NULL_POINTER;
  if (!*table || view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  return r.driver() ? GXE_SUCCESS : r.needs(kArchives);
}

int32_t remove(GX_CONNECTION* handle, const WChar* table, int32_t delete_archive) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table(r, table)) return status;
    // needs() serves as a choice here, not as a failure: a nonzero status means that the server is
    // older than kKeepsArchive. Such a server gets the table alone, and the caller's
    // `delete_archive` has no effect.
    return r.needs(kKeepsArchive) ? r.call(Command::ArchiveDelete, table)
                                  : r.call(Command::ArchiveDelete, table, delete_archive);
  });
}

// Shared by both lookups. The caller's record must be live beforehand, and on the driver's path
// the driver fills it directly and `command` goes unused.
int32_t get_info(Request& r, Command command, const WChar* table, GX_ARCHIVEINFO* archive) {
  if (int32_t status = record::check(archive)) return status;
  if (int32_t status = check_table(r, table)) return status;
  if (r.driver()) return r.driver()->archive_get_info_by_archiving_table(table, archive);
  // The answer is read into a record of its own, so a call that breaks off halfway leaves the
  // caller's record as it was.
  GX_ARCHIVEINFO read{};
  const int32_t status = r.call(
      command, table, received([&](CHANLSYS* channel) { return CH_read_archive(channel, &read); }));
  if (status) return status;
  *archive = read;
  // The assignment has overwritten the tag along with everything else. Without a new one,
  // record::check() would refuse the record from here on.
  record::set_tag(archive);
  return GXE_SUCCESS;
}
// any_request() lets connections with a driver through as well, and so get_info() has a branch for
// them.
int32_t get_by_archiving_table(GX_CONNECTION* handle, const WChar* table, GX_ARCHIVEINFO* archive) {
  return any_request(handle, [&](Request& r) {
    return get_info(r, Command::ArchiveGetByArchivingTable, table, archive);
  });
}
int32_t get_by_history_table(GX_CONNECTION* handle, const WChar* table, GX_ARCHIVEINFO* archive) {
  return request(handle, [&](Request& r) {
    return get_info(r, Command::ArchiveGetByHistoryTable, table, archive);
  });
}

// Sends the number of tables, then the names one after another, and receives the time as an OLE
// date. All names are tested before the call starts.
int32_t begin_differences(GX_CONNECTION* handle, int32_t count, const WChar* const* tables,
                          double* utc_time) {
  return request(handle, [&](Request& r) {
    if (!tables || count < 1) return GXE_INVALID_PARAMETER;
    if (!utc_time) return GXE_NULL_POINTER;
    for (int32_t i = 0; i < count; ++i) {
      if (!tables[i]) return GXE_NULL_POINTER;
      if (view(tables[i]).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
      // The server waits for all of them, so none may fail on the way.
      if (!narrow(view(tables[i]))) return GXE_CODEPAGE_CONVERSION;
    }
    return r.call(Command::ArchiveDifferencesInit, count, sent([&](CHANLSYS* channel) {
                    int32_t status = GXE_SUCCESS;
                    // Ends at the first name that can't be written and hands that status to the
                    // call.
                    for (int32_t i = 0; i < count && !status; ++i)
                      status = CH_write_string(channel, tables[i]);
                    return status;
                  }),
                  ole_date(utc_time));
  });
}

// The range may consist of a single state, as `low` may equal `high`. A negative id is reported
// before a reversed range.
int32_t archive_states(GX_CONNECTION* handle, int64_t low, int64_t high, GX_TM* archive_time) {
  return request(handle, [&](Request& r) {
    if (low < 0 || high < 0) return GXE_INVALID_STATE_ID;
    if (high < low) return GXE_INVALID_PARAMETER;
    if (!archive_time) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kArchives)) return status;
    int64_t seconds = 0;
    const int32_t status = r.call(Command::StateArchiveTables, low, high, out(&seconds));
    // The server answers in seconds, which become the local time of this client. After a failure
    // the caller's time isn't touched.
    if (!status) GXS_localtime(&seconds, archive_time);
    return status;
  });
}

// --- While rows are written ---

bool writes_or_deletes(const Stream& stream) {
  // The stream operations that change rows or tables. The calls about import errors refuse a
  // stream in any other operation.
  switch (stream.operation) {
    case kDeleteRow:
    case kInsertRow:
    case kUpdateRow:
    case kUpdateTable:
    case kDeleteTable:
      return true;
    default:
      return false;
  }
}

int32_t import_edit(GX_STREAM* handle) {
  return stream_call(handle, [](Stream& stream, Request& r) {
    return r.call(Command::ArchiveImportEdit, stream.id);
  });
}

int32_t import_error(GX_STREAM* handle) {
  return stream_call(handle, [](Stream& stream, Request& r) {
    if (!writes_or_deletes(stream)) return GXE_INVALID_STREAM_OPERATION;
    return r.call(Command::ArchiveImportError, stream.id);
  });
}

// Rooms of the callers' buffers, terminator included. The wide and the narrow functions share
// them, so both expect the same number of units.
constexpr size_t kRoomForUuid = 40, kRoomForMessage = 4096;

// The wide form, which talks to the server. It collects the whole answer first and writes to the
// caller only once the call has succeeded.
int32_t next_error(GX_STREAM* handle, int64_t* oid, WChar* uuid, WChar* message) {
  if (!oid || !uuid || !message) return GXE_INVALID_PARAMETER;
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (!writes_or_deletes(stream)) return GXE_INVALID_STREAM_OPERATION;
    // The server may send as many units as the callers' buffers have, without room for the end.
    struct Answer {
      int64_t oid;
      WChar uuid[kRoomForUuid + 1], message[kRoomForMessage + 1];
    } answer{};
    if (int32_t status = r.call(Command::ArchiveErrorNext, stream.id, sized(&answer.oid, kWideIds),
                                out(answer.uuid), out(answer.message)))
      return status;
    *oid = answer.oid;
    // The answer can be one unit longer than fits with a terminator, so 40 units of an id become
    // 39 here and 4096 of a message become 4095.
    put({uuid, kRoomForUuid}, view(answer.uuid).substr(0, kRoomForUuid - 1));
    return put({message, kRoomForMessage}, view(answer.message).substr(0, kRoomForMessage - 1));
  });
}

// The narrow form over the exported wide function, which also brings the line in the trace. The
// texts are converted first and `*oid` is set last, so a new id means that both texts are in
// place.
int32_t next_error(GX_STREAM* handle, int64_t* oid, char* uuid, char* message) {
  if (!oid || !uuid || !message) return GXE_INVALID_PARAMETER;
  WChar wide_uuid[kRoomForUuid], wide_message[kRoomForMessage];
  int64_t id = 0;
  if (int32_t status = GX_stream_archive_error_next64W(handle, &id, wide_uuid, wide_message))
    return status;
  // The id must fit as a whole, or the call fails. The message below may be cut.
  if (int32_t status = put_narrow({uuid, kRoomForUuid}, view(wide_uuid))) return status;
  // The error is gone from the server, so what fits of a long message is better than a failure.
  if (int32_t status = put_narrow_part({message, kRoomForMessage}, view(wide_message)))
    return status;
  *oid = id;
  return GXE_SUCCESS;
}

// The 32-bit form of either width of text. The twin fills the texts directly and only the id goes
// through get_low(), so both texts are already written when an id above INT32_MAX gives
// GXE_OVERFLOW_32BIT.
template <class Unit, class Twin>
int32_t next_error_32(int32_t* oid, Unit* uuid, Unit* message, Twin&& twin) {
  if (!oid || !uuid || !message) return GXE_INVALID_PARAMETER;
  return get_low(oid, twin);
}

// The stream is looked at before the table, so a bad handle is reported first. The time is for
// this one table and travels as a Julian day.
int32_t set_time(GX_STREAM* handle, const WChar* table, double time) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (!table) return GXE_NULL_POINTER;
    return r.call(Command::SetArchiveEditTime, stream.id, table, julian_day(time));
  });
}

// One answer with the same moment twice: a Julian day for `utc`, then a broken-down date for
// `local`. The arguments stand in the order in which the answer is read, so they can't be swapped.
int32_t get_time(GX_STREAM* handle, const WChar* table, double* utc, GX_TM* local) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (!utc || !local) return GXE_INVALID_PARAMETER;
    if (!table) return GXE_NULL_POINTER;
    return r.call(Command::GetArchiveEditTime, stream.id, table, julian_day(utc),
                  received([&](CHANLSYS* channel) { return CH_read_date(channel, local); }));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

// Each last argument is the expression that does the work, in terms of the parameter names given
// before it. The table names go through get_text() with kRoomForTable, which cuts them to the room
// of the callers.
KOB_CREATE(GX_archiveinfo_create, GX_ARCHIVEINFO, archive, record::create(archive))
KOB_FREE(GX_archiveinfo_free, GX_ARCHIVEINFO, archive)
KOB_GET_TEXT(GX_archiveinfo_get_archiving_table, GX_ARCHIVEINFO, archive, archiving_table, 420,
             get_text<kRoomForTable>(archive, &GX_ARCHIVEINFO::archiving_table, archiving_table))
KOB_GET_TEXT(GX_archiveinfo_get_history_table, GX_ARCHIVEINFO, archive, history_table, 420,
             get_text<kRoomForTable>(archive, &GX_ARCHIVEINFO::history_table, history_table))
KOB_GET_TEXT(GX_archiveinfo_get_rowid_column, GX_ARCHIVEINFO, archive, rowid_column, 129,
             record::get(archive, &GX_ARCHIVEINFO::rowid_column, rowid_column))
KOB_GET(GX_archiveinfo_get_start_time, GX_ARCHIVEINFO, archive, GX_TM, start_time,
        get_start_time(archive, start_time))
KOB_GET(GX_archiveinfo_get_undo_redo, GX_ARCHIVEINFO, archive, int32_t, undo_redo,
        get_undo_redo(archive, undo_redo))
KOB_SET_TEXT(GX_archiveinfo_set_archiving_table, GX_ARCHIVEINFO, archive, archiving_table,
             set_table(archive, &GX_ARCHIVEINFO::archiving_table, archiving_table))
KOB_SET_TEXT(GX_archiveinfo_set_history_table, GX_ARCHIVEINFO, archive, history_table,
             set_table(archive, &GX_ARCHIVEINFO::history_table, history_table))
KOB_SET_TEXT(GX_archiveinfo_set_rowid_column, GX_ARCHIVEINFO, archive, rowid_column,
             set_rowid_column(archive, rowid_column))
KOB_SET(GX_archiveinfo_set_start_time, GX_ARCHIVEINFO, archive, const GX_TM*, start_time,
        set_start_time(archive, start_time))

int32_t GX_archiveinfo_get_date_columnsW(const GX_ARCHIVEINFO* archive, WChar* from_date_name,
                                         WChar* to_date_name) {
  return TRACED(get_date_columns(archive, from_date_name, to_date_name), ADR(archive),
                OUT(from_date_name), OUT(to_date_name));
}
int32_t GX_archiveinfo_get_date_columns(const GX_ARCHIVEINFO* archive, char* from_date_name,
                                        char* to_date_name) {
  // Tested here as well, because the wide function is given local buffers and would never notice
  // that the caller's are missing.
  if (!from_date_name || !to_date_name) return GXE_NULL_POINTER;
  WChar from[kRoomForColumn], to[kRoomForColumn];
  if (int32_t status = GX_archiveinfo_get_date_columnsW(archive, from, to)) return status;
  // A column name of 128 units can take more bytes in the narrow encoding and then doesn't fit. If
  // only the second name fails, the first is already written.
  if (int32_t status = put_narrow({from_date_name, kRoomForColumn}, view(from))) return status;
  return put_narrow({to_date_name, kRoomForColumn}, view(to));
}
int32_t GX_archiveinfo_set_date_columnsW(GX_ARCHIVEINFO* archive, const WChar* from_date_name,
                                         const WChar* to_date_name) {
  return TRACED(set_date_columns(archive, from_date_name, to_date_name), ADR(archive),
                IN(from_date_name), IN(to_date_name));
}
int32_t GX_archiveinfo_set_date_columns(GX_ARCHIVEINFO* archive, const char* from_date_name,
                                        const char* to_date_name) {
  // The names are widened first; the checks, the storing and the trace are all left to the wide
  // function.
  return call_wide(GX_archiveinfo_set_date_columnsW, archive, NarrowText{from_date_name},
                   NarrowText{to_date_name});
}

int32_t GX_archive_create(GX_CONNECTION* handle, const GX_ARCHIVEINFO* archive) {
  return TRACED(create(handle, archive), ADR(handle), IN(archive));
}
int32_t GX_archive_alter(GX_CONNECTION* handle, const GX_ARCHIVEINFO* archive) {
  return TRACED(alter(handle, archive), ADR(handle), IN(archive));
}
int32_t GX_archive_deleteW(GX_CONNECTION* handle, const WChar* archiving_table,
                           int32_t delete_archive) {
  return TRACED(remove(handle, archiving_table, delete_archive), ADR(handle), IN(archiving_table),
                IN(delete_archive));
}
int32_t GX_archive_delete(GX_CONNECTION* handle, const char* archiving_table,
                          int32_t delete_archive) {
  // The handle comes before the conversion of the name, so a bad handle with a bad name is
  // reported as a bad handle. The wide function checks it again through its request.
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_archive_deleteW, handle, NarrowText{archiving_table, kMaxTableName},
                   delete_archive);
}
// Defines the wide function and its narrow twin. `name` becomes part of the function's name, the
// parameter and the label in the trace. `kinds` has to agree with the kind of request that
// `result` makes, or the narrow form would refuse or admit other connections than the wide one.
#define GET_INFO(name, result, kinds)                                                             \
  int32_t GX_archive_get_info_by_##name##W(GX_CONNECTION* handle, const WChar* name,              \
                                           GX_ARCHIVEINFO* archive) {                             \
    return TRACED_AS("GX_archive_get_info_by_" #name, result(handle, name, archive), ADR(handle), \
                     IN(name), ADR(archive), OUT(archive));                                       \
  }                                                                                               \
  int32_t GX_archive_get_info_by_##name(GX_CONNECTION* handle, const char* name,                  \
                                        GX_ARCHIVEINFO* archive) {                                \
    if (int32_t status = check_handle(handle, kinds)) return status;                              \
    return call_wide(                                                                             \
        [&](auto table) { return GX_archive_get_info_by_##name##W(handle, table, archive); },     \
        NarrowText{name, kMaxTableName});                                                         \
  }
// A lookup by archiving table works on any connection; one by history table needs a server.
GET_INFO(archiving_table, get_by_archiving_table, kAnyConnection)
GET_INFO(history_table, get_by_history_table, kWithServer)

int32_t GX_archive_differences_init(GX_CONNECTION* handle, int32_t num_tables,
                                    const WChar* const* tables, double* utc_time) {
  return TRACED_AS(
      "GX_archive_difference_init", begin_differences(handle, num_tables, tables, utc_time),
      ADR(handle), IN(num_tables), trace::before([&] {
        // This runs before begin_differences() has tested its arguments. Hence the test of
        // `tables` in the condition; a count of zero or less simply gives no lines.
        for (int32_t i = 0; tables && i < num_tables; ++i)
          GXS_apitrace_string(trace::element_name("Archive Difference table", i).c_str(), tables[i],
                              trace::kInput);
      }),
      ADR(utc_time), OUT_AS(oledate, utc_time));
}
int32_t GX_state_archive_tables64(GX_CONNECTION* handle, int64_t low_state_id,
                                  int64_t high_state_id, GX_TM* archive_time) {
  return TRACED(archive_states(handle, low_state_id, high_state_id, archive_time), ADR(handle),
                IN(low_state_id), IN(high_state_id), ADR(archive_time), OUT(archive_time));
}
int32_t GX_state_archive_tables(GX_CONNECTION* handle, int32_t low_state_id, int32_t high_state_id,
                                GX_TM* archive_time) {
  // Widening keeps the sign, so a negative id still arrives as negative and gives
  // GXE_INVALID_STATE_ID.
  return GX_state_archive_tables64(handle, low_state_id, high_state_id, archive_time);
}

int32_t GX_stream_archive_import_edit(GX_STREAM* stream) {
  return TRACED(import_edit(stream), ADR(stream));
}
int32_t GX_stream_archive_import_error(GX_STREAM* stream) {
  return TRACED(import_error(stream), ADR(stream));
}
int32_t GX_stream_archive_error_next64W(GX_STREAM* stream, int64_t* oid, WChar* uuid,
                                        WChar* errmsg) {
  return TRACED(next_error(stream, oid, uuid, errmsg), ADR(stream), OUT(oid), OUT(uuid),
                OUT(errmsg));
}
int32_t GX_stream_archive_error_nextW(GX_STREAM* stream, int32_t* oid, WChar* uuid, WChar* errmsg) {
  // The lambda passes the caller's texts straight on and puts a 64-bit id in place of the
  // caller's, which get_low() then narrows.
  return next_error_32(oid, uuid, errmsg, [&](int64_t* wide) {
    return GX_stream_archive_error_next64W(stream, wide, uuid, errmsg);
  });
}
int32_t GX_stream_archive_error_next64(GX_STREAM* stream, int64_t* oid, char* uuid, char* errmsg) {
  // Has no trace line of its own, since next_error() calls the traced wide function; a second line
  // would show one call as two.
  return trace::detail::guarded([&] { return next_error(stream, oid, uuid, errmsg); });
}
int32_t GX_stream_archive_error_next(GX_STREAM* stream, int32_t* oid, char* uuid, char* errmsg) {
  return next_error_32(oid, uuid, errmsg, [&](int64_t* wide) {
    return GX_stream_archive_error_next64(stream, wide, uuid, errmsg);
  });
}
int32_t GX_stream_set_archive_time(GX_STREAM* stream, const WChar* table, double archive_time) {
  // The trace shows the time as a Julian day number, the same form in which set_time() sends it.
  return TRACED(set_time(stream, table, archive_time), ADR(stream), IN(table),
                IN_AS(juliandn, archive_time));
}
int32_t GX_stream_get_archive_time(GX_STREAM* stream, const WChar* table, double* archive_utc_time,
                                   GX_TM* archive_local_time) {
  return TRACED(get_time(stream, table, archive_utc_time, archive_local_time), ADR(stream),
                IN(table), OUT_AS(juliandn, archive_utc_time), OUT(archive_local_time));
}
