// The functions of include/kob/connection_user.h.
#include <algorithm>
#include <span>

#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"
#include "client/connection/pool.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/connection_user.h"
#include "kob/database.h"

using namespace kob;

namespace {

// Carries out a connection's switch to a proxy user and back, and answers or sends a few requests
// on rights, processes and table statistics. The public functions trace their call and hand it to
// a helper of the unnamed namespace, which does its work within a request; the char variants widen
// their texts first and go on through the W variants. Switching and restoring both end in act_for,
// which drops what the Connection had learnt about the former user. The administrator's flag is
// part of that, so get_is_admin finds it unknown and works it out anew.
constexpr size_t kMaxName = 128;

// The first servers of release 94 lack what 93 had got.
int32_t needs_proxies(const Request& r) {
  constexpr int32_t kFirst = 93003, kWithout = 94000;
  // A plain minimum isn't enough: 94000 is above 93003 and still refused, while any other release
  // is left to r.needs.
  return r.connection().release.release == kWithout ? GXE_RELEASE_UNSUPPORTED : r.needs(kFirst);
}

// An optional text: 1, or 2 and what follows.
template <class Write>
int32_t write_optional(CHANLSYS* channel, bool present, Write&& write) {
  // The number tells the reader whether a value follows, so it goes out even for an absent text;
  // write is not called then.
  if (int32_t status = CH_write_long(channel, present ? 2 : 1)) return status;
  return present ? write() : GXE_SUCCESS;
}

// The destructor wipes the packed form on each way out of switch_user, early returns included. The
// plain text is the caller's and is neither copied nor wiped here.
struct Password {
  ~Password() { password::wipe(packed); }
  const WChar* plain;
  std::string packed;  // for servers that can unpack it
};

// Checks the length and, from release 101007 on, packs the password. For older servers packed
// stays empty, and by that Proxy::write knows that it has to send the plain text. The limit
// differs too: 200 units are refused at release 101006 and accepted at 101007, where up to 255 may
// come.
int32_t pack_for(const Request& r, TextView text, Password* result) {
  constexpr int32_t kFirstToUnpack = 101007;
  constexpr size_t kMaxPacked = 255;
  const int32_t release = r.connection().release.release;
  if (release < kFirstToUnpack) return text.size() > kMaxName ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
  if (text.size() > kMaxPacked) return GXE_INVALID_PARAMETER;
  auto bytes = narrow(text);
  if (!bytes) return GXE_CODEPAGE_CONVERSION;
  const auto packed = password::pack(*bytes, password::scheme_for_product_release(release));
  // The narrow copy is wiped before the result is looked at, so that a failure to pack doesn't
  // leave it behind.
  password::wipe(*bytes);
  if (!packed) return GXE_FAILED;
  result->packed = *packed;
  return GXE_SUCCESS;
}

// Another user sees other layers and tables, and has other rights.
int32_t act_for(Request& r, Text user) {
  Connection& connection = r.connection();
  // The text is that of Proxy::as_text, or empty when the connection is back with its primary
  // user.
  connection.acts_for = std::move(user);
  // A negative value means unknown: get_is_admin then finds the answer again instead of giving
  // that of the former user.
  connection.is_admin = -1;
  connection.default_schema.clear();
  connection.branch_session = {};
  if (connection_hooks.forget_layers) connection_hooks.forget_layers(r.handle());
  return GXE_SUCCESS;
}

// Whom a connection shall act for, and with which of his roles.
struct Proxy {
  // Exactly one of the two must be given, which check() enforces. The pointers and the roles
  // belong to the caller and must outlive the request.
  const WChar *user, *distinguished;  // one of these names
  std::span<const WChar* const> roles;

