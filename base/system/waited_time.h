// How long somebody has waited for another thread or program, for a limit.
//
// A process may stand still for hours: in a debugger, by a signal, with its whole machine. Then
// nobody had the time to answer. So of the time between two looks only a second counts.
#ifndef KOB_BASE_SYSTEM_WAITED_TIME_H_
#define KOB_BASE_SYSTEM_WAITED_TIME_H_

#include <algorithm>
#include <chrono>
#include <utility>

namespace kob {

class WaitedTime {
 public:
  // To be called several times a second while the wait lasts.
  std::chrono::steady_clock::duration look() {
    const auto last = std::exchange(last_, std::chrono::steady_clock::now());
    return sum_ += std::min<std::chrono::steady_clock::duration>(last_ - last, kMost);
  }

 private:
  static constexpr std::chrono::seconds kMost{1};
  std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
  std::chrono::steady_clock::duration sum_{};
};

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_WAITED_TIME_H_
