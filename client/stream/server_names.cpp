// Names that only the DBMS itself can tell (include/kob/connection_names.h).
#include <netdb.h>

#include "base/system/dbms.h"
#include "base/system/format.h"
#include "base/system/host.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

// Answers questions about the DBMS behind a connection: its default schema, its host, and the
// service or database name that Oracle and HANA have. The exported functions come in pairs: the
// wide form does the work under request, and the 8-bit form calls it with a local wide buffer and
// narrows the result. Schema and host are kept on the connection once a name is found, so later
// calls need no question. The callers of those two pass no size, so their buffers must hold
// kSchemaRoom or kHostRoom characters.
constexpr size_t kSchemaRoom = 130, kHostRoom = 1024;

// --- The default schema ---

int32_t find_schema(Request& r, Text* schema) {
  // A reference into the connection: ask_text below writes its answer straight into what later
  // calls will find.
  Text& known = r.connection().default_schema;
  const int32_t dbms = r.connection().dbms_id;
  if (known.empty()) {
    const int32_t status = ask_text(
        r, dbms == kSqlServer ? u"SELECT SCHEMA_NAME()" : u"SELECT CURRENT_SCHEMA()", &known);
    // A NULL schema is an answer and no failure; it leaves the name to the next line.
    if (status && status != GXE_NULL_VALUE) return status;
    // PUBLIC is then kept like a name that was found. On SQL Server the name stays empty, so the
    // next call asks again.
    if (known.empty() && dbms != kSqlServer) known = u"PUBLIC";
  }
  *schema = known;
  return GXE_SUCCESS;
}

int32_t get_default_schema(GX_CONNECTION* handle, WChar* name) {
  return request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    Text schema;
    switch (r.connection().dbms_id) {
      case kSqlite:
        // SQLite goes on with an empty schema, which is returned as a success.
        break;
      case kSqlServer:
      case kRedshift:
      case kSnowflake:
        if (int32_t status = find_schema(r, &schema)) return status;
        break;
      default:
        // For a DBMS not listed above, the name of the user stands for the schema.
        return GX_connection_get_user_nameW(handle, name);
    }
    return put({name, kSchemaRoom}, schema);
  });
}

// --- The host of the DBMS ---

// The name that belongs to an address, or the address.
Text resolve(const std::string& host) {
  addrinfo* found = nullptr;
  char name[1025] = "";
  // The list exists only if the lookup succeeds, so it is read and freed in here. Only its first
  // address is used.
  if (getaddrinfo(host.c_str(), nullptr, nullptr, &found) == 0) {
    getnameinfo(found->ai_addr, found->ai_addrlen, name, sizeof name, nullptr, 0, 0);
    freeaddrinfo(found);
  }
  // The buffer began empty, so a host that can't be looked up comes back as it was given. If it
  // has no wide form, the result is empty.
  return widen(name[0] ? name : host).value_or(Text());
}

// An address with the length of its network behind a slash. None is given for a connection that
// stays on the machine.
Text host_of_address(const Text& address) {
  const bool is_local =
      address.empty() || address.starts_with(u"::1/") || address.starts_with(u"127.0.0.1/");
  return resolve(is_local ? host::name()
                          : narrow(TextView(address).substr(0, address.find(u'/'))).value_or(""));
}

// SQL Server in a cloud has no host, but a name.
int32_t ask_cloud_edition(Request& r, Text* host) {
  constexpr const WChar* kEdition = u"SELECT CONVERT(INTEGER,SERVERPROPERTY('EngineEdition'))";
  constexpr const WChar* kName = u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ServerName'))";
  constexpr int32_t kCloud = 8;
  // The questions below can replace the connection's error. This copy keeps the one from the
  // question that find_host asked first.
  const auto first_error = std::make_unique<GX_ERROR>(r.connection().error);
  OwnStream stream;
  int32_t edition = 0;
  if (int32_t status = run_question(r.handle(), kEdition, &stream)) return status;
  // No row, no number or another edition all mean that this is no cloud. The caller then gets the
  // NULL status and error of the first question, as if this one had not been asked.
  if (GX_stream_fetch(stream.get()) || GX_stream_get_integer(stream.get(), 1, &edition) ||
      edition != kCloud) {
    r.connection().error = *first_error;
    return GXE_NULL_VALUE;
  }
  return ask_text(r, kName, host);
}

