// The rows that a statement gives, as they were when it was run, whatever is written while they are
// read.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_H_

#include <functional>
#include <string>
#include <utility>

#include "base/feature/sqlite_blob.h"
#include "own/database/statement.h"

namespace kob::store {

// What a test has read of the present row, for whoever sends it: to read a shape takes longer than
// all else that is done for a row.
struct ReadShape {
  const char* value = nullptr;            // from which it was read
  const GX_COORDREF* coordref = nullptr;  // ... by this reference
  StoredFeature feature{};                // lasts until the next row is tested
};

class Result {
 public:
  // The result of a statement that is the caller's, and stays while rows are read.
  explicit Result(Statement& statement) : statement_(statement) {}
  ~Result() { close(); }
  Result(const Result&) = delete;

  // Rows that don't pass are left out, from the next run on. One that can't be tested ends the
  // result with a failure.
  using Test = std::function<bool(const Statement&, ReadShape*, Failure*)>;
  void test_rows(Test passes) { passes_ = std::move(passes); }
  // Null when nobody has read this value of the present row by this reference.
  const StoredFeature* read_shape(std::string_view value, const GX_COORDREF& coordref) const {
    const bool is_read = read_.value == value.data() && read_.coordref == &coordref;
    return is_read ? &read_.feature : nullptr;
  }

  // Runs the statement to its first row.
  void run(bool /* has_words */, int /* turn */) {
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

  static constexpr bool needs_other_words() { return false; }

  bool is_at_row() const { return is_at_row_; }
  // Why there is none.
  bool has_failed() const { return static_cast<bool>(failure_); }
  int code() const { return failure_.number; }
  const std::u16string& message() const { return failure_.message; }
  Cell cell(int column) const { return statement_.cell(column); }
  // All cells of the row: row()[column].
  const Result& row() const { return *this; }
  Cell operator[](int column) const { return cell(column); }
  // What lies beside the shape of a column, see shape_extras.h.
  std::string_view extras(int column) const { return statement_.extras(column); }

 private:
  bool passes() {
    read_.coordref = nullptr;
    return !passes_ || passes_(statement_, &read_, &failure_);
  }
  void take(bool has_row) {
    while (has_row && !passes() && !failure_) has_row = statement_.next();
    if (failure_) statement_.reset();
    is_at_row_ = has_row && !failure_;
    // It is the result's now, to be told when its rows are wanted.
    if (!has_row && !statement_.is_done()) failure_ = statement_.take_failure();
  }

  Statement& statement_;
  Test passes_;
  ReadShape read_;
  bool is_at_row_ = false;
  Failure failure_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_RESULT_H_
