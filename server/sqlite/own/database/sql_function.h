// Functions that the server adds to SQL.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_SQL_FUNCTION_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_SQL_FUNCTION_H_

#include <sqlite3.h>

#include <new>

namespace kob::store {

// `user_data` is what the function gets by sqlite3_user_data().
//
// SQLite calls a function in the middle of its own work, which is C and holds locks: no exception
// may pass through that.
template <void (*kFunction)(sqlite3_context*, int, sqlite3_value**)>
void add_function(sqlite3* database, const char* name, int num_arguments, int flags,
                  void* user_data = nullptr, void (*free_user_data)(void*) = nullptr) {
  const auto guarded = [](sqlite3_context* context, int count, sqlite3_value** arguments) {
    try {
      kFunction(context, count, arguments);
    } catch (...) {
      sqlite3_result_error_nomem(context);
    }
  };
  // Whoever did without it would take its absence for a mistake in SQL.
  if (sqlite3_create_function_v2(database, name, num_arguments, flags, user_data, guarded, nullptr,
                                 nullptr, free_user_data) == SQLITE_NOMEM)
    throw std::bad_alloc();
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_SQL_FUNCTION_H_
