// Locks that know their owner.
#ifndef KOB_BASE_SYSTEM_LOCK_H_
#define KOB_BASE_SYSTEM_LOCK_H_

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "kob/types.h"

namespace kob {

// A thread as others see it: whether it is the calling one, and whether it still lives. System
// locks can't be asked that without being taken, and one that is destroyed while held spoils its
// owner's records.
class ThreadIdentity {
 public:
  ThreadIdentity() = default;  // no thread
  static ThreadIdentity current();
  bool is_current() const;
  bool is_alive() const { return !life_.expired(); }

 private:
  uint64_t number_ = 0;  // never used again, unlike the system's thread ids
  std::weak_ptr<void> life_;
};

// A re-entrant lock that can be taken over when its owner has ended without releasing it.
class OwnedLock {
 public:
  enum class Taken { kYes, kAbandoned, kBusy };

  Taken lock();  // waits; never kBusy
  Taken try_lock();
  bool unlock();  // false when the caller is not the owner

 private:
  Taken take(std::unique_lock<std::mutex>& guard, bool wait);

  std::mutex mutex_;
  std::condition_variable released_;
  ThreadIdentity owner_;
  int depth_ = 0;
};

}  // namespace kob

// --- The same for server libraries ---
// They make and destroy their locks themselves.

typedef struct GXS_Mutex GXS_Mutex;
typedef struct GXS_ThreadLock GXS_ThreadLock;

// With flag 1 a mutex that can be tried and that tells of an owner who ended: GXS_MUTEX_ABANDONED
// then means that the caller has it now. Without, it can only be waited for.
enum { GXS_MUTEX_ABANDONED = 100, GXS_MUTEX_BUSY = 101 };
GX_API int32_t GXS_Mutex_Create(uint32_t flags, void* reserved, GXS_Mutex** mutex);
GX_API int32_t GXS_Mutex_Destroy(GXS_Mutex* mutex);
GX_API int32_t GXS_Mutex_Lock(GXS_Mutex* mutex);
GX_API int32_t GXS_Mutex_TryLock(GXS_Mutex* mutex);
GX_API int32_t GXS_Mutex_UnLock(GXS_Mutex* mutex);

// A lock that belongs to the thread that creates it, for as long as that thread lives. The probe
// gives 0 for the owner, 1 for another thread, -1 once the owner has ended.
GX_API int32_t GXS_ThreadLock_Create(GXS_ThreadLock** lock);
GX_API int32_t GXS_ThreadLock_Destroy(GXS_ThreadLock* lock);
GX_API int32_t GXS_ThreadLock_Probe(GXS_ThreadLock* lock);

#endif  // KOB_BASE_SYSTEM_LOCK_H_
