#include <algorithm>
#include <cstring>

#include "base/protocol/analysis_record.h"
#include "base/protocol/state_record.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/connection/quiet_request.h"
#include "client/trace/traced.h"
#include "kob/connection_session.h"
#include "kob/connection_user.h"

namespace kob {
namespace {

int32_t set_applications(GX_CONNECTION* handle, const int32_t* ids, int32_t count) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kOnlyOne = 1001, kFirstRelease = 80100;
    if (count && !ids) return GXE_NULL_POINTER;
    if (count < 0) return GXE_INVALID_PARAMETER;
    if (std::any_of(ids, ids + count, [](int32_t id) { return id != kOnlyOne; }))
      return GXE_VERSION_EDIT_OPEN;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::ApplicationIdsSet, count, sent([&](CHANLSYS* c) {
                    return count ? CH_write_long_array(c, ids, static_cast<uint32_t>(count))
                                 : GXE_SUCCESS;
                  }));
  });
}

int32_t set_branch_session(GX_CONNECTION* handle, GX_BRANCHSESSION* session) {
  return request(handle, [&](Request& r) {
    if (!session || std::memcmp(session->tag, "BsE", 4)) return GXE_BAD_BRANCHSESSION;
    if (int32_t status = store_waiting_rows(handle)) return status;
    const int32_t status =
        r.call(Command::SetBranchSessionInfo,
               sent([&](CHANLSYS* c) { return CH_write_branch_session(c, session); }),
               received([&](CHANLSYS* c) { return CH_read_branch_session(c, session); }));
    if (!status) r.connection().branch_session = *session;
    return status;
  });
}

int32_t set_replica(GX_CONNECTION* handle, const WChar* guid) {
  return request(handle, [&](Request& r) {
    if (!guid) return GXE_NULL_POINTER;
    if (*guid && !GXS_is_uuid_string(guid)) return GXE_INVALID_PARAMETER;
    return r.call(Command::SetReplicaGuid, upper(guid).c_str());
  });
}

int32_t set_owner(GX_CONNECTION* handle, const WChar* owner) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxOwner = 255;
    if (!owner) return GXE_NULL_POINTER;
    if (view(owner).size() > kMaxOwner) return GXE_INVALID_PARAMETER;
    return r.call(Command::ConnectionSetServiceOwner, owner);
  });
}

int32_t switch_tlm(GX_CONNECTION* handle, Command command) {
  return quiet_request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 90000;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(command);
  });
}

int32_t test_server(GX_CONNECTION* handle, int32_t interval) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 90003;
    const Connection& connection = r.connection();
    if (connection.channel_lost) return GXE_NETWORK_IO;
    if (connection.dbms_broken) return GXE_DBMS_UNREACHABLE;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    const int64_t last = connection.last_command_time;
    if (last && steady_seconds() - last < interval) return GXE_SUCCESS;
    return r.call(Command::ServerTest);
  });
}

// --- Storage parameters ---

constexpr int32_t kFirstWithParameters = 81000;
constexpr size_t kMaxFile = 511;

int32_t export_parameters(GX_CONNECTION* handle, const WChar* file) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstWithoutFiles = 92000;
    if (int32_t status = r.needs(kFirstWithParameters)) return status;
    if (!r.needs(kFirstWithoutFiles)) return GXE_NOT_ALLOWED;
    int32_t is_admin = 0;
    if (int32_t status = GX_connection_is_admin(handle, &is_admin)) return status;
    if (!is_admin) return GXE_NOT_ALLOWED;
    if (!file) return GXE_NULL_POINTER;
    if (view(file).size() > kMaxFile) return GXE_INVALID_PARAMETER;
    // Nobody may write where he likes on the server.
    if (view(file).find_first_of(u"\\/") != TextView::npos) return GXE_NOT_ALLOWED;
    return r.call(Command::DIZovaExport, file);
  });
}

int32_t import_parameters(GX_CONNECTION* handle, const WChar* file, GX_DIZOVA_IMPORT_ERROR* error) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstWithParameters)) return status;
    if (!file) return GXE_NULL_POINTER;
    if (view(file).size() > kMaxFile) return GXE_INVALID_PARAMETER;
    if (!error) return GXE_NULL_POINTER;
    error->keyword[0] = error->parameter_name[0] = error->config_string[0] = 0;
    int32_t answer = 0;
    if (int32_t status = r.send(Command::DIZovaImport, file)) return status;
    if (int32_t status = r.receive(out(&answer))) return status;
    if (!answer) return GXE_SUCCESS;
    const int32_t status =
        r.receive(out(error->keyword), out(error->parameter_name), out(error->config_string));
    return status ? status : answer;
  });
}

// --- Calculated fields ---

