#include "base/system/names.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "base/system/dbms.h"
#include "base/system/folded_name.h"
#include "base/system/wide_string.h"

namespace kob {
namespace {

// The search from either end: over any two iterators, and with delimiters that begin and end a
// part.
template <class Iterator, class Unit>
Iterator find_undelimited(Iterator at, Iterator end, Unit unit, Unit open, Unit close) {
  bool inside = false;
  Iterator remembered = end;  // within a part that may turn out never to be closed
  for (; at != end; ++at) {
    if (!inside) {
      if (*at == unit) return at;
      inside = *at == open;
    } else if (*at == close) {
      inside = false;
      remembered = end;
    } else if (*at == unit) {
      remembered = at;
    }
  }
  return remembered;
}

template <class Unit>
Unit* find_first(const Unit* text, Unit unit, Unit open, Unit close) {
  if (!text) return nullptr;
  const std::basic_string_view<Unit> all(text);
  const auto found = find_undelimited(all.begin(), all.end(), unit, open, close);
  return found == all.end() ? nullptr : const_cast<Unit*>(text) + (found - all.begin());
}

template <class Unit>
size_t find_last(std::basic_string_view<Unit> text, Unit unit, Unit delimiter) {
  const auto found = find_undelimited(text.rbegin(), text.rend(), unit, delimiter, delimiter);
  return found == text.rend() ? text.npos : text.size() - 1 - (found - text.rbegin());
}

template <class Unit>
void remove_outer_blanks(Unit* text) {
  if (!text) return;
  const auto blank = [](Unit unit) { return unit == ' ' || unit == '\t' || unit == '\n'; };
  std::basic_string_view<Unit> rest(text);
  while (!rest.empty() && blank(rest.front())) rest.remove_prefix(1);
  while (!rest.empty() && blank(rest.back())) rest.remove_suffix(1);
  std::char_traits<Unit>::move(text, rest.data(), rest.size());
  text[rest.size()] = 0;
}

// --- Parts in quotes ---

// The length of the quotes with which a text begins, and of what is in them. A quote within is
// doubled. 0 for a text that begins with none, or whose quotes are never closed.
size_t quoted_length(TextView text) {
  if (!text.starts_with(u'"')) return 0;
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] != u'"') continue;
    if (text.substr(i + 1).starts_with(u'"')) {
      ++i;
    } else {
      return i + 1;
    }
  }
  return 0;
}

Text without_quotes(TextView quoted) {
  Text letters;
  for (size_t i = 1; i + 1 < quoted.size(); ++i) {
    letters += quoted[i];
    if (quoted[i] == u'"') ++i;
  }
  return letters;
}

// Calls with each part and what stands before it. A part in quotes ends with them, any other with
// the next separator, whatever it holds.
template <class Call>
void for_each_part(TextView name, int32_t dbms, Call&& call) {
  if (dbms == kSqlite) {
    constexpr size_t kMain = 5;  // "main."
    const bool has_main =
        name.size() > kMain && equal_ignoring_case(name.substr(0, kMain), u"main.");
    return call(has_main ? name.substr(kMain) : name, TextView());
  }
  const TextView separators = dbms == kInformix ? u".:" : u".";
  TextView separator;
  while (true) {
    size_t end = quoted_length(name);
    if (end < name.size() && (!end || separators.find(name[end]) == TextView::npos))
      end = std::min(name.find_first_of(separators), name.size());
    call(name.substr(0, end), separator);
    if (end == name.size()) return;
    separator = name.substr(end, 1);
    name = name.substr(end + 1);
  }
}

