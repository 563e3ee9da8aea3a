#include "client/connection/first_steps.h"

#include "base/system/process_mutex.h"
#include "base/thread/at_fork.h"

namespace kob {

std::mutex& first_steps() {
  static std::mutex* const of_process = [] {
    // First steps take those locks, too, and the inner ones are named first.
    static const ProcessMutex inner;
    lock_at_fork<first_steps>();
    return new std::mutex;
  }();
  return *of_process;
}

namespace {

// With the library itself, before there is anything to wait for.
[[maybe_unused]] const std::mutex& steps_at_start = first_steps();

}  // namespace
}  // namespace kob
