// The functions of include/kob/connection.h.
#include <unistd.h>

#include <cstring>

#include "base/system/path.h"
#include "base/system/text.h"
#include "base/thread/uncancelled.h"
#include "client/connection/connection_info.h"
#include "client/connection/failed_connections.h"
#include "client/connection/handles.h"
#include "client/connection/kept_answers.h"
#include "client/connection/narrow_error.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/trace/record_lines.h"
#include "client/trace/trace_file.h"

using namespace kob;

namespace {

// Puts the status, as for_client() gives it, into `error` and returns that same value, so that
// callers can end with it. The general text for the status is used only where no better message is
// there yet.
int32_t remember_failure(GX_ERROR* error, int32_t status) {
  error->kob_error = status = for_client(status);
  if (!error->err_msg1[0]) GX_error_get_stringW(status, error->err_msg1);
  return status;
}

// Without `error` there is nowhere to tell more, so that is checked first. From then on each
// failure is also written into it, and `*handle` stays null until there is a connection.
int32_t create(ConnectionTexts* texts, GX_ERROR* error, GX_CONNECTION** handle) {
  if (!error) return GXE_NULL_POINTER;
  std::memset(static_cast<void*>(error), 0, sizeof *error);
  if (!handle) return remember_failure(error, GXE_NULL_POINTER);
  *handle = nullptr;
  std::unique_ptr<Connection> connection;
  const int32_t status = open_unless_failed(texts, error, &connection);
  // The connection decides, not the status: with GXE_PASSWORD_EXPIRES_SOON there may be both. The
  // caller then gets a handle that works, together with a status other than 0 and its message.
  if (!connection) return remember_failure(error, status);
  *handle = new_handle(std::move(connection));
  if (kept_answer_hooks.after_create) kept_answer_hooks.after_create(*handle);
  return status ? remember_failure(error, status) : GXE_SUCCESS;
}

// Null, what is none and what its policy keeps from this thread are left alone.
void free_connection(GX_CONNECTION* handle, bool* was_parked) {
  // Must stay declared above `lock`: locals go in reverse order, so the lock is released first and
  // the connection ends after it.
  std::unique_ptr<Connection> ended;  // ends behind the lock: those who wait for it needn't wait
                                      // for the server, too
  const Uncancelled uncancelled;
  // A handle from before a fork: only the handle itself is ended here. No hook runs and let_go()
  // isn't called, as the server belongs to the other process.
  if (check_handle(handle, kOfParent) == GXE_SUCCESS) {
    end_handle(handle);
    return;
  }
  const ConnectionLock lock(handle, kAnyConnection | kEmptyHandle, ConnectionLock::kFree);
  if (lock.status()) return;
  *was_parked = !handle->state && !handle->opened_with;
  // Both hooks get the handle while it still holds its connection, so they have to run before
  // let_go(). A handle without a connection skips the first.
  if (handle->state && connection_hooks.before_end) connection_hooks.before_end(handle);
  if (kept_answer_hooks.before_free) kept_answer_hooks.before_free(handle);
  ended = let_go(handle);
  end_handle(handle);
}

// Takes a handle in one of three states: with a connection, which is ended first; with only
// `opened_with`, after an attempt that failed; or with neither, which is refused.
int32_t reconnect(GX_CONNECTION* handle, GX_ERROR* error) {
  if (!error) return GXE_NULL_POINTER;
  std::memset(static_cast<void*>(error), 0, sizeof *error);
  if (!handle) return remember_failure(error, GXE_NULL_POINTER);
  const ConnectionLock lock(handle, kAnyConnection | kEmptyHandle, ConnectionLock::kEnd);
  if (lock.status()) return remember_failure(error, lock.status());
  if (handle->state) {
    if (connection_hooks.before_end) connection_hooks.before_end(handle);
    // The old connection ends with this block, before the new one is opened. What it was opened
    // with moves into the handle first, so that a failure below leaves enough for another attempt.
    const std::unique_ptr<Connection> old = let_go(handle);
    handle->opened_with = std::move(old->opened_with);
  }
  if (!handle->opened_with) return remember_failure(error, GXE_BAD_CONNECTION);  // it is parked
  ConnectionTexts texts;
  std::unique_ptr<Connection> opened;
  int32_t status = handle->opened_with->get(&texts);
  if (!status) status = open_connection(&texts, error, &opened);
  // As in create(), a status other than 0 may come with a connection, which is kept. If none was
  // opened, the handle stays empty.
  if (opened) {
    hold(handle, std::move(opened));
    if (kept_answer_hooks.after_end) kept_answer_hooks.after_end(handle);  // with the old session
  }
  return status ? remember_failure(error, status) : GXE_SUCCESS;
}

// As much of the text as has room behind the first `length` bytes, in whole characters; true when
// that is all of it. Needs no memory: it may be the lack of that which is told.
bool add_start(std::span<char> field, size_t& length, TextView text) {
  bool is_whole = true;
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t c = text[i];
    // Two halves of a UTF-16 pair make one character: d83d de00 gives 0x10000 + (0x3d << 10) +
    // 0x200 = 0x1f600. The index moves on past the second half.
    const bool is_pair =
        (c & 0xfc00) == 0xd800 && i + 1 < text.size() && (text[i + 1] & 0xfc00) == 0xdc00;
    if (is_pair) c = 0x10000 + ((c & 0x3ff) << 10) + (text[++i] & 0x3ff);
    // Half a pair on its own has no UTF-8 form and becomes the replacement character, which takes
    // three bytes.
    if (!is_pair && (c & 0xf800) == 0xd800) c = 0xfffd;
    const size_t bytes = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
    // Strictly less, to keep a byte for the closing zero: with 6 of 8 bytes used, a character of
    // one byte still fits, one of two doesn't.
    is_whole = length + bytes < field.size();
    if (!is_whole) break;
    constexpr uint8_t kFirst[] = {0, 0, 0xc0, 0xe0, 0xf0};
    // Fills the bytes from the last to the second, six bits each; what remains of c goes into the
    // first with the mark of the length. 0xe9 takes two bytes: a9, then c3 in front of it.
    for (size_t rest = bytes - 1; rest > 0; --rest, c >>= 6)
      field[length + rest] = static_cast<char>(0x80 | (c & 0x3f));
    field[length] = static_cast<char>(kFirst[bytes] | c);
    length += bytes;
  }
  // Not counted in `length`, so the next call for the same field writes over it and goes on from
  // there. An empty text gets its zero here, too.
  field[length] = 0;
  return is_whole;
}

}  // namespace

