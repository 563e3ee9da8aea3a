#include "client/connection/connection_info.h"

#include <algorithm>
#include <utility>

#include "base/system/config_lines.h"
#include "base/system/connect_string.h"
#include "base/system/environment.h"
#include "base/system/host.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"
#include "client/connection/instance_parser.h"

namespace kob {
namespace {

using Info = GX_CONNECTION_INFO;

// Which properties a type takes, one letter each: "o" takes it, "R" can't do without, "b" and "B"
// the same where the server is not given by an alias, "." refuses it. The letters stand for the
// properties 0 to 15, then for the seven options of SQL Server, then for the one without a server.
struct Type {
  const WChar* word;  // in instance strings
  const char* takes;  // null for a number that no type has
  const char* trace_name = nullptr;
};
constexpr Type kTypes[] = {
    {u"", "oR....o.ooo.ooo...", "GX_CONNECTION_INFO_TYPE_IS_APP_SERVER"},
    {u"db2", "oo.o.....oooo.R...", "GX_CONNECTION_INFO_TYPE_IS_DB2"},
    {u"db2zos", "oo.o.....oooo.R...", "GX_CONNECTION_INFO_TYPE_IS_DB2ZOS"},
    {u"informix", "oo.o.....oooo.R...", "GX_CONNECTION_INFO_TYPE_IS_INFORMIX"},
    {u"oracle", "oooobbBB.oooooRo..", "GX_CONNECTION_INFO_TYPE_IS_ORACLE"},
    {u"postgresql", "oo....o.ooooo.R...", "GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL"},
    {u"sqlserver", "oo....o.ooooo.Roo.", "GX_CONNECTION_INFO_TYPE_IS_SQLSERVER"},
    {},
    {u"teradata", "oo.o.....oooo.R..."},
    {u"sqlite", "oo......o..o..R..o", "GX_CONNECTION_INFO_TYPE_IS_SQLITE"},
    {u"hana", "oo.o.....oooo.R..."},
    {u"altibase", "oo.......oooo.R..."},
    {u"dameng", "oo.......oooo.R..."},
    {u"bigquery", ".o.......ooo.oR..."},
    {u"redshift", ".o......oooo.oR..."},
    {u"snowflake", "oo.o....oooo.oR..."},
};

struct Property {
  int32_t max_length = 1;
  int32_t too_long = GXE_INVALID_COLUMN_VALUE;
  // Where its value lies: one of these.
  Text Info::*text = nullptr;
  std::string Info::*secret = nullptr;
  bool Info::*flag = nullptr;
  bool inverted = false;
  const char* trace_name = nullptr;
};
constexpr int32_t kLong = kMaxConnectionText, kName = 128, kPassword = 255, kOption = 64;
constexpr Property kProperties[] = {
    {.max_length = kLong, .text = &Info::server, .trace_name = "GX_CONNECTION_INFO_SERVER_NAME"},
    {.max_length = kLong,
     .text = &Info::instance,
     .trace_name = "GX_CONNECTION_INFO_INSTANCE_NAME"},
    {.flag = &Info::alias, .inverted = true, .trace_name = "GX_CONNECTION_INFO_USE_BASIC"},
    {.flag = &Info::alias, .trace_name = "GX_CONNECTION_INFO_USE_ALIAS"},
    {.flag = &Info::sid, .trace_name = "GX_CONNECTION_INFO_USE_SID"},
    {.flag = &Info::sid, .inverted = true, .trace_name = "GX_CONNECTION_INFO_USE_SERVICE"},
    {.max_length = kLong, .text = &Info::port, .trace_name = "GX_CONNECTION_INFO_DBPORT"},
    {.max_length = kLong,
     .text = &Info::db_instance,
     .trace_name = "GX_CONNECTION_INFO_DBINSTANCE"},
    {.max_length = kName,
     .text = &Info::database,
     .trace_name = "GX_CONNECTION_INFO_DATABASE_NAME"},
    {.max_length = kName,
     .too_long = GXE_BAD_LOGIN_USER,
     .text = &Info::user,
     .trace_name = "GX_CONNECTION_INFO_USER_NAME"},
    {.max_length = kPassword,
     .too_long = GXE_PASSWORD_TOO_LONG,
     .secret = &Info::password,
     .trace_name = "GX_CONNECTION_INFO_PASSWORD"},
    {.max_length = kLong,
     .text = &Info::environment,
     .trace_name = "GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES"},
    {.max_length = kLong,
     .text = &Info::app_server,
     .trace_name = "GX_CONNECTION_INFO_APP_SERVER_NAME"},
    {.max_length = kName, .text = &Info::schema, .trace_name = "GX_CONNECTION_INFO_SCHEMA_NAME"},
    {.max_length = kLong,
     .too_long = GXE_INVALID_CONNECTION_PROPERTY,
     .text = &Info::connection_string,
     .trace_name = "GX_CONNECTION_INFO_CONNECTION_STRING"},
    {.max_length = kPassword, .secret = &Info::second_password},
    {.max_length = kLong, .text = &Info::mirror},
    {.max_length = kOption, .text = &Info::application_intent},
    {.max_length = kOption, .text = &Info::multi_subnet_failover},
    {.max_length = kOption, .text = &Info::encrypt},
    {.max_length = kOption, .text = &Info::trust_server_certificate},
    {.max_length = kOption, .text = &Info::column_encryption},
    {.max_length = kOption, .text = &Info::azure_ad},
    {.flag = &Info::no_server},
};

bool exists(int32_t type) {
  return type >= 0 && type < std::ssize(kTypes) && kTypes[type].takes;
}

char need(const Info& info, uint32_t property) {
  const uint32_t letter = property < GX_CONNECTION_INFO_MIRROR     ? property
                          : property < GX_CONNECTION_INFO_NOSERVER ? 16
                                                                   : 17;
  return kTypes[info.type].takes[letter];
}

int32_t check_property(const Info& info, uint32_t property) {
  if (property >= std::size(kProperties)) return GXE_INVALID_PARAMETER;
  const char letter = need(info, property);
  const bool refused = letter == '.' || (info.alias && (letter == 'b' || letter == 'B'));
  return refused ? GXE_DBMS_UNSUPPORTED : GXE_SUCCESS;
}

size_t longest(const Info& info, uint32_t property) {
  constexpr int32_t kPath = 511;
  const bool cloud = info.type >= GX_CONNECTION_INFO_TYPE_IS_BIGQUERY;
  if (property == GX_CONNECTION_INFO_DATABASE_NAME &&
      (info.type == GX_CONNECTION_INFO_TYPE_IS_SQLITE ||
       info.type == GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE)) {
    return kPath;
  }
  // The passwords of cloud warehouses are whole keys.
  if (property == GX_CONNECTION_INFO_PASSWORD && cloud) return SIZE_MAX;
  return kProperties[property].max_length;
}

int32_t pack_secret(TextView secret, std::string* packed) {
  packed->clear();
  std::optional<std::string> text = narrow(secret);
  if (!text) return GXE_CODEPAGE_CONVERSION;
  const std::optional<std::string> result = password::pack(*text, password::kAes);
  password::wipe(*text);
  if (!result) return GXE_FAILED;
  *packed = *result;
  return GXE_SUCCESS;
}

// Oracle's old instance strings leave the place of the service open: it comes with the password.
void name_service(Info* info, TextView service) {
  Text& full = info->full_instance;
  if (!has_oracle_word(full)) return;
  if (full.size() == kOracleWord) {
    full.append(u":").append(service);
    info->connection_string = full;
  } else if (full.compare(kOracleWord, 3, u":/:") == 0) {
    full.replace(kOracleWord + 1, 1, service);
  }
}

int32_t store_password(Info* info, TextView password) {
  const size_t at =
      info->type == GX_CONNECTION_INFO_TYPE_IS_ORACLE ? password.find(u'@') : TextView::npos;
  if (int32_t status = pack_secret(password.substr(0, at), &info->password)) return status;
  if (at != TextView::npos) name_service(info, password.substr(at + 1));
  return GXE_SUCCESS;
}

// "host:schema" and the like: the part behind the colon is the schema.
int32_t split_schema(Info* info, TextView value, Text* name) {
  const size_t colon = std::min(value.find(u':'), value.size());
  const TextView schema = value.substr(std::min(colon + 1, value.size()));
  if (schema.size() > kName) return GXE_INVALID_COLUMN_VALUE;
  *name = value.substr(0, colon);
  info->schema = schema;
  return GXE_SUCCESS;
}

int32_t set_server(Info* info, TextView value) {
  if (info->type == GX_CONNECTION_INFO_TYPE_IS_ORACLE && value.find(u':') != TextView::npos)
    return split_schema(info, value, &info->server);
  info->server = value;
  if (info->type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER) info->connection_string = value;
  return GXE_SUCCESS;
}

int32_t set_instance(Info* info, TextView value) {
  if (info->type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER && value.find(u':') != TextView::npos)
    return split_schema(info, value, &info->instance);
  info->instance = value;
  return GXE_SUCCESS;
}

// Who names a server or a port means that one, and not the one of the environment.
void drop_instance_of_environment(Info* info) {
  const Text dropped = std::exchange(info->instance_of_environment, {});
  if (dropped.empty() || info->full_instance != dropped) return;
  info->full_instance.clear();
  info->connection_string.clear();
}

int32_t store(Info* info, uint32_t number, TextView value) {
  const Property& property = kProperties[number];
  if (property.flag) {
    info->*property.flag =
        (value.starts_with(u'T') || value.starts_with(u't')) != property.inverted;
    if (number == GX_CONNECTION_INFO_USE_BASIC && info->type == GX_CONNECTION_INFO_TYPE_IS_ORACLE) {
      info->sid = false;
      info->port = u"1521";
    }
    return GXE_SUCCESS;
  }
  if (number == GX_CONNECTION_INFO_SERVER_NAME || number == GX_CONNECTION_INFO_DBPORT)
    drop_instance_of_environment(info);
  switch (number) {
    case GX_CONNECTION_INFO_SERVER_NAME:
      return set_server(info, value);
    case GX_CONNECTION_INFO_INSTANCE_NAME:
      return set_instance(info, value);
    case GX_CONNECTION_INFO_PASSWORD:
      return store_password(info, value);
    case GX_CONNECTION_INFO_SECOND_PASSWORD:
      return pack_secret(value, &info->second_password);
    case GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES:
      return GXS_connectioninfo_set_environment(info, value);
    case GX_CONNECTION_INFO_SCHEMA_NAME:
      set_schema(info, value);
      return GXE_SUCCESS;
    case GX_CONNECTION_INFO_CONNECTION_STRING:
      set_connection_string(info, value);
      return GXE_SUCCESS;
    case GX_CONNECTION_INFO_APP_SERVER_NAME:
      info->connection_string = value;
      [[fallthrough]];
    default:
      info->*property.text = value;
      return GXE_SUCCESS;
  }
}

// A switch can make the type refuse what it took before, as Oracle's port beside an alias.
void clear_refused(Info* info) {
  for (uint32_t i = 0; i < std::size(kProperties); ++i) {
    if (!check_property(*info, i)) continue;
    const Property& property = kProperties[i];
    if (property.text) (info->*property.text).clear();
    if (property.secret) (info->*property.secret).clear();
    // Some types take an alias, and have no name for the other way.
    if (property.flag && !property.inverted) info->*property.flag = false;
  }
}

// What PostgreSQL's own clients take from the environment.
int32_t take_postgresql_defaults(Info* info) {
  info->port = u"5432";
  Text instance;
  if (const auto value = environment::get_non_empty("PGHOST")) {
    const std::optional<Text> host = widen(*value);
    if (!host) return GXE_CODEPAGE_CONVERSION;
    if (host->size() > kMaxConnectionText) return GXE_INVALID_COLUMN_VALUE;
    info->server = info->connection_string = *host;
    info->full_instance = instance = u"kob:postgresql:" + *host;
  }
  constexpr std::pair<const char*, uint32_t> kVariables[] = {
      {"PGPORT", GX_CONNECTION_INFO_DBPORT},
      {"PGDATABASE", GX_CONNECTION_INFO_DATABASE_NAME},
      {"PGUSER", GX_CONNECTION_INFO_USER_NAME},
      {"PGPASSWORD", GX_CONNECTION_INFO_PASSWORD}};
  for (const auto& [name, property] : kVariables) {
    auto value = environment::get_non_empty(name);
    if (!value) continue;
    std::optional<Text> text = widen(*value);
    const int32_t status = text ? set_property(info, property, *text) : GXE_CODEPAGE_CONVERSION;
    password::wipe(*value);
    if (text) password::wipe(*text);
    if (status) return status;
  }
  info->instance_of_environment = std::move(instance);
  return GXE_SUCCESS;
}

}  // namespace

TextView dbms_word(const Info& info) {
  return kTypes[info.type].word;
}

int32_t type_of_word(std::string_view word) {
  if (starts_ignoring_case(word, "oracle")) return GX_CONNECTION_INFO_TYPE_IS_ORACLE;
  const Text wide = widen(word).value_or(Text());
  for (int32_t type = 1; type < std::ssize(kTypes); ++type) {
    if (exists(type) && equal_ignoring_case(wide, kTypes[type].word)) return type;
  }
  return GX_CONNECTION_INFO_TYPE_IS_APP_SERVER;
}

int32_t set_type(Info* info, int32_t type) {
  if (!exists(type)) return GXE_INVALID_PARAMETER;
  if (type != info->type) *info = Info();
  info->type = type;
  // Where both are possible, a name that the DBMS's client knows is the usual way.
  if (need(*info, GX_CONNECTION_INFO_USE_ALIAS) != '.' && type != GX_CONNECTION_INFO_TYPE_IS_HANA)
    return set_property(info, GX_CONNECTION_INFO_USE_ALIAS, u"T");
  return type == GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL ? take_postgresql_defaults(info)
                                                       : GXE_SUCCESS;
}

int32_t set_property(Info* info, uint32_t property, TextView value) {
  // Oracle's old instance strings are their own connection strings.
  const bool is_instance =
      property == GX_CONNECTION_INFO_INSTANCE_NAME ||
      (property == GX_CONNECTION_INFO_CONNECTION_STRING &&
       info->type == GX_CONNECTION_INFO_TYPE_IS_ORACLE && has_oracle_word(value));
  if (is_instance && value.size() <= kMaxConnectionText) {
    // One that names a DBMS but can't be read is refused there, and not kept as a mere name.
    ConnectString parts;
    const int32_t status = parse_connect_string(value, &parts);
    if (parts.direct) return status ? status : GXS_connectioninfo_parse_instance(info, value);
  }
  if (int32_t status = check_property(*info, property)) return status;
  if (!kProperties[property].flag && value.size() > longest(*info, property))
    return kProperties[property].too_long;
  if (int32_t status = store(info, property, value)) return status;
  clear_refused(info);
  return GXE_SUCCESS;
}

int32_t unpack_secret(const std::string& packed, Text* secret) {
  secret->clear();
  std::optional<password::Unpacked> plain = password::unpack(packed, password::kAes);
  if (!plain) return GXE_FAILED;
  std::optional<Text> text = widen(plain->text);
  password::wipe(plain->text);
  if (!text) return GXE_CODEPAGE_CONVERSION;
  secret->swap(*text);
  return GXE_SUCCESS;
}

int32_t get_property(Info* info, uint32_t number, Text* value) {
  if (int32_t status = check_property(*info, number)) return status;
  const Property& property = kProperties[number];
  if (property.secret) return unpack_secret(info->*property.secret, value);
  if (property.flag) {
    *value = info->*property.flag != property.inverted ? u"T" : u"F";
  } else if (number == GX_CONNECTION_INFO_INSTANCE_NAME) {
    *value = instance_string(info, false);
  } else if (number == GX_CONNECTION_INFO_CONNECTION_STRING) {
    *value = connection_string(*info);
  } else {
    *value = info->*property.text;
  }
  return GXE_SUCCESS;
}

void trace_connection_text(const char* name, const WChar* text, trace::Direction direction) {
  const Text shown = trace::without_secrets(view(text));
  GXS_apitrace_string(name, text ? shown.c_str() : nullptr, direction);
}

namespace {

constexpr const char* kHidden = "******";

bool is_secret(uint32_t property) {
  return property < std::size(kProperties) && kProperties[property].secret;
}

const char* name_of_type(int32_t type) {
  const char* name = exists(type) ? kTypes[type].trace_name : nullptr;
  return name ? name : "Unknown Connection Type";
}
const char* name_of_property(uint32_t property) {
  const char* name = property < std::size(kProperties) ? kProperties[property].trace_name : nullptr;
  return name ? name : "Unknown Property Type";
}

int32_t create(Info** info) {
  if (!info) return GXE_NULL_POINTER;
  *info = new Info;
  return GXE_SUCCESS;
}

void release(Info* info) {
  if (!record::is_live(info)) return;
  std::memcpy(info->tag, "rIc", sizeof info->tag);
  asm volatile("" ::: "memory");  // the compiler drops stores to memory that is about to be freed
  delete info;
}

int32_t set_value(Info* info, uint32_t property, const WChar* value) {
  if (int32_t status = record::check(info)) return status;
  return value ? set_property(info, property, value) : GXE_NULL_POINTER;
}

int32_t get_value(Info* info, uint32_t property, WChar* value) {
  if (int32_t status = record::check(info)) return status;
  if (!value) return GXE_NULL_POINTER;
  *value = 0;
  Text text;
  if (int32_t status = get_property(info, property, &text)) return status;
  const bool secret = is_secret(property);
  // Texts that are put together can outgrow the buffer that callers bring.
  if (!secret && text.size() > kMaxConnectionText) return GXE_INVALID_PARAMETER;
  give(value, text);
  if (secret) password::wipe(text);
  return GXE_SUCCESS;
}

int32_t get_length(Info* info, uint32_t property, int32_t* length) {
  if (int32_t status = record::check(info)) return status;
  if (!length) return GXE_NULL_POINTER;
  *length = 0;
  Text text;
  if (int32_t status = get_property(info, property, &text)) return status;
  *length = static_cast<int32_t>(text.size());
  if (property == GX_CONNECTION_INFO_PASSWORD)
    *length = static_cast<int32_t>(info->password.size());
  if (property == GX_CONNECTION_INFO_CONNECTION_STRING)
    *length = static_cast<int32_t>(connection_string_length(*info));
  if (is_secret(property)) password::wipe(text);
  return GXE_SUCCESS;
}

int32_t get_max_length(const Info* info, uint32_t property, int32_t* length) {
  if (int32_t status = record::check(info)) return status;
  if (!length) return GXE_NULL_POINTER;
  *length = 0;
  if (property >= std::size(kProperties)) return GXE_INVALID_PARAMETER;
  const bool path = property == GX_CONNECTION_INFO_DATABASE_NAME &&
                    info->type == GX_CONNECTION_INFO_TYPE_IS_SQLITE;
  *length =
      path ? static_cast<int32_t>(longest(*info, property)) : kProperties[property].max_length;
  return GXE_SUCCESS;
}

// "user@host", as hosted servers want it, is the same user as "user".
bool same_postgresql_user(TextView a, TextView b) {
  const size_t at_a = a.find(u'@'), at_b = b.find(u'@');
  if ((at_a == TextView::npos) == (at_b == TextView::npos)) return false;
  a = a.substr(0, at_a);
  return !a.empty() && equal_ignoring_case(a, b.substr(0, at_b));
}

// The file behind a description of SQLite.
Text sqlite_file(Info* info) {
  const Text instance = instance_string(info, false);
  const size_t colon = instance.find(u':', url_prefix(instance));
  return colon == Text::npos ? info->database : instance.substr(colon + 1);
}

// The local SQL Server Express goes by two names.
bool is_local_express(const Info& info) {
  static const auto& by_name = *new Text(widen(host::name()).value_or(Text()) + u"\\sqlexpress");
  return info.full_instance.find(u".\\sqlexpress") != Text::npos ||
         info.full_instance.find(by_name) != Text::npos;
}

bool is_same_connection(Info* a, Info* b) {
  if (!record::is_live(a) || !record::is_live(b) || a->type != b->type) return false;
  const auto same = [&](Text Info::*field) { return equal_ignoring_case(a->*field, b->*field); };
  if (a->type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER)
    return same(&Info::server) && same(&Info::instance);
  if (a->type == GX_CONNECTION_INFO_TYPE_IS_SQLITE) {
    return (!a->database.empty() && same(&Info::database)) ||
           equal_ignoring_case(sqlite_file(a), sqlite_file(b));
  }
  // Descriptions made of single properties have no text of their own to compare.
  const auto same_place = [&] {
    return same(&Info::server) && same(&Info::port) && same(&Info::db_instance) &&
           same(&Info::database);
  };
  const auto same_instance = [&] {
    if (!a->full_instance.empty() && same(&Info::full_instance)) return true;
    return same_place() &&
           equal_ignoring_case(instance_string(a, false), instance_string(b, false));
  };
  const bool postgresql = a->type == GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL;
  if (!same(&Info::user) && !(postgresql && same_postgresql_user(a->user, b->user))) return false;
  if (postgresql) return same(&Info::database) && same_instance() && same(&Info::port);
  if (a->type == GX_CONNECTION_INFO_TYPE_IS_ORACLE) {
    return same(&Info::connection_string) && (!a->connection_string.empty() || same_place()) &&
           (a->schema.empty() || b->schema.empty() || same(&Info::schema));
  }
  if (a->type == GX_CONNECTION_INFO_TYPE_IS_SQLSERVER) {
    return same(&Info::database) &&
           (same_instance() || (is_local_express(*a) && is_local_express(*b)));
  }
  return same_instance();
}

int32_t get_texts(Info* info, WChar* server, WChar* instance, WChar* database, WChar* user,
                  WChar* password) {
  if (int32_t status = record::check(info)) return status;
  const bool needs_database = info->type == GX_CONNECTION_INFO_TYPE_IS_APP_SERVER;
  if (!server || !instance || (needs_database && !database)) return GXE_NULL_POINTER;
  *server = *instance = 0;
  ConnectionTexts texts;
  get_connection_texts(info, &texts);
  if (texts.instance.size() > kMaxConnectionText) return GXE_INVALID_PARAMETER;
  give(server, texts.server);
  give(instance, texts.instance);
  give(database, texts.database);
  give(user, texts.user);
  give(password, u"");
  const int32_t status = password ? unpack_secret(info->password, &texts.password) : 0;
  if (!status) give(password, texts.password);
  return status;
}

int32_t get_text_lengths(Info* info, int32_t* server, int32_t* instance, int32_t* database,
                         int32_t* user, int32_t* password) {
  if (int32_t status = record::check(info)) return status;
  ConnectionTexts texts;
  get_connection_texts(info, &texts);
  const auto length = [](int32_t* to, size_t size) {
    if (to) *to = static_cast<int32_t>(size);
  };
  length(server, texts.server.size());
  length(instance, texts.instance.size());
  length(database, texts.database.size());
  length(user, texts.user.size());
  length(password, info->password.size());
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_connectioninfo_initialize(GX_CONNECTION_INFO* info) {
  if (!info) return GXE_NULL_POINTER;
  *info = GX_CONNECTION_INFO();
  return GXE_SUCCESS;
}

int32_t GXS_connectioninfo_is_ok(const GX_CONNECTION_INFO* info) {
  return record::is_live(info);
}

int32_t GXS_connectioninfo_is_complete(const GX_CONNECTION_INFO* info) {
  if (!record::is_live(info)) return 0;
  for (uint32_t i = 0; i < std::size(kProperties); ++i) {
    const char letter = need(*info, i);
    const bool required = letter == 'R' || (letter == 'B' && !info->alias);
    if (required && (info->*kProperties[i].text).empty()) return 0;
  }
  return 1;
}

int32_t GXS_connectioninfo_store_password(GX_CONNECTION_INFO* info, const WChar* password) try {
  const int32_t status = record::check(info);
  return status ? status : store_password(info, view(password));
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GX_connectioninfo_create(GX_CONNECTION_INFO** connectionInfo) {
  return TRACED(create(connectionInfo), OPAQUE("GX_CONNECTION_INFO", connectionInfo),
                NEW(connectionInfo));
}
void GX_connectioninfo_free(GX_CONNECTION_INFO* connectionInfo) {
  TRACED(release(connectionInfo), ADR(connectionInfo));
}
int32_t GX_connectioninfo_compare(GX_CONNECTION_INFO* connectionInfo1,
                                  GX_CONNECTION_INFO* connectionInfo2) {
  return TRACED(int32_t{is_same_connection(connectionInfo1, connectionInfo2)}, ADR(connectionInfo1),
                ADR(connectionInfo2));
}

int32_t GX_connectioninfo_set_connection_type(GX_CONNECTION_INFO* connectionInfo,
                                              int32_t connectionType) {
  const char* shown = name_of_type(connectionType);
  const auto set = [&] {
    const int32_t status = record::check(connectionInfo);
    return status ? status : set_type(connectionInfo, connectionType);
  };
  return TRACED(set(), ADR(connectionInfo), IN(shown).as("connectionType"));
}
int32_t GX_connectioninfo_get_connection_type(GX_CONNECTION_INFO* connectionInfo,
                                              int32_t* connectionType) {
  const auto show = [&] {
    GXS_apitrace_stringA("connectionType", name_of_type(*connectionType), trace::kOutput);
  };
  return TRACED(record::get(connectionInfo, &GX_CONNECTION_INFO::type, connectionType),
                ADR(connectionInfo), ADR(connectionType), trace::after(show));
}

int32_t GX_connectioninfo_set_propertyW(GX_CONNECTION_INFO* connectionInfo, uint32_t propertyType,
                                        const WChar* propertyValue) {
  const auto show = [&] {
    if (propertyValue && is_secret(propertyType)) {
      GXS_apitrace_stringA("propertyValue", kHidden, trace::kInput);
    } else {
      trace_connection_text("propertyValue", propertyValue, trace::kInput);
    }
  };
  return TRACED(set_value(connectionInfo, propertyType, propertyValue), ADR(connectionInfo),
                trace::before(show));
}
int32_t GX_connectioninfo_get_propertyW(GX_CONNECTION_INFO* connectionInfo, uint32_t propertyType,
                                        WChar* propertyValue) {
  const char* shown = name_of_property(propertyType);
  const auto show = [&] {
    if (is_secret(propertyType)) {
      GXS_apitrace_stringA("propertyValue", kHidden, trace::kOutput);
    } else {
      trace_connection_text("propertyValue", propertyValue, trace::kOutput);
    }
  };
  return TRACED(get_value(connectionInfo, propertyType, propertyValue), ADR(connectionInfo),
                IN(shown).as("propertyType"), ADR(propertyValue), trace::after(show));
}
int32_t GX_connectioninfo_get_property_len(GX_CONNECTION_INFO* connectionInfo,
                                           uint32_t propertyType, int32_t* propertyLen) {
  const char* shown = name_of_property(propertyType);
  return TRACED(get_length(connectionInfo, propertyType, propertyLen), ADR(connectionInfo),
                IN(shown).as("propertyType"), ADR(propertyLen), OUT(propertyLen));
}
int32_t GX_connectioninfo_get_max_property_len(GX_CONNECTION_INFO* connectionInfo,
                                               uint32_t propertyType, int32_t* maxPropertyLen) {
  const char* shown = name_of_property(propertyType);
  return TRACED(get_max_length(connectionInfo, propertyType, maxPropertyLen), ADR(connectionInfo),
                IN(shown).as("propertyType"), ADR(maxPropertyLen), OUT(maxPropertyLen));
}

int32_t GX_connectioninfo_get_connection_stringsW(GX_CONNECTION_INFO* connectionInfo,
                                                  WChar* server_name, WChar* instance_name,
                                                  WChar* database_name, WChar* user_name,
                                                  WChar* password) {
  const auto show_instance = [&] {
    trace_connection_text("instance_name", instance_name, trace::kOutput);
  };
  const auto show_password = [&] {
    GXS_apitrace_stringA("password", password ? kHidden : nullptr, trace::kOutput);
  };
  return TRACED_AS(
      "GX_connectioninfo_get_connection_strings",
      get_texts(connectionInfo, server_name, instance_name, database_name, user_name, password),
      ADR(connectionInfo), ADR(server_name), ADR(instance_name), ADR(database_name), ADR(user_name),
      ADR(password), OUT(server_name), trace::after(show_instance), OUT(database_name),
      OUT(user_name), trace::after(show_password));
}
int32_t GX_connectioninfo_get_connection_strings_len(
    GX_CONNECTION_INFO* connectionInfo, int32_t* server_name_len, int32_t* instance_name_len,
    int32_t* database_name_len, int32_t* user_name_len, int32_t* password_len) {
  return TRACED(get_text_lengths(connectionInfo, server_name_len, instance_name_len,
                                 database_name_len, user_name_len, password_len),
                ADR(connectionInfo), ADR(server_name_len), ADR(instance_name_len),
                ADR(database_name_len), ADR(user_name_len), ADR(password_len), OUT(server_name_len),
                OUT(instance_name_len), OUT(database_name_len), OUT(user_name_len),
                OUT(password_len));
}
int32_t GX_connectioninfo_set_connection_stringsW(GX_CONNECTION_INFO* connectionInfo,
                                                  const WChar* server_name,
                                                  const WChar* instance_name,
                                                  const WChar* database_name,
                                                  const WChar* user_name, const WChar* password) {
  const auto show_instance = [&] {
    trace_connection_text("instance_name", instance_name, trace::kInput);
  };
  const char* shown_password = password ? kHidden : nullptr;
  const auto set = [&] {
    const int32_t status = record::check(connectionInfo);
    return status ? status
                  : set_connection_texts(connectionInfo, server_name, instance_name, database_name,
                                         user_name, password);
  };
  return TRACED(set(), ADR(connectionInfo), IN(server_name), trace::before(show_instance),
                IN(database_name), IN(user_name), IN(shown_password).as("password"));
}
