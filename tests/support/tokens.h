// Does the reader of SQL in a server library divide texts as the database does?
#ifndef KOB_TESTS_SUPPORT_TOKENS_H_
#define KOB_TESTS_SUPPORT_TOKENS_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "server/store/database/sql_tokens.h"

namespace kob::test {

// A part of a text, and what the reader finds first in it.
struct Rest {
  std::string sql, text;
  size_t begin = 0, place = 0;
  std::string found;
};

// Texts of all that SQL is made of, and of what it isn't, without any sense.
inline std::vector<Rest> random_rests(int num_texts) {
  constexpr const char* kPieces[] = {
      "",       " ",      " ",      " ",      "\t", "\n", "\r",      "\f",   "\v",
      "\uFEFF", "\uFEFF", "\u00A0", "\u3000", "--", "/*", "*/",      "/**/", "'",
      "'",      "\"",     "`",      "[",      "]",  "$$", "$t$",     "\\",   "SELECT",
      "where",  "a",      "_b",     "é",      "x",  "X",  "e",       "E",    "b",
      "n",      "u&",     "a$b",    "0",      "1",  "27", "1.5",     ".5",   "1e5",
      "2.e+3",  "0x1f",   "+",      "-",      "*",  "/",  "%",       "=",    "<",
      ">",      "!",      "|",      "&",      "~",  "#",  "@",       "^",    "?",
      "?2",     ":",      ":a",     "@b",     "#c", "$d", "$1",      "::",   "(",
      ")",      "{",      "}",      ",",      ";",  ".",  "'it''s'", "'\\'", "\"a\"\"b\"",
      "[c d]",  "x'00'",  "\x01",   "\x7f"};
  std::mt19937 random(7);
  const auto below = [&](size_t count) { return random() % count; };
  std::vector<Rest> rests;
  for (int i = 0; i < num_texts; ++i) {
    std::string text;
    for (size_t count = 1 + below(9); count > 0; --count) {
      const char* const piece = kPieces[below(std::size(kPieces))];
      text.append(piece, std::max<size_t>(std::strlen(piece), 1));  // "" is a zero byte
    }
    size_t end = 0;
    for (kob::store::Tokens token(text); end <= text.size(); token.next()) {
      rests.push_back({text.substr(end), text, token.begin() - end, end, std::string(*token)});
      if (!token) break;
      end = token.end();
    }
  }
  return rests;
}

// Where a database expects one certain word, it complains of any other one, and tells that. Nothing
// for a text that it refuses to divide.
inline std::optional<std::string> word_in(std::string_view complaint) {
  const size_t first = complaint.find('"'), last = complaint.rfind('"');
  if (complaint == "incomplete input" || complaint == "syntax error at end of input") return "";
  const bool is_divided = complaint.starts_with("near ") || complaint.starts_with("syntax error");
  if (!is_divided || first == last) return std::nullopt;
  return std::string(complaint.substr(first + 1, last - first - 1));
}

// `divided`: with what words begin of which the reader makes several.
inline void expect_word(const Rest& rest, const std::string& word, std::string_view divided) {
  const bool is_divided = !word.empty() && divided.find(word[0]) != divided.npos;
  const bool is_same =
      is_divided ? !rest.found.empty() && word.starts_with(rest.found) : word == rest.found;
  EXPECT_TRUE(is_same && (word.empty() || rest.sql.compare(rest.begin, word.size(), word) == 0))
      << "[" << rest.text << "] from " << rest.place << ": [" << rest.found
      << "], for the database [" << word << "]";
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_TOKENS_H_