// Converts both messages to UTF-8. If the first had to be cut, its full text is added to the
// second, unless it is already part of that.
void kob::narrow_error(const GX_ERROR& wide, GX_ERROR_A* error) {
  error->kob_error = wide.kob_error;
  error->ext_error = wide.ext_error;
  const TextView message = view(wide.err_msg1), more = view(wide.err_msg2);
  size_t first = 0, second = 0;
  const bool is_whole = add_start(error->err_msg1, first, message);
  add_start(error->err_msg2, second, more);
  // A letter takes up to three bytes, so that a message may only be too long here.
  if (is_whole || more.find(message) != more.npos) return;
  // The separator is needed only behind a text. What is added may be cut in turn, as add_start()
  // stops where the field is full.
  if (second > 0) add_start(error->err_msg2, second, u": ");
  add_start(error->err_msg2, second, message);
}

namespace {

// The policy changes within a request, since set_policy() wants a thread that has entered. Threads
// that wait for the lock meanwhile notice the change in Concurrency::enter().
int32_t set_concurrency(GX_CONNECTION* handle, uint32_t policy) {
  return request(handle, [&](Request&) {
    if (policy > GX_LOCK_POLICY) return GXE_INVALID_PARAMETER;
    handle->concurrency.set_policy(policy);
    return GXE_SUCCESS;
  });
}

int32_t start_transaction(GX_CONNECTION* handle) {
  return any_request(handle, [&](Request& r) {
    // If the waiting rows can't be stored, the call ends here, and neither driver nor server hears
    // of a new transaction.
    if (int32_t status = store_waiting_rows(handle)) return status;
    const int32_t status =
        r.driver() ? r.driver()->start_transaction() : r.call(Command::BeginTransaction);
    if (!status && kept_answer_hooks.after_begin) kept_answer_hooks.after_begin(handle);
    return status;
  });
}

// One that could not be ended may still be open.
int32_t after_end(GX_CONNECTION* handle, int32_t status) {
  if (!status && kept_answer_hooks.after_end) kept_answer_hooks.after_end(handle);
  return status;
}

int32_t commit(GX_CONNECTION* handle) {
  return any_request(handle, [&](Request& r) {
    // The rows have to arrive before the commit to be part of it. If that fails, nothing is
    // committed and the transaction stays as it is.
    if (int32_t status = store_waiting_rows(handle)) return status;
    return after_end(
        handle, r.driver() ? r.driver()->commit_transaction() : r.call(Command::CommitTransaction));
  });
}

int32_t roll_back(GX_CONNECTION* handle) {
  return any_request(handle, [&](Request& r) {
    // Unlike commit(), this stores no waiting rows. The first hook runs before the outcome is
    // known; the one after the rollback, and then after_end(), act only if it succeeded.
    if (connection_hooks.before_rollback) connection_hooks.before_rollback(handle);
    const int32_t status =
        r.driver() ? r.driver()->rollback_transaction() : r.call(Command::RollbackTransaction);
    if (!status && connection_hooks.after_rollback) connection_hooks.after_rollback(handle);
    return after_end(handle, status);
  });
}

int32_t set_autocommit(GX_CONNECTION* handle, int32_t interval) {
  return any_request(handle, [&](Request& r) {
    // 0 is passed on like any other interval; only negative ones are refused.
    if (interval < 0) return GXE_INVALID_PARAMETER;
    return r.driver() ? r.driver()->set_autocommit(interval)
                      : r.call(Command::SetAutoCommit, interval);
  });
}

int32_t get_autocommit(GX_CONNECTION* handle, int32_t* interval) {
  return any_request(handle, [&](Request& r) {
    if (!interval) return GXE_NULL_POINTER;
    if (r.driver()) return r.driver()->get_autocommit(interval);
    // The interval follows whatever the status is.
    int32_t status = 0;
    if (int32_t failed = r.send(Command::GetAutoCommit)) return failed;
    // Both values are read before the status is looked at; otherwise the interval would stay in
    // the channel and be taken for the start of the next answer.
    if (int32_t failed = r.receive(out(&status), out(interval))) return failed;
    return status;
  });
}

int32_t get_dbms_info(GX_CONNECTION* handle, int32_t* id, int64_t* properties) {
  return any_request(handle, [&](Request& r) {
    if (!id || !properties) return GXE_NULL_POINTER;
    return r.driver() ? r.driver()->get_dbms_info(id, properties)
                      : r.call(Command::GetDbmsInfo, out(id), out(properties));
  });
}

// The return value serves for both the time and a failure, so callers have to tell them apart.
int32_t get_server_time(GX_CONNECTION* handle) {
  return request(handle, [&](Request& r) {
    int32_t time = 0;
    int32_t status = r.send(Command::GetServerTime);
    if (!status) status = r.receive(out(&time));
    // A time of 0 is ambiguous, so the DBMS is tested: its error is returned if there is one, else
    // the 0 itself.
    if (!status && time == 0) status = r.test_dbms();
    return status ? status : time;
  });
}

int32_t get_ext_error(GX_CONNECTION* handle, GX_ERROR* err) {
  if (!err) return GXE_NULL_POINTER;
  const ConnectionLock lock(handle, kAnyConnection);
  // A handle that can't be used has no stored error to show, so the reason for the refusal is
  // reported in `err` instead.
  if (lock.status()) {
    clear(err);
    return remember_failure(err, lock.status());
  }
  // Starts from the error kept with the connection; the lambda is the way to more details for a
  // driver, the command that for a server.
  return complete_error(
      handle, handle->state->error, err,
      [&](const NoServerDriver& driver) { return driver.get_ext_error(err); },
      Command::GetConnectionError);
}

// The same seven stars whatever the length, so that the trace doesn't give it away. Null and empty
// texts both come out empty, which still shows that nothing was given.
const char* masked(const WChar* text) {
  return text && *text ? "*******" : "";
}

void trace_connection(const char* name, const GX_CONNECTION* value, uint32_t direction,
                      const char* user) {
  using namespace kob::trace;
  // The lock takes a handle that isn't const, though the handle is only read here.
  const ConnectionLock lock(const_cast<GX_CONNECTION*>(value), kAnyConnection,
                            ConnectionLock::kLook);
  // Without the lock the fields may not be read, so the record is asked for as an address only.
  if (value && lock.status()) direction = kInputAddress;
  if (!begin_record("GX_CONNECTION", name, value, direction)) return;
  const Connection& c = *value->state;
  const Fields f(24, 43);
  f("server pid", getpid());
  f("use_xdr", truth(CH_is_xdr_type(c.channel())));
  f("server", c.server);
  // The instance may hold secrets, which are taken out before it is written. If it can't be
  // widened, an empty text is shown.
  f("instance", without_secrets(widen(c.instance).value_or(Text())));
  // traced_create() passes a masked name; with null the connection's own name is shown.
  f("user", user ? user : to_ansi(c.user));
  write("                        release:\n");
  const Fields r(28, 47);
  r("major release", c.release.major);
  r("minor release", c.release.minor);
  r("bug version", c.release.bug);
  r("description", c.release.desc);
  r("release number", c.release.release);
  f("concurrency", policy_name(value->concurrency.policy()));
}

}  // namespace

