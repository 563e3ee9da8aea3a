// Loads into a table whose history is kept, beside the same table without an archive.
#include "bench/store.h"

namespace {

using namespace kob::bench;

constexpr int32_t kThere = 200'000, kNew = 100'000;

void keep_history(Library& store) {
  GX_ARCHIVEINFO* archive = nullptr;
  Library::check(GX_archiveinfo_create(&archive));
  Library::check(GX_archiveinfo_set_archiving_table(archive, "t"));
  Library::check(GX_archiveinfo_set_history_table(archive, "t_past"));
  Library::check(GX_archiveinfo_set_date_columns(archive, "since", "until"));
  Library::check(GX_archiveinfo_set_rowid_column(archive, "oid"));
  Library::check(GX_archive_create(store.connection(), archive));
  GX_archiveinfo_free(archive);
}

}  // namespace

int main() {
  Library archived, plain("kob-bench-plain.db");
  for (Library* store : {&archived, &plain}) {
    store->load(kThere);
    store->register_table(false);
  }
  keep_history(archived);
  int32_t archived_end = kThere + 1, plain_end = kThere + 1;
  const auto load = [](Library& store, int32_t& end) {
    store.add(end, kNew);
    end += kNew;
  };
  compare(
      "archive: load", "without an archive", [&] { load(archived, archived_end); },
      [&] { load(plain, plain_end); }, 3);
}
