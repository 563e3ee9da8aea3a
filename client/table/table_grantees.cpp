// Who has which rights on a table, and what a grantee is: asked of the DBMS's own catalogue, since
// servers have no commands for it. What differs between databases are rows of data.
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/narrow_list.h"
#include "base/system/parameter_text.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/connection/record_list.h"
#include "client/layer/table_rows.h"
#include "client/stream/sql_question.h"
#include "client/table/found_names.h"
#include "client/table/grantee_questions.h"
#include "client/table/table_owner.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/connection_user.h"
#include "kob/database.h"
#include "kob/grantees.h"
#include "kob/table.h"

namespace kob {

int32_t altibase_has_roles(GX_CONNECTION* handle, bool* has_roles) {
  WChar version[1025] = {};
  uint8_t parts[5] = {};
  if (int32_t status = GX_connection_get_dbms_version(handle, version)) return status;
  GXS_parse_altibase_version(version, parts);
  *has_roles = parts[0] >= 7 || (parts[0] == 6 && parts[1] >= 5);
  return GXE_SUCCESS;
}

namespace {

// --- Rights on a table ---

// The statements that count the grantees and give their names with their rights. In braces stands
// what is done with the owner %o or the table %t: of a name in quotes the bare comparison, without
// the functions that change the letters' case.
struct PrivilegeCatalogue {
  int32_t dbms;
  const WChar *count, *list;
};
// Without the owner and superusers.
#define KOB_GRANTS_IN_POSTGRESQL                                                               \
  u" FROM pg_catalog.pg_class t JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace CROSS " \
  u"JOIN aclexplode(relacl) LEFT JOIN pg_catalog.pg_roles r ON r.oid = grantee WHERE "         \
  u"{UPPER(nspname) = UPPER(%o)} AND {UPPER(relname) = UPPER(%t)} AND privilege_type IN "      \
  u"('SELECT','UPDATE','INSERT','DELETE') AND grantee <> relowner AND rolsuper IS NOT TRUE"
constexpr PrivilegeCatalogue kPrivileges[] = {
    {kOracle,
     u"SELECT COUNT (DISTINCT grantee) FROM all_tab_privs atp WHERE  atp.table_schema = "
     u"{upper(%o)} AND atp.table_name = {upper(%t)} AND atp.privilege IN ('SELECT', 'UPDATE', "
     u"'INSERT', 'DELETE') ",
     u"SELECT   grantee, SUM (priv) FROM   (SELECT  DISTINCT atp.grantee, atp.table_schema, "
     u"SUM(DECODE (privilege,'SELECT', 2,'UPDATE', 4,'INSERT', 8,'DELETE', 16, NULL)) priv FROM   "
     u"(SELECT  DISTINCT grantee,table_schema,table_name,privilege FROM   all_tab_privs) atp "
     u"WHERE  atp.table_schema = {upper(%o)} AND atp.table_name = {upper(%t)} AND atp.privilege "
     u"IN('SELECT', 'UPDATE', 'INSERT', 'DELETE') GROUP BY   (atp.grantee, atp.table_schema)) "
     u"GROUP BY grantee, priv"},
    {kInformix,
     u"SELECT COUNT(sa.grantee) grantee_count FROM informix.systabauth sa, informix.systables st "
     u"WHERE st.tabid = sa.tabid AND st.owner = {LOWER(%o)} AND st.tabname = {LOWER(%t)} AND "
     u"sa.tabauth[1,5] != '-----' ",
     u"SELECT TRIM(sa.grantee), (CASE /* GX_SELECT_PRIVILEGE */ WHEN (sa.tabauth[1,1] IN "
     u"('s','S') OR sa.tabauth[3,3] = '*' ) THEN 2 ELSE 0 END + CASE /* GX_UPDATE_PRIVILEGE */ "
     u"WHEN sa.tabauth[2,2] IN ('u','U') THEN 4 ELSE 0 END + CASE /* GX_INSERT_PRIVILEGE */ WHEN "
     u"sa.tabauth[4,4] IN ('i','I') THEN 8 ELSE 0 END + CASE /* GX_DELETE_PRIVILEGE */ WHEN "
     u"sa.tabauth[5,5] IN ('d','D') THEN 16 ELSE 0 END) privilege_mask FROM informix.systabauth "
     u"sa , informix.systables st WHERE st.tabid = sa.tabid AND st.owner = {LOWER(%o)} AND "
     u"st.tabname = {LOWER(%t)} AND sa.tabauth[1,5] != '-----' "},
    {kDb2,
     u"SELECT COUNT (DISTINCT grantee) grantee_count FROM syscat.tabauth au WHERE au.grantee != "
     u"{UPPER(%o)} AND au.tabschema = {UPPER(%o)} AND au.tabname = {UPPER(%t)} AND (au.selectauth "
     u"IN ('Y','G') OR au.insertauth IN ('Y','G') OR au.deleteauth IN ('Y','G') OR au.updateauth "
     u"IN ('Y','G')) ",
     u"SELECT RTRIM(au.grantee), (MAX(CASE WHEN au.selectauth IN ('Y','G') THEN 2 ELSE 0 END) + "
     u"MAX(CASE WHEN au.updateauth IN ('Y','G') THEN 4 ELSE 0 END) + MAX(CASE WHEN au.insertauth "
     u"IN ('Y','G') THEN 8 ELSE 0 END) + MAX(CASE WHEN au.deleteauth IN ('Y','G') THEN 16 ELSE 0 "
     u"END)) privilege_mask FROM syscat.tabauth au WHERE au.grantee != {UPPER(%o)} AND "
     u"au.tabschema = {UPPER(%o)} AND au.tabname = {UPPER(%t)} AND (au.selectauth IN ('Y','G') OR "
     u"au.insertauth IN ('Y','G') OR au.updateauth IN ('Y','G') OR au.deleteauth IN ('Y','G') ) "
     u"GROUP BY au.grantee"},
    // Its information schema tells the owner only what he and his roles have given themselves.
    {kPostgresql, u"SELECT COUNT (DISTINCT grantee)::INTEGER" KOB_GRANTS_IN_POSTGRESQL,
     u"SELECT CASE grantee WHEN 0 THEN 'PUBLIC' ELSE rolname END::VARCHAR(128), SUM(DISTINCT CASE "
     u"privilege_type WHEN 'SELECT' THEN 2 WHEN 'UPDATE' THEN 4 WHEN 'INSERT' THEN 8 ELSE 16 "
     u"END)::INTEGER AS priv" KOB_GRANTS_IN_POSTGRESQL " GROUP BY grantee, rolname"},
    {kDb2Zos,
     u"SELECT COUNT (grantee) grantee_count FROM sysibm.systabauth au WHERE au.grantee != "
     u"{UPPER(%o)} AND au.tcreator = {UPPER(%o)} AND au.ttname = {UPPER(%t)} AND au.granteetype "
     u"IN (' ','L') AND (au.selectauth IN ('Y','G') OR au.insertauth IN ('Y','G') OR "
     u"au.deleteauth IN ('Y','G') OR au.updateauth IN ('Y','G')) ",
     u"SELECT au.grantee , (CASE WHEN au.selectauth IN ('Y','G') THEN 2 ELSE 0 END + CASE WHEN "
     u"au.updateauth IN ('Y','G') THEN 4 ELSE 0 END + CASE WHEN au.insertauth IN ('Y','G') THEN 8 "
     u"ELSE 0 END + CASE WHEN au.deleteauth IN ('Y','G') THEN 16 ELSE 0 END) privilege_mask FROM "
     u"sysibm.systabauth au WHERE au.grantee != {UPPER(%o)} AND au.tcreator = {UPPER(%o)} AND "
     u"au.ttname = {UPPER(%t)} AND au.granteetype IN (' ','L') AND (au.selectauth IN ('Y','G') OR "
     u"au.insertauth IN ('Y','G') OR au.updateauth IN ('Y','G') OR au.deleteauth IN ('Y','G')) "},
    {kTeradata,
     u"SELECT COUNT (DISTINCT grantee) FROM (SELECT RoleName AS grantee FROM   dbc.AllRoleRightsV "
     u"WHERE  DatabaseName = {%o} AND TableName = {%t} AND AccessRight IN ('I','U','D','R') UNION "
     u"SELECT UserName AS grantee FROM   dbc.AllRightsV WHERE  DatabaseName = {%o} AND TableName "
     u"= {%t} AND AccessRight IN ('I','U','D','R') AND UserName <> CURRENT_USER) r",
     u"SELECT grantee,SUM (privs) FROM (SELECT RoleName AS grantee, SUM (DISTINCT CASE "
     u"AccessRight WHEN 'R'  THEN 2 /* GX_SELECT_PRIVILEGE */ ELSE 0 END +  CASE AccessRight WHEN "
     u"'U'  THEN 4 /* GX_UPDATE_PRIVILEGE */ ELSE 0 END +  CASE AccessRight WHEN 'I'  THEN 8 /* "
     u"GX_INSERT_PRIVILEGE */ ELSE 0 END +  CASE AccessRight WHEN 'D'  THEN 16 /* "
     u"GX_DELETE_PRIVILEGE */ ELSE 0  END) AS privs FROM   dbc.AllRoleRightsV WHERE  DatabaseName "
     u"= {%o} AND TableName = {%t} AND AccessRight IN ('I','U','D','R') GROUP BY grantee UNION "
     u"SELECT UserName AS grantee, SUM (DISTINCT CASE AccessRight WHEN 'R'  THEN 2 /* "
     u"GX_SELECT_PRIVILEGE */ ELSE 0 END +  CASE AccessRight WHEN 'U'  THEN 4 /* "
     u"GX_UPDATE_PRIVILEGE */ ELSE 0 END +  CASE AccessRight WHEN 'I'  THEN 8 /* "
     u"GX_INSERT_PRIVILEGE */ ELSE 0 END +  CASE AccessRight WHEN 'D'  THEN 16 /* "
     u"GX_DELETE_PRIVILEGE */ ELSE 0  END) AS privs FROM dbc.AllRightsV WHERE  DatabaseName = "
     u"{%o} AND TableName = {%t} AND AccessRight IN ('I','U','D','R') AND UserName <> "
     u"CURRENT_USER GROUP BY grantee) r GROUP BY grantee,privs "},
    {kHana,
     u"SELECT COUNT (DISTINCT grantee) FROM GRANTED_PRIVILEGES GP WHERE  GP.SCHEMA_NAME = "
     u"{upper(%o)} AND GP.OBJECT_NAME = {upper(%t)} AND GP.privilege IN ('SELECT', 'UPDATE', "
     u"'INSERT', 'DELETE') ",
     u"SELECT   grantee, SUM (priv) FROM   (SELECT  DISTINCT GP.grantee, GP.SCHEMA_NAME, SUM(MAP "
     u"(privilege,'SELECT', 2,'UPDATE', 4,'INSERT', 8,'DELETE', 16, NULL)) priv FROM   (SELECT "
     u"DISTINCT grantee,SCHEMA_NAME,OBJECT_NAME,privilege FROM   GRANTED_PRIVILEGES) GP WHERE  "
     u"GP.SCHEMA_NAME = {upper(%o)} AND GP.OBJECT_NAME = {upper(%t)} AND GP.privilege "
     u"IN('SELECT', 'UPDATE', 'INSERT', 'DELETE') GROUP BY GP.grantee, GP.SCHEMA_NAME) GROUP BY "
     u"grantee, priv"},
    {kAltibase,
     u"SELECT CAST (COUNT (DISTINCT g.grantee_id) AS INTEGER) FROM   system_.sys_users_ u INNER "
     u"JOIN (SELECT table_name,table_id,user_id FROM   system_.sys_tables_  WHERE  table_type IN "
     u"('T','V')) t ON (u.user_id = t.user_id) INNER JOIN system_.sys_grant_object_ g ON "
     u"(t.table_id = g.obj_id) WHERE  u.user_name = {UPPER(%o)} AND t.table_name = {UPPER(%t)} ",
     u"SELECT u2.user_name,cast (SUM (DISTINCT CASE g.priv_id WHEN 107 THEN 2 /* "
     u"GX_SELECT_PRIVILEGE */  ELSE 0 END +  CASE g.priv_id WHEN 105 THEN 8 /* "
     u"GX_INSERT_PRIVILEGE */  ELSE 0 END +  CASE g.priv_id WHEN 108  THEN 4 /* "
     u"GX_UPDATE_PRIVILEGE */  ELSE 0 END +  CASE g.priv_id WHEN 102  THEN 16 /* "
     u"GX_DELETE_PRIVILEGE */  ELSE 0  END) AS INTEGER) AS mask  FROM   system_.sys_grant_object_ "
     u"g INNER JOIN  (SELECT table_name,table_id,user_id FROM   system_.sys_tables_  WHERE  "
     u"table_type IN ('T','V')) t ON (g.obj_id = t.table_id) INNER JOIN system_.sys_users_ u ON "
     u"(g.user_id = u.user_id) INNER JOIN system_.sys_users_ u2 ON (g.grantee_id = u2.user_id) "
     u"WHERE  u.user_name = {UPPER (%o)} AND t.table_name = {UPPER (%t)} GROUP BY u2.user_name "},
    {kDameng,
     u"SELECT CAST (COUNT (DISTINCT g.urid) AS INTEGER)   FROM sys.sysobjects  t INNER JOIN   "
     u"(SELECT urid, objid, grantor      FROM sys.sysgrants)  g   ON (g.objid = t.id AND "
     u"t.subtype$ IN ('UTAB','VIEW')) INNER JOIN   (SELECT id, name      FROM sys.sysobjects     "
     u"WHERE type$ = 'UR')  owner   ON (owner.id = g.grantor)  WHERE owner.name = {UPPER(%o)}   "
     u"AND  t.name = {UPPER(%t)} ",
     u"SELECT grantee.name, CAST(SUM(DISTINCT CASE WHEN g.pv=8192 OR g.pv=8154 OR g.pv=8169  THEN "
     u"2 /* GX_SELECT_PRIVILEGE */  ELSE 0 END + CASE WHEN g.pv=8193 OR g.pv=8148 OR g.pv=8163  "
     u"THEN 8 /* GX_INSERT_PRIVILEGE */  ELSE 0 END + CASE WHEN g.pv=8195 OR g.pv=8150 OR "
     u"g.pv=8165  THEN 4 /* GX_UPDATE_PRIVILEGE */  ELSE 0 END + CASE WHEN g.pv=8194 OR g.pv=8152 "
     u"OR g.pv=8167  THEN 16 /* GX_DELETE_PRIVILEGE */  ELSE 0 END) AS INTEGER) AS mask FROM   "
     u"sys.sysobjects  t INNER JOIN   (SELECT urid, objid, grantor, privid as pv      FROM "
     u"sys.sysgrants)  g   ON  (g.objid = t.id AND t.subtype$ IN ('UTAB', 'VIEW')) INNER JOIN   "
     u"(SELECT id, name      FROM sys.sysobjects     WHERE type$ = 'UR') owner   ON  (owner.id = "
     u"g.grantor) INNER JOIN   (SELECT id, name      FROM sys.sysobjects     WHERE type$ = 'UR') "
     u"grantee   ON  (grantee.id = g.urid) WHERE  owner.name = {UPPER(%o)}   AND  t.name = "
     u"{UPPER(%t)} GROUP BY grantee.name"},
    {kRedshift,
     u"SELECT COUNT (DISTINCT grantee)::INTEGER FROM (SELECT grantee FROM "
     u"INFORMATION_SCHEMA.table_privileges WHERE {UPPER(TABLE_SCHEMA) = UPPER(%o)} AND "
     u"{UPPER(TABLE_NAME) = UPPER(%t)} AND privilege_type IN "
     u"('SELECT','UPDATE','INSERT','DELETE') AND NOT EXISTS (SELECT * FROM pg_catalog.pg_user "
     u"WHERE grantee = usename AND usesuper = TRUE) UNION SELECT grantee FROM "
     u"INFORMATION_SCHEMA.role_table_grants WHERE {UPPER(TABLE_SCHEMA) = UPPER(%o)} AND "
     u"{UPPER(TABLE_NAME) = UPPER(%t)} AND privilege_type IN "
     u"('SELECT','UPDATE','INSERT','DELETE') AND NOT EXISTS (SELECT * FROM pg_catalog.pg_user "
     u"WHERE grantee = usename AND usesuper = TRUE) ) AS t",
     u"SELECT DISTINCT grantee, SUM(CASE WHEN privilege_type = 'SELECT' THEN 2 WHEN "
     u"privilege_type = 'UPDATE' THEN 4 WHEN privilege_type = 'INSERT' THEN 8 WHEN privilege_type "
     u"= 'DELETE' THEN 16 ELSE NULL END)::INTEGER AS priv FROM (SELECT grantee, privilege_type "
     u"FROM INFORMATION_SCHEMA.table_privileges WHERE {UPPER(TABLE_SCHEMA) = UPPER(%o)} AND "
     u"{UPPER(TABLE_NAME) = UPPER(%t)} AND privilege_type IN "
     u"('SELECT','UPDATE','INSERT','DELETE') AND NOT EXISTS (SELECT * FROM pg_catalog.pg_user "
     u"WHERE grantee = usename AND usesuper = TRUE) UNION SELECT grantee, privilege_type FROM "
     u"INFORMATION_SCHEMA.role_table_grants WHERE {UPPER(TABLE_SCHEMA) = UPPER(%o)} AND "
     u"{UPPER(TABLE_NAME) = UPPER(%t)} AND privilege_type IN "
     u"('SELECT','UPDATE','INSERT','DELETE') AND NOT EXISTS (SELECT * FROM pg_catalog.pg_user "
     u"WHERE grantee = usename AND usesuper = TRUE) ) AS t GROUP BY (grantee)"},
};

// "UPPER(NAME) = UPPER('x')" without its functions.
Text without_functions(TextView comparison) {
  Text bare;
  for (const WChar c : comparison) {
    if (c == u'(') {
      while (bare.ends_with(u' ')) bare.pop_back();
      while (!bare.empty() && bare.back() != u' ') bare.pop_back();
    } else if (c != u')') {
      bare += c;
    }
  }
  return bare;
}

Text fill(TextView form, const NamePart& owner, const NamePart& table, int32_t dbms) {
  Text sql;
  while (true) {
    const size_t begin = form.find(u'{');
    sql += form.substr(0, begin);
    if (begin == form.npos) return sql;
    const size_t end = form.find(u'}', begin);
    Text comparison(form.substr(begin + 1, end - begin - 1));
    const bool is_owner = comparison.find(u"%o") != Text::npos;
    const NamePart& name = is_owner ? owner : table;
    if (name.is_exact) comparison = without_functions(comparison);
    comparison.replace(comparison.find(u'%'), 2, as_literal(name.letters, dbms));
    sql += comparison;
    form = form.substr(end + 1);
  }
}

struct Grantees {
  std::vector<Text> names;
  std::vector<int32_t> masks;
};

int32_t read_grantees(GX_STREAM* stream, Grantees* found) {
  int32_t status = GXE_SUCCESS;
  while (!(status = GX_stream_fetch(stream))) {
    Text name;
    int64_t mask = 0;  // databases give their sums different types
    if (int32_t failed = read_text(stream, 1, &name)) return failed;
    if (int32_t failed = GX_stream_get_int64(stream, 2, &mask)) return failed;
    found->names.push_back(std::move(name));
    found->masks.push_back(static_cast<int32_t>(mask));
  }
  return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
}

int32_t run_on(GX_STREAM* stream, const Text& sql) {
  const int32_t status = GX_stream_prepare_sqlW(stream, sql.c_str());
  return status ? status : GX_stream_execute(stream);
}

// Others may give and take rights between the two questions: the second tells how many there are.
int32_t ask_catalogue(Request& r, const PrivilegeCatalogue& catalogue, const NamePart& owner,
                      const NamePart& table, Grantees* found) {
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(r.handle(), &made)) return status;
  const OwnStream stream(made);
  int64_t count = 0;
  int32_t status = run_on(made, fill(catalogue.count, owner, table, catalogue.dbms));
  if (!status) status = GX_stream_fetch(made);
  if (!status) status = get_number(made, &count);
  if (status) {
    keep_error(r, made);
    return status;
  }
  if (GX_stream_close(made, 1)) return GXE_FAILED;
  if (count < 1) return GXE_SUCCESS;
  status = run_on(made, fill(catalogue.list, owner, table, catalogue.dbms));
  if (!status) status = read_grantees(made, found);
  if (status) keep_error(r, made);
  return status;
}

// --- SQL Server, whose table may be in another database ---

Text sql_server_question(int32_t version, const Text& table) {
  if (version >= 9)
    return u"SELECT  distinct grantee, sum(distinct priv) FROM (SELECT "
           u"USER_NAME(grantee_principal_id) grantee, priv = CASE type  WHEN 'SL' THEN 2  WHEN "
           u"'UP' THEN 4  WHEN 'IN' THEN 8  WHEN 'DL' THEN 16 END FROM  sys.database_permissions "
           u"where class = 1 AND  major_id = OBJECT_ID(" +
           table +
           u") AND type in ('SL','UP','DL','IN') AND state IN ('G', 'W')) p GROUP BY grantee";
  return u"SELECT distinct grantee, sum(distinct priv) FROM (SELECT USER_NAME(uid) grantee, priv = "
         u"CASE action  WHEN 193 THEN 2  WHEN 197 THEN 4  WHEN 195 THEN 8  WHEN 196 THEN 16 END "
         u"FROM dbo.sysprotects where id = OBJECT_ID(" +
         table +
         u") AND  action in (193,195,196,197) AND protecttype IN (204,205)) p GROUP BY grantee";
}

int32_t ask_sql_server(Request& r, const WChar* database, const Text& table, Grantees* found) {
  int32_t version = 0;
  WChar before[1025] = {};
  if (int32_t status = ask_sql_server_version(r, &version)) return status;
  if (int32_t status = GX_connection_get_databaseW(r.handle(), before)) return status;
  const bool is_elsewhere = *database && !equal_ignoring_case(view(database), view(before));
  if (is_elsewhere)
    if (int32_t status = GX_database_useW(r.handle(), database)) return status;
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql_server_question(version, table).c_str(), &stream);
  if (!status) status = read_grantees(stream.get(), found);
  if (status) keep_error(r, stream.get());
  stream.reset();
  const int32_t back = is_elsewhere ? GX_database_useW(r.handle(), before) : GXE_SUCCESS;
  return status ? status : back;
}

