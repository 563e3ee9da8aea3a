/*
 * Keeps unfinished files in a locked folder beside their destination, and moves a file out when it
 * is whole. The lock on the open folder, not its existence, tells whether somebody is at work, so
 * what a killed process left can be cleared and used again. NewFile puts one file on top of this:
 * begin() takes the folder, the caller writes to path(), and finish() publishes it. The destructor
 * removes the folder with what is left in it.
 */
#include "client/files/work_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <vector>

#include "base/system/path.h"

namespace kob {
namespace {

constexpr char kBeginning[] = "kob-";  // of the names in such a folder, and in no other

// Some file systems know no such renaming, but links.
int rename_to_free_name(const char* from, const char* to) {
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  return link(from, to) == 0 ? unlink(from) : -1;
}

bool flush(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  const bool done = fsync(file) == 0;
  return ::close(file) == 0 && done;
}

// Who only asks whether the folder is in use has the lock for a moment, too.
bool lock_alone(int folder) {
  constexpr int kMoments = 10;
  for (int i = 0; i < kMoments; ++i) {
    // Ten tries, a millisecond apart, outlast somebody who only asks; a writer keeps the lock far
    // longer.
    if (flock(folder, LOCK_EX | LOCK_NB) == 0) return true;
    if (errno != EWOULDBLOCK) return false;
    usleep(1000);
  }
  // usleep() may have changed it, and take() makes its status from it.
  errno = EWOULDBLOCK;
  return false;
}

int32_t status_of_error(int error) {
  switch (error) {
    case EEXIST:
    case ENOTDIR:
    case ELOOP:
    case EWOULDBLOCK:
      return GXE_EXTERNAL_FILE_EXISTS;
    case ENOENT:
    case ENAMETOOLONG:
      return GXE_INVALID_PATH;
    default:
      return GXE_FAILED;
  }
}

}  // namespace

WorkFolder::~WorkFolder() {
  if (lock_ < 0) return;
  // Removed while still locked, or another process could take the folder and then lose it.
  if (clear()) rmdir(path_.c_str());
  ::close(lock_);
}

int32_t WorkFolder::make(const std::string& path) {
  constexpr mode_t kOwnOnly = 0700;
  path_ = path;
  for (;;) {
    // A folder that exists may be a leftover, which take() finds out. ENOTDIR means a wrong path
    // here, but in take() that something other than a folder has the name.
    if (mkdir(path.c_str(), kOwnOnly) != 0 && errno != EEXIST)
      return errno == ENOTDIR ? GXE_INVALID_PATH : status_of_error(errno);
    bool is_gone = false;
    const int32_t status = take(&is_gone);
    if (!is_gone) return status;
  }
}

// Whoever had it until now may remove it meanwhile.
int32_t WorkFolder::take(bool* is_gone) {
  // With O_NOFOLLOW a symbolic link of this name is refused and not followed to a folder
  // elsewhere.
  const int folder = ::open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  *is_gone = folder < 0 && errno == ENOENT;
  if (folder < 0) return status_of_error(errno);
  constexpr mode_t kByOthers = S_IWGRP | S_IWOTH;
  struct stat facts {};
  int32_t status = GXE_SUCCESS;
  // Between open() and the lock the former owner may have removed the folder. What is open then
  // has no links left, and make() starts over with a new one.
  if (!lock_alone(folder)) {
    status = status_of_error(errno);
  } else if (fstat(folder, &facts) != 0 || facts.st_nlink == 0) {
    *is_gone = true;
  } else if (facts.st_uid != geteuid() || (facts.st_mode & kByOthers)) {
    status = GXE_EXTERNAL_FILE_EXISTS;
  } else {
    lock_ = folder;
    if (clear()) return GXE_SUCCESS;
    // It holds something foreign or can't be emptied, so the destructor must leave it alone.
    lock_ = -1;
    status = GXE_EXTERNAL_FILE_EXISTS;
  }
  ::close(folder);
  return status;
}

bool WorkFolder::is_in_use(const std::string& path) {
  const int folder = ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (folder < 0) return false;
  // A shared lock, so that two who ask at the same time don't take each other for a writer.
  const bool is_locked = flock(folder, LOCK_SH | LOCK_NB) != 0;
  ::close(folder);
  return is_locked;
}

// False, with nothing removed, when there is a file that was not made here.
bool WorkFolder::clear() const {
  std::error_code error;
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(path_, error))
    files.push_back(entry.path());
  const auto is_ours = [](const auto& file) {
    return file.filename().native().starts_with(kBeginning);
  };
  if (error || !std::ranges::all_of(files, is_ours)) return false;
  return std::ranges::all_of(files, [](const auto& file) { return unlink(file.c_str()) == 0; });
}

bool WorkFolder::add(const std::string& name, const std::string& contents) {
  std::ofstream made(file(name), std::ios::binary);
  return (made << contents << std::flush).good();
}

std::string WorkFolder::file(const std::string& name) const {
  return path::join(path_, kBeginning + name);
}

int32_t WorkFolder::publish(const std::string& name, const std::string& destination) {
  const std::string made = file(name);
  // On the disk before it gets its name, so that a crash can't leave the name on half a file.
  if (!flush(made)) return GXE_FAILED;
  if (rename_to_free_name(made.c_str(), destination.c_str()) != 0) return status_of_error(errno);
  const std::string folder(path::folder(destination));
  flush(folder.empty() ? (path::is_separator(destination[0]) ? "/" : ".") : folder);
  return GXE_SUCCESS;
}

// --- Files ---

namespace {

// For a.parquet the file is written as a.parquet_work/kob-file.
std::string work_of(const std::string& name) {
  return name + "_work";
}

}  // namespace

int32_t NewFile::begin(const std::string& name) {
  name_ = name;
  // This only spares useless work. The name may be taken meanwhile, and then finish() fails,
  // because its renaming replaces nothing.
  if (path::exists(name)) return GXE_EXTERNAL_FILE_EXISTS;
  return folder_.make(work_of(name));
}

bool NewFile::exists(const std::string& name) {
  return path::exists(name) || WorkFolder::is_in_use(work_of(name));
}

}  // namespace kob
