// Five million points in one transaction. A row of them must not cost much more than one of a
// million, which is what they are compared with. By hand such a load takes most of an hour.
#include <sys/resource.h>

#include "bench/store.h"

int main() {
  using namespace kob::bench;
  constexpr int32_t kMillion = 1'000'000, kTimes = 5;
  Library ours;
  const double one = seconds([&] { ours.load(kMillion); });
  const double five = seconds([&] { ours.load(kTimes * kMillion); });
  std::printf("large-load ratio %.2f (%.3g us a row, of a million %.3g us)\n", five / kTimes / one,
              five / kTimes, one);
  rusage used{};
  getrusage(RUSAGE_SELF, &used);
  std::printf("large-load memory %ld MB\n", used.ru_maxrss / 1024);
}
