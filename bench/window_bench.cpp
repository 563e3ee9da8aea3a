// The rows in each of many small windows. Then the same with the process bound to one processor, as
// in a small container: client and server must not wait for each other's time slices there.
#include <sched.h>

#include "bench/store.h"

namespace {

using namespace kob::bench;

void compare_windows(const char* name) {
  const int32_t kCount = amount(200'000), kWindows = amount(300);
  ByHand theirs;
  Library ours;
  theirs.load(kCount);
  ours.load(kCount);
  const auto window = [](int i) {
    const Place corner = place(i + 1);
    return GX_ENVELOPE{corner.x, corner.y, corner.x + 9, corner.y + 9};  // some 250 rows
  };
  sqlite3_stmt* found = theirs.prepare(
      "SELECT * FROM t WHERE id IN (SELECT id FROM i WHERE maxx >= ? AND minx <= ? AND maxy >= ? "
      "AND miny <= ?)");
  int64_t our_count = 0, their_count = 0;
  compare(
      name, "by hand", [&] { our_count = ours.read_windows(kWindows, window); },
      [&] {
        their_count = 0;
        for (int i = 0; i < kWindows; ++i) {
          const GX_ENVELOPE w = window(i);
          sqlite3_bind_double(found, 1, w.minx);
          sqlite3_bind_double(found, 2, w.maxx);
          sqlite3_bind_double(found, 3, w.miny);
          sqlite3_bind_double(found, 4, w.maxy);
          their_count += theirs.read(found);
        }
      });
  expect(our_count == their_count, "finding the same rows");
  sqlite3_finalize(found);
}

void stay_on_one_processor() {
  cpu_set_t one;
  CPU_ZERO(&one);
  CPU_SET(sched_getcpu(), &one);
  expect(sched_setaffinity(0, sizeof one, &one) == 0, "staying on one processor");
}

}  // namespace

int main() {
  compare_windows("window");
  stay_on_one_processor();
  compare_windows("one-processor");
}
