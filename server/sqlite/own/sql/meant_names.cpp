/*
 * Gives names the meaning of the standard where SQLite would find another table or column. Both
 * entry points first go through the words of the text, and only a suspicion there leads to the
 * tree: these quick tests may say yes too often, but a wrong no leaves a name unchanged. Tables
 * get their schema after a walk outward through the queries around them. Columns go to
 * MeantColumns, which walks outward through the selects, collects its edits and gives back the
 * changed text, with a refusal where a name stays ambiguous.
 */
#include "own/sql/meant_names.h"

#include <algorithm>
#include <set>
#include <vector>

#include "own/database/dialect.h"
#include "own/sql/blanks.h"
#include "own/sql/column_owners.h"
#include "own/sql/known_tables.h"
#include "own/sql/own_file.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

std::string_view without_quotes(std::string_view word) {
  return word.starts_with('"') && word.size() > 1 ? word.substr(1, word.size() - 2) : word;
}

// --- Tables -------------------------------------------------------------------------------------

bool says(std::string_view name, std::string_view sql) {
  for (Tokens token(sql); token; token.next())
    if (is_same_word(without_quotes(*token), without_quotes(name))) return true;
  return false;
}

// Does a part of a WITH name itself, or one behind it? Looked for without taking the text apart.
bool names_later_ones(std::string_view sql, Tokens part) {
  part.next();
  const size_t first = part.begin();
  // Here the parts may see themselves and each other, so there is nothing to change; is_recursive
  // decides the same for the tree.
  if (part.is("RECURSIVE")) return false;
  while (part) {
    const size_t begin = part.begin();
    const std::string_view name = *part;
    while (part && !part.is("AS")) part.skip();
    while (part && *part != "(") part.next();
    const size_t query = part.begin();
    part.skip();
    // The first range holds the parts before this one, the second its own query. In "WITH a AS
    // (SELECT * FROM b), b AS (SELECT 1)" nothing is found at a, but at b the first range has "a
    // AS (SELECT * FROM b)," and names it.
    if (says(name, sql.substr(first, begin - first)) ||
        says(name, sql.substr(query, part.begin() - query)))
      return true;
    if (*part != ",") break;
    part.next();
  }
  return false;
}

bool may_mean_others(std::string_view sql) {
  if (!has_letters_of(sql, "with")) return false;
  bool has_with = false;
  for (Tokens token(sql); token; token.next()) {
    const bool writes = token.is("INSERT") || token.is("UPDATE") || token.is("DELETE");
    // What is changed may be called like a part of the WITH before it, whatever the parts name
    // themselves.
    if (writes && has_with) return true;
    if (!token.is("WITH")) continue;
    if (names_later_ones(sql, token)) return true;
    has_with = true;
  }
  return false;
}

bool is_recursive(const SqlQuery& query) {
  Tokens word(query.with);
  word.next();
  return word.is("RECURSIVE");
}

// Does SQLite take the name for a part of a WITH, and the standard for a table?
bool means_table(const SqlTable& table, const SqlQuery* query) {
  if (table.query || !table.schema.empty()) return false;
  bool is_hidden = false;
  for (const SqlQuery* below = nullptr; query; below = query, query = query->around) {
    const auto is_it = [&](const SqlQuery::Named& one) {
      return is_same_word(unquoted(one.name), unquoted(table.name));
    };
    const auto found = std::ranges::find_if(query->named, is_it);
    if (found == query->named.end()) continue;
    const auto own = std::ranges::find_if(
        query->named, [&](const SqlQuery::Named& one) { return one.query.get() == below; });
    // A part sees only those before it. In "WITH visits AS (SELECT * FROM visits)" both are at 0,
    // so the inner name is no part but a table. Coming from the selects behind the WITH, `own` is
    // the end, and a part that is found is before it and meant.
    if (found < own || is_recursive(*query)) return false;
    // No answer yet: a query further out may have a part of this name that is in sight.
    is_hidden = true;
  }
  return is_hidden;
}

// --- Columns ------------------------------------------------------------------------------------

bool is_row_id(std::string_view name) {
  constexpr std::string_view kNames[] = {"oid", "rowid", "_rowid_"};
  return std::ranges::any_of(kNames, [&](auto one) { return is_same_word(one, name); });
}

