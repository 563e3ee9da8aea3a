// Words and numbers in the texts of shapes and relations. The C library's functions go by the
// locale: in Turkish "point" is not "POINT".
#ifndef KOB_BASE_GEOMETRY_ASCII_H_
#define KOB_BASE_GEOMETRY_ASCII_H_

#include <charconv>
#include <cmath>
#include <string>

namespace kob::shape::ascii {

inline char upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}
inline bool is_letter(char c) {
  return upper(c) >= 'A' && upper(c) <= 'Z';
}
inline bool is_blank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
// The length of the word, which is in capitals, when the text begins with it in any case; else 0.
inline int match(const char* text, const char* word) {
  int length = 0;
  for (; word[length]; ++length) {
    if (upper(text[length]) != word[length]) return 0;
  }
  return length;
}

// The fewest digits that are read back as the same number. Coordinates have no exponent, which not
// every reader of such texts takes.
inline void append(double value, std::string* text) {
  char digits[32];
  const double size = std::abs(value);
  const bool is_plain = size == 0 || (size >= 1e-9 && size < 1e17);
  const auto format = is_plain ? std::chars_format::fixed : std::chars_format::general;
  text->append(digits, std::to_chars(digits, digits + sizeof digits, value, format).ptr);
}

}  // namespace kob::shape::ascii

#endif  // KOB_BASE_GEOMETRY_ASCII_H_
