// What a connection knows of itself and of its user (include/kob/connection_names.h).
#include "kob/connection_names.h"

#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/narrow_output.h"
#include "client/connection/no_server.h"
#include "client/connection/quiet_request.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

constexpr size_t kNameRoom = 130, kPlaceRoom = 1024, kErrorRoom = 512;
constexpr int32_t kServersKnowUsers = 81000;

int32_t get_place(GX_CONNECTION* handle, std::string Connection::*which, uint32_t kinds,
                  WChar* place) {
  return quiet_request(
      handle,
      [&](Request& r) {
        if (!place) return GXE_NULL_POINTER;
        return put({place, kPlaceRoom}, widen(r.connection().*which).value_or(Text()));
      },
      kinds);
}

// A name that the server gives without a status.
int32_t ask(Request& r, Command command, Text* answer) {
  WChar text[kNameRoom + 1] = u"";
  if (int32_t status = r.send(command)) return status;
  if (int32_t status = r.receive(out(text))) return status;
  *answer = view(text);
  return answer->empty() ? r.test_dbms() : GXE_SUCCESS;
}

bool tells_users(int32_t dbms) {
  return dbms == kOracle || dbms == kInformix || dbms == kSqlServer || dbms == kDb2 ||
         dbms == kPostgresql || dbms == kDb2Zos;
}

int32_t get_user(GX_CONNECTION* handle, WChar* name) {
  return any_request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    const Connection& connection = r.connection();
    Text user = connection.dbms_id == kSqlite ? Text() : connection.user;
    if (!r.driver() && tells_users(connection.dbms_id) && !r.needs(kServersKnowUsers)) {
      if (int32_t status = ask(r, Command::GetDbUserName, &user)) return status;
    }
    return put({name, kNameRoom}, user);
  });
}

int32_t get_schema(GX_CONNECTION* handle, WChar* name) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kTellsSchema = 92000;
    if (!name) return GXE_NULL_POINTER;
    Connection& connection = r.connection();
    if (connection.dbms_id == kSqlServer && !r.needs(kTellsSchema)) {
      if (int32_t status = ask(r, Command::GetKobdbaName, &connection.owner)) return status;
    }
    return put({name, kNameRoom}, connection.owner);
  });
}

int32_t find_administrator(Request& r, Text* name) {
  const int32_t dbms = r.connection().dbms_id;
  if (dbms == kSqlite) return GXE_SUCCESS;
  if (r.driver()) {
    *name = r.connection().owner;
    return GXE_SUCCESS;
  }
  if (r.needs(kServersKnowUsers)) {
    *name = dbms == kInformix || dbms == kSqlServer || dbms == kPostgresql ? u"kob" : u"KOB";
    return GXE_SUCCESS;
  }
  Text& known = r.connection().facts.administrator;
  if (known.empty()) {
    if (int32_t status = ask(r, Command::GetKobdbaName, &known)) return status;
  }
  *name = known;
  return GXE_SUCCESS;
}

int32_t get_administrator(GX_CONNECTION* handle, WChar* name) {
  return any_request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    Text found;
    const int32_t status = find_administrator(r, &found);
    return status ? status : put({name, kNameRoom}, found);
  });
}

// --- Texts of errors ---

int32_t get_error_text(GX_CONNECTION* handle, int32_t code, WChar* text) {
  if (!environment::get("KOB_LANG")) return GX_error_get_stringW(code, text);
  if (!text) return GXE_NULL_POINTER;
  if (code > 0 || code < -1029 || (code < -667 && code > -1000)) return GXE_INVALID_PARAMETER;
  return request(handle, [&](Request& r) {
    std::string told(kErrorRoom + 2, '\0');
    const auto read = [&](CHANLSYS* channel) {
      return CH_read_safe_astring(channel, told.data(), static_cast<int32_t>(told.size() - 1));
    };
    const int32_t status = r.call(Command::GetConnectionErrorString, code, received(read));
    if (status == GXE_NO_LOCALIZED_MESSAGES) GX_error_get_stringW(code, text);
    if (status) return status;
    const auto wide = widen(told.c_str());
    return wide ? put({text, kErrorRoom}, *wide) : GXE_CODEPAGE_CONVERSION;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_instance_release(GX_CONNECTION* handle, GX_RELEASE_A* rls_version) {
  if (!rls_version) return GXE_NULL_POINTER;
  *rls_version = {};
  GX_RELEASE wide{};
  if (int32_t status = GX_connection_get_instance_releaseW(handle, &wide)) return status;
  *rls_version = {wide.major, wide.minor, wide.bug, {}, wide.release, wide.extension};
  return put_narrow(rls_version->desc, view(wide.desc));
}

// The names differ in where they come from and in the room that a caller has for them.
#define KOB_NAME(function, parameter, room, result)                                              \
  int32_t function##W(GX_CONNECTION* handle, WChar* parameter) {                                 \
    return TRACED_AS(#function, result, ADR(handle), ADR(parameter), OUT(parameter));            \
  }                                                                                              \
  int32_t function(GX_CONNECTION* handle, char* parameter) {                                     \
    return call_narrow<room>(parameter, [&](WChar* wide) { return function##W(handle, wide); }); \
  }
KOB_NAME(GX_connection_get_server_name, server_name, kPlaceRoom,
         get_place(handle, &Connection::server, kWithServer, server_name))
KOB_NAME(GX_connection_get_instance_name, instance_name, kPlaceRoom,
         get_place(handle, &Connection::instance, kAnyConnection, instance_name))
KOB_NAME(GX_connection_get_user_name, user_name, kNameRoom, get_user(handle, user_name))
KOB_NAME(GX_connection_get_schema_name, schema_name, kNameRoom, get_schema(handle, schema_name))
KOB_NAME(GX_connection_get_kobdba_name, user_name, kNameRoom, get_administrator(handle, user_name))
#undef KOB_NAME

int32_t GX_connection_get_error_stringW(GX_CONNECTION* handle, int32_t error_code,
                                        WChar* error_string) {
  return TRACED(get_error_text(handle, error_code, error_string), ADR(handle), IN(error_code),
                ADR(error_string), OUT(error_string));
}
int32_t GX_connection_get_error_string(GX_CONNECTION* handle, int32_t error_code,
                                       char* error_string) {
  if (!handle && environment::get("KOB_LANG")) return GXE_BAD_CONNECTION;
  // A text may come with a status, too.
  int32_t told = GXE_SUCCESS;
  const int32_t status = call_narrow<kErrorRoom>(error_string, [&](WChar* wide) {
    told = GX_connection_get_error_stringW(handle, error_code, wide);
    return wide[0] ? GXE_SUCCESS : told;
  });
  return status ? status : told;
}
