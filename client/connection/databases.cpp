// The functions of include/kob/database.h.
#include "client/connection/databases.h"

#include "base/system/connect_string.h"
#include "base/system/date.h"
#include "base/system/narrow_list.h"
#include "base/system/narrow_output.h"
#include "base/system/path.h"
#include "base/system/wide_string.h"
#include "client/connection/install_home.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/database.h"

namespace kob {
namespace {

// From this release on SQL Server has the engine's tables in databases of any name.
constexpr int32_t kManyDatabases = 90001, kFirstToList = 81000;
constexpr size_t kNameRoom = 130;

size_t max_name(int32_t dbms) {
  return dbms == kPostgresql ? 63 : dbms == kSnowflake ? 255 : 128;
}

// The list as the server gives it. Also fills the names that the connection keeps.
int32_t read_databases(Request& r, std::vector<Text>* list) {
  Connection& connection = r.connection();
  const auto read = [&](CHANLSYS* channel) {
    int32_t count = 0;
    if (CH_read_long(channel, &count)) return GXE_NETWORK_IO;
    WChar name[256];
    for (int32_t i = 0; i < count; ++i) {
      if (CH_read_safe_string(channel, name, static_cast<int32_t>(max_name(connection.dbms_id))))
        return GXE_NETWORK_IO;
      list->emplace_back(view(name));
    }
    return GXE_SUCCESS;
  };
  if (int32_t status = r.driver() ? r.driver()->get_texts(r.driver()->database_list, list)
                                  : r.call(Command::DatabaseList, received(read))) {
    return status;
  }
  // Snowflake's list does not tell which one is in use.
  if (connection.databases.current.empty() && !list->empty() && connection.dbms_id != kSnowflake)
    connection.databases = names_from_list(*list, connection.dbms_id);
  return GXE_SUCCESS;
}

int32_t list_databases(GX_CONNECTION* handle, std::vector<Text>* list) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = read_databases(r, list)) return status;
    tidy_databases(list, r.connection().dbms_id, r.connection().release.release);
    return GXE_SUCCESS;
  });
}

int32_t use_database(GX_CONNECTION* handle, const WChar* name) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxName = 128;
    if (!name) return GXE_NULL_POINTER;
    if (view(name).size() > kMaxName) return GXE_INVALID_PARAMETER;
    const int32_t status = r.call(Command::DatabaseUse, name);
    // Even after a refusal nobody knows for sure which database is in use.
    r.connection().databases = {};
    r.connection().default_schema.clear();
    if (connection_hooks.forget_layers) connection_hooks.forget_layers(handle);
    return status;
  });
}

// Servers that don't list databases, or don't list the current one first, are asked for it by SQL.
int32_t ask_current(Request& r, const WChar* statement, Text* name) {
  return connection_hooks.ask_text ? connection_hooks.ask_text(r, statement, name)
                                   : GXE_NOT_IMPLEMENTED;
}

int32_t find_in_snowflake(Request& r, DatabaseNames* names) {
  if (!names->current.empty()) return GXE_SUCCESS;
  Text current;
  const int32_t status = ask_current(r, u"SELECT current_database()", &current);
  if (status && status != GXE_NULL_VALUE) return status;
  if (current.empty()) current = u"SNOWFLAKE";  // none is in use
  *names = {current, current, current};
  return GXE_SUCCESS;
}

int32_t get_name(GX_CONNECTION* handle, Text DatabaseNames::*which, WChar* name) {
  return any_request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    *name = 0;
    Connection& connection = r.connection();
    if (connection.dbms_id == kOracle) return GXE_SUCCESS;
    if (connection.dbms_id == kSqlServer) {
      // These had one database for the engine's tables, which is no user's.
      const int32_t release = connection.release.release;
      if ((which == &DatabaseNames::admin && release < kFirstToList) ||
          (which == &DatabaseNames::initial && release < kManyDatabases)) {
        return put({name, kNameRoom}, u"kob");
      }
      if (release < kFirstToList) {
        Text current;
        const int32_t status = ask_current(r, u"SELECT db_name()", &current);
        return status ? status : put({name, kNameRoom}, current, GXE_INVALID_PARAMETER);
      }
    }
    if (connection.dbms_id == kSnowflake) {
      if (int32_t status = find_in_snowflake(r, &connection.databases)) return status;
    } else if (connection.databases.current.empty()) {
      std::vector<Text> list;
      if (int32_t status = read_databases(r, &list)) return status;
    }
    return put({name, kNameRoom}, connection.databases.*which, GXE_INVALID_PARAMETER);
  });
}

int32_t get_time(GX_CONNECTION* handle, GX_TM* time) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 92000;
    if (!time) return GXE_NULL_POINTER;
    *time = {};
    if (int32_t status = r.needs(kFirstRelease)) return status;
    int64_t seconds = 0;
    if (int32_t status = r.call(Command::GetDatabaseTime, out(&seconds))) return status;
    GXS_localtime(&seconds, time);
    return GXE_SUCCESS;
  });
}

const std::vector<std::string>& known_dbms() {
  // Never destroyed: threads may ask while the process ends.
  static const auto& names = *new std::vector<std::string>{
      "db2",       "db2zos",     "informix",  "netezza",  "oracle",   "oracle10g",
      "oracle11g", "postgresql", "sqlserver", "teradata", "sqlite",   "hana",
      "altibase",  "dameng",     "bigquery",  "redshift", "snowflake"};
  return names;
}

bool is_installed(const InstallHome& home, const char* dbms) {
  const std::string library = server_library(home.path, dbms, home.is_bin, false);
  return !library.empty() && path::exists(library);
}

}  // namespace

