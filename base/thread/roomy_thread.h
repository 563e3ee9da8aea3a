// A thread with a stack as large as its work needs, in a process that may give others little room.
#ifndef KOB_BASE_THREAD_ROOMY_THREAD_H_
#define KOB_BASE_THREAD_ROOMY_THREAD_H_

#include <pthread.h>

#include <cstddef>
#include <functional>

namespace kob {

// The stack has at least `room` bytes: a std::thread has what is usual in the process. To be joined
// or detached. Throws std::system_error when there can be no more threads.
pthread_t start_roomy_thread(size_t room, std::function<void()> work);

}  // namespace kob

#endif  // KOB_BASE_THREAD_ROOMY_THREAD_H_
