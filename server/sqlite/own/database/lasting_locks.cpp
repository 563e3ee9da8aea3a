#include "own/database/lasting_locks.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <new>
#include <string_view>
#include <type_traits>

namespace kob::store {
namespace {

// --- The files whose locks last

// By their descriptors. Those of a process with more files keep SQLite's own locks.
constexpr int kBits = 64, kMostFiles = 1 << 16;
std::array<std::atomic<uint64_t>, kMostFiles / kBits> lasting;

constexpr uint64_t bit_of(int file) {
  return uint64_t{1} << file % kBits;
}
bool lasts(int file) {
  return file >= 0 && file < kMostFiles &&
         (lasting[file / kBits].load(std::memory_order_relaxed) & bit_of(file));
}
bool make_last(int file) {
  if (file >= kMostFiles) return false;
  lasting[file / kBits] |= bit_of(file);
  return true;
}
void forget(int file) {
  if (lasts(file)) lasting[file / kBits] &= ~bit_of(file);
}

// Another descriptor of the same file, without its locks. -1 when the system gives none.
int open_anew(int file, int access) {
  char path[32];  // SQLite lets no exception through
  std::snprintf(path, sizeof path, "/proc/self/fd/%d", file);
  return open(path, access | O_CLOEXEC);
}

// --- What a child has of them

// The files that were open when this process was forked, once for each such fork.
struct Inherited {
  dev_t device;
  ino_t inode;
  const Inherited* next;
};
const Inherited* inherited = nullptr;

// A child has the descriptors, too: the locks would live as long as it, also when its parent was
// killed in a transaction. Connections of the application that were open may still use them or
// close them there, so others take their places.
void leave_to_parent() {
  for (int i = 0; i < kMostFiles / kBits; ++i) {
    for (uint64_t files = lasting[i].exchange(0); files; files &= files - 1) {
      const int file = i * kBits + std::countr_zero(files);
      struct stat found {};
      fstat(file, &found);
      if (auto* const one = new (std::nothrow) Inherited{found.st_dev, found.st_ino, inherited})
        inherited = one;
      int own = open_anew(file, O_RDWR);
      if (own < 0) own = open_anew(file, O_RDONLY);
      if (own < 0) own = memfd_create("", MFD_CLOEXEC);  // without /proc, or without the right
      if (own < 0) continue;
      dup3(own, file, O_CLOEXEC);
      close(own);
    }
  }
}

// --- What SQLite calls in place of the system

constexpr int kNobody = INT_MIN;
// Otherwise it is GivesLastingLocks::file().
[[gnu::tls_model("initial-exec")]] thread_local int last_given = kNobody;
// Of which SQLite has last asked the size.
[[gnu::tls_model("initial-exec")]] thread_local int last_seen = -1;

struct SystemCalls {
  int (*control)(int file, int command, ...);
  int (*close)(int file);
  int (*look)(int file, struct stat* found);
  int (*look_at)(const char* path, struct stat* found);
  void* (*map)(void* place, size_t size, int rights, int flags, int file, off_t from);
} in_place_of;

int control(int file, int command, ...) {
  va_list rest;
  va_start(rest, command);
  void* const argument = va_arg(rest, void*);
  va_end(rest);
  if (command != F_SETLK && command != F_GETLK) return in_place_of.control(file, command, argument);
  if (last_given != kNobody && make_last(file)) last_given = file;
  if (!lasts(file)) return in_place_of.control(file, command, argument);
  static_cast<struct flock*>(argument)->l_pid = 0;  // as the system wants it
  return in_place_of.control(file, command == F_SETLK ? F_OFD_SETLK : F_OFD_GETLK, argument);
}

int close_file(int file) {
  forget(file);
  return in_place_of.close(file);
}

// SQLite knows a file by its device and inode, and has one record for all who have it open in a
// process: their locks, and the index of the log. A child inherits that. It would wait for ever for
// locks of its parent, or write by the index of a log that is gone. So a store that its parent had
// open is on another device for it.
int with_own_device(int result, struct stat* found) {
  constexpr int kNoDevice = 32;  // the bits from here on have no use
  const dev_t device = found->st_dev;
  for (const Inherited* file = inherited; result == 0 && file; file = file->next)
    if (file->device == device && file->inode == found->st_ino)
      found->st_dev += dev_t{1} << kNoDevice;
  return result;
}
int look(int file, struct stat* found) {
  last_seen = file;
  return with_own_device(in_place_of.look(file, found), found);
}
int look_at(const char* path, struct stat* found) {
  return with_own_device(in_place_of.look_at(path, found), found);
}

// What is mapped keeps its descriptor in a child, and with it the locks. So the index of a log is
// mapped by another one: connections of the application that a child has inherited need that memory
// to be closed. To close a descriptor of the store would drop the locks that the application has
// there, and what is only read belongs to sessions, which are of no use to a child.
void* map(void* place, size_t size, int rights, int flags, int file, off_t from) {
  const bool is_lasting = lasts(file);
  const int own = rights & PROT_WRITE && is_lasting ? open_anew(file, O_RDWR) : -1;
  void* const memory = in_place_of.map(place, size, rights, flags, own >= 0 ? own : file, from);
  if (own >= 0)
    close(own);
  else if (is_lasting && memory != MAP_FAILED)
    madvise(memory, size, MADV_DONTFORK);
  return memory;
}

// Is that lock missing which SQLite has on an index for as long as it is open? It is on the last
// byte that it ever locks there, and the system tells of it so:
//   lock: 1: POSIX  ADVISORY  READ 4711 08:01:1234 128 128
// False also where the system doesn't tell.
bool lacks_lock(int index) {
  char text[1024];  // SQLite lets no exception through
  std::snprintf(text, sizeof text, "/proc/self/fdinfo/%d", index);
  const int about = open(text, O_RDONLY | O_CLOEXEC);
  const ssize_t size = read(about, text, sizeof text);
  close(about);
  const std::string_view told(text, std::max<ssize_t>(size, 0));
  return told.starts_with("pos:") && told.find(" 128\n") == told.npos;
}

// --- The bytes of a store that are locked

// https://sqlite.org/src/file/src/os.h
constexpr off_t kPending = 0x40000000, kReserved = kPending + 1, kShared = kPending + 2;
constexpr off_t kSizeOfShared = 510, kAll = 2 + kSizeOfShared;
constexpr off_t kLogs = off_t{1} << 42, kNumLogs = off_t{1} << 40;  // ours

struct flock lock_of(short type, off_t first, off_t size) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = first;
  lock.l_len = size;
  return lock;
}

}  // namespace

