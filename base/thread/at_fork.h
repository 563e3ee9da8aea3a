// What a child finds of the locks of the process that forked it.
//
// A process may fork while one of its threads holds a lock. The child has no such thread, and would
// wait for it for ever. So the fork waits until nobody holds the locks that are named here, and the
// child finds them free, with what they guard whole.
#ifndef KOB_BASE_THREAD_AT_FORK_H_
#define KOB_BASE_THREAD_AT_FORK_H_

#include <pthread.h>

namespace kob {

// `of_process` gives the same object each time, which is never destroyed. If that has begin_anew(),
// a child calls it: what belongs to other threads isn't there any more, nor are their stacks. Of
// two that are held at once, the inner one is named first.
template <auto of_process>
void lock_at_fork() {
  pthread_atfork([] { of_process().lock(); }, [] { of_process().unlock(); },
                 [] {
                   auto& object = of_process();
                   if constexpr (requires { object.begin_anew(); }) object.begin_anew();
                   object.unlock();
                 });
}

}  // namespace kob

#endif  // KOB_BASE_THREAD_AT_FORK_H_