namespace {

int32_t traced_create(const char* name, bool no_server, const WChar* server, const WChar* instance,
                      const WChar* database, const WChar* username, const WChar* password,
                      GX_ERROR* error, GX_CONNECTION** handle) {
  // The trace comes first: if it can't be started, no connection is opened, `*handle` becomes null
  // and the second message tells why.
  if (int32_t status = trace::start_from_environment()) {
    if (handle) *handle = nullptr;
    if (!error) return status;
    clear(error);
    put(error->err_msg2, u"the trace can't be written where KOBTRACELOC says");
    return remember_failure(error, status);
  }
  // Masked before anything reaches the trace, which therefore gets only the stars; create() below
  // reads the real texts.
  const char *shown_user = masked(username), *shown_password = masked(password);
  const auto show_instance = [&] {
    const Text shown = trace::without_secrets(view(instance));
    GXS_apitrace_string("instance", instance ? shown.c_str() : nullptr, trace::kInput);
  };
  const auto show_database = [&] {
    // A copy, because the unescaping works in place and the caller's text has to stay as it is.
    Text shown(view(database));
    GXS_url_unescape(shown.data());
    GXS_apitrace_string("database", database ? shown.c_str() : nullptr, trace::kInput);
  };
  const auto show_handle = [&] {
    // Reads `*handle` and its state, so it may run only once create() has put a live handle there.
    GXS_apitrace_connection("*handle", *handle, trace::kOutputAddress);
    trace_connection("*handle", *handle, trace::kOutput, masked((*handle)->state->user.c_str()));
  };
  return TRACED_AS(
      name,
      [&] {
        // Lives only within this lambda, so the copies of the texts, the password among them, are
        // wiped as soon as create() returns.
        ConnectionTexts texts;
        texts.no_server = no_server;
        texts.server = view(server);
        texts.instance = view(instance);
        texts.database = view(database);
        texts.user = view(username);
        texts.password = view(password);
        return create(&texts, error, handle);
      }(),
      IN(server), trace::before(show_instance), trace::before(show_database),
      IN(shown_user).as("username"), IN(shown_password).as("password"), ADR(error),
      OPAQUE("GX_CONNECTION", handle), OUT(error), trace::after(show_handle));
}

}  // namespace

