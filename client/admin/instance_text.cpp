// The functions of include/kob/instance_text.h.
#include "kob/instance_text.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>

#include "base/system/config_lines.h"
#include "base/system/connect_string.h"
#include "base/system/environment.h"
#include "base/system/path.h"
#include "base/system/wide_string.h"
#include "client/admin/instance_status.h"
#include "client/admin/server_programs.h"
#include "client/connection/data_source_properties.h"
#include "client/connection/install_home.h"
#include "client/connection/request.h"
#include "client/connection/server_thread.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

constexpr size_t kMaxText = 1023;

bool is_too_long(const WChar* text) {
  return view(text).size() > kMaxText;
}

// --- The string ---

int32_t parse(const WChar* instance, ConnectString* parts) {
  Text text(view(instance));
  if (text.empty()) text = widen(environment::get("KOBINSTANCE").value_or("")).value_or(u"");
  if (text.empty()) text = u"ovra_kob";
  if (int32_t status = parse_connect_string(text, parts)) return status;
  apply_settings(*parts);
  return parts->direct ? GXE_SUCCESS : GXE_UNSUPPORTED;
}

int32_t dbms_of(std::string_view word) {
  constexpr std::pair<std::string_view, int32_t> kWords[] = {
      {"oracle11g", kOracle},      {"oracle10g", kOracle},    {"oracle", kOracle},
      {"informix", kInformix},     {"sqlserver", kSqlServer}, {"db2", kDb2},
      {"postgresql", kPostgresql}, {"db2zos", kDb2Zos},       {"teradata", kTeradata},
      {"sqlite", kSqlite},         {"hana", kHana},           {"altibase", kAltibase},
      {"dameng", kDameng},         {"bigquery", kBigquery},   {"redshift", kRedshift},
      {"snowflake", kSnowflake}};
  for (const auto& [known, dbms] : kWords)
    if (equal_ignoring_case(known, word)) return dbms;
  return kUnknownDbms;
}

// A reference to the data-source list, resolved. False when it is none, or can't be.
enum class Reference { kNone, kResolved, kBroken };
Reference resolve(const WChar* instance, Text* resolved) {
  if (!find_ignoring_case(view(instance), u"DSID=")) return Reference::kNone;
  ConnectionTexts texts;
  texts.instance = instance;
  if (resolve_data_source(&texts, nullptr)) return Reference::kBroken;
  *resolved = texts.instance;
  return Reference::kResolved;
}

// --- The installation ---

bool has_library(const InstallHome& home, const std::string& dbms, std::string* library) {
  *library = server_library(home.path, dbms, home.is_bin, false);
  return !library->empty() && path::exists(*library);
}

// The home with the server library of a DBMS: that of this library, or else that of the
// environment, where the settings of the string are by now.
InstallHome find_home(const std::string& dbms, std::string* library) {
  const InstallHome own = home_of_library();
  InstallHome other;
  if (has_library(own, dbms, library) || home_of_environment(&other)) return own;
  has_library(other, dbms, library);
  return other;
}

// A home without the DBMS's library is none for it. For a DBMS that has none the environment says
// where the product lies.
std::string told_home(const std::string& dbms) {
  std::string library;
  const InstallHome home = find_home(dbms, &library);
  if (!library.empty()) return path::exists(library) ? home.path : "";
  InstallHome of_environment;
  return home_of_environment(&of_environment) ? "" : of_environment.path;
}

Text temporary_folder() {
  for (const char* name : {"KOBTMP", "TEMP", "TMP", "TMPDIR"})
    if (const auto folder = environment::get(name)) return widen(*folder).value_or(u"");
  return u"/tmp";
}

template <class Record>
int32_t put_installation(const ConnectString& parts, Record* record) {
  record->dbms_id = dbms_of(parts.dbms);
  put(record->home_path, widen(told_home(parts.dbms)).value_or(u""));
  return put(record->tmp_path, temporary_folder());
}