void prepare_lasting_locks(sqlite3_vfs* files) {
  constexpr int kHasCalls = 3;  // the version from which on they can be replaced
  if (files->iVersion < kHasCalls || !files->xSetSystemCall || !files->xGetSystemCall) return;
  const auto find = [&](const char* name, auto*& function) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(
        files->xGetSystemCall(files, name));
    return function != nullptr;
  };
  if (!find("fcntl", in_place_of.control) || !find("close", in_place_of.close) ||
      !find("fstat", in_place_of.look) || !find("stat", in_place_of.look_at) ||
      !find("mmap", in_place_of.map) || pthread_atfork(nullptr, nullptr, leave_to_parent) != 0)
    return;
  const auto replace = [&](const char* name, auto* function) {
    files->xSetSystemCall(files, name, reinterpret_cast<sqlite3_syscall_ptr>(function));
  };
  replace("close", close_file);
  replace("fstat", look);
  replace("stat", look_at);
  replace("mmap", map);
  replace("fcntl", control);
}

// SQLite tells nobody the descriptor of the index, but asks with it whether there is as much as
// somebody wants. No log is that long.
bool lacks_locks_on_log(sqlite3_file* file, const sqlite3_io_methods& usual) {
  constexpr int kPart = 1 << 15, kPartSize = 1 << 15;
  void volatile* none = nullptr;
  last_seen = -1;
  usual.xShmMap(file, kPart, kPartSize, 0, &none);
  return last_seen >= 0 && !lasts(last_seen) && lacks_lock(last_seen);
}

