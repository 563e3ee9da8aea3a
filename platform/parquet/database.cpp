/*
 * Opens an in-memory DuckDB on first use, runs SQL on connections to it and walks through streamed
 * results row by row. Connection::query() prepares and starts a statement inside a Result;
 * Result::next() then fetches chunk after chunk, and the accessors read the present row of the
 * present chunk. So next() must have returned true before a value is read. Names, texts and paths
 * get their SQL form from the quoting functions here.
 */
#include "platform/parquet/database.h"

#include <cstdio>
#include <filesystem>

namespace kob::parquet {
namespace {

// Nothing may be fetched or run because of the name of a file, such as "http://...".
duckdb_database open_database() {
  duckdb_config config = nullptr;
  duckdb_database database = nullptr;
  if (duckdb_create_config(&config) == DuckDBError) return nullptr;
  for (const char* name :
       {"autoinstall_known_extensions", "autoload_known_extensions", "allow_community_extensions"})
    duckdb_set_config(config, name, "false");
  duckdb_set_config(config, "preserve_insertion_order", "true");
  // Rows that are written wait here until their file is closed; beyond this they go to the disk.
  duckdb_set_config(config, "memory_limit", "1GB");
  duckdb_set_config(config, "temp_directory", std::filesystem::temp_directory_path().c_str());
  char* error = nullptr;
  if (duckdb_open_ext(nullptr, &database, config, &error) == DuckDBError)
    std::fprintf(stderr, "Parquet files can't be used: %s\n", error ? error : "");
  duckdb_free(error);
  duckdb_destroy_config(&config);
  return database;
}

duckdb_database database() {
  // A failed opening stays as null too and isn't tried again.
  static duckdb_database of_process = open_database();  // files may be open until the end
  return of_process;
}

// A quote within the text is written twice, so it's becomes 'it''s'.
std::string doubled(std::string_view text, char quote) {
  std::string result(1, quote);
  for (const char c : text) result.append(c == quote ? 2 : 1, c);
  return result + quote;
}

}  // namespace

std::string quoted(std::string_view name) {
  return doubled(name, '"');
}
std::string literal(std::string_view text) {
  return doubled(text, '\'');
}

std::string read_parquet(const std::string& path) {
  std::string pattern;
  for (const char c : path)
    pattern += c == '[' || c == '*' || c == '?' ? std::string{'[', c, ']'} : std::string{c};
  return "read_parquet(" + literal(pattern) + ", hive_partitioning=false)";
}

// --- Results ---

Result::~Result() {
  if (chunk_) duckdb_destroy_data_chunk(&chunk_);
  if (is_open_) duckdb_destroy_result(&result_);
  if (statement_) duckdb_destroy_prepare(&statement_);
}

bool Result::next() {
  // Both counters start at 0, so the first call goes on to fetch a chunk.
  if (++row_ < rows_) return true;
  if (chunk_) duckdb_destroy_data_chunk(&chunk_);
  rows_ = row_ = 0;
  if (!is_open_) return false;
  chunk_ = duckdb_fetch_chunk(result_);
  rows_ = chunk_ ? duckdb_data_chunk_get_size(chunk_) : 0;
  // A streamed query can still fail while it runs. Then no rows come, and only the error text
  // tells this from the end.
  const char* error = rows_ ? nullptr : duckdb_result_error(&result_);
  failed_ = error && *error;
  if (failed_) std::fprintf(stderr, "%s\n", error);
  return rows_ > 0;
}

bool Result::is_null(size_t column) const {
  // DuckDB may give no mask when a vector has no nulls.
  uint64_t* validity = duckdb_vector_get_validity(vector(column));
  return validity && !duckdb_validity_row_is_valid(validity, row_);
}

std::string_view Result::bytes(size_t column) const {
  // Short texts lie inside the duckdb_string_t itself, so the view must point into the chunk and
  // not into a copy. It holds until the chunk is freed.
  auto* text = static_cast<duckdb_string_t*>(duckdb_vector_get_data(vector(column))) + row_;
  return {duckdb_string_t_data(text), duckdb_string_t_length(*text)};
}

// --- Connections ---

Connection::Connection() {
  if (database() && duckdb_connect(database(), &connection_) == DuckDBError) connection_ = nullptr;
}
Connection::~Connection() {
  if (connection_) duckdb_disconnect(&connection_);
}

bool Connection::run(const std::string& sql) {
  duckdb_result result{};
  const bool done = duckdb_query(connection_, sql.c_str(), &result) != DuckDBError;
  // The error text belongs to the result, so it is printed before that is destroyed.
  if (!done) std::fprintf(stderr, "%s\n", duckdb_result_error(&result));
  duckdb_destroy_result(&result);
  return done;
}

bool Connection::query(const std::string& sql, Result* result) {
  duckdb_pending_result pending = nullptr;
  bool done = duckdb_prepare(connection_, sql.c_str(), &result->statement_) != DuckDBError &&
              duckdb_pending_prepared_streaming(result->statement_, &pending) != DuckDBError;
  if (done) {
    done = duckdb_execute_pending(pending, &result->result_) != DuckDBError;
    // Set after a failed execution too, as the result must be destroyed either way.
    result->is_open_ = true;
  } else if (const char* error = duckdb_prepare_error(result->statement_)) {
    std::fprintf(stderr, "%s\n", error);
  }
  if (pending) duckdb_destroy_pending(&pending);
  return done;
}

}  // namespace kob::parquet
