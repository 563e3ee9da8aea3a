// Who may set up the engine's tables on SQL Server: an administrator of the server, the owner of
// the database, or a login of the engine's own with the privileges that it needs.
#include "base/system/names.h"
#include "client/admin/raster_library.h"
#include "client/admin/setup_privileges.h"
#include "client/connection/table_name.h"
#include "kob/connection_names.h"
#include "kob/database.h"
#include "kob/setup.h"

namespace kob {
namespace {

constexpr WChar kMayNotInstall[] =
    u" User does not have the required privileges to install a mapvault. ";
constexpr WChar kMayNotUpgrade[] =
    u" User does not have the required privileges to upgrade a mapvault. ";

// Azure is tested first, so has_snapshots has no bearing there. Elsewhere it decides: with
// snapshots the login needs the four CREATE privileges, without them only ALTER.
Grant grant_for(bool is_azure, bool has_snapshots) {
  if (is_azure)
    return {u" To create a mapvault in SQLAzure,",
            {u"CREATE TABLE", u"CREATE PROCEDURE", u"CREATE VIEW", u"CREATE FUNCTION",
             u"VIEW DATABASE STATE"}};
  if (has_snapshots)
    return {u" To create a mapvault in sqlserver,",
            {u"CREATE TABLE", u"CREATE PROCEDURE", u"CREATE VIEW", u"CREATE FUNCTION"}};
  // The set-up then changes the database.
  return {
      u" To create a mapvault in sqlserver READ_COMMITTED_SNAPSHOT and "
      u"ALLOW_SNAPSHOT_ISOLATION must be enabled in the database or",
      {u"ALTER"}};
}

// Checks the login "kob", whose tables are to lie in a schema of that name.
int32_t check_own_login(Request& r, bool is_azure, TextView database, TextView user,
                        Text* message) {
  const Text name = as_national(user);
  int64_t count = 0, has_snapshots = 0;
  if (ask_number(r,
                 u"SELECT COUNT(*) FROM sys.database_principals WHERE name = " + name +
                     u" and default_schema_name = " + name,
                 &count))
    return GXE_FAILED;
  // The login must be a user of this database and have the schema of the same name as its default;
  // if either is missing the count is 0.
  if (!count) return GXE_KOB_LOGIN_NOT_MAPPED;
  // Skipped on Azure, where has_snapshots stays 0 and grant_for does not look at it. Both settings
  // must be on: one of them alone gives a count of 0 and so leads to ALTER.
  if (!is_azure &&
      ask_number(r,
                 u"SELECT COUNT(*) FROM sys.databases WHERE name = " + as_national(database) +
                     u" AND snapshot_isolation_state <> 0 AND "
                     u"is_read_committed_snapshot_on <> 0",
                 &has_snapshots))
    return GXE_FAILED;
  const Grant grant = grant_for(is_azure, has_snapshots != 0);
  // DISTINCT counts a permission once however many rows repeat it, so the count equals the size of
  // the list only when each privilege is present: 4 for the four CREATE ones, 1 for ALTER.
  if (ask_number(r,
                 u"SELECT COUNT(DISTINCT dppriper.permission_name) FROM sys.database_permissions "
                 u"dppriper,sys.database_principals dppri WHERE dppriper.grantee_principal_id = "
                 u"dppri.principal_id AND dppri.name = " +
                     name + u" AND dppriper.permission_name IN (" + grant.as_values() + u")",
                 &count))
    return GXE_FAILED;
  if (count == static_cast<int64_t>(grant.privileges.size())) return GXE_SUCCESS;
  *message = grant.advice(user);
  return GXE_ADMIN_NEEDS_PRIVILEGES;
}

// Whoever looks after all databases of the server may do all, but for the login "kob" itself.
int32_t check_sysadmin(Request& r, bool is_main_upgrade, Text* message) {
  // Stays empty unless this is a main upgrade, the one case where the query runs. ORIGINAL_LOGIN()
  // names the login that first connected, even after a switch of context.
  Text login;
  if (is_main_upgrade && ask_text(r, u"SELECT ORIGINAL_LOGIN()", &login)) return GXE_FAILED;
  if (!is_kob(login)) return GXE_SUCCESS;
  *message = kMayNotUpgrade;
  return GXE_ADMIN_NEEDS_PRIVILEGES;
}

}  // namespace

// Reads the registry in the database kob, so the caller looks at the naming rules before it calls
// this.
int32_t count_administered_databases(Request& r, int64_t* count) {
  return ask_number(r, u"SELECT COUNT(DISTINCT(database_name)) from kob.kob.KOB_table_registry",
                    count);
}

// Goes from the widest right to the narrowest: sysadmin, then db_owner, then the single privileges
// of the user kob. The first that applies decides, and a query that fails ends the check with
// GXE_FAILED.
int32_t check_sql_server_privileges(Request& r, const DbmsInfo& dbms, int32_t option,
                                    Text* message) {
  constexpr int kAzure = 23;
  Text database, administrator, user;
  if (int32_t status = ask_name(r, GX_connection_get_admin_databaseW, &database)) return status;
  if (int32_t status = ask_name(r, GX_connection_get_kobdba_nameW, &administrator)) return status;
  bool needs_sysadmin = false;
  if (option != GX_SETUP_CREATE) {
    const RasterLibrary library = check_raster_library(r, message);
    if (!library.is_usable) return library.status;
    needs_sysadmin = library.needs_sysadmin;
  }
  const bool is_main_upgrade = option == GX_SETUP_UPGRADE && is_kob(administrator);
  int64_t is_member = 0;
  if (ask_number(r, u"SELECT IS_SRVROLEMEMBER('sysadmin')", &is_member)) return GXE_FAILED;
  // A sysadmin is done here, so needs_sysadmin below concerns only other logins.
  if (is_member) return check_sysadmin(r, is_main_upgrade, message);
  if (is_main_upgrade && is_kob(database)) {
    // The rules have to be asked for before naming_rules is read below.
    if (int32_t status = ask_naming_rules(r.handle())) return status;
    int64_t count = 0;
    if (!r.connection().naming_rules.no_database && count_administered_databases(r, &count))
      return GXE_FAILED;
    // One database in the registry does not call for a sysadmin, two do. Without database names
    // count stays 0. The |= keeps what the raster library already demanded.
    needs_sysadmin |= count > 1;
  }
  if (needs_sysadmin) {
    *message = option == GX_SETUP_INSTALL_PIXGRID ? kMayNotInstall : kMayNotUpgrade;
    return GXE_FAILED;
  }
  if (ask_number(r, u"SELECT IS_MEMBER('db_owner')", &is_member)) return GXE_FAILED;
  if (is_member) return GXE_SUCCESS;
  if (int32_t status = ask_name(r, GX_connection_get_user_nameW, &user)) return status;
  // Only a create by kob can still pass from here; others who are neither sysadmin nor db_owner
  // are refused.
  if (option == GX_SETUP_CREATE && is_kob(user))
    return check_own_login(r, dbms.has_any({kAzure}), database, user, message);
  *message = option == GX_SETUP_CREATE ? kMayNotInstall : kMayNotUpgrade;
  return GXE_ADMIN_NEEDS_PRIVILEGES;
}

}  // namespace kob
