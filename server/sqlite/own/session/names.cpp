#include "server/store/session/names.h"

#include <utility>

#include "own/layers/temporary_layers.h"

namespace kob::store {
namespace {

std::u16string_view without_schema(std::u16string_view name) {
  for (const std::u16string_view schema : {u"main.", u"\"main\"."})
    if (name.size() > schema.size() && is_same_name(name.substr(0, schema.size()), schema))
      return name.substr(schema.size());
  return name;
}

// Clients are told the first letters of longer names, as tables have them that were made of the
// head of a list. With several that begin so nobody knows which one is meant.
std::optional<std::u16string> find_long_column(Session& s, std::u16string_view table,
                                               const std::u16string& begin) {
  constexpr size_t kMostTold = 128;
  std::optional<std::u16string> found;
  if (begin.size() != kMostTold) return found;
  Statement column = s.database.prepare("SELECT name FROM pragma_table_xinfo(?)");
  column.bind(1, table);
  while (column.step()) {
    std::u16string name = column.text(0);
    if (!name.starts_with(begin)) continue;
    if (found) return std::nullopt;
    found = std::move(name);
  }
  return found;
}

std::optional<std::u16string> look_for_column(Session& s, std::u16string_view table,
                                              std::u16string_view given) {
  Statement column =
      s.database.prepare("SELECT name FROM pragma_table_xinfo(?) WHERE name = ? COLLATE NOCASE");
  for (const std::u16string& name : {std::u16string(given), new_column_name(table, given)}) {
    if (column.bind(1, table).bind(2, name).step()) return column.text(0);
    column.reset();
  }
  return find_long_column(s, table, new_column_name(table, given));
}

}  // namespace

// SQL goes by the bare name, which means a temporary table first. So while there is one, `main.`
// belongs to the name: no table has it or gets it, and nobody gets the rows of the other.
static bool is_hidden(std::u16string_view given) {
  const std::u16string_view bare = without_schema(given);
  auto* const s = static_cast<Session*>(Session::at_work());
  return bare != given && s && is_temporary(*s, without_quotes(bare));
}

std::u16string table_name(std::u16string_view given) {
  return is_hidden(given) ? std::u16string(given) : without_quotes(without_schema(given));
}

std::u16string folded_name(std::u16string_view given) {
  return std::u16string(given);
}

void keep_table(Session&, std::u16string_view) {}  // whoever may write keeps all others off

std::u16string told_name(std::u16string_view table) {
  if (table_name(table) == table) return std::u16string(table);
  std::u16string told(1, u'"');
  for (const char16_t c : table) told.append(c == u'"' ? 2 : 1, c);
  return told + u'"';
}

// The letters of the name in the store decide, as they do for the lists of tables.
int32_t check_users_table(Session& s, std::u16string_view table) {
  Statement own = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE name = ? COLLATE NOCASE AND (name GLOB 'kob_*' OR name "
      "GLOB 'sqlite_*' OR name GLOB 'MVL_fts_*' OR name = 'MVL_Locks')");
  const bool is_own = own.bind(1, table).step() || is_same_name(table, u"sqlite_schema") ||
                      is_same_name(table, u"sqlite_master");
  return is_own ? GXE_TABLE_NOT_FOUND : GXE_SUCCESS;
}

int32_t check_new_table(std::u16string_view table) {
  if (table.empty()) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_text(table)) return status;
  if (is_hidden(table)) return GXE_TABLE_EXISTS;
  for (const std::u16string_view own : {u"kob_", u"sqlite_", u"MVL_fts_"})
    if (is_same_name(table.substr(0, own.size()), own)) return refuse_own_name(own);
  return is_same_name(table, u"MVL_Locks") ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

int32_t check_new_part(std::u16string_view letters, int32_t /* too_long */) {
  return check_text(letters);
}
bool is_new_part(std::u16string_view letters) {
  return !check_text(letters);
}

std::optional<std::u16string> find_column(Session& s, std::u16string_view table,
                                          std::u16string_view given) {
  // Each query asks for all of its columns, which takes longer than to find some rows.
  const std::u16string name = std::u16string(table) + u'\0' + std::u16string(given);
  return s.columns.get(s, name, [&] { return look_for_column(s, table, given); });
}

}  // namespace kob::store
