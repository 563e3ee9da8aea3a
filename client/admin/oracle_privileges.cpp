// What Oracle has to grant before the engine's tables or types are set up.
#include <span>

#include "base/system/format.h"
#include "base/system/wide_string.h"
#include "client/admin/setup_privileges.h"
#include "kob/connection_names.h"
#include "kob/setup.h"

namespace kob {
namespace {

// --- Privileges of the system ---

constexpr TextView kCreateOwn[] = {u"CREATE SESSION", u"CREATE VIEW",      u"CREATE TABLE",
                                   u"CREATE TRIGGER", u"CREATE PROCEDURE", u"CREATE SEQUENCE",
                                   u"CREATE TYPE"};
// The lists are checked by comparing their length with a count of distinct privileges, so a name
// entered twice in one list could never be satisfied.
constexpr TextView kUpgradeOwn[] = {u"CREATE ANY VIEW", u"CREATE ANY TRIGGER", u"CREATE ANY INDEX",
                                    u"CREATE TYPE",     u"CREATE TABLE",       u"SELECT ANY TABLE",
                                    u"DROP ANY VIEW",   u"DROP ANY INDEX",     u"ALTER ANY INDEX",
                                    u"CREATE SESSION",  u"CREATE PROCEDURE",   u"CREATE SEQUENCE"};
constexpr TextView kCreate[] = {
    u"CREATE SESSION",        u"CREATE TABLE",        u"CREATE VIEW",
    u"CREATE PROCEDURE",      u"CREATE SEQUENCE",     u"CREATE TRIGGER",
    u"CREATE TYPE",           u"CREATE INDEXTYPE",    u"CREATE LIBRARY",
    u"CREATE PUBLIC SYNONYM", u"DROP PUBLIC SYNONYM", u"ADMINISTER DATABASE TRIGGER",
    u"CREATE OPERATOR"};
constexpr TextView kUpgrade[] = {
    u"CREATE ANY VIEW",     u"CREATE ANY TRIGGER",    u"CREATE ANY INDEX",
    u"CREATE TYPE",         u"CREATE TABLE",          u"CREATE INDEXTYPE",
    u"CREATE LIBRARY",      u"CREATE PUBLIC SYNONYM", u"CREATE OPERATOR",
    u"SELECT ANY TABLE",    u"DROP ANY VIEW",         u"DROP ANY INDEX",
    u"DROP PUBLIC SYNONYM", u"ALTER ANY INDEX",       u"ADMINISTER DATABASE TRIGGER",
    u"CREATE SESSION",      u"CREATE TRIGGER",        u"CREATE PROCEDURE",
    u"CREATE VIEW",         u"CREATE SEQUENCE"};

// Only the opening words of the advice. Any option not named here gets the wording for an upgrade
// of the type, so a new option needs its own case.
TextView lead_of(int32_t option) {
  switch (option) {
    case GX_SETUP_CREATE:
      return u"To create a mapvault in Oracle,";
    case GX_SETUP_UPGRADE:
      return u"To upgrade a mapvault in Oracle,";
    case GX_SETUP_INSTALL_GEOMETRY:
      return u"To install the st_geometry type in Oracle,";
    default:
      return u"To upgrade the st_geometry type in Oracle,";
  }
}

// Tables of a single user need less than the main ones; types are for all.
std::span<const TextView> privileges_for(int32_t option, bool is_main) {
  // Relies on the numbering of the options: those for tables come no higher than GX_SETUP_UPGRADE.
  // Installing or upgrading the type asks for the full list whoever the user is.
  const bool is_own = !is_main && option <= GX_SETUP_UPGRADE;
  if (option == GX_SETUP_UPGRADE || option == GX_SETUP_UPGRADE_GEOMETRY)
    return is_own ? std::span<const TextView>(kUpgradeOwn) : kUpgrade;
  return is_own ? std::span<const TextView>(kCreateOwn) : kCreate;
}

// Copies the chosen list into the Grant, so a privilege can be taken out for one DBMS without
// touching the shared constants.
Grant grant_for(int32_t option, bool is_main, const DbmsInfo& dbms) {
  constexpr int kNeedsNoLibrary = 37;
  const auto privileges = privileges_for(option, is_main);
  Grant grant{lead_of(option), {privileges.begin(), privileges.end()}};
  // This has to happen before has_all, which expects as many rows as the list has names: a full
  // creation then needs 12 privileges instead of 13. The advice no longer mentions the library
  // either.
  if (dbms.has_any({kNeedsNoLibrary})) std::erase(grant.privileges, u"CREATE LIBRARY");
  return grant;
}

// Privileges held directly and through roles both count. UNION drops duplicates, so one that is
// held both ways is counted once and the total can equal the size of the list only when none is
// missing. If the query fails, the status has to be looked at before the answer.
int32_t has_all(Request& r, const Grant& grant, bool* answer) {
  int64_t count = 0;
  const int32_t status = ask_number(r,
                                    u"SELECT COUNT(*) FROM (SELECT privilege FROM user_sys_privs "
                                    u"UNION SELECT privilege FROM role_sys_privs) WHERE privilege "
                                    u"IN (" +
                                        grant.as_values() + u")",
                                    &count);
  *answer = count == static_cast<int64_t>(grant.privileges.size());
  return status;
}

// --- Packages ---

struct Packages {
  const WChar* names;  // as values of SQL, without that of the administrator alone
  // Must equal the number of names above, because has_packages compares the two. Adding a package
  // means changing the names, this count and the texts together.
  int64_t count;
  // The first follows advice on missing privileges, the second stands alone when only packages are
  // missing, and the third holds the statements that come after either.
  const WChar *also, *only, *grants;
};
constexpr Packages kOfTables = {
    u"'DBMS_PIPE','DBMS_LOCK','DBMS_UTILITY','DBMS_SQL','DBMS_LOB','UTL_RAW'", 6,
    u"  Also grant EXECUTE permissions on packages   DBMS_PIPE, DBMS_LOCK, DBMS_UTILITY, DBMS_SQL, "
    "DBMS_LOB,   DBMS_CRYPTO, and UTL_RAW with following syntax:\n\n",
    u"To create a mapvault in Oracle, grant EXECUTE permissions on packages DBMS_PIPE, DBMS_LOCK, "
    "DBMS_UTILITY, DBMS_SQL, DBMS_LOB, DBMS_CRYPTO, and UTL_RAW with following syntax:\n\n",
    u"  GRANT EXECUTE ON DBMS_PIPE TO public;\n  GRANT EXECUTE ON DBMS_LOCK TO public;\n"
    "  GRANT EXECUTE ON DBMS_UTILITY TO public;\n  GRANT EXECUTE ON DBMS_SQL TO public;\n"
    "  GRANT EXECUTE ON DBMS_LOB TO public;\n  GRANT EXECUTE ON UTL_RAW TO public;\n"};
// DBMS_CRYPTO is a regular member here, so this set is never asked for with needs_crypto; that
// would list the name twice and expect a sixth package where only five can be found.
constexpr Packages kOfTypes = {
    u"'DBMS_UTILITY','DBMS_SQL','DBMS_LOB','UTL_RAW','DBMS_CRYPTO'", 5,
    u"  Also grant EXECUTE permissions on packages   DBMS_UTILITY, DBMS_SQL, DBMS_LOB, "
    u"DBMS_CRYPTO, and UTL_RAW   with following syntax:\n\n",
    u"To install the st_geometry type in Oracle, grant EXECUTE permissions on packages "
    u"DBMS_UTILITY, DBMS_SQL, DBMS_LOB, DBMS_CRYPTO, and UTL_RAW with following syntax:\n\n",
    u"  GRANT EXECUTE ON DBMS_UTILITY TO public;\n  GRANT EXECUTE ON DBMS_SQL TO public;\n"
    "  GRANT EXECUTE ON DBMS_LOB TO public;\n  GRANT EXECUTE ON DBMS_CRYPTO TO kob;\n"
    "  GRANT EXECUTE ON UTL_RAW TO public;\n\n"};

// Counts distinct names, since a package may be granted both to the user and to PUBLIC. With
// needs_crypto the list and the expected number each grow by one: the tables' 6 packages become 7.
int32_t has_packages(Request& r, const Packages& packages, bool needs_crypto, bool* answer) {
  int64_t count = 0;
  const int32_t status = ask_number(r,
                                    Text(u"SELECT COUNT(DISTINCT table_name) FROM all_tab_privs "
                                         u"WHERE privilege = 'EXECUTE' AND grantee IN (USER, "
                                         u"'PUBLIC') AND table_name IN (") +
                                        packages.names + (needs_crypto ? u",'DBMS_CRYPTO')" : u")"),
                                    &count);
  *answer = count == packages.count + needs_crypto;
  return status;
}

}  // namespace

// The comparison ignores case. The message is written only for a user who is not the owner; when
// the schema's name can't be read, the status goes back without one.
int32_t check_schema_owner(Request& r, TextView user, Text* message) {
  Text schema;
  if (int32_t status = ask_name(r, GX_connection_get_schema_nameW, &schema)) return status;
  if (equal_ignoring_case(user, schema)) return GXE_SUCCESS;
  *message = format_wide("User must be schema owner \"%U\" to upgrade a mapvault.", schema.c_str());
  return GXE_BAD_LOGIN_USER;
}

// Returns GXE_SUCCESS when nothing is missing, and GXE_ADMIN_NEEDS_PRIVILEGES with a message that
// lists what to grant. Both checks run before any advice is written, so the administrator learns
// of missing privileges and packages in one go.
int32_t check_oracle_privileges(Request& r, const DbmsInfo& dbms, int32_t option, Text* message) {
  // For these two options nothing is asked of the database, and the message stays as it was.
  if (option == GX_SETUP_INSTALL_PIXGRID || option == GX_SETUP_UPGRADE_PIXGRID) return GXE_SUCCESS;
  const bool is_for_types = option >= GX_SETUP_INSTALL_GEOMETRY;
  Text user;
  if (int32_t status = ask_name(r, GX_connection_get_user_nameW, &user)) return status;
  // Ownership comes first: for a user who may not upgrade this schema, advice on privileges would
  // be of no use.
  if (option == GX_SETUP_UPGRADE)
    if (int32_t status = check_schema_owner(r, user, message)) return status;
  const bool is_main = is_kob(user);
  const Grant grant = grant_for(option, is_main, dbms);
  const Packages& packages = is_for_types ? kOfTypes : kOfTables;
  bool has_grant = false, has_execute = false;
  // A nonzero status from either question ends here as GXE_FAILED, whatever its own code was. Past
  // this point both answers rest on queries that succeeded.
  if (has_all(r, grant, &has_grant) ||
      has_packages(r, packages, is_main && !is_for_types, &has_execute))
    return GXE_FAILED;
  if (has_grant && has_execute) return GXE_SUCCESS;
  // Assigns, while the part on packages below appends, so this order must stay.
  if (!has_grant) *message = grant.advice(user);
  if (!has_execute) {
    (*message += has_grant ? packages.only : packages.also) += packages.grants;
    // The statements for types already contain the grant of DBMS_CRYPTO and end with an empty
    // line. Those for tables get the grant only for the main user, the same condition under which
    // has_packages asked for it; others get just the closing line break.
    if (!is_for_types) *message += is_main ? u"  GRANT EXECUTE ON DBMS_CRYPTO TO kob;\n\n" : u"\n";
  }
  return GXE_ADMIN_NEEDS_PRIVILEGES;
}

}  // namespace kob