// Can the name stand without quotes?
bool is_regular(TextView name, int32_t dbms) {
  const bool has_hash = dbms != kPostgresql && dbms != kRedshift;
  const auto is_letter = [&](WChar c) {
    return c > 0x7f || (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || c == u'_' ||
           (c == u'#' && has_hash);
  };
  const auto fits = [&](WChar c) { return is_letter(c) || (c >= u'0' && c <= u'9') || c == u'$'; };
  return !name.empty() && is_letter(name[0]) && std::ranges::all_of(name, fits);
}

// The words that PostgreSQL takes for a name only in quotes. Without those that stand for a value,
// like current_user: a caller may mean that.
constexpr std::u16string_view kReserved[] = {
    u"all",          u"analyse",    u"analyze",    u"and",           u"any",       u"array",
    u"as",           u"asc",        u"asymmetric", u"authorization", u"binary",    u"both",
    u"case",         u"cast",       u"check",      u"collate",       u"collation", u"column",
    u"concurrently", u"constraint", u"create",     u"cross",         u"default",   u"deferrable",
    u"desc",         u"distinct",   u"do",         u"else",          u"end",       u"except",
    u"false",        u"fetch",      u"for",        u"foreign",       u"freeze",    u"from",
    u"full",         u"grant",      u"group",      u"having",        u"ilike",     u"in",
    u"initially",    u"inner",      u"intersect",  u"into",          u"is",        u"isnull",
    u"join",         u"lateral",    u"leading",    u"left",          u"like",      u"limit",
    u"natural",      u"not",        u"notnull",    u"null",          u"offset",    u"on",
    u"only",         u"or",         u"order",      u"outer",         u"overlaps",  u"placing",
    u"primary",      u"references", u"returning",  u"right",         u"select",    u"similar",
    u"some",         u"symmetric",  u"table",      u"tablesample",   u"then",      u"to",
    u"trailing",     u"true",       u"union",      u"unique",        u"user",      u"using",
    u"variadic",     u"verbose",    u"when",       u"where",         u"window",    u"with",
};
static_assert(std::ranges::is_sorted(kReserved));

// PostgreSQL cuts a longer name, and then means whatever is called by its beginning.
bool is_cut(TextView name, int32_t dbms) {
  constexpr size_t kMostBytes = 63;
  size_t bytes = 0;  // in UTF-8, where half a character has two
  for (const WChar c : name) bytes += c < 0x80 ? 1 : c < 0x800 || (c & 0xF800) == 0xD800 ? 2 : 3;
  return dbms == kPostgresql && bytes > kMostBytes;
}

// `escape` stands before each `end` within, and before itself.
Text enclosed(WChar begin, TextView text, WChar end, WChar escape) {
  Text result(1, begin);
  for (const WChar c : text) {
    if (c == end || c == escape) result += escape;
    result += c;
  }
  return result + end;
}

int32_t check_table_name(TextView name) {
  if (has_half_character(name)) return GXE_CODEPAGE_CONVERSION;
  if (name.size() > kMaxTableName) return GXE_INVALID_PARAMETER;
  const QualifiedName parts = split_name(name);
  return parts.name.size() > kMaxTablePart || parts.owner.size() > kMaxOwnerPart ||
                 parts.database.size() > kMaxOwnerPart
             ? GXE_INVALID_PARAMETER
             : GXE_SUCCESS;
}

}  // namespace

size_t find_last_unquoted(TextView text, WChar unit) {
  return find_last(text, unit, u'"');
}

bool has_half_character(TextView text) {
  const auto is_half = [&](size_t i, WChar kind) {
    return i < text.size() && (text[i] & 0xFC00) == kind;
  };
  constexpr WChar kFirst = 0xD800, kSecond = 0xDC00;
  for (size_t i = 0; i < text.size(); ++i) {
    if (is_half(i, kSecond)) return true;
    if (is_half(i, kFirst) && !is_half(++i, kSecond)) return true;
  }
  return false;
}

NamePart::NamePart(TextView written)
    : letters(written), is_exact(written.size() > 2 && quoted_length(written) == written.size()) {
  if (is_exact) letters = without_quotes(written);
}

NamePart::NamePart(TextView written, int32_t dbms) : NamePart(written) {
  is_exact |= !letters.empty() && !is_regular(letters, dbms);
}

