#include "own/database/queue.h"

#include <thread>
#include <utility>

namespace kob::store {
namespace {

// Portions of an import come some milliseconds one after the other.
constexpr std::chrono::microseconds kLook{500};

}  // namespace

void Queue::begin() {
  if (!std::exchange(has_waited_, true)) since_ = std::chrono::steady_clock::now();
}

void Queue::let_first_pass() {
  while (door_ && door_->is_taken()) {
    begin();
    if (!can_wait()) return;  // SQLite shall say what is in the way
    std::this_thread::sleep_for(kLook);
  }
}

bool Queue::wait(int times) {
  if (times == 0) begin();
  if (!can_wait()) return false;
  if (door_ && !is_first_) is_first_ = door_->take();
  std::this_thread::sleep_for(kLook);
  return true;
}

}  // namespace kob::store
