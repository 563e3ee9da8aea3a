#include "own/database/log_place.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <new>
#include <sstream>
#include <string_view>
#include <thread>

#include "own/database/confined.h"
#include "own/database/statement.h"
#include "own/database/store_files.h"

namespace kob::store {
namespace {

// --- Drives that machines share

struct DriveKind {
  uint32_t number;  // as statfs() tells it
  const char* name;
};
constexpr uint32_t kFuse = 0x65735546;
constexpr DriveKind kShared[] = {{0x6969, "NFS"},
                                 {0x517b, "SMB"},
                                 {0xff534d42, "SMB"},
                                 {0xfe534d42, "SMB"},
                                 {0x01021997, "9p"},
                                 {kFuse, "FUSE"},
                                 {0x786f4256, "VirtualBox"},
                                 {0xbacbacbc, "VMware"},
                                 {0x5346414f, "AFS"},
                                 {0x6b414653, "AFS"},
                                 {0x73757245, "Coda"},
                                 {0x564c, "NCP"},
                                 {0x00c36400, "Ceph"},
                                 {0x0bd00bd0, "Lustre"},
                                 {0x47504653, "GPFS"},
                                 {0x01161970, "GFS2"},
                                 {0x7461636f, "OCFS2"},
                                 {0x19830326, "BeeGFS"},
                                 {0x61636673, "ACFS"},
                                 {0xaad7aaea, "PanFS"}};

// To statfs() a local disk with NTFS is FUSE, too. The list of what is mounted
// (https://man7.org/linux/man-pages/man5/proc_pid_mountinfo.5.html) has the device as the third
// word of a line, and the type as the first one behind " - ".
bool is_local_disk(dev_t device) {
  std::ifstream mounted("/proc/self/mountinfo");
  const std::string wanted = std::to_string(major(device)) + ":" + std::to_string(minor(device));
  for (std::string line, id, parent, numbers; std::getline(mounted, line);) {
    std::istringstream(line) >> id >> parent >> numbers;
    if (numbers == wanted) return line.find(" - fuseblk ") != line.npos;
  }
  return false;
}

const char* shared_kind(const std::string& folder, dev_t device) {
  struct statfs drive {};
  if (statfs(folder.c_str(), &drive) != 0) return nullptr;  // SQLite will say what is wrong
  const auto number = static_cast<uint32_t>(drive.f_type);
  const DriveKind* const kind = std::ranges::find(kShared, number, &DriveKind::number);
  if (kind == std::end(kShared) || (number == kFuse && is_local_disk(device))) return nullptr;
  return kind->name;
}

// --- Drives that can't map a file

// Without a name where the system can do that.
int make_nameless(const std::string& folder) {
  constexpr mode_t kMine = 0600;
  const int file = open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, kMine);
  if (file >= 0 || (errno != EOPNOTSUPP && errno != EISDIR && errno != ENOENT)) return file;
  std::string path = folder + "/.kob-XXXXXX";
  const int named = mkostemp(path.data(), O_CLOEXEC);
  if (named >= 0) unlink(path.c_str());
  return named;
}

// It is tried with another file: SQLite turns the store to the log first, and then finds that it
// can't have the memory.
bool can_map(const std::string& folder) {
  constexpr size_t kSize = 32768;  // as SQLite takes it
  const int file = make_nameless(folder);
  if (file < 0) return true;  // nobody knows, and SQLite can't make its files either
  bool can = true;
  if (ftruncate(file, kSize) == 0) {
    void* const memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    can = memory != MAP_FAILED || errno == ENOMEM || errno == EAGAIN;
    if (memory != MAP_FAILED) munmap(memory, kSize);
  }
  close(file);
  return can;
}

// --- Files without shared memory

// What SQLite calls for one of them: its usual functions, of the version that knows no such memory.
class WithoutMemory : public sqlite3_io_methods {
 public:
  explicit WithoutMemory(const sqlite3_io_methods& usual)
      : sqlite3_io_methods(usual), usual_(usual) {
    iVersion = 1;
    xClose = close;
  }

