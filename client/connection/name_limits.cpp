#include "client/connection/name_limits.h"

#include "base/protocol/commands.h"
#include "base/protocol/primitives.h"
#include "base/protocol/releases.h"
#include "base/system/config_lines.h"
#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "client/connection/no_server.h"

namespace kob {
namespace {

constexpr int16_t kShortNames = 31;

struct Facts {
  bool has_engine_tables = true;
  int32_t instance_release = 0;
  int32_t dbms_id = 0;
  int64_t dbms_properties = 0;
};

int32_t command(CHANLSYS* channel, Command code) {
  return CH_write_command(channel, static_cast<int32_t>(code));
}

int32_t ask_driver(const Connection& connection, Facts* facts) {
  facts->has_engine_tables = connection.has_engine_tables;
  facts->instance_release = connection.instance_release.release;
  return connection.driver->get_dbms_info(&facts->dbms_id, &facts->dbms_properties);
}

int32_t ask(Connection* connection, Facts* facts) {
  constexpr int32_t kFirstThatKnows = 94001;
  CHANLSYS* channel = connection->channel();
  int32_t status = 0, answer = 1;
  if (connection->release.release >= kFirstThatKnows) {
    if (command(channel, Command::ConnectionIsMVL) || CH_write_long(channel, 1) ||
        read_status(channel, &status) || (!status && CH_read_long(channel, &answer))) {
      return GXE_NETWORK_IO;
    }
    if (status) return status;
  }
  facts->has_engine_tables = answer != 0;
  facts->instance_release = connection->instance_release.release;
  if (command(channel, Command::GetDbmsInfo) || read_status(channel, &status))
    return GXE_NETWORK_IO;
  if (status) return status;
  return CH_read_long(channel, &facts->dbms_id) || CH_read_int64(channel, &facts->dbms_properties)
             ? GXE_NETWORK_IO
             : GXE_SUCCESS;
}

// An administrator may use any name of a database. Only asked when it counts: servers before 92000
// don't know the question.
int32_t ask_is_admin(Connection* connection, bool* is_admin) {
  constexpr int32_t kFirstThatKnows = 92000;
  *is_admin =
      connection->driver != nullptr;  // a driver can't tell, and the name may be a long path
  if (!connection->channel() || connection->release.release < kFirstThatKnows) return GXE_SUCCESS;
  int32_t answer = 0;
  if (command(connection->channel(), Command::IsConnectionAdmin) ||
      CH_read_long(connection->channel(), &answer)) {
    return GXE_NETWORK_IO;
  }
  *is_admin = answer != 0;
  return GXE_SUCCESS;
}

// Long names are on, unless a variable or the age of the engine's tables says otherwise.
bool long_names(const char* variable, int32_t first_release, const Facts& facts) {
  if (facts.has_engine_tables && facts.instance_release < first_release) return false;
  const std::string setting = environment::get(variable).value_or("");
  for (const char* off : {"FALSE", "F", "0"}) {
    if (equal_ignoring_case(setting, off)) return false;
  }
  return true;
}

int16_t dbms_limit(const Facts& facts, bool of_columns) {
  constexpr int64_t kLongOracleNames = 0x40000000;
  switch (facts.dbms_id) {
    case kOracle:
      return !of_columns || (facts.dbms_properties & kLongOracleNames) ? 128 : 30;
    case kPostgresql:
      return 63;
    case kDb2Zos:
      return 30;
    case kHana:
      return 127;
    case kSnowflake:
      return of_columns ? 128 : 255;
    default:
      return 128;
  }
}

Connection::NameLimit limit(const Facts& facts, const char* variable, int32_t first_release,
                            bool of_columns) {
  const int16_t dbms = dbms_limit(facts, of_columns);
  if (long_names(variable, first_release, facts)) return {dbms, dbms};
  const bool thirty = facts.dbms_id == kOracle || facts.dbms_id == kDb2Zos;
  return {dbms, thirty ? int16_t{30} : kShortNames};
}

}  // namespace

int32_t find_name_limits(Connection* connection) {
  Facts facts;
  if (int32_t status =
          connection->driver ? ask_driver(*connection, &facts) : ask(connection, &facts)) {
    return status;
  }
  connection->has_engine_tables = facts.has_engine_tables;
  connection->column_names = limit(facts, "KOBLONGCOLNAMES", kLongNames, true);
  connection->user_names = limit(facts, "KOBLONGUSERNAMES", 109455, false);
  connection->database_names = limit(facts, "KOBLONGDATABASENAMES", 109455, false);
  const auto too_long = [](const Text& name, const Connection::NameLimit& allowed) {
    return name.size() > static_cast<size_t>(allowed.allowed);
  };
  if (too_long(connection->user, connection->user_names)) return GXE_LONG_NAMES_UNSUPPORTED;
  if (!too_long(connection->database, connection->database_names)) return GXE_SUCCESS;
  bool is_admin = false;
  if (int32_t status = ask_is_admin(connection, &is_admin)) return status;
  return is_admin ? GXE_SUCCESS : GXE_LONG_NAMES_UNSUPPORTED;
}

}  // namespace kob