  int32_t check() const {
    const TextView name = view(user);
    if (name.size() > kMaxName) return GXE_INVALID_PARAMETER;
    // The two sides are equal when both names are missing and also when both are given; either
    // case is refused.
    return name.empty() == view(distinguished).empty() ? GXE_INVALID_PROXY_SWITCH : GXE_SUCCESS;
  }
  // A role has 1 to 128 units. An empty list passes, as a switch may do without roles.
  int32_t check_roles() const {
    const bool are_names = std::ranges::all_of(roles, [](const WChar* role) {
      return !view(role).empty() && view(role).size() <= kMaxName;
    });
    return are_names ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
  }
  // Joins the names by line breaks: user, distinguished name, then the roles. User "ann" with
  // roles "r1" and "r2" gives "ann", an empty line, "r1", "r2", so the roles begin at the third
  // line whichever name was used.
  Text as_text() const {
    Text text = Text(view(user)) + u'\n' + Text(view(distinguished));
    for (const WChar* role : roles) text.append(1, u'\n').append(view(role));
    return text;
  }
  // The order is what the server reads: user, password, number of roles, the roles, distinguished
  // name. After a failed write the rest is skipped and the first status is returned.
  int32_t write(CHANLSYS* channel, const Password& password) const {
    int32_t status = write_optional(channel, !view(user).empty(),
                                    [&] { return CH_write_string(channel, user); });
    if (!status)
      status = write_optional(channel, !view(password.plain).empty(), [&] {
        // An empty packed form means that pack_for met a server which can't unpack, so the plain
        // text goes out.
        return password.packed.empty() ? write_secret(channel, password.plain)
                                       : write_secret(channel, password.packed.c_str());
      });
    // The count is written even when it is 0, since the server has no other sign of where the
    // roles end.
    if (!status) status = CH_write_long(channel, static_cast<int32_t>(roles.size()));
    for (const WChar* role : roles)
      if (!status) status = CH_write_string(channel, role);
    if (status) return status;
    const TextView long_name = view(distinguished);
    return write_optional(channel, !long_name.empty(), [&] {
      // Unlike the user's name, this one has its length in units ahead of the string, after the
      // number 2 from write_optional.
      const int32_t status = CH_write_long(channel, static_cast<int32_t>(long_name.size()));
      return status ? status : CH_write_string(channel, distinguished);
    });
  }
};

// Checks names, release, password and roles before anything of the switch is sent, and changes the
// client's own state only after the server has agreed. A switch that is refused leaves acts_for
// and the known rights as they were.
int32_t switch_user(GX_CONNECTION* handle, const WChar* user, const WChar* password,
                    const WChar* const* roles, int32_t count, const WChar* distinguished) {
  return request(handle, [&](Request& r) {
    // This comes ahead of the checks, so a call that is refused further down has done it as well.
    leave_pool(&r.connection());
    Proxy proxy{user, distinguished, {}};
    if (int32_t status = proxy.check()) return status;
    // A positive count needs an array. With a count of 0 or less the pointer isn't looked at and
    // the proxy has no roles.
    if (count > 0 && !roles) return GXE_NULL_POINTER;
    if (count > 0) proxy.roles = {roles, static_cast<size_t>(count)};
    if (int32_t status = needs_proxies(r)) return status;
    Password secret{password, {}};
    // An empty password isn't packed; Proxy::write then sends a mere 1 in its place.
    if (!view(password).empty())
      if (int32_t status = pack_for(r, view(password), &secret)) return status;
    if (int32_t status = proxy.check_roles()) return status;
    // Rows that still wait are stored before the user changes, so they don't reach the server
    // under the new one. If that fails, there is no switch.
    if (int32_t status = store_waiting_rows(handle)) return status;
    const int32_t status =
        r.call(Command::SwitchToProxySession,
               sent([&](CHANLSYS* channel) { return proxy.write(channel, secret); }));
    return status ? status : act_for(r, proxy.as_text());
  });
}

// Keeps the order of switch_user: release, waiting rows, command, and only then the client's
// state. The empty text given to act_for says that the connection acts for nobody else.
int32_t restore_user(GX_CONNECTION* handle) {
  return request(handle, [&](Request& r) {
    if (int32_t status = needs_proxies(r)) return status;
    if (int32_t status = store_waiting_rows(handle)) return status;
    const int32_t status = r.call(Command::RestorePrimarySession);
    return status ? status : act_for(r, {});
  });
}

// In a database of SQL Server where case counts, the catalogue has no table of this name.
int32_t ask_if_case_counts(Request& r, bool* counts) {
  WChar database[130] = u"";
  if (int32_t status = GX_connection_get_admin_databaseW(r.handle(), database)) return status;
  if (!connection_hooks.ask_text) return GXE_NOT_IMPLEMENTED;
  // The catalogue's name is written in capitals on purpose: SQL Server finds it in this spelling
  // only where case doesn't count.
  const Text question = u"SELECT TOP 1 name FROM " + as_identifier(NamePart(database), kSqlServer) +
                        u".dbo.SYSOBJECTS";
  Text unused;
  const int32_t status = connection_hooks.ask_text(r, question.c_str(), &unused);
  *counts = status == GXE_TABLE_NOT_FOUND;
  // Two statuses are answers: the table wasn't found, so case counts, or the rows were read to
  // their end, so it doesn't. Anything else goes back to the caller as it is.
  if (status != GXE_TABLE_NOT_FOUND && status != GXE_STREAM_FINISHED) return status;
  clear(&r.connection().error);  // it was an answer
  return GXE_SUCCESS;
}

// Servers that can't tell know at least the administrator's name.
int32_t compare_with_administrator(Request& r, int32_t* answer) {
  // Compares the connection's user with the administrator's name, and keeps the result in is_admin
  // so that the next question is answered without asking again.
  WChar administrator[130] = u"", user[130] = u"";
  bool case_counts = false;
  if (int32_t status = GX_connection_get_kobdba_nameW(r.handle(), administrator)) return status;
  if (int32_t status = GX_connection_get_user_nameW(r.handle(), user)) return status;
  // Other systems aren't asked: case_counts stays false for them, and "KOB" and "kob" are the same
  // user. Where case counts on SQL Server, they are two.
  if (r.connection().dbms_id == kSqlServer)
    if (int32_t status = ask_if_case_counts(r, &case_counts)) return status;
  *answer = r.connection().is_admin = case_counts
                                          ? view(user) == view(administrator)
                                          : equal_ignoring_case(view(user), view(administrator));
  return GXE_SUCCESS;
}

// Answers from is_admin when it is known, which is 0 or 1; a negative value makes it ask first. A
// failure on the way leaves the value negative, so the next call tries again.
int32_t get_is_admin(GX_CONNECTION* handle, int32_t* answer) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstThatKnows = 92000;
    if (!answer) return GXE_NULL_POINTER;
    // A reference, so that the assignment below is kept by the connection.
    int32_t& known = r.connection().is_admin;
    if (known < 0) {
      // A status from needs is no error here: it selects the comparison of names for servers that
      // lack the command.
      if (r.needs(kFirstThatKnows)) return compare_with_administrator(r, answer);
      // The answer comes without a status.
      if (int32_t status = r.send(Command::IsConnectionAdmin)) return status;
      int32_t told = 0;
      if (int32_t status = r.receive(out(&told))) return status;
      // Only 1 counts as yes. Any other number is kept as 0, so that a strange negative reply
      // can't look like unknown.
      known = told == 1;
    }
    *answer = known;
    return GXE_SUCCESS;
  });
}

