// Sessions in which a login acts as another role (kob/connection_user.h).
//
// PostgreSQL lets a login take each role that it has, and leave it by SQL as well. So the role is
// taken again with each trip (Backend::act_as), and whatever is asked once for each login is asked
// once more here.
#include "own/session/catalogue.h"
#include "own/session/login_place.h"
#include "server/common/proxy_user.h"
#include "server/store/session/commands.h"
#include "server/store/versions/branches.h"

namespace kob::store {
namespace {

int32_t refuse(Session& s, int32_t status, std::string_view state, const std::u16string& why) {
  return s.error(status, sqlstate(state), why);
}

// Only PostgreSQL knows who may, and says so without a word of what is wrong.
int32_t check_role(Session& s, const std::string& role) {
  Statement row = s.database.prepare(
      "SELECT pg_has_role(session_user, oid, 'MEMBER'), session_user FROM pg_catalog.pg_roles "
      "WHERE rolname = ?::text");
  if (!row.bind(1, std::string_view(role)).step())
    return row.is_done() ? refuse(s, GXE_BAD_LOGIN_USER, "42704",
                                  u"there is no role \"" + from_utf8(role) + u"\"")
                         : s.dbms_error();
  if (row.number(0)) return GXE_SUCCESS;
  return refuse(
      s, GXE_NO_PERMISSION, "42501",
      row.text(1) + u" may not act as " + from_utf8(role) + u": he needs that role by GRANT");
}

// As the login itself for an empty name.
int32_t go_on_as(Session& s, const std::string& role) {
  end_branch_session(s);
  s.logs.forget_client();
  const bool is_done = s.database.go_on_as(role);
  s.forget_tables();
  s.forget_names();
  s.database.tables.names.clear();
  s.database.tables.stamps.clear();
  if (!is_done) return s.dbms_error();
  // The second connection still belongs to the one before.
  s.locks = LockStore();
  s.locks.begin(s.database, s.presence);
  Statement name = s.database.prepare("SELECT current_user");
  const std::u16string user = name.step() ? name.text(0) : u"";
  name.reset();
  if (user.empty() || !s.presence.go_on_as(user, role.empty())) return s.dbms_error();
  return open_catalogue(s);
}

int32_t change_user(Session& s, const std::string& role) {
  // Who has lost his role can't free them any more. Then the next lock of the session does.
  if (int32_t status = s.locks.free_all(); status && status != GXE_NO_PERMISSION) return status;
  s.database.forget_failure();
  const bool has_role = s.database.backend().acts_for_other();
  const std::string former = has_role ? to_utf8(view(s.presence.user().user_name)) : "";
  s.database.backend().act_as("");
  const int32_t status = go_on_as(s, role);
  if (!status) return GXE_SUCCESS;
  const int number = s.error_number;
  const std::u16string why = s.error_message;
  s.database.forget_failure();
  // The client believes that he is who he was, and must not go on as somebody else.
  if (go_on_as(s, former)) s.database.backend().break_off();
  return s.error(status, number, why);
}

int32_t check_request(Session& s, const ProxyUser& user) {
  if (!user.distinguished.empty())
    return refuse(s, GXE_DBMS_UNSUPPORTED, "0A000", u"PostgreSQL knows roles by their names alone");
  if (!user.roles.empty())
    return refuse(s, GXE_DBMS_UNSUPPORTED, "0A000",
                  u"in PostgreSQL a role always has all roles that it was given: name none");
  return s.database.in_transaction() ? GXE_TRANSACTION_IN_PROGRESS : GXE_SUCCESS;
}

void switch_user(Session& s) {
  ProxyUser user;
  int32_t status = user.read(s);
  if (!status) status = check_request(s, user);
  const std::string role = login_name(to_utf8(user.name));
  if (!status) status = check_role(s, role);
  if (!status && !user.password.empty())
    if (Failure failure = s.database.test_login(role, user.password))
      status = s.dbms_error(std::move(failure));
  if (!status) status = change_user(s, role);
  s.answer(status);
}

int32_t restore_user(Session& s) {
  if (!s.database.backend().acts_for_other()) return GXE_SUCCESS;
  return s.database.in_transaction() ? GXE_TRANSACTION_IN_PROGRESS : change_user(s, "");
}

}  // namespace

const Commands kCommands = {
    {Command::SwitchToProxySession, served<switch_user>},
    {Command::RestorePrimarySession, served<restore_user>},
};

}  // namespace kob::store
