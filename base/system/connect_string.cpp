#include "base/system/connect_string.h"

#include <cstdlib>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/wide_string.h"

namespace kob {
namespace {

struct DbmsWord {
  const char* word;
  const char* library;  // how its server library is called, or null
};

constexpr DbmsWord kWords[] = {
    {"db2", "db2"},        {"db2zos", "db2zos"}, {"informix", "inf"},  {"netezza", nullptr},
    {"oracle", "ora"},     {"oracle10g", "ora"}, {"oracle11g", "ora"}, {"postgresql", "pg"},
    {"sqlserver", "sql"},  {"teradata", "td"},   {"sqlite", "sqlite"}, {"hana", "hana"},
    {"altibase", "ab"},    {"dameng", "dm"},     {"bigquery", "bq"},   {"redshift", "rs"},
    {"snowflake", "snow"},
};
// A library of its own, but no word of a connect string.
constexpr DbmsWord kOtherDriver = {"mssqlserver", "mssql"};

constexpr size_t kMaxSettings = 10;
constexpr size_t kMaxInstance = 509;
constexpr size_t kMaxServerInstance = 511;

// The word of the list, or null.
const char* known_word(std::string_view word) {
  for (const DbmsWord& known : kWords) {
    if (equal_ignoring_case(word, known.word)) return known.word;
  }
  return nullptr;
}

bool starts_with_word(TextView text, TextView word) {
  return text.size() >= word.size() && equal_ignoring_case(text.substr(0, word.size()), word);
}

std::string to_narrow(TextView text) {
  // A text that is no UTF-16 can't name anything; the empty text leads to the right refusal.
  return narrow(text).value_or(std::string());
}

void split_settings(TextView text, ConnectString* parts) {
  while (parts->settings.size() < kMaxSettings) {
    const size_t end = text.find(u';');
    parts->settings.push_back(to_narrow(text.substr(0, end)));
    if (end == TextView::npos) return;
    text.remove_prefix(end + 1);
  }
}

// "instance;settings", or all of it the instance.
void split_instance(TextView text, bool with_settings, ConnectString* parts) {
  const size_t end = with_settings ? text.find(u';') : TextView::npos;
  parts->instance = text.substr(0, end);
  if (end != TextView::npos) split_settings(text.substr(end + 1), parts);
}

int32_t parse_plain(TextView text, ConnectString* parts) {
  if (starts_with_word(text, u"port:")) text.remove_prefix(5);
  const size_t colon = text.find(u':');
  parts->service = to_narrow(text.substr(0, colon));
  if (colon == TextView::npos) return GXE_SUCCESS;
  parts->instance = text.substr(colon);
  return text.find(u':', colon + 1) == TextView::npos ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
}

int32_t parse_direct(TextView text, bool with_settings, ConnectString* parts) {
  if (text.size() > kMaxInstance) return GXE_INVALID_PATH;
  split_instance(text, with_settings, parts);
  if (parts->instance.size() >= 2 && parts->instance.back() == u'/') parts->instance.pop_back();
  return GXE_SUCCESS;
}

int32_t parse_server(TextView text, ConnectString* parts) {
  const size_t slash = text.find(u'/');
  if (slash == TextView::npos) return GXE_SUCCESS;
  parts->service = to_narrow(text.substr(0, slash));
  text.remove_prefix(slash + 1);
  if (text.size() > kMaxServerInstance) return GXE_INVALID_PATH;
  if (!text.empty()) split_instance(text, true, parts);
  return GXE_SUCCESS;
}

}  // namespace

Dbms dbms_from_description(TextView description) {
  // The order counts: a description may hold several of the words.
  static constexpr std::pair<const WChar*, Dbms> kNames[] = {
      {u"ORACLE", kOracle},       {u"INFORMIX", kInformix},
      {u"SYBASE", kSybase},       {u"SQL SERVER", kSqlServer},
      {u"SQLSERVER", kSqlServer}, {u"INGRES", kUnknownDbms},
      {u"DB2ZOS", kDb2Zos},       {u"DB2", kDb2},
      {u"DRAVOLA", kDravola},     {u"POSTGRESQL", kPostgresql},
      {u"TERADATA", kTeradata},   {u"SQLITE", kSqlite},
      {u"HANA", kHana},           {u"ALTIBASE", kAltibase},
      {u"DAMENG", kDameng},       {u"BIGQUERY", kBigquery},
      {u"REDSHIFT", kRedshift},   {u"SNOWFLAKE", kSnowflake},
  };
  Text upper(description);
  for (WChar& unit : upper) {
    if (unit >= u'a' && unit <= u'z') unit -= 32;
  }
  for (const auto& [name, dbms] : kNames) {
    if (upper.find(name) != Text::npos) return dbms;
  }
  return kUnknownDbms;
}

Text without_blanks(TextView text, std::span<const TextView> names) {
  Text result(text);
  for (const TextView name : names) {
    const auto found = find_ignoring_case(result, Text(name) + u"=");
    const size_t end = found ? result.find(u';', found->offset) : Text::npos;
    if (end == Text::npos) continue;
    Text setting = result.substr(found->offset, end - found->offset);
    std::erase(setting, u' ');
    result.replace(found->offset, end - found->offset, setting);
  }
  return result;
}

size_t url_prefix(TextView text, uint32_t* release) {
  if (release) *release = 0;
  if (text.size() < 4) return 0;
  if (!starts_with_word(text, u"kob") && !starts_with_word(text, u"sql:")) return 0;
  uint32_t number = 0;
  for (size_t i = 3; i < text.size(); ++i) {
    if (text[i] == u':') {
      if (release) *release = number;
      return i + 1;
    }
    if (text[i] < u'0' || text[i] > u'9') return 0;
    number = number * 10 + (text[i] - u'0');
  }
  return 0;
}

int32_t parse_connect_string(TextView text, ConnectString* parts) {
  *parts = {};
  if (text.empty()) return GXE_INVALID_PARAMETER;
  const size_t prefix = url_prefix(text, &parts->release);
  if (prefix == 0) return parse_plain(text, parts);

  text.remove_prefix(prefix);
  while (!text.empty() && text[0] == u'/') text.remove_prefix(1);
  const bool sqlite = starts_with_word(text, u"sqlite:");
  // Names and passwords for PostgreSQL may hold a "$".
  const bool has_own_dollars = sqlite || starts_with_word(text, u"postgresql:");
  const size_t dollar = has_own_dollars ? TextView::npos : text.find(u'$');
  const size_t word_end =
      std::min(dollar != TextView::npos ? dollar : text.find(u':'), text.size());
  const std::string word = to_narrow(text.substr(0, word_end));
  if (word.empty()) return GXE_INVALID_PARAMETER;
  const char* known = known_word(word);
  parts->direct = known;
  if (known) {
    parts->dbms = known;
    parts->dbms_as_written = word;
  } else {
    parts->server = word;
  }

  // A "$" belongs to what follows it, a ":" only separates.
  const TextView rest =
      text.substr(std::min(dollar != TextView::npos ? dollar : word_end + 1, text.size()));
  if (rest.empty()) return GXE_SUCCESS;
  if (!parts->direct) return parse_server(rest, parts);
  return parse_direct(rest, !sqlite && dollar == TextView::npos, parts);
}

void apply_settings(const ConnectString& parts) {
  for (const std::string& setting : parts.settings) {
    const bool code_page =
        starts_ignoring_case(setting, "DB2CODEPAGE") || starts_ignoring_case(setting, "NLS_LANG");
    if ((parts.direct || !code_page) && !is_for_postgresql(setting)) environment::put(setting);
  }
}

bool is_for_postgresql(std::string_view setting) {
  return setting.starts_with("PG") && setting.find('=') != setting.npos;
}

std::string server_library(std::string_view home, std::string_view dbms, bool home_is_bin,
                           bool no_server) {
  const char* library = nullptr;
  for (const DbmsWord& known : kWords) {
    if (equal_ignoring_case(dbms, known.word)) library = known.library;
  }
  if (equal_ignoring_case(dbms, kOtherDriver.word)) library = kOtherDriver.library;
  if (!library) return {};
  const std::string folder = home_is_bin ? std::string(home) : path::join(home, "bin");
  return path::join(folder, (no_server ? "vansit" : "vekta") + std::string(library) + ".so");
}

}  // namespace kob

