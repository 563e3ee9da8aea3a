// What a thread keeps for itself until it ends.
//
// "thread_local" is only for what needs no destructor: the C library notes the others in a list,
// and ends the process when there is no memory for it. tests/destructors looks after that.
#ifndef KOB_BASE_THREAD_KEPT_BY_THREAD_H_
#define KOB_BASE_THREAD_KEPT_BY_THREAD_H_

#include <pthread.h>

#include <memory>
#include <new>
#include <utility>

namespace kob {
namespace by_thread {

struct Kept {
  virtual ~Kept() = default;
  Kept* earlier = nullptr;
};

// The last one that was made goes first: it may use what was there before.
inline void end_all(void* last) {
  for (auto* kept = static_cast<Kept*>(last); kept;) delete std::exchange(kept, kept->earlier);
}

inline void note(Kept& kept) {
  static const pthread_key_t key = [] {
    pthread_key_t made;
    if (pthread_key_create(&made, end_all)) throw std::bad_alloc();
    return made;
  }();
  kept.earlier = static_cast<Kept*>(pthread_getspecific(key));
  if (pthread_setspecific(key, &kept)) throw std::bad_alloc();
}

}  // namespace by_thread

// The calling thread's T, made when it first asks and gone when it ends. Throws std::bad_alloc, and
// what T's constructor throws. That of the main thread stays when the process ends: the destructors
// of global objects come last, and take locks and read the environment, too.
//
// It isn't inlined: a server may go on with another thread in the middle of a function (stack.h),
// and the compiler would ask only once where the thread keeps its own.
template <class T>
[[gnu::noinline]] T& kept_by_thread() {
  struct Own;
  static constinit thread_local Own* own = nullptr;
  struct Own final : by_thread::Kept {
    ~Own() override { own = nullptr; }
    T value;
  };
  if (!own) {
    auto made = std::make_unique<Own>();
    by_thread::note(*made);
    own = made.release();
  }
  return own->value;
}

}  // namespace kob

#endif  // KOB_BASE_THREAD_KEPT_BY_THREAD_H_
