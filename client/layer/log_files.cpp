// Log files: named lists of row ids that the server keeps.
#include <algorithm>

#include "base/protocol/metadata_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "client/connection/dbms_id.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/log_file.h"
#include "kob/stream.h"

namespace kob {
namespace {

constexpr size_t kMaxOwner = 128;

// --- Checks ---

int32_t check_name(const WChar* name, int32_t when_null = GXE_LOGFILE_NOT_FOUND,
                   size_t longest = kMaxTableName) {
  if (!name) return when_null;
  return view(name).size() > longest ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

int32_t check_info(const Request& r, const GX_LOGINFO* info) {
  if (int32_t status = record::check(info)) return status;
  if (r.needs(kWideIds) && info->registration.minimum_id > UINT32_MAX) return GXE_OVERFLOW_32BIT;
  if (!info->spatial_column[0]) return GXE_SUCCESS;
  return GXS_verify_column_name_length(Text(view(info->spatial_column)).c_str(),
                                       r.connection().column_names.allowed);
}

// --- What travels ---

auto sent_info(const GX_LOGINFO* info) {
  return sent([info](CHANLSYS* channel) { return CH_write_logfile(channel, info); });
}
auto received_info(GX_LOGINFO* info) {
  return received([info](CHANLSYS* channel) {
    const int32_t status = CH_read_logfile(channel, info);
    record::set_tag(info);
    return status;
  });
}

// --- Requests ---

template <class... Parts>
int32_t with_name(GX_CONNECTION* handle, Command command, const WChar* name,
                  const Parts&... parts) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_name(name);
    return status ? status : r.call(command, name, parts...);
  });
}

int32_t open(GX_CONNECTION* handle, const WChar* name, WChar* table, int32_t mode, int32_t type,
             int32_t* log) {
  return request(handle, [&](Request& r) {
    const bool tells_table = mode == GX_LOGFILE_WRITE || mode == GX_LOGFILE_APPEND;
    if (!table || !name || !log) return GXE_NULL_POINTER;
    if (int32_t status = check_name(name)) return status;
    if (tells_table && view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
    if (mode == 0 && CH_check_kob30_protocol(r.channel())) return GXE_INVALID_PARAMETER;
    if (tells_table) return r.call(Command::OpenLog, name, mode, table, type, out(log));
    if (mode != GX_LOGFILE_READ) return r.call(Command::OpenLog, name, mode, type, out(log));
    return r.call(Command::OpenLog, name, mode, type, received([&](CHANLSYS* channel) {
                    return CH_read_safe_string(channel, table, kMaxTableName);
                  }),
                  out(log));
  });
}

int32_t close(GX_CONNECTION* handle, int32_t log) {
  return request(handle, [&](Request& r) { return r.call(Command::CloseLog, log); });
}

int32_t set_type(GX_CONNECTION* handle, const WChar* name, int32_t type) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name)) return status;
    if (type != GX_LOGFILE_PERSISTENT && type != GX_LOGFILE_TEMPORARY) return GXE_INVALID_PARAMETER;
    return r.call(Command::SetLogType, name, type);
  });
}

int32_t copy(GX_CONNECTION* handle, const WChar* from, const WChar* to) {
  return request(handle, [&](Request& r) {
    for (const WChar* name : {from, to})
      if (int32_t status = check_name(name)) return status;
    return view(from) == view(to) ? GXE_SUCCESS : r.call(Command::CopyLog, from, to);
  });
}

int32_t make_name(GX_CONNECTION* handle, WChar* name) {
  return request(handle, [&](Request& r) {
    if (!name) return GXE_LOGFILE_NOT_FOUND;
    return r.call(Command::MakeLogName, received([&](CHANLSYS* channel) {
                    return CH_read_safe_string(channel, name, kMaxTableName);
                  }));
  });
}

// Functions that give a number of ids, or the status of a failure.
template <class Body>
int64_t count(GX_CONNECTION* handle, Body&& body) {
  int64_t number = 0;
  const int32_t status = request(handle, [&](Request& r) { return body(r, &number); });
  return status ? status : number;
}
int32_t in_32_bits(int64_t number) {
  return number > INT32_MAX ? GXE_OVERFLOW_32BIT : static_cast<int32_t>(number);
}

