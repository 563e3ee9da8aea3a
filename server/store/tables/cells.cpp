#include "server/store/tables/cells.h"

#include <charconv>

#include "client/protocol/layer_record.h"

namespace kob::store {
namespace {

constexpr std::string_view kFirst = "kob_index_", kLast = "_cells";

}  // namespace

std::string table_of_cells(int32_t layer) {
  return std::string(kFirst) + std::to_string(layer) + std::string(kLast);
}

int32_t layer_of_cells(std::u16string_view table) {
  const std::string name = table.starts_with(u"kob_index_") ? to_utf8(table) : "";
  if (!name.ends_with(kLast)) return 0;
  int32_t layer = 0;
  const char *const begin = name.data() + kFirst.size(), *const end = name.data() + name.size() -
                                                                      kLast.size();
  return begin < end && std::from_chars(begin, end, layer).ptr == end ? layer : 0;
}

LayerPtr outlines_of_cells(Session& s, int32_t layer) {
  const LayerPtr cells = layer_by_id(s, layer);
  if (!cells) return nullptr;
  const auto outlines = copy_layer(*cells, from_utf8(table_of_cells(layer)), u"shape");
  outlines->info.eflags =
      GX_NIL_TYPE_MASK | GX_AREA_TYPE_MASK | (cells->info.eflags & GX_HIGH_PRECISION_MASK);
  outlines->info.options = layer_option::kEndsWithMap;
  return outlines;
}

}  // namespace kob::store
