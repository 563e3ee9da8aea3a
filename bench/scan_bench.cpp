// All rows of a table, as values of the caller's types.
#include "bench/store.h"

int main() {
  using namespace kob::bench;
  constexpr int32_t kCount = 200'000;
  ByHand theirs;
  Library ours;
  theirs.load(kCount);
  ours.load(kCount);
  sqlite3_stmt* all = theirs.prepare("SELECT * FROM t");
  compare(
      "scan", "by hand", [&] { expect(ours.read(nullptr) == kCount, "read"); },
      [&] { expect(theirs.read(all) == kCount, "read"); });
  sqlite3_finalize(all);
}
