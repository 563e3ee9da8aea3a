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
// Their names alone, by their places. It costs no trip for a table that is as it was. In PostgreSQL
// a column that was dropped keeps its place, without a name.
std::vector<std::u16string> names_of_columns(Session& s, std::u16string_view table);
// How a column is declared, see own/database/columns.h; nothing for one that the table has not.
std::optional<std::u16string> declaration_in(Session& s, std::u16string_view table,
                                             std::u16string_view column);
// The place of a column, or -1.
int place_of(const std::vector<ColumnOfTable>& columns, std::u16string_view name);

// Where a column stands among names_of_columns(), from 1 on, and how many these are: by that it is
// told from another one that has got its name. 0 when it is not there, or nobody has noted it.
struct ColumnPlace {
  int16_t place = 0, num_places = 0;
};
ColumnPlace place_among(const std::vector<std::u16string>& names, std::u16string_view column);
// Is the column that has a name now the one that had it then, as far as their places tell?
bool is_same_column(const ColumnPlace& then, const ColumnPlace& now);

// The columns that are stored, as a list for SQL.
std::string names_of_stored(const std::vector<ColumnOfTable>& columns);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_COLUMNS_OF_TABLE_H_
