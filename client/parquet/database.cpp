#include "client/parquet/database.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <mutex>

#include "base/geometry/tq.h"
#include "kob/status.h"

namespace kob::parquet {
namespace {

// Where rows go that the memory can't hold: a folder of this process, which nobody else can read,
// until it ends. Without one they must fit.
//
// A process that is killed leaves its folder behind, but not the lock on it: the next one removes
// it.
class Overflow {
 public:
  Overflow() {
    std::error_code error;
    std::filesystem::path parent = std::filesystem::temp_directory_path(error);
    if (error) parent = "/tmp";
    clear_left(parent);
    path_ = parent / (std::string(kBeginning) + "XXXXXX");
    if (!mkdtemp(path_.data())) path_.clear();
    if (!path_.empty()) lock(path_, LOCK_EX, &lock_);  // others have it for a moment at most
  }
  ~Overflow() {
    std::error_code ignored;
    if (!path_.empty() && getpid() == owner_) std::filesystem::remove_all(path_, ignored);
    if (lock_ >= 0) close(lock_);
  }
  Overflow(const Overflow&) = delete;
  // Each instance has a part of its own, for their files have the same names.
  std::string next_part() { return path_.empty() ? path_ : path_ + "/" + std::to_string(++parts_); }

 private:
  static constexpr std::string_view kBeginning = "kob-parquet-";

  static bool lock(const std::string& folder, int how, int* lock) {
    *lock = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    return *lock >= 0 && flock(*lock, how) == 0;
  }
  // A new folder has no lock for a moment.
  static bool is_left(int folder) {
    constexpr time_t kMoment = 60;
    struct stat facts {};
    return fstat(folder, &facts) == 0 && facts.st_uid == geteuid() &&
           facts.st_mtime + kMoment < time(nullptr);
  }
  static void clear_left(const std::filesystem::path& parent) {
    std::error_code error, ignored;
    std::filesystem::directory_iterator entry(parent, error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
      const std::filesystem::path& path = entry->path();
      int folder = -1;
      if (!path.filename().native().starts_with(kBeginning)) continue;
      if (lock(path, LOCK_EX | LOCK_NB, &folder) && is_left(folder))
        std::filesystem::remove_all(path, ignored);
      if (folder >= 0) close(folder);
    }
  }

  std::string path_;
  int lock_ = -1;
  std::atomic<int> parts_ = 0;
  const pid_t owner_ = getpid();  // a fork ends, too
};

// Nothing may be fetched or run because of the name of a file, such as "http://...".
duckdb_database open_database() {
  duckdb_config config = nullptr;
  duckdb_database database = nullptr;
  if (duckdb_create_config(&config) == DuckDBError) return nullptr;
  for (const char* name :
       {"autoinstall_known_extensions", "autoload_known_extensions", "allow_community_extensions"})
    duckdb_set_config(config, name, "false");
  duckdb_set_config(config, "preserve_insertion_order", "true");
  // The cache takes a file for the one before when name, size and second of its change are the
  // same.
  duckdb_set_config(config, "enable_external_file_cache", "false");
  // Each thread holds a whole row group, and one alone takes the rows.
  duckdb_set_config(config, "threads", "2");
  static Overflow overflow;
  duckdb_set_config(config, "temp_directory", overflow.next_part().c_str());
  char* error = nullptr;
  if (duckdb_open_ext(nullptr, &database, config, &error) == DuckDBError)
    std::fprintf(stderr, "Parquet files can't be used: %s\n", error ? error : "");
  duckdb_free(error);
  duckdb_destroy_config(&config);
  return database;
}

// Shapes come as bytes: one damaged shape must not end a query, and shape_facts.cpp knows more
// versions of what files say of them.
duckdb_database open_for_files() {
  duckdb_database database = open_database();
  duckdb_connection first = nullptr;
  if (!database || duckdb_connect(database, &first) == DuckDBError) return nullptr;
  duckdb_result none{};
  duckdb_query(first, "SET GLOBAL enable_geoparquet_conversion=false", &none);
  duckdb_destroy_result(&none);
  duckdb_disconnect(&first);
  return database;
}

bool works(duckdb_connection connection) {
  duckdb_result one{};
  const bool done = duckdb_query(connection, "SELECT 1", &one) != DuckDBError;
  duckdb_destroy_result(&one);
  return done;
}

// An instance takes some 0.1 s to make, so files share it. But at an error within DuckDB, which an
// odd file is enough for, it refuses everything from then on: then whoever comes next gets another
// one. The old one ends with the last connection to it.
class Instance {
 public:
  duckdb_connection connect() {
    const std::lock_guard lock(mutex_);
    for (const bool is_new : {false, true}) {
      if (is_new && database_) duckdb_close(&database_);
      if (!database_) database_ = open_for_files();
      duckdb_connection made = nullptr;
      if (database_ && duckdb_connect(database_, &made) != DuckDBError && works(made)) return made;
      if (made) duckdb_disconnect(&made);
    }
    return nullptr;
  }

