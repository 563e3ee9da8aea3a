#include "kob/privileges.h"

#include <memory>
#include <vector>

#include "base/system/dbms.h"
#include "base/system/narrow_output.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/connection/table_name.h"
#include "client/table/column_parts.h"
#include "client/table/table_owner.h"
#include "client/trace/traced.h"
#include "kob/connection.h"
#include "kob/connection_names.h"
#include "kob/registration.h"
#include "kob/table.h"

namespace kob {
namespace {

constexpr size_t kMaxUser = 128;
constexpr size_t kMaxAskedTable = 290;  // of the questions

int32_t check_user(const WChar* user) {
  if (!user) return GXE_NULL_POINTER;
  return is_blank(user) || view(user).size() > kMaxUser ? GXE_BAD_LOGIN_USER : GXE_SUCCESS;
}

int32_t grant(GX_CONNECTION* handle, const WChar* table, int32_t privilege, int32_t grant,
              const WChar* user) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_existing_table(table)) return status;
    if (int32_t status = check_user(user)) return status;
    return changes_tables(r, {table},
                          r.call(Command::TableGrantAccess, table, privilege,
                                 static_cast<int16_t>(grant != 0), user));
  });
}

int32_t is_administrator(GX_CONNECTION* handle, const WChar* user, bool* answer) {
  constexpr int64_t kNamesKeepTheirCase = 0x10;
  int32_t dbms = 0;
  int64_t properties = 0;
  WChar name[130] = {};
  if (int32_t status = GX_connection_get_dbms_info(handle, &dbms, &properties)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(handle, name)) return status;
  const Text asked = NamePart(view(user)).letters, administrator = NamePart(view(name)).letters;
  *answer = properties & kNamesKeepTheirCase ? asked == administrator
                                             : equal_ignoring_case(asked, administrator);
  return GXE_SUCCESS;
}

int32_t revoke(GX_CONNECTION* handle, const WChar* table, int32_t privilege, const WChar* user) {
  if (int32_t status = check_existing_table(table)) return status;
  if (int32_t status = check_user(user)) return status;
  bool needs_it = false;
  if (int32_t status = is_administrator(handle, user, &needs_it)) return status;
  if (int32_t status = needs_it ? has_versions(handle, table, &needs_it) : 0) return status;
  if (needs_it) return GXE_INVALID_GRANT;
  return request(handle, [&](Request& r) {
    return changes_tables(r, {table}, r.call(Command::TableRevokeAccess, table, privilege, user));
  });
}

// The table as it is sent: without an owner of its own it is the user's.
int32_t find_source(Request& r, const WChar* owner, const WChar* table, Text* sent_owner,
                    Text* sent_table) {
  *sent_owner = view(owner);
  *sent_table = view(table);
  if (!sent_owner->empty()) return GXE_SUCCESS;
  WChar database[129] = {}, user[130] = {}, name[160] = {}, no_column[129] = {};
  if (int32_t status =
          GX_table_parse_qualified_nameW(r.handle(), table, database, user, name, no_column, 0))
    return status;
  int32_t dbms = 0;
  NamePart found;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &dbms)) return status;
  const bool lies_elsewhere = !*user && dbms == kPostgresql;  // than in a schema of the user's name
  if (lies_elsewhere) {
    if (int32_t status = find_owner(r.handle(), dbms, table, u"", &found)) return status;
  } else if (!*user) {
    if (int32_t status = GX_connection_get_user_nameW(r.handle(), user)) return status;
  }
  *sent_owner = lies_elsewhere ? as_identifier(found, dbms) : Text(view(user));
  if (*name) *sent_table = view(name);
  return GXE_SUCCESS;
}

int32_t duplicate(GX_CONNECTION* handle, const WChar* owner, const WChar* table, int32_t count,
                  const WChar* const* targets) {
  return request(handle, [&](Request& r) {
    if (!targets || !table) return GXE_NULL_POINTER;
    if (count < 1) return count < 0 ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
    for (int32_t i = 0; i < count; ++i) {
      if (view(targets[i]).empty()) return GXE_INVALID_PARAMETER;
      if (int32_t status = GXS_verify_table_name_length(targets[i])) return status;
    }
    if (view(owner).size() > kMaxUser) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    Text source_owner, source_table;
    if (int32_t status = find_source(r, owner, table, &source_owner, &source_table)) return status;
    const int32_t status =
        r.call(Command::TableDuplicatePrivileges, dynamic(source_owner.c_str()),
               dynamic(source_table.c_str()), count, sent([&](CHANLSYS* channel) {
                 int32_t status = GXE_SUCCESS;
                 for (int32_t i = 0; i < count && !status; ++i)
                   status = CH_write_dynamic_string(channel, targets[i]);
                 return status;
               }));
    for (int32_t i = 0; i < count; ++i) changes_tables(r, {targets[i]}, status);
    return status;
  });
}

int32_t check_asked_table(const WChar* table) {
  if (!*table || view(table).size() > kMaxAskedTable) return GXE_INVALID_PARAMETER;
  return GXS_verify_table_name_length(table);
}

int32_t get_permissions(GX_CONNECTION* handle, const WChar* table, int32_t* permissions) {
  return any_request(handle, [&](Request& r) {
    if (!table || !permissions) return GXE_NULL_POINTER;
    if (int32_t status = check_asked_table(table)) return status;
    return r.driver() ? r.driver()->table_get_permissions(table, permissions)
                      : r.call(Command::TableGetPermissions, table, out(permissions));
  });
}

