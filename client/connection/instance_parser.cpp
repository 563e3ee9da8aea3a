#include "client/connection/instance_parser.h"

#include <algorithm>
#include <vector>

#include "base/system/config_lines.h"
#include "base/system/connect_string.h"
#include "base/system/environment.h"
#include "base/system/wide_string.h"
#include "client/connection/connection_info.h"

namespace kob {
namespace {

using Info = GX_CONNECTION_INFO;

// What stands between the DBMS word and the settings: "host,port:name". The name is a schema to
// Oracle and a database to the others.
struct Host {
  Text host, port, name;
};

Host split_host(const Text& text, int32_t type) {
  if (type == GX_CONNECTION_INFO_TYPE_IS_SQLITE || text.starts_with(u'$')) return {text, {}, {}};
  // In brackets stands an address with colons of its own.
  const size_t bracket = text.find(u']');
  if (bracket != Text::npos && type == GX_CONNECTION_INFO_TYPE_IS_ORACLE)
    return {text.substr(0, bracket + 1), {}, {}};
  const bool is_whole = type == GX_CONNECTION_INFO_TYPE_IS_HANA ||
                        (bracket != Text::npos && type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER);
  if (is_whole) return {text, {}, {}};
  Host result;
  const size_t colon = std::min(text.find(u':', bracket == Text::npos ? 0 : bracket), text.size());
  if (colon < text.size()) result.name = text.substr(colon + 1);
  result.host = text.substr(0, colon);
  if (colon < text.size() && colon > 1 && result.host.back() == u'/') result.host.pop_back();
  const size_t comma = result.host.find(u',');
  if (comma == Text::npos) return result;
  result.port = result.host.substr(comma + 1);
  result.host.resize(comma);
  return result;
}

Text database_of_environment() {
  constexpr size_t kLongest = 128;
  const auto value = environment::get_non_empty("KOBDATABASE");
  const Text name = value ? widen(*value).value_or(Text()) : Text();
  return name.size() <= kLongest ? name : Text();
}

// The DBMS's clients take no blanks in these.
Text without_blanks_in_names(TextView instance) {
  constexpr TextView kBigquery[] = {u"Catalog", u"DefaultDataset"}, kOthers[] = {u"Server"};
  if (find_ignoring_case(instance, u"bigquery")) return without_blanks(instance, kBigquery);
  return without_blanks(instance, kOthers);
}

int32_t parse_oracle(Info* info, TextView instance, const ConnectString& parts, const Host& host,
                     TextView name) {
  // "host:port/service" names no schema.
  const bool has_service = host.name.find(u'/') != Text::npos;
  const TextView schema = host.name.empty() || has_service ? TextView(u"kob") : host.name;
  if (int32_t status =
          GXS_connectioninfo_parse_oracle_instance(info, name, host.port, schema, parts.settings))
    return status;
  if (host.host.starts_with(u'$')) {
    info->connection_string = host.host.substr(1);
    const size_t dollar = std::min(info->connection_string.find(u'$'), host.host.size());
    if (dollar < host.host.size() &&
        equal_ignoring_case(TextView(info->connection_string).substr(dollar), u"$kob"))
      info->connection_string.resize(dollar);
    return GXE_SUCCESS;
  }
  const bool versioned = !equal_ignoring_case(parts.dbms, "oracle");
  if (host.host.empty()) {
    // The service may still come with the password.
    if (versioned && instance.find(u':', url_prefix(instance)) == TextView::npos)
      info->connection_string = info->full_instance = instance;
    return GXE_SUCCESS;
  }
  info->connection_string = versioned     ? Text(instance)
                            : has_service ? host.host + u':' + host.name
                                          : host.host;
  // Without a port the string is put together from the parts.
  if (versioned || has_service || !host.port.empty()) info->full_instance = instance;
  info->schema = schema;
  return GXE_SUCCESS;
}

int32_t parse_postgresql(Info* info, const ConnectString& parts, const Host& host, TextView name) {
  if (int32_t status = GXS_connectioninfo_set_environment(info, parts.settings)) return status;
  if (!name.empty()) info->server = name;
  if (!host.port.empty()) info->port = host.port;
  if (info->port.empty()) info->port = u"5432";
  // Whatever was said before, or stands in PGDATABASE: this is the one that will be opened.
  if (host.name.empty()) return GXE_SUCCESS;
  return set_property(info, GX_CONNECTION_INFO_DATABASE_NAME, host.name);
}

// The server in the "$" form of Oracle: "[address]...", "host:port/service", "host/service",
// "//host/service" or a name alone, each with "$schema" perhaps.
TextView server_of_service(TextView text) {
  if (const size_t end = text.find(u']'); end != TextView::npos) return text.substr(0, end + 1);
  if (const size_t end = text.find(u':'); end != TextView::npos) return text.substr(0, end);
  const size_t slash = text.find(u'/');
  if (slash == TextView::npos) return text.substr(0, text.find(u'$'));
  const size_t second = text.find(u'/', slash + 1);
  if (second == TextView::npos) return text.substr(0, slash);
  if (second != slash + 1) return {};
  text.remove_prefix(second + 1);
  const size_t end = text.find_first_of(u":/");
  return end == TextView::npos ? TextView() : text.substr(0, end);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_connectioninfo_parse_instance(GX_CONNECTION_INFO* info, TextView given) {
  const Text instance = without_blanks_in_names(given);
  ConnectString parts;
  if (int32_t status = parse_connect_string(instance, &parts)) return status;
  const int32_t type = type_of_word(parts.dbms);
  const Host host = split_host(parts.instance, type);
  const Text name = !host.host.empty()        ? host.host
                    : !info->database.empty() ? info->database
                                              : database_of_environment();
  info->connection_string.clear();
  info->full_instance.clear();
  info->prefix = instance.substr(0, url_prefix(instance));
  if (int32_t status = set_type(info, type)) return status;

  int32_t status = GXE_SUCCESS;
  switch (type) {
    case GX_CONNECTION_INFO_TYPE_IS_APP_SERVER:  // a word that no type has
      return GXE_SUCCESS;
    case GX_CONNECTION_INFO_TYPE_IS_ORACLE:
      return parse_oracle(info, given, parts, host, name);
    case GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL:
      status = parse_postgresql(info, parts, host, name);
      break;
    case GX_CONNECTION_INFO_TYPE_IS_SQLSERVER:
      status = GXS_connectioninfo_parse_sqlserver_instance(info, name, host.port, host.name,
                                                           parts.settings);
      break;
    case GX_CONNECTION_INFO_TYPE_IS_SQLITE:
      break;
    default:
      info->port.clear();
      info->server.clear();
      // A name without a port is one that the DBMS's client resolves, and no server. Some types
      // know no other way, and refuse the switch.
      if (type < GX_CONNECTION_INFO_TYPE_IS_BIGQUERY)
        set_property(info, GX_CONNECTION_INFO_USE_ALIAS, host.port.empty() ? u"T" : u"F");
      if (!host.port.empty() && type != GX_CONNECTION_INFO_TYPE_IS_INFORMIX) info->server = name;
      status = GXS_connectioninfo_set_environment(info, parts.settings);
  }
  if (status) return status;
  const bool cloud = type >= GX_CONNECTION_INFO_TYPE_IS_BIGQUERY;
  info->connection_string = host.host;
  info->full_instance = cloud ? TextView(instance) : given;
  return GXE_SUCCESS;
}

int32_t GXS_connectioninfo_parse_oracle_instance(GX_CONNECTION_INFO* info, TextView name,
                                                 TextView port, TextView schema,
                                                 std::span<const std::string> settings) {
  for (Text* text : {&info->port, &info->db_instance, &info->server, &info->schema}) text->clear();
  info->alias = port.empty();
  if (int32_t status = GXS_connectioninfo_set_environment(info, settings)) return status;

  const size_t dollar = name.find(u'$');
  if (!port.empty()) {
    info->port = port;
    info->db_instance = name;
  } else if (!name.empty()) {
    info->server = dollar == 0 ? server_of_service(name.substr(1)) : name.substr(0, dollar);
  }
  if (const size_t slashes = info->server.find(u"//"); slashes != Text::npos) {
    info->server.erase(0, slashes + 2);
    info->server.resize(std::min(info->server.find_first_of(u".:"), info->server.size()));
  }
  const size_t schema_at = dollar == 0 ? name.find(u'$', 1) : dollar;
  if (schema_at != TextView::npos) schema = name.substr(schema_at + 1);
  if (!is_usual_schema(schema)) info->schema = schema;
  return GXE_SUCCESS;
}

int32_t GXS_connectioninfo_parse_sqlserver_instance(GX_CONNECTION_INFO* info, TextView name,
                                                    TextView port, TextView database,
                                                    std::span<const std::string> settings) {
  constexpr std::pair<const char*, uint32_t> kOptions[] = {
      {"MIRROR=", GX_CONNECTION_INFO_MIRROR},
      {"APPLICATIONINTENT=", GX_CONNECTION_INFO_APPLICATION_INTENT},
      {"MULTISUBNETFAILOVER=", GX_CONNECTION_INFO_MULTI_SUBNET_FAILOVER},
      {"ENCRYPT=", GX_CONNECTION_INFO_ENCRYPT},
      {"TRUSTSERVERCERTIFICATE=", GX_CONNECTION_INFO_TRUST_SERVER_CERTIFICATE},
      {"COLUMNENCRYPTION=", GX_CONNECTION_INFO_COLUMN_ENCRYPTION},
      {"KOBAZUREAD=", GX_CONNECTION_INFO_AZURE_AD}};
  std::vector<std::string> others;
  for (const std::string& setting : settings) {
    const auto* option = std::ranges::find_if(
        kOptions, [&](const auto& known) { return starts_ignoring_case(setting, known.first); });
    if (option == std::end(kOptions)) {
      others.push_back(setting);
    } else if (int32_t status =
                   set_property(info, option->second, widen(setting).value_or(Text()))) {
      return status;
    }
  }
  if (int32_t status = GXS_connectioninfo_set_environment(info, others)) return status;
  if (!name.empty()) info->server = name;
  info->port = port;
  if (database.empty()) return GXE_SUCCESS;
  return set_property(info, GX_CONNECTION_INFO_DATABASE_NAME, database);
}
