#include "own/database/used_log.h"

#include <sys/stat.h>

namespace kob::store {

void UsedLog::File::note() {
  struct stat found {};
  stat(path.c_str(), &found);
  device = found.st_dev;
  inode = found.st_ino;
}

UsedLog::File::State UsedLog::File::state() const {
  struct stat found {};
  if (stat(path.c_str(), &found) != 0) return kGone;
  return found.st_dev == device && found.st_ino == inode ? kThere : kReplaced;
}

void UsedLog::note_index() {
  if (log_.inode) index_.note();
}
void UsedLog::forget() {
  log_.inode = index_.inode = 0;
}

const char* UsedLog::removed() const {
  if (is_used())
    for (const File* const file : {&log_, &index_})
      if (file->state() != File::kThere) return file->path.c_str();
  return nullptr;
}

bool UsedLog::is_replaced() const {
  return is_used() && (log_.state() == File::kReplaced || index_.state() == File::kReplaced);
}

bool UsedLog::has_files() const {
  return log_.state() != File::kGone && index_.state() != File::kGone;
}

}  // namespace kob::store
