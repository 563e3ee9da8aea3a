/*
 * Starts a new look after a pause of 200 µs, unless the command goes on, and in any case once the
 * look is 20 ms old.
 */
#include "own/database/facts.h"

namespace kob::store {

void Looks::begin_command(bool goes_on) {
  constexpr std::chrono::microseconds kPause(200), kLongest(20'000);
  const Clock::time_point now = Clock::now();
  if ((goes_on || now - rests_since_ < kPause) && now - began_ < kLongest) return;
  began_ = now;
  ++number_;
}

}  // namespace kob::store
