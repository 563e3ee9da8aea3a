#include "own/session/settled_stores.h"

#include <algorithm>
#include <deque>
#include <mutex>

#include "base/thread/at_fork.h"

namespace kob::store {
namespace {

struct Settled : std::mutex {
  std::deque<SeenAtLogin> all;  // the last ones
};
Settled& settled() {
  return of_process<Settled>();
}
// With the library, or a fork could come between.
[[maybe_unused]] const Settled& first = settled();

}  // namespace

bool is_settled(const SeenAtLogin& seen) {
  const std::lock_guard<std::mutex> guard(settled());
  return !seen.empty() && std::ranges::count(settled().all, seen) > 0;
}

void note_settled(const SeenAtLogin& seen) {
  constexpr size_t kMost = 20;  // databases and users at a time
  if (seen.empty() || is_settled(seen)) return;
  const std::lock_guard<std::mutex> guard(settled());
  settled().all.push_back(seen);
  if (settled().all.size() > kMost) settled().all.pop_front();
}

}  // namespace kob::store
