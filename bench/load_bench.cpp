// Points from the caller's arrays to a committed store with its index.
#include "bench/store.h"

int main() {
  using namespace kob::bench;
  const int32_t kCount = amount(1'000'000);
  ByHand theirs;
  Library ours;
  compare(
      "load", "by hand", [&] { ours.load(kCount); }, [&] { theirs.load(kCount); }, 1);
}
