// Opening a connection: from the application's texts to a server that answers.
#include <optional>

#include "base/protocol/commands.h"
#include "base/protocol/primitives.h"
#include "base/protocol/release_record.h"
#include "base/system/codepage.h"
#include "base/system/config_lines.h"
#include "base/system/connect_string.h"
#include "base/system/environment.h"
#include "base/system/host.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"
#include "base/thread/uncancelled.h"
#include "client/connection/connection.h"
#include "client/connection/data_source_properties.h"
#include "client/connection/login.h"
#include "client/connection/name_limits.h"
#include "client/connection/no_server.h"
#include "client/connection/pool.h"
#include "client/connection/request.h"
#include "client/connection/server_thread.h"
#include "client/connection/start.h"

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
constexpr size_t kMaxText = 1023, kMaxUser = 128;

int32_t check_texts(const ConnectionTexts& texts, GX_ERROR* error) {
  if (!texts.user.starts_with(u'"') && texts.user.find(u' ') != Text::npos) {
    put(error->err_msg2, u"a user with a blank in the name stands in double quotes");
    return GXE_BAD_LOGIN_USER;
  }
  if (texts.instance.size() > kMaxText || texts.server.size() > kMaxText)
    return GXE_INVALID_PARAMETER;
  return texts.user.size() > kMaxUser ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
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

// The instance that the texts or the environment name, and its parts.
int32_t find_instance(ConnectionTexts* texts, ConnectString* parts, GX_ERROR* error) {
  if (find_ignoring_case(texts->instance, u"DSID=")) {
    if (int32_t status = resolve_data_source(texts, error)) return status;
  }
  if (texts->instance.empty()) texts->instance = variable("KOBINSTANCE");
  if (texts->instance.empty()) texts->instance = u"ovra_kob";
  const int32_t status = parse_connect_string(texts->instance, parts);
  if (status == GXE_INVALID_PATH) return status;
  if (status == GXE_SUCCESS && parts->direct) return GXE_SUCCESS;
  put(error->err_msg2,
      u"an instance looks like kob:sqlite:/data/x.db or kob:postgresql:host:database");
  return GXE_NOT_ALLOWED;
}

int32_t log_in(const ConnectionTexts& texts, const ConnectString& parts, Connection* connection,
               GX_ERROR* error) {
  if (int32_t status = keep(texts, &connection->opened_with)) return status;
  connection->database = texts.database;
  connection->server = texts.server.empty()
                           ? environment::get_non_empty("KOBSERVER").value_or(host::name())
                           : narrow(texts.server).value_or("");
  connection->instance = parts.dbms;
  Login login;
  LoginAnswer answer;
  std::optional<LoginEnvironment> environment;
  if (texts.variables) environment.emplace(*texts.variables);
  if (int32_t status = fill_login(texts, parts, connection, &login)) return status;
  if (int32_t status = start_library(parts, texts.no_server, &login, connection, &answer, error))
    return status;
  clear(error);  // a home that was tried in vain
  connection->user = answer.user;
  connection->days_to_expiry = answer.days_to_expiry;
  return GXE_SUCCESS;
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

// All that a connection needs to know before it takes requests. A driver has told it already, but
// for the limits.
int32_t get_acquainted(Connection* connection) {
  if (connection->channel()) {
    if (int32_t status = shake_hands(connection)) return status;
  }
  if (int32_t status = find_name_limits(connection)) return status;
  return connection->channel() ? tell_product_release(connection) : GXE_SUCCESS;
}

// The server had let the client in, so it was there: the session alone has ended since.
int32_t explain(int32_t status, CHANLSYS* channel, GX_ERROR* error) {
  int32_t told = 0;
  if (!channel || status == GXE_NETWORK_IO ||
      CH_write_command(channel, static_cast<int32_t>(Command::GetConnectionError)) ||
      CH_read_long(channel, &told) || told != status || CH_read_long(channel, &error->ext_error) ||
      CH_read_safe_string(channel, error->err_msg1, std::size(error->err_msg1) - 1)) {
    return status;
  }
  CH_read_safe_string(channel, error->err_msg2, std::size(error->err_msg2) - 1);
  if (status == GXE_DBMS_UNREACHABLE) error->ext_error = kCannotConnectNow;
  return status;
}

}  // namespace

int32_t open_connection(ConnectionTexts* texts, GX_ERROR* error,
                        std::unique_ptr<Connection>* connection) {
  const Uncancelled uncancelled;
  ConnectString parts;
  if (int32_t status = check_texts(*texts, error)) return status;
  if (int32_t status = find_instance(texts, &parts, error)) return status;
  complete_path(parts, texts);
  apply_settings(parts);
  if (texts->database.size() > longest_database_name(parts.dbms)) return GXE_INVALID_PARAMETER;

  if (!texts->variables && parts.dbms != "sqlite") texts->variables = login_variables(parts);
  if ((*connection = take_pooled(*texts))) return GXE_SUCCESS;
  PoolPlace place(parts.dbms);
  if (place.status()) return place.status();
  auto opened = std::make_unique<Connection>();
  if (int32_t status = log_in(*texts, parts, opened.get(), error)) return status;
  if (int32_t status = get_acquainted(opened.get()))
    return explain(status, opened->channel(), error);
  if (int32_t status = place.fill(*texts, opened.get())) return status;
  *connection = std::move(opened);
  const int32_t days = (*connection)->days_to_expiry;
  if (days < 0) return GXE_SUCCESS;
  error->ext_error = days;
  return GXE_PASSWORD_EXPIRES_SOON;
}

Connection::Connection() = default;

Connection::~Connection() {
  const Uncancelled uncancelled;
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