int32_t find_grantees(Request& r, const WChar* table, Grantees* found) {
  int32_t dbms = 0;
  WChar database[129] = {}, owner[1025] = {}, name[160] = {}, no_column[129] = {};
  Text known;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &dbms)) return status;
  if (int32_t status = find_table(r.handle(), dbms, view(table), &known)) return status;
  table = known.c_str();
  if (int32_t status =
          GX_table_parse_qualified_nameW(r.handle(), table, database, owner, name, no_column, 0))
    return status;
  if (dbms == kSqlite) return GXE_SUCCESS;
  NamePart schema;
  if (int32_t status = find_owner(r.handle(), dbms, table, view(owner), &schema)) return status;
  NamePart bare(view(name), dbms);
  if (dbms == kPostgresql && !bare.is_exact) {
    bare.letters = lower(bare.letters);  // and not those of a "Towns" beside towns
    bare.is_exact = true;
  }
  if (dbms == kSqlServer)
    return ask_sql_server(
        r, NamePart(view(database)).letters.c_str(),
        as_literal(as_identifier(schema, dbms) + u"." + as_identifier(bare, dbms), dbms), found);
  const auto* catalogue = std::ranges::find(kPrivileges, dbms, &PrivilegeCatalogue::dbms);
  return catalogue == std::end(kPrivileges) ? GXE_NOT_IMPLEMENTED
                                            : ask_catalogue(r, *catalogue, schema, bare, found);
}