int32_t get_user_permissions(GX_CONNECTION* handle, const WChar* user, const WChar* table,
                             int32_t* permissions) {
  return request(handle, [&](Request& r) {
    if (!permissions || !table || !user) return GXE_NULL_POINTER;
    if (int32_t status = check_asked_table(table)) return status;
    if (!*user || view(user).size() > kMaxUser) return GXE_INVALID_PARAMETER;
    return r.call(Command::TableGetUserPermissions, user, table, out(permissions));
  });
}

int32_t get_owner(GX_CONNECTION* handle, const WChar* table, WChar* owner) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 101000;
    if (!owner || !table) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (!*table || view(table).size() > kMaxTableName + 1) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    WChar found[129] = {}, database[129] = {}, name[160] = {};
    const int32_t status = dbms == kPostgresql || dbms == kSqlServer
                               ? r.call(Command::DbmsTableGetOwner, table, out(found))
                               : GXS_parse_table_name(handle, table, database, found, name);
    return status ? status : put({owner, 129}, view(found));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_grant_accessW(GX_CONNECTION* handle, const WChar* table, int32_t privilege,
                               int32_t grant, const WChar* user) {
  return TRACED(kob::grant(handle, table, privilege, grant, user), ADR(handle), IN(table),
                IN(privilege), IN_AS(bool, grant), IN(user));
}
int32_t GX_table_grant_access(GX_CONNECTION* handle, const char* table, int32_t privilege,
                              int32_t grant, const char* user) {
  return call_wide(GX_table_grant_accessW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND}, privilege, grant,
                   NarrowText{user, kMaxUser, GXE_BAD_LOGIN_USER});
}
int32_t GX_table_revoke_accessW(GX_CONNECTION* handle, const WChar* table, int32_t privilege,
                                const WChar* user) {
  return TRACED(told_by(handle, revoke(handle, table, privilege, user)), ADR(handle), IN(table),
                IN(privilege), IN(user));
}
int32_t GX_table_revoke_access(GX_CONNECTION* handle, const char* table, int32_t privilege,
                               const char* user) {
  return call_wide(GX_table_revoke_accessW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND}, privilege,
                   NarrowText{user, kMaxUser, GXE_BAD_LOGIN_USER});
}
int32_t GX_table_duplicate_privilegesW(GX_CONNECTION* handle, const WChar* source_owner,
                                       const WChar* source_table, int32_t num_target_tables,
                                       const WChar* const* tables) {
  return TRACED(duplicate(handle, source_owner, source_table, num_target_tables, tables),
                ADR(handle), IN(source_owner), IN(source_table), IN(num_target_tables),
                trace::before([&] {
                  trace::write_each("target_table", tables, num_target_tables, trace::kInput);
                }));
}
int32_t GX_table_duplicate_privileges(GX_CONNECTION* handle, const char* source_owner,
                                      const char* source_table, int32_t num_target_tables,
                                      const char* const* tables) {
  if (int32_t status = check_handle(handle)) return status;
  if (!tables || !source_table) return told_by(handle, GXE_NULL_POINTER);
  return call_wide(
      [&](auto owner, auto table) {
        const WidenedArray targets(num_target_tables, tables);
        if (targets.status()) return targets.status();
        return GX_table_duplicate_privilegesW(handle, owner, table, num_target_tables,
                                              num_target_tables > 0 ? targets.get() : &table);
      },
      NarrowText{source_owner, kMaxUser}, NarrowText{source_table, kMaxTableName});
}

int32_t GX_table_get_permissionsW(GX_CONNECTION* handle, const WChar* table, int32_t* permissions) {
  return TRACED(get_permissions(handle, table, permissions), ADR(handle), IN(table),
                OUT(permissions));
}
int32_t GX_table_get_permissions(GX_CONNECTION* handle, const char* table, int32_t* permissions) {
  return call_wide(GX_table_get_permissionsW, handle, NarrowText{table, kMaxAskedTable},
                   permissions);
}
int32_t GX_table_get_user_permissionsW(GX_CONNECTION* handle, const WChar* user, const WChar* table,
                                       int32_t* permissions) {
  return TRACED(get_user_permissions(handle, user, table, permissions), ADR(handle), IN(user),
                IN(table), OUT(permissions));
}
int32_t GX_table_get_user_permissions(GX_CONNECTION* handle, const char* user, const char* table,
                                      int32_t* permissions) {
  return call_wide(GX_table_get_user_permissionsW, handle, NarrowText{user, kMaxUser},
                   NarrowText{table, kMaxAskedTable}, permissions);
}
int32_t GX_table_get_ownerW(GX_CONNECTION* handle, const WChar* table, WChar* owner_name) {
  return TRACED(get_owner(handle, table, owner_name), ADR(handle), IN(table), OUT(owner_name));
}
int32_t GX_table_get_owner(GX_CONNECTION* handle, const char* table, char* owner_name) {
  if (!owner_name) return told_by(handle, GXE_NULL_POINTER);
  return call_narrow<129>(owner_name, [&](WChar* wide) {
    return call_wide(GX_table_get_ownerW, handle, NarrowText{table, kMaxTableName + 1}, wide);
  });
}
