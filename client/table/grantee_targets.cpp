// Everybody to whom rights can be given. What differs between databases are rows of data: which
// catalogues are asked, what their rows mean, and whom the DBMS has for itself.
#include "client/table/grantee_targets.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <set>
#include <span>
#include <utility>

#include "base/system/dbms.h"
#include "base/system/decimal.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/stream/sql_question.h"
#include "client/table/column_parts.h"
#include "client/table/grantee_questions.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/connection_settings.h"
#include "kob/connection_user.h"
#include "kob/database.h"
#include "kob/grantees.h"

namespace kob {
namespace {

enum Kind : int32_t { kNone = 0, kUser = 1, kRole = 2, kGroup = 4, kEverybody = 6, kOther = 7 };

// --- Whom the DBMS has for itself ---

struct OwnNames {
  int32_t dbms;
  bool is_exact;  // whether letters' case counts
  std::initializer_list<TextView> names;
  TextView prefix = {};  // of more of them
};
const OwnNames kOwnNames[] = {
    {kOracle,
     false,
     {u"MTSSYS",
      u"SYS",
      u"SYSTEM",
      u"PERFSTAT",
      u"DMSYS",
      u"EXFSYS",
      u"WK_TEST",
      u"SYSMAN",
      u"SI_INFORMTN_SCHEMA",
      u"MDSYS",
      u"ORDSYS",
      u"FLOWS_030000",
      u"FLOWS_FILES",
      u"AURORA$JIS$UTILITY$",
      u"OSE$HTTP$ADMIN",
      u"QS",
      u"QS_CBADM",
      u"QS_CS",
      u"QS_ES",
      u"QS_OS",
      u"QS_WS",
      u"WMSYS",
      u"XDB",
      u"WKSYS",
      u"OLAPSYS",
      u"RMAN",
      u"ODM",
      u"ODM_MRT",
      u"DBSNMP",
      u"OUTLN",
      u"ORDDATA",
      u"APEX_30200",
      u"CTXSYS",
      u"TSMSYS",
      u"APPQOSSYS",
      u"LBACSYS",
      u"OWBSYS",
      u"OWBSYS_AUDIT",
      u"CONNECT",
      u"RESOURCE",
      u"CTXAPP",
      u"DBA",
      u"SELECT_CATALOG_ROLE",
      u"EXECUTE_CATALOG_ROLE",
      u"DELETE_CATALOG_ROLE"}},
    {kSqlServer,
     false,
     {u"sys", u"INFORMATION_SCHEMA", u"db_owner", u"db_accessadmin", u"db_ddladmin",
      u"db_backupoperator", u"db_datareader", u"db_datawriter", u"db_denydatareader",
      u"db_denydatawriter", u"OVRAAdmin", u"OVRAReadData", u"OVRAWriteData"},
     u"##"},
    {kSqlServer, true, {u"db_securityadmin"}},
    {kDb2,
     true,
     {u"SYSIBM", u"SYSIBMADM", u"SYSIBMTS", u"SYSCAT", u"SYSCATV82", u"DB2EXT", u"SYSSTAT",
      u"ST_INFORMTN_SCHEMA", u"SYSTOOLS"}},
    {kPostgresql, false, {u"pg_catalog", u"information_schema"}, u"information_"},
    {kRedshift, true, {u"rdsdb"}},
    {kTeradata,
     true,
     {u"SQLJ", u"Crashdumps", u"DBC", u"SYSSPATIAL", u"SystemFe", u"Sys_Calendar", u"SYSUDTLIB",
      u"SYSLIB", u"SysAdmin", u"TDPUSER", u"tdwm", u"tdwstage", u"twm", u"twm_results",
      u"twm_source"}},
    {kHana,
     true,
     {u"SYS",
      u"_SYS_STATISTICS",
      u"_SYS_REPO",
      u"_SYS_AFL",
      u"_SYS_DATAPROV",
      u"AFLPM_CREATOR_ERASER_EXECUTE",
      u"AFL__SYS_AFL_ERPA_EXECUTE",
      u"AFL__SYS_AFL_ERPA_EXECUTE_WITH_GRANT_OPTION",
      u"sap.hana.xs.debugger::Debugger",
      u"sap.hana.xs.admin.roles::TrustStoreViewer",
      u"sap.hana.xs.admin.roles::SQLCCViewer",
      u"sap.hana.xs.admin.roles::HTTPDestViewer",
      u"sap.hana.xs.admin.roles::TrustStoreAdministrator",
      u"sap.hana.xs.admin.roles::SQLCCAdministrator",
      u"sap.hana.xs.admin.roles::HTTPDestAdministrator",
      u"sap.hana.xs.lm.roles::Transport",
      u"sap.hana.xs.lm.roles::Display",
      u"sap.hana.xs.lm.roles::ExecuteTransport",
      u"sap.hana.xs.lm.roles::Administrator",
      u"sap.hana.xs.sqlcc::Viewer",
      u"sap.hana.xs.sqlcc::Administrator",
      u"sap.hana.xs.admin.roles::SAMLViewer",
      u"sap.hana.xs.admin.roles::RuntimeConfViewer",
      u"sap.hana.xs.admin.roles::SAMLAdministrator",
      u"sap.hana.xs.admin.roles::RuntimeConfAdministrator"}},
    {kAltibase, true, {u"STO", u"SYS", u"SYSTEM_"}},
    {kDameng,
     true,
     {u"SYS", u"SYSAUDITOR", u"SYSSSO", u"DB_AUDIT_ADMIN", u"DB_AUDIT_OPER", u"DB_AUDIT_PUBLIC",
      u"DB_POLICY_ADMIN", u"DB_POLICY_OPER", u"DB_POLICY_PUBLIC"}}};

bool is_own(int32_t dbms, TextView name) {
  if (dbms == kDb2Zos) dbms = kDb2;
  return std::ranges::any_of(kOwnNames, [&](const OwnNames& own) {
    if (own.dbms != dbms) return false;
    const bool has_prefix =
        !own.prefix.empty() && equal_ignoring_case(name.substr(0, own.prefix.size()), own.prefix);
    return has_prefix || std::ranges::any_of(own.names, [&](TextView one) {
             return own.is_exact ? one == name : equal_ignoring_case(one, name);
           });
  });
}

// --- The catalogues ---

// `kinds` are pairs of a letter in the second column and the kind for which it stands; 0 is nobody.
// Without them each row is of the kind `otherwise`.
struct Catalogue {
  int32_t dbms;
  const WChar* sql;
  int32_t otherwise;
  const char* kinds = nullptr;
  int32_t skipped = 0;      // so many of the next are not asked when this one has told somebody
  bool must_exist = false;  // else a catalogue that is missing tells nobody
};
constexpr const char* kDb2Kinds = " 1U1G5L3R3P0";
constexpr const char* kPrincipalKinds = "A2R2C1K1S1U1G4";
constexpr Catalogue kCatalogues[] = {
    {kOracle, u"SELECT USERNAME FROM ALL_USERS", kUser},
    {kOracle, u"SELECT ROLE FROM DBA_ROLES", kRole, nullptr, 2},
    {kOracle, u"SELECT GRANTED_ROLE FROM USER_ROLE_PRIVS", kRole},
    {kOracle,
     u"SELECT DISTINCT grantee FROM   user_tab_privs utp, all_users au WHERE  utp.grantee <> "
     u"'PUBLIC' AND utp.grantee = au.username(+) AND au.username IS NULL",
     kRole},
    {kInformix, u"SELECT username,usertype FROM informix.sysusers", kUser, "G2"},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.COLAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.DBAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.INDEXAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.PACKAGEAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.PASSTHRUAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.ROUTINEAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.ROLEAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.SCHEMAAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.SEQUENCEAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.TABAUTH", kOther, kDb2Kinds},
    {kDb2, u"SELECT GRANTEE, GRANTEETYPE FROM SYSCAT.TBSPACEAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSPACKAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSTABAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSCOLAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSROUTINEAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSPLANAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSUSERAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSDBAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSSCHEMAAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSRESAUTH", kOther, kDb2Kinds},
    {kDb2Zos, u"SELECT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSSEQUENCEAUTH", kOther, kDb2Kinds},
    {kRedshift,
     u"SELECT usename, 1 FROM pg_catalog.pg_user WHERE usename NOT IN(SELECT groname FROM "
     u"pg_group) AND NOT usesuper UNION ALL SELECT groname, 4 from pg_catalog.pg_group",
     kGroup, "0711"},
    {kTeradata, u"SELECT DISTINCT UserName FROM   dbc.AllRightsV ", kUser},
    {kTeradata, u"SELECT DISTINCT RoleName FROM   dbc.AllRoleRightsV", kRole, nullptr, 0, true},
    {kHana, u"SELECT DISTINCT user_name FROM USERS", kUser},
    {kHana, u"SELECT DISTINCT role_name FROM  ROLES", kRole, nullptr, 0, true},
    {kDameng, u"SELECT name, subtype$  FROM sysobjects WHERE type$ = 'UR'", kOther, "U1R2", 0,
     true}};

// How the databases call everybody.
bool is_everybody(int32_t dbms, TextView name) {
  switch (dbms) {
    case kInformix:
    case kSqlServer:
      return name == u"public";
    case kTeradata:
      return name == u"PUBLIC" || name == u"All";
    case kDb2:
    case kDb2Zos:
    case kHana:
    case kAltibase:
    case kDameng:
      return name == u"PUBLIC";
    default:
      return false;
  }
}

// --- The list ---

class Targets {
 public:
  Targets() = default;
  ~Targets() { GX_connection_free_grantee_targetsW(count_, names_, kinds_); }
  Targets(const Targets&) = delete;