template <class Item>
Item* copied(const std::vector<Item>& items) {
  auto* list = static_cast<Item*>(std::malloc(std::max<size_t>(items.size(), 1) * sizeof(Item)));
  if (list) std::ranges::copy(items, list);
  return list;
}

int32_t get_privileges(GX_CONNECTION* handle, const WChar* table, int32_t* count,
                       int32_t** privileges, WChar*** grantees) {
  empty_list(count, privileges, grantees);
  return request(handle, [&](Request& r) {
    constexpr size_t kRoom = 130;
    if (!count || !privileges || !grantees) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    Grantees found;
    if (int32_t status = find_grantees(r, table, &found)) return status;
    if (found.names.empty()) return GXE_SUCCESS;
    std::unique_ptr<int32_t, FreeMemory> masks(copied(found.masks));
    if (!masks) return GXE_OUT_OF_MEMORY;
    if (int32_t status = give_texts(found.names, count, grantees, kRoom)) return status;
    *privileges = masks.release();
    return GXE_SUCCESS;
  });
}

int32_t get_narrow_privileges(GX_CONNECTION* handle, const char* table, int32_t* count,
                              int32_t** privileges, char*** grantees) {
  empty_list(count, privileges, grantees);
  if (int32_t status = check_handle(handle)) return status;
  if (!count || !privileges || !grantees) return GXE_NULL_POINTER;
  WChar** wide = nullptr;
  int32_t size = 0;
  if (int32_t status = call_wide(GX_table_get_grantee_privilege_listW, handle,
                                 NarrowText{table, kMaxTableName}, &size, privileges, &wide))
    return status;
  const int32_t status = give_narrow(size, wide, count, grantees);
  free_texts(size, wide);
  if (status) std::free(std::exchange(*privileges, nullptr));
  return status;
}

