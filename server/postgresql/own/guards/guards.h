// Whose rights decide. Two rules, for all that the server keeps and does by itself:
//
// - An entry in one of its tables is written only by who has the rights of the owner of each table
//   that it names, before and after the change.
// - What somebody has written (functions, triggers, conditions, defaults, indexes) runs with the
//   rights of others only when they work with his table. Whoever comes by leaves it alone, unless
//   there is nothing in it that would run.
//
// Even to read a table runs functions of its owner: PostgreSQL computes the conditions of its
// indexes for each query.
//
// What PostgreSQL itself decides by these rules stands in the other files here: parts.h lists them.
#ifndef KOB_SERVER_POSTGRESQL_OWN_GUARDS_GUARDS_H_
#define KOB_SERVER_POSTGRESQL_OWN_GUARDS_GUARDS_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// For tables that are there, which have it since this format.
inline constexpr int32_t kFormatOfGuards = 14;
std::string entry_guards_sql();
// What lies beside a table follows it to another schema (beside_tables.cpp).
inline constexpr int32_t kFormatOfMoves = 19;
// Functions beside tables need a path of their own (called_functions.cpp).
inline constexpr int32_t kFormatOfPaths = 19;
// Who tidies up leaves alone what he can't (edits_in_tables.cpp).
inline constexpr int32_t kFormatOfKeptEdits = 20;
// What they have of it anew: whose versions show which edits.
std::string owners_of_versions_sql();
// Who reads and changes the edits and images of tables.
std::string edits_and_images_sql();
// Entries that would take numbers or names from those of others.
std::string own_entries_sql();
// At the end of each format: nobody gives his tables triggers that are the store's own.
std::string withheld_triggers_sql();
// Functions of the store mean the same in all sessions.
std::string plain_backslashes_sql();

// The condition that the server may read a table by itself, or write into it, as the present user:
// `relation` is its number in SQL. A store that its owner has not opened since can't tell, and then
// nobody works for whoever has fewer rights.
std::string is_safe_sql(Session& s, const std::string& relation, bool is_written);
// The same until the transaction ends, for whoever acts on it. No also when the table is locked.
std::string hold_safe_sql(Session& s, const std::string& relation, bool is_written);
// The condition that the table's owner could gain nothing by what he has written there.
std::string trusts_sql(Session& s, const std::string& relation);

// From now on the command at work lists tables that nobody has named.
void begin_list(Session& s);
// ... and this one belongs to somebody who could gain by it that the user reads its rows.
bool keeps_off_rows(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_GUARDS_GUARDS_H_
