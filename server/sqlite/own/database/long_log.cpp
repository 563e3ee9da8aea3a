#include "own/database/long_log.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace kob::store {

bool write_log(sqlite3* database, const char* name) {
  int length = 0, written = -1;
  return sqlite3_wal_checkpoint_v2(database, name, SQLITE_CHECKPOINT_PASSIVE, &length, &written) ==
             SQLITE_OK &&
         written == length;
}

// Nobody can write in the last step. So what others have written since comes into the store before,
// and all of it onto the disk.
bool begin_log_anew(sqlite3* database, const char* name) {
  sqlite3_file* store = nullptr;
  sqlite3_file_control(database, name, SQLITE_FCNTL_FILE_POINTER, &store);
  return write_log(database, name) && store && !store->pMethods->xSync(store, SQLITE_SYNC_NORMAL) &&
         sqlite3_wal_checkpoint_v2(database, name, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr) ==
             SQLITE_OK;
}

// Whoever was in the way has gone when all that there was then is copied. Those who were held up
// have gone on together, and end together: so the next try is better, and comes at once. Where
// requests are too long for that it is tried less and less often.
bool LongLog::is_hopeless(const FailedTries& before) const {
  constexpr uint32_t kMostInARow = 5;
  const uint32_t growth = before.count < kMostInARow ? 0 : before.pages / 4;
  return before.log == salt() && num_copied() < before.pages + growth;
}

void LongLog::let_begin_anew(sqlite3* database) {
  using std::chrono::steady_clock, std::chrono::milliseconds;
  const FailedTries before = door_->failed_tries();
  if (is_hopeless(before) || !file_.may_wait_for_readers()) return;
  // A very long one is worth it to wait on, as long as those who read end one after the other: with
  // each of them more can be copied.
  const bool is_very_long = num_pages() > kVeryLong;
  const milliseconds patience{is_very_long ? 300 : 100}, longest{1000}, look{1};
  const auto begin = steady_clock::now();
  auto end = begin + patience;
  auto wait = [&, copied = num_copied()]() mutable {
    std::this_thread::sleep_for(look);
    const auto now = steady_clock::now();
    const uint32_t present = num_copied();
    if (std::exchange(copied, present) != present && is_very_long)
      end = std::min(now + patience, begin + longest);
    return now < end;
  };
  if (!door_->take()) {
    while (door_->is_taken() && wait()) {
    }
    return;
  }
  while (!begin_log_anew(database, "main") && is_long() && wait()) {
  }
  if (is_long()) door_->note({salt(), num_pages(), before.log == salt() ? before.count + 1 : 1});
  door_->leave();
}

}  // namespace kob::store