 private:
  std::mutex mutex_;
  duckdb_database database_ = nullptr;  // never closed at the end: files may be open until then
};

// The rows of a file that is being written lie in its instance, and must not end with what is read.
Instance& instance_for(Use use) {
  static Instance reading, writing;
  return use == Use::kReading ? reading : writing;
}

// For conditions, of which it is the end. Below the first line DuckDB shows our own SQL.
bool fail(const char* reason) {
  const std::string_view text = reason ? reason : "";
  TqsSetReason(GXE_FAILED, std::string(text.substr(0, text.find('\n'))).c_str());
  return false;
}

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

// What would be a wildcard is written as a set with one character.
std::string source_literal(const std::string& path) {
  std::string pattern;
  for (const char c : path)
    pattern += c == '[' || c == '*' || c == '?' ? std::string{'[', c, ']'} : std::string{c};
  return target_literal(pattern);
}
// "~" and a protocol mean something only at the beginning.
std::string target_literal(const std::string& path) {
  return literal(path.starts_with('/') ? path : "./" + path);
}
std::string rows_of(const std::string& path) {
  return "read_parquet(" + source_literal(path) + ", hive_partitioning=false)";
}

// --- Results ---

Result::~Result() {
  if (chunk_) duckdb_destroy_data_chunk(&chunk_);
  if (is_open_) duckdb_destroy_result(&result_);
  if (statement_) duckdb_destroy_prepare(&statement_);
}

bool Result::next_chunk() {
  if (chunk_) duckdb_destroy_data_chunk(&chunk_);
  rows_ = row_ = 0;
  if (!is_open_) return false;
  chunk_ = duckdb_fetch_chunk(result_);
  rows_ = chunk_ ? duckdb_data_chunk_get_size(chunk_) : 0;
  if (!rows_) {
    const char* error = duckdb_result_error(&result_);
    failed_ = error && *error;
    if (failed_) fail(error);
    return false;
  }
  columns_.clear();
  for (idx_t i = 0; i < duckdb_data_chunk_get_column_count(chunk_); ++i) {
    const duckdb_vector column = duckdb_data_chunk_get_vector(chunk_, i);
    columns_.push_back({duckdb_vector_get_data(column), duckdb_vector_get_validity(column)});
  }
  return true;
}

// --- Connections ---

Connection::Connection(Use use) : connection_(instance_for(use).connect()) {}
Connection::~Connection() {
  if (connection_) duckdb_disconnect(&connection_);
}

bool Connection::run(const std::string& sql) {
  duckdb_result result{};
  const bool done = duckdb_query(connection_, sql.c_str(), &result) != DuckDBError ||
                    fail(duckdb_result_error(&result));
  duckdb_destroy_result(&result);
  return done;
}

bool Connection::query(const std::string& sql, Result* result) {
  duckdb_pending_result pending = nullptr;
  bool done = duckdb_prepare(connection_, sql.c_str(), &result->statement_) != DuckDBError ||
              fail(duckdb_prepare_error(result->statement_));
  if (done)
    done = duckdb_pending_prepared_streaming(result->statement_, &pending) != DuckDBError ||
           fail(duckdb_pending_error(pending));
  if (done) {
    result->is_open_ = true;
    done = duckdb_execute_pending(pending, &result->result_) != DuckDBError ||
           fail(duckdb_result_error(&result->result_));
  }
  if (pending) duckdb_destroy_pending(&pending);
  return done;
}

}  // namespace kob::parquet