// --- What grantees are ---

// `kinds` are pairs of a first letter, or a digit, in the second column and what it stands for;
// without them each name that comes is a user. Who does not come is `otherwise`. %n are the names.
struct KindCatalogue {
  int32_t dbms;
  const WChar* sql;
  int16_t otherwise;
  const char* kinds = nullptr;
  bool is_exact = false;  // whether letters' case counts
};
constexpr KindCatalogue kKinds[] = {
    {kOracle, u"SELECT au.username FROM all_users au WHERE au.username IN (%n) ", 2, nullptr, true},
    {kInformix, u"SELECT TRIM(username), usertype FROM informix.sysusers WHERE username IN (%n)", 1,
     "G2"},
    {kSqlServer, u"SELECT name, type FROM sys.database_principals WHERE name IN (%n)", 0,
     "A2G2R2C1K1S1U1"},
    {kDb2, u"SELECT RTRIM(AUTHID), AUTHIDTYPE FROM SYSIBMADM.AUTHORIZATIONIDS WHERE AUTHID IN (%n)",
     0, "G3R2U1"},
    {kPostgresql,
     u"SELECT rolname, CASE WHEN rolcanlogin THEN 1 ELSE 2 END::SMALLINT AS role_type FROM "
     u"pg_catalog.pg_roles WHERE rolname IN (%n) ",
     2, "11"},
    {kDb2Zos, u"SELECT DISTINCT GRANTEE, GRANTEETYPE FROM SYSIBM.SYSUSERAUTH WHERE GRANTEE IN (%n)",
     1, "L2"},
    {kTeradata, u"SELECT DISTINCT UserName FROM dbc.AllRightsV WHERE UserName IN (%n) ", 2, nullptr,
     true},
    {kHana, u"SELECT u.user_name FROM users u WHERE u.user_name IN (%n) ", 2, nullptr, true},
    {kAltibase, u"SELECT user_name,user_type FROM system_.sys_users_ WHERE user_name IN (%n)", 0,
     "R2U1"},
    {kDameng,
     u"SELECT DISTINCT name  FROM sysobjects WHERE type$ = 'UR'   AND subtype$ = 'USER'   AND name "
     u"in (%n)",
     2, nullptr, true},
    {kRedshift,
     u"SELECT usename, 1 from pg_catalog.pg_user WHERE usename NOT IN(SELECT groname FROM "
     u"pg_group) "
     u"AND usename IN(%n) UNION ALL SELECT groname, 3 from pg_catalog.pg_group WHERE groname "
     u"IN(%n)",
     2, "1133"}};
