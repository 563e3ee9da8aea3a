/*
 * Finds the tables of a SELECT that have a given column by comparing names without their quotes;
 * each table's column list is gathered once and kept under the address of its SqlTable, so the
 * tree has to stay in place as long as the object is used.
 */
#include "own/sql/column_owners.h"

#include <algorithm>

#include "own/sql/known_tables.h"

namespace kob::store {

const std::vector<std::string>& ColumnOwners::columns_of(const SqlSelect& select,
                                                         const SqlTable& table) {
  const auto [found, is_new] = columns_.try_emplace(&table);
  std::vector<std::string>& names = found->second;
  if (is_new && is_table_expression(table, select.query))
    for (const std::string& name : text_.types(s_).columns_of(select, table))
      names.push_back(unquoted(name));
  else if (is_new)
    for (DeclaredColumn& column : declared_columns(s_, name_of(table), true))
      names.push_back(std::move(column.name));
  return names;
}

std::vector<const SqlTable*> ColumnOwners::in(const SqlSelect& select, std::string_view name) {
  const std::string owner = unquoted(owner_in(name)), column = unquoted(column_in(name));
  std::vector<const SqlTable*> found;
  for (const SqlTable& table : select.tables) {
    // "t.id" is looked for only in what is called t, while a bare "id" gives every table that has
    // it, two of them if it is ambiguous.
    if (!owner.empty() && !is_same_word(owner, unquoted(table.called()))) continue;
    if (std::ranges::any_of(columns_of(select, table),
                            [&](const auto& one) { return is_same_word(one, column); }))
      found.push_back(&table);
  }
  return found;
}

}  // namespace kob::store
