// Facts about tables that other programs may change, of which PostgreSQL tells nobody. To ask takes
// a trip, so they hold for a second, and until this session changes a table.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LATELY_H_
#define KOB_SERVER_POSTGRESQL_OWN_LATELY_H_

#include <chrono>
#include <cstdint>
#include <map>
#include <utility>

namespace kob::store {

template <class Key, class Fact>
class Lately {
 public:
  // `changes` counts those of this session. `ask` gives the fact.
  template <class Ask>
  Fact get(const Key& key, int64_t changes, Ask&& ask) {
    constexpr std::chrono::seconds kHolds(1);
    constexpr size_t kMost = 1000;  // a client may ask for any name
    const auto now = std::chrono::steady_clock::now();
    if (std::exchange(changes_, changes) != changes || facts_.size() >= kMost) facts_.clear();
    const auto known = facts_.find(key);
    if (known != facts_.end() && now - known->second.since < kHolds) return known->second.fact;
    Fact fact = ask();
    facts_.insert_or_assign(key, Known{fact, now});
    return fact;
  }

  // What is known, true or not any more, or null.
  const Fact* peek(const Key& key) const {
    const auto known = facts_.find(key);
    return known == facts_.end() ? nullptr : &known->second.fact;
  }
  void forget(const Key& key) { facts_.erase(key); }

 private:
  struct Known {
    Fact fact;
    std::chrono::steady_clock::time_point since;
  };
  std::map<Key, Known> facts_;
  int64_t changes_ = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LATELY_H_
