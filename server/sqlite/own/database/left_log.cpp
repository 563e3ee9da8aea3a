#include "own/database/left_log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "own/database/beside_store.h"

namespace kob::store {
namespace {

using Bytes = std::span<const uint8_t>;

uint32_t number_at(Bytes bytes, size_t place) {
  return uint32_t{bytes[place]} << 24 | bytes[place + 1] << 16 | bytes[place + 2] << 8 |
         bytes[place + 3];
}

// The log (https://sqlite.org/fileformat2.html#walformat) begins with 32 bytes: a magic number
// whose last bit tells the order of bytes for its sums, the version, the size of a page, a counter,
// two random numbers that are others whenever the log begins anew, and the sum of all that. Behind
// it come pages, each with 24 bytes in front: its number; the size of the file if a transaction
// ends with it, else 0; the two random numbers; and the sum of everything so far.
constexpr size_t kBegin = 32, kBeforePage = 24;
using Begin = std::array<uint8_t, kBegin>;

class Sum {
 public:
  explicit Sum(bool is_big_first) : is_big_first_(is_big_first) {}
  void add(Bytes bytes) {
    for (size_t i = 0; i + 8 <= bytes.size(); i += 8) {
      first_ += word(bytes, i) + second_;
      second_ += word(bytes, i + 4) + first_;
    }
  }
  bool is_at(Bytes bytes, size_t place) const {
    return number_at(bytes, place) == first_ && number_at(bytes, place + 4) == second_;
  }

 private:
  uint32_t word(Bytes bytes, size_t place) const {
    const uint32_t word = number_at(bytes, place);
    return is_big_first_ ? word : __builtin_bswap32(word);
  }
  bool is_big_first_;
  uint32_t first_ = 0, second_ = 0;
};

// In the first page of a file stands a counter, which SQLite raises by one before it writes this
// page again.
constexpr size_t kCounter = 24;

class FileBeside {
 public:
  explicit FileBeside(const std::string& path) : file_(open_beside(path, O_RDONLY)) {}
  ~FileBeside() {
    if (file_ >= 0) close(file_);
  }
  FileBeside(const FileBeside&) = delete;

  bool read(std::span<uint8_t> to, off_t place) const {
    return file_ >= 0 && pread(file_, to.data(), to.size(), place) == std::ssize(to);
  }

 private:
  int file_;
};

class Log : FileBeside {
 public:
  explicit Log(const std::string& store) : FileBeside(store + "-wal") {}

  std::optional<Begin> begin() const {
    Begin begin{};
    if (!read(begin, 0)) return {};
    return begin;
  }

  // The counter as the first and the last committed transaction wrote it that has changed the first
  // page.
  struct Counters {
    uint32_t first, last;
  };
  std::optional<Counters> counters(const Begin& begin) const {
    const uint32_t size = number_at(begin, 8);
    Sum sum(begin[3] & 1);
    sum.add(Bytes(begin).first(24));
    if (size < 512 || size > 65536 || !sum.is_at(begin, 24)) return {};
    std::optional<Counters> committed, open;
    std::vector<uint8_t> entry(kBeforePage + size);
    for (off_t place = kBegin; read(entry, place); place += static_cast<off_t>(entry.size())) {
      const Bytes head = Bytes(entry).first(kBeforePage), page = Bytes(entry).subspan(kBeforePage);
      sum.add(head.first(8));
      sum.add(page);
      const bool is_of_this_log =
          number_at(head, 8) == number_at(begin, 16) && number_at(head, 12) == number_at(begin, 20);
      if (!is_of_this_log || !sum.is_at(head, 16)) break;
      if (number_at(head, 0) == 1) {
        const uint32_t counter = number_at(page, kCounter);
        open = Counters{open ? open->first : counter, counter};
      }
      if (number_at(head, 4)) committed = open;
    }
    return committed;
  }
};

// A journal (https://sqlite.org/fileformat2.html#the_rollback_journal) begins with a magic number,
// which is overwritten when the journal has served. Behind two more numbers stands how many pages
// the file had before: none when the transaction was the first of a new store.
bool holds_pages(const FileBeside& journal) {
  constexpr std::array<uint8_t, 8> kMagic{0xd9, 0xd5, 0x05, 0xf9, 0x20, 0xa1, 0x63, 0xd7};
  std::array<uint8_t, 20> begin{};
  return journal.read(begin, 0) && std::equal(kMagic.begin(), kMagic.end(), begin.begin()) &&
         number_at(begin, 16) > 0;
}

}  // namespace

bool has_left_log(const std::string& store) {
  struct stat log {};
  return stat((store + "-wal").c_str(), &log) == 0 && log.st_size > ssize_t{kBegin};
}

// The store comes last: somebody may be making it just now, and its first page is there before any
// log is.
const char* left_without_store(const std::string& store) {
  const char* const left = has_left_log(store)                           ? "-wal"
                           : holds_pages(FileBeside(store + "-journal")) ? "-journal"
                                                                         : nullptr;
  struct stat file {};
  const bool has_pages = left && stat(store.c_str(), &file) == 0 && file.st_size > 0;
  return has_pages ? nullptr : left;
}

// When the log began, all that came before it was in the file. So the counter there is at least the
// one on which the log builds, and at most the last one in the log.
bool fits_left_log(const std::string& store, sqlite3_file* file) {
  const Log log(store);
  const auto begin = log.begin();
  std::array<uint8_t, 4> bytes{};
  if (!begin || !file->pMethods || file->pMethods->xRead(file, bytes.data(), 4, kCounter))
    return true;
  const auto counters = log.counters(*begin);
  if (!counters || log.begin() != begin) return true;  // others are at work, who began it anew
  const uint32_t counter = number_at(bytes, 0);
  return static_cast<int32_t>(counter - counters->first) >= -1 &&
         static_cast<int32_t>(counters->last - counter) >= 0;
}

}  // namespace kob::store
