#include "own/database/queue.h"

#include <thread>
#include <utility>

namespace kob::store {
namespace {

// Portions of an import come some milliseconds one after the other.
constexpr std::chrono::microseconds kLook{500};
// Who stands at the door looks so often that he has long gone in, if he can. A process that was
// stopped there, or hangs, must not hold up everybody else.
constexpr std::chrono::milliseconds kLetPass{100}, kLookFromBehind{10};

}  // namespace

void Queue::begin() {
  if (!std::exchange(has_waited_, true)) since_ = std::chrono::steady_clock::now();
}

void Queue::let_first_pass() {
  while (door_ && door_->is_taken()) {
    begin();
    // SQLite shall say whether anything else is in the way.
    if (std::chrono::steady_clock::now() - since_ > kLetPass) return;
    std::this_thread::sleep_for(kLook);
  }
}

bool Queue::wait(int times) {
  if (times == 0) begin();
  if (!can_wait()) return false;
  if (door_ && !is_first_) is_first_ = door_->take();
  const bool is_behind = door_ && !is_first_ && door_->is_taken();
  std::this_thread::sleep_for(is_behind ? kLookFromBehind : kLook);
  return true;
}

}  // namespace kob::store
