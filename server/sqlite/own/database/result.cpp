/*
 * Runs a statement and hands out its rows one at a time, at first straight from SQLite. When a
 * statement that writes gives rows, or put_aside() is called from outside, the remaining rows are
 * copied into KeptRows and the statement ends at once; reading goes on from the copies. These fill
 * memory first, then a temporary database, and come back in the same order. How the statement
 * ended is held back until they are used up.
 */
#include "own/database/result.h"

#include <algorithm>
#include <utility>

namespace kob::store {
namespace {

std::u16string message_of(sqlite3* database) {
  const auto* text = static_cast<const char16_t*>(sqlite3_errmsg16(database));
  return text ? text : u"out of memory";
}

}  // namespace

// Measures the bytes between the values of neighbouring columns, in a row of four values of
// different types. If the gaps differ, or SQLite fails on the way, it gives 0, and RowOfCells asks
// SQLite for each cell.
ptrdiff_t RowOfCells::measure() {
  constexpr int kColumns = 4;
  sqlite3* database = nullptr;
  sqlite3_stmt* row = nullptr;
  ptrdiff_t distance = 0;
  if (!sqlite3_open(":memory:", &database) &&
      !sqlite3_prepare_v2(database, "SELECT 1, 'two', 3.0, NULL", -1, &row, nullptr) &&
      sqlite3_step(row) == SQLITE_ROW) {
    const auto place = [&](int i) {
      return reinterpret_cast<intptr_t>(sqlite3_column_value(row, i));
    };
    distance = place(1) - place(0);
    for (int i = 2; i < kColumns; ++i)
      if (place(i) - place(i - 1) != distance) distance = 0;
  }
  sqlite3_finalize(row);
  sqlite3_close(database);
  return distance;
}

// --- Kept rows
// ------------------------------------------------------------------------------------

int KeptRows::add(sqlite3_stmt* row, std::u16string* message) {
  if (!width_) width_ = static_cast<size_t>(sqlite3_column_count(row));
  int code = SQLITE_OK;
  // Once the file is open all later rows go there, so the order holds: of 1,500 rows with a few
  // bytes each, the first 1,000 lie in memory and 500 in the file.
  if (file_ || is_full()) {
    if (!file_) code = open_file();
    if (!code) code = add_to_file(row);
    if (code) *message = message_of(file_.get());
    return code;
  }
  for (size_t i = 0; i < width_; ++i) {
    sqlite3_value* cell = sqlite3_column_value(row, static_cast<int>(i));
    cells_.emplace_back(sqlite3_value_dup(cell));
    if (!cells_.back()) return SQLITE_NOMEM;
    bytes_ += sqlite3_value_bytes(cells_.back().get());
  }
  return SQLITE_OK;
}

int KeptRows::open_file() {
  sqlite3* made = nullptr;
  int code = sqlite3_open("", &made);
  file_.reset(made);
  std::string columns, values;
  for (size_t i = 0; i < width_; ++i) {
    columns += (i ? ", c" : "c") + std::to_string(i);
    values += i ? ", ?" : "?";
  }
  // Nobody needs the rows after a failure.
  const std::string sql = "PRAGMA journal_mode = OFF; CREATE TABLE kept (" + columns + "); BEGIN";
  // The transaction stays open: the rows are read back over this same connection, which sees them
  // without a commit.
  if (!code) code = sqlite3_exec(made, sql.c_str(), nullptr, nullptr, nullptr);
  sqlite3_stmt* write = nullptr;
  if (!code)
    code = sqlite3_prepare_v2(made, ("INSERT INTO kept VALUES (" + values + ")").c_str(), -1,
                              &write, nullptr);
  write_.reset(write);
  return code;
}

int KeptRows::add_to_file(sqlite3_stmt* row) {
  int code = SQLITE_OK;
  for (int i = 0; i < static_cast<int>(width_) && !code; ++i)
    code = sqlite3_bind_value(write_.get(), i + 1, sqlite3_column_value(row, i));
  // The code of the step can be dropped, as sqlite3_reset() returns its failure again and readies
  // the statement for the next row.
  if (!code) sqlite3_step(write_.get());
  return code ? code : sqlite3_reset(write_.get());
}

// place_ starts at the largest size_t, so the first call wraps it to 0. It stops at num_rows(),
// where is_in_memory() turns false and the file takes over: with 1,000 rows in memory, 999 is the
// last place there.
int KeptRows::next(std::u16string* message) {
  if (place_ + 1 <= num_rows()) ++place_;
  if (is_in_memory() || !file_) return is_in_memory() ? SQLITE_ROW : SQLITE_DONE;
  int code = SQLITE_OK;
  if (!read_) {
    sqlite3_stmt* read = nullptr;
    code = sqlite3_prepare_v2(file_.get(), "SELECT * FROM kept ORDER BY rowid", -1, &read, nullptr);
    read_.reset(read);
  }
  if (!code) code = sqlite3_step(read_.get());
  if (code != SQLITE_ROW && code != SQLITE_DONE) *message = message_of(file_.get());
  return code;
}

// --- Results
// --------------------------------------------------------------------------------------

void Result::close() {
  if (statement_.ok()) end(SQLITE_DONE, u"");
  kept_.reset();
  is_lost_ = is_of_other_tables_ = needs_other_words_ = false;
}

void Result::end(int code, std::u16string message) {
  code_ = code;
  message_ = std::move(message);
  // A statement that has ended must not hold back others that want its table.
  statement_.results().remove(this);
  statement_.reset();
}

void Result::end() {
  if (statement_.code() == SQLITE_DONE) return end(SQLITE_DONE, u"");
  // It is the result's now, to be told when its rows are wanted.
  Failure failure = statement_.results().take_failure();
  if (!failure) {
    sqlite3* database = sqlite3_db_handle(statement_.get());
    failure = {sqlite3_extended_errcode(database), message_of(database)};
  }
  end(failure.number, std::move(failure.message));
}

void Result::run(bool has_words, int turn) {
  close();
  bool has_row = false;
  if (has_words) {
    const Results::Beginning beginning(statement_.results(), statement_.get(), turn);
    has_row = statement_.step();
    needs_other_words_ = beginning.needs_other_words();
  } else {
    has_row = statement_.step();
  }
  const bool has_run = !needs_other_words_ && statement_.code() != SQLITE_SCHEMA;
  if (has_run) statement_.results().note_run(statement_.prepared());
  // SQLite counts how often it has prepared the statement anew by itself, as after a change of
  // tables. The 1 sets the count back to 0, so that one change isn't told twice.
  is_of_other_tables_ =
      !has_words && sqlite3_stmt_status(statement_.get(), SQLITE_STMTSTATUS_REPREPARE, 1) > 0;
  // From here on reads_any() is true for each result whose statement carries an older number,
  // whatever tables are asked for.
  if (is_of_other_tables_) ++statement_.results().schema;
  if (!has_row) return end();
  code_ = SQLITE_ROW;
  is_within_transaction_ = !sqlite3_get_autocommit(sqlite3_db_handle(statement_.get()));
  statement_.results().add(this);
  // One that writes and tells of it is done only after its last row, and no commit comes before.
  if (!sqlite3_stmt_readonly(statement_.get())) put_aside();
}

void Result::step() {
  if (is_lost_) return end(SQLITE_ABORT, u"the transaction in which the rows were read is gone");
  if (!kept_) {
    if (!statement_.next()) end();
    return;
  }
  code_ = kept_->next(&message_);
  if (code_ == SQLITE_ROW) return;
  // Behind the last copy comes the statement's own end, which may be a failure: the reader gets
  // the good rows first, then the code and text that put_aside() stored.
  if (code_ == SQLITE_DONE) {
    code_ = last_code_;
    message_ = std::move(last_message_);
  }
  kept_.reset();
}

bool Result::reads_any(const std::vector<std::string>& tables) const {
  const Prepared& statement = statement_.prepared();
  return statement.schema != statement_.results().schema ||
         std::ranges::any_of(tables, [&](const std::string& table) {
           // SQLite tells a table of which no column is read as the text has it.
           return std::ranges::any_of(statement.reads, [&](const std::string& read) {
             return is_same_word(read, std::string_view(table));
           });
         });
}

// The row at which the statement stands is added before any step, and the closing step() moves to
// its copy, so a reader in the middle stays at the same row.
void Result::put_aside() {
  if (is_lost_) return step();
  auto kept = std::make_unique<KeptRows>();
  std::u16string message;
  int failure = SQLITE_OK;
  do {
    failure = kept->add(statement_.get(), &message);
  } while (!failure && statement_.step());
  if (failure) {
    end(failure, message);  // a row that can't be kept must never pass for the end
  } else {
    end();
  }
  last_code_ = code_;
  last_message_ = std::move(message_);
  kept_ = std::move(kept);
  step();
}

// Only rows whose first step found autocommit off are lost with the transaction. The next step()
// then fails, even if they have been put aside.
void Result::lose() {
  is_lost_ = is_within_transaction_;
}

}  // namespace kob::store
