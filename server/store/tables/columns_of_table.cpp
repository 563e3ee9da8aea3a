#include "server/store/tables/columns_of_table.h"

#include <algorithm>

namespace kob::store {

int place_of(const std::vector<ColumnOfTable>& columns, std::u16string_view name) {
  for (size_t i = 0; i < columns.size(); ++i)
    if (is_same_name(columns[i].name, name)) return static_cast<int>(i);
  return -1;
}

ColumnPlace place_among(const std::vector<std::u16string>& names, std::u16string_view column) {
  const auto found =
      std::ranges::find_if(names, [&](const auto& name) { return is_same_name(name, column); });
  if (found == names.end()) return {};
  return {static_cast<int16_t>(found - names.begin() + 1), static_cast<int16_t>(names.size())};
}

// Columns keep their order whatever they are called, and new ones come last. Only where some were
// dropped may it stand further ahead.
bool is_same_column(const ColumnPlace& then, const ColumnPlace& now) {
  const int num_ahead = then.place - now.place, num_dropped = then.num_places - now.num_places;
  return num_ahead == 0 || (num_ahead > 0 && num_ahead <= num_dropped);
}

std::string names_of_stored(const std::vector<ColumnOfTable>& columns) {
  std::string names;
  for (const ColumnOfTable& column : columns)
    if (!column.is_computed) add_to(names, quoted(column.name));
  return names;
}

}  // namespace kob::store