int32_t GX_connection_createW(const WChar* server, const WChar* instance, const WChar* database,
                              const WChar* username, const WChar* password, GX_ERROR* error,
                              GX_CONNECTION** handle) {
  return traced_create("GX_connection_create", false, server, instance, database, username,
                       password, error, handle);
}
int32_t GX_connection_create_noserver(const WChar* server, const WChar* instance,
                                      const WChar* database, const WChar* username,
                                      const WChar* password, GX_ERROR* error,
                                      GX_CONNECTION** handle) {
  return traced_create("GX_connection_create_noserver", true, server, instance, database, username,
                       password, error, handle);
}

int32_t GX_connection_create(const char* server, const char* instance, const char* database,
                             const char* username, const char* password, GX_ERROR_A* error,
                             GX_CONNECTION** handle) {
  // Cleared here already, since a text that fails to convert may end the call before the wide
  // function gets to do it.
  if (handle) *handle = nullptr;
  GX_ERROR wide{};
  const int32_t status =
      call_wide(GX_connection_createW, NarrowText{server, 1023}, NarrowText{instance, 1023},
                NarrowText{database, 511}, NarrowText{username, 128}, NarrowText{password},
                error ? &wide : nullptr, handle);
  if (!error) return status;
  // Covers a failure that came before the wide function could fill `wide`: the caller still finds
  // status and message in `error`.
  if (status && !wide.kob_error) remember_failure(&wide, status);
  narrow_error(wide, error);
  return status;
}

