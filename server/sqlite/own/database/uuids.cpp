/*
 * Brings UUIDs into the one form that columns hold, and gives SQL two functions for it. Both use
 * uuid_in, whose empty answer means that the text is no UUID: kob_uuid then returns its argument,
 * kob_new_uuid fails with the text of why_no_uuid.
 */
#include "own/database/uuids.h"

#include "own/database/sql_function.h"
#include "own/database/statement.h"
#include "server/store/database/text_values.h"
#include "server/store/database/texts.h"

namespace kob::store {

std::string uuid_in(std::string_view text) {
  return to_utf8(in_capitals(whole_uuid(from_utf8(text))));
}

std::string why_no_uuid(std::string_view value) {
  return std::string(value) + " is no UUID: write '{00001EEF-1234-4321-ABCD-000000000001}'";
}

namespace {

void give_uuid(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  // A function that sets no result returns NULL.
  if (value.is_null()) return;
  const std::string uuid = uuid_in(value.bytes());
  if (uuid.empty()) return sqlite3_result_value(context, arguments[0]);
  // SQLITE_TRANSIENT has SQLite copy the text, which ends with this call.
  sqlite3_result_text(context, uuid.data(), static_cast<int>(uuid.size()), SQLITE_TRANSIENT);
}

void give_new_uuid(sqlite3_context* context, int count, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  // NULL passes, and give_uuid leaves it NULL.
  if (!value.is_null() && uuid_in(value.bytes()).empty()) {
    const std::string why = why_no_uuid("'" + std::string(value.bytes()) + "'");
    return sqlite3_result_error(context, why.data(), static_cast<int>(why.size()));
  }
  give_uuid(context, count, arguments);
}

}  // namespace

void add_uuid_functions(sqlite3* database) {
  // SQLite allows only deterministic functions in indexes, and innocuous ones also in triggers and
  // views of a schema that it doesn't trust.
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  add_function<give_uuid>(database, "kob_uuid", 1, kFlags);
  add_function<give_new_uuid>(database, "kob_new_uuid", 1, kFlags);
}

}  // namespace kob::store
