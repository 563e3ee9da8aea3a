#include "own/sql/dates_in_sql.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>

#include "own/sql/blanks.h"
#include "own/sql/dated_statement.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

// --- Which statements have dates ----------------------------------------------------------------

// Of what a statement reads and writes, the tables that have dates.
void add_tables(Session& s, const std::vector<FoundTable>& named, bool has_text,
                std::vector<FoundTable>* tables) {
  for (const FoundTable& table : named) {
    // Only the text of a client compares what the server keeps with a text.
    const bool counts = !is_sqlites(table.name) && (has_text || !is_servers(table.name));
    if (counts && !dates_of(s, table).empty()) tables->push_back(table);
  }
}

// SQLite doesn't tell that a statement reads the columns that USING and NATURAL compare.
std::vector<FoundTable> joined_tables(const WordedText& text) {
  std::vector<FoundTable> tables;
  if (!has_letters_of(text.sql(), "using") && !has_letters_of(text.sql(), "natural")) return tables;
  for (const SqlQuery* query : queries_of(text.tree()))
    for (const auto& select : query->selects)
      for (const SqlTable& table : select->tables)
        if (!select->joins.empty() && !table.query) tables.push_back(name_of(table));
  return tables;
}

// --- Their words --------------------------------------------------------------------------------

// For "a.day = b.seen" SQLite makes an index by itself, but not for a CASE around these, where
// another program may have left texts. To make it a table is read as a whole, and so can we, to
// find none.
Wording with_dates(Session& s, const WordedText& text, const std::vector<FoundTable>& tables,
                   const std::set<int>& certain) {
  DatedStatement dates(s, text, tables, DatedStatement::For::kNow, certain);
  Wording wording = dates.word();
  if (wording.refused && dates.doubtful().size() > certain.size())
    return with_dates(s, text, tables, dates.doubtful());
  if (wording.refused || wording.sql.empty() || !dates.may_join()) return wording;
  Wording reading =
      DatedStatement(s, text, tables, DatedStatement::For::kReadingAll, certain).word();
  const std::string question =
      "EXPLAIN QUERY PLAN " +
      std::string(explained(reading.sql.empty() ? text.sql() : reading.sql));
  Statement plan = s.database.prepare(question);
  bool has_own_index = false, reads_all = false, reads_part = false;
  while (plan.step()) {
    constexpr int kDetail = 3;
    const std::string_view detail = plan.bytes(kDetail);
    const bool is_automatic = detail.find("AUTOMATIC") != detail.npos;
    has_own_index |= is_automatic;
    reads_all |= detail.starts_with("SCAN");
    reads_part |= detail.starts_with("SEARCH") && !is_automatic;
  }
  return plan.is_done() && has_own_index && (reads_all || !reads_part) ? reading : wording;
}

}  // namespace

// Looked for in each statement, so that this takes no tokens.
bool makes_dates(std::string_view sql) {
  if (has_letters_of(sql, "current_")) return true;
  constexpr std::string_view kTypes[] = {"date",   "time", "realdate", "uuid",
                                         "string", "char", "bpchar"};
  for (size_t at = sql.find_first_of("sS"); at < sql.size(); at = sql.find_first_of("sS", at + 1)) {
    const size_t type = std::min(sql.find_first_not_of(kBlanksOfSql, at + 1), sql.size());
    if (at == 0 || !is_same_letter(sql[at - 1], 'a') || type == at + 1) continue;
    if (std::ranges::any_of(kTypes, [&](std::string_view word) {
          return is_same_word(sql.substr(type, word.size()), word);
        }))
      return true;
  }
  return false;
}

std::vector<FoundTable> tables_with_dates(Session& s, const Prepared& statement,
                                          const WordedText& text) {
  std::vector<FoundTable> tables;
  const bool has_text = text.sql().find('\'') != std::string_view::npos;
  if (!statement.changes_everything) {
    add_tables(s, statement.tables, has_text, &tables);
    add_tables(s, joined_tables(text), has_text, &tables);
  } else if (text.tree().is_whole()) {
    // SQLite itself looks at the tables of a view only when it is read.
    const Statement shown = s.database.prepare(text.tree().query().text);
    if (shown.ok()) add_tables(s, shown.prepared().tables, has_text, &tables);
  }
  return tables;
}

Wording with_dates(Session& s, const WordedText& text, const std::vector<FoundTable>& tables) {
  return with_dates(s, text, tables, {});
}

}  // namespace kob::store