Text as_identifier(const NamePart& part, int32_t dbms) {
  if (is_cut(part.letters, dbms)) return u"\"\"";  // no name, and refused wherever it stands
  if (dbms != kSqlite && !part.is_exact && is_regular(part.letters, dbms)) {
    if (dbms != kPostgresql) return part.letters;
    // In quotes it must have the case that it would get without them.
    const Text word = folded(part.letters);
    return std::ranges::binary_search(kReserved, TextView(word)) ? u'"' + word + u'"'
                                                                 : part.letters;
  }
  switch (dbms) {
    case kSqlServer:
      return enclosed(u'[', part.letters, u']', u']');
    case kBigquery:
      return enclosed(u'`', part.letters, u'`', u'\\');
    default:
      return enclosed(u'"', part.letters, u'"', u'"');
  }
}

Text as_identifiers(TextView name, int32_t dbms) {
  Text sql;
  for_each_part(name, dbms, [&](TextView part, TextView separator) {
    sql.append(separator).append(as_identifier(NamePart(part), dbms));
  });
  return sql;
}

int32_t check_identifiers(TextView name, int32_t dbms) {
  int32_t status = GXE_SUCCESS;
  for_each_part(name, dbms, [&](TextView written, TextView) {
    const NamePart part(written);
    const bool needs_quotes = part.is_exact || !is_regular(part.letters, dbms);
    if ((dbms == kInformix && needs_quotes) || is_cut(part.letters, dbms))
      status = GXE_IRREGULAR_NAME;
  });
  return status;
}

Text as_literal(TextView text, int32_t dbms) {
  const bool has_backslash = text.find(u'\\') != TextView::npos;
  const bool is_plain = std::ranges::all_of(text, [](WChar unit) { return unit < 128; });
  Text literal = dbms == kPostgresql && has_backslash ? u"E'"
                 : dbms == kSqlServer && !is_plain    ? u"N'"  // else only letters of the code page
                                                      : u"'";
  // Where a backslash is one in any text it must be doubled. PostgreSQL leaves that to a setting,
  // unless the text begins with E.
  const bool escapes =
      dbms == kPostgresql || dbms == kBigquery || dbms == kRedshift || dbms == kSnowflake;
  for (const WChar unit : text) {
    if (unit == u'\'') literal += dbms == kBigquery ? u'\\' : u'\'';
    if (unit == u'\\' && escapes) literal += unit;
    literal += unit;
  }
  return literal + u'\'';
}

Text as_catalogue_text(const NamePart& part, int32_t dbms, TextView fold) {
  if (fold.empty() || part.is_exact) return as_literal(part.letters, dbms);
  // PostgreSQL's function goes by the language of the database: in Turkish "GIS" would be "gıs".
  return Text(fold) + u'(' +
         as_literal(dbms == kPostgresql ? folded(part.letters) : part.letters, dbms) + u')';
}

Text join_name(TextView database, TextView owner, TextView table) {
  Text name;
  if (!database.empty()) {
    const bool colon = database[0] == u' ';
    name.append(database.substr(colon)).append(colon ? u":" : u".").append(owner).append(u".");
  } else if (!owner.empty() && owner[0] != u' ') {
    name.append(owner).append(u".");
  }
  return name.append(table);
}

QualifiedName split_name(TextView name) {
  QualifiedName parts;
  const size_t dot = find_last_unquoted(name, u'.');
  if (dot == TextView::npos) return {{}, {}, name};
  parts.name = name.substr(dot + 1);
  const TextView rest = name.substr(0, dot);
  size_t next = find_last_unquoted(rest, u'.');
  if (next == TextView::npos) next = find_last_unquoted(rest, u':');
  if (next == TextView::npos) return {{}, rest, parts.name};
  return {rest.substr(0, next), rest.substr(next + 1), parts.name};
}

}  // namespace kob

using namespace kob;

int32_t GXS_verify_table_name_length(const WChar* name) {
  return name ? check_table_name(name) : GXE_NULL_POINTER;
}

