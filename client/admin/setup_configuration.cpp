// Whether a database is ready for a set-up, and whether its engine's tables may be upgraded:
// functions of include/kob/setup.h.
#include <tuple>

#include "base/system/dbms.h"
#include "base/system/format.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/admin/info_message.h"
#include "client/admin/raster_library.h"
#include "client/admin/setup_privileges.h"
#include "client/admin/type_libraries.h"
#include "kob/connection_names.h"
#include "kob/connection_user.h"
#include "kob/database.h"
#include "kob/instance.h"
#include "kob/setup.h"

namespace kob {
namespace {

// --- Is the database ready? ---

// The answer of the connection may date from before the set-up.
int32_t has_engine_tables(Request& r, bool* answer) {
  constexpr int32_t kFirstThatKnows = 94001;
  int32_t found = 1;
  if (!r.needs(kFirstThatKnows))
    if (int32_t status = r.call(Command::ConnectionIsMVL, 1, out(&found))) return status;
  *answer = r.connection().has_engine_tables = found != 0;
  return GXE_SUCCESS;
}

void add_advice(const Text& advice, Text* message) {
  *message =
      message->empty() ? advice : format_wide("1. %U \n 2. %U ", message->c_str(), advice.c_str());
}

// Workflows run out of cursors with Oracle's default. A question that fails gives advice, too.
int32_t check_open_cursors(Request& r, int32_t* state, Text* message) {
  bool is_set_up = false;
  if (int32_t status = has_engine_tables(r, &is_set_up)) return status;
  if (!is_set_up) return GXE_SUCCESS;
  Text administrator;
  if (int32_t status = ask_name(r, GX_connection_get_kobdba_nameW, &administrator)) return status;
  int64_t limit = 0;
  const int32_t status =
      ask_number(r,
                 u"SELECT NUM_PROP_VALUE FROM " + as_identifier(NamePart(administrator), kOracle) +
                     u".SERVER_CONFIG WHERE PROP_NAME = 'OPEN_CURSORS' AND "
                     u"NUM_PROP_VALUE > 300",
                 &limit);
  if (is_no_answer(status)) return status;
  if (!status && limit) return GXE_SUCCESS;
  *state = 1;
  add_advice(
      u"The value of the Oracle parameter OPEN_CURSORS is set to its default value, or is not "
      u"updated in the mapvault. This can cause an artificial cursor starvation scenario in "
      u"certain workflows. Please ensure that the Oracle parameter OPEN_CURSORS is set to a "
      u"sufficiently high value, and update the OPEN_CURSORS setting in the mapvault as specified "
      u"in Pelmar help.\n",
      message);
  return GXE_SUCCESS;
}

bool is_for_pixgrid(int32_t option) {
  return option == GX_SETUP_INSTALL_PIXGRID || option == GX_SETUP_UPGRADE_PIXGRID;
}

int32_t check_configuration(Request& r, const DbmsInfo& dbms, int32_t option, int32_t* state,
                            Text* message) {
  const bool wants_postgis = option >= GX_SETUP_CREATE_POSTGIS;
  if (wants_postgis && dbms.id != kPostgresql) return GXE_NULL_POINTER;
  *state = 0;
  switch (dbms.id) {
    case kInformix:
    case kDb2:
    case kDb2Zos:
    case kHana:
      return GXE_SUCCESS;
    case kOracle: {
      if (is_for_pixgrid(option)) return GXE_SUCCESS;
      const int32_t status = check_oracle_library(r, dbms, state, message);
      return status ? status : check_open_cursors(r, state, message);
    }
    case kSqlServer: {
      Text database;
      if (int32_t status = ask_name(r, GX_connection_get_admin_databaseW, &database)) return status;
      if (is_kob(database) || !is_for_pixgrid(option)) return GXE_SUCCESS;
      const RasterLibrary library = check_raster_library(r, message);
      if (!library.is_usable) *state = -1;
      return library.status;
    }
    case kPostgresql:
      return check_postgresql_types(r, dbms, option, wants_postgis, state, message);
    default:
      return GXE_NOT_IMPLEMENTED;
  }
}

int32_t check_configuration(GX_CONNECTION* handle, int32_t option, int32_t* state, WChar** place) {
  return request_with_message(handle, place, [&](Request& r, Text* message) {
    if (!state) return GXE_NULL_POINTER;
    *state = -1;
    const bool is_known = (option >= GX_SETUP_CREATE && option <= GX_SETUP_UPGRADE_PIXGRID) ||
                          option == GX_SETUP_CREATE_POSTGIS || option == GX_SETUP_UPGRADE_POSTGIS;
    if (!is_known) return GXE_INVALID_PARAMETER;
    DbmsInfo dbms;
    int32_t status = get_dbms(r, &dbms);
    if (!status) status = check_configuration(r, dbms, option, state, message);
    if (status) *state = -1;
    return status;
  });
}

// --- May the user upgrade? ---

int32_t may_upgrade_sql_server(Request& r, bool* answer, Text* message) {
  Text database, administrator;
  if (int32_t status = ask_name(r, GX_connection_get_admin_databaseW, &database)) return status;
  if (int32_t status = ask_name(r, GX_connection_get_kobdba_nameW, &administrator)) return status;
  int64_t is_member = 0, count = 0;
  if (int32_t status = ask_number(r, u"SELECT IS_SRVROLEMEMBER('sysadmin')", &is_member))
    return status;
  if (!is_member && is_kob(database) && is_kob(administrator))
    if (int32_t status = count_administered_databases(r, &count)) return status;
  if (count > 1) {
    *message = u" User must be sa or sysadmin to upgrade a mapvault.";
    return GXE_SUCCESS;
  }
  if (!is_member)
    if (int32_t status = ask_number(r, u"SELECT IS_MEMBER('db_owner')", &is_member)) return status;
  *answer = is_member != 0;
  if (!*answer) *message = u"User must be dbo or db owner to upgrade a mapvault.";
  return GXE_SUCCESS;
}

int32_t may_upgrade(Request& r, const DbmsInfo& dbms, bool* answer, Text* message) {
  int32_t state = 0;
  switch (dbms.id) {
    case kSqlServer:
      return may_upgrade_sql_server(r, answer, message);
    case kPostgresql: {
      int32_t status = check_administrator(r, message);
      if (!status)
        status = check_postgresql_types(r, dbms, GX_SETUP_UPGRADE, false, &state, message);
      *answer = !status && (state == 0 || state == 1);
      return status;
    }
    case kOracle:
    case kInformix:
    case kDb2:
    case kDb2Zos:
    case kHana: {
      if (int32_t status = check_administrator(r, message)) return status;
      const int32_t status = check_privileges(r, dbms, GX_SETUP_UPGRADE, message);
      // These two statuses are answers, of which the message tells more.
      if (status == GXE_ADMIN_NEEDS_PRIVILEGES || status == GXE_BAD_LOGIN_USER) return GXE_SUCCESS;
      *answer = !status;
      // An old library can be replaced after the upgrade: it is worth a message.
      return status || dbms.id != kOracle ? status : check_oracle_library(r, dbms, &state, message);
    }
    default:
      return GXE_NOT_IMPLEMENTED;
  }
}

int32_t may_upgrade(GX_CONNECTION* handle, int32_t* answer, WChar** place) {
  return request_with_message(handle, place, [&](Request& r, Text* message) {
    if (!answer) return GXE_NULL_POINTER;
    *answer = 0;
    DbmsInfo dbms;
    bool may = false;
    int32_t status = get_dbms(r, &dbms);
    if (!status) status = may_upgrade(r, dbms, &may, message);
    *answer = !status && may;
    return status;
  });
}

// --- Engine's tables of single users, and several databases ---

// On Oracle they may not be ahead of the main ones.
int32_t check_main_release(Request& r, int32_t* state, Text* message) {
  GX_RELEASE release{};
  if (int32_t status = ask_release_of(r, u"KOB", &release)) return status;
  constexpr std::tuple kFirst(12, 1, 0);
  if (std::tuple(release.major, release.minor, release.bug) >= kFirst) {
    *state = 0;
  } else {
    *message =
        u"Cannot upgrade a user schema mapvault when the master schema mapvault is at a previous "
        u"release.The master schema mapvault must be upgraded first.";
  }
  return GXE_SUCCESS;
}

int32_t list_user_instances(Request& r, int32_t* state, Text* message) {
  GX_INSTANCEINFO** made = nullptr;
  int32_t count = 0;
  if (int32_t status = GX_connection_get_instance_list(r.handle(), &made, &count)) return status;
  const RecordList<GX_INSTANCEINFO> list(made);
  *state = 0;
  if (count < 2) return GXE_SUCCESS;
  *message =
      u"The master mapvault contains user schema mapvaults which should be upgraded separately "
      u"after the master mapvault is upgraded.\nId   Version Instance\n---- ------- "
      u"-------------------";
  for (int32_t i = 0; i < count; ++i) {
    const Text name(view(made[i]->name));
    if (is_kob(name)) continue;
    GX_RELEASE release{};
    if (int32_t status = ask_release_of(r, name, &release)) return status;
    *state = 1;
    *message += format_wide("\n%d    %d.%d.%d  %U", made[i]->instance_id, release.major,
                            release.minor, release.bug, name.c_str());
  }
  return GXE_SUCCESS;
}

int32_t check_user_schema(Request& r, int32_t option, int32_t* state, Text* message) {
  Text user;
  if (int32_t status = ask_name(r, GX_connection_get_user_nameW, &user)) return status;
  if (option == GX_SETUP_UPGRADE)
    if (int32_t status = check_schema_owner(r, user, message))
      return status == GXE_BAD_LOGIN_USER ? int32_t{GXE_SUCCESS} : status;
  return is_kob(user) ? list_user_instances(r, state, message)
                      : check_main_release(r, state, message);
}

int32_t check_admin_database(Request& r, int32_t* state, Text* message) {
  Text database, connected;
  if (int32_t status = ask_name(r, GX_connection_get_admin_databaseW, &database)) return status;
  if (int32_t status = ask_name(r, GX_connection_get_databaseW, &connected)) return status;
  if (equal_ignoring_case(database, connected)) {
    *state = 0;
  } else {
    *message = u"Cannot upgrade mapvault. The connected database is not an admin database. ";
  }
  return GXE_SUCCESS;
}

int32_t check_user_schema(GX_CONNECTION* handle, int32_t option, int32_t* state, WChar** place) {
  return request_with_message(handle, place, [&](Request& r, Text* message) {
    if (!state) return GXE_NULL_POINTER;
    *state = -1;
    if (option != GX_SETUP_CREATE && option != GX_SETUP_UPGRADE) return GXE_INVALID_PARAMETER;
    DbmsInfo dbms;
    if (int32_t status = get_dbms(r, &dbms)) return status;
    int32_t status = GXE_SUCCESS;
    if (dbms.id == kOracle) {
      status = check_user_schema(r, option, state, message);
    } else if (dbms.id == kSqlServer && option == GX_SETUP_UPGRADE) {
      status = check_admin_database(r, state, message);
    } else {
      *state = 0;
    }
    if (status) *state = -1;
    return status;
  });
}

// --- Questions to the server ---

int32_t is_upgradable(GX_CONNECTION* handle, int32_t* answer) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstThatKnows = 94000;
    if (!answer) return GXE_NULL_POINTER;
    *answer = 0;
    if (!r.needs(kFirstThatKnows)) return r.call(Command::IsInstanceUpgradeable, out(answer));
    const GX_RELEASE& release = r.connection().release;
    *answer = std::tuple(release.major, release.minor) < std::tuple(12, 1);
    return GXE_SUCCESS;
  });
}

