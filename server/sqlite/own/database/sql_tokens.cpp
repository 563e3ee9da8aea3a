// Where SQLite divides a text of SQL.
#include "server/store/database/sql_tokens.h"

#include <algorithm>
#include <cctype>

namespace kob::store {
namespace {

bool is_space(char c) {
  return std::isspace(static_cast<unsigned char>(c));
}
bool is_of_word(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$' ||
         static_cast<unsigned char>(c) > 127;
}

// "$a::b(anything but blanks)", as in Tcl; other brackets in it count nothing.
size_t length_of_variable(std::string_view rest) {
  size_t end = 1;
  for (bool has_name = false; end < rest.size(); ++end) {
    if (is_of_word(rest[end])) {
      has_name = true;
    } else if (rest[end] == '(' && has_name) {
      while (++end < rest.size() && !is_space(rest[end]) && rest[end] != ')') {
      }
      return std::min(end + 1, rest.size());
    } else if (rest.substr(end).starts_with("::")) {
      ++end;
    } else {
      break;
    }
  }
  return end;
}

}  // namespace

size_t Tokens::blanks_from(size_t i) {
  while (i < sql_.size()) {
    const std::string_view rest = sql_.substr(i);
    if (is_space(rest[0])) {
      ++i;
    } else if (rest.starts_with("--")) {
      const size_t end = sql_.find('\n', i);
      ends_in_comment_ = end == sql_.npos;
      i = std::min(end, sql_.size());
    } else if (rest.starts_with("/*")) {
      const size_t end = sql_.find("*/", i + 2);
      is_open_ |= end == sql_.npos;
      i = end == sql_.npos ? sql_.size() : end + 2;
    } else {
      break;
    }
  }
  return i;
}

size_t Tokens::length_at(size_t place) {
  const std::string_view rest = sql_.substr(place);
  if (std::string_view("'\"`[").find(rest[0]) != rest.npos) {
    const char quote = rest[0] == '[' ? ']' : rest[0];
    size_t end = rest.find(quote, 1);
    // A doubled quote is a letter of the text.
    while (quote != ']' && end != rest.npos && end + 1 < rest.size() && rest[end + 1] == quote)
      end = rest.find(quote, end + 2);
    is_open_ |= end == rest.npos;
    return end == rest.npos ? rest.size() : end + 1;
  }
  if (std::string_view("$@#:").find(rest[0]) != rest.npos) return length_of_variable(rest);
  const auto word = std::ranges::find_if_not(rest, is_of_word);
  return std::max<size_t>(word - rest.begin(), 1);
}

}  // namespace kob::store