int32_t find_host(Request& r, Text* host) {
  constexpr int64_t kNamedServer = 1 << 23;
  int32_t dbms = 0;
  int64_t properties = 0;
  // The kind of DBMS and its properties come fresh from the server, not from dbms_id on the
  // connection.
  if (int32_t status = r.call(Command::GetDbmsInfo, out(&dbms), out(&properties))) return status;
  const auto ask = [&](const WChar* statement) { return ask_text(r, statement, host); };
  const auto ask_address = [&](const WChar* statement) {
    const int32_t status = ask(statement);
    // NULL passes as well as an address, because host_of_address takes an empty one as local.
    // Other failures go back before the text is changed.
    if (status && status != GXE_NULL_VALUE) return status;
    *host = host_of_address(*host);
    return GXE_SUCCESS;
  };
  switch (dbms) {
    case kOracle:
      return ask(u"SELECT SYS_CONTEXT('USERENV','SERVER_HOST') FROM dual");
    case kInformix:
      return ask(u"SELECT DBINFO('dbhostname') FROM sysmaster:informix.sysdual");
    case kSqlServer: {
      const int32_t status =
          ask(properties & kNamedServer
                  ? u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ServerName'))"
                  : u"SELECT ISNULL "
                    u"(CONVERT(VARCHAR(128),SERVERPROPERTY('ComputerNamePhysicalNetBIOS')),"
                    u"(CONVERT(VARCHAR(128),SERVERPROPERTY('MachineName'))))");
      // Only a NULL name leads to the question about the cloud; a real failure is returned at
      // once.
      return status == GXE_NULL_VALUE ? ask_cloud_edition(r, host) : status;
    }
    case kDb2:
      return ask(u"select HOST_NAME from SYSIBMADM.ENV_SYS_INFO");
    case kPostgresql:
      return ask_address(u"select inet_server_addr()::varchar(128)");
    case kDb2Zos:
      return ask(u"SELECT CURRENT SERVER FROM SYSIBM.SYSDUMMY1");
    case kTeradata:
    case kAltibase:
    case kDameng:
      return ask_address(u"ShowKOB DbServer");
    case kHana:
      return ask(u"SELECT HOST FROM M_HOST_INFORMATION LIMIT 1");
    case kSqlite:
      *host = widen(host::name()).value_or(Text());
      return host->empty() ? GXE_FAILED : GXE_SUCCESS;
    case kBigquery:
      *host = u"bigquery.googleapis.com";
      return GXE_SUCCESS;
    case kRedshift:
      *host = u"redshift.amazonaws.com";
      return GXE_SUCCESS;
    case kSnowflake:
      *host = u"snowflakecomputing.com";
      return GXE_SUCCESS;
    default:
      return GXE_INVALID_PARAMETER;
  }
}

int32_t get_host(GX_CONNECTION* handle, WChar* name) {
  return request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    Text& known = r.connection().facts.dbms_host;
    if (known.empty()) {
      // The name is collected in a local text, so a search that fails halfway leaves nothing in
      // known, and the next call starts over.
      Text found;
      if (int32_t status = find_host(r, &found)) return status;
      known = found;
    }
    return put({name, kHostRoom}, known);
  });
}

// --- What only some have ---

int32_t get_misc(GX_CONNECTION* handle, int32_t type, int32_t size, WChar* buffer) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kOracleService = 1, kHanaDatabase = 2;
    if (!buffer) return GXE_NULL_POINTER;
    // A size of 2 is the least that holds one character and its terminator.
    if (size < 2 || (type != kOracleService && type != kHanaDatabase)) return GXE_INVALID_PARAMETER;
    *buffer = 0;
    const bool of_oracle = type == kOracleService;
    if (r.connection().dbms_id != (of_oracle ? kOracle : kHana)) return GXE_DBMS_UNSUPPORTED;
    Text value;
    if (int32_t status =
            ask_text(r,
                     of_oracle ? u"SELECT SYS_CONTEXT('USERENV','SERVICE_NAME') stuff FROM dual"
                               : u"SELECT database_name FROM SYS.M_DATABASE",
                     &value)) {
      return status;
    }
    return put({buffer, static_cast<size_t>(size)}, value, GXE_INVALID_PARAMETER);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_default_schemaW(GX_CONNECTION* handle, WChar* schema_name) {
  return TRACED(get_default_schema(handle, schema_name), ADR(handle), ADR(schema_name),
                OUT(schema_name));
}
int32_t GX_connection_get_default_schema(GX_CONNECTION* handle, char* schema_name) {
  WChar wide[kSchemaRoom] = u"";
  // A null buffer is passed on as null, so the wide form reports it and put_narrow is never
  // reached with it.
  const int32_t status = GX_connection_get_default_schemaW(handle, schema_name ? wide : nullptr);
  return status ? status : put_narrow({schema_name, kSchemaRoom}, view(wide));
}

int32_t GX_connection_get_dbms_server_nameW(GX_CONNECTION* handle, WChar* server_name) {
  return TRACED(get_host(handle, server_name), ADR(handle), ADR(server_name), OUT(server_name));
}
int32_t GX_connection_get_dbms_server_name(GX_CONNECTION* handle, char* server_name) {
  WChar wide[kHostRoom] = u"";
  const int32_t status = GX_connection_get_dbms_server_nameW(handle, server_name ? wide : nullptr);
  return status ? status : put_narrow({server_name, kHostRoom}, view(wide));
}

int32_t GX_connection_get_dbms_misc_infoW(GX_CONNECTION* handle, int32_t info_type,
                                          int32_t buffer_size, WChar* buffer) {
  return trace::detail::guarded([&] { return get_misc(handle, info_type, buffer_size, buffer); });
}
int32_t GX_connection_get_dbms_misc_info(GX_CONNECTION* handle, int32_t info_type,
                                         int32_t buffer_size, char* buffer) {
  constexpr int32_t kMost = 4096;
  // This must be checked here, since the wide form gets the local array and would never see the
  // null.
  if (!buffer) return GXE_NULL_POINTER;
  // The wide form takes buffer_size as the room in wide, so a larger one would let it write past
  // the array. Sizes below 2 are refused by get_misc, before put_narrow casts them to size_t.
  if (buffer_size > kMost) return GXE_INVALID_PARAMETER;
  WChar wide[kMost] = u"";
  const int32_t status = GX_connection_get_dbms_misc_infoW(handle, info_type, buffer_size, wide);
  return status ? status : put_narrow({buffer, static_cast<size_t>(buffer_size)}, view(wide));
}
