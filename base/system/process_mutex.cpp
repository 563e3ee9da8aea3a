#include "base/system/process_mutex.h"

#include <sqlite3.h>

#include <array>
#include <ranges>
#include <tuple>
#include <vector>

#include "base/thread/at_fork.h"

namespace kob {
namespace {

// Those that SQLite has for all of its files: without them a child could open none. Coordinate
// systems come from such a file, too.
struct SqliteMutex {
  int number;
  sqlite3_mutex* get() const { return sqlite3_mutex_alloc(number); }  // they are always there
  void lock() { sqlite3_mutex_enter(get()); }
  bool try_lock() { return sqlite3_mutex_try(get()) == SQLITE_OK; }
  void unlock() { sqlite3_mutex_leave(get()); }
};

struct List : std::mutex {
  std::vector<std::mutex*> all;  // the inner ones first
  std::array<SqliteMutex, 12> of_sqlite{
      SQLITE_MUTEX_STATIC_MAIN, SQLITE_MUTEX_STATIC_MEM,  SQLITE_MUTEX_STATIC_OPEN,
      SQLITE_MUTEX_STATIC_PRNG, SQLITE_MUTEX_STATIC_LRU,  SQLITE_MUTEX_STATIC_PMEM,
      SQLITE_MUTEX_STATIC_APP1, SQLITE_MUTEX_STATIC_APP2, SQLITE_MUTEX_STATIC_APP3,
      SQLITE_MUTEX_STATIC_VFS1, SQLITE_MUTEX_STATIC_VFS2, SQLITE_MUTEX_STATIC_VFS3};

  void lock() {
    std::mutex::lock();
    for (std::mutex* each : all | std::views::reverse) each->lock();
    // In which order SQLite takes them is its own affair.
    std::apply([](auto&... each) { std::lock(each...); }, of_sqlite);
  }
  void unlock() {
    for (SqliteMutex& each : of_sqlite) each.unlock();
    for (std::mutex* each : all) each->unlock();
    std::mutex::unlock();
  }
};
List& list() {
  return of_process<List>();
}

}  // namespace

ProcessMutex::ProcessMutex() {
  const std::lock_guard<std::mutex> guard(list());
  list().all.push_back(this);
}

}  // namespace kob