int64_t sort(GX_CONNECTION* handle, const WChar* name) {
  return count(handle, [&](Request& r, int64_t* number) {
    const int32_t status = check_name(name);
    return status ? status : r.call(Command::SortLog, name, sized(number, kWideIds));
  });
}
int64_t count_open(GX_CONNECTION* handle, int32_t log) {
  return count(handle, [&](Request& r, int64_t* number) {
    return r.call(Command::LogCount, log, sized(number, kWideIds));
  });
}
int64_t count_ids(GX_CONNECTION* handle, const GX_LOGINFO* info) {
  return count(handle, [&](Request& r, int64_t* number) {
    const int32_t status = check_info(r, info);
    return status ? status : r.call(Command::LogCountIds, sent_info(info), sized(number, kWideIds));
  });
}

// The answer is one number: of the ids, or of the failure.
int64_t combine(GX_CONNECTION* handle, const WChar* first, const WChar* second, const WChar* result,
                int32_t operation) {
  return count(handle, [&](Request& r, int64_t* number) {
    if (!first || !second) return GXE_LOGFILE_NOT_FOUND;
    for (const WChar* name : {first, second, result})
      if (int32_t status = check_name(name, GXE_NULL_POINTER)) return status;
    if (operation < GX_LOGFILE_UNION || operation > GX_LOGFILE_SYMMETRICAL_DIFFERENCE)
      return GXE_INVALID_PARAMETER;
    int32_t status = r.send(Command::CombineLogs, first, second, result, operation);
    if (!status) status = r.receive(sized(number, kWideIds));
    return status || *number >= 0 ? status : static_cast<int32_t>(*number);
  });
}

// --- By their records ---

int32_t create(GX_CONNECTION* handle, GX_LOGINFO* info) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_info(r, info);
    return status ? status : r.call(Command::LogCreate, sent_info(info), received_info(info));
  });
}
int32_t alter(GX_CONNECTION* handle, const GX_LOGINFO* info) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_info(r, info);
    return status ? status : r.call(Command::LogAlter, sent_info(info));
  });
}
int32_t open_info(GX_CONNECTION* handle, GX_LOGINFO* info, int32_t mode, int32_t* log) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_info(r, info)) return status;
    if (!log) return GXE_NULL_POINTER;
    return r.call(Command::LogOpenByLoginfo, sent_info(info), mode, received_info(info), out(log));
  });
}
int32_t get_open_info(GX_CONNECTION* handle, int32_t log, GX_LOGINFO* info) {
  return request(handle, [&](Request& r) {
    if (!log) return GXE_NULL_POINTER;
    if (int32_t status = check_info(r, info)) return status;
    return r.call(Command::LogGetOpenLoginfo, log, received_info(info));
  });
}
int32_t get_by_name(GX_CONNECTION* handle, const WChar* name, GX_LOGINFO* info) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name, GXE_NULL_POINTER)) return status;
    if (int32_t status = check_info(r, info)) return status;
    return r.call(Command::LogGetByName, name, received_info(info));
  });
}

template <class... Parts>
int32_t get_infos(Request& r, GX_LOGINFO*** result, int32_t* count, Command command,
                  const Parts&... parts) {
  *result = nullptr;
  *count = 0;
  int32_t size = 0;
  if (int32_t status = r.call(command, parts..., out(&size))) return status;
  if (size < 1) return GXE_SUCCESS;
  // Two blocks, since callers give the records back by the first pointer.
  std::unique_ptr<GX_LOGINFO, FreeMemory> infos(
      static_cast<GX_LOGINFO*>(std::calloc(size, sizeof(GX_LOGINFO))));
  RecordList<GX_LOGINFO> list(static_cast<GX_LOGINFO**>(std::calloc(size, sizeof(GX_LOGINFO*))));
  GX_LOGINFO scratch{}, *first = infos.get();
  const int32_t status = receive_records(r.channel(), infos && list ? &first : nullptr, size,
                                         CH_read_logfile_list, CH_read_logfile, &scratch);
  if (status) return status;
  for (int32_t i = 0; i < size; ++i) record::set_tag(list.get()[i] = first + i);
  infos.release();
  *result = list.release();
  *count = size;
  return GXE_SUCCESS;
}

int32_t get_by_owner(GX_CONNECTION* handle, const WChar* owner, GX_LOGINFO*** list,
                     int32_t* count) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(owner, GXE_SUCCESS, kMaxOwner)) return status;
    if (!list || !count) return GXE_NULL_POINTER;
    return get_infos(r, list, count, Command::LogGetByOwner, owner);
  });
}
int32_t get_by_table(GX_CONNECTION* handle, const WChar* owner, const WChar* table,
                     GX_LOGINFO*** list, int32_t* count) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(owner, GXE_SUCCESS, kMaxOwner)) return status;
    if (int32_t status = check_name(table, GXE_NULL_POINTER)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (!list || !count) return GXE_NULL_POINTER;
    return get_infos(r, list, count, Command::LogGetByTable, owner, table);
  });
}

