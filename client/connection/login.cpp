#include "client/connection/login.h"

#include <pwd.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/folded_name.h"
#include "base/system/host.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"
#include "client/connection/server_texts.h"

namespace kob {

Text variable(const char* name) {
  const auto value = environment::get_non_empty(name);
  return value ? widen(*value).value_or(Text()) : Text();
}

int32_t pack_password(const Text& password, std::string* packed) {
  if (password.empty()) return GXE_SUCCESS;
  std::string text = narrow(password).value_or("");
  const auto result = password::pack(text, password::kAes);
  password::wipe(text);
  if (result) *packed = *result;
  return result ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

namespace {

// What follows the DBMS word of an instance string.
Text rest_of(const Text& instance, const ConnectString& parts) {
  const size_t word = instance.find(u':', url_prefix(instance) + parts.dbms.size());
  return word == Text::npos ? Text() : instance.substr(word + 1);
}

// A relative path means the folder in which the process is now: it may be in another one when the
// connection is opened anew, or taken from the pool. What stands in front of it then; nothing where
// the whole path has no room, or where an escape in the name of the folder would be resolved.
Text folder_of(TextView path) {
  constexpr size_t kMaxPath = 509;
  if (path.empty() || path[0] == u'/' || path[0] == u':' || path.starts_with(u"file:")) return {};
  std::error_code failed;
  const Text folder = widen(std::filesystem::current_path(failed).string()).value_or(Text());
  if (folder.empty() || folder.find(u'%') != folder.npos) return {};
  return folder.size() + path.size() < kMaxPath ? folder + u'/' : Text();
}

bool is_in_a_cloud(const std::string& dbms) {
  return dbms == "bigquery" || dbms == "redshift" || dbms == "snowflake";
}

}  // namespace

void complete_path(const ConnectString& parts, ConnectionTexts* texts) {
  if (parts.dbms != "sqlite") return;
  const Text path = rest_of(texts->instance, parts);
  if (path.empty()) {  // the file is the database
    if (texts->database.empty()) texts->database = variable("KOBDATABASE");
    texts->database.insert(0, folder_of(texts->database));
  } else {
    texts->instance.insert(texts->instance.size() - path.size(), folder_of(path));
  }
}

size_t longest_database_name(const std::string& dbms) {
  return dbms == "sqlite" || is_in_a_cloud(dbms) ? 511 : 128;
}

namespace {

// The texts with what the environment has for those that are empty.
ConnectionTexts with_defaults(const ConnectionTexts& texts, const ConnectString& parts) {
  ConnectionTexts result = texts;
  if (result.database.empty()) result.database = variable("KOBDATABASE");
  if (result.user.empty()) result.user = variable("KOBUSER");
  if (result.password.empty()) result.password = variable("KOBPASSWORD");
  // In quotes a name has its very letters, as everywhere in SQL.
  if (parts.dbms == "postgresql" && !result.user.starts_with(u'"'))
    result.user = folded(result.user);
  return result;
}

int32_t pack_for_server(const ConnectString& parts, const Place& place,
                        const ConnectionTexts& texts, std::string* packed) {
  constexpr size_t kMaxPassword = 256;
  Text password = password_text(parts, place, texts);
  const bool is_too_long = password.size() > kMaxPassword && !is_in_a_cloud(parts.dbms);
  int32_t status = is_too_long ? GXE_PASSWORD_TOO_LONG : GXE_SUCCESS;
  if (!status) status = pack_password(password, packed);
  password::wipe(password);
  return status;
}

// SQL Server logs whoever says DOMAIN\\user in as the user of the process: it has to be the one who
// is named. The domain is that of the machine, which nobody here knows better.
bool is_process_user(const Text& login) {
  char buffer[4096];
  passwd entry{}, *found = nullptr;
  if (getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found) || !found) return true;
  Text name = login.substr(login.find(u'\\') + 1);
  if (login.starts_with(u'"') && name.ends_with(u'"')) name.pop_back();
  return equal_ignoring_case(name, widen(found->pw_name).value_or(Text()));
}

}  // namespace

int32_t fill_login(const ConnectionTexts& given, const ConnectString& parts, Connection* connection,
                   Login* login) {
  constexpr size_t kMaxService = 512, kMaxOwner = 128;
  const Place place = split_place(parts, given.database);
  if (place.service.size() > kMaxService || place.owner.size() > kMaxOwner)
    return GXE_INVALID_PARAMETER;
  const ConnectionTexts texts = with_defaults(given, parts);
  if (parts.dbms == "sqlserver" && texts.user.find(u'\\') != Text::npos &&
      !is_process_user(texts.user)) {
    return GXE_BAD_LOGIN_USER;
  }
  if (int32_t status = pack_for_server(parts, place, texts, &connection->packed_password))
    return status;
  // For PostgreSQL it is the database, and is sent as both.
  const Text& owner = place.owner.empty() ? connection->owner : place.owner;
  login->owner = owner;
  if (parts.dbms != "postgresql") connection->owner = owner;
  const Text& server = place.server.empty() ? place.host : place.server;
  if (!server.empty()) connection->server = narrow(server).value_or("");
  login->host = host::name();
  login->instance = parts.dbms;
  login->user = texts.user;
  login->packed_password = connection->packed_password;
  login->release = parts.release;
  login->database = database_text(parts, place, texts);
  // For SQLite all that follows the word is the path, whatever characters it holds.
  const Text path = parts.dbms == "sqlite" ? rest_of(given.instance, parts) : Text();
  if (!path.empty()) login->database = path;
  return GXE_SUCCESS;
}

}  // namespace kob
