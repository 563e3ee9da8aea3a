// The rows that a statement gives, as they were when it was run, whatever is written while they are
// read.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_RESULT_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_RESULT_H_

#include <memory>
#include <string>
#include <vector>

#include "own/database/statement.h"

namespace kob::store {

// Copies of rows. The first ones lie in memory, all others in a database of their own: a temporary
// file, which no rollback touches.
class KeptRows {
 public:
  // In memory are so many at most, and their values have so many bytes, but for the last row.
  static constexpr size_t kMostRows = 1000, kMostBytes = 1 << 20;

  // Adds the row at which a statement is. 0, or SQLite's code, with a text for people.
  int add(sqlite3_stmt* row, std::u16string* message);
  bool is_full() const { return num_rows() >= kMostRows || bytes_ >= kMostBytes; }
  // To the first one, or the next. SQLITE_ROW, SQLITE_DONE or the code of a failure.
  int next(std::u16string* message);
  sqlite3_value* cell(int column) const {
    return is_in_memory() ? cells_[place_ * width_ + column].get()
                          : sqlite3_column_value(read_.get(), column);
  }

 private:
  struct Free {
    void operator()(sqlite3_value* value) const { sqlite3_value_free(value); }
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
    void operator()(sqlite3* database) const { sqlite3_close(database); }
  };
  size_t num_rows() const { return width_ ? cells_.size() / width_ : 0; }  // in memory
  bool is_in_memory() const { return place_ < num_rows(); }
  int open_file();
  int add_to_file(sqlite3_stmt* row);

  size_t width_ = 0, bytes_ = 0;
  size_t place_ = static_cast<size_t>(-1);  // before the first
  std::vector<std::unique_ptr<sqlite3_value, Free>> cells_;
  std::unique_ptr<sqlite3, Free> file_;
  std::unique_ptr<sqlite3_stmt, Free> write_, read_;
};

// The cells of one row, for who reads all of them by the million. SQLite has the values of a row
// side by side, and to ask it for each takes longer than to read it. That is no promise of
// SQLite's: so the process looks once whether it is so.
class RowOfCells {
 public:
  explicit RowOfCells(const KeptRows& row) : kept_(&row) {}
  explicit RowOfCells(sqlite3_stmt* row)
      : row_(row),
        first_(reinterpret_cast<const char*>(sqlite3_column_value(row, 0))),
        distance_(distance_of_values()) {}
  Cell operator[](int column) const {
    if (kept_) return kept_->cell(column);
    if (!distance_) return sqlite3_column_value(row_, column);
    return reinterpret_cast<sqlite3_value*>(const_cast<char*>(first_ + column * distance_));
  }

 private:
  static ptrdiff_t distance_of_values() {
    static const ptrdiff_t distance = measure();
    return distance;
  }
  static ptrdiff_t measure();  // 0 where they lie otherwise

  const KeptRows* kept_ = nullptr;
  sqlite3_stmt* row_ = nullptr;
  const char* first_ = nullptr;
  ptrdiff_t distance_ = 0;
};

class Result {
 public:
  // The result of a statement that is the caller's, and stays while rows are read.
  explicit Result(Statement& statement) : statement_(statement) {}
  ~Result() { close(); }
  Result(const Result&) = delete;

  // Runs the statement to its first row. `has_words`: those depend on tables. `turn`: how often it
  // has needed others.
  void run(bool has_words, int turn);
  // To the next row.
  void step();
  void close();

  // Have tables changed since the statement was prepared? Its columns may be others then.
  bool is_of_other_tables() const { return is_of_other_tables_; }
  // The same for a text of the client's: it has done nothing, and may need other words (see
  // Database::has_outdated_words). Where these are right it is run again as it is.
  bool needs_other_words() const { return needs_other_words_; }

  bool is_at_row() const { return code_ == SQLITE_ROW; }
  // Why there is none. A failure has SQLite's text, which the database itself forgets.
  bool has_failed() const { return code_ != SQLITE_ROW && code_ != SQLITE_DONE; }
  int code() const { return code_; }
  const std::u16string& message() const { return message_; }
  Cell cell(int column) const {
    return kept_ ? kept_->cell(column) : sqlite3_column_value(statement_.get(), column);
  }
  RowOfCells row() const { return kept_ ? RowOfCells(*kept_) : RowOfCells(statement_.get()); }

  // For Results:
  bool reads_any(const std::vector<std::string>& tables) const;
  void put_aside();
  void lose();

 private:
  void end();
  void end(int code, std::u16string message);

  Statement& statement_;
  int code_ = SQLITE_DONE;
  std::u16string message_;
  std::unique_ptr<KeptRows> kept_;
  int last_code_ = SQLITE_DONE;  // behind the kept rows
  std::u16string last_message_;
  bool is_within_transaction_ = false, is_lost_ = false;
  bool is_of_other_tables_ = false, needs_other_words_ = false;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_RESULT_H_
