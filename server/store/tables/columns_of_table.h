// The columns of a table, as the database has them.
#ifndef KOB_SERVER_STORE_TABLES_COLUMNS_OF_TABLE_H_
#define KOB_SERVER_STORE_TABLES_COLUMNS_OF_TABLE_H_

#include <optional>
#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

struct ColumnOfTable {
  std::u16string name;
  bool is_key, is_computed, is_not_null;
};
std::vector<ColumnOfTable> columns_of(Session& s, std::u16string_view table);
// Their names alone, in the same order. It costs no trip for a table that is as it was.
std::vector<std::u16string> names_of_columns(Session& s, std::u16string_view table);
// How a column is declared, see own/database/columns.h; nothing for one that the table has not.
std::optional<std::u16string> declaration_in(Session& s, std::u16string_view table,
                                             std::u16string_view column);
// The place of a column, or -1.
int place_of(const std::vector<ColumnOfTable>& columns, std::u16string_view name);

// The columns that are stored, as a list for SQL.
std::string names_of_stored(const std::vector<ColumnOfTable>& columns);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_COLUMNS_OF_TABLE_H_
