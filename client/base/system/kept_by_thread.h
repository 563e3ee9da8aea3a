// What each thread keeps for itself and other global objects may still ask for when the process
// ends.
#ifndef KOB_CLIENT_BASE_SYSTEM_KEPT_BY_THREAD_H_
#define KOB_CLIENT_BASE_SYSTEM_KEPT_BY_THREAD_H_

#include <unistd.h>

#include <utility>

namespace kob {

// The calling thread's T, made when it first asks and gone when it ends. That of the main thread
// stays: global objects are destroyed after its thread-local ones, and their destructors take locks
// and read the environment, too. So only a pointer is thread-local, which nothing destroys.
template <class T>
T& kept_by_thread() {
  static constinit thread_local T* kept = nullptr;
  if (kept) return *kept;
  kept = new T;
  if (gettid() != getpid()) {
    struct End {
      ~End() { delete std::exchange(kept, nullptr); }
    };
    static thread_local const End end;
    (void)end;
  }
  return *kept;
}

}  // namespace kob

#endif  // KOB_CLIENT_BASE_SYSTEM_KEPT_BY_THREAD_H_
