// A new connection and its end: beside SQLite opened by hand, and beside libpq with one trivial
// query. The server's thread, the login and the hand-shake are in it. The two threads wait for each
// other, so a busy machine slows ours far more than what is made by hand: the ratio only tells
// something on a quiet one.
//
// In PostgreSQL a store may have thousands of tables, and entries that anybody has made: neither
// must make a login longer. Nor should a connection out of the pool take as long as a new one.
#include <libpq-fe.h>
#include <sqlite3.h>

#include "bench/server.h"
#include "kob/connection_pool.h"

namespace {

using namespace kob::bench;

const int kConnects = amount(200), kLogins = amount(20);
const int32_t kTables = amount(5'000), kEntries = amount(100'000);

enum class Then { kEnd, kPark };

void connect(const std::string& instance, Then then = Then::kEnd) {
  GX_ERROR_A error;
  GX_CONNECTION* connection = nullptr;
  Library::check(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                                      &connection));
  if (then == Then::kPark) Library::check(GX_connection_release_to_pool(connection));
  GX_connection_free(connection);
}

// --- SQLite ---

// SQLite reads a file only when it is asked something.
void open_by_hand(const std::string& path) {
  sqlite3* database = nullptr;
  expect(sqlite3_open(path.c_str(), &database) == SQLITE_OK &&
             sqlite3_exec(database, "SELECT count(*) FROM sqlite_master", nullptr, nullptr,
                          nullptr) == SQLITE_OK,
         "SQLite");
  sqlite3_close(database);
}

void compare_sqlite() {
  const std::string path = store_path("connect.db"), instance = "kob:sqlite:" + path;
  connect(instance);  // makes the file and loads the server library
  compare(
      "connect", "sqlite3_open",
      [&] {
        for (int i = 0; i < kConnects; ++i) connect(instance);
      },
      [&] {
        for (int i = 0; i < kConnects; ++i) open_by_hand(path);
      });
}

// --- PostgreSQL ---

void run_by_hand(const std::string& place, const std::string& sql) {
  PGconn* const connection = PQconnectdb(place.c_str());
  PGresult* const result = PQexec(connection, sql.c_str());
  const ExecStatusType status = PQresultStatus(result);
  const bool is_fine = status == PGRES_TUPLES_OK || status == PGRES_COMMAND_OK;
  if (!is_fine) std::fputs(PQerrorMessage(connection), stderr);
  PQclear(result);
  PQfinish(connection);
  expect(is_fine, "libpq");
}

// `sql` is what the store has besides a table with a layer.
void compare_login(const char* name, const std::string& host, const std::string& database,
                   const std::string& sql) {
  const std::string server = "host=" + host + " dbname=", place = server + database,
                    instance = "kob:postgresql:" + host + ":" + database;
  run_by_hand(server + "template1", "CREATE DATABASE " + database);
  Library(Instance{instance}).register_table(false);
  run_by_hand(place, sql);
  run_by_hand(place, "VACUUM ANALYZE");
  compare(
      name, "libpq and a query",
      [&] {
        for (int i = 0; i < kLogins; ++i) connect(instance);
      },
      [&] {
        for (int i = 0; i < kLogins; ++i) run_by_hand(place, "SELECT 1");
      });
}

// Each registered, with a layer.
std::string tables_sql() {
  return "DO $$ DECLARE columns text; BEGIN FOR i IN 1 .. " + std::to_string(kTables) +
         " LOOP EXECUTE format('CREATE TABLE t%s (LIKE t)', i); END LOOP; "
         "FOR columns IN SELECT string_agg(attname, ', ') FROM pg_attribute WHERE attrelid = "
         "'kob_store.kob_layers'::regclass AND attnum > 0 AND attname NOT IN ('layer_id', "
         "'table_name', 'table_id', 'column_place') LOOP EXECUTE format('INSERT INTO "
         "kob_store.kob_layers (table_name, %1$s) SELECT ''public.t'' || i, %1$s FROM "
         "kob_store.kob_layers, generate_series(1, %2$s) i', columns, " +
         std::to_string(kTables) +
         "); END LOOP; "
         "INSERT INTO kob_store.kob_registry (table_name, rowid_column, description, object_flags, "
         "registration_date, config_keyword, minimum_id) SELECT 'public.t' || i, rowid_column, "
         "description, object_flags, registration_date, config_keyword, minimum_id FROM "
         "kob_store.kob_registry, generate_series(1, " +
         std::to_string(kTables) + ") i; END $$";
}
// For columns of one table that it doesn't even have.
std::string entries_sql() {
  return "INSERT INTO kob_store.kob_columns (table_name, column_name, description, mark) SELECT "
         "'public.t', 'c' || i, '', 0 FROM generate_series(1, " +
         std::to_string(kEntries) + ") i";
}

void compare_pool(const std::string& instance) {
  GX_connpool_disable();
  Library::check(GX_connpool_enable(300, 10));
  const auto connect_often = [&](Then then) {
    for (int i = 0; i < kLogins; ++i) connect(instance, then);
  };
  compare(
      "pooled", "new", [&] { connect_often(Then::kPark); },
      [&] {
        GX_connpool_disable();
        connect_often(Then::kEnd);
        Library::check(GX_connpool_enable(300, 10));
      });
}

}  // namespace

int main() {
  compare_sqlite();
  static const Server server;  // which also stops when a comparison fails
  const std::string host = server.host();
  compare_login("login", host, "few", "SELECT 1");
  compare_login("login with 5,000 tables", host, "tables", tables_sql());
  compare_login("login with 100,000 entries", host, "entries", entries_sql());
  compare_pool("kob:postgresql:" + host + ":few");
}
