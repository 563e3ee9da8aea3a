// A new connection and its end, beside SQLite opened by hand: what the server's thread, the login
// and the hand-shake cost. The two threads wait for each other, so a busy machine slows ours far
// more than SQLite: the ratio only tells something on a quiet one.
//
// Then a connection out of the pool beside a new one, with a server that does nothing else.
// SQLite's are never pooled.
#include <sqlite3.h>

#include <cstdlib>

#include "bench/bench.h"
#include "kob.h"
#include "kob/connection_pool.h"
#include "tests/support/stand_ins.h"
#include "tests/support/temp_folder.h"

namespace {

const int kConnects = kob::bench::amount(200);

// A benchmark of failures would look fast.
void must(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "connect: %s fails\n", what);
  std::exit(1);
}

enum class Then { kEnd, kPark };

void connect(const std::string& instance, const char* user = nullptr, Then then = Then::kEnd) {
  GX_ERROR_A error;
  GX_CONNECTION* connection = nullptr;
  must(GX_connection_create(nullptr, instance.c_str(), nullptr, user, nullptr, &error,
                            &connection) == GXE_SUCCESS,
       "a connect");
  if (then == Then::kPark)
    must(GX_connection_release_to_pool(connection) == GXE_SUCCESS, "the pool");
  GX_connection_free(connection);
}

// SQLite reads a file only when it is asked something.
void open_by_hand(const std::string& path) {
  sqlite3* database = nullptr;
  must(sqlite3_open(path.c_str(), &database) == SQLITE_OK &&
           sqlite3_exec(database, "SELECT count(*) FROM sqlite_master", nullptr, nullptr,
                        nullptr) == SQLITE_OK,
       "SQLite");
  sqlite3_close(database);
}

void compare_pool() {
  const std::string instance = "kob:postgresql:host";
  GX_connpool_disable();
  must(GX_connpool_enable(300, 10) == GXE_SUCCESS, "a new pool");
  const auto connect_as = [&](const char* user, Then then) {
    for (int i = 0; i < kConnects; ++i) connect(instance, user, then);
  };
  kob::bench::compare(
      "pooled", "new", [&] { connect_as("anna", Then::kPark); },
      [&] { connect_as("bert", Then::kEnd); });
}

}  // namespace

int main() {
  // This client lies beside the stand-ins (tests/CMakeLists.txt), of which none is for SQLite.
  const std::string others = std::filesystem::path(kob::test::stand_in_home()) / "../../home";
  const kob::test::ScopedVariable home("DUZEDAR", others.c_str());
  const kob::test::TempFolder folder;
  const std::string path = folder.file("connect.db"), instance = "kob:sqlite:" + path;
  connect(instance);  // makes the file and loads the server library
  kob::bench::compare(
      "connect", "sqlite3_open",
      [&] {
        for (int i = 0; i < kConnects; ++i) connect(instance);
      },
      [&] {
        for (int i = 0; i < kConnects; ++i) open_by_hand(path);
      });
  compare_pool();
}
