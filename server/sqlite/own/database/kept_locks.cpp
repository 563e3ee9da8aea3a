#include "own/database/kept_locks.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <ctime>
#include <memory>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "base/thread/at_fork.h"
#include "own/database/lasting_locks.h"

namespace kob::store {
namespace {

// SQLite's numbers for the locks on a log (https://sqlite.org/walformat.html): behind the rights to
// write, to empty and to repair it come the places of those who read.
constexpr int kRightToWrite = 0, kRightToEmpty = 1, kFirstPlace = 3;
constexpr int kHasLocks = 2;  // the version of functions from which on a file may have a log
constexpr std::chrono::milliseconds kLongest{5};

int64_t coarse_milliseconds() {
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

// What SQLite calls for one file: its usual functions, but for these.
class LocksOfFile : public sqlite3_io_methods {
 public:
  LocksOfFile(sqlite3_file* file, const char* path)
      : sqlite3_io_methods(*file->pMethods),
        usual_(*file->pMethods),
        file_(file),
        on_store_(file),
        log_(path) {
    xLock = lock_store;
    if (on_store_.can_last()) {
      xUnlock = [](sqlite3_file* file, int level) { return of(file).on_store_.unlock(level); };
      xCheckReservedLock = [](sqlite3_file* file, int* is) {
        return of(file).on_store_.is_reserved(is);
      };
    }
    xShmMap = map;
    xShmLock = lock;
    xShmUnmap = unmap;
    xClose = close;
  }

  // Null for a file without them.
  static LocksOfFile* find(sqlite3_file* file) {
    const sqlite3_io_methods* const methods = file ? file->pMethods : nullptr;
    const bool is = methods && methods->iVersion >= kHasLocks && methods->xShmLock == lock;
    return is ? &of(file) : nullptr;
  }

  UsedLog& log() { return log_; }
  // In this order: who has just begun a log has its files before he is in there.
  bool is_log_lost() const { return on_store_.is_somebody_in_log() && !log_.has_files(); }

  bool has_kept() const { return kept_.load() != kNone; }
  // On any thread. False when there is none that nobody uses.
  bool give_back() {
    int place = kept_.load(std::memory_order_relaxed);
    if (place <= kNone || !kept_.compare_exchange_strong(place, kGoesBack)) return false;
    unlock(place);
    kept_.store(kNone, std::memory_order_release);
    kept_.notify_one();
    return true;
  }

 private:
  enum : int { kGoesBack = -1, kNone = 0 };  // of kept_: else it is the place whose lock is kept

  static LocksOfFile& of(sqlite3_file* file) {
    return *static_cast<LocksOfFile*>(const_cast<sqlite3_io_methods*>(file->pMethods));
  }
  static int lock_store(sqlite3_file* file, int level);
  static int map(sqlite3_file* file, int part, int size, int is_made, void volatile** memory);
  static int lock(sqlite3_file* file, int first, int count, int flags);
  static int unmap(sqlite3_file* file, int removes);
  static int close(sqlite3_file* file);

  bool keep(int place);
  bool looks_too_soon(int place, int flags);
  bool may_empty(int first, int count, int flags) const;
  bool is_outdated();
  int take_kept();
  int unlock(int place) {
    return usual_.xShmLock(file_, place, 1, SQLITE_SHM_UNLOCK | SQLITE_SHM_SHARED);
  }

  const sqlite3_io_methods& usual_;
  sqlite3_file* const file_;
  LocksOnStore on_store_;
  UsedLog log_;
  // The session takes this back before it asks for any other lock, so that no two threads ever
  // change the locks of one file at once.
  std::atomic<int> kept_{kNone};
  int64_t last_read_ = 0, next_look_ = 0;
  int reads_in_a_row_ = 0;
  int looks_for_writer_ = 0;
};

// The thread that gives back what is kept too long, and the files where it looks.
class Watch : public std::mutex {
 public:
  static Watch& only() { return of_process<Watch>(); }
  void add(LocksOfFile* file) {
    const std::lock_guard guard(*this);
    files_.push_back(file);
  }
  void remove(LocksOfFile* file) {
    const std::lock_guard guard(*this);
    std::erase(files_, file);
  }
  bool give_all_back() {
    const std::lock_guard guard(*this);
    return std::ranges::count_if(files_, &LocksOfFile::give_back) > 0;
  }
  // Will it see what is kept from now on? Not when there can be no more threads.
  bool is_on() { return is_on_.load(std::memory_order_acquire) || begin(); }
  // To be called behind keeping a lock.
  void wake() {
    if (!sleeps_.load()) return;
    sleeps_ = false;
    sleeps_.notify_one();
  }
  // A child has no such thread, and never uses the files that its parent has open (open_files.h).
  void begin_anew() {
    files_.clear();
    is_on_ = sleeps_ = false;
  }

 private:
  bool begin();
  void work();
  bool has_kept() {
    const std::lock_guard guard(*this);
    return std::ranges::any_of(files_, &LocksOfFile::has_kept);
  }

  std::vector<LocksOfFile*> files_;
  std::atomic<bool> is_on_{false}, sleeps_{false};
};

bool Watch::begin() {
  const std::lock_guard guard(*this);
  if (is_on_) return true;
  // Signals are for the threads of the application.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  try {
    std::thread([this] { work(); }).detach();
    is_on_ = true;
  } catch (const std::system_error&) {
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return is_on_;
}

void Watch::work() {
  while (true) {
    std::this_thread::sleep_for(kLongest);
    if (give_all_back()) continue;
    sleeps_ = true;
    // Who kept one before that didn't wake us.
    if (!has_kept()) sleeps_.wait(true);
    sleeps_ = false;
  }
}

// Who reads now and then, or some rows at once, has little from a lock that is soon given back,
// and others who ask at once behind him would be refused.
bool LocksOfFile::keep(int place) {
  constexpr int kFew = 300;
  const int64_t now = coarse_milliseconds();
  const bool goes_on = now - std::exchange(last_read_, now) <= kLongest.count();
  reads_in_a_row_ = goes_on ? std::min(reads_in_a_row_ + 1, kFew) : 0;
  if (reads_in_a_row_ < kFew || !Watch::only().is_on()) return false;
  kept_ = place;
  Watch::only().wake();
  return true;
}

int LocksOfFile::take_kept() {
  int place = kept_.load(std::memory_order_relaxed);
  while (place != kNone) {
    if (place == kGoesBack)
      kept_.wait(kGoesBack);
    else if (kept_.compare_exchange_weak(place, kNone))
      break;
    place = kept_.load(std::memory_order_acquire);
  }
  return place;
}

// Whoever may only read shares this lock for one reason: the index is being changed, and SQLite
// asks whether somebody is at it. When he has just ended it takes the index for damaged, which it
// can't mend, and gives SQLITE_READONLY_RECOVERY. If it finds somebody it looks at the index again.
bool LocksOfFile::looks_too_soon(int place, int flags) {
  constexpr int kLooks = 5;
  if (place >= kFirstPlace) looks_for_writer_ = 0;
  return place == kRightToWrite && flags == (SQLITE_SHM_LOCK | SQLITE_SHM_SHARED) &&
         ++looks_for_writer_ < kLooks;
}

// Others may have begun a log of their own when this one was removed, and what it has would destroy
// the store for them. That stays here until the last one closes it, who is alone. To repair the
// index SQLite takes this right with another one.
bool LocksOfFile::may_empty(int first, int count, int flags) const {
  const bool is_asked = first == kRightToEmpty && count == 1 && flags & SQLITE_SHM_LOCK;
  return !is_asked || !log_.removed();
}

// What they bring from there into the store doesn't belong to the pages that this log has, and who
// reads on would get a mixture. To look takes longer than to find a row.
bool LocksOfFile::is_outdated() {
  constexpr int64_t kPause = 100;  // milliseconds
  const int64_t now = coarse_milliseconds();
  if (now < next_look_) return false;
  if (log_.is_outdated()) return true;
  next_look_ = now + kPause;
  return false;
}

// Who is alone with the store writes his log there, and removes it.
int LocksOfFile::lock_store(sqlite3_file* file, int level) {
  LocksOfFile& self = of(file);
  if (level == SQLITE_LOCK_EXCLUSIVE && self.log_.is_outdated()) return SQLITE_BUSY;
  return self.on_store_.can_last() ? self.on_store_.lock(level) : self.usual_.xLock(file, level);
}

int LocksOfFile::map(sqlite3_file* file, int part, int size, int is_made, void volatile** memory) {
  LocksOfFile& self = of(file);
  const GivesLastingLocks here(self.on_store_.can_last());
  const int result = self.usual_.xShmMap(file, part, size, is_made, memory);
  const auto refuse = [&](int reason) {
    *memory = nullptr;
    errno = reason;
    return SQLITE_CANTOPEN;
  };
  // Nothing is locked there before this part is asked for.
  if (part == 0 && *memory && lacks_locks_on_log(file, self.usual_)) return refuse(kLacksLocks);
  if (result == SQLITE_OK && !self.log_.is_used()) {
    self.log_.note_index();
    if (self.log_.is_used() && !self.on_store_.enter_log(self.log_.number())) {
      self.log_.forget();
      return refuse(kIsLost);
    }
  }
  return result;
}

int LocksOfFile::lock(sqlite3_file* file, int first, int count, int flags) {
  LocksOfFile& self = of(file);
  if (self.looks_too_soon(first, flags) || !self.may_empty(first, count, flags)) return SQLITE_BUSY;
  const bool is_place = first >= kFirstPlace,
             is_taken = is_place && flags == (SQLITE_SHM_LOCK | SQLITE_SHM_SHARED),
             is_left = is_place && flags == (SQLITE_SHM_UNLOCK | SQLITE_SHM_SHARED);
  if (is_left && self.keep(first)) return SQLITE_OK;
  if (is_taken && self.is_outdated()) {
    errno = kIsLost;
    return SQLITE_CANTOPEN;
  }
  if (const int kept = self.take_kept()) {
    if (is_taken && kept == first) return SQLITE_OK;
    self.unlock(kept);
  }
  const auto ask = [&] { return self.usual_.xShmLock(file, first, count, flags); };
  const int result = ask();
  // What stands in the way may be a lock that somebody here has only kept.
  const bool is_again = result == SQLITE_BUSY && is_place && (flags & SQLITE_SHM_EXCLUSIVE) &&
                        Watch::only().give_all_back();
  return is_again ? ask() : result;
}

int LocksOfFile::unmap(sqlite3_file* file, int removes) {
  LocksOfFile& self = of(file);
  if (const int kept = self.take_kept()) self.unlock(kept);
  self.log_.forget();
  self.on_store_.leave_log();
  return self.usual_.xShmUnmap(file, removes);
}

int LocksOfFile::close(sqlite3_file* file) {
  LocksOfFile* const self = &of(file);
  Watch::only().remove(self);
  file->pMethods = &self->usual_;
  delete self;
  return file->pMethods->xClose(file);
}

}  // namespace

void prepare_keeping_locks() {
  Watch::only();
}

void keep_locks(sqlite3_file* file, const char* path) {
  if (!file->pMethods || file->pMethods->iVersion < kHasLocks) return;
  try {
    auto locks = std::make_unique<LocksOfFile>(file, path);
    Watch::only().add(locks.get());
    file->pMethods = locks.release();
  } catch (const std::bad_alloc&) {
  }
}

bool is_log_lost(sqlite3_file* store) {
  const LocksOfFile* const locks = LocksOfFile::find(store);
  return locks && locks->is_log_lost();
}
UsedLog* log_of(sqlite3_file* store) {
  LocksOfFile* const locks = LocksOfFile::find(store);
  return locks ? &locks->log() : nullptr;
}

}  // namespace kob::store
