// The description of a connection (kob/connection_info.h) from the inside.
//
// What a property is, and which type takes it, stands in two tables in connection_info.cpp. Texts
// grow inside; only what goes out to a caller's buffer has a limit.
#ifndef KOB_CLIENT_CONNECTION_CONNECTION_INFO_H_
#define KOB_CLIENT_CONNECTION_CONNECTION_INFO_H_

#include <span>
#include <string>

#include "base/system/record.h"
#include "client/connection/connection.h"
#include "client/trace/traced.h"
#include "kob/connection_info.h"

struct GX_CONNECTION_INFO {
  char tag[4] = "CiR";
  int32_t type = GX_CONNECTION_INFO_TYPE_IS_APP_SERVER;
  bool alias = false;  // the server is given by a name that the DBMS's client knows
  bool sid = false;
  bool no_server = false;

  kob::Text server, instance, port, db_instance, database, user, schema, app_server;
  kob::Text mirror, application_intent, multi_subnet_failover, encrypt, trust_server_certificate,
      column_encryption, azure_ad;
  kob::Text environment;                  // NAME=value;NAME=value
  kob::Text connection_string;            // with the "$" or ":" that follows the DBMS word
  std::string password, second_password;  // packed

  kob::Text prefix;         // "kob93:" of the instance string that was set
  kob::Text full_instance;  // a whole instance string, as it was set or as its parts gave it
  kob::Text instance_of_environment;  // ... or as PGHOST has it, which nobody has asked for
};

KOB_RECORD(GX_CONNECTION_INFO, "CiR", GXE_NOT_INITIALIZED);

namespace kob {

constexpr size_t kMaxConnectionText = 1023;

// The word of the description's type in instance strings; empty for an application server.
TextView dbms_word(const GX_CONNECTION_INFO& info);
// The type that such a word names; an application server for one that has none.
int32_t type_of_word(std::string_view word);

// The functions of the public header, for the library's own code.
int32_t set_type(GX_CONNECTION_INFO* info, int32_t type);
int32_t set_property(GX_CONNECTION_INFO* info, uint32_t property, TextView value);
int32_t get_property(GX_CONNECTION_INFO* info, uint32_t property, Text* value);
int32_t set_connection_texts(GX_CONNECTION_INFO* info, const WChar* server, const WChar* instance,
                             const WChar* database, const WChar* user, const WChar* password);
// Everything but the password. For Oracle this also finds the server's name in the connection
// string, and forgets a schema "kob", which is the one that a server takes anyway.
void get_connection_texts(GX_CONNECTION_INFO* info, ConnectionTexts* texts);
// The packed password in clear; empty when there is none. Wipe it after use.
int32_t unpack_secret(const std::string& packed, Text* secret);

// What properties 1 and 14 read back as.
Text instance_string(GX_CONNECTION_INFO* info, bool with_schema);
Text connection_string(const GX_CONNECTION_INFO& info);
size_t connection_string_length(const GX_CONNECTION_INFO& info);

// The server takes the schema "kob" by itself.
bool is_usual_schema(TextView schema);
// "kob:oracle11g" and "kob:oracle10g": only behind these does an instance string name a service.
constexpr size_t kOracleWord = 13;
bool has_oracle_word(TextView instance);

// Properties whose value has parts of its own.
void set_connection_string(GX_CONNECTION_INFO* info, TextView value);
void set_schema(GX_CONNECTION_INFO* info, TextView schema);

// Options of SQL Server reach the server library behind "^ ^": that of the mirror at the end of the
// server's name, the others at the end of the instance string. The other settings of that string
// follow the option `last_before_settings`. False when no option is set.
bool move_options(const GX_CONNECTION_INFO& info, uint32_t last_before_settings,
                  ConnectionTexts* texts);

// The texts that open a connection, with all options and the second password in their places.
int32_t get_opening_texts(GX_CONNECTION_INFO* info, ConnectionTexts* texts);

// Copies a text into a buffer that the caller made large enough. Null for a text that is not
// wanted.
inline void give(WChar* to, TextView text) {
  if (to) put({to, text.size() + 1}, text);
}

// A connection text as an argument line of the trace, without the passwords that it may hold.
void trace_connection_text(const char* name, const WChar* text, trace::Direction direction);

}  // namespace kob

GX_API int32_t GXS_connectioninfo_initialize(GX_CONNECTION_INFO* info);
GX_API int32_t GXS_connectioninfo_is_ok(const GX_CONNECTION_INFO* info);
// 1 when all properties are there that the type can't do without.
GX_API int32_t GXS_connectioninfo_is_complete(const GX_CONNECTION_INFO* info);
// For Oracle a password "password@service" also names the service.
GX_API int32_t GXS_connectioninfo_store_password(GX_CONNECTION_INFO* info, const WChar* password);
// The texts that open a connection, in buffers as for GX_connectioninfo_get_connection_stringsW;
// the password needs 257 units at least, since the second one may follow it.
GX_API int32_t GXS_connectioninfo_extract_instance_options(GX_CONNECTION_INFO* info, WChar* server,
                                                           WChar* instance, WChar* database,
                                                           WChar* user, WChar* password,
                                                           int32_t* no_server);

// NAME=value settings, some of which are properties: PGPORT, PGUSER, Oracle's LOCAL ...
int32_t GXS_connectioninfo_set_environment(GX_CONNECTION_INFO* info, kob::TextView list);
int32_t GXS_connectioninfo_set_environment(GX_CONNECTION_INFO* info,
                                           std::span<const std::string> settings);

#endif  // KOB_CLIENT_CONNECTION_CONNECTION_INFO_H_