int32_t get_configuration(const WChar* server, const WChar* instance, GX_INSTANCE_CONFIG* config) {
  if (!server || !config) return GXE_NULL_POINTER;
  *config = {};
  ConnectString parts;
  if (int32_t status = parse(instance, &parts)) return status;
  // All numbers in front of the paths are unknown but for these.
  std::memset(static_cast<void*>(config), 0xff, offsetof(GX_INSTANCE_CONFIG, home_path));
  config->reserved8[2] = config->max_mem_dissolve = 0;
  config->max_blob_size = -99;
  config->reserved3184 = config->client_count = -1;
  config->state_caching = config->instance_read_only = -1;
  return put_installation(parts, config);
}

int32_t get_server_info(const WChar* server, const WChar* instance, GX_SERVERINFO* info) {
  if (is_too_long(server) || is_too_long(instance)) return GXE_INVALID_PARAMETER;
  if (!server || !info) return GXE_NULL_POINTER;
  *info = {};
  ConnectString parts;
  if (int32_t status = parse(instance, &parts)) return status;
  GXS_initialize_serverinfo(info);
  return put_installation(parts, info);
}

int32_t ask_release(const std::string& dbms, GX_RELEASE* release) {
  std::string library;
  if (find_home(dbms, &library).path.empty()) return GXE_NO_HOME;
  void *module = nullptr, *entry = nullptr;
  if (int32_t status = GXS_load_vekta_dll(&module, library.c_str(), "GXS_get_release", &entry))
    return status;
  reinterpret_cast<void (*)(GX_RELEASE*)>(entry)(release);
  dlclose(module);
  return GXE_SUCCESS;
}

int32_t get_status(const WChar* server, const WChar* instance, GX_INSTANCE_STATUS* status) {
  if (!status) return GXE_NULL_POINTER;
  *status = {};
  if (is_too_long(server) || is_too_long(instance)) return GXE_INVALID_PARAMETER;
  ConnectString parts;
  int32_t failure = parse(instance, &parts);
  if (failure == GXE_UNSUPPORTED && !server) return GXE_NULL_POINTER;
  if (!failure) failure = ask_release(parts.dbms, &status->version);
  if (failure) return failure;
  status->version.extension = 0;
  status->connections = 1;
  status->system_mode = GX_INSTANCE_ACCEPTING;
  return GXE_SUCCESS;
}

// --- Questions of yes or no ---

int32_t is_direct_text(const WChar* instance, int32_t* answer) {
  ConnectString parts;
  const int32_t status = parse_connect_string(view(instance), &parts);
  *answer = parts.direct;
  return status;
}

int32_t is_direct(GX_CONNECTION* connection, const WChar* instance, int32_t* answer) {
  if (!answer) return GXE_NULL_POINTER;
  *answer = 1;
  if (is_too_long(instance)) return GXE_INVALID_PARAMETER;
  Text resolved;
  switch (resolve(instance, &resolved)) {
    case Reference::kBroken:
      return GXE_SUCCESS;
    case Reference::kResolved:
      is_direct_text(resolved.c_str(), answer);
      return GXE_SUCCESS;
    case Reference::kNone:
      break;
  }
  // Every connection that there is has its server, or its driver, in this process.
  if (connection) return any_request(connection, [](Request&) { return GXE_SUCCESS; });
  return instance ? is_direct_text(instance, answer) : GXE_NULL_POINTER;
}

int32_t is_warehouse(const WChar* instance, int32_t* answer) {
  if (!instance || !answer) return GXE_NULL_POINTER;
  if (!*instance || is_too_long(instance)) return GXE_INVALID_PARAMETER;
  *answer = 0;
  Text resolved;
  ConnectString parts;
  if (resolve(instance, &resolved) != Reference::kResolved ||
      parse_connect_string(resolved, &parts)) {
    parts = {};
    if (int32_t status = parse_connect_string(instance, &parts)) return status;
  }
  const int32_t dbms = dbms_of(parts.dbms);
  *answer = dbms == kBigquery || dbms == kRedshift || dbms == kSnowflake;
  return GXE_SUCCESS;
}

