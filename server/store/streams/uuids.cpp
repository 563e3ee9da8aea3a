#include "server/store/streams/uuids.h"

#include "own/database/columns.h"
#include "server/store/database/text_values.h"
#include "server/store/tables/columns_of_table.h"

namespace kob::store {
namespace {

// How the column is declared, or nothing when it has no UUIDs.
std::string declaration_for_uuids(Session& s, std::u16string_view table,
                                  std::u16string_view column) {
  if (column.empty()) return "";
  const std::string declaration = to_utf8(declaration_in(s, table, column).value_or(u""));
  return type_of(declaration).kob_type == GX_UUID_TYPE ? declaration : "";
}

}  // namespace

std::vector<std::u16string> held_uuids(Session& s, std::u16string_view table,
                                       std::u16string_view column, const server::Uuids& given) {
  const std::string declaration = declaration_for_uuids(s, table, column);
  std::vector<std::u16string> uuids;
  for (const std::u16string_view text : given)
    uuids.push_back(declaration.empty() ? std::u16string(text)
                                        : held_uuid(whole_uuid(text), declaration));
  return uuids;
}

bool has_uuids(Session& s, std::u16string_view table, std::u16string_view column) {
  return !declaration_for_uuids(s, table, column).empty();
}

}  // namespace kob::store