namespace {

using kob::ConnectString;
using kob::TextView;

char* duplicate(const std::string& text) {
  auto* copy = static_cast<char*>(std::malloc(text.size() + 1));
  if (copy) std::memcpy(copy, text.c_str(), text.size() + 1);
  return copy;
}

int32_t give_settings(const ConnectString& parts, int32_t* count, char*** settings) {
  if (parts.settings.empty()) return GXE_SUCCESS;
  *settings = static_cast<char**>(std::calloc(kob::kMaxSettings, sizeof(char*)));
  if (!*settings) return GXE_OUT_OF_MEMORY;
  for (const std::string& setting : parts.settings) {
    char* copy = duplicate(setting);
    if (!copy) return GXE_OUT_OF_MEMORY;
    (*settings)[(*count)++] = copy;
  }
  return GXE_SUCCESS;
}

// Callers free the settings whatever the status is.
void clear_outputs(char* dbms, char* server, char* service, int32_t* count, char*** settings,
                   int32_t* direct) {
  *dbms = *server = *service = '\0';
  *count = *direct = 0;
  *settings = nullptr;
}

// `room` is the length of the caller's text, which its buffers can hold.
int32_t parse_for_caller(TextView url, size_t room, char* dbms, char* server, char* service,
                         int32_t* count, char*** settings, int32_t* direct,
                         int32_t put_into_environment, ConnectString* parts) {
  const int32_t status = kob::parse_connect_string(url, parts);
  if (std::max(parts->server.size(), parts->service.size()) > room) return GXE_BUFFER_TOO_SMALL;
  strcpy(dbms, parts->dbms_as_written.c_str());
  strcpy(server, parts->server.c_str());
  strcpy(service, parts->service.c_str());
  *direct = parts->direct;
  if (status != GXE_SUCCESS) return status;
  if (put_into_environment) {
    kob::apply_settings(*parts);
    for (const std::string& setting : parts->settings)  // the caller connects by himself
      if (kob::is_for_postgresql(setting)) kob::environment::put(setting);
  }
  return give_settings(*parts, count, settings);
}

}  // namespace

