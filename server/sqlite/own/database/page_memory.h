// How much of its file a session keeps in memory.
//
// Windows of a map come one beside the other, and their pages are the same again and again. A
// million rows with their changes fit when few sessions are open; with many, each has its share, so
// that a process with a hundred of them doesn't take a hundred times as much.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_PAGE_MEMORY_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_PAGE_MEMORY_H_

#include <algorithm>
#include <atomic>

namespace kob::store {

class PageMemory {
 public:
  PageMemory() { ++num_sessions_; }
  ~PageMemory() { --num_sessions_; }
  PageMemory(const PageMemory&) = delete;

  // In KB: a limit, not what is taken.
  static int share() { return std::max(kAll / std::max(num_sessions_.load(), 1), kLeast); }

 private:
  static constexpr int kAll = 512'000, kLeast = 16'000;
  static inline std::atomic<int> num_sessions_ = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_PAGE_MEMORY_H_