GivesLastingLocks::GivesLastingLocks(bool can_last) {
  if (can_last) last_given = -1;
}
GivesLastingLocks::~GivesLastingLocks() {
  last_given = kNobody;
}
int GivesLastingLocks::file() const {
  return last_given;
}

// SQLite tells nobody its descriptor, but asks the system with it.
LocksOnStore::LocksOnStore(sqlite3_file* file) {
  const GivesLastingLocks here(true);
  int is_reserved = 0;
  const int result = file->pMethods->xCheckReservedLock(file, &is_reserved);
  if (result == SQLITE_OK)
    file_ = here.file();
  else
    forget(here.file());
}
// SQLite keeps a descriptor for later while somebody else in the process has locks of the usual
// kind.
LocksOnStore::~LocksOnStore() {
  if (!can_last()) return;
  set(F_UNLCK, 0, 0);
  forget(file_);
}

int LocksOnStore::set(short type, off_t first, off_t size) const {
  struct flock lock = lock_of(type, first, size);
  if (fcntl(file_, F_OFD_SETLK, &lock) == 0) return SQLITE_OK;
  return errno == EAGAIN || errno == EACCES || errno == EINTR || errno == ENOLCK
             ? SQLITE_BUSY
             : SQLITE_IOERR_LOCK;
}
bool LocksOnStore::is_taken(off_t first, off_t size) const {
  struct flock lock = lock_of(F_WRLCK, first, size);
  return fcntl(file_, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

int LocksOnStore::lock(int level) {
  if (level <= level_) return SQLITE_OK;
  int result = SQLITE_OK;
  if (level == SQLITE_LOCK_SHARED) {
    // Where somebody waits to be alone, nobody new comes in.
    if ((result = set(F_RDLCK, kPending, 1))) return result;
    result = set(F_RDLCK, kShared, kSizeOfShared);
    set(F_UNLCK, kPending, 1);
  } else if (level == SQLITE_LOCK_RESERVED) {
    result = set(F_WRLCK, kReserved, 1);
  } else {
    if (level_ == SQLITE_LOCK_RESERVED) {
      if ((result = set(F_WRLCK, kPending, 1))) return result;
      level_ = SQLITE_LOCK_PENDING;
    }
    result = set(F_WRLCK, kShared, kSizeOfShared);
  }
  if (!result) level_ = level;
  return result;
}

int LocksOnStore::unlock(int level) {
  if (level >= level_) return SQLITE_OK;
  if (level == SQLITE_LOCK_SHARED) {
    if (set(F_RDLCK, kShared, kSizeOfShared)) return SQLITE_IOERR_RDLOCK;
    set(F_UNLCK, kPending, 2);
  } else {
    set(F_UNLCK, kPending, kAll);
  }
  level_ = level;
  return SQLITE_OK;
}

int LocksOnStore::is_reserved(int* is) const {
  *is = level_ > SQLITE_LOCK_SHARED || is_taken(kReserved, 1);
  return SQLITE_OK;
}

// Each says where he is before he looks for others: of two who come at once one sees the other.
bool LocksOnStore::enter_log(uint64_t number) {
  if (!can_last()) return true;
  const off_t place = 1 + static_cast<off_t>(number % (kNumLogs - 2));
  set(F_RDLCK, kLogs + place, 1);
  const bool is_alone =
      !is_taken(kLogs, place) && !is_taken(kLogs + place + 1, kNumLogs - place - 1);
  if (!is_alone) leave_log();
  return is_alone;
}
void LocksOnStore::leave_log() {
  if (can_last()) set(F_UNLCK, kLogs, kNumLogs);
}
bool LocksOnStore::is_somebody_in_log() const {
  return can_last() && is_taken(kLogs, kNumLogs);
}

}  // namespace kob::store
