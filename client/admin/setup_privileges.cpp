#include "client/admin/setup_privileges.h"

#include "base/system/dbms.h"
#include "base/system/names.h"
#include "client/admin/info_message.h"
#include "kob/connection_user.h"
#include "kob/setup.h"

namespace kob {
namespace {

// --- Questions that are all there is to ask ---

constexpr uint32_t kAnyOption = ~0u;
constexpr uint32_t option_bit(int32_t option) {
  return 1u << option;
}

// Asks for a number; 0 means that the privilege is missing.
struct Rule {
  int32_t dbms;
  uint32_t options;
  int64_t needs, spares;  // properties: one of them must be there, none of them
  const WChar* question;
  const WChar* message;
};

constexpr int64_t kHasLocks = int64_t{1} << 47;
// The DBMS is run by others, who let nobody be superuser.
constexpr int64_t kIsManaged =
    int64_t{1} << 27 | int64_t{1} << 28 | int64_t{1} << 38 | int64_t{1} << 40 | int64_t{1} << 44;

constexpr WChar kNeedsDbadm[] =
    u"The Gavrik administrator user (kob) must have DBADM authority to install or upgrade mapvault "
    "for DB2.\n";
constexpr WChar kNeedsLocks[] =
    u"Error: The mapvault administrator user must have \nexecute privilege for HANA builtin Store "
    "Procedures ACQUIRE_APPLICATION_LOCK \nand RELEASE_APPLICATION_LOCK (-532).\nGrant it with the "
    "following:\n  GRANT EXECUTE ON ACQUIRE_APPLICATION_LOCK TO KOB \n  GRANT EXECUTE ON "
    "RELEASE_APPLICATION_LOCK TO KOB \n";

constexpr Rule kRules[] = {
    {kPostgresql, kAnyOption, 0, kIsManaged,
     u"SELECT COUNT(*) FROM pg_catalog.pg_roles WHERE rolname = current_user AND rolsuper",
     u"To create a mapvault in Postgresql, Gavrik admin user must have super user priviliges.\n"},
    {kDb2, kAnyOption, 0, 0,
     u"SELECT INTEGER(COUNT(*)) FROM SYSCAT.DBAUTH WHERE DBADMAUTH = 'Y' AND GRANTEE = 'KOB'",
     kNeedsDbadm},
    {kDb2Zos, kAnyOption, 0, 0,
     u"SELECT COUNT(*) FROM SYSIBM.SYSDBAUTH WHERE DBADMAUTH IN ('Y','G') AND GRANTEE = 'KOB'",
     kNeedsDbadm},
    {kInformix, option_bit(GX_SETUP_CREATE), 0, 0,
     u"SELECT COUNT(*) FROM informix.sysusers su, informix.sysroleauth sr WHERE su.usertype IN "
     u"('D','R') AND su.username IN ('kob','public') AND sr.rolename = 'extend' AND sr.grantee IN "
     u"('kob','public')",
     u"The Gavrik administrator user (kob) must have EXTEND role and RESOURCE privilege to install "
     "mapvault for Informix.\n"},
    {kInformix, option_bit(GX_SETUP_UPGRADE), 0, 0,
     u"SELECT COUNT(*) FROM informix.sysusers su WHERE su.usertype = 'D' AND su.username IN "
     u"('kob','public')",
     u"The Gavrik administrator user (kob) must have DBA privilege to upgrade mapvault for "
     "Informix.\n"},
    {kHana, kAnyOption, 0, 0,
     u"SELECT COUNT(*) FROM PUBLIC.EFFECTIVE_PRIVILEGES WHERE user_name = 'KOB' AND privilege = "
     u"'CATALOG READ'",
     u"Error: The mapvault administrator user must have CATALOG READ privilege to install or "
     u"upgrade mapvault for HANA (-532).\n"},
    {kHana, kAnyOption, kHasLocks, 0,
     u"SELECT COUNT(*) FROM PUBLIC.EFFECTIVE_PRIVILEGES WHERE user_name = 'KOB' AND privilege = "
     u"'EXECUTE' AND object_name = 'ACQUIRE_APPLICATION_LOCK'",
     kNeedsLocks},
    {kHana, kAnyOption, kHasLocks, 0,
     u"SELECT COUNT(*) FROM PUBLIC.EFFECTIVE_PRIVILEGES WHERE user_name = 'KOB' AND privilege = "
     u"'EXECUTE' AND object_name = 'RELEASE_APPLICATION_LOCK'",
     kNeedsLocks},
};

bool holds(const Rule& rule, const DbmsInfo& dbms, int32_t option) {
  return rule.dbms == dbms.id && (rule.options & option_bit(option)) &&
         (!rule.needs || (rule.needs & dbms.properties)) && !(rule.spares & dbms.properties);
}

int32_t check_rules(Request& r, const DbmsInfo& dbms, int32_t option, Text* message) {
  for (const Rule& rule : kRules) {
    if (!holds(rule, dbms, option)) continue;
    int64_t count = 0;
    // Callers know the failures of HANA by their own status, and of the others just as one.
    if (int32_t status = ask_number(r, rule.question, &count))
      return dbms.id == kHana ? status : int32_t{GXE_FAILED};
    if (count) continue;
    *message = rule.message;
    return GXE_ADMIN_NEEDS_PRIVILEGES;
  }
  return GXE_SUCCESS;
}

// --- The function of applications ---

int32_t check_any(Request& r, const DbmsInfo& dbms, int32_t option, Text* message) {
  switch (dbms.id) {
    case kSqlite:
      return GXE_SUCCESS;
    case kSqlServer:
      return check_sql_server_privileges(r, dbms, option, message);
    case kOracle:
      return check_privileges(r, dbms, option, message);  // which decides about others, too
    case kInformix:
    case kDb2:
    case kPostgresql:
    case kDb2Zos:
    case kHana: {
      const int32_t status = check_administrator(r, message);
      return status ? status : check_privileges(r, dbms, option, message);
    }
    default:
      return GXE_NOT_IMPLEMENTED;
  }
}

int32_t has_privileges(GX_CONNECTION* handle, int32_t option, int32_t* answer, WChar** place) {
  return request_with_message(handle, place, [&](Request& r, Text* message) {
    if (!answer) return GXE_NULL_POINTER;
    *answer = 0;
    if (option < GX_SETUP_CREATE || option > GX_SETUP_UPGRADE_GEOMETRY)
      return GXE_INVALID_PARAMETER;
    DbmsInfo dbms;
    int32_t status = get_dbms(r, &dbms);
    if (!status) status = check_any(r, dbms, option, message);
    *answer = !status && message->empty();  // a missing library has only that
    return status;
  });
}

}  // namespace

int32_t check_administrator(Request& r, Text* message) {
  int32_t is_admin = 0;
  if (int32_t status = GX_connection_is_admin(r.handle(), &is_admin)) return status;
  if (is_admin) return GXE_SUCCESS;
  *message = u"User must be an Gavrik Administrator to create, enable or upgrade a mapvault.";
  return GXE_BAD_LOGIN_USER;
}

int32_t check_privileges(Request& r, const DbmsInfo& dbms, int32_t option, Text* message) {
  if (dbms.id == kOracle) return check_oracle_privileges(r, dbms, option, message);
  const int32_t status = check_rules(r, dbms, option, message);
  return status || dbms.id != kHana || option != GX_SETUP_UPGRADE
             ? status
             : check_hana_upgrade(r, dbms, message);
}

Text Grant::as_values() const {
  Text values;
  for (const TextView privilege : privileges)
    values += (values.empty() ? u"" : u",") + as_literal(privilege);
  return values;
}

Text Grant::advice(TextView user) const {
  Text text(lead);
  text += u" the following additional permissions need to be granted to the ";
  text += user;
  text += u" user:\n\nGRANT ";
  for (const TextView& privilege : privileges) {
    if (&privilege != privileges.data()) text += u",\n  ";
    text += privilege;
  }
  return text.append(u" \nTO ").append(user).append(u";\n\n");
}

}  // namespace kob

using namespace kob;

int32_t GX_connection_has_setup_privilegesW(GX_CONNECTION* connection, int32_t SetupOption,
                                            int32_t* HasSetupPrivileges, WChar** InfoMessage) {
  return TRACED(has_privileges(connection, SetupOption, HasSetupPrivileges, InfoMessage),
                ADR(connection), IN(SetupOption), ADR(InfoMessage), OUT(HasSetupPrivileges),
                OUT_MESSAGE(InfoMessage));
}
int32_t GX_connection_has_setup_privileges(GX_CONNECTION* connection, int32_t SetupOption,
                                           int32_t* HasSetupPrivileges, char** InfoMessage) {
  return narrow_message(InfoMessage, [&](WChar** message) {
    return GX_connection_has_setup_privilegesW(connection, SetupOption, HasSetupPrivileges,
                                               message);
  });
}
void GX_connection_free_infoMessage(void* infoMessage) {
  TRACED(std::free(infoMessage), OPAQUE("STRING", infoMessage));
}
