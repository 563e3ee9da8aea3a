// A connection whose server is a ScriptedPeer, for tests of functions that ask the server:
//
//   ScriptedConnection connection({expects(Command::SetAutoCommit, 5), sends(0)});
//   EXPECT_EQ(GX_connection_set_transaction_autocommit(connection.handle(), 5), GXE_SUCCESS);
#ifndef KOB_TESTS_SUPPORT_SCRIPTED_CONNECTION_H_
#define KOB_TESTS_SUPPORT_SCRIPTED_CONNECTION_H_

#include "client/connection/handles.h"
#include "tests/support/scripted_peer.h"

namespace kob {

class ScriptedConnection {
 public:
  explicit ScriptedConnection(std::initializer_list<ScriptedPeer::Steps> script,
                              Releases releases = {})
      : server(script, releases), handle_(new_handle(std::make_unique<Connection>())) {
    state().channel_ = std::shared_ptr<CHANLSYS>(server.client(), [](CHANLSYS*) {});
    state().release.release = releases.server;
  }
  ~ScriptedConnection() { GX_connection_free(handle_); }
  ScriptedConnection(const ScriptedConnection&) = delete;

  GX_CONNECTION* handle() const { return handle_; }
  Connection& state() const { return *handle_->state; }

  ScriptedPeer server;

 private:
  GX_CONNECTION* handle_;
};

}  // namespace kob

#endif  // KOB_TESTS_SUPPORT_SCRIPTED_CONNECTION_H_