// Reads a flag that the connection already holds; no command goes to the server.
int32_t get_is_mvl(GX_CONNECTION* handle, int32_t* answer) {
  return any_request(handle, [&](Request& r) {
    if (!answer) return GXE_NULL_POINTER;
    *answer = r.connection().has_engine_tables;
    return GXE_SUCCESS;
  });
}

int32_t get_is_plexform(GX_CONNECTION* handle, int32_t* answer) {
  return request(handle, [&](Request& r) {
    if (!answer) return GXE_NULL_POINTER;
    // Tested before the command is sent, so other systems get a status of their own and the server
    // isn't troubled.
    if (r.connection().dbms_id != kOracle) return GXE_DBMS_UNSUPPORTED;
    return r.call(Command::IsPlexformConfigured, out(answer));
  });
}

int32_t terminate(GX_CONNECTION* handle, int32_t option, int32_t id) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kOneProcess = 1, kNoProcess = 2, kFirstRelease = 93000;
    // Option 2 passes with any id, as the id isn't used then. Option 1 needs an id from 1 on: (1,
    // 7) and (2, 0) pass, (1, 0) and (3, 7) don't.
    if (option != kNoProcess && (option != kOneProcess || id < 1)) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::TerminateProcess, sent([&](CHANLSYS* c) {
                    // The id follows only option 1, and the server has to read by the same rule.
                    // The connection's packed password comes last in both cases.
                    if (CH_write_long(c, option) || (option == kOneProcess && CH_write_long(c, id)))
                      return GXE_NETWORK_IO;
                    return write_secret(c, r.connection().packed_password.c_str());
                  }));
  });
}

