// How busy the sessions of this process are. Each counts for itself, others only look.
#ifndef KOB_SERVER_COMMON_ACTIVITY_H_
#define KOB_SERVER_COMMON_ACTIVITY_H_

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "kob/instance.h"

namespace kob::server {

class Activity {
 public:
  Activity();
  ~Activity();
  Activity(const Activity&) = delete;

  // Names the store that the session has open, and the session as others there know it; sessions of
  // one store are told together. A store in memory has no name, and each session one of its own.
  void enter(const std::string& store, int32_t session);
  std::vector<GX_INSTANCE_STATS> all_of_store() const;

  void count_command(int64_t changes) {
    add(operations_, 1);
    changes_.store(changes, std::memory_order_relaxed);
  }
  void count_block(int32_t rows, int32_t bytes) {
    add(blocks_, 1);
    add(rows_, rows);
    add(bytes_, bytes);
  }

 private:
  using Counter = std::atomic<int64_t>;
  // Only the session itself writes, so this needs no locked instruction.
  static void add(Counter& counter, int64_t value) {
    counter.store(counter.load(std::memory_order_relaxed) + value, std::memory_order_relaxed);
  }
  GX_INSTANCE_STATS counters() const;

  // These change only under the lock of the list.
  int32_t session_ = 0;
  std::string store_;
  Counter operations_{0}, changes_{0}, rows_{0}, blocks_{0}, bytes_{0};
};

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_ACTIVITY_H_
