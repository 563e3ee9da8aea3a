#include "own/database/statement_journal.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace kob::store {
namespace {

constexpr sqlite3_int64 kMostInMemory = 4 << 20;

class Journal {
 public:
  Journal(sqlite3_vfs* files, int flags) : files_(files), flags_(flags) {}
  ~Journal() {
    if (file()) file()->pMethods->xClose(file());
  }

  int read(void* bytes, int size, sqlite3_int64 from) {
    if (file()) return file()->pMethods->xRead(file(), bytes, size, from);
    const auto there =
        static_cast<int>(std::clamp<sqlite3_int64>(std::ssize(memory_) - from, 0, size));
    if (there > 0) std::memcpy(bytes, memory_.data() + from, there);
    if (there == size) return SQLITE_OK;
    std::memset(static_cast<char*>(bytes) + there, 0, size - there);  // as SQLite wants it
    return SQLITE_IOERR_SHORT_READ;
  }

  int write(const void* bytes, int size, sqlite3_int64 to) {
    if (!file() && to + size > kMostInMemory)
      if (const int result = make_file()) return result;
    if (file()) return file()->pMethods->xWrite(file(), bytes, size, to);
    if (to + size > std::ssize(memory_)) memory_.resize(to + size);
    std::memcpy(memory_.data() + to, bytes, size);
    return SQLITE_OK;
  }

  int truncate(sqlite3_int64 size) {
    if (file()) return file()->pMethods->xTruncate(file(), size);
    if (size < std::ssize(memory_)) memory_.resize(size);
    return SQLITE_OK;
  }

  int size(sqlite3_int64* size) {
    if (file()) return file()->pMethods->xFileSize(file(), size);
    *size = std::ssize(memory_);
    return SQLITE_OK;
  }

 private:
  sqlite3_file* file() { return reinterpret_cast<sqlite3_file*>(room_.get()); }

  // When it can't be made, SQLite undoes the statement with what is in memory.
  int make_file() {
    constexpr sqlite3_int64 kPiece = 65536;  // of more SQLite would take a part
    auto room = std::make_unique<char[]>(files_->szOsFile);
    auto* const made = reinterpret_cast<sqlite3_file*>(room.get());
    int result = files_->xOpen(files_, nullptr, made, flags_, nullptr);
    if (result != SQLITE_OK) return result;
    const sqlite3_int64 size = std::ssize(memory_);
    for (sqlite3_int64 at = 0; at < size && result == SQLITE_OK; at += kPiece)
      result = made->pMethods->xWrite(made, memory_.data() + at,
                                      static_cast<int>(std::min(kPiece, size - at)), at);
    if (result != SQLITE_OK) {
      made->pMethods->xClose(made);
      return result;
    }
    room_ = std::move(room);
    std::vector<char>().swap(memory_);
    return SQLITE_OK;
  }

  sqlite3_vfs* const files_;
  const int flags_;
  std::vector<char> memory_;
  std::unique_ptr<char[]> room_;  // of the file
};

// What SQLite has of it.
struct OpenJournal : sqlite3_file {
  Journal* journal;
};

Journal& journal_of(sqlite3_file* file) {
  return *static_cast<OpenJournal*>(file)->journal;
}

int close(sqlite3_file* file) {
  delete &journal_of(file);
  return SQLITE_OK;
}

int read(sqlite3_file* file, void* bytes, int size, sqlite3_int64 from) {
  return journal_of(file).read(bytes, size, from);
}

// No exception passes through SQLite.
int write(sqlite3_file* file, const void* bytes, int size, sqlite3_int64 to) {
  try {
    return journal_of(file).write(bytes, size, to);
  } catch (const std::bad_alloc&) {
    return SQLITE_IOERR_NOMEM;
  }
}

int truncate(sqlite3_file* file, sqlite3_int64 size) {
  return journal_of(file).truncate(size);
}
int size(sqlite3_file* file, sqlite3_int64* size) {
  return journal_of(file).size(size);
}

// It ends with its process: nobody locks it, or wants it on the disk.
const sqlite3_io_methods kMethods = {
    .iVersion = 1,
    .xClose = close,
    .xRead = read,
    .xWrite = write,
    .xTruncate = truncate,
    .xSync = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xFileSize = size,
    .xLock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xCheckReservedLock =
        [](sqlite3_file*, int* is_locked) {
          *is_locked = 0;
          return SQLITE_OK;
        },
    .xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file*) { return 0; },
    .xDeviceCharacteristics = [](sqlite3_file*) { return 0; },
    .xShmMap = nullptr,
    .xShmLock = nullptr,
    .xShmBarrier = nullptr,
    .xShmUnmap = nullptr,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

}  // namespace

int open_statement_journal(sqlite3_vfs* files, sqlite3_file* file, int flags) {
  file->pMethods = nullptr;
  static_cast<OpenJournal*>(file)->journal = new (std::nothrow) Journal(files, flags);
  if (!static_cast<OpenJournal*>(file)->journal) return SQLITE_NOMEM;
  file->pMethods = &kMethods;
  return SQLITE_OK;
}

}  // namespace kob::store
