/*
 * Writes a file under a work name and moves it to its own name once the contents are on the disk.
 * make() creates it, publish() names it, and the destructor removes what was not published.
 */
#include "client/files/work_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "client/base/system/path.h"

namespace kob {
namespace {

// Some file systems know no such renaming, but links.
int rename_to_free_name(const char* from, const char* to) {
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
  // link() fails when the name is taken, so this way replaces nothing either.
  if (errno != EINVAL && errno != ENOSYS) return -1;
  return link(from, to) == 0 ? unlink(from) : -1;
}

bool flush(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  const bool done = fsync(file) == 0;
  return close(file) == 0 && done;
}

int32_t status_of(int error) {
  switch (error) {
    case EEXIST:
      return GXE_EXTERNAL_FILE_EXISTS;
    case ENOENT:
    case ENOTDIR:
    case ENAMETOOLONG:
      return GXE_INVALID_PATH;
    default:
      return GXE_FAILED;
  }
}

}  // namespace

WorkFile::~WorkFile() {
  if (path_.empty()) return;
  for (const char* ending : {"", "-journal", "-wal", "-shm"}) unlink((path_ + ending).c_str());
}

int32_t WorkFile::make(const std::string& path, const std::string& contents_of) {
  constexpr mode_t kByUmask = 0666;
  std::string contents;
  if (path::exists(contents_of) && !path::read_file(contents_of, &contents)) return GXE_FAILED;
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kByUmask);
  if (file < 0) return status_of(errno);
  // Set only when the file is ours: after a failed open the destructor must not remove somebody
  // else's.
  path_ = path;
  const auto size = static_cast<ssize_t>(contents.size());
  const bool written = write(file, contents.data(), contents.size()) == size;
  return close(file) == 0 && written ? GXE_SUCCESS : GXE_FAILED;
}

int32_t WorkFile::publish(const std::string& name) {
  // Contents before the name, or a crash could leave the name on an incomplete file.
  if (!flush(path_)) return GXE_FAILED;
  if (rename_to_free_name(path_.c_str(), name.c_str()) != 0) return status_of(errno);
  path_.clear();
  const std::string folder(path::folder(name));
  // The folder keeps the new name, so it is flushed as well. A failure doesn't count any more, for
  // the file is already in place.
  flush(folder.empty() ? (path::is_separator(name[0]) ? "/" : ".") : folder);
  return GXE_SUCCESS;
}

}  // namespace kob
