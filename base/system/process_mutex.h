// A mutex of the whole process, for objects that live as long as it does.
//
// A process may fork while one of its threads holds a lock. The child has no such thread, and would
// wait for it for ever. So a fork waits until nobody holds one of these, and the child finds them
// free, with what they guard whole. Of two that are held at once, the inner one is made first.
#ifndef KOB_BASE_SYSTEM_PROCESS_MUTEX_H_
#define KOB_BASE_SYSTEM_PROCESS_MUTEX_H_

#include <mutex>

namespace kob {

class ProcessMutex : public std::mutex {
 public:
  ProcessMutex();
};

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_PROCESS_MUTEX_H_
