// Registrations on the server: made, read, changed and deleted.
#include <algorithm>
#include <memory>

#include "base/geometry/tq.h"
#include "base/protocol/registration_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/record_tags.h"
#include "base/system/verify.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/layer/record_requests.h"
#include "client/layer/registration.h"
#include "client/layer/table_rows.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using enum registration_flag::Flag;
constexpr int64_t kNewFlags = 0x7FFFFFFF00000000;
constexpr int32_t kWideFlags = 109102;  // the first release with flags of 64 bits

int32_t check_table(const WChar* table) {
  if (!table) return GXE_NULL_POINTER;
  const TextView name = view(table);
  if (name.size() > kMaxTableName || name.find_first_not_of(u' ') == TextView::npos)
    return GXE_INVALID_PARAMETER;
  return GXS_verify_table_name_length(table);
}

int32_t check_ids(const Request& r, const GX_REGINFO& record) {
  const bool is_wide = record.object_flags & kRowId64;
  if (r.needs(kWideIds)) {
    if (record.minimum_id > UINT32_MAX) return GXE_OVERFLOW_32BIT;
    return is_wide ? GXE_RELEASE_UNSUPPORTED : GXE_SUCCESS;
  }
  const bool is_big = record.minimum_id > INT32_MAX;
  if (!is_wide) return is_big && record.rowid_column[0] ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
  if (r.connection().instance_release.release < kWideIds)
    return GXE_UNSUPPORTED_BY_INSTANCE_RELEASE;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &dbms)) return status;
  return is_big && (dbms == kPostgresql || dbms == kSqlServer) ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

auto sent_record(const GX_REGINFO* record) {
  return sent([record](CHANLSYS* channel) { return CH_write_registration(channel, record); });
}
auto received_record(GX_REGINFO* record) {
  return received([record](CHANLSYS* channel) { return CH_read_registration(channel, record); });
}

// The server can do without moments for rows that are not there.
int32_t note_missing_rows(Request& r, GX_REGINFO* record) {
  GX_REGINFO named = *record;
  int32_t dbms = 0, is_empty = 0;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &dbms)) return status;
  // The caller may have written the name otherwise: SQL has to have it as the server does.
  if (dbms == kPostgresql)
    if (int32_t status =
            r.call(Command::RegistrationGetById, record->reg_id, received_record(&named)))
      return status;
  WChar table[kMaxTableName + 1];
  if (int32_t status = GX_reginfo_get_table_nameW(&named, table)) return status;
  if (int32_t status = GXS_table_check_empty(r.handle(), table, dbms, &is_empty)) return status;
  if (is_empty) record->object_flags |= kMultibranchWithoutRows;
  return GXE_SUCCESS;
}

int32_t store(GX_CONNECTION* handle, Command command, const GX_REGINFO* record) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(record)) return status;
    if (!record->table_name[0])
      TqsSetReason(GXE_TABLE_NOT_FOUND, "the registration names no table");
    if (int32_t status = GXS_verify_registration(record, r.connection().column_names.allowed))
      return status;
    const bool alters = command == Command::RegistrationAlter;
    if (alters && record->reg_id < 1) return GXE_INVALID_REGISTRATION_ID;
    if (int32_t status = check_ids(r, *record)) return status;
    if (r.needs(kWideFlags) && (record->object_flags & kNewFlags)) return GXE_RELEASE_UNSUPPORTED;
    GX_REGINFO copy = *record;
    if (alters && (record->object_flags & kMultibranch))
      if (int32_t status = note_missing_rows(r, &copy)) return status;
    return changes_tables(r, {record->table_name}, r.call(command, sent_record(&copy)));
  });
}

int32_t remove(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_table(table);
    return status ? status : changes_tables(r, {table}, r.call(Command::RegistrationDelete, table));
  });
}

int32_t get_info(GX_CONNECTION* handle, const WChar* table, GX_REGINFO* record) {
  return any_request(handle, [&](Request& r) {
    int32_t status = record::check(record);
    if (!status) status = check_table(table);
    if (status) return status;
    return r.driver() ? r.driver()->registration_get_by_name(table, record)
                      : r.call(Command::RegistrationGetByName, table, received_record(record));
  });
}

int32_t get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_REGINFO* record) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(record)) return status;
    if (id < 1) return GXE_INVALID_REGISTRATION_ID;
    return r.call(Command::RegistrationGetById, id, received_record(record));
  });
}

// --- Lists ---

constexpr RecordReaders<GX_REGINFO, uint32_t> kReaders = {CH_read_registration_list,
                                                          CH_read_registration};

int32_t get_info_list(GX_CONNECTION* handle, GX_REGINFO*** list, int32_t* count) {
  empty_list(count, list);
  return any_request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    return r.driver() ? r.driver()->get_registrations(list, count)
                      : get_list(r, kReaders, list, count, Command::RegistrationGetList);
  });
}

