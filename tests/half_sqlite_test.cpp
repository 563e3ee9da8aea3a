// A program that has a part of SQLite itself, as one with `sqlite3.c` in its project that shows
// only some of its functions. Two releases would work on one statement.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sqlite3.h>

#include "tests/support/store.h"

extern "C" __attribute__((visibility("default"))) int sqlite3_column_count(
    sqlite3_stmt* statement) {
  static const auto usual =
      reinterpret_cast<int (*)(sqlite3_stmt*)>(dlsym(RTLD_NEXT, "sqlite3_column_count"));
  return usual(statement);
}
extern "C" __attribute__((visibility("default"))) int sqlite3_initialize() {
  static const auto usual = reinterpret_cast<int (*)()>(dlsym(RTLD_NEXT, "sqlite3_initialize"));
  return usual();
}

namespace {

TEST(HalfSqlite, IsRefusedWithWhatItLacks) {
  const kob::test::TempFolder folder;
  GX_ERROR_A error{};
  GX_CONNECTION* none = nullptr;
  EXPECT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + folder.file("x.db")).c_str(), nullptr,
                                 nullptr, nullptr, &error, &none),
            GXE_DBMS_ERROR);
  EXPECT_THAT(error.err_msg1,
              testing::HasSubstr("half_sqlite_test brings a SQLite of its own, which "
                                 "lacks SQLITE_ENABLE_COLUMN_METADATA, "
                                 "SQLITE_ENABLE_PREUPDATE_HOOK, sqlite3_"));
}

}  // namespace
