// Whether another thread would have a processor.
#ifndef KOB_PLATFORM_THREAD_PROCESSORS_H_
#define KOB_PLATFORM_THREAD_PROCESSORS_H_

namespace kob {

// Has the machine a processor on which nothing runs? It is asked some hundred times a second at
// most, and in between the last answer is given again. False when nobody knows.
bool has_free_processor();

}  // namespace kob

#endif  // KOB_PLATFORM_THREAD_PROCESSORS_H_