DatabaseNames names_from_list(const std::vector<Text>& list, int32_t dbms) {
  const Text& first = list.front();
  switch (dbms) {
    case kPostgresql:
    case kSqlite:
    case kBigquery:
    case kRedshift:
    case kSnowflake:
      return {first, first, first};
    default:
      const bool is_before_last = dbms == kSqlServer && list.size() > 1;
      return {list.back(), first, is_before_last ? list[list.size() - 2] : list.back()};
  }
}

void tidy_databases(std::vector<Text>* list, int32_t dbms, int32_t release) {
  if (list->size() < 2) return;
  const bool many = dbms == kSqlServer && release >= kManyDatabases;
  if (many) list->erase(list->end() - 2);
  if (list->size() > 1 && list->front() == list->back()) list->pop_back();
  if (many && equal_ignoring_case(list->front(), u"master")) list->erase(list->begin());
}

}  // namespace kob

using namespace kob;

int32_t GX_database_listW(GX_CONNECTION* handle, int32_t* num_databases, WChar*** databases) {
  const auto get = [&]() {
    if (!num_databases || !databases) return GXE_NULL_POINTER;
    std::vector<Text> list;
    *num_databases = 0;
    *databases = nullptr;
    const int32_t status = list_databases(handle, &list);
    return status ? status : give_texts(list, num_databases, databases, kNameRoom);
  };
  return TRACED(get(), ADR(handle), ADR(num_databases), OPAQUE("STRING", databases),
                OUT(num_databases), OUT_EACH(*databases, *num_databases));
}
int32_t GX_database_list(GX_CONNECTION* handle, int32_t* num_databases, char*** databases) {
  if (!num_databases || !databases) return GXE_NULL_POINTER;
  *databases = nullptr;
  WChar** wide = nullptr;
  if (int32_t status = GX_database_listW(handle, num_databases, &wide)) return status;
  const int32_t count = *num_databases;
  const int32_t status = give_narrow(count, wide, num_databases, databases, kNameRoom);
  free_texts(count, wide);
  return status;
}
void GX_database_free_listW(int32_t num_databases, WChar** databases) {
  TRACED(free_texts(num_databases, databases), IN(num_databases), OPAQUE("STRING", databases));
}
void GX_database_free_list(int32_t num_databases, char** databases) {
  free_texts(num_databases, databases);
}

int32_t GX_database_useW(GX_CONNECTION* handle, const WChar* database) {
  return TRACED(use_database(handle, database), ADR(handle), IN(database));
}
int32_t GX_database_use(GX_CONNECTION* handle, const char* database) {
  return call_wide(GX_database_useW, handle, NarrowText{database});
}

int32_t GX_connection_get_admin_databaseW(GX_CONNECTION* handle, WChar* admin_database) {
  return TRACED(get_name(handle, &DatabaseNames::admin, admin_database), ADR(handle),
                ADR(admin_database), OUT(admin_database));
}
int32_t GX_connection_get_admin_database(GX_CONNECTION* handle, char* admin_database) {
  return call_narrow<kNameRoom>(
      admin_database, [&](WChar* name) { return GX_connection_get_admin_databaseW(handle, name); });
}
int32_t GX_connection_get_databaseW(GX_CONNECTION* handle, WChar* database) {
  return TRACED(get_name(handle, &DatabaseNames::current, database), ADR(handle), OUT(database));
}
int32_t GX_connection_get_database(GX_CONNECTION* handle, char* database) {
  return call_narrow<kNameRoom>(
      database, [&](WChar* name) { return GX_connection_get_databaseW(handle, name); });
}
int32_t GX_connection_get_default_databaseW(GX_CONNECTION* handle, WChar* default_database) {
  return TRACED(get_name(handle, &DatabaseNames::initial, default_database), ADR(handle),
                OUT(default_database));
}
int32_t GX_connection_get_default_database(GX_CONNECTION* handle, char* default_database) {
  return call_narrow<kNameRoom>(default_database, [&](WChar* name) {
    return GX_connection_get_default_databaseW(handle, name);
  });
}

int32_t GX_connection_get_database_time(GX_CONNECTION* handle, GX_TM* db_time) {
  return TRACED(get_time(handle, db_time), ADR(handle), ADR(db_time), OUT(db_time));
}

int32_t GX_supported_rdbms_listW(int32_t* rdbms_count, WChar*** rdbms_list) {
  const auto get = [&]() {
    if (!rdbms_count || !rdbms_list) return GXE_NULL_POINTER;
    std::vector<Text> names;
    for (const std::string& name : known_dbms()) names.emplace_back(name.begin(), name.end());
    return give_texts(names, rdbms_count, rdbms_list, kNameRoom);
  };
  return TRACED(get(), ADR(rdbms_count), OPAQUE("STRING", rdbms_list), OUT(rdbms_count),
                OUT_EACH(*rdbms_list, *rdbms_count));
}
int32_t GX_supported_rdbms_list(int32_t* rdbms_count, char*** rdbms_list) {
  if (!rdbms_count || !rdbms_list) return GXE_NULL_POINTER;
  return trace::detail::guarded(
      [&] { return give_texts(known_dbms(), rdbms_count, rdbms_list, kNameRoom); });
}

int32_t GX_rdbms_dc_driver_is_installed(const char* rdbms) {
  if (!rdbms || !*rdbms) return GXE_NULL_POINTER;
  return trace::detail::guarded([&]() {
    InstallHome home;
    return is_installed(home_of_library(), rdbms) ||
           (!home_of_environment(&home) && is_installed(home, rdbms));
  });
}
