/*
 * Moves from token to token; skip() counts parentheses until they are closed or the text ends.
 */
#include "server/store/database/sql_tokens.h"

namespace kob::store {

void Tokens::next() {
  const size_t last = end();
  begin_ = blanks_from(last);
  length_ = begin_ < sql_.size() ? length_at(begin_) : 0;
  // Looks through the blanks before the token as well.
  if (sql_.substr(last, end() - last).find('\0') == sql_.npos) return;
  begin_ = sql_.size();
  length_ = 0;
  is_open_ = true;
}

void Tokens::skip() {
  int depth = 0;
  do {
    depth += (**this == "(") - (**this == ")");
    next();
  } while (depth > 0 && *this);
}

}  // namespace kob::store
