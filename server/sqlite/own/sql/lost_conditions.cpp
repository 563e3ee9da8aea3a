/*
 * Puts a SELECT with a RIGHT or FULL JOIN into a SELECT of its own where it is united with others
 * inside another query or a view; a cheap look for the letters spares other texts the tree.
 */
#include "own/sql/lost_conditions.h"

#include <algorithm>

#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

static bool joins_outwards(const SqlSelect& select) {
  return std::ranges::any_of(select.from, [](std::string_view piece) {
    return says_word(piece, "RIGHT") || says_word(piece, "FULL");
  });
}

std::string with_kept_conditions(const WordedText& text) {
  const std::string_view sql = text.sql();
  const bool may_lose_some =
      has_letters_of(sql, "union") && (has_letters_of(sql, "right") || has_letters_of(sql, "full"));
  if (!may_lose_some) return {};
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole()) return {};
  SqlEdits edits(sql);
  for (const SqlQuery* query : queries_of(statement)) {
    // Nothing outside adds conditions to the outermost query of a statement, but whoever selects
    // from a view does.
    const bool is_within_others = query != &statement.query() || statement.makes_view();
    if (!is_within_others || query->selects.size() < 2) continue;
    for (const auto& select : query->selects)
      if (joins_outwards(*select)) edits.surround(select->text, "SELECT * FROM (", ")");
  }
  return edits.changed_text();
}

}  // namespace kob::store
