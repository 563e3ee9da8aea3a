// UUIDs in SQL. Columns of them hold "{00001EEF-1234-4321-ABCD-000000000001}"; most programs write
// them without braces and in small letters.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_UUIDS_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_UUIDS_H_

#include <sqlite3.h>

#include <string>
#include <string_view>

namespace kob::store {

// What a column of UUIDs holds for a text; empty for one that is none.
std::string uuid_in(std::string_view text);
// Why a value, as SQL has it, can't be written as one.
std::string why_no_uuid(std::string_view value);

// kob_uuid(value): what such a column holds for a value, and any other text as it is, which equals
// none. kob_new_uuid(value): the same for one that is written, of which a text that is no UUID is
// an error.
void add_uuid_functions(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_UUIDS_H_
