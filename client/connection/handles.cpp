#include "client/connection/handles.h"

#include <pthread.h>

#include <chrono>
#include <deque>
#include <mutex>
#include <thread>
#include <unordered_set>

#include "client/connection/no_server.h"

namespace kob {
namespace {

class Handles {
 public:
  static Handles& of_process() {
    static Handles* const handles = [] {
      pthread_atfork([] { of_process().mutex_.lock(); }, [] { of_process().mutex_.unlock(); },
                     [] { of_process().begin_anew(); });
      return new Handles;  // threads may still ask while the process ends
    }();
    return *handles;
  }

  GX_CONNECTION* take() {
    const std::lock_guard guard(mutex_);
    // A thread may still come with the handle that another has just freed.
    constexpr size_t kResting = 64;
    if (spare_.size() > kResting && has_no_call(spare_.front())) {
      GX_CONNECTION* handle = spare_.front();
      spare_.pop_front();
      return handle;
    }
    GX_CONNECTION* handle = &all_.emplace_back();
    known_.insert(handle);
    return handle;
  }
  void give_back(GX_CONNECTION* handle) {
    const std::lock_guard guard(mutex_);
    spare_.push_back(handle);
  }
  // A pointer is looked up before anything behind it is touched: it may lead anywhere.
  bool knows(const GX_CONNECTION* handle) {
    thread_local const GX_CONNECTION* last = nullptr;
    if (handle == last) return handle;
    const std::lock_guard guard(mutex_);
    if (!known_.contains(handle)) return false;
    last = handle;
    return true;
  }

  void end_all() {
    std::vector<GX_CONNECTION*> handles;
    {
      const std::lock_guard guard(mutex_);
      for (GX_CONNECTION& handle : all_) handles.push_back(&handle);
    }
    for (GX_CONNECTION* handle : handles) {
      if (handle->kind == kOfParent) continue;
      if (handle->state && connection_hooks.before_end) connection_hooks.before_end(handle);
      let_go(handle);  // and ends the connection
    }
  }

  std::atomic<int32_t> in_use{0};

 private:
  // The call that has freed a handle ends a little later. Where processors are scarce its thread
  // may wait longer for one than the handle rests, and whoever had that would be refused.
  static bool has_no_call(GX_CONNECTION* handle) {
    const bool is_free = handle->open_calls.begin();
    if (is_free) handle->open_calls.end();
    return is_free;
  }
  // In a process that was forked: the threads are gone that serve the connections, or that were
  // just at work with one. Nobody may wait for them, also where one was about to open a connection,
  // and the handle is still empty.
  void begin_anew() {
    for (GX_CONNECTION& handle : all_) {
      if (handle.kind != kWithoutServer) handle.kind = kOfParent;
    }
    spare_.clear();
    mutex_.unlock();
  }