// --- Access, and the tables of logs ---

int32_t change_access(GX_CONNECTION* handle, Command command, const WChar* owner,
                      const WChar* user) {
  return request(handle, [&](Request& r) {
    for (const WChar* name : {owner, user})
      if (int32_t status = check_name(name, GXE_NULL_POINTER, kMaxOwner)) return status;
    return r.call(command, owner, user);
  });
}

int32_t create_tables(GX_CONNECTION* handle) {
  constexpr int32_t kServesIt = 103007;
  return request(handle, [&](Request& r) {
    const int32_t status = r.needs(kServesIt);
    return status ? status : r.call(Command::LogCreateSysTables);
  });
}

int32_t run(GX_CONNECTION* handle, const Text& sql) {
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(handle, &made)) return status;
  const std::unique_ptr<GX_STREAM, decltype(&GX_stream_free)> stream(made, GX_stream_free);
  int32_t status = GX_stream_prepare_sqlW(made, sql.c_str());
  if (!status) status = GX_stream_execute(made);
  GX_stream_close(made, 1);
  return status;
}

int32_t check_tables(GX_CONNECTION* handle) {
  return request(handle, [&](Request& r) {
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    constexpr int32_t kOthers[] = {kInformix, 4, kDb2, kDb2Zos};
    const bool is_other = std::ranges::find(kOthers, dbms) != std::end(kOthers);
    if (dbms != kOracle && !is_other) return GXE_SUCCESS;
    const Text& user = r.connection().user;
    constexpr const WChar* kTable = u"kob_logfile_data";
    const Text table = is_other ? as_identifier(NamePart(user + u"_" + kTable), dbms)
                                : as_identifier(NamePart(user), dbms) + u"." + kTable;
    const int32_t status = run(handle, u"select count(uuid_val) from " + table +
                                           (is_other ? u" LIMIT 0" : u" where ROWNUM=1"));
    const bool is_missing = status == GXE_TABLE_NOT_FOUND || status == GXE_COLUMN_NOT_FOUND;
    return is_missing ? r.call(Command::LogCreateSysTables) : status;
  });
}

// --- Functions without W ---

