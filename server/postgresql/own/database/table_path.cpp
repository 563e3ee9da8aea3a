#include "own/database/table_path.h"

#include <algorithm>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

char16_t folded(char16_t c) {
  return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c - u'A' + u'a') : c;
}

// As kTableNameSql has it. Key words are no matter: no SQL is made of these names but by sql().
bool is_plain(std::u16string_view part) {
  const auto is_letter = [](char16_t c) { return (c >= u'a' && c <= u'z') || c == u'_'; };
  return !part.empty() && is_letter(part[0]) && std::ranges::all_of(part, [&](char16_t c) {
    return is_letter(c) || (c >= u'0' && c <= u'9') || c == u'$';
  });
}

std::u16string as_part(std::u16string_view letters) {
  if (is_plain(letters)) return std::u16string(letters);
  std::u16string part(1, u'"');
  for (const char16_t c : letters) part.append(c == u'"' ? 2 : 1, c);
  return part + u'"';
}

}  // namespace

std::u16string letters_of_part(std::u16string_view part, Capitals capitals) {
  std::u16string letters;
  const bool is_quoted = part.size() > 2 && part.front() == u'"' && part.back() == u'"';
  if (!is_quoted) {
    for (const char16_t c : part) letters += capitals == Capitals::kKept ? c : folded(c);
    return letters;
  }
  const std::u16string_view inside = part.substr(1, part.size() - 2);
  for (size_t i = 0; i < inside.size(); ++i) {
    letters += inside[i];
    i += inside[i] == u'"' && i + 1 < inside.size() && inside[i + 1] == u'"';
  }
  return letters;
}

TablePath path_of(std::u16string_view name, Capitals capitals) {
  const size_t dot = last_unquoted(name, u'.');
  if (dot == name.npos) return {{}, letters_of_part(name, capitals)};
  std::u16string_view schema = name.substr(0, dot);
  // A database may stand in front, which can only be the present one.
  if (const size_t other = last_unquoted(schema, u'.'); other != schema.npos)
    schema = schema.substr(other + 1);
  return {letters_of_part(schema, capitals), letters_of_part(name.substr(dot + 1), capitals)};
}

std::u16string TablePath::name() const {
  return schema.empty() ? as_part(table) : as_part(schema) + u"." + as_part(table);
}

bool is_too_long(std::u16string_view letters) {
  constexpr size_t kMostBytes = 63;
  return 3 * letters.size() > kMostBytes && to_utf8(letters).size() > kMostBytes;
}

// A table with a name that is too long is looked for where nothing is.
std::string TablePath::sql() const {
  if (is_too_long(schema) || is_too_long(table)) return "\"kob: no name is so long\".\"-\"";
  return schema.empty() ? quoted(table) : quoted(schema) + "." + quoted(table);
}

}  // namespace kob::store