  std::mutex mutex_;  // none that knows its owner, who has another id in a child
  std::deque<GX_CONNECTION> all_;
  std::unordered_set<const GX_CONNECTION*> known_;
  std::deque<GX_CONNECTION*> spare_;  // the one that rested longest first
};

bool is_alive(uint32_t life) {
  return life & 1;
}

int32_t check_kind(const GX_CONNECTION& handle, uint32_t kinds) {
  const uint32_t kind = handle.kind.load(std::memory_order_acquire);
  if (kind & kinds) return GXE_SUCCESS;
  if (kind == kEmptyHandle) return GXE_BAD_CONNECTION;
  if (kind == kOfParent) return GXE_NETWORK_IO;
  return kind == kWithoutServer ? GXE_NOT_WITHOUT_SERVER : GXE_NOT_ALLOWED;
}

// With the library, or a fork could come between.
[[maybe_unused]] const Handles& handles_at_start = Handles::of_process();

}  // namespace

GX_CONNECTION* new_handle(std::unique_ptr<Connection> connection) {
  GX_CONNECTION* handle = Handles::of_process().take();
  handle->concurrency.set_policy(GX_UNPROTECTED_POLICY);
  handle->pool_id = handle->pool_group = 0;
  hold(handle, std::move(connection));
  handle->life.fetch_add(1, std::memory_order_release);
  Handles::of_process().in_use.fetch_add(1, std::memory_order_relaxed);
  return handle;
}

void hold(GX_CONNECTION* handle, std::unique_ptr<Connection> connection) {
  const uint32_t kind = !connection          ? kEmptyHandle
                        : connection->driver ? kWithoutServer
                                             : kWithServer;
  if (connection) handle->opened_with.reset();
  if (connection && connection_hooks.move_streams)
    connection_hooks.move_streams(connection.get(), handle);
  handle->state = std::move(connection);
  handle->kind.store(kind, std::memory_order_release);
}

std::unique_ptr<Connection> let_go(GX_CONNECTION* handle) {
  handle->kind.store(kEmptyHandle, std::memory_order_release);
  if (handle->state && connection_hooks.move_streams)
    connection_hooks.move_streams(handle->state.get(), nullptr);
  return std::move(handle->state);
}

bool end_handle(GX_CONNECTION* handle) {
  uint32_t life = handle->life.load();
  if (!is_alive(life) || !handle->life.compare_exchange_strong(life, life + 1)) return false;
  Handles::of_process().in_use.fetch_sub(1, std::memory_order_relaxed);
  // What belongs to the parent process stays as it is for ever.
  if (handle->kind != kOfParent) {
    handle->opened_with.reset();
    Handles::of_process().give_back(handle);
  }
  return true;
}

int32_t count_connections() {
  return Handles::of_process().in_use.load(std::memory_order_relaxed);
}

void end_all_connections() {
  Handles::of_process().end_all();
}

int32_t check_handle(const GX_CONNECTION* handle, uint32_t kinds) {
  if (!Handles::of_process().knows(handle) || !is_alive(handle->life.load())) {
    return GXE_BAD_CONNECTION;
  }
  return check_kind(*handle, kinds);
}

ConnectionLock::ConnectionLock(GX_CONNECTION* handle, uint32_t kinds, Purpose purpose)
    : handle_(handle) {
  if (!Handles::of_process().knows(handle)) {
    status_ = GXE_BAD_CONNECTION;
    return;
  }
  const uint32_t life = handle->life.load(std::memory_order_acquire);
  const auto check = [&] {
    return is_alive(life) && handle->life.load(std::memory_order_acquire) == life
               ? check_kind(*handle, kinds)
               : GXE_BAD_CONNECTION;
  };
  status_ = check();
  // A handle is empty while its connection is opened anew. Who waits for others waits for that,
  // too.
  const bool may_come = status_ == GXE_BAD_CONNECTION && is_alive(life) &&
                        handle->concurrency.policy() == GX_LOCK_POLICY;
  if (status_ && !may_come) return;
  status_ = enter(purpose);
  if (!status_) status_ = check();
  if (!status_ && purpose >= kEnd && !is_open_) end_call_of_other();
  // A callback that gives pixels runs in the middle of its row's exchange, on a thread that has the
  // lock. It may neither use the connection nor end it.
  if (!status_ && purpose == kCall && handle->state && handle->state->is_in_transfer)
    status_ = GXE_CONNECTION_BUSY;
}

ConnectionLock::~ConnectionLock() {
  if (is_open_) handle_->open_calls.end();
  if (locked_) handle_->concurrency.leave();
}

int32_t ConnectionLock::enter(Purpose purpose) {
  OpenCalls& calls = handle_->open_calls;
  if (purpose == kLook) {
    // Who ends the connection waits for this thread's call.
    if (!calls.is_of_this_thread()) moving_ = std::unique_lock(handle_->moving);
    return GXE_SUCCESS;
  }
  if (handle_->concurrency.policy() == GX_UNPROTECTED_POLICY) {
    // Nothing to wait for, as with most connections.
  } else if (purpose == kCallOfAnyThread) {
    handle_->concurrency.wait(&locked_);
  } else if (int32_t status = handle_->concurrency.enter(&locked_)) {
    if (status != GXE_CONNECTION_BUSY || purpose != kFree) return status;
    handle_->concurrency.wait(&locked_);
  }
  if (purpose >= kEnd) {
    // A callback: the call goes on behind it.
    if (calls.is_of_this_thread()) return GXE_CONNECTION_BUSY;
    moving_ = std::unique_lock(handle_->moving);
  }
  is_open_ = calls.begin();
  return is_open_ || purpose >= kEnd ? GXE_SUCCESS : GXE_CONNECTION_BUSY;
}

// Only who holds `moving` takes a connection out, so that it is there while this thread waits.
void ConnectionLock::end_call_of_other() {
  const bool is_empty = handle_->kind.load(std::memory_order_acquire) == kEmptyHandle;
  Connection* const connection = is_empty ? nullptr : handle_->state.get();
  if (connection) close_link(connection->channel());
  while (!(is_open_ = handle_->open_calls.begin()))
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  if (connection) connection->channel_lost = true;
}

}  // namespace kob