int32_t get_difference_list(GX_CONNECTION* handle, int64_t first, int64_t second,
                            GX_REGINFO*** list, int32_t* count) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    if (first < 0 || second < 0) return GXE_INVALID_STATE_ID;
    if (r.needs(kWideStates) && std::max(first, second) > INT32_MAX) return GXE_INVALID_ID_RANGE;
    return get_list(r, kReaders, list, count, Command::RegistrationGetDiffList,
                    sized(first, kWideStates), sized(second, kWideStates));
  });
}

int32_t get_modified_list(GX_CONNECTION* handle, int32_t branch, GX_REGINFO*** result,
                          uint32_t** modified_in, int32_t* count) {
  empty_list(count, result, modified_in);
  return request(handle, [&](Request& r) {
    if (!result || !modified_in || !count) return GXE_NULL_POINTER;
    if (branch < 1) return GXE_INVALID_BRANCH_ID;
    int32_t size = 0;
    if (int32_t status = r.call(Command::RegistrationGetModList, branch, out(&size))) return status;
    if (size < 1) return GXE_SUCCESS;
    RecordList<GX_REGINFO> list;
    const int32_t status = receive_list(r, size, kReaders, &list);
    if (status == GXE_NETWORK_IO) return status;
    std::unique_ptr<uint32_t, FreeMemory> values(
        static_cast<uint32_t*>(std::calloc(size, sizeof(uint32_t))));
    // Without memory for them they are read all the same, over a list that nobody will get.
    void* place = values ? static_cast<void*>(values.get()) : list ? *list.get() : nullptr;
    if (!place || CH_read_long_array(r.channel(), static_cast<int32_t*>(place), size))
      return r.lose();
    if (!values) return GXE_OUT_OF_MEMORY;
    if (status) return status;
    *result = list.release();
    *modified_in = values.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

void free_list(int32_t count, GX_REGINFO** list) {
  if (count > 0) std::free(list);
}

// --- Dependent tables ---

int32_t get_dependent_tables(GX_CONNECTION* handle, const WChar* table, WChar*** list,
                             int32_t* count) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!table || !list || !count) return GXE_NULL_POINTER;
    if (view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    int32_t size = 0;
    const int32_t status = r.call(Command::RegistrationGetDependentTab, table, out(&size));
    // Such a table has none.
    if (status == GXE_TABLE_NOT_REGISTERED || status == GXE_TABLE_NOT_FOUND) return GXE_SUCCESS;
    if (status) return status;
    std::vector<Text> names;
    for (int32_t i = 0; i < size; ++i) {
      WChar* name = nullptr;
      const int32_t read = CH_read_dynamic_string(r.channel(), &name);
      const std::unique_ptr<WChar, FreeMemory> owner(name);
      if (read) return r.lose(read);
      names.emplace_back(view(name));
    }
    return give_texts(names, count, list);
  });
}

int32_t get_dependent_tables(GX_CONNECTION* handle, const char* table, char*** list,
                             int32_t* count) {
  if (!list || !count) return GXE_NULL_POINTER;
  WChar** wide = nullptr;
  int32_t size = 0;
  *list = nullptr;
  *count = 0;
  if (int32_t status = call_wide(GX_registration_get_dependent_tablesW, handle,
                                 NarrowText{table, kMaxTableName}, &wide, &size))
    return status;
  const int32_t status = give_narrow(size, wide, count, list);
  free_texts(size, wide);
  return status;
}

void free_dependent_tables(void** list, int32_t* count) {
  if (!count) return;
  free_texts(*count, list);
  *count = 0;
}

// --- Versions ---

int32_t make_single_version(GX_CONNECTION* handle, const WChar* version, const WChar* table) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kServesIt = 90000;
    constexpr size_t kLongestVersion = 63;
    if (!version || !table) return GXE_NULL_POINTER;
    if (view(version).size() > kLongestVersion || view(table).size() > kMaxTableName + 1)
      return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (int32_t status = r.needs(kServesIt)) return status;
    GX_REGINFO record = new_registration();
    if (int32_t status = GX_registration_get_infoW(handle, table, &record)) return status;
    if (int32_t status = record::check(&record)) return status;
    if (int32_t status = GXS_verify_registration(&record, r.connection().column_names.allowed))
      return status;
    if (record.reg_id < 1) return GXE_INVALID_REGISTRATION_ID;
    if (r.needs(kWideIds) && record.minimum_id > UINT32_MAX) return GXE_OVERFLOW_32BIT;
    if (int32_t status =
            r.call(Command::RegistrationMakeSingleVersion, version, sent_record(&record)))
      return status;
    record.object_flags &= ~kMultiversion;
    return GX_registration_alter(handle, &record);
  });
}

// Functions without W have GXE_TABLE_NOT_FOUND for a name that no table can have.
template <class Call>
int32_t call_with_table(GX_CONNECTION* handle, const char* table, Call&& wide_twin) {
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  if (table && !*table) return told_by(handle, GXE_TABLE_NOT_FOUND);
  return call_wide(wide_twin, NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND});
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_registration_create(GX_CONNECTION* handle, const GX_REGINFO* reginfo) {
  return TRACED(store(handle, Command::RegistrationCreate, reginfo), ADR(handle), IN(reginfo));
}
int32_t GX_registration_alter(GX_CONNECTION* handle, const GX_REGINFO* reginfo) {
  return TRACED(store(handle, Command::RegistrationAlter, reginfo), ADR(handle), IN(reginfo));
}

