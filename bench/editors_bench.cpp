// What many editors have left behind costs the next one nothing: a lock beside many others, and an
// edit behind many states.
#include <vector>

#include "bench/store.h"

namespace {

using namespace kob::bench;

void lock_rows(Library& store, int64_t first, int64_t count) {
  std::vector<int64_t> rows(count);
  for (int64_t& row : rows) row = first + (&row - rows.data());
  Library::check(GX_table_add_rowlocks64(store.connection(), "t", count, rows.data(), 0, nullptr));
}

void lock_and_free(Library& store) {
  for (int64_t row = 1; row <= amount(1000); ++row) {
    Library::check(GX_table_add_rowlocks64(store.connection(), "t", 1, &row, 0, nullptr));
    Library::check(GX_table_remove_rowlocks64(store.connection(), "t", 1, &row, 0, nullptr));
  }
}

void begin_edit(Library& store) {
  GX_STATEINFO* state = nullptr;
  Library::check(GX_stateinfo_create(&state));
  Library::check(GX_state_new_edit64(store.connection(), state, store.state, state));
  store.state = state->state_id;
  GX_stateinfo_free(state);
}

void begin_edits(Library& store, int count) {
  Library::check(GX_connection_start_transaction(store.connection()));
  for (int i = 0; i < count; ++i) begin_edit(store);
  Library::check(GX_connection_commit_transaction(store.connection()));
}

void edit(Library& store) {
  static int32_t row = 1000;
  for (int i = 0; i < amount(50); ++i) {
    begin_edit(store);
    store.add(++row, 1, false);
  }
}

}  // namespace

int main() {
  {
    Library few("few-locks.db"), many("many-locks.db");
    lock_rows(few, 1'000'000, amount(100));
    lock_rows(many, 1'000'000, amount(10'000));
    compare(
        "editors: one more lock beside 10,000", "beside 100", [&] { lock_and_free(many); },
        [&] { lock_and_free(few); });
  }
  Library first("few-states.db"), last("many-states.db");
  first.register_table(true);
  last.register_table(true);
  begin_edits(last, amount(20'000));
  compare(
      "editors: an edit behind 20,000 states", "the first", [&] { edit(last); },
      [&] { edit(first); });
}
