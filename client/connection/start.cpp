#include "client/connection/start.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/home.h"
#include "base/system/path.h"
#include "base/system/wide_string.h"
#include "client/connection/install_home.h"
#include "client/connection/no_server.h"
#include "client/connection/server_texts.h"

namespace kob {
namespace {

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

// The clients of these DBMSs read it there.
bool finds_database_in_environment(const std::string& dbms) {
  return dbms == "informix" || dbms == "netezza" || dbms == "teradata" || dbms == "db2" ||
         dbms == "db2zos" || dbms == "hana";
}

class Start {
 public:
  Start(const ConnectString& parts, bool no_server, Login& login, Connection& connection,
        LoginAnswer& answer)
      : parts_(parts),
        no_server_(no_server),
        login_(login),
        connection_(connection),
        answer_(answer) {}

  // The home is sought where the library lies, then where the environment says; the other way round
  // when the instance string itself names a home.
  int32_t in_some_home(GX_ERROR* error) {
    const bool named = std::ranges::any_of(parts_.settings, [](const std::string& setting) {
      return setting.find("DUZEDAR") != std::string::npos;
    });
    InstallHome of_environment;
    const int32_t no_home = home_of_environment(&of_environment);
    int32_t status = GXE_DBMS_CLIENT_NOT_LOADED;
    if (!named) {
      status = in(home_of_library(), error);
      if (status != GXE_DBMS_CLIENT_NOT_LOADED && status != GXE_INVALID_HOME &&
          status != GXE_INVALID_PATH) {
        return status;
      }
      if (no_home) return status;
    }
    if (no_home) return no_home;
    GX_ERROR last{};
    status = in(of_environment, &last);
    // What the first home lacks is a reason only when this one lacks it, too.
    if (status == GXE_DBMS_CLIENT_NOT_LOADED)
      add_reason(error, narrow(view(last.err_msg2)).value_or(""));
    else
      *error = last;
    return status;
  }

 private:
  int32_t in(const InstallHome& home, GX_ERROR* error) {
    int32_t status = GXE_SUCCESS;
    for (const std::string& library : libraries()) {
      status = library_in(home, library, error);
      if (status != GXE_WRONG_SQL_SERVER_DRIVER) break;
    }
    return status;
  }

  // SQL Server has two server libraries, for different drivers: which of them comes first is set
  // for servers in Azure and for others. Everything else has one.
  std::vector<std::string> libraries() const {
    if (parts_.dbms != "sqlserver" || no_server_) return {parts_.dbms};
    const char* variable =
        is_in_azure(login_.database) ? "KOBSQLAZUREDRIVER" : "KOBSQLSERVERDRIVER";
    if (equal_ignoring_case(environment::get(variable).value_or(""), "OLEDB"))
      return {"sqlserver", "mssqlserver"};
    return {"mssqlserver", "sqlserver"};
  }

  // A home without it gives GXE_DBMS_CLIENT_NOT_LOADED.
  int32_t library_in(const InstallHome& home, const std::string& library, GX_ERROR* error) {
    if (!path::is_folder(home.path)) return GXE_INVALID_PATH;
    login_.home = home.path;
    login_.library = server_library(home.path, library, home.is_bin, no_server_);
    if (login_.library.empty()) return GXE_NOT_IMPLEMENTED;
    if (!path::exists(login_.library)) {
      // The text of the status asks for a client, which would be of no use.
      if (parts_.dbms != "sqlite" && parts_.dbms != "postgresql")
        put(error->err_msg1, u"Only SQLite and PostgreSQL are served, and no other database");
      add_reason(error, login_.library + " does not exist");
      return GXE_DBMS_CLIENT_NOT_LOADED;
    }
    tell_home(home.path);
    Etc_dbinit_set(home.path.c_str(), login_.instance.c_str(), 0);
    if (finds_database_in_environment(parts_.dbms) && !login_.database.empty())
      environment::set("KOB_DATABASE", narrow(login_.database).value_or(""));
    return no_server_ ? driver(error) : server(error);
  }

  // The driver tells at once what a server tells in its hand-shake.
  int32_t driver(GX_ERROR* error) {
    const auto told = std::make_unique<DriverAnswer>();
    const int32_t status = NoServerDriver::open(login_, told.get(), &connection_.driver);
    *error = told->error;
    if (!connection_.driver) return status;
    connection_.release = told->release;
    connection_.instance_release = told->instance_release;
    connection_.dbms_id = dbms_from_description(view(told->release.desc));
    connection_.max_blob_size = told->max_blob_size;
    connection_.pool_size = told->pool_size;
    connection_.has_engine_tables = told->has_engine_tables != 0;
    connection_.naming_rules = NamingRules::from(told->naming_options, view(told->separators));
    answer_.user = login_.user;
    if (status) answer_.days_to_expiry = told->days_to_expiry;
    return GXE_SUCCESS;
  }

  int32_t server(GX_ERROR* error) {
    Text label;
    connection_.channel_ = std::shared_ptr<CHANLSYS>(
        CH_create(CH_KIND_IN_PROCESS, 0, nullptr, kClientSide,
                  channel_label(parts_, login_.database, &label), nullptr),
        DestroyChannel());
    if (!connection_.channel_) return GXE_OUT_OF_MEMORY;
    return ServerThread::start(login_, connection_.channel_, &answer_, error,
                               &connection_.server_thread);
  }

  const ConnectString& parts_;
  const bool no_server_;
  Login& login_;
  Connection& connection_;
  LoginAnswer& answer_;
};

}  // namespace

int32_t start_library(const ConnectString& parts, bool no_server, Login* login,
                      Connection* connection, LoginAnswer* answer, GX_ERROR* error) {
  return Start(parts, no_server, *login, *connection, *answer).in_some_home(error);
}

}  // namespace kob