template <class Call, class... Texts>
auto with_wide(GX_CONNECTION* handle, Call&& wide_twin, Texts... texts) {
  int64_t result = 0;
  int32_t status = check_handle(handle);
  if (!status)
    status = call_wide(
        [&](auto... wide) {
          result = wide_twin(wide...);
          return GXE_SUCCESS;
        },
        NarrowText{texts, kMaxTableName}...);
  using Result = std::invoke_result_t<Call, decltype((void)texts, (const WChar*)nullptr)...>;
  return static_cast<Result>(status ? status : result);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_log_openW(GX_CONNECTION* handle, const WChar* lfname, WChar* table, int32_t mode,
                     int32_t type, int32_t* fd_ptr) {
  return TRACED(open(handle, lfname, table, mode, type, fd_ptr), ADR(handle), IN(lfname), IN(mode),
                IN(type), OUT(table), OUT(fd_ptr));
}
int32_t GX_log_open(GX_CONNECTION* handle, const char* lfname, char* table, int32_t mode,
                    int32_t type, int32_t* fd_ptr) {
  if (int32_t status = check_handle(handle)) return status;
  if (!lfname || !table || !fd_ptr) return told_by(handle, GXE_NULL_POINTER);
  WChar wide_table[420] = {};
  const bool reads = mode == GX_LOGFILE_READ;
  const int32_t status = call_wide(
      [&](auto name, auto given) {
        if (int32_t too_long = put(wide_table, view(given), GXE_INVALID_PARAMETER)) return too_long;
        return GX_log_openW(handle, name, wide_table, mode, type, fd_ptr);
      },
      NarrowText{lfname, kMaxTableName},
      NarrowText{mode == GX_LOGFILE_WRITE || mode == GX_LOGFILE_APPEND ? table : ""});
  return status || !reads ? status : put_narrow({table, 420}, view(wide_table));
}
int32_t GX_log_close(GX_CONNECTION* handle, int32_t fdes) {
  return TRACED(close(handle, fdes), ADR(handle), IN(fdes));
}
int32_t GX_log_deleteW(GX_CONNECTION* handle, const WChar* lfname) {
  return TRACED(with_name(handle, Command::DeleteLog, lfname), ADR(handle), IN(lfname));
}
int32_t GX_log_delete(GX_CONNECTION* handle, const char* lfname) {
  return with_wide(
      handle, [&](auto name) { return GX_log_deleteW(handle, name); }, lfname);
}
int32_t GX_log_set_typeW(GX_CONNECTION* handle, const WChar* logfile, int32_t type) {
  return TRACED(set_type(handle, logfile, type), ADR(handle), IN(logfile), IN(type));
}
int32_t GX_log_set_type(GX_CONNECTION* handle, const char* logfile, int32_t type) {
  return with_wide(
      handle, [&](auto name) { return GX_log_set_typeW(handle, name, type); }, logfile);
}
int32_t GX_log_copyW(GX_CONNECTION* handle, const WChar* oldlogfile, const WChar* newlogfile) {
  return TRACED(copy(handle, oldlogfile, newlogfile), ADR(handle), IN(oldlogfile), IN(newlogfile));
}
int32_t GX_log_copy(GX_CONNECTION* handle, const char* oldlogfile, const char* newlogfile) {
  return with_wide(
      handle, [&](auto from, auto to) { return GX_log_copyW(handle, from, to); }, oldlogfile,
      newlogfile);
}
int32_t GX_log_make_nameW(GX_CONNECTION* handle, WChar* logfile) {
  return TRACED(make_name(handle, logfile), ADR(handle), OUT(logfile));
}
int32_t GX_log_make_name(GX_CONNECTION* handle, char* logfile) {
  if (int32_t status = check_handle(handle)) return status;
  if (!logfile) return told_by(handle, GXE_LOGFILE_NOT_FOUND);
  return call_narrow<420>(logfile, [&](WChar* name) { return GX_log_make_nameW(handle, name); });
}

int64_t GX_log_sort64W(GX_CONNECTION* handle, const WChar* lfname) {
  return TRACED(sort(handle, lfname), ADR(handle), IN(lfname));
}
int64_t GX_log_sort64(GX_CONNECTION* handle, const char* lfname) {
  return with_wide(
      handle, [&](auto name) { return GX_log_sort64W(handle, name); }, lfname);
}
int32_t GX_log_sortW(GX_CONNECTION* handle, const WChar* lfname) {
  return in_32_bits(GX_log_sort64W(handle, lfname));
}
int32_t GX_log_sort(GX_CONNECTION* handle, const char* lfname) {
  return in_32_bits(GX_log_sort64(handle, lfname));
}
int64_t GX_log_count64(GX_CONNECTION* handle, int32_t fdes) {
  return TRACED(count_open(handle, fdes), ADR(handle), IN(fdes));
}
int32_t GX_log_count(GX_CONNECTION* handle, int32_t fdes) {
  return in_32_bits(GX_log_count64(handle, fdes));
}
int64_t GX_log_count_ids64(GX_CONNECTION* connection, const GX_LOGINFO* loginfo) {
  return TRACED(count_ids(connection, loginfo), ADR(connection), IN(loginfo));
}
int32_t GX_log_count_ids(GX_CONNECTION* connection, const GX_LOGINFO* loginfo) {
  return in_32_bits(GX_log_count_ids64(connection, loginfo));
}
int64_t GX_log_combine64W(GX_CONNECTION* handle, const WChar* logfile1, const WChar* logfile2,
                          const WChar* logfile12, int32_t operation) {
  return TRACED(combine(handle, logfile1, logfile2, logfile12, operation), ADR(handle),
                IN(logfile1), IN(logfile2), IN(logfile12), IN(operation));
}
int64_t GX_log_combine64(GX_CONNECTION* handle, const char* logfile1, const char* logfile2,
                         const char* logfile12, int32_t operation) {
  return with_wide(
      handle,
      [&](auto first, auto second, auto result) {
        return GX_log_combine64W(handle, first, second, result, operation);
      },
      logfile1, logfile2, logfile12);
}
int32_t GX_log_combineW(GX_CONNECTION* handle, const WChar* logfile1, const WChar* logfile2,
                        const WChar* logfile12, int32_t operation) {
  return in_32_bits(GX_log_combine64W(handle, logfile1, logfile2, logfile12, operation));
}
int32_t GX_log_combine(GX_CONNECTION* handle, const char* logfile1, const char* logfile2,
                       const char* logfile12, int32_t operation) {
  return in_32_bits(GX_log_combine64(handle, logfile1, logfile2, logfile12, operation));
}

int32_t GX_log_create(GX_CONNECTION* connection, GX_LOGINFO* loginfo) {
  return TRACED(create(connection, loginfo), ADR(connection), IN(loginfo), OUT(loginfo));
}
int32_t GX_log_alter(GX_CONNECTION* connection, const GX_LOGINFO* loginfo) {
  return TRACED(alter(connection, loginfo), ADR(connection), IN(loginfo));
}
int32_t GX_log_open_log(GX_CONNECTION* connection, GX_LOGINFO* loginfo, int32_t mode,
                        int32_t* log) {
  return TRACED(open_info(connection, loginfo, mode, log), ADR(connection), IN(loginfo), IN(mode),
                OUT(log));
}
int32_t GX_log_get_open_log_info(GX_CONNECTION* connection, int32_t log, GX_LOGINFO* loginfo) {
  return TRACED(get_open_info(connection, log, loginfo), ADR(connection), IN(log), OUT(loginfo));
}
int32_t GX_log_get_by_nameW(GX_CONNECTION* connection, const WChar* logfile_name,
                            GX_LOGINFO* loginfo) {
  return TRACED(get_by_name(connection, logfile_name, loginfo), ADR(connection), IN(logfile_name),
                OUT(loginfo));
}
int32_t GX_log_get_by_name(GX_CONNECTION* connection, const char* logfile_name,
                           GX_LOGINFO* loginfo) {
  return with_wide(
      connection, [&](auto name) { return GX_log_get_by_nameW(connection, name, loginfo); },
      logfile_name);
}
int32_t GX_log_get_by_ownerW(GX_CONNECTION* connection, const WChar* owner,
                             GX_LOGINFO*** loginfo_list_addr, int32_t* count_addr) {
  empty_list(count_addr, loginfo_list_addr);
  return TRACED(get_by_owner(connection, owner, loginfo_list_addr, count_addr), ADR(connection),
                IN(owner), OUT(count_addr), trace::after([&] {
                  trace::write_each("loginfo", *loginfo_list_addr, *count_addr, trace::kOutput);
                }));
}
int32_t GX_log_get_by_owner(GX_CONNECTION* connection, const char* owner,
                            GX_LOGINFO*** loginfo_list_addr, int32_t* count_addr) {
  empty_list(count_addr, loginfo_list_addr);
  return with_wide(
      connection,
      [&](auto name) {
        return GX_log_get_by_ownerW(connection, name, loginfo_list_addr, count_addr);
      },
      owner);
}
int32_t GX_log_get_by_tableW(GX_CONNECTION* connection, const WChar* log_owner, const WChar* table,
                             GX_LOGINFO*** loginfo_list_addr, int32_t* count_addr) {
  empty_list(count_addr, loginfo_list_addr);
  return TRACED(get_by_table(connection, log_owner, table, loginfo_list_addr, count_addr),
                ADR(connection), IN(log_owner), IN(table), OUT(count_addr), trace::after([&] {
                  trace::write_each("loginfo", *loginfo_list_addr, *count_addr, trace::kOutput);
                }));
}
int32_t GX_log_get_by_table(GX_CONNECTION* connection, const char* log_owner, const char* table,
                            GX_LOGINFO*** loginfo_list_addr, int32_t* count_addr) {
  empty_list(count_addr, loginfo_list_addr);
  return with_wide(
      connection,
      [&](auto owner, auto name) {
        return GX_log_get_by_tableW(connection, owner, name, loginfo_list_addr, count_addr);
      },
      log_owner, table);
}

int32_t GX_log_grant_accessW(GX_CONNECTION* connection, const WChar* logfiles_owner,
                             const WChar* dbms_user) {
  return TRACED(change_access(connection, Command::LogGrantAccess, logfiles_owner, dbms_user),
                ADR(connection), IN(logfiles_owner), IN(dbms_user));
}
int32_t GX_log_grant_access(GX_CONNECTION* connection, const char* logfiles_owner,
                            const char* dbms_user) {
  return with_wide(
      connection,
      [&](auto owner, auto user) { return GX_log_grant_accessW(connection, owner, user); },
      logfiles_owner, dbms_user);
}
int32_t GX_log_revoke_accessW(GX_CONNECTION* connection, const WChar* logfiles_owner,
                              const WChar* dbms_user) {
  return TRACED(change_access(connection, Command::LogRevokeAccess, logfiles_owner, dbms_user),
                ADR(connection), IN(logfiles_owner), IN(dbms_user));
}
int32_t GX_log_revoke_access(GX_CONNECTION* connection, const char* logfiles_owner,
                             const char* dbms_user) {
  return with_wide(
      connection,
      [&](auto owner, auto user) { return GX_log_revoke_accessW(connection, owner, user); },
      logfiles_owner, dbms_user);
}
int32_t GX_log_create_sys_tables(GX_CONNECTION* handle) {
  return TRACED(create_tables(handle), ADR(handle));
}
int32_t GX_log_check_sys_tables(GX_CONNECTION* handle) {
  return TRACED(check_tables(handle), ADR(handle));
}
