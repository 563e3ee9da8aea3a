// The rows in each of many small windows.
#include "bench/store.h"

int main() {
  using namespace kob::bench;
  constexpr int32_t kCount = 200'000, kWindows = 300;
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
      "window", "by hand",
      [&] {
        our_count = 0;
        for (int i = 0; i < kWindows; ++i) {
          const GX_ENVELOPE w = window(i);
          our_count += ours.read(&w);
        }
      },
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
