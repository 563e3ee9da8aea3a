// Where PostgreSQL divides a text of SQL.
#include "server/store/database/sql_tokens.h"

#include <algorithm>

namespace kob::store {
namespace {

bool is_space(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
bool is_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' ||
         static_cast<unsigned char>(c) > 127;
}
bool is_digit(char c) {
  return c >= '0' && c <= '9';
}
size_t length_of_word(std::string_view rest) {
  const auto end = std::ranges::find_if_not(
      rest, [](char c) { return is_letter(c) || is_digit(c) || c == '$'; });
  return static_cast<size_t>(end - rest.begin());
}
// "$" behind one begins something else.
size_t length_of_number(std::string_view rest) {
  const std::string_view word = rest.substr(0, length_of_word(rest));
  return std::min(word.size(), word.find('$'));
}

// Comments stand in each other: "/* a /* b */ c */" is one.
size_t length_of_comment(std::string_view rest, bool* is_open) {
  int depth = 0;
  for (size_t i = 0; i + 1 < rest.size(); ++i) {
    const std::string_view sign = rest.substr(i, 2);
    depth += (sign == "/*") - (sign == "*/");
    i += sign == "/*" || sign == "*/";
    if (depth == 0) return i + 1;
  }
  *is_open = true;
  return rest.size();
}

// From a quote to the next one of its kind. A doubled quote is a letter of the text, and with
// escapes also one behind a backslash.
size_t length_of_text(std::string_view rest, bool has_escapes, bool* is_open) {
  for (size_t i = 1; i < rest.size(); ++i) {
    if (has_escapes && rest[i] == '\\') {
      ++i;
    } else if (rest[i] == rest[0]) {
      if (i + 1 == rest.size() || rest[i + 1] != rest[0]) return i + 1;
      ++i;
    }
  }
  *is_open = true;
  return rest.size();
}

}  // namespace

size_t Tokens::blanks_from(size_t i) {
  while (i < sql_.size()) {
    const std::string_view rest = sql_.substr(i);
    if (is_space(rest[0])) {
      ++i;
    } else if (rest.starts_with("--")) {
      const size_t end = sql_.find_first_of("\r\n", i);
      ends_in_comment_ = end == sql_.npos;
      i = std::min(end, sql_.size());
    } else if (rest.starts_with("/*")) {
      i += length_of_comment(rest, &is_open_);
    } else {
      break;
    }
  }
  return i;
}

size_t Tokens::length_at(size_t place) {
  const std::string_view rest = sql_.substr(place);
  if (rest[0] == '\'' || rest[0] == '"') return length_of_text(rest, false, &is_open_);
  if ((rest[0] == 'E' || rest[0] == 'e') && rest.substr(1).starts_with('\'')) {
    const size_t end = 1 + length_of_text(rest.substr(1), true, &is_open_);
    // A text on the next line would belong to this one, with its escapes. Nobody writes that but to
    // deceive, so it is taken for one without an end.
    const size_t next = blanks_from(place + end);
    is_open_ |= next < sql_.size() && next > place + end && sql_[next] == '\'';
    return is_open_ ? rest.size() : end;
  }
  if (rest[0] == '$' && rest.size() > 1 && is_digit(rest[1]))
    return 1 + length_of_number(rest.substr(1));
  if (rest[0] == '$') {  // "$tag$ anything $tag$"
    const size_t tag = rest.find('$', 1);
    const bool is_tag = tag != rest.npos &&
                        std::all_of(rest.begin() + 1, rest.begin() + static_cast<ptrdiff_t>(tag),
                                    [](char c) { return is_letter(c) || is_digit(c); });
    if (!is_tag) return 1;
    const size_t end = rest.find(rest.substr(0, tag + 1), tag + 1);
    is_open_ |= end == rest.npos;
    return end == rest.npos ? rest.size() : end + tag + 1;
  }
  return is_digit(rest[0]) ? length_of_number(rest) : std::max<size_t>(length_of_word(rest), 1);
}

}  // namespace kob::store