int32_t check_calculation(const Request& r, const GX_DBCALCULATEFIELDINFO* info) {
  if (!info || std::memcmp(info->tag, "CaL", 4)) return GXE_BAD_DBCALCULATEFIELDINFO;
  if (info->calculation_type != 0 && info->calculation_type != 1) return GXE_UNSUPPORTED;
  if (!info->tgt_table_name[0] || !info->tgt_column_name[0]) return GXE_INVALID_PARAMETER;
  if (!info->expression) return GXE_NULL_POINTER;
  if (!*info->expression) return GXE_INVALID_PARAMETER;
  const int32_t limit = r.connection().column_names.dbms;
  if (int32_t status = GXS_verify_table_name_length(info->tgt_table_name)) return status;
  if (int32_t status = GXS_verify_column_name_length(info->tgt_column_name, limit)) return status;
  if (!info->join_table_name[0]) return GXE_SUCCESS;
  if (int32_t status = GXS_verify_table_name_length(info->join_table_name)) return status;
  for (const WChar* key : {info->join_primary_key, info->join_foreign_key}) {
    if (!*key) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_column_name_length(key, limit)) return status;
  }
  return GXE_SUCCESS;
}

int32_t calculate(GX_CONNECTION* handle, const GX_DBCALCULATEFIELDINFO* info) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_calculation(r, info)) return status;
    return r.call(Command::CalculateFieldValue,
                  sent([&](CHANLSYS* c) { return CH_write_dbcalculatefield_info(c, info); }));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_set_application_ids(GX_CONNECTION* handle, const int32_t* application_ids,
                                          int32_t count) {
  return trace::detail::guarded([&] { return set_applications(handle, application_ids, count); });
}
int32_t GX_connection_set_branch_session_info(GX_CONNECTION* handle, GX_BRANCHSESSION* session) {
  return TRACED(set_branch_session(handle, session), ADR(handle), IN(session), OUT(session));
}
int32_t GX_connection_set_replica_guid(GX_CONNECTION* handle, const WChar* replica_guid) {
  return TRACED(set_replica(handle, replica_guid), ADR(handle));
}
int32_t GX_connection_set_service_owner(GX_CONNECTION* handle, const WChar* service_owner) {
  return TRACED(set_owner(handle, service_owner), ADR(handle), IN(service_owner));
}
int32_t GX_connection_disable_tlm_check(GX_CONNECTION* handle) {
  return TRACED(switch_tlm(handle, Command::DisableTLMCheck), ADR(handle));
}
int32_t GX_connection_enable_tlm_check(GX_CONNECTION* handle) {
  return TRACED(switch_tlm(handle, Command::EnableTLMCheck), ADR(handle));
}
int32_t GX_connection_test_server(GX_CONNECTION* handle, int32_t round_trip_interval) {
  return TRACED(test_server(handle, round_trip_interval), ADR(handle), IN(round_trip_interval));
}

int32_t GX_connection_export_dizovaW(GX_CONNECTION* handle, const WChar* dizova_file) {
  return TRACED(export_parameters(handle, dizova_file), ADR(handle), IN(dizova_file));
}
int32_t GX_connection_export_dizova(GX_CONNECTION* handle, const char* dizova_file) {
  return call_wide(GX_connection_export_dizovaW, handle, NarrowText{dizova_file, kMaxFile});
}
int32_t GX_connection_import_dizovaW(GX_CONNECTION* handle, const WChar* dizova_file,
                                     GX_DIZOVA_IMPORT_ERROR* import_error) {
  const auto show = [&] {
    GXS_apitrace_string("keyword", import_error->keyword, trace::kOutput);
    GXS_apitrace_string("param_name", import_error->parameter_name, trace::kOutput);
    GXS_apitrace_string("config_str", import_error->config_string, trace::kOutput);
  };
  return TRACED(import_parameters(handle, dizova_file, import_error), ADR(handle), IN(dizova_file),
                trace::after(show));
}
int32_t GX_connection_import_dizova(GX_CONNECTION* handle, const char* dizova_file,
                                    GX_DIZOVA_IMPORT_ERROR_A* import_error) {
  if (!import_error) return GXE_NULL_POINTER;
  *import_error = {};
  return call_wide(
      [&](const WChar* file) {
        GX_DIZOVA_IMPORT_ERROR wide{};
        const int32_t status = GX_connection_import_dizovaW(handle, file, &wide);
        put_narrow(import_error->keyword, view(wide.keyword));
        put_narrow(import_error->parameter_name, view(wide.parameter_name));
        put_narrow_part(import_error->config_string, view(wide.config_string));
        return status;
      },
      NarrowText{dizova_file, kMaxFile});
}

int32_t GX_connection_calculate_field_value(GX_CONNECTION* handle,
                                            const GX_DBCALCULATEFIELDINFO* db_calcfieldinfo) {
  return TRACED(calculate(handle, db_calcfieldinfo), ADR(handle), ADR(db_calcfieldinfo),
                IN(db_calcfieldinfo));
}