int32_t get_terminate_right(GX_CONNECTION* handle, uint32_t* answer) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 94000;
    if (!answer) return GXE_NULL_POINTER;
    *answer = 0;
    // The answer is set to 0 before this test, so a server that is too old leaves the caller with
    // no right rather than an old value.
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::ProcessTermntPriv, out(answer));
  });
}

int32_t update_statistics(GX_CONNECTION* handle, const WChar* option) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 92000;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    return r.call(Command::UpdateTableStats, dynamic(option));
  });
}

}  // namespace

int32_t GX_connection_switch_to_proxy_sessionW(GX_CONNECTION* handle, const WChar* username,
                                               const WChar* password,
                                               const WChar* const* role_array, int32_t num_roles,
                                               const WChar* distinguished_name) {
  // The trace gets seven stars for any password, which hides its length too, and an empty text
  // where there is none.
  const char* shown_password = password && *password ? "*******" : "";
  return TRACED(switch_user(handle, username, password, role_array, num_roles, distinguished_name),
                ADR(handle), IN(username), IN(distinguished_name),
                IN(shown_password).as("password"), IN(num_roles), IN_EACH(role_array, num_roles));
}
int32_t GX_connection_switch_to_proxy_session(GX_CONNECTION* handle, const char* username,
                                              const char* password, const char* const* role_array,
                                              int32_t num_roles, const char* distinguished_name) {
  if (int32_t status = check_handle(handle)) return status;
  // Tested here as well as in switch_user, because the roles are widened before the W variant sees
  // them.
  if (num_roles > 0 && !role_array) return GXE_NULL_POINTER;
  return call_wide(
      [&](const WChar* user, const WChar* secret, const WChar* name) {
        // A negative count would make no sensible array, so it becomes 0 here; the W variant still
        // gets num_roles as it came. The widened roles live until that call returns.
        const WidenedArray roles(std::max(num_roles, 0), role_array);
        if (roles.status()) return roles.status();
        return GX_connection_switch_to_proxy_sessionW(handle, user, secret, roles.get(), num_roles,
                                                      name);
      },
      NarrowText{username}, NarrowText{password}, NarrowText{distinguished_name});
}
int32_t GX_connection_restore_primary_session(GX_CONNECTION* connection) {
  return TRACED(restore_user(connection), ADR(connection));
}

int32_t GX_connection_is_admin(GX_CONNECTION* connection, int32_t* is_admin) {
  return TRACED(get_is_admin(connection, is_admin), ADR(connection), OUT_AS(bool, is_admin));
}
int32_t GX_connection_is_mvl(GX_CONNECTION* connection, int32_t* is_mvl) {
  return TRACED(get_is_mvl(connection, is_mvl), ADR(connection), OUT_AS(bool, is_mvl));
}
int32_t GX_connection_is_plexform_configured(GX_CONNECTION* connection,
                                             int32_t* is_plexform_config) {
  return TRACED(get_is_plexform(connection, is_plexform_config), ADR(connection),
                OUT_AS(bool, is_plexform_config));
}

int32_t GX_connection_terminate(GX_CONNECTION* connection, int32_t option, int32_t kob_id) {
  return TRACED(terminate(connection, option, kob_id), ADR(connection), IN(option), IN(kob_id));
}
int32_t GX_connection_user_has_terminate_priv(GX_CONNECTION* connection,
                                              uint32_t* process_termnt_priv) {
  return TRACED(get_terminate_right(connection, process_termnt_priv), ADR(connection),
                OUT(process_termnt_priv));
}

int32_t GX_connection_update_table_statsW(GX_CONNECTION* handle, const WChar* option) {
  return TRACED(update_statistics(handle, option), ADR(handle), IN(option));
}
int32_t GX_connection_update_table_stats(GX_CONNECTION* handle, const char* option) {
  return call_wide(GX_connection_update_table_statsW, handle, NarrowText{option});
}
