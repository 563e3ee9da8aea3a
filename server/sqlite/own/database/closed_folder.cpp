#include "own/database/closed_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstdint>
#include <ctime>
#include <new>
#include <string>
#include <thread>

namespace kob::store {
namespace {

// https://sqlite.org/fileformat.html: a file in WAL mode has another version for who reads it. By
// the 16 bytes from the counter on SQLite sees whether others have changed a file with the old
// journal, but what comes from a log may leave them as they were.
constexpr int kReadVersion = 19, kSmallestPage = 512, kCounter = 24, kSizeOfCounter = 16;
constexpr uint8_t kOldJournal = 1, kLog = 2;

constexpr int64_t kSecond = 1'000'000'000;
int64_t nanoseconds(const timespec& time) {
  return time.tv_sec * kSecond + time.tv_nsec;
}

int own_place = 0;  // in the room for a file, behind what SQLite has there

class StoreInClosedFolder : public sqlite3_io_methods {
 public:
  StoreInClosedFolder(const sqlite3_io_methods& usual, const std::string& path)
      : sqlite3_io_methods(usual),
        usual_(usual),
        path_(path),
        log_(path + "-wal"),
        index_(path + "-shm") {
    xRead = [](sqlite3_file* file, void* bytes, int size, sqlite3_int64 from) {
      return of(file)->read(file, static_cast<uint8_t*>(bytes), size, from);
    };
    xFetch = [](sqlite3_file*, sqlite3_int64, int, void** memory) {
      *memory = nullptr;  // it is to be read
      return SQLITE_OK;
    };
    xClose = [](sqlite3_file* file) {
      const StoreInClosedFolder* const self = of(file);
      file->pMethods = &self->usual_;
      delete self;
      return file->pMethods->xClose(file);
    };
  }
  // Others may have put their functions before these.
  static StoreInClosedFolder*& of(sqlite3_file* file) {
    return *reinterpret_cast<StoreInClosedFolder**>(reinterpret_cast<char*>(file) + own_place);
  }

 private:
  int read(sqlite3_file* file, uint8_t* bytes, int size, sqlite3_int64 from);
  int read_version(sqlite3_file* file, uint8_t* bytes, int size, sqlite3_int64 from);
  bool has_log() const;
  int64_t last_change() const;
  int64_t settled_change() const;

  const sqlite3_io_methods& usual_;
  const std::string path_, log_, index_;
  // As SQLite was told with the first page that it has now.
  bool is_without_log_ = false;
  int64_t seen_change_ = 0;
};

// Whoever begins a log has both files before he writes there.
bool StoreInClosedFolder::has_log() const {
  struct stat log {};
  return stat(log_.c_str(), &log) == 0 && (log.st_size > 0 || access(index_.c_str(), F_OK) == 0);
}

int64_t StoreInClosedFolder::last_change() const {
  struct stat file {};
  return stat(path_.c_str(), &file) == 0 ? nanoseconds(file.st_ctim) : 0;
}

// The clock for files stands still for some milliseconds. The next change shall have another time.
int64_t StoreInClosedFolder::settled_change() const {
  while (true) {
    timespec now{};
    clock_gettime(CLOCK_REALTIME_COARSE, &now);
    const int64_t change = last_change(), age = nanoseconds(now) - change;
    if (age > 0 || age < -kSecond) return change;  // or the clock was put back
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

int StoreInClosedFolder::read(sqlite3_file* file, uint8_t* bytes, int size, sqlite3_int64 from) {
  if (from <= kReadVersion && from + size > kReadVersion)
    return read_version(file, bytes, size, from);
  const int result = usual_.xRead(file, bytes, size, from);
  if (!is_without_log_ || result != SQLITE_OK) return result;
  const bool is_changed = last_change() != seen_change_;
  if (from != kCounter || size != kSizeOfCounter)
    return is_changed ? SQLITE_BUSY : SQLITE_OK;  // somebody has brought rows there from a new log
  if (is_changed || has_log())
    for (int i = 0; i < size; ++i) bytes[i] = ~bytes[i];
  return SQLITE_OK;
}

int StoreInClosedFolder::read_version(sqlite3_file* file, uint8_t* bytes, int size,
                                      sqlite3_int64 from) {
  const int64_t change = settled_change();
  const int result = usual_.xRead(file, bytes, size, from);
  uint8_t& version = bytes[kReadVersion - from];
  const bool is_without_log = version == kLog && !has_log();
  if (is_without_log) version = kOldJournal;
  if (size >= kSmallestPage) {
    is_without_log_ = is_without_log;
    seen_change_ = change;
  }
  return result;
}

}  // namespace

int with_room_for_closed_folder(int size) {
  own_place = size;
  return size + int{sizeof(StoreInClosedFolder*)};
}

bool read_in_closed_folder(sqlite3_file* file, const char* path) {
  try {
    const std::string store(path), folder = store.substr(0, store.rfind('/') + 1);
    if (access(folder.empty() ? "." : folder.c_str(), W_OK) == 0) return true;
    file->pMethods = StoreInClosedFolder::of(file) =
        new StoreInClosedFolder(*file->pMethods, store);
    return true;
  } catch (const std::bad_alloc&) {  // must not pass through SQLite
    return false;
  }
}

}  // namespace kob::store