constexpr int32_t kHasFunctions = 101000;

int32_t are_functions_upgradable(GX_CONNECTION* handle, int32_t* answer) {
  return request(handle, [&](Request& r) {
    if (!answer) return GXE_NULL_POINTER;
    *answer = r.needs(kHasFunctions) != GXE_SUCCESS;
    return *answer ? GXE_SUCCESS : r.call(Command::IsMVLUtilUpgradeable, out(answer));
  });
}

int32_t create_functions(GX_CONNECTION* handle) {
  return request(handle, [&](Request& r) {
    const int32_t status = r.needs(kHasFunctions);
    return status ? status : r.call(Command::CreateMVLUtils);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

// A function about an option, with its 8-bit form.
#define CHECK(name, check)                                                                      \
  int32_t GX_connection_check_##name##W(GX_CONNECTION* connection, int32_t SetupOption,         \
                                        int32_t* CanSetupInstance, WChar** InfoMessage) {       \
    return TRACED_AS("GX_connection_check_" #name,                                              \
                     check(connection, SetupOption, CanSetupInstance, InfoMessage),             \
                     ADR(connection), IN(SetupOption), ADR(InfoMessage), OUT(CanSetupInstance), \
                     OUT_MESSAGE(InfoMessage));                                                 \
  }                                                                                             \
  int32_t GX_connection_check_##name(GX_CONNECTION* connection, int32_t SetupOption,            \
                                     int32_t* CanSetupInstance, char** InfoMessage) {           \
    return narrow_message(InfoMessage, [&](WChar** message) {                                   \
      return GX_connection_check_##name##W(connection, SetupOption, CanSetupInstance, message); \
    });                                                                                         \
  }
CHECK(setup_configuration, check_configuration)
CHECK(user_schema_configuration, check_user_schema)

int32_t GX_connection_can_upgrade_instanceW(GX_CONNECTION* connection, int32_t* CanUpgradeInstance,
                                            WChar** InfoMessage) {
  return TRACED(may_upgrade(connection, CanUpgradeInstance, InfoMessage), ADR(connection),
                ADR(InfoMessage), OUT(CanUpgradeInstance), OUT_MESSAGE(InfoMessage));
}
int32_t GX_connection_can_upgrade_instance(GX_CONNECTION* connection, int32_t* CanUpgradeInstance,
                                           char** InfoMessage) {
  return narrow_message(InfoMessage, [&](WChar** message) {
    return GX_connection_can_upgrade_instanceW(connection, CanUpgradeInstance, message);
  });
}

int32_t GX_connection_is_instance_upgradable(GX_CONNECTION* connection, int32_t* is_upgradeable) {
  return TRACED(is_upgradable(connection, is_upgradeable), ADR(connection), OUT(is_upgradeable));
}
int32_t GX_connection_is_mvl_util_upgradable(GX_CONNECTION* connection, int32_t* is_upgradeable) {
  return TRACED(are_functions_upgradable(connection, is_upgradeable), ADR(connection),
                OUT(is_upgradeable));
}
int32_t GX_mvl_util_functions_create(GX_CONNECTION* connection) {
  return TRACED(create_functions(connection), ADR(connection));
}
