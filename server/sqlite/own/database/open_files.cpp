#include "own/database/open_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "base/thread/at_fork.h"

namespace kob::store {
namespace {

struct Entry {
  dev_t device;
  ino_t inode;
  pid_t process;

  bool operator==(const Entry&) const = default;
};

struct List : std::mutex {
  std::vector<Entry> entries;  // one for each session
};

// Never destroyed, since sessions may end later than main.
List& list() {
  static List* const of_process = [] {
    lock_at_fork<list>();
    return new List;
  }();
  return *of_process;
}
// With the library, or a fork could come between.
[[maybe_unused]] const List& files_at_start = list();

}  // namespace

bool OpenFile::enter(const char* path) {
  struct stat file {};
  if (!path || stat(path, &file) != 0) return true;
  const Entry mine{file.st_dev, file.st_ino, getpid()};
  const std::lock_guard guard(list());
  auto& entries = list().entries;
  const bool is_inherited = std::ranges::any_of(entries, [&](const Entry& other) {
    return other.device == mine.device && other.inode == mine.inode &&
           other.process != mine.process;
  });
  if (is_inherited) return false;
  is_first_ = std::ranges::find(entries, mine) == entries.end();
  entries.push_back(mine);
  device_ = mine.device;
  inode_ = mine.inode;
  process_ = mine.process;
  return true;
}

OpenFile::~OpenFile() {
  if (!process_) return;
  const std::lock_guard guard(list());
  auto& entries = list().entries;
  const auto mine = std::ranges::find(entries, Entry{device_, inode_, process_});
  if (mine != entries.end()) entries.erase(mine);
}

}  // namespace kob::store
