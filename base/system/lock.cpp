/*
 * Implements a re-entrant lock that notices when its owner has ended, and wraps it for C callers.
 * Being held means depth_ > 0 with owner_ set; the system mutex only guards these two fields
 * during a call and is not kept while the lock is held. Waiters therefore can ask whether the
 * owner still lives and take the lock over. The thread lock at the end uses the same identity but
 * only answers questions.
 */
#include "base/system/lock.h"

#include <atomic>
#include <chrono>
#include <new>

#include "base/thread/kept_by_thread.h"

namespace kob {
namespace {

// How often a waiting thread looks whether the owner still lives. An ended thread wakes nobody.
constexpr auto kOwnerCheck = std::chrono::milliseconds(50);

struct CurrentThread {
  static uint64_t next_number() {
    static std::atomic<uint64_t> last{0};
    // Numbers start at 1, so an identity without a thread, whose number is 0, is never the current
    // one.
    return ++last;
  }
  uint64_t number = next_number();
  // Identities hold only weak references to this, so they expire with the thread's record and
  // don't prolong it.
  std::shared_ptr<void> life = std::make_shared<char>();
};

const CurrentThread& current_thread() {
  return kept_by_thread<CurrentThread>();
}

}  // namespace

ThreadIdentity ThreadIdentity::current() {
  ThreadIdentity identity;
  identity.number_ = current_thread().number;
  identity.life_ = current_thread().life;
  return identity;
}

bool ThreadIdentity::is_current() const {
  return number_ == current_thread().number;
}

OwnedLock::Taken OwnedLock::lock() {
  std::unique_lock guard(mutex_);
  return take(guard, true);
}

OwnedLock::Taken OwnedLock::try_lock() {
  std::unique_lock guard(mutex_);
  return take(guard, false);
}

// The caller must hold mutex_ through the guard; the wait releases it for a while and takes it
// again.
OwnedLock::Taken OwnedLock::take(std::unique_lock<std::mutex>& guard, bool wait) {
  if (depth_ > 0 && owner_.is_current()) {
    ++depth_;
    return Taken::kYes;
  }
  while (depth_ > 0) {
    if (!owner_.is_alive()) {
      owner_ = ThreadIdentity::current();
      // The depth restarts at 1 whatever the ended owner had reached, so one unlock by the new
      // owner is enough.
      depth_ = 1;
      return Taken::kAbandoned;
    }
    if (!wait) return Taken::kBusy;
    released_.wait_for(guard, kOwnerCheck);
  }
  owner_ = ThreadIdentity::current();
  depth_ = 1;
  return Taken::kYes;
}

bool OwnedLock::unlock() {
  std::lock_guard guard(mutex_);
  if (depth_ == 0 || !owner_.is_current()) return false;
  // Only the outermost unlock frees the lock, and one waiter is woken because only one can take
  // it.
  if (--depth_ == 0) released_.notify_one();
  return true;
}

}  // namespace kob

using kob::OwnedLock;

struct GXS_Mutex {
  const bool can_be_tried;
  OwnedLock lock;
};

struct GXS_ThreadLock {
  const kob::ThreadIdentity owner = kob::ThreadIdentity::current();
};

int32_t GXS_Mutex_Create(uint32_t flags, void*, GXS_Mutex** mutex) {
  *mutex = new (std::nothrow) GXS_Mutex{(flags & 1) != 0, {}};
  return *mutex ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t GXS_Mutex_Destroy(GXS_Mutex* mutex) {
  if (!mutex) return GXE_NULL_POINTER;
  delete mutex;
  return GXE_SUCCESS;
}

int32_t GXS_Mutex_Lock(GXS_Mutex* mutex) {
  if (!mutex) return GXE_NULL_POINTER;
  const bool abandoned = mutex->lock.lock() == OwnedLock::Taken::kAbandoned;
  // Without flag 1 the lock is taken over just the same, but the caller is told plain success.
  return abandoned && mutex->can_be_tried ? GXS_MUTEX_ABANDONED : GXE_SUCCESS;
}

int32_t GXS_Mutex_TryLock(GXS_Mutex* mutex) {
  if (!mutex) return GXE_NULL_POINTER;
  if (!mutex->can_be_tried) return GXE_INVALID_PARAMETER;
  switch (mutex->lock.try_lock()) {
    case OwnedLock::Taken::kYes:
      return GXE_SUCCESS;
    case OwnedLock::Taken::kAbandoned:
      return GXS_MUTEX_ABANDONED;
    case OwnedLock::Taken::kBusy:
      break;
  }
  return GXS_MUTEX_BUSY;
}

int32_t GXS_Mutex_UnLock(GXS_Mutex* mutex) {
  if (!mutex) return GXE_NULL_POINTER;
  return mutex->lock.unlock() ? GXE_SUCCESS : GXE_FAILED;
}

int32_t GXS_ThreadLock_Create(GXS_ThreadLock** lock) {
  *lock = new (std::nothrow) GXS_ThreadLock;
  return *lock ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t GXS_ThreadLock_Destroy(GXS_ThreadLock* lock) {
  if (!lock) return GXE_NULL_POINTER;
  delete lock;
  return GXE_SUCCESS;
}

int32_t GXS_ThreadLock_Probe(GXS_ThreadLock* lock) {
  if (!lock) return -2;
  // The owner is recognised first, so the life check only has to tell a living other thread from
  // an ended one.
  if (lock->owner.is_current()) return 0;
  return lock->owner.is_alive() ? 1 : -1;
}
