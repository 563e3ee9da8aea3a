#include "base/protocol/turn.h"

#include <new>
#include <utility>

#include "base/geometry/reason.h"
#include "base/protocol/link.h"
#include "base/thread/uncancelled.h"

namespace kob {

uint32_t* (*mode_of_trace)() = nullptr;

namespace {

// The thread of an application, while it carries a server on. What a server calls is none of the
// application's calls, what it refuses explains none of these, and a thread that is ended in the
// middle of its work would take the store's locks along.
class Host {
 public:
  Host() {
    if (trace_) mode_ = std::exchange(*trace_, 0);
  }
  ~Host() {
    if (trace_) *trace_ = mode_;
  }
  Host(const Host&) = delete;

 private:
  const Uncancelled uncancelled_;
  uint32_t* const trace_ = mode_of_trace ? mode_of_trace() : nullptr;
  uint32_t mode_ = 0;
  const shape::KeptReason reason_;
};

}  // namespace

// --- The one whose turn it is -------------------------------------------------------------------

bool Turn::leave() {
  if (carrier_) {
    Stack::change(work_, *carrier_);
    return true;
  }
  if (!Stack::kCanBeLeft || !may_rest_.load(std::memory_order_relaxed)) return false;
  if (!bed_) {
    constexpr size_t kSize = 64 * 1024;  // for a wait; signals don't come there
    try {
      bed_ = std::make_unique<Stack>(kSize, rest, this);
    } catch (const std::bad_alloc&) {
      return false;
    }
  }
  Stack::change(work_, *bed_);
  // Of two who wait for each other the one who waits by itself finds out (Slot::wait).
  return carrier_ || !in_.is_writer_asleep();
}

void Turn::come_home() {
  if (!carrier_) return;
  state_.fetch_or(kHome | kCalled);
  Stack::change(work_, *carrier_);
}

void Turn::rest(void* turn) {
  Turn& self = *static_cast<Turn*>(turn);
  while (true) {
    self.state_.store(kLeft);
    self.wait_for_call();
    Stack::change(*self.bed_, self.work_);
  }
}

void Turn::wait_for_call() {
  // Who wrote before the stack was left saw a thread at work, and didn't call.
  bool is_wanted = in_.has_news();
  // To be woken takes longer than most of what clients do between two calls that need this thread.
  for (int looks = 1000;;) {
    uint32_t state = state_.load();
    if (state & kCarried) {
      is_wanted = false;
    } else if ((state & kCalled) || is_wanted) {
      if (state_.compare_exchange_strong(state, 0)) return;
      continue;
    }
    if (looks-- > 0) {
      relax();
    } else if ((state & kAsleep) || state_.compare_exchange_strong(state, state | kAsleep)) {
      state_.wait(state | kAsleep);
    }
  }
}

// --- Others -------------------------------------------------------------------------------------

bool Turn::carry_on() {
  uint32_t state = state_.load();
  do {
    if ((state & (kLeft | kCarried | kHome)) != kLeft) return false;
  } while (!state_.compare_exchange_weak(state, state | kCarried));
  {
    const Host host;
    Stack here;
    carrier_ = &here;
    Stack::change(here, work_);
    carrier_ = nullptr;
  }
  if (!(state_.fetch_and(~uint32_t{kCarried}) & kCalled)) return true;
  state_.notify_all();
  return false;
}

void Turn::call() {
  uint32_t state = state_.load();
  while ((state & kLeft) && !(state & kCalled)) {
    if (!state_.compare_exchange_weak(state, state | kCalled)) continue;
    if (state & kAsleep) state_.notify_all();
    return;
  }
}

}  // namespace kob