 private:
  static int close(sqlite3_file* file) {
    const auto* const self = static_cast<const WithoutMemory*>(file->pMethods);
    file->pMethods = &self->usual_;
    delete self;
    return file->pMethods->xClose(file);
  }
  const sqlite3_io_methods& usual_;
};

bool has_impossible_log(sqlite3_file* file) {
  // https://sqlite.org/fileformat.html: 2 for who reads a file in WAL mode
  constexpr int kReadVersion = 19, kHasLog = 2;
  uint8_t version = 0;
  return file->pMethods && file->pMethods->iVersion == 1 &&
         file->pMethods->xRead(file, &version, 1, kReadVersion) == SQLITE_OK && version == kHasLog;
}

std::string about_log(const std::string& store) {
  return store + " is in WAL mode, which its drive can't have, since " + why_no_log(store) +
         ". It gets the old journal when somebody opens it who may write it, and nobody else has "
         "it open";
}

// On a connection of its own, which gives back all locks when it could not have them all: two that
// do this at once would wait for each other. With the file for itself SQLite keeps the index in
// memory of its own.
Failure try_to_end(const std::string& uri, const std::string& store, bool is_doubtful) {
  sqlite3* database = nullptr;
  constexpr int kFlags =
      SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI | SQLITE_OPEN_PRIVATECACHE;
  int code = sqlite3_open_v2(uri.c_str(), &database, kFlags, store_files());
  if (!code) {
    sqlite3_db_config(database, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
    confine(database);  // the check computes what the file says
    code = sqlite3_exec(database, "PRAGMA locking_mode = EXCLUSIVE", nullptr, nullptr, nullptr);
  }
  bool is_sound = true;
  if (!code && is_doubtful) {
    const auto look = [](void* sound, int, char** values, char**) {
      *static_cast<bool*>(sound) = values[0] && std::string_view(values[0]) == "ok";
      return 0;
    };
    code = sqlite3_exec(database, "PRAGMA quick_check(1)", look, &is_sound, nullptr);
    if (code == SQLITE_ERROR) code = SQLITE_OK;  // a table needs functions that aren't here
  }
  if (!code && is_sound)
    code = sqlite3_exec(database, "PRAGMA journal_mode = DELETE", nullptr, nullptr, nullptr);
  Failure failure;
  if (!is_sound) failure = {SQLITE_CORRUPT, u"database disk image is malformed"};
  if (code) failure = database ? failure_of(database, store) : Failure{code, u"out of memory"};
  sqlite3_close(database);
  return failure;
}

}  // namespace

std::string why_no_log(const std::string& store) {
  const size_t end = store.rfind('/');
  const std::string folder = end == store.npos ? "." : store.substr(0, end + 1);
  struct stat found {};
  const std::string& place = stat(store.c_str(), &found) == 0 ? store : folder;
  if (&place == &folder && stat(folder.c_str(), &found) != 0) return {};
  if (const char* const kind = shared_kind(place, found.st_dev))
    return std::string("several machines may share it (") + kind + ")";
  static std::atomic<dev_t> last_mapped{0};  // to try it takes longer than to open a file
  if (last_mapped == found.st_dev) return {};
  if (!can_map(folder)) return "it can't map files into memory";
  last_mapped = found.st_dev;
  return {};
}

bool keep_from_log(sqlite3_file* file) {
  const auto* const methods = new (std::nothrow) WithoutMemory(*file->pMethods);
  if (methods) file->pMethods = methods;
  return methods;
}

std::string why_not_readable(sqlite3* database) {
  const char* const store = sqlite3_db_filename(database, "main");
  sqlite3_file* file = nullptr;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  return store && file && has_impossible_log(file) ? about_log(store) : std::string();
}

Failure end_log(const std::string& uri, const std::string& store, bool is_doubtful) {
  using std::chrono::steady_clock;
  // Whoever does the same just now is done soon, and all others stay for long.
  const auto end = steady_clock::now() + std::chrono::seconds(3);
  Failure failure;
  constexpr int kPauses = 7;  // milliseconds: others shall have another one
  for (int turn = gettid();; ++turn) {
    failure = try_to_end(uri, store, is_doubtful);
    if (failure.kind() != SQLITE_BUSY || steady_clock::now() > end) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(1 + turn % kPauses));
  }
  if (failure && failure.kind() != SQLITE_CORRUPT)
    failure.message = from_utf8(about_log(store) + ": ") + failure.message;
  return failure;
}

}  // namespace kob::store
