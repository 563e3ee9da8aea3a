// What a child finds of the locks of the process that forked it.
//
// A process may fork while one of its threads holds a lock. The child has no such thread, and would
// wait for it for ever. So the fork waits until nobody holds the locks that are kept here, and the
// child finds them free, with what they guard whole.
#ifndef KOB_BASE_THREAD_AT_FORK_H_
#define KOB_BASE_THREAD_AT_FORK_H_

#include <pthread.h>

namespace kob {

// The only `Locked` of this process, which a fork locks. It is never destroyed, since threads and
// sessions may outlive static objects. If it has begin_anew(), a child calls that: what belongs to
// other threads isn't there any more, nor are their stacks. Of two that are held at once, the inner
// one is asked for first, or by the constructor of the other.
template <class Locked>
Locked& of_process() {
  static Locked* const only = [] {
    auto* const made = new Locked;
    pthread_atfork([] { of_process<Locked>().lock(); }, [] { of_process<Locked>().unlock(); },
                   [] {
                     Locked& object = of_process<Locked>();
                     if constexpr (requires { object.begin_anew(); }) object.begin_anew();
                     object.unlock();
                   });
    return made;
  }();
  return *only;
}

}  // namespace kob

#endif  // KOB_BASE_THREAD_AT_FORK_H_
