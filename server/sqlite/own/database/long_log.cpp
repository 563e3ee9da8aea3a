#include "own/database/long_log.h"

#include <chrono>
#include <thread>

namespace kob::store {

// Whoever was in the way has gone when all that there was then is copied. Those who were held up
// have gone on together, and end together: so the next try is better, and comes at once. Where
// requests are too long for that it is tried less and less often.
bool LongLog::is_hopeless(const FailedTries& before) const {
  constexpr uint32_t kMostInARow = 5;
  const uint32_t growth = before.count < kMostInARow ? 0 : before.pages / 4;
  return before.log == salt() && num_copied() < before.pages + growth;
}

void LongLog::let_begin_anew(sqlite3* database, bool is_writer) {
  using std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kPatience{100}, kLook{1};
  const FailedTries before = door_->failed_tries();
  if (is_hopeless(before) || !file_.may_wait_for_readers()) return;
  const auto end = steady_clock::now() + kPatience;
  const auto wait = [&] {
    std::this_thread::sleep_for(kLook);
    return steady_clock::now() < end;
  };
  if (is_writer || !door_->take()) {
    while (door_->is_taken() && wait()) {
    }
    return;
  }
  int code = SQLITE_OK;
  do {
    code =
        sqlite3_wal_checkpoint_v2(database, "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
  } while (code == SQLITE_BUSY && is_long() && wait());
  if (code && is_long())
    door_->note({salt(), num_pages(), before.log == salt() ? before.count + 1 : 1});
  door_->leave();
}

}  // namespace kob::store
