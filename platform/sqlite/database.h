// SQLite as the server uses it: one handle for each session.
#ifndef KOB_PLATFORM_SQLITE_DATABASE_H_
#define KOB_PLATFORM_SQLITE_DATABASE_H_

#include <sqlite3.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace kob::sqlite {

// A statement of SQL, with its values bound by their place, counted from 1.
class Statement {
 public:
  Statement() = default;
  Statement(sqlite3* database, std::string_view sql);

  bool ok() const { return statement_ != nullptr; }
  sqlite3_stmt* get() const { return statement_.get(); }

  Statement& bind(int place, int64_t value) {
    sqlite3_bind_int64(get(), place, value);
    return *this;
  }
  Statement& bind(int place, double value) {
    sqlite3_bind_double(get(), place, value);
    return *this;
  }
  Statement& bind(int place, std::u16string_view text) {
    sqlite3_bind_text16(get(), place, text.data(), static_cast<int>(2 * text.size()),
                        SQLITE_TRANSIENT);
    return *this;
  }
  Statement& bind(int place, std::string_view text) {
    sqlite3_bind_text(get(), place, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
    return *this;
  }

  // True while there is a row. SQLite's own code tells an end from a failure.
  bool step() { return (code_ = sqlite3_step(get())) == SQLITE_ROW; }
  int code() const { return code_; }
  bool run() {
    while (step()) {
    }
    return code_ == SQLITE_DONE;
  }
  void reset() { sqlite3_reset(get()); }

  int64_t number(int column) const { return sqlite3_column_int64(get(), column); }
  double real(int column) const { return sqlite3_column_double(get(), column); }
  std::u16string text(int column) const;
  bool is_null(int column) const { return sqlite3_column_type(get(), column) == SQLITE_NULL; }

 private:
  struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
  };
  std::unique_ptr<sqlite3_stmt, Finalize> statement_;
  int code_ = SQLITE_ERROR;
};

class Database {
 public:
  ~Database();
  // Opens the file, or makes it. False with an error that number() and message() tell.
  bool open(const std::string& path);
  sqlite3* get() const { return database_; }

  bool run(const char* sql);
  Statement prepare(std::string_view sql) { return {database_, sql}; }
  int number() const { return database_ ? sqlite3_extended_errcode(database_) : SQLITE_NOMEM; }
  std::u16string message() const;
  bool in_transaction() const { return !sqlite3_get_autocommit(database_); }
  bool is_read_only() const { return sqlite3_db_readonly(database_, "main") == 1; }

 private:
  sqlite3* database_ = nullptr;
};

// A name as SQL takes it, whatever characters it holds.
std::string quoted(std::u16string_view name);
std::string to_utf8(std::u16string_view text);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_DATABASE_H_
