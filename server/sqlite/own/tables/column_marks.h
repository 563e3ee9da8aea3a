// Which column of a table with versions is which of its changes (versioned_tables.h), whatever
// other programs have renamed, dropped or added.
//
// The table's mark (foreign_changes.h) is a trigger that names all columns twice: behind UPDATE OF,
// where SQLite gives a renamed column its new name, and lets one go without a complaint; and as
// names for its result, which stay as they are.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_COLUMN_MARKS_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_COLUMN_MARKS_H_

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "own/versions/versioned_tables.h"

namespace kob::store {

using Names = std::vector<std::u16string>;

// The mark of a registered table. Without versions it names no columns.
std::string mark_sql(int64_t registration, std::u16string_view table, const Names& columns);
bool tells_columns(std::string_view mark, const Names& columns);

// The present names of `old` columns, and an empty one for each that has gone. Nothing when nobody
// can tell.
std::optional<Names> follow_names(std::string_view mark, const Names& old, const Names& present);

// The same for the changes of a table, without the columns that only they have.
std::optional<Names> present_names(Session& s, const VersionedTable& table);
Names names_in_changes(Session& s, const VersionedTable& table);

// For a mark that tells the columns which the table and its changes have now. Empty where it does.
std::string renewed_mark_sql(Session& s, const VersionedTable& table);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_COLUMN_MARKS_H_
