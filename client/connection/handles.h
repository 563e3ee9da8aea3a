// The handles that applications hold, and the right to use what is behind one.
//
// A handle may end, or give its connection to the pool, while other threads wait for its lock. So
// handles are never freed, only used again, and whoever got the lock looks whether the handle still
// leads the same life.
#ifndef KOB_CLIENT_CONNECTION_HANDLES_H_
#define KOB_CLIENT_CONNECTION_HANDLES_H_

#include "client/connection/connection.h"

namespace kob {

// A handle for an application, which holds the connection.
GX_CONNECTION* new_handle(std::unique_ptr<Connection> connection);
// Puts a connection into a handle, or takes it out. Under the handle's lock.
void hold(GX_CONNECTION* handle, std::unique_ptr<Connection> connection);
std::unique_ptr<Connection> let_go(GX_CONNECTION* handle);
// Ends a handle that its application has freed. False when another thread was faster.
bool end_handle(GX_CONNECTION* handle);

// To be called before a connection is ended or let go. Where no policy keeps threads apart, another
// one may still wait for the server: its request ends with GXE_NETWORK_IO.
void end_requests_of_others(GX_CONNECTION* handle);

// The connections of the process. Only when no other thread uses one any more may they all end.
int32_t count_connections();
void end_all_connections();

// A handle's lock as its policy wants it, for as long as this object lives. With a status other
// than 0 there is nothing to use: the handle is none, or has ended while this thread waited, holds
// a connection of another kind, or its policy keeps the thread out.
class ConnectionLock {
 public:
  enum Wait { kByPolicy, kAlways };  // kAlways: also where the policy would keep the thread out

  ConnectionLock(GX_CONNECTION* handle, uint32_t kinds, Wait wait = kByPolicy);
  ~ConnectionLock() {
    if (locked_) handle_->concurrency.leave();
  }
  ConnectionLock(const ConnectionLock&) = delete;

  int32_t status() const { return status_; }

 private:
  GX_CONNECTION* handle_;
  bool locked_ = false;
  int32_t status_;
};

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_HANDLES_H_
