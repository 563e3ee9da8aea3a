#include "client/connection/first_steps.h"

#include <atomic>
#include <mutex>

#include "base/system/process_mutex.h"
#include "base/thread/at_fork.h"

namespace kob {
namespace {

// One thread is at its first steps, or one fork is under way. lock() and unlock() are for forks.
class Gate {
 public:
  void begin_steps() { mutex_.lock(); }
  // A library that was loaded has brought locks of its own. A fork that has begun before doesn't
  // wait for them: so nobody takes one until it is done.
  void end_steps() {
    mutex_.unlock();
    const uint32_t begun = forks_begun_;
    for (uint32_t done = forks_done_; static_cast<int32_t>(begun - done) > 0; done = forks_done_)
      forks_done_.wait(done);
  }

  void lock() {
    ++forks_begun_;
    mutex_.lock();
  }
  void unlock() {
    mutex_.unlock();
    ++forks_done_;
    forks_done_.notify_all();
  }
  // The other threads that were about to fork aren't in the child.
  void begin_anew() { forks_done_ = forks_begun_ - 1; }

 private:
  const ProcessMutex inner_;  // first steps take those locks, too
  std::mutex mutex_;
  std::atomic<uint32_t> forks_begun_{0}, forks_done_{0};
};

// With the library itself, before there is anything to wait for.
[[maybe_unused]] const Gate& gate_at_start = of_process<Gate>();

}  // namespace

FirstSteps::FirstSteps() {
  of_process<Gate>().begin_steps();
}
FirstSteps::~FirstSteps() {
  of_process<Gate>().end_steps();
}

}  // namespace kob