int32_t GX_registration_deleteW(GX_CONNECTION* handle, const WChar* table_name) {
  return TRACED(remove(handle, table_name), ADR(handle), IN(table_name));
}
int32_t GX_registration_delete(GX_CONNECTION* handle, const char* table_name) {
  return call_with_table(handle, table_name,
                         [&](auto table) { return GX_registration_deleteW(handle, table); });
}

int32_t GX_registration_get_infoW(GX_CONNECTION* handle, const WChar* table, GX_REGINFO* reginfo) {
  return TRACED(get_info(handle, table, reginfo), ADR(handle), IN(table), ADR(reginfo),
                OUT(reginfo));
}
int32_t GX_registration_get_info(GX_CONNECTION* handle, const char* table, GX_REGINFO* reginfo) {
  return call_with_table(
      handle, table, [&](auto name) { return GX_registration_get_infoW(handle, name, reginfo); });
}
int32_t GX_registration_get_info_by_id(GX_CONNECTION* handle, int32_t reg_id, GX_REGINFO* reginfo) {
  return TRACED(get_info_by_id(handle, reg_id, reginfo), ADR(handle), IN(reg_id), ADR(reginfo),
                OUT(reginfo));
}

#define SHOW_LIST                                                               \
  OUT(count_addr), trace::after([&] {                                           \
    trace::write_each("reg_list", *reg_list_addr, *count_addr, trace::kOutput); \
  })

int32_t GX_registration_get_info_list(GX_CONNECTION* handle, GX_REGINFO*** reg_list_addr,
                                      int32_t* count_addr) {
  return TRACED(get_info_list(handle, reg_list_addr, count_addr), ADR(handle), ADR(reg_list_addr),
                ADR(count_addr), SHOW_LIST);
}
int32_t GX_registration_get_difference_list64(GX_CONNECTION* handle, int64_t state1_id,
                                              int64_t state2_id, GX_REGINFO*** reg_list_addr,
                                              int32_t* count_addr) {
  return TRACED(get_difference_list(handle, state1_id, state2_id, reg_list_addr, count_addr),
                ADR(handle), IN(state1_id), IN(state2_id), ADR(reg_list_addr), ADR(count_addr),
                SHOW_LIST);
}
int32_t GX_registration_get_difference_list(GX_CONNECTION* handle, int32_t state1_id,
                                            int32_t state2_id, GX_REGINFO*** reg_list_addr,
                                            int32_t* count_addr) {
  return GX_registration_get_difference_list64(handle, state1_id, state2_id, reg_list_addr,
                                               count_addr);
}
int32_t GX_registration_get_modified_list(GX_CONNECTION* handle, int32_t branch_id,
                                          GX_REGINFO*** reg_list_addr, uint32_t** mod_in_list_addr,
                                          int32_t* count_addr) {
  return TRACED(get_modified_list(handle, branch_id, reg_list_addr, mod_in_list_addr, count_addr),
                ADR(handle), IN(branch_id), ADR(reg_list_addr), ADR(mod_in_list_addr),
                ADR(count_addr), SHOW_LIST, OUT_EACH(*mod_in_list_addr, *count_addr));
}
void GX_registration_free_info_list(int32_t count, GX_REGINFO** reg_list) {
  TRACED(free_list(count, reg_list), IN(count), ADR(reg_list));
}

int32_t GX_registration_get_dependent_tablesW(GX_CONNECTION* handle, const WChar* table,
                                              WChar*** table_list, int32_t* table_count) {
  return TRACED(get_dependent_tables(handle, table, table_list, table_count), ADR(handle),
                IN(table), OUT(table_count), OUT_EACH(*table_list, *table_count));
}
int32_t GX_registration_get_dependent_tables(GX_CONNECTION* handle, const char* table,
                                             char*** table_list, int32_t* table_count) {
  return told_by(handle, get_dependent_tables(handle, table, table_list, table_count));
}
void GX_registration_free_dependent_tables(void* table_list, int32_t* table_count) {
  TRACED(free_dependent_tables(static_cast<void**>(table_list), table_count),
         OPAQUE("table_list", table_list), ADR(table_count));
}

int32_t GX_registration_make_single_versionW(GX_CONNECTION* handle, const WChar* version,
                                             const WChar* table) {
  return TRACED(make_single_version(handle, version, table), ADR(handle), IN(version), IN(table));
}
int32_t GX_registration_make_single_version(GX_CONNECTION* handle, const char* version,
                                            const char* table) {
  if (!version) return told_by(handle, GXE_INVALID_VERSION_NAME);
  if (!table) return told_by(handle, GXE_TABLE_NOT_FOUND);
  return call_wide(GX_registration_make_single_versionW, handle,
                   NarrowText{version, 64, GXE_VERSION_NOT_FOUND},
                   NarrowText{table, kMaxTableName + 1, GXE_TABLE_NOT_FOUND});
}
