// The words and signs of a text of SQL, divided as the database at hand divides it.
#ifndef KOB_SERVER_STORE_DATABASE_SQL_TOKENS_H_
#define KOB_SERVER_STORE_DATABASE_SQL_TOKENS_H_

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "server/store/database/texts.h"

namespace kob::store {

// The tokens of a text, each with its place there: what the database takes for one word is one here
// (tests/tokens_test.cpp). Blanks and comments are none. Only an operator of several signs may be
// divided into these, and for PostgreSQL "1.5" and "x'00'", too.
class Tokens {
 public:
  explicit Tokens(std::string_view sql) : sql_(sql) { next(); }
  std::string_view operator*() const { return sql_.substr(begin_, length_); }
  explicit operator bool() const { return length_ > 0; }
  size_t begin() const { return begin_; }
  size_t end() const { return begin_ + length_; }
  void next();
  // Goes behind the token, or behind the whole of what stands in parentheses.
  void skip();
  bool is(std::string_view word) const {
    return length_ == word.size() && is_same_word(**this, word);
  }

  // A quoted text or a comment had no end, or there is a zero byte, behind which no database reads
  // on. There are no tokens behind it.
  bool is_open() const { return is_open_; }
  // The text ends within a comment that a line feed would end.
  bool ends_in_comment() const { return ends_in_comment_; }

 private:
  // What each database does in its own way (own/database/sql_tokens.cpp). Both see where the text
  // is open.
  size_t blanks_from(size_t place);  // where the next token begins
  size_t length_at(size_t place);    // of the one that begins there

  const std::string_view sql_;
  size_t begin_ = 0, length_ = 0;
  bool is_open_ = false, ends_in_comment_ = false;
};

// Does it stand there, within parentheses or not, as a word of SQL?
inline bool says_word(std::string_view sql, std::string_view word) {
  for (Tokens token(sql); token; token.next())
    if (token.is(word)) return true;
  return false;
}

// Of words in a text, where signs that are no letters hardly matter.
inline bool is_same_letter(char a, char b) {
  return (a | 0x20) == (b | 0x20);
}
inline bool has_letters_of(std::string_view text, std::string_view word) {
  return !std::ranges::search(text, word, is_same_letter).empty();
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_SQL_TOKENS_H_
