// A million points with ten thousand changes in twenty states, beside the same table without
// states: windows, rows by their ids, all rows, and a load.
#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kCount = amount(1'000'000), kStates = amount(20), kChanges = amount(500),
              kNew = amount(100'000);

// The stream keeps its state from one row to the next. To set it anew each time costs a request
// more.
void fetch_some(Library& store) {
  GX_STREAM* stream = store.stream();
  const char* columns[] = {"name", "number", "shape"};
  Library::check(GX_stream_set_state64(stream, store.state, -1, 0));
  for (int i = 0; i < amount(2000); ++i) {
    Library::check(GX_stream_fetch_row64(stream, "t", 1 + i * 499 % kCount, 3, columns));
    Library::check(GX_stream_close(stream, 0));
  }
  Library::check(GX_stream_close(stream, 1));
}

}  // namespace

int main() {
  Library store;
  store.load(kCount);
  store.register_table(true);
  for (int32_t i = 0; i < kStates; ++i) store.edit(1 + i * (kCount / kStates), kChanges);
  const int64_t state = store.state;
  const auto by_turns = [&](const char* name, int rounds, auto&& work) {
    const auto at = [&](int64_t where) {
      return [&work, &store, where] {
        store.state = where;
        work();
      };
    };
    compare(name, "without states", at(state), at(0), rounds);
  };
  by_turns("states: windows", 5, [&] {
    keep(store.read_windows(amount(300), [](int i) {
      const Place corner = place(i + 1);
      return GX_ENVELOPE{corner.x, corner.y, corner.x + 4, corner.y + 4};
    }));
  });
  by_turns("states: rows by id", 5, [&] { fetch_some(store); });
  by_turns("states: all rows", 3, [&] { keep(store.read(nullptr)); });

  // The table of another store takes the same rows.
  int32_t first = kCount + 1;
  store.state = state;
  const double with = seconds([&] { store.add(first, kNew); });
  Library plain("kob-bench-plain.db");
  plain.load(kCount);
  const double without = seconds([&] { plain.add(first, kNew); });
  print_ratio("states: load", with, "without states", without);
}
