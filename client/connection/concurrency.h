// Which threads may use a connection at the same time.
#ifndef KOB_CLIENT_CONNECTION_CONCURRENCY_H_
#define KOB_CLIENT_CONNECTION_CONCURRENCY_H_

#include <atomic>
#include <mutex>

#include "base/system/lock.h"
#include "kob/connection.h"

namespace kob {

// One lock serves a connection for its whole life, whatever its policy: nobody ever waits for a
// lock that is taken away.
class Concurrency {
 public:
  // 0, or why the thread may not go on. `locked` tells whether there is something to release.
  int32_t enter(bool* locked);
  // Enters for a look from outside: waits for the thread that works, and refuses nobody.
  void wait(bool* locked);
  void leave() { lock_.unlock(); }

  // To be called by a thread that has entered.
  void set_policy(uint32_t policy);
  uint32_t policy() const { return policy_.load(std::memory_order_acquire); }

 private:
  std::atomic<uint32_t> policy_{GX_UNPROTECTED_POLICY};
  std::mutex owner_mutex_;
  ThreadIdentity owner_;  // of GX_ONE_THREAD_POLICY
  OwnedLock lock_;
};

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_CONCURRENCY_H_
