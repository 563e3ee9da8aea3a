// Tables that others have changed by SQL, and whose changes (versioned_tables.h) don't have their
// columns yet. follow_columns() gives them these. Where only the owner of the table can do that,
// the functions here say of what is known of the tables (Kept::versioned) what others can still
// read, and tell them why not all of it (Surroundings::unfit).
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_COLUMNS_BEHIND_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_COLUMNS_BEHIND_H_

#include "own/versions/versioned_tables.h"

namespace kob::store {

// The owner of a table brings to what lies beside it what others have made of the table.
inline constexpr char kWaitsForOwner[] = "KB008";

// Whatever keeps the changes from getting the new ids.
void leave_former_ids(Session& s);
// Only the owner can give the changes the columns of their table. Whoever comes before him must not
// write by a name what they have under another one: a column that was dropped and added again is
// not the former one, and two may have exchanged their names. False when the session has an error.
bool leave_former_columns(Session& s);
// Changes that other programs have left in the schema of somebody who could put his own tables in
// their place, when they moved the table. They are looked for beside the table, where they are as
// soon as its owner has come by.
bool leave_strange_schemas(Session& s);
// Who has got a table from somebody else may have no right to its edits, which are the former
// owner's still. False when the session has an error.
bool find_former_owners(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_COLUMNS_BEHIND_H_