int32_t control(GX_CONNECTION* connection, int32_t option) {
  return request(connection, [&](Request& r) {
    constexpr int32_t kFirstRelease = 90000;
    const int32_t sent = option == 2 ? 2 : option == 3 ? 1 : option == 7 ? 4 : 0;
    if (!sent) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::InstanceControl, sent);
  });
}

template <size_t N, size_t M>
int32_t put_path(char (&field)[N], const WChar (&path)[M]) {
  return put_narrow(field, view(path));
}

}  // namespace

int32_t GX_instance_configurationW(const WChar* server, const WChar* instance,
                                   GX_INSTANCE_CONFIG* configuration) {
  return TRACED(get_configuration(server, instance, configuration), IN(server), IN(instance),
                ADR(configuration), OUT(configuration));
}
int32_t GX_instance_configuration(const char* server, const char* instance,
                                  GX_INSTANCE_CONFIG_A* configuration) {
  if (!server || !configuration) return GXE_NULL_POINTER;
  *configuration = {};
  GX_INSTANCE_CONFIG wide{};
  int32_t status = call_wide(GX_instance_configurationW, NarrowText{server, kMaxText},
                             NarrowText{instance, kMaxText}, &wide);
  if (status) return status;
  static_assert(sizeof configuration->numbers == offsetof(GX_INSTANCE_CONFIG, home_path));
  std::memcpy(configuration->numbers, &wide, sizeof configuration->numbers);
  configuration->dbms_id = wide.dbms_id;
  configuration->dbms_properties = wide.reserved3184;
  configuration->client_count = wide.client_count;
  configuration->state_caching = wide.state_caching;
  configuration->instance_read_only = wide.instance_read_only;
  status = put_path(configuration->home_path, wide.home_path);
  if (!status) status = put_path(configuration->tmp_path, wide.tmp_path);
  if (status) *configuration = {};
  return status;
}

int32_t GX_instance_serverconfig_get_infoW(const WChar* server, const WChar* instance,
                                           GX_SERVERINFO* svr_config) {
  return TRACED(get_server_info(server, instance, svr_config), IN(server), IN(instance),
                ADR(svr_config), OUT(svr_config));
}
int32_t GX_instance_serverconfig_get_info(const char* server, const char* instance,
                                          GX_SERVERINFO* svr_config) {
  return call_wide(GX_instance_serverconfig_get_infoW, NarrowText{server, kMaxText},
                   NarrowText{instance, kMaxText}, svr_config);
}

int32_t GX_instance_statusW(const WChar* server, const WChar* instance,
                            GX_INSTANCE_STATUS* status) {
  return TRACED(get_status(server, instance, status), IN(server), IN(instance), ADR(status),
                OUT(status));
}
int32_t GX_instance_status(const char* server, const char* instance, GX_INSTANCE_STATUS_A* status) {
  if (!status) return GXE_NULL_POINTER;
  GX_INSTANCE_STATUS wide{};
  const int32_t failure = call_wide(GX_instance_statusW, NarrowText{server, kMaxText},
                                    NarrowText{instance, kMaxText}, &wide);
  if (!failure) narrow_status(wide, status);
  return failure;
}

int32_t GX_connection_is_direct_connectW(GX_CONNECTION* connection, const WChar* instance,
                                         int32_t* is_direct) {
  return TRACED(::is_direct(connection, instance, is_direct), ADR(connection), IN(instance),
                OUT_AS(bool, is_direct));
}
int32_t GX_connection_is_direct_connect(GX_CONNECTION* connection, const char* instance,
                                        int32_t* is_direct) {
  if (!connection || !instance) return GXE_NULL_POINTER;
  return call_wide(GX_connection_is_direct_connectW, connection, NarrowText{instance, kMaxText},
                   is_direct);
}
int32_t GX_instance_is_CDW(const WChar* instance, int32_t* is_cdw) {
  return TRACED_AS("GX_instance_is_CDW", is_warehouse(instance, is_cdw), IN(instance),
                   OUT_AS(bool, is_cdw));
}

int32_t GX_connection_instance_control(GX_CONNECTION* connection, int32_t option) {
  return TRACED(control(connection, option), ADR(connection), IN(option));
}
