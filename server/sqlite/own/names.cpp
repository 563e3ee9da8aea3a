#include "own/names.h"

namespace kob::store {
namespace {

// The text without its quotes, or nothing when they are a part of it.
std::optional<std::u16string> without_quotes(std::u16string_view text) {
  if (text.size() < 3 || text.front() != u'"' || text.back() != u'"') return std::nullopt;
  text = text.substr(1, text.size() - 2);
  std::u16string name;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == u'"' && (++i == text.size() || text[i] != u'"')) return std::nullopt;
    name += text[i];
  }
  return name;
}

std::u16string bare(std::u16string_view text) {
  return without_quotes(text).value_or(std::u16string(text));
}

std::u16string_view without_schema(std::u16string_view name) {
  for (const std::u16string_view schema : {u"main.", u"\"main\"."})
    if (name.size() > schema.size() && is_same_name(name.substr(0, schema.size()), schema))
      return name.substr(schema.size());
  return name;
}

size_t last_dot(std::u16string_view text) {
  bool is_quoted = false;
  for (size_t i = text.size(); i-- > 0;) {
    is_quoted ^= text[i] == u'"';
    if (text[i] == u'.' && !is_quoted) return i;
  }
  return text.npos;
}

}  // namespace

std::u16string table_name(std::u16string_view given) {
  return bare(without_schema(given));
}

std::u16string read_table(Session& s) {
  return table_name(s.read_text());
}

std::u16string told_name(std::u16string_view table) {
  if (table_name(table) == table) return std::u16string(table);
  std::u16string told(1, u'"');
  for (const char16_t c : table) told.append(c == u'"' ? 2 : 1, c);
  return told + u'"';
}

std::string as_value(std::u16string_view text) {
  std::string result = "'";
  for (const char c : to_utf8(text)) result.append(c == '\'' ? 2 : 1, c);
  return result + "'";
}

// The letters of the name in the store decide, as they do for the lists of tables.
int32_t check_users_table(Session& s, std::u16string_view table) {
  Statement own = s.database.prepare(
      "SELECT 1 FROM sqlite_schema WHERE name = ? COLLATE NOCASE AND (name GLOB 'kob_*' OR name "
      "GLOB 'sqlite_*' OR name GLOB 'MVL_fts_*')");
  const bool is_own = own.bind(1, table).step() || is_same_name(table, u"sqlite_schema") ||
                      is_same_name(table, u"sqlite_master");
  return is_own ? GXE_TABLE_NOT_FOUND : GXE_SUCCESS;
}

int32_t check_text(std::u16string_view name) {
  return !name.empty() && to_utf8(name).empty() ? GXE_CODEPAGE_CONVERSION : GXE_SUCCESS;
}

int32_t check_new_table(std::u16string_view table) {
  if (table.empty()) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_text(table)) return status;
  for (const std::u16string_view own : {u"kob_", u"sqlite_", u"MVL_fts_"})
    if (is_same_name(table.substr(0, own.size()), own)) return GXE_INVALID_PARAMETER;
  return GXE_SUCCESS;
}

std::u16string new_column_name(std::u16string_view table, std::u16string_view given) {
  const size_t dot = last_dot(given);
  const bool is_qualified =
      dot != given.npos && is_same_name(table_name(given.substr(0, dot)), table);
  return bare(is_qualified ? given.substr(dot + 1) : given);
}

std::optional<std::u16string> find_column(Session& s, std::u16string_view table,
                                          std::u16string_view given) {
  Statement column =
      s.database.prepare("SELECT name FROM pragma_table_xinfo(?) WHERE name = ? COLLATE NOCASE");
  for (const std::u16string& name : {std::u16string(given), new_column_name(table, given)}) {
    if (column.bind(1, table).bind(2, name).step()) return column.text(0);
    column.reset();
  }
  return std::nullopt;
}

std::u16string column_name(Session& s, std::u16string_view table, std::u16string_view given) {
  return find_column(s, table, given).value_or(new_column_name(table, given));
}

std::u16string read_column(Session& s, std::u16string_view table) {
  return column_name(s, table, s.read_text());
}
template <>
ColumnName Session::read<ColumnName>() {
  const std::u16string table = read_table(*this);
  return {table, read_column(*this, table)};
}

}  // namespace kob::store
