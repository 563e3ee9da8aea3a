// SQLite for the whole process, with the libraries that it loads, of which one statement can fail:
// for one source of a test program.
//
//   statements::fails_at = 7;  // the seventh that is prepared or run; 0: none
//   statements::how = ...
//   statements::is_within_call = true;
#ifndef KOB_TESTS_SUPPORT_FAILING_STATEMENTS_H_
#define KOB_TESTS_SUPPORT_FAILING_STATEMENTS_H_

#include <dlfcn.h>
#include <sqlite3.h>

#include <atomic>
#include <string_view>

namespace kob::test::statements {

enum class How {
  kRefused,  // is not prepared, or not run, as without memory
  kStopped,  // in the middle of its work, with which SQLite undoes the transaction that has written
};
inline How how = How::kRefused;
inline std::atomic<bool> is_within_call = false;
inline std::atomic<long> count = 0;
inline long fails_at = 0;

// What SQLite runs for itself, as for a table that it keeps for an R-tree, is a part of its
// statement.
inline bool is_sqlite(const void* caller) {
  static const dl_find_object library = [] {
    dl_find_object found{};
    _dl_find_object(dlsym(RTLD_NEXT, "sqlite3_step"), &found);
    return found;
  }();
  return caller >= library.dlfo_map_start && caller < library.dlfo_map_end;
}
inline bool fails_now(const void* caller) {
  return is_within_call && !is_sqlite(caller) && ++count == fails_at;
}
// COMMIT and its like are done before they could be stopped.
inline bool can_be_stopped(const char* sql) {
  return sql && std::string_view("SIUDCAW").find(*sql) != std::string_view::npos &&
         !std::string_view(sql).starts_with("SAVEPOINT") &&
         !std::string_view(sql).starts_with("COMMIT");
}

template <class Function>
Function* next(Function*, const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace kob::test::statements

extern "C" {
__attribute__((visibility("default"))) int sqlite3_step(sqlite3_stmt* statement) {
  using namespace kob::test::statements;
  static auto* const step = next(sqlite3_step, "sqlite3_step");
  if (sqlite3_stmt_busy(statement) || !fails_now(__builtin_return_address(0)))
    return step(statement);
  if (how == How::kRefused || !can_be_stopped(sqlite3_sql(statement))) return SQLITE_NOMEM;
  sqlite3* const database = sqlite3_db_handle(statement);
  sqlite3_progress_handler(
      database, 1, [](void*) { return 1; }, nullptr);
  const int code = step(statement);
  sqlite3_progress_handler(database, 0, nullptr, nullptr);
  return code;
}
__attribute__((visibility("default"))) int sqlite3_prepare_v3(sqlite3* database, const char* sql,
                                                              int length, unsigned flags,
                                                              sqlite3_stmt** statement,
                                                              const char** rest) {
  using namespace kob::test::statements;
  static auto* const prepare = next(sqlite3_prepare_v3, "sqlite3_prepare_v3");
  if (!fails_now(__builtin_return_address(0)))
    return prepare(database, sql, length, flags, statement, rest);
  *statement = nullptr;
  return SQLITE_NOMEM;
}
}

#endif  // KOB_TESTS_SUPPORT_FAILING_STATEMENTS_H_
