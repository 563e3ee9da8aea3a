// How long the whole numbers of a column may be. SQLite gives 64 bits to each, whatever the column
// is called, and so do the programs that declare one as INTEGER. To clients of this library such a
// column has always had 32, and theirs keep them. So these have 64:
//
// - keys that count, which have a mark for it (row_id_column.h), or in their table's text;
// - INT and INTEGER in tables that a GeoPackage or SpatiaLite names as its own;
// - those with a number that needs them, among the rows at either end of the table. All rows would
//   take too long, and where times in milliseconds stand they mostly do from the first row on.
//
// They are those that lie in files since other releases or programs have made them. A column that a
// client declares is int32 from the first (own/sql/declared_types.h), and no number changes that.
// These become so by GX_table_alter_column, and all of a table when it is registered or gets a
// layer.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_WHOLE_NUMBERS_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_WHOLE_NUMBERS_H_

#include <string_view>

#include "server/store/database/columns.h"
#include "server/store/session/session.h"

namespace kob::store {

// Stands behind INTEGER in a key that a client has declared as "bigserial" (CONSTRAINT and a name,
// which says nothing to SQLite).
inline constexpr char kLongKey[] = "kob_long_key";

// Does the type of a column that is declared so go by its rows?
bool may_grow(std::string_view declaration);
// The type of a column that was declared so; `type` is what its declaration says by itself.
int32_t type_of_numbers(Session& s, const Origin& origin, std::string_view declaration,
                        int32_t type);
// The type of any column as clients have it. One that nobody has declared, or in words that only
// other programs know, has that of its values.
DeclaredType type_of_column(Session& s, const Origin& origin, std::string_view declaration);
// The same for one that was taken for a column of texts, as all unknown ones are.
void take_type_of_values(Session& s, const Origin& origin, std::string_view declaration,
                         GX_COLUMN_DEF* column);
// Another number whenever columns may have other types than before.
int64_t stamp_of_types(Session& s);
// Does its declaration alone say the type that a column has?
bool declares_numbers(Session& s, std::u16string_view table, const GX_COLUMN_DEF& column);
}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_WHOLE_NUMBERS_H_