int32_t GXS_parse_url_string_u(const WChar* url, char* dbms, char* server, char* service,
                               WChar* instance, uint32_t* release, int32_t* count, char*** settings,
                               int32_t* direct, int32_t put_into_environment) try {
  clear_outputs(dbms, server, service, count, settings, direct);
  *instance = 0;
  if (release) *release = 0;
  ConnectString parts;
  const TextView text = kob::view(url);
  const int32_t status = parse_for_caller(text, text.size(), dbms, server, service, count, settings,
                                          direct, put_into_environment, &parts);
  kob::put({instance, parts.instance.size() + 1}, parts.instance);
  if (release) *release = parts.release;
  return status;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_parse_url_string(const char* url, char* dbms, char* server, char* service,
                             char* instance, int32_t* count, char*** settings, int32_t* direct,
                             int32_t put_into_environment) try {
  clear_outputs(dbms, server, service, count, settings, direct);
  *instance = '\0';
  const std::optional<kob::Text> wide = kob::widen(url ? url : "");
  if (!wide) return GXE_CODEPAGE_CONVERSION;
  if (wide->size() > 1024) return GXE_BUFFER_TOO_SMALL;
  ConnectString parts;
  const int32_t status = parse_for_caller(*wide, url ? strlen(url) : 0, dbms, server, service,
                                          count, settings, direct, put_into_environment, &parts);
  const int32_t narrowed = kob::put_narrow({instance, 512}, parts.instance);
  return status ? status : narrowed;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_is_direct_connect_urlW(const WChar* url) try {
  ConnectString parts;
  return kob::parse_connect_string(kob::view(url), &parts) == GXE_SUCCESS && parts.direct;
} catch (const std::bad_alloc&) {
  return 0;
}

int32_t GXS_is_direct_connect_url(const char* url) try {
  const std::optional<kob::Text> wide = kob::widen(url ? url : "");
  return wide && GXS_is_direct_connect_urlW(wide->c_str());
} catch (const std::bad_alloc&) {
  return 0;
}

int32_t GXS_string_has_url_prefixW(const WChar* text, uint32_t* release, int32_t* length) {
  const size_t prefix = kob::url_prefix(kob::view(text), release);
  if (length) *length = static_cast<int32_t>(prefix);
  return prefix > 0;
}

int32_t GXS_string_has_url_prefix(const char* text, uint32_t* release, int32_t* length) {
  WChar wide[1025] = u"";
  for (size_t i = 0; text && text[i] && i + 1 < std::size(wide); ++i)
    wide[i] = static_cast<unsigned char>(text[i]);
  return GXS_string_has_url_prefixW(wide, release, length);
}

int32_t GXS_remove_spaces_from_param(const WChar* url, int32_t count, const WChar* const* names,
                                     WChar** result) try {
  if (!url || !names || !result) return GXE_NULL_POINTER;
  if (count < 1) return GXE_SUCCESS;
  std::vector<TextView> known;
  for (int32_t i = 0; i < count; ++i) {
    if (!names[i]) return GXE_NULL_POINTER;
    known.push_back(names[i]);
    if (known.back().empty() || known.back().size() > 32) return GXE_INVALID_PARAMETER;
  }
  const kob::Text text = kob::without_blanks(url, known);
  *result = text != url ? GXS_wstrdup(text.c_str()) : const_cast<WChar*>(url);
  return *result ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_make_serverlib_path(const char* home, const char* dbms, void*, int32_t home_is_bin,
                                int32_t no_server, char* path) try {
  const std::string library = kob::server_library(home, dbms, home_is_bin, no_server);
  if (library.empty()) return GXE_NOT_IMPLEMENTED;
  strcpy(path, library.c_str());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_copy_env_var(char* value, const char* name) try {
  const auto found = kob::environment::get(name);
  if (!value || !found) return GXE_NULL_POINTER;
  strcpy(value, found->c_str());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_alloc_and_copy_env_var(char** value, const char* name) try {
  if (!value || *value || !name) return GXE_NULL_POINTER;
  const auto found = kob::environment::get(name);
  if (!found) return GXE_NULL_POINTER;
  *value = duplicate(*found);
  return *value ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_copy_env_var_from_list(char* value, const char* name, int32_t count,
                                   const char* const* settings) {
  if (!value || !name) return GXE_NULL_POINTER;
  if (count < 1) return GXE_INVALID_PARAMETER;
  for (int32_t i = 0; i < count; ++i) {
    const std::string_view setting = settings[i];
    const size_t equals = setting.find('=');
    if (equals == std::string_view::npos ||
        !kob::equal_ignoring_case(setting.substr(0, equals), name))
      continue;
    strcpy(value, settings[i] + equals + 1);
    return GXE_SUCCESS;
  }
  return -1;
}

const char* GXS_clntgetchar(const char* name) {
  return name && *name ? GXS_getenv(name) : nullptr;
}

const char* GXS_get_kob_lang() {
  return GXS_getenv("KOB_LANG");
}

void GXS_set_connection_properties_from_env(int32_t* count, char** settings, WChar* text) {
  static constexpr const char* kKeywords[] = {
      "MIRROR=",    "APPLICATIONINTENT=",      "MULTISUBNETFAILOVER=",
      "ENCRYPT=",   "TRUSTSERVERCERTIFICATE=", "COLUMNENCRYPTION=",
      "KOBAZUREAD="};
  auto is_keyword = [](std::string_view setting) {
    for (const char* keyword : kKeywords) {
      if (kob::starts_ignoring_case(setting, keyword)) return true;
    }
    return false;
  };
  int32_t kept = 0;
  for (int32_t i = 0; i < *count; ++i) {
    if (!is_keyword(settings[i])) {
      settings[kept++] = settings[i];
      continue;
    }
    const kob::Text joined = kob::format_wide("%U^ ^%s", text, settings[i]);
    kob::put({text, joined.size() + 1}, joined);
    std::free(settings[i]);
  }
  std::fill(settings + kept, settings + *count, nullptr);
  *count = kept;
}