constexpr KindCatalogue kOldSqlServer = {
    kSqlServer,
    u"SELECT name, type = CASE  WHEN isntgroup = 1 THEN 'G' WHEN isntuser  = 1 THEN 'U'  WHEN "
    u"issqluser = 1 THEN 'S'  WHEN isapprole = 1 THEN 'A'  WHEN issqlrole = 1 THEN 'R' END  FROM "
    u"dbo.sysusers  WHERE name IN (%n)",
    0, "A2G2R2C1K1S1U1"};

// PUBLIC is everybody, of whom these two have no row.
bool has_no_row(int32_t dbms, TextView name) {
  return (dbms == kPostgresql || dbms == kRedshift) && equal_ignoring_case(name, u"PUBLIC");
}

Text question(const KindCatalogue& catalogue, const std::vector<Text>& names) {
  Text list;
  for (const Text& name : names)
    if (!has_no_row(catalogue.dbms, name))
      list.append(list.empty() ? u" " : u", ").append(as_literal(name, catalogue.dbms));
  if (list.empty()) return {};
  Text sql;
  TextView rest = catalogue.sql;
  for (size_t at; (at = rest.find(u"%n")) != rest.npos; rest = rest.substr(at + 2))
    sql.append(rest.substr(0, at)).append(list);
  return sql.append(rest);
}

