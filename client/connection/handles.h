// The handles that applications hold, and the right to use what is behind one.
//
// A handle may end, or give its connection to the pool, while other threads wait for its lock. So
// handles are never freed, only used again, and whoever got the lock looks whether the handle still
// leads the same life.
#ifndef KOB_CLIENT_CONNECTION_HANDLES_H_
#define KOB_CLIENT_CONNECTION_HANDLES_H_

#include <mutex>

#include "client/connection/connection.h"

namespace kob {

// A handle for an application, which holds the connection.
GX_CONNECTION* new_handle(std::unique_ptr<Connection> connection);
// Puts a connection into a handle, or takes it out. Under the handle's lock.
void hold(GX_CONNECTION* handle, std::unique_ptr<Connection> connection);
std::unique_ptr<Connection> let_go(GX_CONNECTION* handle);
// Ends a handle that its application has freed. False when another thread was faster.
bool end_handle(GX_CONNECTION* handle);

// The connections of the process. Only when no other thread uses one any more may they all end.
int32_t count_connections();
void end_all_connections();

// The right to use what is behind a handle, for as long as this object lives. Each call begins with
// it, before it looks at anything of the connection. With a status other than 0 there is nothing to
// use: the handle is none, or has ended while this thread waited, holds a connection of another
// kind, its policy keeps the thread out, or another thread is at work.
class ConnectionLock {
 public:
  enum Purpose {
    kCall,
    kCallOfAnyThread,  // also where the policy would keep the thread out
    // What stays the same for as long as the connection is open. Waits for no call of others.
    kLook,
    // The connection is ended or taken out of the handle. Where no policy keeps threads apart,
    // another one may still wait for the server: its call ends with GXE_NETWORK_IO.
    kEnd,
    // The same, and waits where others would hear that the connection is busy: nobody is told that
    // it was not freed.
    kFree
  };

  ConnectionLock(GX_CONNECTION* handle, uint32_t kinds, Purpose purpose = kCall);
  ~ConnectionLock();
  ConnectionLock(const ConnectionLock&) = delete;

  int32_t status() const { return status_; }

 private:
  int32_t enter(Purpose purpose);
  void end_call_of_other();

  GX_CONNECTION* handle_;
  bool locked_ = false, is_open_ = false;
  std::unique_lock<std::mutex> moving_;
  int32_t status_;
};

// The same right for what is done by the million and takes only a few nanoseconds itself. It is
// given where nothing stands in the way; who doesn't get it asks by a ConnectionLock.
class QuickLock {
 public:
  // The handle must be one: that of a stream's connection.
  explicit QuickLock(GX_CONNECTION* handle)
      : calls_(handle->open_calls),
        is_open_(handle->concurrency.policy() == GX_UNPROTECTED_POLICY && calls_.begin_first()),
        has_connection_(is_open_ && handle->kind.load(std::memory_order_acquire) == kWithServer) {}
  ~QuickLock() {
    if (is_open_) calls_.end();
  }
  QuickLock(const QuickLock&) = delete;

  explicit operator bool() const { return has_connection_; }

 private:
  OpenCalls& calls_;
  const bool is_open_, has_connection_;
};

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_HANDLES_H_
