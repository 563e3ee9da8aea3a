#include "server/common/activity.h"

#include <algorithm>
#include <mutex>

#include "base/thread/at_fork.h"

namespace kob::server {
namespace {

struct Sessions : std::mutex {
  std::vector<const Activity*> all;
  void begin_anew() { all.clear(); }
};
Sessions& sessions() {
  return of_process<Sessions>();
}
// With the library, or a fork could come between.
[[maybe_unused]] const Sessions& sessions_at_start = sessions();

// Clients have 32 bits for a counter: it stays at its end rather than going below 0.
int32_t cut(int64_t value) {
  return static_cast<int32_t>(std::min<int64_t>(value, INT32_MAX));
}

}  // namespace

Activity::Activity() {
  const std::lock_guard lock(sessions());
  sessions().all.push_back(this);
}
Activity::~Activity() {
  const std::lock_guard lock(sessions());
  std::erase(sessions().all, this);
}

void Activity::enter(const std::string& store, int32_t session) {
  const std::lock_guard lock(sessions());
  store_ = store;
  session_ = session;
}

GX_INSTANCE_STATS Activity::counters() const {
  GX_INSTANCE_STATS s{};
  s.pid = session_;
  s.reads = cut(rows_);
  s.writes = cut(changes_);
  s.operations = cut(operations_);
  s.buffers = cut(blocks_);
  s.buffered_kilobytes = cut(bytes_ / 1024);
  return s;
}

std::vector<GX_INSTANCE_STATS> Activity::all_of_store() const {
  const std::lock_guard lock(sessions());
  std::vector<GX_INSTANCE_STATS> found;
  for (const Activity* other : sessions().all)
    if (other == this || (!store_.empty() && other->store_ == store_))
      found.push_back(other->counters());
  return found;
}

}  // namespace kob::server
