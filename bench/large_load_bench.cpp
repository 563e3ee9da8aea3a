// Five million points in one transaction. A row of them must not cost much more than one of a
// million, which is what they are compared with. By hand such a load takes most of an hour.
#include <sys/resource.h>

#include "bench/store.h"

int main() {
  using namespace kob::bench;
  constexpr int32_t kTimes = 5;
  const int32_t kMillion = amount(1'000'000);
  // Each into a store of its own: to delete the first million takes as long as to load three.
  Library small("million.db"), large("millions.db");
  const double one = seconds([&] { small.add(1, kMillion); });
  const double five = seconds([&] { large.add(1, kTimes * kMillion); });
  print_ratio("large-load", five, "five times a million", kTimes * one);
  rusage used{};
  getrusage(RUSAGE_SELF, &used);
  std::printf("large-load memory %ld MB\n", used.ru_maxrss / 1024);
}
