#include "server/store/tables/columns_of_table.h"

namespace kob::store {

int place_of(const std::vector<ColumnOfTable>& columns, std::u16string_view name) {
  for (size_t i = 0; i < columns.size(); ++i)
    if (is_same_name(columns[i].name, name)) return static_cast<int>(i);
  return -1;
}

std::string names_of_stored(const std::vector<ColumnOfTable>& columns) {
  std::string names;
  for (const ColumnOfTable& column : columns)
    if (!column.is_computed) add_to(names, quoted(column.name));
  return names;
}

}  // namespace kob::store
