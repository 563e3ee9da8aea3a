// The functions of include/kob/roles.h.
#include "kob/roles.h"

#include <utility>

#include "base/system/dbms.h"
#include "base/system/names.h"
#include "client/admin/role_sql.h"
#include "client/connection/dbms_id.h"
#include "client/stream/sql_question.h"
#include "client/stream/stream.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

constexpr size_t kMaxRole = 128, kMaxGrantee = 129, kMaxOptions = 2047;

// Runs a statement without a result. What the DBMS says of a failure goes to the connection.
int32_t run(Request& r, const Text& statement) {
  OwnStream stream;
  const int32_t status = run_question(r.handle(), statement.c_str(), &stream);
  if (!status) return GX_stream_close(stream.get(), 1) ? GXE_FAILED : GXE_SUCCESS;
  keep_error(r, stream.get());
  return status;
}

// As long as it lives, neither the trace nor the intercept file shows what is done.
class Unseen {
 public:
  explicit Unseen(CHANLSYS* channel)
      : channel_(channel),
        file_(std::exchange(channel->intercept_file, nullptr)),
        mode_(std::exchange(trace::mode, 0)) {}
  ~Unseen() {
    channel_->intercept_file = file_;
    trace::mode = mode_;
  }
  Unseen(const Unseen&) = delete;

 private:
  CHANLSYS* channel_;
  FILE* file_;
  uint32_t mode_;
};

// GXE_DBMS_OBJECT_EXISTS or GXE_OBJECT_NOT_FOUND, unless something went wrong.
int32_t find(Request& r, const RoleSql& sql, TextView role) {
  // SQL Server commits before it answers, and rows that streams still hold would be left out.
  if (sql.dbms == kSqlServer)
    if (int32_t status = GXS_flush_write_streams(r.handle(), 1, 0)) return status;
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql.exists(role).c_str(), &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  const bool is_missing =
      status == GXE_STREAM_FINISHED || (status == GXE_DBMS_ERROR && sql.dbms == kSqlServer);
  if (status && !is_missing) return status;
  if (GX_stream_close(stream.get(), 1)) return GXE_FAILED;
  return is_missing ? GXE_OBJECT_NOT_FOUND : GXE_DBMS_OBJECT_EXISTS;
}

int32_t check_name(const WChar* role) {
  if (!role) return GXE_NULL_POINTER;
  const bool is_blank = view(role).find_first_not_of(u' ') == TextView::npos;
  return is_blank || view(role).size() > kMaxRole ? GXE_BAD_LOGIN_USER : GXE_SUCCESS;
}
int32_t check(Request& r, const WChar* role, RoleSql* sql) {
  if (int32_t status = check_name(role)) return status;
  if (int32_t status = GXS_get_dbms_id(r.handle(), &sql->dbms)) return status;
  return sql->is_known() ? check_identifiers(role, sql->dbms) : GXE_NOT_IMPLEMENTED;
}

int32_t create(GX_CONNECTION* connection, const WChar* role, const WChar* options) {
  return request(connection, [&](Request& r) {
    RoleSql sql{};
    if (int32_t status = check_name(role)) return status;
    if (view(options).size() > kMaxOptions) return GXE_INVALID_PARAMETER;
    if (int32_t status = check(r, role, &sql)) return status;
    const int32_t found = find(r, sql, role);
    if (found != GXE_OBJECT_NOT_FOUND) return found;
    clear(&r.connection().error);      // that there is none is no failure
    const Unseen unseen(r.channel());  // the options may hold a password
    const int32_t status = run(r, sql.create(role, view(options)));
    if (status != GXE_DBMS_ERROR) return status;
    // What the DBMS has said belongs to the new status, too.
    return r.connection().error.kob_error = GXE_USER_NOT_CREATED;
  });
}
int32_t drop(GX_CONNECTION* connection, const WChar* role) {
  return request(connection, [&](Request& r) {
    RoleSql sql{};
    if (int32_t status = check(r, role, &sql)) return status;
    const int32_t found = find(r, sql, role);
    return found == GXE_DBMS_OBJECT_EXISTS ? run(r, sql.drop(role)) : found;
  });
}

int32_t check_grantees(int32_t count, const WChar* const* grantees, std::vector<TextView>* list) {
  if (!grantees) return GXE_NULL_POINTER;
  if (count < 1) return GXE_INVALID_PARAMETER;
  for (int32_t i = 0; i < count; ++i) {
    if (!grantees[i]) return GXE_NULL_POINTER;
    const TextView name = grantees[i];
    if (name.empty() || name.size() > kMaxGrantee) return GXE_INVALID_PARAMETER;
    list->push_back(name);
  }
  return GXE_SUCCESS;
}

int32_t read_version(Request& r, RoleSql* sql) {
  return sql->dbms == kSqlServer ? ask_sql_server_version(r, &sql->version) : GXE_SUCCESS;
}

