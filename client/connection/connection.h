// What lies behind a connection's handle.
//
// The handle is a small shell that the application keeps; the connection itself can move: into the
// pool, to another handle, out of one that is opened anew.
#ifndef KOB_CLIENT_CONNECTION_CONNECTION_H_
#define KOB_CLIENT_CONNECTION_CONNECTION_H_

#include <pthread.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/protocol/channel.h"
#include "client/connection/concurrency.h"
#include "client/connection/login_variables.h"
#include "client/connection/server_thread.h"
#include "kob/branch.h"
#include "kob/connection.h"

namespace kob {

// What a connection was opened with. Wiped when it goes.
struct ConnectionTexts {
  ~ConnectionTexts();
  Text server, instance, database, user, password;
  bool no_server = false;
  // Of the environment, when it was opened first. A connection that is opened anew gets the same
  // ones.
  std::optional<LoginVariables> variables;
};

// What is kept of that, to open the connection anew or to find it in the pool. The instance may
// hold secrets, too.
struct OpenedWith {
  OpenedWith() = default;
  OpenedWith(const OpenedWith&) = default;
  ~OpenedWith();
  int32_t get(ConnectionTexts* texts) const;

  Text server, instance, database, user;
  std::string packed_password;
  bool no_server = false;
  std::optional<LoginVariables> variables;
};

// How the DBMS puts names of tables together. A blank is no separator.
struct NamingRules {
  bool known = false;
  uint32_t options = 0;
  WChar database_separator = u' ', owner_separator = u' ', table_separator = u' ';
  bool no_database = false;  // the database is left out in front of an owner

  // As the DBMS tells them: the separators behind database, owner and table. Not all is known yet.
  static NamingRules from(uint32_t options, TextView separators);
};

// The databases that have a part: that of the engine's tables, the one in use, the one that a user
// begins with. Empty until they are asked for.
struct DatabaseNames {
  Text admin, current, initial;
};

// What a server tells of itself. Empty until it is asked for.
struct ServerFacts {
  Text administrator;  // of the engine's tables
  Text dbms_version, dbms_host;
  std::vector<Text> keywords, functions;
  int32_t session_id = 0;
};

// The calls of a connection that have not ended, one within another, since functions ask questions
// on their way. They are all of one thread. Where no policy keeps threads apart, one that comes
// meanwhile is refused here: both would write into one channel, and take each other's answers. It
// lies in the handle, since the connection may end while a thread comes. See ConnectionLock in
// handles.h.
class OpenCalls {
 public:
  // Whether this thread may go on. Then it ends what it has begun.
  bool begin() {
    if (is_of_this_thread()) return ++count_, true;
    return begin_first();
  }
  // The same where none is open.
  bool begin_first() {
    pthread_t none = 0;
    if (thread_.load(std::memory_order_relaxed) ||
        !thread_.compare_exchange_strong(none, pthread_self(), std::memory_order_acquire))
      return false;
    count_ = 1;
    return true;
  }
  // The last thing that a call does with its connection.
  void end() {
    if (--count_ == 0) thread_.store(0, std::memory_order_release);
  }
  bool is_of_this_thread() const {
    return thread_.load(std::memory_order_relaxed) == pthread_self();
  }
  // For who has begun one: whether that is within another.
  bool is_question() const { return count_ > 1; }

 private:
  std::atomic<pthread_t> thread_{0};  // 0 is none in Linux
  int32_t count_ = 0;                 // for that thread alone
};

class NoServerDriver;  // no_server.h
class Request;         // request.h

// What a user has set or left behind, and what was asked with his rights. Whoever gets the
// connection from the pool after him begins with a new one.
struct LeftByUser {
  GX_ERROR error{};
  GX_BRANCHSESSION branch_session{};  // as the server confirmed it last
  DatabaseNames databases;
  Text default_schema;                      // to which bare names of tables belong
  int32_t is_admin = -1;                    // not known yet
  bool describes_text_as_one_type = false;  // queries give every kind of text as GX_STRING_TYPE
  std::optional<int32_t> own_pool_size;     // in place of Connection::pool_size
  std::shared_ptr<void> layer_list;         // what client/layer keeps of the database's layers
};

class Connection : public LeftByUser {
 public:
  Connection();
  ~Connection();  // tells the server to shut down
  Connection(const Connection&) = delete;

  CHANLSYS* channel() const { return channel_.get(); }

  std::shared_ptr<CHANLSYS> channel_;
  std::unique_ptr<ServerThread> server_thread;
  std::unique_ptr<NoServerDriver> driver;  // in place of both, or null

