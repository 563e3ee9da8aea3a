// All figures and the distinct values of a column over a million rows.
#include "bench/store.h"

// Has the library calculate the statistics of a column, and SQLite by hand the same with two
// queries, one for the figures and one for the distinct values with their frequencies. Both work
// on one database file, which is filled through the connection by hand. Each side checks its
// number of distinct values in every round.
int main() {
  using namespace kob::bench;
  constexpr int32_t kMost = 1000, kAll = 63;
  const int32_t kCount = amount(1'000'000);
  // 7919 and 1000 have no common divisor, so any 1,000 ids in a row give each number from 0 to 999
  // once. A million rows thus have 1,000 distinct numbers, each 1,000 times.
  const std::string table =
      "CREATE TABLE t (id INTEGER PRIMARY KEY, number int32); WITH n(i) AS (SELECT 1 UNION ALL "
      "SELECT i + 1 FROM n WHERE i < " +
      std::to_string(kCount) + ") INSERT INTO t SELECT i, i * 7919 % 1000 FROM n";
  const std::string path = store_path("kob-bench-statistics.db");
  GX_ERROR_A error{};
  GX_CONNECTION* connection = nullptr;
  Library::check(GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr, nullptr,
                                      nullptr, &error, &connection));
  sqlite3* database = nullptr;
  expect(!sqlite3_open(path.c_str(), &database), "open");
  expect(!sqlite3_exec(database, table.c_str(), nullptr, nullptr, nullptr), "the table");
  const auto run = [&](const char* sql) {
    sqlite3_stmt* statement = nullptr;
    expect(!sqlite3_prepare_v2(database, sql, -1, &statement, nullptr), sql);
    int32_t rows = 0;
    for (; sqlite3_step(statement) == SQLITE_ROW; ++rows) keep(sqlite3_column_double(statement, 0));
    sqlite3_finalize(statement);
    return rows;
  };
  compare(
      "statistics", "by hand",
      [&] {
        char table[] = "t", *tables[] = {table};
        const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
        GX_STATS* stats = nullptr;
        Library::check(
            GX_table_calculate_stats64(connection, "number", kAll, &construct, 0, &stats));
        expect(stats->count == kCount && stats->distinct_values->num_values == kMost, "count");
        GX_table_free_stats64(stats);
      },
      [&] {
        run("SELECT count(number), min(number), avg(number), max(number) FROM t");
        // There is one row for each distinct number, so the number of rows is what to check.
        expect(run("SELECT number, count(*) FROM t GROUP BY 1 ORDER BY 2 DESC") == kMost, "count");
      });
  sqlite3_close(database);
  GX_connection_free(connection);
}
