// From the properties of a description to the texts that open a connection.
#include <algorithm>

#include "base/system/connect_string.h"
#include "base/system/host.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"
#include "client/connection/connection_info.h"

namespace kob {
namespace {

using Info = GX_CONNECTION_INFO;

// The order is that of the property numbers from GX_CONNECTION_INFO_MIRROR on, as move_options
// finds an option by its distance from that number. An option added here needs its number in the
// same place. Each text holds its keyword too, as in "MIRROR=m".
constexpr Text Info::*kOptions[] = {
    &Info::mirror,  &Info::application_intent,       &Info::multi_subnet_failover,
    &Info::encrypt, &Info::trust_server_certificate, &Info::column_encryption,
    &Info::azure_ad};
constexpr TextView kSeparator = u"^ ^";

bool is_oracle(const Info& info) {
  return info.type == GX_CONNECTION_INFO_TYPE_IS_ORACLE;
}
bool is_sqlite(const Info& info) {
  return info.type == GX_CONNECTION_INFO_TYPE_IS_SQLITE;
}

// An empty part adds no separator either, so callers need not ask which properties are set.
void append(Text* text, TextView separator, TextView part) {
  if (!part.empty()) text->append(separator).append(part);
}

// What stands behind the DBMS word when only single properties are known.
Text host_and_port(const Info& info) {
  // An alias of Oracle gives "server:schema", else instance and port give "orcl,1521". Types not
  // named here give an empty text, and their instance string ends with the DBMS word.
  Text host;
  if (is_oracle(info)) {
    host = info.alias ? info.server : info.db_instance + u"," + info.port;
    append(&host, u":", info.schema);
  } else if (info.type == GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL ||
             info.type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER) {
    host = info.server;
    // The client of SQL Server takes no port without a host.
    if (host.empty() && !info.port.empty() && info.type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER)
      host = widen(host::name()).value_or(Text());
    append(&host, u",", info.port);
  }
  return host;
}

// The host in a connection string of Oracle: "//host.domain:1521/service", "host:1521/service",
// "name@..." or a name alone.
Text oracle_host(TextView text) {
  // For "//h.dom:1521/s" the slashes go first, and the dot then ends the host: "h". Without
  // slashes a dot is part of the name, and a text with none of the signs is taken whole.
  const size_t slashes = text.find(u"//");
  const bool url = slashes != TextView::npos;
  if (url) text.remove_prefix(slashes + 2);
  for (const WChar end : TextView(url ? u".:/" : u"@:/")) {
    if (const size_t at = text.find(end); at != TextView::npos) return Text(text.substr(0, at));
  }
  return url ? Text() : Text(text);
}

// Changes the description as well: a usual schema is cleared, and an empty server is filled in
// from the string.
Text from_connection_string(Info* info, bool with_schema) {
  const Text& string = info->connection_string;
  Text instance = u"kob:" + Text(dbms_word(*info));
  if (!is_oracle(*info)) {
    // A string that begins with "$" or ":" brings its own separator.
    if (!string.starts_with(u'$') && !string.starts_with(u':')) instance += u':';
    return instance + string;
  }
  if (is_usual_schema(info->schema)) info->schema.clear();
  if (info->server.empty()) info->server = oracle_host(connection_string(*info));
  if (!string.starts_with(u'$')) instance += u'$';
  instance += string;
  // The search starts behind the first character, as a "$" there only marks the string. One
  // further on means that set_schema has already put the schema in, and it must not appear twice.
  if (with_schema && string.find(u'$', 1) == Text::npos) append(&instance, u"$", info->schema);
  return instance;
}

// The sources go by rank: the application server, the server, then Oracle's instance or the
// database of other types. SQLite and Snowflake do not borrow from the database.
Text server_name(const Info& info) {
  if (info.type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER) return info.app_server;
  if (is_oracle(info) && !info.alias) return info.server;
  if (!info.app_server.empty()) return info.app_server;
  TextView name = info.server;
  if (name.empty() && is_oracle(info)) {
    name = info.db_instance;
  } else if (name.empty() && !is_sqlite(info) &&
             info.type != GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE) {
    name = info.database;
  }
  // Brackets hold an address with colons of its own.
  if (name.find(u']') == TextView::npos) name = name.substr(0, name.find_first_of(u",:/\\;@"));
  // A path such as "/data/a.db" is cut at its first character, so nothing is left of it and
  // "local_sqlite" is told.
  return name.empty() ? u"local_" + Text(dbms_word(info)) : Text(name);
}

// PostgreSQL's port is only told when the instance string has it, and not in its settings.
bool shows_port(const Info& info) {
  // A comma in the connection string means that it tells the port itself.
  if (info.port.empty() || info.connection_string.find(u',') != Text::npos) return false;
  if (info.type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER) return true;
  const size_t port = info.full_instance.find(info.port);
  const auto setting = find_ignoring_case(info.full_instance, u"PGPORT=");
  // In "kob:postgresql:h;PGPORT=5433" the port stands only behind the setting, at 24 against 17,
  // so it is not shown a second time.
  return port != Text::npos && (!setting || port < setting->offset);
}

// Takes a setting, and the ";" that it leaves behind, out of an instance string.
void remove_setting(Text* instance, const Text& setting) {
  // From "h;Encrypt=yes;A=1" this leaves "h;A=1". When the setting was the last one, the ";"
  // before it is now at the end and goes too.
  const size_t at = instance->find(setting);
  if (at == Text::npos) return;
  instance->erase(at, setting.size());
  if (instance->compare(at, 1, u";") == 0) instance->erase(at, 1);
  if (instance->ends_with(u';')) instance->pop_back();
}

}  // namespace

Text instance_string(Info* info, bool with_schema) {
  if (info->type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER) {
    Text instance = info->port.empty() ? info->instance : u"port:" + info->port;
    if (with_schema) append(&instance, u":", info->schema);
    return instance;
  }
  // A full_instance is used as it stands. Failing that, the connection string is used, and single
  // properties only if both are empty. With full_instance the schema argument has no effect, for
  // set_schema has written the schema into it.
  Text instance = info->full_instance;
  if (instance.empty() && !info->connection_string.empty()) {
    instance = from_connection_string(info, with_schema);
  } else if (instance.empty()) {
    instance = info->prefix.empty() ? u"kob:" : info->prefix;
    instance += dbms_word(*info);
    append(&instance, u":", host_and_port(*info));
  }
  // All that follows the word "sqlite" is the path of the file, settings included.
  if (is_sqlite(*info) || info->environment.empty() ||
      instance.find(info->environment) != Text::npos) {
    return instance;
  }
  // Settings need a colon or "$" behind the DBMS word, so a bare "kob:db2" with "A=1" becomes
  // "kob:db2:;A=1".
  const bool bare = instance.find_first_of(u":$", url_prefix(instance)) == Text::npos;
  return instance + (bare ? u":;" : u";") + info->environment;
}

// Turns the stored form back into what a user would enter: the "$" in front and Oracle's schema
// go, while port, settings and options that are kept apart come back in.
Text connection_string(const Info& info) {
  if (info.type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER && !info.app_server.empty())
    return info.app_server;
  Text text = info.connection_string;
  if (text.starts_with(u'$')) text.erase(0, 1);
  if (is_oracle(info)) {
    // Without a "$" find gives npos, and min keeps the whole length.
    text.resize(std::min(text.find(u'$'), text.size()));  // the schema follows
  } else if (info.type == GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL) {
    if (shows_port(info)) append(&text, u",", info.port);
    append(&text, u";", info.environment);
  } else if (info.type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER) {
    if (shows_port(info)) append(&text, u",", info.port);
    for (const auto option : kOptions) append(&text, u";", info.*option);
  }
  return text;
}

// Gives room enough without building the text in most cases. The result may be too large, as it
// counts a port that shows_port would leave out and a "$" in front, but it is not too small. The
// types shown in part are measured on the text itself.
size_t connection_string_length(const Info& info) {
  const auto with_separator = [](const Text& part) { return part.empty() ? 0 : part.size() + 1; };
  if (info.type == GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL) {
    return info.connection_string.size() + with_separator(info.port) +
           with_separator(info.environment);
  }
  if (info.type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER) {
    size_t length = info.connection_string.size() + with_separator(info.port);
    for (const auto option : kOptions) length += with_separator(info.*option);
    return length;
  }
  const bool shown_in_part = info.type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER || is_oracle(info);
  return shown_in_part ? connection_string(info).size() : info.connection_string.size();
}

void get_connection_texts(Info* info, ConnectionTexts* texts) {
  texts->instance = instance_string(info, true);  // first: it may find Oracle's server
  texts->server = server_name(*info);
  // For Oracle the text is left as it came in.
  if (!is_oracle(*info)) texts->database = info->database;
  texts->user = info->user;
}

// Takes the options out of the settings and puts them where the separator keeps them apart. With
// "h;Encrypt=yes;A=1" the instance ends as "h^ ^Encrypt=yes;A=1". When no option is set, nothing
// changes and the result is false.
bool move_options(const Info& info, uint32_t last_before_settings, ConnectionTexts* texts) {
  constexpr size_t kMirrorKeyword = 7;  // "MIRROR="
  bool any = false;
  for (const auto option : kOptions) {
    if ((info.*option).empty()) continue;
    any = true;
    remove_setting(&texts->instance, info.*option);
  }
  if (!any) return false;
  if (!info.mirror.empty()) {
    texts->server.append(kSeparator);
    // The limit keeps substr from throwing if the text is shorter than the keyword.
    texts->server += TextView(info.mirror).substr(std::min(kMirrorKeyword, info.mirror.size()));
  }
  Text& instance = texts->instance;
  const size_t end = std::min(instance.find(u';'), instance.size());
  const Text settings = instance.substr(end);
  instance.resize(end);
  // The mirror went to the server, so the loop starts behind it. The settings were cut off above
  // and return only when i meets last_before_settings; a number outside this range would lose
  // them.
  for (uint32_t i = GX_CONNECTION_INFO_APPLICATION_INTENT; i <= GX_CONNECTION_INFO_AZURE_AD; ++i) {
    append(&instance, kSeparator, info.*kOptions[i - GX_CONNECTION_INFO_MIRROR]);
    if (i == last_before_settings) instance += settings;
  }
  return true;
}

int32_t get_opening_texts(Info* info, ConnectionTexts* texts) {
  constexpr size_t kBothPasswords = 256;
  get_connection_texts(info, texts);
  texts->no_server = info->no_server;
  // With the last option as the limit, the settings follow all of them.
  move_options(*info, GX_CONNECTION_INFO_AZURE_AD, texts);
  if (int32_t status = unpack_secret(info->password, &texts->password)) return status;
  if (info->second_password.empty()) return GXE_SUCCESS;
  Text second;
  const int32_t status = unpack_secret(info->second_password, &second);
  if (!status && texts->password.size() + kSeparator.size() + second.size() <= kBothPasswords) {
    Text both;
    both.reserve(kBothPasswords);  // growing would leave a copy behind
    // An empty second password adds no separator.
    append(&(both += texts->password), kSeparator, second);
    // After the swap `both` holds the old buffer with the first password, and that is what gets
    // wiped.
    texts->password.swap(both);
    password::wipe(both);
  }
  // Also reached when unpacking failed, as part of the secret may be there by then.
  password::wipe(second);
  return status;
}

}  // namespace kob

int32_t GXS_connectioninfo_extract_instance_options(GX_CONNECTION_INFO* info, WChar* server,
                                                    WChar* instance, WChar* database, WChar* user,
                                                    WChar* password, int32_t* no_server) try {
  if (int32_t status = kob::record::check(info)) return status;
  if (!server || !instance || !database || !user || !password || !no_server)
    return GXE_NULL_POINTER;
  kob::ConnectionTexts texts;
  if (int32_t status = kob::get_opening_texts(info, &texts)) return status;
  // Checked before the first buffer is written, so a refused call leaves the caller's buffers as
  // they were.
  if (std::max(texts.server.size(), texts.instance.size()) > kob::kMaxConnectionText)
    return GXE_INVALID_PARAMETER;
  kob::give(server, texts.server);
  kob::give(instance, texts.instance);
  kob::give(database, texts.database);
  kob::give(user, texts.user);
  kob::give(password, texts.password);
  *no_server = texts.no_server;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  // Running out of memory reaches the caller as a status instead of an exception.
  return GXE_OUT_OF_MEMORY;
}