int32_t ask_kinds(Request& r, const KindCatalogue& catalogue, const std::vector<Text>& names,
                  std::vector<int16_t>* kinds) {
  kinds->assign(names.size(), catalogue.otherwise);
  const Text sql = question(catalogue, names);
  if (sql.empty()) return GXE_SUCCESS;
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql.c_str(), &stream);
  while (!status && !(status = GX_stream_fetch(stream.get()))) {
    Text found;
    int32_t kind = GX_GRANTEE_USER;
    status = read_text(stream.get(), 1, &found);
    if (!status && catalogue.kinds)
      status = read_kind(stream.get(), catalogue.kinds, catalogue.otherwise, &kind);
    for (size_t i = 0; i < names.size() && !status; ++i)
      if (catalogue.is_exact ? names[i] == found : equal_ignoring_case(names[i], found))
        (*kinds)[i] = static_cast<int16_t>(kind);
  }
  if (status == GXE_STREAM_FINISHED) return GXE_SUCCESS;
  keep_error(r, stream.get());
  return status;
}

int32_t find_kinds(Request& r, int32_t dbms, const std::vector<Text>& names,
                   std::vector<int16_t>* kinds) {
  const auto* catalogue = std::ranges::find(kKinds, dbms, &KindCatalogue::dbms);
  if (catalogue == std::end(kKinds)) return GXE_NOT_IMPLEMENTED;
  if (dbms == kSqlServer) {
    int32_t version = 0;
    if (int32_t status = ask_sql_server_version(r, &version)) return status;
    if (version < 9) catalogue = &kOldSqlServer;
  }
  if (dbms == kAltibase) {
    bool has_roles = false;
    if (int32_t status = altibase_has_roles(r.handle(), &has_roles)) return status;
    if (!has_roles) {
      kinds->assign(names.size(), GX_GRANTEE_USER);
      return GXE_SUCCESS;
    }
  }
  return ask_kinds(r, *catalogue, names, kinds);
}