  GX_RELEASE release{};           // of the server
  GX_RELEASE instance_release{};  // of the engine's tables in the database; zero without any
  int32_t dbms_id = 0;

  std::string server, instance;  // as they were used
  std::unique_ptr<OpenedWith> opened_with;
  Text database, user;
  Text acts_for;                // whom it serves in a proxy session, with his roles; else empty
  Text owner = u"kob";          // schema of the engine's tables
  std::string packed_password;  // as the server got it; wiped at the end
  int32_t max_blob_size = 0, pool_size = 0;
  int32_t days_to_expiry = -1;

  // Marks that stay: the channel, or the DBMS behind it, is lost.
  bool channel_lost = false, dbms_broken = false;
  bool is_in_transfer = false;    // pixels follow a row: no other command may come between them
  int64_t last_command_time = 0;  // by steady_seconds(); 0 after a failure
  int64_t num_requests = 0;       // that the server has got, or was about to get

  // How long names may be: what the DBMS takes, and what is allowed.
  struct NameLimit {
    int16_t dbms = -1, allowed = -1;
  };
  NameLimit column_names, user_names, database_names;

  NamingRules naming_rules;
  ServerFacts facts;
  bool has_engine_tables = true;
  int32_t pool_id = 0;  // 0: not in the pool

  std::vector<GX_STREAM*> streams;  // also those that wait to be used again
};

// Opens a connection. The status is 0, GXE_PASSWORD_EXPIRES_SOON, or an error with its messages in
// `error`.
int32_t open_connection(ConnectionTexts* texts, GX_ERROR* error,
                        std::unique_ptr<Connection>* connection);

// Which connections a call takes: those with a server thread, or with a driver.
enum ConnectionKind : uint32_t {
  kWithServer = 1,
  kWithoutServer = 2,
  kAnyConnection = 3,
  kEmptyHandle = 4,  // holds no connection: parked, or after a failed reconnect
  kOfParent = 8      // of the process that forked this one: its server is not here
};

// 0 for a live handle of a connection of this kind. GXE_NETWORK_IO for one of the process that
// forked this one.
int32_t check_handle(const GX_CONNECTION* handle, uint32_t kinds = kWithServer);

// What streams and other objects of a connection do when it ends or commits. Folders above register
// theirs.
struct ConnectionHooks {
  int32_t (*store_rows)(GX_CONNECTION* handle) = nullptr;
  void (*before_rollback)(GX_CONNECTION* handle) = nullptr;
  void (*after_rollback)(GX_CONNECTION* handle) = nullptr;
  void (*before_end)(GX_CONNECTION* handle) = nullptr;
  void (*forget_layers)(GX_CONNECTION* handle) = nullptr;  // the list that is kept of them
  // Within a call that parks the connection: those in use, and those that rest with his settings.
  void (*end_streams_of_user)(GX_CONNECTION* handle) = nullptr;
  // Streams go with their connection when it moves to another handle, or to none while it is
  // parked.
  void (*move_streams)(Connection* connection, GX_CONNECTION* to) = nullptr;
  void (*end_streams)(Connection* connection) = nullptr;
  // The first text that the DBMS answers to a statement. Within a request.
  int32_t (*ask_text)(Request& r, const WChar* statement, Text* answer) = nullptr;
};
extern ConnectionHooks connection_hooks;

// Rows that wait in streams belong to the transaction, the branch and the user of the moment in
// which they were written. Whoever changes any of these has them stored first, and stops when that
// fails.
inline int32_t store_waiting_rows(GX_CONNECTION* handle) {
  return connection_hooks.store_rows ? connection_hooks.store_rows(handle) : int32_t{GXE_SUCCESS};
}

}  // namespace kob

// See handles.h.
struct GX_CONNECTION {
  std::unique_ptr<kob::Connection> state;
  std::unique_ptr<kob::OpenedWith> opened_with;  // after a reconnect that failed
  int32_t pool_id = 0, pool_group = 0;           // of the connection that was parked
  kob::Concurrency concurrency;
  kob::OpenCalls open_calls;
  std::mutex moving;  // held by who takes the connection out, or looks at it beside its calls

  // What threads may ask that have no right to the connection.
  std::atomic<uint32_t> kind{kob::kEmptyHandle};
  std::atomic<uint32_t> life{0};  // odd while an application has the handle
};

#endif  // KOB_CLIENT_CONNECTION_CONNECTION_H_
