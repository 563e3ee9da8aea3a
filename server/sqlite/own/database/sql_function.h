// Functions that the server adds to SQL.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_SQL_FUNCTION_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_SQL_FUNCTION_H_

#include <sqlite3.h>

#include <cstdint>
#include <new>

namespace kob::store {

using SqlFunction = void(sqlite3_context*, int, sqlite3_value**);

// SQLite calls a function in the middle of its own work, which is C and holds locks: no exception
// may pass through that.
template <SqlFunction* kFunction>
void call_guarded(sqlite3_context* context, int count, sqlite3_value** arguments) {
  try {
    kFunction(context, count, arguments);
  } catch (...) {
    sqlite3_result_error_nomem(context);
  }
}

// SQL never calls the function with another number of arguments. `user_data` is what it gets by
// sqlite3_user_data().
template <SqlFunction* kFunction>
void add_function(sqlite3* database, const char* name, uint8_t num_arguments, int flags,
                  void* user_data = nullptr, void (*free_user_data)(void*) = nullptr) {
  // Whoever did without it would take its absence for a mistake in SQL.
  if (sqlite3_create_function_v2(database, name, num_arguments, flags, user_data,
                                 call_guarded<kFunction>, nullptr, nullptr,
                                 free_user_data) == SQLITE_NOMEM)
    throw std::bad_alloc();
}

// The same for one that takes kLeast arguments or more.
template <SqlFunction* kFunction, int kLeast>
void add_function_of_many(sqlite3* database, const char* name, int flags) {
  const auto counted = [](sqlite3_context* context, int count, sqlite3_value** arguments) {
    if (count < kLeast) return sqlite3_result_error(context, "too few arguments", -1);
    call_guarded<kFunction>(context, count, arguments);
  };
  if (sqlite3_create_function(database, name, -1, flags, nullptr, counted, nullptr, nullptr) ==
      SQLITE_NOMEM)
    throw std::bad_alloc();
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_SQL_FUNCTION_H_
