// DuckDB, which reads and writes Parquet, as the plug-in uses it. One database for the process, and
// a connection for each open file.
#ifndef KOB_PLATFORM_PARQUET_DATABASE_H_
#define KOB_PLATFORM_PARQUET_DATABASE_H_

#include <duckdb.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace kob::parquet {

// Rows come in chunks, and memory stays flat however many there are.
class Result {
 public:
  Result() = default;
  ~Result();
  Result(const Result&) = delete;

  // False at the end, and after a failure, which failed() tells.
  bool next();
  bool failed() const { return failed_; }
  bool is_null(size_t column) const;
  // A value of the present row. The type must be that of the column.
  template <class T>
  const T& value(size_t column) const {
    return static_cast<const T*>(duckdb_vector_get_data(vector(column)))[row_];
  }
  // A text or a blob.
  std::string_view bytes(size_t column) const;

 private:
  friend class Connection;
  duckdb_vector vector(size_t column) const { return duckdb_data_chunk_get_vector(chunk_, column); }

  duckdb_prepared_statement statement_ = nullptr;
  duckdb_result result_{};
  bool is_open_ = false, failed_ = false;
  duckdb_data_chunk chunk_ = nullptr;
  idx_t row_ = 0, rows_ = 0;
};

class Connection {
 public:
  Connection();
  ~Connection();
  Connection(const Connection&) = delete;

  bool ok() const { return connection_; }
  duckdb_connection get() const { return connection_; }
  bool run(const std::string& sql);
  bool query(const std::string& sql, Result* result);

 private:
  duckdb_connection connection_ = nullptr;
};

// A name, and a text, as SQL takes them.
std::string quoted(std::string_view name);
std::string literal(std::string_view text);
// The function that reads a file. Its name is a pattern to DuckDB, so what would be a wildcard is
// written as a set with one character.
std::string read_parquet(const std::string& path);

}  // namespace kob::parquet

#endif  // KOB_PLATFORM_PARQUET_DATABASE_H_
