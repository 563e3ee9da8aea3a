/*
 * Keeps the first 4 MB of a statement's journal in memory and opens a temporary file only for what
 * goes beyond. SQLite gets an OpenJournal, whose method table leads reads, writes and cuts to a
 * Journal. That splits them at the limit: bytes before it are in memory, the others in the file,
 * whose offsets begin at 0 there. Closing deletes the Journal, and its destructor closes the file.
 */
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
    // room_ is set only after a successful open, so what is found here has to be closed.
    if (file()) file()->pMethods->xClose(file());
  }

  int read(void* bytes, int size, sqlite3_int64 from) {
    const int inner = part_in_memory(size, from);
    // Memory may end before `from`; the clamp makes 0 of the negative count.
    const auto there =
        static_cast<int>(std::clamp<sqlite3_int64>(std::ssize(memory_) - from, 0, inner));
    char* const outer = static_cast<char*>(bytes) + inner;
    if (there > 0) std::memcpy(bytes, memory_.data() + from, there);
    if (there == size) return SQLITE_OK;
    // The file continues only a complete part in memory. Of 10 bytes at 4194300, 4 come from
    // memory and 6 from the file, at 4194300 + 4 - 4194304 = 0.
    if (there == inner && file())
      return file()->pMethods->xRead(file(), outer, size - inner, from + inner - kMostInMemory);
    std::memset(static_cast<char*>(bytes) + there, 0, size - there);  // as SQLite wants it
    return SQLITE_IOERR_SHORT_READ;
  }

  int write(const void* bytes, int size, sqlite3_int64 to) {
    const int inner = part_in_memory(size, to);
    if (inner > 0) {
      memory_.reserve(kMostInMemory);  // the system gives it as it is used, and nothing is copied
      // A write behind the present end fills the gap with zeros.
      if (to + inner > std::ssize(memory_)) memory_.resize(to + inner);
      std::memcpy(memory_.data() + to, bytes, inner);
    }
    if (inner == size) return SQLITE_OK;
    // The part for memory is stored by now. The file is made once, by the first write that passes
    // the limit.
    if (const int result = file() ? SQLITE_OK : make_file()) return result;
    return file()->pMethods->xWrite(file(), static_cast<const char*>(bytes) + inner, size - inner,
                                    to + inner - kMostInMemory);
  }

  int truncate(sqlite3_int64 size) {
    if (size < std::ssize(memory_)) memory_.resize(size);
    // The file stays open for later writes even when nothing is left in it: a cut to 5 MB leaves
    // it 1 MB, a cut to 3 MB leaves it empty.
    return file() ? file()->pMethods->xTruncate(file(),
                                                std::max<sqlite3_int64>(size - kMostInMemory, 0))
                  : SQLITE_OK;
  }

  int size(sqlite3_int64* size) {
    *size = 0;
    // The sum is the journal's length as long as memory is full before the file has bytes.
    const int result = file() ? file()->pMethods->xFileSize(file(), size) : SQLITE_OK;
    *size += std::ssize(memory_);
    return result;
  }

 private:
  sqlite3_file* file() { return reinterpret_cast<sqlite3_file*>(room_.get()); }

  // How many of the bytes lie before the limit: 0 when `at` is behind it, `size` when all of them
  // fit.
  static int part_in_memory(int size, sqlite3_int64 at) {
    return static_cast<int>(std::clamp<sqlite3_int64>(kMostInMemory - at, 0, size));
  }

  // When it can't be made, SQLite undoes the statement with what is in memory.
  int make_file() {
    // The VFS builds its file object in raw bytes, szOsFile of them. Without a name it makes a
    // temporary file.
    auto room = std::make_unique<char[]>(files_->szOsFile);
    const int result = files_->xOpen(files_, nullptr, reinterpret_cast<sqlite3_file*>(room.get()),
                                     flags_, nullptr);
    if (result == SQLITE_OK) room_ = std::move(room);
    return result;
  }

  sqlite3_vfs* const files_;
  const int flags_;
  std::vector<char> memory_;      // the first bytes,
  std::unique_ptr<char[]> room_;  // and of the file that has the others
};

// What SQLite has of it.
struct OpenJournal : sqlite3_file {
  // SQLite allots the room for this by szOsFile of the VFS that it opens with, so the struct must
  // not outgrow that.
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
  // SQLite closes a file only if it has methods, so they are set last, once there is a Journal to
  // delete.
  file->pMethods = nullptr;
  static_cast<OpenJournal*>(file)->journal = new (std::nothrow) Journal(files, flags);
  if (!static_cast<OpenJournal*>(file)->journal) return SQLITE_NOMEM;
  file->pMethods = &kMethods;
  return SQLITE_OK;
}

}  // namespace kob::store
