#include "server/store/session/names.h"

#include <utility>

#include "own/database/dialect.h"

namespace kob::store {
namespace {

// The text without its quotes, or nothing when they are a part of it.
std::optional<std::u16string> inner_of(std::u16string_view text) {
  if (text.size() < 3 || text.front() != u'"' || text.back() != u'"') return std::nullopt;
  text = text.substr(1, text.size() - 2);
  std::u16string name;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == u'"' && (++i == text.size() || text[i] != u'"')) return std::nullopt;
    name += text[i];
  }
  return name;
}

}  // namespace

std::u16string without_quotes(std::u16string_view text) {
  return inner_of(text).value_or(std::u16string(text));
}

std::u16string letters_of_name(std::u16string_view given) {
  auto inner = inner_of(given);
  return inner ? *std::move(inner) : folded_name(given);
}

std::u16string read_table(Session& s) {
  return table_name(s.read_text());
}

std::string as_value(std::u16string_view text) {
  const std::string letters = to_utf8(text);
  const bool escapes = *kEscapes && letters.find('\\') != letters.npos;
  std::string result = escapes ? std::string(kEscapes) + "'" : "'";
  for (const char c : letters) result.append(c == '\'' || (escapes && c == '\\') ? 2 : 1, c);
  return result + "'";
}

int32_t check_text(std::u16string_view name) {
  return !name.empty() && to_utf8(name).empty() ? GXE_CODEPAGE_CONVERSION : GXE_SUCCESS;
}

int32_t refuse_own_name(std::u16string_view beginning) {
  auto* const s = Session::at_work();
  if (!s) return GXE_INVALID_PARAMETER;
  return s->error(GXE_INVALID_PARAMETER, 0,
                  u"names that begin with " + std::u16string(beginning) + u" are the server's own");
}

int32_t refuse_missing(Session& s, std::u16string_view table) {
  return s.error(GXE_TABLE_NOT_FOUND, 0, u"no such table: " + std::u16string(table));
}

int32_t check_new_name(std::u16string_view name) {
  return name.empty() ? int32_t{GXE_INVALID_PARAMETER} : check_text(name);
}

std::u16string_view without_table(std::u16string_view table, std::u16string_view given) {
  const size_t dot = last_unquoted(given, u'.');
  const bool is_qualified =
      dot != given.npos && is_same_name(table_name(given.substr(0, dot)), table);
  return is_qualified ? given.substr(dot + 1) : given;
}

std::u16string new_column_name(std::u16string_view table, std::u16string_view given) {
  return letters_of_name(without_table(table, given));
}

std::u16string column_name(Session& s, std::u16string_view table, std::u16string_view given) {
  auto found = find_column(s, table, given);
  return found ? *std::move(found) : as_missing(new_column_name(table, given));
}

int32_t find_changed_column(Session& s, std::u16string_view table, std::u16string_view given,
                            std::u16string* column) {
  if (int32_t status = check_users_table(s, table)) return status;
  auto found = find_column(s, table, given);
  if (found) {
    *column = *std::move(found);
    return GXE_SUCCESS;
  }
  // The database says best that there is no such table.
  if (!s.database.prepare("SELECT 1 FROM " + quoted_table(table)).ok()) return s.dbms_error();
  return s.error(GXE_COLUMN_NOT_FOUND, kNoSuchColumn,
                 u"no such column: " + from_utf8(quoted(new_column_name(table, given))));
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