// Oracle says so of a role that its grantee never had, which is what was wanted.
bool was_not_granted(const Request& r, const RoleSql& sql) {
  constexpr int32_t kNotGranted = 1951;
  return sql.dbms == kOracle && r.connection().error.ext_error == kNotGranted;
}

template <class Statements>
int32_t change(GX_CONNECTION* connection, const WChar* role, int32_t count,
               const WChar* const* grantees, Statements&& statements) {
  return request(connection, [&](Request& r) {
    std::vector<TextView> list;
    RoleSql sql{};
    if (int32_t status = check_grantees(count, grantees, &list)) return status;
    if (int32_t status = check(r, role, &sql)) return status;
    for (const TextView grantee : list)
      if (int32_t status = check_identifiers(grantee, sql.dbms)) return status;
    if (int32_t status = read_version(r, &sql)) return status;
    for (const Text& statement : statements(sql, list)) {
      const int32_t status = run(r, statement);
      if (status == GXE_DBMS_ERROR && was_not_granted(r, sql)) {
        clear(&r.connection().error);
      } else if (status) {
        return status;
      }
    }
    return GXE_SUCCESS;
  });
}

template <class Call>
int32_t call_wide_with(const char* role, int32_t count, const char* const* grantees, Call&& call) {
  return call_wide(
      [&](const WChar* name) {
        if (int32_t status = name ? check_name(name) : 0) return status;
        if (grantees && count < 1) return GXE_INVALID_PARAMETER;
        const WidenedArray names(count, grantees);
        return names.status() ? names.status() : call(name, names.get());
      },
      NarrowText{role, kMaxRole, GXE_BAD_LOGIN_USER});
}

}  // namespace

// The options may hold a password: the trace has only their address.
int32_t GX_connection_create_roleW(GX_CONNECTION* connection, const WChar* rolename,
                                   const WChar* role_options) {
  return TRACED(create(connection, rolename, role_options), ADR(connection).as("handle"),
                IN(rolename), ADR(role_options));
}
int32_t GX_connection_create_role(GX_CONNECTION* connection, const char* rolename,
                                  const char* role_options) {
  return call_wide(GX_connection_create_roleW, connection,
                   NarrowText{rolename, kMaxRole, GXE_BAD_LOGIN_USER},
                   NarrowText{role_options, kMaxOptions});
}

int32_t GX_connection_drop_roleW(GX_CONNECTION* connection, const WChar* rolename) {
  return TRACED(drop(connection, rolename), ADR(connection).as("handle"), IN(rolename));
}
int32_t GX_connection_drop_role(GX_CONNECTION* connection, const char* rolename) {
  return call_wide(GX_connection_drop_roleW, connection,
                   NarrowText{rolename, kMaxRole, GXE_BAD_LOGIN_USER});
}

int32_t GX_connection_grant_roleW(GX_CONNECTION* connection, const WChar* rolename,
                                  int32_t num_grantees, const WChar* const* grantees,
                                  int32_t admin_option) {
  const auto statements = [&](const RoleSql& sql, const std::vector<TextView>& list) {
    return sql.grant(rolename, list, admin_option);
  };
  return TRACED(change(connection, rolename, num_grantees, grantees, statements),
                ADR(connection).as("handle"), IN(rolename), IN(num_grantees),
                IN_EACH(grantees, num_grantees), IN_AS(bool, admin_option));
}
int32_t GX_connection_grant_role(GX_CONNECTION* connection, const char* rolename,
                                 int32_t num_grantees, const char* const* grantees,
                                 int32_t admin_option) {
  return call_wide_with(rolename, num_grantees, grantees, [&](auto role, auto names) {
    return GX_connection_grant_roleW(connection, role, num_grantees, names, admin_option);
  });
}

int32_t GX_connection_revoke_roleW(GX_CONNECTION* connection, const WChar* rolename,
                                   int32_t num_grantees, const WChar* const* grantees,
                                   int32_t admin_option, int32_t cascade) {
  const auto statements = [&](const RoleSql& sql, const std::vector<TextView>& list) {
    return sql.revoke(rolename, list, admin_option, cascade);
  };
  return TRACED(change(connection, rolename, num_grantees, grantees, statements),
                ADR(connection).as("handle"), IN(rolename), IN(num_grantees),
                IN_EACH(grantees, num_grantees), IN_AS(bool, admin_option), IN_AS(bool, cascade));
}
int32_t GX_connection_revoke_role(GX_CONNECTION* connection, const char* rolename,
                                  int32_t num_grantees, const char* const* grantees,
                                  int32_t admin_option, int32_t cascade) {
  return call_wide_with(rolename, num_grantees, grantees, [&](auto role, auto names) {
    return GX_connection_revoke_roleW(connection, role, num_grantees, names, admin_option, cascade);
  });
}
