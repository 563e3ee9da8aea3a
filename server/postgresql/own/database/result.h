// The rows that a statement gives, as they were when it was run, whatever is written while they are
// read.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_H_

#include <functional>
#include <string>
#include <utility>

#include "own/database/statement.h"

namespace kob::store {

class Result {
 public:
  // The result of a statement that is the caller's, and stays while rows are read.
  explicit Result(Statement& statement) : statement_(statement) {}
  ~Result() { close(); }
  Result(const Result&) = delete;

  // Rows that don't pass are left out, from the next run on.
  void test_rows(std::function<bool(const Statement&)> passes) { passes_ = std::move(passes); }

  // Runs the statement to its first row.
  void run() {
    close();
    take(statement_.step());
  }
  // To the next row.
  void step() { take(statement_.next()); }
  void close() {
    statement_.reset();
    is_at_row_ = false;
    failure_ = {};
  }

  // Have tables changed since the statement was prepared? Its columns are others then.
  bool is_of_other_tables() const {
    return statement_.ok() && statement_.prepared().has_others_columns;
  }

  bool is_at_row() const { return is_at_row_; }
  // Why there is none.
  bool has_failed() const { return static_cast<bool>(failure_); }
  int code() const { return failure_.number; }
  const std::u16string& message() const { return failure_.message; }
  Cell cell(int column) const { return statement_.cell(column); }
  // What lies beside the shape of a column, see shape_extras.h.
  std::string_view extras(int column) const { return statement_.extras(column); }

 private:
  void take(bool has_row) {
    while (has_row && passes_ && !passes_(statement_)) has_row = statement_.next();
    is_at_row_ = has_row;
    // It is the result's now, to be told when its rows are wanted.
    if (!has_row && !statement_.is_done()) failure_ = statement_.take_failure();
  }

  Statement& statement_;
  std::function<bool(const Statement&)> passes_;
  bool is_at_row_ = false;
  Failure failure_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_H_
