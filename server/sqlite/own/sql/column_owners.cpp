#include "own/sql/column_owners.h"

#include <algorithm>

#include "own/sql/known_tables.h"

namespace kob::store {

// Where the last part of a name begins. A quoted one may have points of its own.
static size_t last_part(std::string_view name) {
  size_t begin = 0;
  for (Tokens part(name); part; part.next()) begin = part.begin();
  return begin;
}

std::string_view column_in(std::string_view name) {
  return name.substr(last_part(name));
}

std::string_view owner_in(std::string_view name) {
  const size_t column = last_part(name);
  const std::string_view before = name.substr(0, name.substr(0, column).rfind('.') + 1);
  return column ? column_in(before.substr(0, before.size() - 1)) : "";
}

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
    if (!owner.empty() && !is_same_word(owner, unquoted(table.called()))) continue;
    if (std::ranges::any_of(columns_of(select, table),
                            [&](const auto& one) { return is_same_word(one, column); }))
      found.push_back(&table);
  }
  return found;
}

}  // namespace kob::store