// What a SELECT gives, one word after the other: does it say "no AS id" or "no id"?
class GivenNames {
 public:
  void begin() {
    is_within_ = true;
    is_behind_value_ = false;
  }
  void end_brackets() { is_behind_value_ = is_within_; }
  bool has(const Tokens& word) {
    is_within_ &= !word.is("FROM");
    if (!is_within_) return false;
    const char first = (*word)[0];
    const bool is_value = is_number(*word),
               is_sign = !is_value &&
                         std::string_view(",.+-*/%|&<>=~").find(first) != std::string_view::npos,
               is_name = !is_sign && !is_value;
    // Two words without a sign between them: in "no AS id" it is the AS that is found. "CASE WHEN"
    // is found as well, which only costs a look at the tree.
    if (is_behind_value_ && is_name) return true;
    is_behind_value_ = !is_sign && !word.is("DISTINCT") && !word.is("ALL");
    return false;
  }

 private:
  bool is_within_ = false, is_behind_value_ = false;
};

// One that may see columns around it: no part of a WITH, as rows at a state are.
bool has_sub_select(std::string_view sql) {
  for (size_t at = sql.find('('); at != sql.npos; at = sql.find('(', at + 1)) {
    const Tokens first(sql.substr(at + 1));
    if (!first.is("SELECT") && !first.is("WITH")) continue;
    const std::string_view before =
        sql.substr(0, sql.substr(0, at).find_last_not_of(kBlanksOfSql) + 1);
    if (!is_same_word(before.substr(before.find_last_of(kBlanksOfSql) + 1), "AS")) return true;
  }
  return false;
}

// Looked for in each statement, so that this takes nothing apart.
bool may_hide_columns(std::string_view sql) {
  if (!has_sub_select(sql)) return false;
  std::vector<GivenNames> open(1);  // for each bracket
  Tokens token(sql);
  // Begins at the second word: what a SELECT at the very start gives has no columns around it that
  // it could hide.
  for (token.next(); token; token.next()) {
    if (*token == "(") {
      open.emplace_back();
    } else if (*token == ")") {
      if (open.size() > 1) open.pop_back();
      open.back().end_brackets();
    } else if (token.is("SELECT")) {
      open.back().begin();
    } else if (is_row_id(without_quotes(*token)) || open.back().has(token)) {
      return true;
    }
  }
  return false;
}

// "n % 2 AS "Status" ... GROUP BY "Status""
bool may_group_by_given_name(std::string_view sql) {
  if (sql.find('"') == sql.npos || !has_letters_of(sql, "group")) return false;
  std::vector<std::string_view> given;
  std::string_view before;
  bool groups = false;
  for (Tokens token(sql); token; token.next()) {
    // A quoted word right behind a comma or BY is taken for a term, another one for a given name
    // unless a point is in front. So "Status" is kept when it stands behind AS, and found again
    // behind BY once GROUP has been seen.
    const bool is_quoted = (*token)[0] == '"',
               is_term = before == "," || is_same_word(before, "BY");
    if (is_quoted && groups && is_term && std::ranges::count(given, *token) &&
        *Tokens(sql.substr(token.end())) != ".")
      return true;
    if (is_quoted && !is_term && before != ".") given.push_back(*token);
    groups |= token.is("GROUP");
    before = *token;
  }
  return false;
}

class MeantColumns {
 public:
  MeantColumns(Session& s, const WordedText& text)
      : statement_(text.tree()), owners_(s, text), edits_(text.sql()) {}

  Wording word() {
    std::set<const SqlExpression*> terms;  // which may be what a SELECT gives
    for (const SqlQuery* query : queries_of(statement_)) {
      // Terms are known by their address, so only a name that is the whole term is left alone; in
      // "ORDER BY id + 1" the id is still looked at.
      for (const SqlExpression& term : query->order) terms.insert(&term);
      for (const auto& select : query->selects)
        for (const SqlExpression& group : select->groups) {
          terms.insert(&group);
          group_by_given_name(*select, group);
        }
    }
    visit(statement_, [&](const SqlExpression& e) {
      if (e.kind == Kind::kName && owner_in(e.word).empty() && !terms.contains(&e)) name_owner(e);
    });
    edits_.keep_names(statement_.query());
    wording_.sql = edits_.changed_text();
    return std::move(wording_);
  }

 private:
  static bool hides(const SqlSelect& select, const std::string& name) {
    return (is_row_id(name) && !select.tables.empty()) ||
           std::ranges::any_of(select.items, [&](const SqlSelect::Item& item) {
             return !item.name.empty() && is_same_word(unquoted(item.name), name);
           });
  }

