// For calls that wait in the system. C++ has no way to end a thread there by pthread_cancel: the
// process would end. So that comes into effect when the call has returned.
#ifndef KOB_BASE_THREAD_UNCANCELLED_H_
#define KOB_BASE_THREAD_UNCANCELLED_H_

#include <pthread.h>

namespace kob {

class Uncancelled {
 public:
  Uncancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  ~Uncancelled() { pthread_setcancelstate(before_, nullptr); }
  Uncancelled(const Uncancelled&) = delete;

 private:
  int before_ = PTHREAD_CANCEL_ENABLE;
};

}  // namespace kob

#endif  // KOB_BASE_THREAD_UNCANCELLED_H_