int32_t get_kinds(GX_CONNECTION* handle, int32_t count, const WChar* const* grantees,
                  int16_t** types) {
  empty_list(types);
  return request(handle, [&](Request& r) {
    if (!grantees || !types) return GXE_NULL_POINTER;
    if (count < 1) return GXE_INVALID_PARAMETER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    const size_t longest = dbms == kSqlServer ? 128 : 129;
    std::vector<Text> names;
    for (int32_t i = 0; i < count; ++i) {
      if (!grantees[i]) return GXE_NULL_POINTER;
      if (!*grantees[i] || view(grantees[i]).size() > longest) return GXE_INVALID_PARAMETER;
      names.push_back(NamePart(view(grantees[i])).letters);
    }
    if (dbms == kSqlite) return GXE_SUCCESS;
    std::vector<int16_t> kinds;
    if (int32_t status = find_kinds(r, dbms, names, &kinds)) return status;
    *types = copied(kinds);
    return *types ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
  });
}

}  // namespace

int32_t read_kind(GX_STREAM* stream, const char* kinds, int32_t otherwise, int32_t* kind) {
  Text text;
  int32_t status = read_text(stream, 2, &text);
  if (status == GXE_WRONG_COLUMN_TYPE) {
    int16_t small = 0;
    int32_t number = 0;
    status = GX_stream_get_smallint(stream, 2, &small);
    number = small;
    if (status == GXE_WRONG_COLUMN_TYPE) status = GX_stream_get_integer(stream, 2, &number);
    text = static_cast<WChar>(u'0' + std::clamp(number, 0, 9));
  }
  const WChar letter = text.empty() ? u' ' : text[0];
  *kind = otherwise;
  for (const char* pair = kinds; *pair; pair += 2)
    if (letter == static_cast<WChar>(pair[0])) *kind = pair[1] - '0';
  return status == GXE_NULL_VALUE ? GXE_SUCCESS : status;
}

}  // namespace kob

