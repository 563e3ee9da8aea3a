#include "client/admin/role_sql.h"

#include "base/system/dbms.h"
#include "base/system/names.h"

namespace kob {
namespace {

// A role or a grantee for the procedures of SQL Server, which take texts.
Text national(TextView name) {
  return u"N" + as_literal(NamePart(name).letters);
}

}  // namespace

bool RoleSql::is_known() const {
  return dbms == kOracle || dbms == kSqlServer || dbms == kPostgresql;
}

Text RoleSql::name(TextView text) const {
  NamePart part(text);
  part.is_exact |= dbms == kSqlServer;  // whose brackets change nothing
  return as_identifier(part, dbms);
}
Text RoleSql::names(const std::vector<TextView>& texts) const {
  Text list;
  for (const TextView text : texts) (list += list.empty() ? u"" : u",") += name(text);
  return list;
}

Text RoleSql::exists(TextView role) const {
  const NamePart part(role, dbms);
  switch (dbms) {
    case kOracle:
      return u"select 1 from dba_roles where role = " + as_catalogue_text(part, dbms, u"upper");
    case kSqlServer:
      // What the connection has done so far is committed by it.
      return u"COMMIT;EXEC sp_helprole @rolename = " + national(role) + u";BEGIN TRANSACTION";
    default:
      return (part.is_exact ? u"select 1 from pg_catalog.pg_roles where rolname = "
                            : u"select 1 from pg_catalog.pg_roles where lower(rolname) = ") +
             as_catalogue_text(part, dbms, u"lower");
  }
}

Text RoleSql::create(TextView role, TextView options) const {
  Text statement = u"CREATE ROLE " + name(role);
  if (options.find_first_not_of(u' ') != TextView::npos) (statement += u' ') += options;
  return statement;
}
Text RoleSql::drop(TextView role) const {
  return u"DROP ROLE " + name(role);
}

std::vector<Text> RoleSql::change_members(TextView role, const std::vector<TextView>& members,
                                          TextView procedure, TextView verb) const {
  constexpr int32_t kFirstWithAlterRole = 12;
  std::vector<Text> statements;
  for (const TextView member : members) {
    Text& s = statements.emplace_back();
    if (version < kFirstWithAlterRole) {
      ((s += u"EXEC ") += procedure) +=
          u" @rolename = " + national(role) + u", @membername = " + national(member);
    } else {
      ((s += u"ALTER ROLE " + name(role) + u' ') += verb) += u" MEMBER " + name(member);
    }
  }
  return statements;
}

std::vector<Text> RoleSql::grant(TextView role, const std::vector<TextView>& grantees,
                                 bool admin_option) const {
  if (dbms == kSqlServer) return change_members(role, grantees, u"sp_addrolemember", u"ADD");
  return {u"GRANT " + name(role) + u" TO " + names(grantees) +
          (admin_option ? u" WITH ADMIN OPTION" : u"")};
}

std::vector<Text> RoleSql::revoke(TextView role, const std::vector<TextView>& grantees,
                                  bool admin_option, bool cascade) const {
  if (dbms == kSqlServer) return change_members(role, grantees, u"sp_droprolemember", u"DROP");
  if (dbms == kPostgresql) {
    return {(admin_option ? u"REVOKE ADMIN OPTION FOR " : u"REVOKE ") + name(role) + u" FROM " +
            names(grantees) + (cascade ? u" CASCADE" : u"")};
  }
  std::vector<Text> statements;
  for (const TextView grantee : grantees)
    statements.push_back(u"REVOKE " + name(role) + u" FROM " + name(grantee));
  return statements;
}

}  // namespace kob
