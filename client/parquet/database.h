// DuckDB, which reads and writes Parquet, as the plug-in uses it: one database for all files that
// are read and one for those that are written, and a connection for each open file. What fails
// leaves its text as the thread's reason for GXE_FAILED.
#ifndef KOB_CLIENT_PARQUET_DATABASE_H_
#define KOB_CLIENT_PARQUET_DATABASE_H_

#include <string>
#include <string_view>
#include <vector>

#include "client/parquet/duckdb.h"

namespace kob::parquet {

// Rows come in chunks, and memory stays flat however many there are.
class Result {
 public:
  Result() = default;
  ~Result();
  Result(const Result&) = delete;

  // False at the end, and after a failure, which failed() tells.
  bool next() { return ++row_ < rows_ || next_chunk(); }
  bool failed() const { return failed_; }
  bool is_null(size_t column) const {
    const uint64_t* valid = columns_[column].valid;
    return valid && !(valid[row_ / 64] >> row_ % 64 & 1);
  }
  // A value of the present row. The type must be that of the column.
  template <class T>
  const T& value(size_t column) const {
    return static_cast<const T*>(columns_[column].values)[row_];
  }
  // A text or a blob.
  std::string_view bytes(size_t column) const {
    const auto& text = value<duckdb_string_t>(column);
    return {text.length <= kInPlace ? text.start : text.rest, text.length};
  }

 private:
  friend class Connection;
  static constexpr uint32_t kInPlace = 12;
  struct Column {
    const void* values;
    const uint64_t* valid;  // a bit for each row; null when all are there
  };
  bool next_chunk();

  duckdb_prepared_statement statement_ = nullptr;
  duckdb_result result_{};
  bool is_open_ = false, failed_ = false;
  duckdb_data_chunk chunk_ = nullptr;
  std::vector<Column> columns_;
  idx_t row_ = 0, rows_ = 0;
};

enum class Use { kReading, kWriting };

class Connection {
 public:
  explicit Connection(Use use);
  ~Connection();
  Connection(const Connection&) = delete;

  bool ok() const { return connection_; }
  duckdb_connection get() const { return connection_; }
  bool run(const std::string& sql);
  bool query(const std::string& sql, Result* result);
  // A question with one row. False when it fails or there is none.
  bool ask(const std::string& sql, Result* row) { return query(sql, row) && row->next(); }

 private:
  duckdb_connection connection_ = nullptr;
};

// A name, and a text, as SQL takes them.
std::string quoted(std::string_view name);
std::string literal(std::string_view text);
// The file with exactly this path, for the functions that read files: they take patterns. And for
// COPY, which writes one.
std::string source_literal(const std::string& path);
std::string target_literal(const std::string& path);
std::string rows_of(const std::string& path);  // behind FROM

}  // namespace kob::parquet

#endif  // KOB_CLIENT_PARQUET_DATABASE_H_
