#include "own/database/beside_store.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

namespace kob::store {
namespace {

constexpr int kFlags = O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK;  // or a pipe would let us wait

bool is_only_here(const struct stat& file) {
  return S_ISREG(file.st_mode) && file.st_nlink <= 1;  // 0: somebody has just removed it
}

int make(const std::string& path, const std::string& store) {
  struct stat like {};
  if (stat(store.c_str(), &like) != 0) return -1;
  const int file = open(path.c_str(), kFlags | O_RDWR | O_CREAT | O_EXCL, like.st_mode & 0777);
  if (file < 0) return file;
  // What an administrator makes is for those whose store it is.
  if (geteuid() == 0) (void)!fchown(file, like.st_uid, like.st_gid);
  (void)!fchmod(file, like.st_mode & 0777);  // whatever the mask of the process says
  return file;
}

}  // namespace

int open_beside(const std::string& path, int access) {
  const int file = open(path.c_str(), kFlags | access);
  struct stat found {};
  if (file < 0 || (fstat(file, &found) == 0 && is_only_here(found))) return file;
  close(file);
  errno = ELOOP;
  return -1;
}

int open_or_make_beside(const std::string& path, const std::string& store) {
  while (true) {
    int file = open_beside(path, O_RDWR);
    if (file >= 0 || errno != ENOENT) return file;
    file = make(path, store);
    if (file >= 0 || errno != EEXIST) return file;  // or somebody else has just made it
  }
}

void share_beside(const std::string& path, const std::string& store) {
  // One that gives no access to the file itself: to close it drops no locks of SQLite.
  const int file = open(path.c_str(), kFlags | O_PATH);
  if (file < 0) return;
  struct stat found {
  }, like{};
  constexpr mode_t kRights = 0777;
  if (fstat(file, &found) == 0 && is_only_here(found) && found.st_uid == geteuid() &&
      stat(store.c_str(), &like) == 0 && (found.st_mode & kRights) != (like.st_mode & kRights))
    (void)!chmod(("/proc/self/fd/" + std::to_string(file)).c_str(), like.st_mode & kRights);
  close(file);
}

bool is_free_beside(const std::string& path) {
  struct stat found {};
  return lstat(path.c_str(), &found) != 0 || is_only_here(found);
}

bool make_beside_for_sqlite(const std::string& path, const std::string& store) {
  const int file = make(path, store);
  if (file >= 0) return close(file) == 0;
  struct stat found {};
  if (errno != EEXIST || lstat(path.c_str(), &found) != 0) return false;
  if (is_only_here(found)) return true;
  errno = ELOOP;
  return false;
}

}  // namespace kob::store
