// Where SQLite divides a text of SQL.
#include "server/store/database/sql_tokens.h"

#include <algorithm>
#include <array>

namespace kob::store {
namespace {

// Each statement of a client's is divided, so it takes no question to know a letter.
enum class Sign : char { kOther, kBlank, kOfWord };
constexpr std::array<Sign, 256> kSigns = [] {
  std::array<Sign, 256> signs{};
  for (const unsigned char c : {' ', '\t', '\n', '\v', '\f', '\r'}) signs[c] = Sign::kBlank;
  for (size_t c = 0; c < signs.size(); ++c)
    if ((c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' ||
        c == '$' || c > 127)
      signs[c] = Sign::kOfWord;
  return signs;
}();

bool is_space(char c) {
  return kSigns[static_cast<unsigned char>(c)] == Sign::kBlank;
}
bool is_of_word(char c) {
  return kSigns[static_cast<unsigned char>(c)] == Sign::kOfWord;
}
bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

// Where Windows has saved a text it begins with this mark, and where several were joined they have
// it in the middle. Within a word it is a letter.
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

bool is_hex_digit(char c) {
  return is_digit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'f');
}

// "1.5e+3" or "0x1f". Letters right behind the first one belong to it, too, and SQLite refuses
// that.
size_t length_of_number(std::string_view rest) {
  size_t end = 0;
  if (rest.size() > 2 && rest[0] == '0' && (rest[1] | 0x20) == 'x' && is_hex_digit(rest[2])) {
    for (end = 3; end < rest.size() && is_hex_digit(rest[end]);) ++end;
    return end;
  }
  const auto has_digit = [&](size_t place) { return place < rest.size() && is_digit(rest[place]); };
  while (has_digit(end)) ++end;
  if (end < rest.size() && rest[end] == '.') ++end;
  while (has_digit(end)) ++end;
  if (end < rest.size() && (rest[end] == 'e' || rest[end] == 'E')) {
    const bool has_sign = end + 1 < rest.size() && (rest[end + 1] == '+' || rest[end + 1] == '-');
    if (has_digit(end + 1 + has_sign)) end += 1 + has_sign;
  }
  while (end < rest.size() && is_of_word(rest[end])) ++end;
  return end;
}

// "$a::b(anything but blanks)", as in Tcl; other brackets in it count nothing. More than there is
// when the bracket has no end.
size_t length_of_variable(std::string_view rest) {
  size_t end = 1;
  for (bool has_name = false; end < rest.size(); ++end) {
    if (is_of_word(rest[end])) {
      has_name = true;
    } else if (rest[end] == '(' && has_name) {
      while (++end < rest.size() && !is_space(rest[end]) && rest[end] != ')') {
      }
      return end + 1;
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
    } else if (rest[0] != '-' && rest[0] != '/' && rest[0] != kByteOrderMark[0]) {
      break;
    } else if (rest.starts_with(kByteOrderMark)) {
      i += kByteOrderMark.size();
    } else if (rest.starts_with("--")) {
      const size_t end = sql_.find('\n', i);
      ends_in_comment_ = end == sql_.npos;
      i = std::min(end, sql_.size());
    } else if (rest.starts_with("/*") && rest.size() > 2 && rest[2] != '\0') {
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
  const char first = rest[0], second = rest.size() > 1 ? rest[1] : ' ';
  if (is_digit(first) || (first == '.' && is_digit(second))) return length_of_number(rest);
  const bool is_blob = second == '\'' && (first == 'x' || first == 'X');  // x'00'
  if (is_of_word(first) && first != '$' && !is_blob) {
    size_t end = 1;
    while (end < rest.size() && is_of_word(rest[end])) ++end;
    return end;
  }
  if (is_blob || first == '\'' || first == '"' || first == '`' || first == '[') {
    const char quote = is_blob ? second : first == '[' ? ']' : first;
    size_t end = rest.find(quote, is_blob ? 2 : 1);
    // A doubled quote is a letter of the text.
    while (!is_blob && quote != ']' && end != rest.npos && end + 1 < rest.size() &&
           rest[end + 1] == quote)
      end = rest.find(quote, end + 2);
    is_open_ |= end == rest.npos;
    return end == rest.npos ? rest.size() : end + 1;
  }
  if (first == '?') {  // with its number
    size_t end = 1;
    while (end < rest.size() && is_digit(rest[end])) ++end;
    return end;
  }
  const bool is_variable = first == '$' || first == '@' || first == '#' || first == ':';
  const size_t length = is_variable ? length_of_variable(rest) : 1;
  is_open_ |= length > rest.size();
  return std::min(length, rest.size());
}

}  // namespace kob::store
