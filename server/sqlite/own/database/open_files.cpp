/*
 * Keeps a list of the store files that sessions have open, known by device and inode, with the
 * number of the process that entered each. A session enters with its path, leaves in its
 * destructor, and can ask in between whether it may wait for others on the same file. The list's
 * own mutex guards every look and change.
 */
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
  const OpenFile* session;

  bool is_same_file(const Entry& other) const {
    return device == other.device && inode == other.inode;
  }
};

struct List : std::mutex {
  std::vector<Entry> entries;  // one for each session
};

List& list() {
  return of_process<List>();
}
// With the library, or a fork could come between.
[[maybe_unused]] const List& files_at_start = list();

}  // namespace

bool OpenFile::enter(const char* path) {
  struct stat file {};
  if (!path || stat(path, &file) != 0) return true;
  const Entry mine{file.st_dev, file.st_ino, getpid(), this};
  const std::lock_guard guard(list());
  auto& entries = list().entries;
  const auto same =
      std::ranges::find_if(entries, [&](const Entry& other) { return other.is_same_file(mine); });
  // After a fork the copied entries still carry the parent's number: process 101 finds 100 at the
  // same file and is refused, without an entry of its own.
  if (same != entries.end() && same->process != mine.process) return false;
  is_first_ = same == entries.end();
  entries.push_back(mine);
  is_on_list_ = true;
  return true;
}

OpenFile::~OpenFile() {
  if (!is_on_list_) return;
  const std::lock_guard guard(list());
  std::erase_if(list().entries, [&](const Entry& entry) { return entry.session == this; });
}

bool OpenFile::may_wait_for_readers() const {
  if (!is_on_list_) return false;
  const std::thread::id caller = client(), unknown;
  const std::lock_guard guard(list());
  const auto& entries = list().entries;
  const auto mine = std::ranges::find(entries, this, &Entry::session);
  return std::ranges::none_of(entries, [&](const Entry& other) {
    if (other.session == this || !other.is_same_file(*mine) || !other.session->is_left_reading_)
      return false;
    const std::thread::id reader = other.session->reader_;
    // An unknown id might be the caller's own, so it counts as his and forbids waiting.
    return caller == unknown || reader == unknown || reader == caller;
  });
}

}  // namespace kob::store
