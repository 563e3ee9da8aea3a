#include "server/store/database/sql_tokens.h"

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

}  // namespace kob::store
