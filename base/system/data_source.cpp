#include "base/system/data_source.h"

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/home.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"

namespace kob {
namespace {

constexpr size_t kLine = 16383;
constexpr const char* kList = "dsconnections.lst";

int32_t locate_list(std::string* path) {
  if (const auto folder = environment::get_non_empty("DATASOURCEDIR")) {
    *path = path::join(*folder, kList);
    return GXE_SUCCESS;
  }
  char home[512];
  if (const int32_t status = GXS_getevaC(home)) return status;
  const std::string support = path::join(home, "DatabaseSupport");
  *path = path::join(support, kList);
  if (!path::exists(*path)) *path = path::join(path::join(support, "dsconnectionslst"), kList);
  return GXE_SUCCESS;
}

bool is_name_character(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '-';
}

// The value of a line that is the entry of this name. "myprod = ..." is not the entry of "prod".
std::optional<std::string> entry_value(std::string_view line, std::string_view name) {
  line = line.substr(0, line.find(" --"));
  const size_t at = line.find(name);
  if (at == std::string_view::npos || (at > 0 && is_name_character(line[at - 1])))
    return std::nullopt;
  line.remove_prefix(at + name.size());
  if (line.empty() || std::string_view("\t =").find(line[0]) == std::string_view::npos)
    return std::nullopt;

  const size_t start = std::min(line.find_first_not_of(" \t=\""), line.size());
  const bool quoted = line.substr(0, start).find('"') != std::string_view::npos;
  line.remove_prefix(start);
  if (quoted) line = line.substr(0, line.rfind('"'));
  return std::string(trim(line));
}

std::string unescape(std::string_view value) {
  std::string text(trim(value));
  for (char escaped : std::string_view(":;=#[]\\")) {
    const char sequence[] = {'\\', escaped, '\0'};
    for (size_t at = 0; (at = text.find(sequence, at)) != std::string::npos; ++at)
      text.erase(at, 1);
  }
  return text;
}

struct Item {
  std::string key, value;
};

// Takes KEY="value" off the front of an entry. False for a value without its quotes or brackets.
bool take_item(std::string_view* entry, size_t equals, Item* item) {
  std::string_view key = entry->substr(0, equals);
  if (const size_t separator = key.find(';'); separator != std::string_view::npos)
    key.remove_prefix(separator + 1);
  key = trim(key);
  if (key.ends_with('\\')) key.remove_suffix(1);
  item->key = key;
  entry->remove_prefix(equals + 1);

  const bool list = equal_ignoring_case(key, "MACHINES");
  const size_t open = entry->find(list ? '[' : '"');
  if (open == std::string_view::npos) return false;
  const size_t close = entry->find(list ? ']' : '"', open + 1);
  if (close == std::string_view::npos) return false;
  item->value = unescape(list ? entry->substr(open, close - open + 1)
                              : entry->substr(open + 1, close - open - 1));
  entry->remove_prefix(close + 1);
  return true;
}

std::optional<std::string> from_hex(std::string_view digits) {
  auto value = [](char c) {
    return c >= '0' && c <= '9'                       ? c - '0'
           : to_lower(c) >= 'a' && to_lower(c) <= 'f' ? to_lower(c) - 'a' + 10
                                                      : -1;
  };
  if (digits.size() % 2) return std::nullopt;
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2) {
    const int high = value(digits[i]), low = value(digits[i + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    bytes.push_back(static_cast<char>(high * 16 + low));
  }
  return bytes;
}

int32_t unpack_password(std::string packed, bool hex, bool utf8, std::optional<Text>* password) {
  if (hex) {
    // The first four digits are a mark of the tool that wrote the list.
    const auto bytes =
        packed.size() < 4 ? std::nullopt : from_hex(std::string_view(packed).substr(4));
    if (!bytes) return GXE_INVALID_CONNECTION_PROPERTY;
    packed = *bytes;
  }
  auto plain = password::unpack(packed, password::kAes);
  if (!plain) return -1;
  // The newer form begins with the mark of a UTF-8 text.
  std::optional<Text> wide;
  if (!utf8) {
    wide = widen(plain->text);
  } else if (plain->text.size() >= 3) {
    wide = widen(std::string_view(plain->text).substr(3));
  }
  password::wipe(plain->text);
  if (!wide) return -1;
  *password = std::move(wide);
  return GXE_SUCCESS;
}

int32_t parse_entry(std::string_view entry, DataSource* source) {
  const std::pair<const char*, std::optional<Text> DataSource::*> plain_keys[] = {
      {"INSTANCE", &DataSource::instance},
      {"SERVER", &DataSource::server},
      {"DATABASE", &DataSource::database},
      {"USER", &DataSource::user},
      {"PROVIDER", &DataSource::provider},
      {"URL", &DataSource::url},
      {"CLUSTERNAME", &DataSource::cluster_name},
      {"MACHINES", &DataSource::machines},
      {"AUTHENTICATION_MODE", &DataSource::authentication_mode},
      {"APIKEY", &DataSource::api_key},
      {"UNENCRYPTED_PASSWORD", &DataSource::password},
  };
  bool utf8 = false;
  while (!trim(entry).empty()) {
    const size_t equals = entry.find('=');
    if (equals == std::string_view::npos) break;
    Item item;
    if (!take_item(&entry, equals, &item)) return GXE_INVALID_CONNECTION_PROPERTY;
    for (const auto& [key, field] : plain_keys) {
      if (!equal_ignoring_case(item.key, key)) continue;
      source->*field = widen(item.value);
      if (!(source->*field)) return GXE_INVALID_CONNECTION_PROPERTY;
    }
    int32_t status = GXE_SUCCESS;
    if (equal_ignoring_case(item.key, "PASSWORD")) {
      status = unpack_password(item.value, false, utf8, &source->password);
    } else if (equal_ignoring_case(item.key, "ENCRYPTED_PASSWORD_UTF8")) {
      utf8 = true;
      status = unpack_password(item.value, true, true, &source->password);
    } else if (equal_ignoring_case(item.key, "ENCRYPTED_PASSWORD") && !utf8) {
      status = unpack_password(item.value, true, false, &source->password);
    }
    password::wipe(item.value);
    if (status != GXE_SUCCESS) return status;
  }
  return GXE_SUCCESS;
}

// The values go into buffers of these sizes at every caller.
bool within_limits(const DataSource& source) {
  auto fits = [](const std::optional<Text>& value, size_t room) {
    return !value || value->size() < room;
  };
  return fits(source.server, 1024) && fits(source.instance, 1024) && fits(source.database, 512) &&
         fits(source.user, 129) && fits(source.password, 16385) && fits(source.provider, 1025) &&
         fits(source.authentication_mode, 1025) && fits(source.url, 513) &&
         fits(source.cluster_name, 513) && fits(source.machines, 513) && fits(source.api_key, 513);
}

}  // namespace

DataSource::~DataSource() {
  if (password) password::wipe(*password);
  if (api_key) password::wipe(*api_key);
}

int32_t read_data_source(TextView instance_string, DataSource* source, std::string* path) {
  const auto mark = find_ignoring_case(instance_string, u"DSID=");
  if (!mark) return GXE_INVALID_PARAMETER;
  const TextView rest = instance_string.substr(mark->offset + mark->length);
  const std::string name = narrow(rest.substr(0, rest.find(u';'))).value_or(std::string());
  if (const int32_t status = locate_list(path)) return status;

  ConfigLines lines(*path, kLine);
  if (!lines.is_open()) return GXE_EXTERNAL_FILE_NOT_FOUND;
  std::string_view line;
  while (!name.empty() && lines.next(&line)) {
    auto entry = entry_value(line, name);
    if (!entry) continue;
    if (entry->empty()) break;
    const int32_t status = parse_entry(*entry, source);
    password::wipe(*entry);
    if (status != GXE_SUCCESS) return status;
    return within_limits(*source) ? GXE_SUCCESS : GXE_INVALID_CONNECTION_PROPERTY;
  }
  return GXE_INVALID_CONNECTION_PROPERTY;
}

}  // namespace kob

int32_t GXS_GetAdmnDatabase(void*, const void* settings, const char* dbms, WChar* database) {
  if (!settings || !dbms || !database) return -1;
  const auto name = kob::environment::get("KOB_DATABASE");
  const bool fixed = strcmp(dbms, "SQLSERVER") == 0 || !name;
  const kob::Text text = fixed ? u"kob" : kob::widen(*name).value_or(u"kob");
  return kob::put({database, text.size() + 1}, text);
}

int32_t GXS_GetAdmnDatasource(void*, const void* settings, const char* dbms, char* data_source) {
  if (!settings || !dbms || !data_source) return -1;
  constexpr size_t kLongestHost = 255;  // callers count on no more
  const auto host = kob::environment::get("PGHOST");
  if (host && host->size() <= kLongestHost && kob::equal_ignoring_case(dbms, "POSTGRESQL"))
    strcpy(data_source, host->c_str());
  return *data_source ? GXE_SUCCESS : -1;
}

int32_t GXS_GetAdmnUser(void*, const void* settings, const char* dbms, WChar* user) {
  if (!settings || !dbms || !user) return -1;
  return kob::put({user, 4}, u"kob");
}
