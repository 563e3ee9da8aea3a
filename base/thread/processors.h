// Whether another thread would have a processor.
#ifndef KOB_BASE_THREAD_PROCESSORS_H_
#define KOB_BASE_THREAD_PROCESSORS_H_

namespace kob {

// Does half of the machine rest? With less the second threads of all who ask would soon share
// processors with the first ones, and that is slower than to work one after the other. It is asked
// some hundred times a second at most, and in between the last answer is given again. False when
// nobody knows.
bool has_free_processor();

}  // namespace kob

#endif  // KOB_BASE_THREAD_PROCESSORS_H_
