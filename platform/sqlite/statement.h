// A statement of SQL, and those that rest until they are needed again.
#ifndef KOB_PLATFORM_SQLITE_STATEMENT_H_
#define KOB_PLATFORM_SQLITE_STATEMENT_H_

#include <sqlite3.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace kob::sqlite {

// Statements that nobody uses now, for the next who asks with the same text: to prepare one takes
// longer than most of them run.
class StatementCache {
 public:
  ~StatementCache() { clear(); }
  // Null when there is none.
  sqlite3_stmt* take(std::string_view sql);
  void give_back(sqlite3_stmt* statement);
  void clear();

 private:
  static constexpr size_t kMost = 40;
  std::vector<sqlite3_stmt*> statements_;  // the one that rests longest is the first
};

struct GiveBack {
  StatementCache* cache = nullptr;
  void operator()(sqlite3_stmt* statement) const { cache->give_back(statement); }
};

// A statement of SQL, with its values bound by their place, counted from 1.
class Statement {
 public:
  Statement() = default;
  Statement(sqlite3* database, StatementCache* cache, std::string_view sql);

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
  std::unique_ptr<sqlite3_stmt, GiveBack> statement_;
  int code_ = SQLITE_ERROR;
};

// A name as SQL takes it, whatever characters it holds.
std::string quoted(std::u16string_view name);
std::string to_utf8(std::u16string_view text);
// SQL does not tell upper from lower case.
bool is_same_name(std::u16string_view a, std::u16string_view b);
std::u16string from_utf8(std::string_view text);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_STATEMENT_H_