  void name_owner(const SqlExpression& e) {
    const std::string name = unquoted(e.word);
    // The innermost select that hides the name, looked for from its own place outward. Without
    // one, or with nothing around it, no edit is needed.
    const SqlSelect* hiding = e.scope;
    while (hiding && !hides(*hiding, name)) hiding = around(*hiding);
    if (!hiding || !around(*hiding)) return;
    bool is_hidden = false;
    for (const SqlSelect* select = e.scope; select; select = around(*select)) {
      const std::vector<const SqlTable*> owners = owners_.in(*select, e.word);
      if (!owners.empty()) {
        // The server's own expressions for the rows of a state have their ids as a column.
        const bool is_id =
            is_same_word(name, kRowIdOfOthers) && is_table_expression(*owners[0], select->query);
        if (is_hidden && !is_id) write_owners(e, *select, owners);
        return;
      }
      // Set after the select's own tables have been asked: if they have the column, it is theirs
      // and stays as it is. With "(SELECT no AS id FROM u WHERE t_id = id)" in a DELETE from t, u
      // has no id, so the name counts as hidden when t is reached, and becomes t.id.
      is_hidden |= select == hiding;
    }
  }

  void write_owners(const SqlExpression& e, const SqlSelect& select,
                    const std::vector<const SqlTable*>& owners) {
    std::string all;
    for (const SqlTable* owner : owners)
      if (!owner->called().empty()) add_to(all, owner->owner() + std::string(e.word));
    // Without a join that shares columns the name could be any of them, so the statement is
    // refused and the choices are listed. With one, the id of a and b becomes "coalesce(a.id,
    // b.id)".
    if (owners.size() > 1 && select.joins.empty())
      wording_.refused = {kWrongSql, from_utf8("several tables have a column " +
                                               std::string(e.word) + ": write one of " + all)};
    else if (!all.empty())  // tables that share a column may have it from either side
      edits_.replace(e.word, owners.size() > 1 ? "coalesce(" + all + ")" : all);
  }

  void group_by_given_name(const SqlSelect& select, const SqlExpression& group) {
    if (group.kind != Kind::kName || !group.word.starts_with('"')) return;
    const std::string name = unquoted(group.word);
    const auto given = std::ranges::find_if(
        select.items, [&](const SqlSelect::Item& item) { return unquoted(item.name) == name; });
    // A star stands for a number of columns that is not counted here, so behind one the place is
    // unknown.
    const bool has_place = std::none_of(select.items.begin(), given, [](const auto& item) {
      return item.value.kind == Kind::kStar;
    });
    const bool is_column = std::ranges::any_of(select.tables, [&](const SqlTable& table) {
      return std::ranges::count(owners_.columns_of(select, table), name) > 0;
    });
    // Places count from 1: in `SELECT n, n % 2 AS "Status"` the item has index 1 and the term
    // becomes 2. If a table has a column of exactly this name, that is meant and the name stays.
    if (given != select.items.end() && has_place && !is_column)
      edits_.replace(group.text, std::to_string(given - select.items.begin() + 1));
  }

  const SqlStatement& statement_;
  ColumnOwners owners_;
  SqlEdits edits_;
  Wording wording_;
};

}  // namespace

std::string with_meant_tables(Session& s, const WordedText& text) {
  if (!may_mean_others(text.sql())) return {};
  const SqlStatement& statement = text.tree();
  const AsItStands questions(s);
  const std::string file = file_of_definition(text.sql());
  SqlEdits edits(text.sql());
  const auto name_schema = [&](const SqlTable& table) {
    const std::string schema = file.empty() ? schema_of(s, unquoted(table.name)) : file;
    if (!schema.empty()) edits.surround(table.text, quoted(from_utf8(schema)) + ".", "");
  };
  for (const SqlQuery* query : queries_of(statement))
    for (const auto& select : query->selects)
      for (const SqlTable& table : select->tables) {
        // The target is known by its address and has a rule of its own: it is never a part of a
        // WITH, so the order of the parts does not matter, only whether its bare name would be
        // taken for one.
        const bool is_changed = statement.writes() && &table == &statement.target();
        if (is_changed ? table.schema.empty() && is_table_expression(table, query)
                       : means_table(table, query))
          name_schema(table);
      }
  return edits.changed_text();
}

Wording with_meant_columns(Session& s, const WordedText& text) {
  const std::string_view sql = text.sql();
  if (!may_hide_columns(sql) && !may_group_by_given_name(sql)) return {};
  return text.tree().is_whole() ? MeantColumns(s, text).word() : Wording();
}

}  // namespace kob::store
