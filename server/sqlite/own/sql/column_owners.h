// Whose column a name in SQL is: of the nearest tables that have one, as in standard SQL. SQLite
// also finds what the SELECT itself calls so, and the ids of its rows.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_COLUMN_OWNERS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_COLUMN_OWNERS_H_

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "own/sql/known_tables.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"

namespace kob::store {

class ColumnOwners {
 public:
  // Of a text that stays.
  ColumnOwners(Session& s, const WordedText& text) : s_(s), text_(text) {}

  // The tables of a SELECT that have the column, "id" or "t.id".
  std::vector<const SqlTable*> in(const SqlSelect& select, std::string_view name);
  // The names of a table's columns.
  const std::vector<std::string>& columns_of(const SqlSelect& select, const SqlTable& table);

 private:
  Session& s_;
  const AsItStands questions_{s_};
  const WordedText& text_;
  std::map<const SqlTable*, std::vector<std::string>> columns_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_COLUMN_OWNERS_H_