using namespace kob;

int32_t GX_table_get_grantee_privilege_listW(GX_CONNECTION* handle, const WChar* table_name,
                                             int32_t* num_grantees, int32_t** privileges,
                                             WChar*** grantees) {
  return TRACED(get_privileges(handle, table_name, num_grantees, privileges, grantees), ADR(handle),
                IN(table_name), OUT(num_grantees), OUT_EACH(*privileges, *num_grantees),
                OUT_EACH(*grantees, *num_grantees));
}
int32_t GX_table_get_grantee_privilege_list(GX_CONNECTION* handle, const char* table_name,
                                            int32_t* num_grantees, int32_t** privileges,
                                            char*** grantees) {
  return told_by(handle, trace::detail::guarded([&] {
                   return get_narrow_privileges(handle, table_name, num_grantees, privileges,
                                                grantees);
                 }));
}
void GX_table_free_grantee_listW(int32_t num_grantees, WChar** grantees) {
  TRACED(free_texts(num_grantees, grantees), IN(num_grantees), OPAQUE("STRING", grantees));
}
void GX_table_free_grantee_list(int32_t num_grantees, char** grantees) {
  TRACED(free_texts(num_grantees, grantees), IN(num_grantees), OPAQUE("STRING", grantees));
}
void GX_table_free_privilege_list(int32_t* privileges) {
  TRACED(std::free(privileges), ADR(privileges));
}

int32_t GX_table_get_grantee_typesW(GX_CONNECTION* handle, int32_t num_grantees,
                                    const WChar* const* grantees, int16_t** grantee_types) {
  return TRACED(get_kinds(handle, num_grantees, grantees, grantee_types), ADR(handle),
                IN(num_grantees), IN_EACH(grantees, num_grantees), trace::after([&] {
                  if (*grantee_types)
                    trace::write_each("grantee_types", *grantee_types, num_grantees,
                                      trace::kOutput);
                }));
}
int32_t GX_table_get_grantee_types(GX_CONNECTION* handle, int32_t num_grantees,
                                   const char* const* grantees, int16_t** grantee_types) {
  empty_list(grantee_types);
  return trace::detail::guarded([&]() {
    if (int32_t status = check_handle(handle)) return status;
    const WidenedArray wide(num_grantees, grantees);
    return wide.status()
               ? wide.status()
               : GX_table_get_grantee_typesW(handle, num_grantees, wide.get(), grantee_types);
  });
}
void GX_table_free_grantee_type_list(int16_t* grantee_types) {
  TRACED(std::free(grantee_types), ADR(grantee_types));
}
