#include "server/store/database/sql_tokens.h"

#include "server/store/database/texts.h"

namespace kob::store {

void Tokens::next() {
  begin_ = blanks_from(end());
  length_ = begin_ < sql_.size() ? length_at(begin_) : 0;
}

void Tokens::skip() {
  int depth = 0;
  do {
    depth += (**this == "(") - (**this == ")");
    next();
  } while (depth > 0 && *this);
}

bool Tokens::is(std::string_view word) const {
  return is_same_word(**this, word);
}

}  // namespace kob::store