int32_t GX_connection_create_extendedW(GX_CONNECTION_INFO* connectionInfo, GX_ERROR* error,
                                       GX_CONNECTION** handle) {
  const auto open = [&]() {
    if (!error || !handle) return GXE_NULL_POINTER;
    if (int32_t status = record::check(connectionInfo)) return status;
    ConnectionTexts texts;
    if (int32_t status = get_opening_texts(connectionInfo, &texts)) return status;
    // Hides the create() above. Going through the public functions gives the opening a trace
    // record of its own, with user and password masked.
    const auto create = texts.no_server ? GX_connection_create_noserver : GX_connection_createW;
    return create(texts.server.c_str(), texts.instance.c_str(), texts.database.c_str(),
                  texts.user.c_str(), texts.password.c_str(), error, handle);
  };
  return TRACED_AS("GX_connection_create_extendedW_API", open(), ADR(connectionInfo), ADR(error),
                   OPAQUE("GX_CONNECTION", handle));
}

void GX_connection_free(GX_CONNECTION* handle) {
  // Noted before the call, so that the trace is turned off afterwards only if calls were traced
  // when this one began.
  const bool traced = trace::mode & trace::kCalls;
  bool was_parked = false;
  TRACED(free_connection(handle, &was_parked), ADR(handle));
  // Whoever works by the pool goes on with the next connection: each would begin a file of its own.
  if (traced && !was_parked) GX_trace_off();
}

int32_t GX_connection_reconnectW(GX_CONNECTION* handle, GX_ERROR* error) {
  return trace::detail::guarded([&] { return reconnect(handle, error); });
}
int32_t GX_connection_reconnect(GX_CONNECTION* handle, GX_ERROR_A* error) {
  // Checked here because narrow_error() writes through the pointer. On success it copies the
  // zeroed `wide`, which clears what the caller's error held before.
  if (!error) return GXE_NULL_POINTER;
  GX_ERROR wide{};
  const int32_t status = GX_connection_reconnectW(handle, &wide);
  narrow_error(wide, error);
  return status;
}

