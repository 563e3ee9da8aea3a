// A million points in a branch that has changed 100,000 of them, while 200,000 were changed in the
// default branch, beside the same table without branches: windows, also while somebody else commits
// to another table, rows by their ids, all rows. Then a load into the default branch, and a post.
#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kCount = amount(1'000'000), kChanges = amount(100'000), kNew = amount(200'000);

// Somebody else who works in the same store.
class Neighbour {
 public:
  explicit Neighbour(const Instance& instance) {
    GX_ERROR_A error{};
    Library::check(GX_connection_create(nullptr, instance.text.c_str(), nullptr, nullptr, nullptr,
                                        &error, &connection_));
    Library::check(GX_stream_create(connection_, &stream_));
    run("CREATE TABLE other (n integer)");
  }
  ~Neighbour() {
    GX_stream_free(stream_);
    GX_connection_free(connection_);
  }
  void commit() { run("INSERT INTO other VALUES (1)"); }

 private:
  void run(const char* sql) {
    Library::check(GX_stream_prepare_sql(stream_, sql));
    Library::check(GX_stream_execute(stream_));
    Library::check(GX_stream_close(stream_, 1));
  }
  GX_CONNECTION* connection_ = nullptr;
  GX_STREAM* stream_ = nullptr;
};

GX_ENVELOPE window(int i) {
  const Place corner = place(i + 1);
  return {corner.x, corner.y, corner.x + 4, corner.y + 4};
}

void fetch_some(Library& store) {
  const char* columns[] = {"name", "number", "shape"};
  for (int i = 0; i < amount(2000); ++i) {
    Library::check(GX_stream_fetch_row64(store.stream(), "t", 1 + i * 499 % kCount, 3, columns));
    Library::check(GX_stream_close(store.stream(), 0));
  }
  Library::check(GX_stream_close(store.stream(), 1));
}

}  // namespace

int main() {
  stay_on_two_processors();
  const Instance here{"kob:sqlite:" + store_path("kob-bench.db")},
      there{"kob:sqlite:" + store_path("kob-bench-plain.db")};
  Library store(here), plain(there);
  for (Library* each : {&store, &plain}) {
    each->load(kCount);
    each->register_table(false);
  }
  store.give_branches();
  GX_BRANCHINFO* branch = nullptr;
  int32_t id = 0;
  Library::check(GX_branchinfo_create(&branch));
  Library::check(GX_branchinfo_set_name(branch, u"work"));
  Library::check(GX_branch_create(store.connection(), branch, branch));
  Library::check(GX_branchinfo_get_id(branch, &id));
  store.run("UPDATE t SET number = number + 1 WHERE id % 5 = 1");
  store.work_in(id);
  Library::check(GX_table_update_branch_by_set(store.connection(), u"t", u"number = 7",
                                               u"id % 10 = 3", 0, 0, 0));

  const auto by_turns = [&](const char* name, int rounds, auto&& work) {
    compare(
        name, "without branches", [&] { work(store); }, [&] { work(plain); }, rounds);
  };
  by_turns("branches: windows", 5,
           [](Library& each) { keep(each.read_windows(amount(300), window)); });
  Neighbour neighbour(here), other(there);
  by_turns("branches: windows while others commit", 5, [&](Library& each) {
    keep(each.read_windows(amount(100), [&](int i) {
      (&each == &store ? neighbour : other).commit();
      return window(i);
    }));
  });
  by_turns("branches: rows by id", 5, fetch_some);
  by_turns("branches: all rows", 3, [](Library& each) { keep(each.read(nullptr)); });

  double now = 0;
  Library::check(GX_connection_utc_time(store.connection(), &now));
  const double post = seconds(
      [&] { Library::check(GX_table_post_branch(store.connection(), u"t", 0, branch, now)); });
  std::printf("branches: post of %d rows in %.3g s\n", kChanges, post);
  store.work_in(0);
  const double with = seconds([&] { store.add(kCount + 1, kNew); }),
               without = seconds([&] { plain.add(kCount + 1, kNew); });
  print_ratio("branches: load", with, "without branches", without);
  GX_branchinfo_free(branch);
}
