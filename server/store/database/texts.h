// Texts between UTF-8, which databases take, and UTF-16, which clients have; names and numbers in
// SQL.
#ifndef KOB_SERVER_STORE_DATABASE_TEXTS_H_
#define KOB_SERVER_STORE_DATABASE_TEXTS_H_

#include <charconv>
#include <concepts>
#include <cstddef>
#include <string>
#include <string_view>

namespace kob::store {

// Empty for half a character, which no text in UTF-8 can hold.
std::string to_utf8(std::u16string_view text);
std::u16string from_utf8(std::string_view text);

// A name as SQL takes it, whatever characters it holds.
std::string quoted(std::u16string_view name);
// Do two names that the database has mean one thing? For SQLite capitals don't matter, for others
// "Name" and name are two. What callers write is looked for first (names.h).
bool is_same_name(std::u16string_view a, std::u16string_view b);
bool is_same_quoted(std::string_view a, std::string_view b);  // the same, as quoted() has them
// Letters, digits and underscores, which can't be anything but a name, and the one that it says.
bool is_word(std::u16string_view name);
// The last place outside of double quotes, or npos.
size_t last_unquoted(std::u16string_view text, char16_t unit);
// Words whose capitals never matter.
bool is_same_word(std::u16string_view a, std::u16string_view b);
bool is_same_word(std::string_view a, std::string_view b);      // of ASCII, as SQL has its own
bool comes_before(const std::string& a, const std::string& b);  // in that order

// As few digits as tell this number from all others, in every language.
template <std::integral Number>
std::string digits_of(Number value) {
  char text[40];
  return {text, std::to_chars(text, text + sizeof text, value).ptr};
}
// Fractions have an exponent where PostgreSQL writes one: "100000" and "0.0001", but "1e+15".
std::string digits_of(double value);
std::string digits_of(float value);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_TEXTS_H_