int32_t GXS_verify_column_name_length(const WChar* name, int32_t limit) {
  if (!name) return GXE_NULL_POINTER;
  const TextView all(name);
  if (all.empty() || all.size() > kMaxColumnName) return GXE_INVALID_PARAMETER;
  if (has_half_character(all)) return GXE_CODEPAGE_CONVERSION;
  const size_t dot = find_last_unquoted(all, u'.');
  const TextView column = dot == TextView::npos ? all : all.substr(dot + 1);
  if (static_cast<int64_t>(column.size()) > limit) return GXE_IRREGULAR_NAME;
  return dot == TextView::npos ? GXE_SUCCESS : check_table_name(all.substr(0, dot));
}

WChar* GXS_dstrchr(const WChar* text, WChar unit, WChar open, WChar close) {
  return find_first(text, unit, open, close);
}
char* GXS_dstrchrA(const char* text, char c, char open, char close) {
  return find_first(text, c, open, close);
}
WChar* GXS_dstrrchr(const WChar* text, WChar unit, WChar, WChar delimiter) {
  const size_t at = find_last(view(text), unit, delimiter);
  return at == TextView::npos ? nullptr : const_cast<WChar*>(text) + at;
}
char* GXS_dstrrchrA(const char* text, char c, char, char delimiter) {
  const size_t at = find_last(std::string_view(text ? text : ""), c, delimiter);
  return at == std::string_view::npos ? nullptr : const_cast<char*>(text) + at;
}

void GXS_strip_delimiters(WChar* text) {
  if (!text || *text != u'"') return;
  TextView inner = TextView(text).substr(1);
  if (!inner.empty()) inner.remove_suffix(1);  // whatever it is; a lone quote has none
  std::char_traits<WChar>::move(text, inner.data(), inner.size());
  text[inner.size()] = 0;
}

void GXS_RemoveSpaces(WChar* text) {
  remove_outer_blanks(text);
}
void GXS_RemoveSpacesA(char* text) {
  remove_outer_blanks(text);
}

// ASCII only: what else is a letter depends on the language of the environment, where "i" may have
// another capital.
char* GXS_LowerCase(char* text) {
  for (char* c = text; c && *c; ++c)
    if (*c >= 'A' && *c <= 'Z') *c += 'a' - 'A';
  return text;
}
char* GXS_UpperCase(char* text) {
  for (char* c = text; c && *c; ++c)
    if (*c >= 'a' && *c <= 'z') *c -= 'a' - 'A';
  return text;
}

void GXS_wstr_remove_list_item(WChar* list, const WChar* item) {
  if (!list || !item || !*item) return;
  const TextView all(list), sought(item);
  size_t length = all.size();
  for (size_t start = 0, end; start < all.size(); start = end + 1) {
    end = std::min(all.find(u';', start), all.size());
    if (all.substr(start, end - start) != sought) continue;
    const TextView rest = all.substr(std::min(end + 1, all.size()));
    std::char_traits<WChar>::move(list + start, rest.data(), rest.size());
    length = start + rest.size();
    break;
  }
  if (length > 0 && list[length - 1] == u';') --length;
  list[length] = 0;
}

int32_t GXS_is_uuid_string(const WChar* text) {
  constexpr std::string_view kForm = "{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}";
  const TextView all = view(text);
  if (all.size() != kForm.size()) return 0;
  for (size_t i = 0; i < all.size(); ++i) {
    const WChar unit = all[i];
    const bool fits =
        kForm[i] == 'x' ? unit < 128 && std::isxdigit(unit) : unit == static_cast<WChar>(kForm[i]);
    if (!fits) return 0;
  }
  return 1;
}

int32_t GXS_name_check(const char* name, int32_t mode) {
  if (!name) return -1;
  const std::string_view all = name;
  if (all.empty() || all.size() > (mode == 1 ? 32u : 14u)) return -1;
  for (const char c : all) {
    const auto byte = static_cast<uint8_t>(c);
    const bool fits = byte < 128 ? std::isalnum(byte) || c == '_' || c == '-' : mode == 1;
    if (!fits) return -1;
  }
  return 0;
}
