// Properties of a description whose value has parts of its own.
#include <algorithm>

#include "base/system/config_lines.h"
#include "base/system/dbms.h"
#include "base/system/wide_string.h"
#include "client/connection/connection_info.h"

namespace kob {
namespace {

using Info = GX_CONNECTION_INFO;

// "[address]..." gives the address with its brackets; else what stands before `end`.
Text host_before(TextView value, WChar end) {
  // With neither a bracket nor `end` in the value, find gives npos and substr takes all of it: "h"
  // stays "h", "h,5432" cut at a comma gives "h", and "[::1],5433" gives "[::1]".
  const size_t bracket = value.find(u']');
  return Text(value.substr(0, bracket != TextView::npos ? bracket + 1 : value.find(end)));
}

// "host,port" and what may follow.
Text port_of(TextView value) {
  // "h,5432:mine" gives "5432". Without a comma the result is empty, which set_connection_string
  // takes as no port told.
  const size_t comma = value.find(u',');
  if (comma == TextView::npos) return {};
  value.remove_prefix(comma + 1);
  return Text(value.substr(0, value.find_first_of(u":;")));
}

// The "$" in front marks a string that names host and service, and set_schema looks for it. Only a
// value with none of the signs below loses it again and gets its full_instance here; otherwise
// full_instance stays empty and instance_string builds the text later.
void set_oracle_string(Info* info, TextView value) {
  info->connection_string = u"$" + Text(value);
  if (value.find(u']') != TextView::npos) {
    info->server = host_before(value, 0);
    return;
  }
  // The signs are tried in this order, wherever they stand: "name@h:1521/s" gives "name",
  // "h:1521/s" gives "h". "//h.dom/s" leaves the server empty, and from_connection_string then
  // finds it through oracle_host.
  for (const WChar end : TextView(u"@:/")) {
    const size_t at = value.find(end);
    if (at == TextView::npos) continue;
    info->server = value.substr(0, at);
    return;
  }
  // A name that Oracle's own client resolves.
  info->server = info->connection_string = value;
  info->full_instance = u"kob:oracle11g:" + Text(value);
}

// What the DBMS's client calls the server in its string of KEYWORD=value pairs.
TextView server_keyword(int32_t type) {
  switch (type) {
    case GX_CONNECTION_INFO_TYPE_IS_TERADATA:
      return u"dbcName";
    case GX_CONNECTION_INFO_TYPE_IS_ALTIBASE:
    case GX_CONNECTION_INFO_TYPE_IS_BIGQUERY:
    case GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE:
      return u"DSN";
    case GX_CONNECTION_INFO_TYPE_IS_DAMENG:
    case GX_CONNECTION_INFO_TYPE_IS_REDSHIFT:
      return u"SERVER";
    default:
      return u"HostName";
  }
}

void set_keyword_string(Info* info, TextView value) {
  info->connection_string = u"$" + Text(value);
  const auto keyword = find_ignoring_case(value, server_keyword(info->type));
  // A value without pairs, such as "alias", is itself the name, so it serves as the server and as
  // both instances.
  if (!keyword || value.find(u'=') == TextView::npos) {
    info->server = info->db_instance = info->instance = value;
    return;
  }
  // The search starts at the keyword because a pair before it has an equals sign of its own.
  const size_t equals = value.find(u'=', keyword->offset);
  if (equals == TextView::npos) return;
  const TextView server = value.substr(equals + 1);
  info->server = server.substr(0, server.find(u';'));
}

// Properties that the DBMS's own client takes from its environment.
struct Setting {
  int32_t type;
  TextView name;
  uint32_t property;
};
constexpr Setting kSettings[] = {
    {GX_CONNECTION_INFO_TYPE_IS_ORACLE, u"LOCAL", GX_CONNECTION_INFO_CONNECTION_STRING},
    {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"PGPORT", GX_CONNECTION_INFO_DBPORT},
    {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"PGHOST", GX_CONNECTION_INFO_SERVER_NAME},
    {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"PGDATABASE", GX_CONNECTION_INFO_DATABASE_NAME},
    {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"PGUSER", GX_CONNECTION_INFO_USER_NAME},
    {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"PGPASSWORD", GX_CONNECTION_INFO_PASSWORD},
};

// An entry without "=" and a name not listed for this type are passed over, so a list may hold
// other settings as well. A known one goes through set_property, whose limits hold here too: a
// PGUSER of 129 characters fails the call. The first "=" ends the name, so a value may contain
// more of them.
int32_t apply_setting(Info* info, TextView setting) {
  const size_t equals = setting.find(u'=');
  if (equals == TextView::npos) return GXE_SUCCESS;
  for (const Setting& known : kSettings) {
    if (known.type == info->type && equal_ignoring_case(setting.substr(0, equals), known.name))
      return set_property(info, known.property, setting.substr(equals + 1));
  }
  return GXE_SUCCESS;
}

// A type that does not take a property goes without it.
int32_t set_if_taken(Info* info, uint32_t property, TextView value) {
  // Other errors still come back, so a value over its limit is not dropped in silence.
  const int32_t status = set_property(info, property, value);
  return status == GXE_DBMS_UNSUPPORTED ? GXE_SUCCESS : status;
}

// The type decides what a database argument means. The two flags tell that the instance string has
// just brought a new server or database, which an empty argument must leave alone:
// "kob:postgresql:h:mine" with "" keeps "mine".
int32_t set_database(Info* info, TextView database, bool server_known, bool database_known) {
  switch (info->type) {
    case GX_CONNECTION_INFO_TYPE_IS_ORACLE:
      return GXE_SUCCESS;
    case GX_CONNECTION_INFO_TYPE_IS_APP_SERVER:
      return set_if_taken(info, GX_CONNECTION_INFO_DATABASE_NAME, database);
    case GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL:
    case GX_CONNECTION_INFO_TYPE_IS_SQLSERVER:
    case GX_CONNECTION_INFO_TYPE_IS_SQLITE:
    case GX_CONNECTION_INFO_TYPE_IS_REDSHIFT:
    case GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE:
      if (database.empty() && database_known) return GXE_SUCCESS;
      return set_if_taken(info, GX_CONNECTION_INFO_DATABASE_NAME, database);
    default:  // their databases go by the name of the server
      // For DB2, "kob:db2:" with the database "gis" makes "gis" the server and leaves the database
      // empty.
      if (database.empty() && server_known) return GXE_SUCCESS;
      return set_if_taken(info, GX_CONNECTION_INFO_SERVER_NAME, database);
  }
}

}  // namespace

// The texts derived from an earlier string go first, so that none of them outlives it. The port
// and the environment are not among them and last until something sets them.
void set_connection_string(Info* info, TextView value) {
  for (Text* text : {&info->connection_string, &info->full_instance, &info->schema,
                     &info->db_instance, &info->instance, &info->server}) {
    text->clear();
  }
  // Cases that return are done with full_instance. The others share the last line, which needs a
  // connection_string that starts with ":" or "$", as it puts nothing between that and the DBMS
  // word.
  switch (info->type) {
    case GX_CONNECTION_INFO_TYPE_IS_APP_SERVER:
      info->app_server = info->connection_string = value;
      return;
    case GX_CONNECTION_INFO_TYPE_IS_ORACLE:
      return set_oracle_string(info, value);
    case GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL:
      info->connection_string = value;
      info->server = host_before(value, u',');
      // A string without a port keeps the one already held.
      if (const Text port = port_of(value); !port.empty()) info->port = port;
      info->full_instance = u"kob:postgresql:" + Text(value);
      return;
    case GX_CONNECTION_INFO_TYPE_IS_SQLSERVER:
    case GX_CONNECTION_INFO_TYPE_IS_SQLITE:
      // It reads back with a colon in front.
      if (value.starts_with(u':') && value != u":memory:") value.remove_prefix(1);
      // "/a.db" becomes ":/a.db". ":memory:" keeps its own colon and becomes "::memory:", which
      // loses just one when it is read and set again.
      info->connection_string = u":" + Text(value);
      info->server = host_before(value, u'\\');
      break;
    default:
      set_keyword_string(info, value);
  }
  info->full_instance = u"kob:" + Text(dbms_word(*info)) + info->connection_string;
}

bool is_usual_schema(TextView schema) {
  return schema.empty() || equal_ignoring_case(schema, u"kob");
}

bool has_oracle_word(TextView instance) {
  // Both words have 13 characters, so one cut serves for either.
  const TextView word = instance.substr(0, kOracleWord);
  return equal_ignoring_case(word, u"kob:oracle11g") || equal_ignoring_case(word, u"kob:oracle10g");
}

// The schema is stored for every type, but only Oracle's strings carry it too, and they must
// change with it. "$h:1521/s" takes it behind a second "$", "svc" behind a colon.
void set_schema(Info* info, TextView schema) {
  info->schema = schema;
  Text& string = info->connection_string;
  if (info->type != GX_CONNECTION_INFO_TYPE_IS_ORACLE || string.empty()) return;

  const bool usual = is_usual_schema(schema);
  const Text suffix = schema.empty() ? Text() : u"$" + Text(schema);
  const bool service = string.starts_with(u'$');
  // The "$" in front is no separator, so the search skips it. In "$h:1521/s$OTHER" it finds
  // position 9, and the new schema replaces all from there.
  const size_t dollar = string.find(u'$', service ? 1 : 0);
  if (dollar != Text::npos) {
    string.resize(dollar);
    if (service || !usual) string += suffix;
    return;
  }
  Text& full = info->full_instance;
  if (service || !has_oracle_word(full)) {
    string += suffix;
    return;
  }
  // The colon behind the word is skipped. The limit is for a full_instance that ends with the
  // word, where substr would throw.
  const TextView rest = TextView(full).substr(std::min(kOracleWord + 1, full.size()));
  // The usual schema is not written out: "kob:oracle11g:svc:OTHER" goes back to
  // "kob:oracle11g:svc".
  if (usual) {
    if (!rest.empty()) info->server = rest.substr(0, rest.find(u':'));
    string = info->server;
    full.resize(kOracleWord);
    full.append(u":").append(string);
  } else {
    if (info->server.empty()) info->server = rest;
    string = info->server + u":" + Text(schema);
    full = u"kob:oracle11g:" + string;
  }
}

// Null means that a text is not given. The instance goes first, because the flags for set_database
// come from what it changes. The first error ends the call, and what was set before it stays.
int32_t set_connection_texts(Info* info, const WChar* server, const WChar* instance,
                             const WChar* database, const WChar* user, const WChar* password) {
  if (!server && !instance && !database && !user && !password) return GXE_NULL_POINTER;
  bool server_known = false, database_known = false;
  if (instance) {
    // These are copies because setting the instance may replace both texts.
    const Text old_server = info->server, old_database = info->database;
    if (int32_t status = set_if_taken(info, GX_CONNECTION_INFO_INSTANCE_NAME, instance))
      return status;
    server_known = !info->server.empty() && !equal_ignoring_case(info->server, old_server);
    database_known = !info->database.empty() && !equal_ignoring_case(info->database, old_database);
  }
  int32_t status = GXE_SUCCESS;
  if (server && *server) {
    // For types other than these two the server argument is passed over.
    if (info->type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER) {
      status = set_if_taken(info, GX_CONNECTION_INFO_APP_SERVER_NAME, server);
    } else if (info->type == GX_CONNECTION_INFO_TYPE_IS_ORACLE && !info->alias) {
      status = set_if_taken(info, GX_CONNECTION_INFO_SERVER_NAME, server);
    }
  }
  if (!status && database) status = set_database(info, database, server_known, database_known);
  if (!status && user) status = set_if_taken(info, GX_CONNECTION_INFO_USER_NAME, user);
  // Only BigQuery knows its user by the key alone.
  if (!user && info->type != GX_CONNECTION_INFO_TYPE_IS_BIGQUERY) return status;
  // A password that comes without a user is dropped, except for BigQuery.
  if (!status && password) status = set_if_taken(info, GX_CONNECTION_INFO_PASSWORD, password);
  return status;
}

}  // namespace kob

// The list is kept as given, then applied from left to right. A setting that fails ends the loop;
// those before it stay applied.
int32_t GXS_connectioninfo_set_environment(GX_CONNECTION_INFO* info, kob::TextView list) {
  info->environment = list;
  while (!list.empty()) {
    // For the last entry find gives npos, which min turns into the rest of the list.
    const size_t end = std::min(list.find(u';'), list.size());
    if (int32_t status = kob::apply_setting(info, list.substr(0, end))) return status;
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return GXE_SUCCESS;
}

int32_t GXS_connectioninfo_set_environment(GX_CONNECTION_INFO* info,
                                           std::span<const std::string> settings) {
  // No settings at all leave the stored environment as it was.
  if (settings.empty()) return GXE_SUCCESS;
  kob::Text list;
  for (const std::string& setting : settings) {
    if (&setting != &settings.front()) list += u';';
    // A text that cannot be widened adds an empty entry, which apply_setting passes over.
    list += kob::widen(setting).value_or(kob::Text());
  }
  return GXS_connectioninfo_set_environment(info, list);
}
