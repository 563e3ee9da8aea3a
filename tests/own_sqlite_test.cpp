// A program that brings a whole SQLite, uses it by itself, and has settings of its own there.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sqlite3.h>

#include "tests/support/store.h"

namespace {

class OwnSqlite : public kob::test::Store {};

std::string library_of(const void* function) {
  Dl_info library{};
  return dladdr(function, &library) ? library.dli_fname : "";
}

TEST_F(OwnSqlite, ServesStores) {
  ASSERT_THAT(library_of(reinterpret_cast<const void*>(sqlite3_step)),
              testing::HasSubstr("libsqlite9"));
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), 0);
  ASSERT_EQ(make_layer(u"t"), 0);
  EXPECT_EQ(run("INSERT INTO t (n) VALUES (1)"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM t"), 1);
}

// Sessions that shared pages would refuse each other's tables.
TEST_F(OwnSqlite, MayShareItsPages) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), 0);
  ASSERT_EQ(sqlite3_enable_shared_cache(1), SQLITE_OK);
  GX_CONNECTION *const writer = new_connection(), *const reader = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(writer), 0);
  EXPECT_EQ(run(writer, "INSERT INTO t VALUES (1)"), 0);
  EXPECT_EQ(run(reader, "SELECT * FROM t"), 0);
  GX_connection_free(reader);
  GX_connection_free(writer);
  sqlite3_enable_shared_cache(0);
}

}  // namespace