int32_t GX_connection_set_concurrency(GX_CONNECTION* handle, uint32_t policy) {
  return TRACED(set_concurrency(handle, policy), ADR(handle), IN_AS(long, policy));
}

int32_t GX_connection_start_transaction(GX_CONNECTION* handle) {
  return TRACED(start_transaction(handle), ADR(handle));
}
int32_t GX_connection_commit_transaction(GX_CONNECTION* handle) {
  return TRACED(commit(handle), ADR(handle));
}
int32_t GX_connection_rollback_transaction(GX_CONNECTION* handle) {
  return TRACED(roll_back(handle), ADR(handle));
}
int32_t GX_connection_set_transaction_autocommit(GX_CONNECTION* handle, int32_t interval) {
  return TRACED(set_autocommit(handle, interval), ADR(handle), IN(interval));
}
int32_t GX_connection_get_transaction_autocommit(GX_CONNECTION* handle, int32_t* interval) {
  return TRACED(get_autocommit(handle, interval), ADR(handle), OUT(interval));
}

int32_t GX_connection_get_releaseW(GX_CONNECTION* handle, GX_RELEASE* release) {
  if (!release) return GXE_NULL_POINTER;
  // Needs no request: the release is kept with the connection, and the lock is taken only to look
  // at it.
  const ConnectionLock lock(handle, kAnyConnection, ConnectionLock::kLook);
  if (lock.status()) return lock.status();
  *release = handle->state->release;
  return GXE_SUCCESS;
}
int32_t GX_connection_get_release(GX_CONNECTION* handle, GX_RELEASE_A* release) {
  if (!release) return GXE_NULL_POINTER;
  GX_RELEASE wide{};
  *release = {};
  const int32_t status = GX_connection_get_releaseW(handle, &wide);
  if (status) return status;
  *release = {wide.major, wide.minor, wide.bug, {}, wide.release, wide.extension};
  // The assignment left the description empty, as it has to be narrowed separately.
  put_narrow(release->desc, view(wide.desc));
  return GXE_SUCCESS;
}
// The null check lies outside the request, so a null pointer is reported whatever state the handle
// is in.
int32_t GX_connection_get_instance_releaseW(GX_CONNECTION* handle, GX_RELEASE* rls_version) {
  return TRACED(rls_version ? any_request(handle,
                                          [&](Request& r) {
                                            *rls_version = r.connection().instance_release;
                                            return GXE_SUCCESS;
                                          })
                            : GXE_NULL_POINTER,
                ADR(handle), ADR(rls_version), OUT(rls_version));
}
int32_t GX_connection_get_dbms_info(GX_CONNECTION* handle, int32_t* dbms_id,
                                    int64_t* dbms_properties) {
  return TRACED(get_dbms_info(handle, dbms_id, dbms_properties), ADR(handle), OUT(dbms_id),
                OUT(dbms_properties));
}
int32_t GX_connection_get_server_time(GX_CONNECTION* handle) {
  return TRACED(get_server_time(handle), ADR(handle));
}

int32_t GX_connection_get_ext_errorW(GX_CONNECTION* handle, GX_ERROR* err) {
  return TRACED(get_ext_error(handle, err), ADR(handle), ADR(err), OUT(err));
}
int32_t GX_connection_get_ext_error(GX_CONNECTION* handle, GX_ERROR_A* err) {
  if (!err) return GXE_NULL_POINTER;
  GX_ERROR wide{};
  const int32_t status = GX_connection_get_ext_errorW(handle, &wide);
  narrow_error(wide, err);
  return status;
}

// The trace shows what a handle leads to.
void GXS_apitrace_connection(const char* name, const GX_CONNECTION* value, uint32_t direction) {
  trace_connection(name, value, direction, nullptr);
}
