// Tables that get what ALTER TABLE can't give them: they are made anew from their own text, changed
// in one place, with their rows, indexes and triggers.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_TABLE_DEFINITION_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_TABLE_DEFINITION_H_

#include <optional>
#include <string>
#include <vector>

#include "server/store/tables/columns_of_table.h"

namespace kob::store {

// What stands in the parentheses of a CREATE TABLE, and behind them.
struct TableDefinition {
  std::vector<std::string> parts;  // the columns, then the constraints
  std::string end;
};
// GXE_TABLE_NOT_FOUND, also for views.
int32_t find_definition(Session& s, std::u16string_view table, TableDefinition* definition);

// The definition of a column with another type, or its own. Its other constraints stay.
std::string with_type(std::string_view column, const std::optional<std::string>& type,
                      bool allows_nulls);

// ... with another default, " DEFAULT ..." or nothing.
std::string with_default(std::string_view column, const std::string& value);
// The column is not declared as unique any more, neither where it stands nor behind all columns.
void release_column(TableDefinition* definition, const std::vector<ColumnOfTable>& columns,
                    std::u16string_view name);

// The table has no key any more, and still no two rows with the same values there.
void release_key(TableDefinition* definition, const std::vector<ColumnOfTable>& columns);

// What a computed column is computed by; empty for others.
std::string expression_of(std::string_view column);

// A new UUID for each row. Version 4: random but for the digits that say so.
constexpr char kNewUuid[] =
    "'{' || hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), "
    "2) || '-' || substr('89AB', (random() & 3) + 1, 1) || substr(hex(randomblob(2)), 2) || '-' || "
    "hex(randomblob(6)) || '}'";

// The name of the primary key; empty when the table gives it none.
std::u16string name_of_key(const TableDefinition& definition);

// What stands behind the AS of a CREATE VIEW.
std::string query_of_view(std::string_view sql);

// The columns `to` get what `from` gives for each old row. Rows without an INTEGER PRIMARY KEY get
// new ids, of which the spatial indexes must be told: fill_indexes().
int32_t make_table_anew(Session& s, std::u16string_view table, const TableDefinition& definition,
                        const std::string& to, const std::string& from);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_TABLE_DEFINITION_H_
