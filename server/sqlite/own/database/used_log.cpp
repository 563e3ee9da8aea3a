#include "own/database/used_log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <utility>

namespace kob::store {

// Whoever asks for the times of a file, as stat() does, makes the next write note a new one, which
// took a small commit a fifth longer.
UsedLog::File::Identity UsedLog::File::found() const {
  struct statx found {};
  if (statx(AT_FDCWD, path.c_str(), 0, STATX_INO, &found) != 0) return {};
  return {makedev(found.stx_dev_major, found.stx_dev_minor), found.stx_ino};
}

UsedLog::File::State UsedLog::File::state() const {
  const Identity now = found();
  if (now.inode == 0) return kGone;
  return now == used ? kThere : kReplaced;
}

void UsedLog::note_index() {
  if (log_.used.inode) index_.note();
}
void UsedLog::forget() {
  index_.used = {};
}

uint64_t UsedLog::number() const {
  constexpr uint64_t kMix = 0x9e3779b97f4a7c15;  // each bit of one has a part in those above
  uint64_t number = 0;
  for (const uint64_t part : {log_.used.device, log_.used.inode, index_.used.inode})
    number = (number + part) * kMix;
  return number >> 20;
}

const char* UsedLog::removed() const {
  if (is_used())
    for (const File* const file : {&log_, &index_})
      if (file->state() != File::kThere) return file->path.c_str();
  return nullptr;
}

bool UsedLog::is_outdated() const {
  if (!is_used()) return false;
  if (log_.state() == File::kThere) return index_.state() == File::kReplaced;
  // Others may have brought all rows of a log into the store, and emptied it.
  struct statx log {
  }, store{};
  if (statx(AT_FDCWD, log_.path.c_str(), 0, STATX_SIZE | STATX_BTIME, &log) != 0) return false;
  statx(AT_FDCWD, store_.c_str(), 0, STATX_MTIME, &store);
  const auto when = [](const statx_timestamp& time) {
    return std::pair(time.tv_sec, time.tv_nsec);
  };
  return log.stx_size > 0 ||
         (log.stx_mask & STATX_BTIME && when(store.stx_mtime) > when(log.stx_btime));
}

bool UsedLog::has_files() const {
  return log_.state() != File::kGone && index_.state() != File::kGone;
}

}  // namespace kob::store
