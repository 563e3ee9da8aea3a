// Instance strings: how an application names its database.
//
//   kob:DBMS:instance;NAME=value;...   direct: "kob" or "sql", release digits after "kob", a word
//                                      for the DBMS
//   kob:DBMS$service$schema            direct, with "$" in front of each part and no settings
//   kob:sqlite:path                    all behind the colon is the path, ";" included
//   kob:server:service/instance;...    a word that names no DBMS is a server
//   port:6400, host:6400               the plain form of old clients
#ifndef KOB_BASE_SYSTEM_CONNECT_STRING_H_
#define KOB_BASE_SYSTEM_CONNECT_STRING_H_

#include <span>
#include <string>
#include <vector>

#include "base/system/dbms.h"
#include "base/system/text.h"

namespace kob {

// The kind that a server's release description names.
Dbms dbms_from_description(TextView description);

struct ConnectString {
  std::string dbms;    // the DBMS word in small letters, or
  std::string server;  // the word in its place that is none
  std::string dbms_as_written;
  std::string service;
  Text instance;
  uint32_t release = 0;               // the digits after "kob"
  std::vector<std::string> settings;  // NAME=value
  bool direct = false;
};

// 0; GXE_INVALID_PARAMETER for a text that is empty or has no such form; GXE_INVALID_PATH for an
// instance of more than 509 characters. Settings beyond the tenth are ignored. The environment
// stays as it is.
int32_t parse_connect_string(TextView text, ConnectString* parts);
// Puts the settings into the process environment, where they stay. Those for PostgreSQL's own
// library are meant for one connection (client/connection/login_variables.h), and code pages are
// the business of the server itself: these stay out of it, the latter in the server form.
void apply_settings(const ConnectString& parts);
// "PGHOST=..." and its like.
bool is_for_postgresql(std::string_view setting);

// The text without the blanks in the settings of these names, but for one that ends the text.
Text without_blanks(TextView text, std::span<const TextView> names);

// The length of "kob:", "kob93:" or "sql:" at the front, 0 for another text.
size_t url_prefix(TextView text, uint32_t* release = nullptr);

// The file of the server library ("vekta"), or of the driver that does without a server ("vansit").
// Empty for a word without one.
std::string server_library(std::string_view home, std::string_view dbms, bool home_is_bin,
                           bool no_server);

}  // namespace kob

// Outputs need as much room as the input; GXE_BUFFER_TOO_SMALL when a name takes more in the
// process code page. The list of settings has room for ten; it and its texts are the caller's to
// free.
GX_API int32_t GXS_parse_url_string_u(const WChar* url, char* dbms, char* server, char* service,
                                      WChar* instance, uint32_t* release, int32_t* count,
                                      char*** settings, int32_t* direct,
                                      int32_t put_into_environment);
GX_API int32_t GXS_parse_url_string(const char* url, char* dbms, char* server, char* service,
                                    char* instance, int32_t* count, char*** settings,
                                    int32_t* direct, int32_t put_into_environment);
GX_API int32_t GXS_is_direct_connect_url(const char* url);
GX_API int32_t GXS_is_direct_connect_urlW(const WChar* url);
GX_API int32_t GXS_string_has_url_prefix(const char* text, uint32_t* release, int32_t* length);
GX_API int32_t GXS_string_has_url_prefixW(const WChar* text, uint32_t* release, int32_t* length);
// Removes the blanks of the named settings, but for one that ends the text. The result is the input
// itself when nothing changed, else a new text.
GX_API int32_t GXS_remove_spaces_from_param(const WChar* url, int32_t count,
                                            const WChar* const* names, WChar** result);
GX_API int32_t GXS_make_serverlib_path(const char* home, const char* dbms, void* reserved,
                                       int32_t home_is_bin, int32_t no_server, char* path);

// Copies of variables. GXE_NULL_POINTER for one that is not set.
GX_API int32_t GXS_copy_env_var(char* value, const char* name);
GX_API int32_t GXS_alloc_and_copy_env_var(char** value, const char* name);
GX_API int32_t GXS_copy_env_var_from_list(char* value, const char* name, int32_t count,
                                          const char* const* settings);
GX_API const char* GXS_clntgetchar(const char* name);
const char* GXS_get_kob_lang();

// Moves the connection keywords of SQL Server from the settings to the end of `text`, each behind
// "^ ^".
GX_API void GXS_set_connection_properties_from_env(int32_t* count, char** settings, WChar* text);

#endif  // KOB_BASE_SYSTEM_CONNECT_STRING_H_
