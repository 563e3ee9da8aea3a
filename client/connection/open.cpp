// Opening a connection: from the application's texts to a server that answers.
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "client/base/system/codepage.h"
#include "client/base/system/config_lines.h"
#include "client/base/system/connect_string.h"
#include "client/base/system/environment.h"
#include "client/base/system/format.h"
#include "client/base/system/home.h"
#include "client/base/system/password.h"
#include "client/base/system/path.h"
#include "client/base/system/wide_string.h"
#include "client/connection/connection.h"
#include "client/connection/data_source_properties.h"
#include "client/connection/install_home.h"
#include "client/connection/name_limits.h"
#include "client/connection/no_server.h"
#include "client/connection/pool.h"
#include "client/connection/request.h"
#include "client/connection/server_texts.h"
#include "client/protocol/commands.h"
#include "client/protocol/primitives.h"
#include "client/protocol/release_record.h"

namespace kob {

ConnectionTexts::~ConnectionTexts() {
  password::wipe(password);
  password::wipe(instance);
  if (variables) password::wipe(*variables);
}

OpenedWith::~OpenedWith() {
  password::wipe(packed_password);
  password::wipe(instance);
  if (variables) password::wipe(*variables);
}

int32_t OpenedWith::get(ConnectionTexts* texts) const {
  texts->server = server;
  texts->instance = instance;
  texts->database = database;
  texts->user = user;
  texts->no_server = no_server;
  texts->variables = variables;
  if (packed_password.empty()) return GXE_SUCCESS;
  auto password = password::unpack(packed_password, password::kAes);
  if (!password) return GXE_FAILED;
  texts->password = widen(password->text).value_or(Text());
  password::wipe(password->text);
  return GXE_SUCCESS;
}

namespace {

constexpr const WChar* kProductRelease = u"13.7.0.1901";
constexpr size_t kMaxText = 1023, kMaxUser = 128, kMaxPath = 509;

std::string host_name() {
  char name[256] = "";
  gethostname(name, sizeof name - 1);
  return name;
}

Text variable(const char* name) {
  const auto value = environment::get_non_empty(name);
  return value ? widen(*value).value_or(Text()) : Text();
}

int32_t check_texts(const ConnectionTexts& texts, GX_ERROR* error) {
  if (!texts.user.starts_with(u'"') && texts.user.find(u' ') != Text::npos) {
    put(error->err_msg2, u"a user with a blank in the name stands in double quotes");
    return GXE_BAD_LOGIN_USER;
  }
  if (texts.instance.size() > kMaxText || texts.server.size() > kMaxText)
    return GXE_INVALID_PARAMETER;
  return texts.user.size() > kMaxUser ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// What follows the DBMS word of an instance string.
Text rest_of(const Text& instance, const ConnectString& parts) {
  const size_t word = instance.find(u':', url_prefix(instance) + parts.dbms.size());
  return word == Text::npos ? Text() : instance.substr(word + 1);
}

// A relative path means the folder in which the process is now: it may be in another one when the
// connection is opened anew, or taken from the pool. What stands in front of it then; nothing where
// the whole path has no room, or where an escape in the name of the folder would be resolved.
Text folder_of(TextView path) {
  if (path.empty() || path[0] == u'/' || path[0] == u':' || path.starts_with(u"file:")) return {};
  std::error_code failed;
  const Text folder = widen(std::filesystem::current_path(failed).string()).value_or(Text());
  if (folder.empty() || folder.find(u'%') != folder.npos) return {};
  return folder.size() + path.size() < kMaxPath ? folder + u'/' : Text();
}

// Without a path behind its word the file is the database.
void complete_path(const ConnectString& parts, ConnectionTexts* texts) {
  if (parts.dbms != "sqlite") return;
  const Text path = rest_of(texts->instance, parts);
  if (path.empty()) {
    if (texts->database.empty()) texts->database = variable("KOBDATABASE");
    texts->database.insert(0, folder_of(texts->database));
  } else {
    texts->instance.insert(texts->instance.size() - path.size(), folder_of(path));
  }
}

bool has_long_database_names(const std::string& dbms) {
  return dbms == "sqlite" || dbms == "bigquery" || dbms == "redshift" || dbms == "snowflake";
}

// The clients of these DBMSs read it there.
bool finds_database_in_environment(const std::string& dbms) {
  return dbms == "informix" || dbms == "netezza" || dbms == "teradata" || dbms == "db2" ||
         dbms == "db2zos" || dbms == "hana";
}

// The texts with what the environment has for those that are empty.
ConnectionTexts with_defaults(const ConnectionTexts& texts, const ConnectString& parts) {
  ConnectionTexts result = texts;
  if (result.database.empty()) result.database = variable("KOBDATABASE");
  if (result.user.empty()) result.user = variable("KOBUSER");
  if (result.password.empty()) result.password = variable("KOBPASSWORD");
  // In quotes a name has its very letters, as everywhere in SQL.
  if (parts.dbms == "postgresql" && !result.user.starts_with(u'"'))
    result.user = lower(result.user);
  return result;
}

int32_t pack_password(const Text& password, std::string* packed) {
  if (password.empty()) return GXE_SUCCESS;
  std::string text = narrow(password).value_or("");
  const auto result = password::pack(text, password::kAes);
  password::wipe(text);
  if (result) *packed = *result;
  return result ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

int32_t keep(const ConnectionTexts& texts, std::unique_ptr<OpenedWith>* kept) {
  auto made = std::make_unique<OpenedWith>();
  made->server = texts.server;
  made->instance = texts.instance;
  made->database = texts.database;
  made->user = texts.user;
  made->no_server = texts.no_server;
  made->variables = texts.variables;
  *kept = std::move(made);
  return pack_password(texts.password, &(*kept)->packed_password);
}

int32_t pack_for_server(const ConnectString& parts, const Place& place,
                        const ConnectionTexts& texts, Connection* connection) {
  constexpr size_t kMaxPassword = 256;
  const bool unlimited = has_long_database_names(parts.dbms) && parts.dbms != "sqlite";
  Text password = password_text(parts, place, texts);
  int32_t status =
      password.size() > kMaxPassword && !unlimited ? GXE_PASSWORD_TOO_LONG : GXE_SUCCESS;
  if (!status) status = pack_password(password, &connection->packed_password);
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

// What the library is told of the user and the place to connect to.
int32_t fill_login(const ConnectionTexts& given, const ConnectString& parts, Connection* connection,
                   Login* login) {
  constexpr size_t kMaxService = 512;
  const Place place = split_place(parts, given.database);
  if (place.service.size() > kMaxService || place.owner.size() > kMaxUser)
    return GXE_INVALID_PARAMETER;
  const ConnectionTexts texts = with_defaults(given, parts);
  if (parts.dbms == "sqlserver" && texts.user.find(u'\\') != Text::npos &&
      !is_process_user(texts.user)) {
    return GXE_BAD_LOGIN_USER;
  }
  if (int32_t status = pack_for_server(parts, place, texts, connection)) return status;
  // For PostgreSQL it is the database, and is sent as both.
  const Text& owner = place.owner.empty() ? connection->owner : place.owner;
  login->owner = owner;
  if (parts.dbms != "postgresql") connection->owner = owner;
  const Text& server = place.server.empty() ? place.host : place.server;
  if (!server.empty()) connection->server = narrow(server).value_or("");
  login->host = host_name();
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

// What the intercept file says of the channel. Null for all but files.
const WChar* channel_label(const ConnectString& parts, const Text& database, Text* label) {
  if (parts.dbms != "sqlite") return nullptr;
  Text path = database;
  if (path.find(u'%') != path.npos) GXS_url_unescape(path.data());
  *label = format_wide("\tSQLite Database Path %U", path.c_str());
  return label->c_str();
}

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};

// The driver tells at once what a server tells in its hand-shake.
int32_t start_driver(const Login& login, Connection* connection, LoginAnswer* answer,
                     GX_ERROR* error) {
  const auto told = std::make_unique<DriverAnswer>();
  const int32_t status = NoServerDriver::open(login, told.get(), &connection->driver);
  *error = told->error;
  if (!connection->driver) return status;
  connection->release = told->release;
  connection->instance_release = told->instance_release;
  connection->dbms_id = dbms_from_description(view(told->release.desc));
  connection->max_blob_size = told->max_blob_size;
  connection->pool_size = told->pool_size;
  connection->has_engine_tables = told->has_engine_tables != 0;
  connection->naming_rules = NamingRules::from(told->naming_options, view(told->separators));
  answer->user = login.user;
  if (status) answer->days_to_expiry = told->days_to_expiry;
  return GXE_SUCCESS;
}

int32_t start_server(const ConnectString& parts, const Login& login, Connection* connection,
                     LoginAnswer* answer, GX_ERROR* error) {
  Text label;
  connection->channel_ =
      std::shared_ptr<CHANLSYS>(CH_create(CH_KIND_IN_PROCESS, 0, nullptr, kClientSide,
                                          channel_label(parts, login.database, &label), nullptr),
                                DestroyChannel());
  if (!connection->channel_) return GXE_OUT_OF_MEMORY;
  return ServerThread::start(login, connection->channel_, answer, error,
                             &connection->server_thread);
}

// SQL Server has two server libraries, for different drivers: which of them comes first is set for
// servers in Azure and for others. Everything else has one.
std::vector<std::string> libraries_for(const ConnectString& parts, bool no_server,
                                       const Text& database) {
  if (parts.dbms != "sqlserver" || no_server) return {parts.dbms};
  const char* variable = is_in_azure(database) ? "KOBSQLAZUREDRIVER" : "KOBSQLSERVERDRIVER";
  if (equal_ignoring_case(environment::get(variable).value_or(""), "OLEDB"))
    return {"sqlserver", "mssqlserver"};
  return {"mssqlserver", "sqlserver"};
}

// Starts a library of one home. A home without it gives GXE_DBMS_CLIENT_NOT_LOADED.
int32_t start(const InstallHome& home, const std::string& library, const ConnectString& parts,
              bool no_server, Login* login, Connection* connection, LoginAnswer* answer,
              GX_ERROR* error) {
  if (!path::is_folder(home.path)) return GXE_INVALID_PATH;
  login->home = home.path;
  login->library = server_library(home.path, library, home.is_bin, no_server);
  if (login->library.empty()) return GXE_NOT_IMPLEMENTED;
  if (!path::exists(login->library)) {
    add_reason(error, login->library + " does not exist");
    return GXE_DBMS_CLIENT_NOT_LOADED;
  }
  tell_home(home.path);
  Etc_dbinit_set(home.path.c_str(), login->instance.c_str(), 0);
  if (finds_database_in_environment(parts.dbms) && !login->database.empty())
    environment::set("KOB_DATABASE", narrow(login->database).value_or(""));
  return no_server ? start_driver(*login, connection, answer, error)
                   : start_server(parts, *login, connection, answer, error);
}

int32_t start(const InstallHome& home, const ConnectString& parts, bool no_server, Login* login,
              Connection* connection, LoginAnswer* answer, GX_ERROR* error) {
  int32_t status = GXE_SUCCESS;
  for (const std::string& library : libraries_for(parts, no_server, login->database)) {
    status = start(home, library, parts, no_server, login, connection, answer, error);
    if (status != GXE_WRONG_SQL_SERVER_DRIVER) break;
  }
  return status;
}

// The home is sought where the library lies, then where the environment says; the other way round
// when the instance string itself names a home.
int32_t start_in_some_home(const ConnectString& parts, bool no_server, Login* login,
                           Connection* connection, LoginAnswer* answer, GX_ERROR* error) {
  const bool named = std::ranges::any_of(parts.settings, [](const std::string& setting) {
    return setting.find("DUZEDAR") != std::string::npos;
  });
  InstallHome of_environment;
  const int32_t no_home = home_of_environment(&of_environment);
  int32_t status = GXE_DBMS_CLIENT_NOT_LOADED;
  if (!named) {
    status = start(home_of_library(), parts, no_server, login, connection, answer, error);
    if (status != GXE_DBMS_CLIENT_NOT_LOADED && status != GXE_INVALID_HOME &&
        status != GXE_INVALID_PATH) {
      return status;
    }
    if (no_home) return status;
  }
  if (no_home) return no_home;
  GX_ERROR last{};
  status = start(of_environment, parts, no_server, login, connection, answer, &last);
  // What the first home lacks is a reason only when this one lacks it, too.
  if (status == GXE_DBMS_CLIENT_NOT_LOADED)
    add_reason(error, narrow(view(last.err_msg2)).value_or(""));
  else
    *error = last;
  return status;
}

// What server and client tell each other first. Everything after this depends on it.
int32_t shake_hands(Connection* connection) {
  CHANLSYS* channel = connection->channel();
  if (int32_t status = CH_read_release_83(channel, &connection->release)) {
    std::fprintf(stderr, "Error Reading Release Info %d\n", status);
    return GXE_NETWORK_IO;
  }
  CH_set_release(channel, connection->release.release);
  CH_set_client_or_server(channel, kClientSide);
  static GXS_cpgcnv code_page;
  if (int32_t status = CH_set_converter(channel, &code_page, GXS_ucnv_open, GXS_ucnv_close,
                                        GXS_ucnv_fromWChars, GXS_ucnv_toWChars)) {
    std::fprintf(stderr, "Error opening codepage converter %d\n", status);
    return status;
  }
  const std::pair<int32_t*, const char*> limits[] = {{&connection->max_blob_size, "max_blob_size"},
                                                     {&connection->pool_size, "pool_size"}};
  for (const auto& [limit, name] : limits) {
    if (int32_t status = CH_read_long(channel, limit)) {
      std::fprintf(stderr, "Error Reading %s %d\n", name, status);
      return GXE_NETWORK_IO;
    }
  }
  constexpr int32_t kFirstToldRelease = 81200;
  if (connection->release.release >= kFirstToldRelease &&
      (CH_write_command(channel, static_cast<int32_t>(Command::TellServerClientRelease)) ||
       CH_write_long(channel, kOurClient))) {
    return GXE_NETWORK_IO;
  }
  int32_t status = 0;
  if (CH_write_command(channel, static_cast<int32_t>(Command::ConnectionGetInstanceRelease)) ||
      read_status(channel, &status) ||
      (status == GXE_SUCCESS && CH_read_release(channel, &connection->instance_release))) {
    return GXE_NETWORK_IO;
  }
  connection->dbms_id = dbms_from_description(view(connection->release.desc));
  CH_set_dbms_id(channel, connection->dbms_id);
  return GXE_SUCCESS;
}

// The server need not answer this.
int32_t tell_product_release(Connection* connection) {
  constexpr int32_t kFirstRelease = 92000;
  CHANLSYS* channel = connection->channel();
  if (connection->release.release < kFirstRelease) return GXE_SUCCESS;
  return CH_write_command(channel, static_cast<int32_t>(Command::SetConnectionProperty)) ||
                 CH_write_dynamic_string(channel, u"GX_CLIENT_RELEASE") ||
                 CH_write_dynamic_string(channel, kProductRelease)
             ? GXE_NETWORK_IO
             : GXE_SUCCESS;
}

}  // namespace

int32_t open_connection(ConnectionTexts* texts, GX_ERROR* error,
                        std::unique_ptr<Connection>* connection) {
  if (int32_t status = check_texts(*texts, error)) return status;
  if (find_ignoring_case(texts->instance, u"DSID=")) {
    if (int32_t status = resolve_data_source(texts, error)) return status;
  }
  if (texts->instance.empty()) texts->instance = variable("KOBINSTANCE");
  if (texts->instance.empty()) texts->instance = u"ovra_kob";

  ConnectString parts;
  const int32_t parsed = parse_connect_string(texts->instance, &parts);
  if (parsed == GXE_INVALID_PATH) return parsed;
  if (parsed || !parts.direct) {
    put(error->err_msg2,
        u"an instance looks like kob:sqlite:/data/x.db or kob:postgresql:host:database");
    return GXE_NOT_ALLOWED;
  }
  complete_path(parts, texts);
  apply_settings(parts);
  const size_t max_database = has_long_database_names(parts.dbms) ? 511 : 128;
  if (texts->database.size() > max_database) return GXE_INVALID_PARAMETER;

  if (!texts->variables && parts.dbms != "sqlite") texts->variables = login_variables(parts);
  if ((*connection = take_pooled(*texts))) return GXE_SUCCESS;
  auto opened = std::make_unique<Connection>();
  if (int32_t status = keep(*texts, &opened->opened_with)) return status;
  opened->database = texts->database;
  opened->server = texts->server.empty()
                       ? environment::get_non_empty("KOBSERVER").value_or(host_name())
                       : narrow(texts->server).value_or("");
  opened->instance = parts.dbms;
  Login login;
  LoginAnswer answer;
  {
    std::optional<LoginEnvironment> environment;
    if (texts->variables) environment.emplace(*texts->variables);
    if (int32_t status = fill_login(*texts, parts, opened.get(), &login)) return status;
    if (int32_t status =
            start_in_some_home(parts, texts->no_server, &login, opened.get(), &answer, error))
      return status;
  }
  clear(error);  // a home that was tried in vain
  opened->user = answer.user;
  opened->days_to_expiry = answer.days_to_expiry;

  if (opened->channel()) {
    if (int32_t status = shake_hands(opened.get())) return status;
  }
  if (int32_t status = find_name_limits(opened.get())) return status;
  if (opened->channel()) {
    if (int32_t status = tell_product_release(opened.get())) return status;
  }
  if (int32_t status = add_to_pool(*texts, opened.get())) return status;
  *connection = std::move(opened);
  if (answer.days_to_expiry < 0) return GXE_SUCCESS;
  error->ext_error = answer.days_to_expiry;
  return GXE_PASSWORD_EXPIRES_SOON;
}

Connection::Connection() = default;

Connection::~Connection() {
  leave_pool(this);
  if (connection_hooks.end_streams) connection_hooks.end_streams(this);
  if (channel_) {
    if (!channel_lost) CH_write_command(channel(), static_cast<int32_t>(Command::Shutdown));
    close_link(channel());
  }
  server_thread.reset();  // waits for its end: its files are free then
  password::wipe(packed_password);
}

}  // namespace kob
