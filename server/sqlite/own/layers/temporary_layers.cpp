/*
 * Gives the columns of temporary tables a layer kept in the session's list, and finds it again
 * from a result. A layer's position in that list yields both its id and the number in the column's
 * declared type, so no other record links them. For this the order of the list must not change;
 * here it only grows, and a layer with the same flags and reference is shared.
 */
#include "own/layers/temporary_layers.h"

#include <algorithm>
#include <charconv>
#include <string_view>
#include <utility>

namespace kob::store {

static constexpr std::string_view kDeclaration = "geometry_as(";

LayerPtr temporary_layer_like(Session& s, const Layer& like) {
  std::vector<LayerPtr>& layers = s.temporary_layers;
  const auto known = std::ranges::find_if(layers, [&](const LayerPtr& layer) {
    return layer->info.eflags == like.info.eflags && has_same_reference(*layer, like);
  });
  if (known != layers.end()) return *known;
  const std::shared_ptr<Layer> made =
      copy_layer(like, view(like.info.table), view(like.info.spatial_column));
  // Set before the push, while the size is still the new one's position: the fourth layer gets -4
  // and is declared as "geometry_as(3)".
  made->info.layer_id = -1 - static_cast<int32_t>(layers.size());
  layers.push_back(made);
  return made;
}

std::string declare_temporary_layer(Session& s, const Layer& like) {
  return std::string(kDeclaration) + std::to_string(-1 - temporary_layer_like(s, like)->id()) + ")";
}

LayerPtr temporary_layer(Session& s, int64_t id) {
  // An id of 0 or more gives a negative number here, which wraps to a huge size_t, so the one
  // comparison refuses it too.
  const auto place = static_cast<size_t>(-1 - id);
  return place < s.temporary_layers.size() ? s.temporary_layers[place] : nullptr;
}

LayerPtr layer_of_result(Session& s, const Statement& result, int column, LayerPtr of_table) {
  const char* schema = sqlite3_column_database_name(result.get(), column);
  if (!schema || std::string_view(schema) == "main") return of_table;
  const char* declared = result.declaration(column);
  const std::string_view declaration = declared ? declared : "";
  if (std::string_view(schema) != "temp" || !declaration.starts_with(kDeclaration)) return nullptr;
  // Stays -1 if no number can be read, which asks for id 0 and so gives null.
  int64_t place = -1;
  std::from_chars(declaration.data() + kDeclaration.size(), declaration.data() + declaration.size(),
                  place);
  return temporary_layer(s, -1 - place);
}

bool is_temporary(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM sqlite_temp_schema WHERE type IN ('table', 'view') AND name = ? COLLATE "
      "NOCASE");
  return row.bind(1, table).step();
}

}  // namespace kob::store