  int32_t count() const { return count_; }
  // Once for each kind.
  int32_t add(const Text& name, int32_t kind) {
    if (!known_.emplace(kind, name).second) return GXE_SUCCESS;
    return GXS_add_grantee_target(name.c_str(), kind, 0, &names_, &kinds_, &count_);
  }
  void give(WChar*** names, int32_t** kinds, int32_t* count) {
    *names = std::exchange(names_, nullptr);
    *kinds = std::exchange(kinds_, nullptr);
    *count = std::exchange(count_, 0);
  }

 private:
  WChar** names_ = nullptr;
  int32_t* kinds_ = nullptr;
  int32_t count_ = 0;
  std::set<std::pair<int32_t, Text>> known_;  // a database may have 100,000 users
};

// A name that can't be read is passed over.
int32_t add_row(GX_STREAM* stream, const Catalogue& catalogue, Targets* targets) {
  Text name;
  if (read_text(stream, 1, &name)) return GXE_SUCCESS;
  name.erase(name.find_last_not_of(u' ') + 1);
  if (name == u"PUBLIC*" || name == u"PUBLIC *") name = u"PUBLIC";  // DB2: also from elsewhere
  if (name.empty() || is_own(catalogue.dbms, name)) return GXE_SUCCESS;
  int32_t kind = catalogue.otherwise;
  if (catalogue.kinds)
    if (int32_t status = read_kind(stream, catalogue.kinds, kind, &kind)) return status;
  if (kind == kNone) return GXE_SUCCESS;
  return targets->add(name, is_everybody(catalogue.dbms, name) ? int32_t{kEverybody} : kind);
}

// GXE_TABLE_NOT_FOUND for a catalogue that is missing.
int32_t ask(Request& r, const Catalogue& catalogue, Targets* targets) {
  OwnStream stream;
  int32_t status = run_question(r.handle(), catalogue.sql, &stream);
  while (!status && !(status = GX_stream_fetch(stream.get())))
    status = add_row(stream.get(), catalogue, targets);
  if (status == GXE_STREAM_FINISHED) return GXE_SUCCESS;
  if (status != GXE_TABLE_NOT_FOUND) keep_error(r, stream.get());
  return status;
}

int32_t ask_all(Request& r, int32_t dbms, Targets* targets) {
  int32_t skipped = 0;
  for (const Catalogue& catalogue : kCatalogues) {
    if (catalogue.dbms != dbms || skipped-- > 0) continue;
    const int32_t before = targets->count(), status = ask(r, catalogue, targets);
    if (status && (status != GXE_TABLE_NOT_FOUND || catalogue.must_exist)) return status;
    skipped = targets->count() > before ? catalogue.skipped : 0;
  }
  return GXE_SUCCESS;
}

// --- Databases with a way of their own ---

int32_t ask_postgresql(Request& r, Targets* targets) {
  constexpr int64_t kOnAmazon = int64_t{1} << 27, kOnGoogle = int64_t{1} << 38;
  int32_t dbms = 0;
  int64_t properties = 0;
  if (int32_t status = GX_connection_get_dbms_info(r.handle(), &dbms, &properties)) return status;
  Text sql =
      u"SELECT rolname, rolcanlogin::varchar(1) FROM pg_roles WHERE NOT rolsuper   AND NOT "
      u"rolreplication   AND rolname !~ '^pg_' ";
  if (properties & kOnAmazon) {
    sql += u"  AND rolname <> 'postgres'   AND rolname !~ '^rds_' ";
  } else if (properties & kOnGoogle) {
    sql += u"  AND rolname <> 'postgres'   AND rolname !~ '^cloudsql' ";
  }
  const int32_t status = ask(r, {kPostgresql, sql.c_str(), kUser, "f2"}, targets);
  return status == GXE_TABLE_NOT_FOUND ? GXE_SUCCESS : status;
}

int32_t ask_altibase(Request& r, Targets* targets) {
  bool has_roles = false;
  if (int32_t status = altibase_has_roles(r.handle(), &has_roles)) return status;
  if (has_roles)
    return ask(r,
               {kAltibase, u"SELECT user_name,user_type FROM   system_.sys_users_", kNone, "U1R2"},
               targets);
  const int32_t status =
      ask(r, {kAltibase, u"SELECT user_name FROM   system_.sys_users_", kUser}, targets);
  if (status && status != GXE_TABLE_NOT_FOUND) return status;
  return targets->add(u"PUBLIC", kEverybody);
}

// The list that the engine's procedure makes lies in a table that all sessions of the server see.
// So its name tells who made it.
int32_t name_user_list(Request& r, Text* table) {
  WChar database[1025] = {}, host[1025] = {};
  Text instance;
  if (int32_t status = GX_connection_get_databaseW(r.handle(), database)) return status;
  if (int32_t status = GX_connection_get_dbms_server_nameW(r.handle(), host)) return status;
  const int32_t status =
      ask_text(r, u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('InstanceName'))", &instance);
  if (status && status != GXE_NULL_VALUE) return status;
  const auto cut = [](TextView name) { return Text(name.substr(0, 27)); };
  Text name =
      u"##GX_user_list_" + decimal(getpid()) + u"_" + decimal(gettid()) + u"_" + cut(view(host));
  if (!instance.empty()) name += u"/" + cut(instance);
  NamePart part(name + u"_" + cut(view(database)));
  part.is_exact = true;
  *table = as_identifier(part, kSqlServer);
  return GXE_SUCCESS;
}

int32_t ask_user_list(Request& r, const Text& administrator, Targets* targets) {
  Text table;
  if (int32_t status = name_user_list(r, &table)) return status;
  const auto read = [&](const WChar* select) {
    return ask(r, {kSqlServer, (select + table).c_str(), kOther, kPrincipalKinds}, targets);
  };
  const int32_t found = read(u"SELECT user_name, type from ");
  if (found != GXE_TABLE_NOT_FOUND) return found;
  if (int32_t status = run_statement(
          r, u"CREATE TABLE " + table + u" (user_name NVARCHAR(128), type varchar(1))"))
    return status;
  if (int32_t status = run_statement(r, u"INSERT INTO " + table + u" EXECUTE " +
                                            as_identifier(NamePart(administrator), kSqlServer) +
                                            u".KOB_get_user_list")) {
    // An empty table would tell the next caller that there is nobody.
    OwnStream stream;
    run_question(r.handle(), (u"DROP TABLE " + table).c_str(), &stream);
    return status;
  }
  return read(u"select user_name, type from ");
}

int32_t ask_sql_server(Request& r, Targets* targets) {
  constexpr int32_t kHasProcedure = 104012;
  int32_t has_tables = 0;
  WChar administrator[130] = {};
  if (int32_t status = GX_connection_is_mvl(r.handle(), &has_tables)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(r.handle(), administrator)) return status;
  if (has_tables && r.connection().instance_release.release >= kHasProcedure)
    return ask_user_list(r, administrator, targets);
  const int32_t status =
      ask(r,
          {kSqlServer,
           u"SELECT USER_NAME(principal_id),type FROM sys.database_principals WHERE is_fixed_role "
           u"<> 1 AND USER_NAME(principal_id) <> 'dbo' ",
           kOther, kPrincipalKinds},
          targets);
  if (status != GXE_TABLE_NOT_FOUND) return status;
  return ask(
      r,
      {kSqlServer, u"SELECT USER_NAME(uid), issqlrole + isapprole AS r FROM sysusers", kRole, "01"},
      targets);
}

int32_t ask(Request& r, int32_t dbms, Targets* targets) {
  WChar user[130] = {};
  int32_t status = GXE_SUCCESS;
  switch (dbms) {
    case kSqlServer:
      return ask_sql_server(r, targets);
    case kAltibase:
      return ask_altibase(r, targets);
    case kInformix:
      status = ask_all(r, dbms, targets);
      if (!status) status = GX_connection_get_user_nameW(r.handle(), user);
      return status ? status : targets->add(user, kUser);
    case kOracle:
    case kRedshift:
      status = ask_all(r, dbms, targets);
      return status ? status : targets->add(u"PUBLIC", kEverybody);
    case kPostgresql:
      status = ask_postgresql(r, targets);
      return status ? status : targets->add(u"PUBLIC", kEverybody);
    case kDb2:
    case kDb2Zos:
    case kTeradata:
    case kHana:
    case kDameng:
      return ask_all(r, dbms, targets);
    case kSqlite:
      return GXE_DBMS_UNSUPPORTED;
    case kBigquery:
    case kSnowflake:
      return GXE_NOT_IMPLEMENTED;
    default:
      return GXE_INVALID_PARAMETER;
  }
}

int32_t get(GX_CONNECTION* connection, WChar*** names, int32_t** kinds, int32_t* count) {
  empty_list(count, names, kinds);
  return request(connection, [&](Request& r) {
    if (!names || !kinds || !count) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    Targets targets;
    if (int32_t status = GXS_get_dbms_id(connection, &dbms)) return status;
    if (int32_t status = ask(r, dbms, &targets)) return status;
    targets.give(names, kinds, count);
    return GXE_SUCCESS;
  });
}

int32_t get_narrow(GX_CONNECTION* connection, char*** names, int32_t** kinds, int32_t* count) {
  empty_list(count, names);
  if (!names || !kinds || !count) return GXE_NULL_POINTER;
  WChar** wide = nullptr;
  int32_t size = 0;
  if (int32_t status = GX_connection_get_grantee_targetsW(connection, &wide, kinds, &size))
    return status;
  const int32_t status = give_narrow(size, wide, count, names);
  free_texts(size, wide);
  if (status) std::free(std::exchange(*kinds, nullptr));
  return status;
}

template <class Unit>
void free_lists(int32_t count, Unit** names, int32_t* kinds) {
  free_texts(count, names);
  std::free(kinds);
}

// One more place, or null and the old array as it was.
template <class Item>
bool grow(Item** array, int32_t count) {
  void* grown = std::realloc(*array, (static_cast<size_t>(count) + 1) * sizeof(Item));
  if (grown) *array = static_cast<Item*>(grown);
  return grown;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_add_grantee_target(const WChar* name, int32_t type, int32_t check_duplicates,
                               WChar*** targets, int32_t** target_types, int32_t* target_count) {
  if (!name || !targets || !target_types || !target_count) return GXE_NULL_POINTER;
  const int32_t count = *target_count;
  for (int32_t i = 0; check_duplicates && i < count; ++i)
    if ((*target_types)[i] == type && view((*targets)[i]) == view(name)) return GXE_SUCCESS;
  WChar* const copy = GXS_wstrdup(name);
  if (!copy || !grow(targets, count) || !grow(target_types, count)) {
    std::free(copy);
    free_lists(count, std::exchange(*targets, nullptr), std::exchange(*target_types, nullptr));
    *target_count = 0;
    return GXE_OUT_OF_MEMORY;
  }
  (*targets)[count] = copy;
  (*target_types)[count] = type;
  ++*target_count;
  return GXE_SUCCESS;
}

int32_t GX_connection_get_grantee_targetsW(GX_CONNECTION* connection, WChar*** targets,
                                           int32_t** target_types, int32_t* target_count) {
  return TRACED(get(connection, targets, target_types, target_count), ADR(connection).as("handle"),
                ADR(targets), ADR(target_types), ADR(target_count),
                OUT_EACH(*targets, *target_count), OUT_EACH(*target_types, *target_count),
                OUT(target_count));
}
int32_t GX_connection_get_grantee_targets(GX_CONNECTION* connection, char*** targets,
                                          int32_t** target_types, int32_t* target_count) {
  return told_by(connection, trace::detail::guarded([&] {
                   return get_narrow(connection, targets, target_types, target_count);
                 }));
}
void GX_connection_free_grantee_targetsW(int32_t target_count, WChar** targets,
                                         int32_t* target_types) {
  TRACED(free_lists(target_count, targets, target_types), IN(target_count),
         OPAQUE("STRING", targets), ADR(target_types));
}
void GX_connection_free_grantee_targets(int32_t target_count, char** targets,
                                        int32_t* target_types) {
  free_lists(target_count, targets, target_types);
}
