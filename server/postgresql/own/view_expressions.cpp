#include "own/view_expressions.h"

#include "own/sql_tokens.h"

namespace kob::store {

std::string for_expression(const std::string& sql, std::u16string_view table) {
  const TablePath path = path_of(table);
  std::string text;
  size_t copied = 0;
  bool is_part = false;  // of a longer name
  for (Tokens token(sql); token;) {
    const std::string_view word = *token;
    const size_t begin = token.begin();
    token.next();
    if (!is_part && *token == "." && letters_of_part(from_utf8(word)) == path.schema) {
      token.next();
      if (letters_of_part(from_utf8(*token)) == path.table) {
        text.append(sql, copied, begin - copied);
        copied = token.begin();
      }
    }
    is_part = word == ".";
  }
  return text.append(sql, copied);
}

}  // namespace kob::store
