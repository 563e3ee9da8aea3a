// One, two, four and eight threads that read, each with a connection of its own, beside SQLite by
// hand with as many: small windows, single rows, and all rows. Then the same while another thread
// commits again and again. At last one and sixteen threads that change some rows at a time. SQLite
// has the settings that the library gives it, for both.
#include <atomic>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kCount = amount(100'000);

GX_ENVELOPE window(int i) {
  const Place corner = place(i + 1);
  return {corner.x, corner.y, corner.x + 9, corner.y + 9};  // some 125 rows
}

class Ours {
 public:
  explicit Ours(const std::string& path)
      : library_(Instance{"kob:sqlite:" + path}, Library::kKnown) {}

  void read_window(int i) {
    const GX_ENVELOPE w = window(i);
    library_.read(&w);
  }
  void read_row(int32_t id) {
    const char* columns[] = {"id", "name", "number", "shape"};
    Library::check(GX_stream_fetch_row(library_.stream(), "t", id, 4, columns));
    char name[21];
    Library::check(GX_stream_get_string(library_.stream(), 2, name));
    Library::check(GX_stream_get_shape(library_.stream(), 4, library_.shape()));
    Library::check(GX_stream_close(library_.stream(), 0));
    keep(name[0]);
  }
  void read_all() { library_.read(nullptr); }
  // Other numbers each time: what stays as it is costs next to nothing.
  void write(int32_t id) { library_.change(id, id + 9, 1, ++num_changes_ % 999, false); }

 private:
  Library library_;
  int32_t num_changes_ = 0;
};

class Theirs {
 public:
  explicit Theirs(const std::string& path) : database_(path) {
    database_.run("PRAGMA synchronous=FULL");     // as the library has it; readers don't care
    database_.run("PRAGMA busy_timeout=120000");  // nobody here knows whose turn it is
  }
  ~Theirs() {
    for (sqlite3_stmt* statement : {window_, row_, all_, change_}) sqlite3_finalize(statement);
  }

  void read_window(int i) {
    const GX_ENVELOPE w = window(i);
    int place = 0;
    for (const double side : {w.minx, w.maxx, w.miny, w.maxy})
      sqlite3_bind_double(window_, ++place, side);
    database_.read(window_);
  }
  void read_row(int32_t id) {
    sqlite3_bind_int(row_, 1, id);
    database_.read(row_);
  }
  void read_all() { database_.read(all_); }
  void write(int32_t id) {
    sqlite3_bind_int(change_, 1, id);
    expect(sqlite3_step(change_) == SQLITE_DONE, "a change by hand");
    sqlite3_reset(change_);
  }

 private:
  ByHand database_;
  sqlite3_stmt* const window_ = database_.prepare(
      "SELECT * FROM t WHERE id IN (SELECT id FROM i WHERE maxx >= ? AND minx <= ? AND maxy >= ? "
      "AND miny <= ?)");
  sqlite3_stmt* const row_ = database_.prepare("SELECT * FROM t WHERE id = ?");
  sqlite3_stmt* const all_ = database_.prepare("SELECT * FROM t");
  sqlite3_stmt* const change_ =
      database_.prepare("UPDATE t SET number = (number + 1) % 1000 WHERE id BETWEEN ?1 AND ?1 + 9");
};

// Threads with a connection each, which begin together whenever there is work.
template <class Reader>
class Readers {
 public:
  Readers(const std::string& path, int count) : writer_(path) {
    for (int i = 0; i < count; ++i) readers_.push_back(std::make_unique<Reader>(path));
  }
  void work(bool is_written, const std::function<void(Reader&, int thread)>& task) {
    std::atomic<bool> is_over = !is_written;
    std::thread writer([&] {
      for (int32_t id = 1; !is_over; id = id % (kCount - 10) + 1) {
        writer_.write(id);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      }
    });
    std::vector<std::thread> threads;
    for (size_t i = 0; i < readers_.size(); ++i)
      threads.emplace_back([&, i] { task(*readers_[i], static_cast<int>(i)); });
    for (std::thread& thread : threads) thread.join();
    is_over = true;
    writer.join();
  }

 private:
  Reader writer_;
  std::vector<std::unique_ptr<Reader>> readers_;
};

// Each thread does as much, however many there are.
const struct {
  const char* name;
  int32_t times;
} kTasks[] = {{"windows", amount(800)}, {"rows", amount(8'000)}, {"scans", amount(4)}};

template <class Reader>
void read(Reader& reader, int task, int thread) {
  for (int32_t i = 0; i < kTasks[task].times; ++i) {
    const int32_t place = (thread * 7919 + i) % kCount;
    if (task == 0) reader.read_window(place);
    if (task == 1) reader.read_row(place + 1);
    if (task == 2) reader.read_all();
  }
}

}  // namespace

int main() {
  const std::string our_path = store_path("kob-bench.db");
  Library ours(Instance{"kob:sqlite:" + our_path});  // first, so that it chooses the settings
  ours.register_table(false);
  ours.load(kCount);
  ByHand theirs;
  theirs.load(kCount);
  for (const int count : {1, 2, 4, 8}) {
    Readers<Ours> our_readers(our_path, count);
    Readers<Theirs> their_readers(theirs.path(), count);
    for (const bool is_written : {false, true}) {
      for (int task = 0; task < 3; ++task) {
        const std::string name = std::string(kTasks[task].name) + "-" + std::to_string(count) +
                                 (is_written ? "-written" : "");
        compare(
            name.c_str(), "by hand",
            [&] {
              our_readers.work(is_written,
                               [=](Ours& reader, int thread) { read(reader, task, thread); });
            },
            [&] {
              their_readers.work(is_written,
                                 [=](Theirs& reader, int thread) { read(reader, task, thread); });
            },
            3);
      }
    }
  }
  for (const int count : {1, 16}) {
    Readers<Ours> our_writers(our_path, count);
    Readers<Theirs> their_writers(theirs.path(), count);
    const auto write = [](auto& writer, int thread) {
      const int32_t times = amount(200), rows_apart = 61;
      for (int32_t i = 0; i < times; ++i)
        writer.write((thread * times + i) * rows_apart % (kCount - 10) + 1);
    };
    compare(("changes-" + std::to_string(count)).c_str(), "by hand",
            [&] { our_writers.work(false, write); }, [&] { their_writers.work(false, write); }, 3);
  }
}
