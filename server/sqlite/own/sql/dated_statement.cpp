#include "own/sql/dated_statement.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/tables/whole_numbers.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

std::vector<DeclaredType> with_dates(const std::set<int>& places) {
  std::vector<DeclaredType> types(places.empty() ? 0 : *places.rbegin(), {0, 0});
  for (const int place : places) types[place - 1].kob_type = GX_DATE_TYPE;
  return types;
}

Wording DatedStatement::word() {
  if (!statement_.is_whole()) return {};
  queries_ = queries_of(statement_);
  find_names();
  for (const SqlStatement::Set& set : statement_.sets()) leave(set.value);
  for (const SqlQuery* query : queries_) {
    leave_columns(*query);
    order(*query);
    // Each row of VALUES that is written meets its column, and not the others.
    if (query != statement_.source() || !query->selects[0]->is_row) unite(*query);
    for (const auto& select : query->selects) join(*select);
  }
  write();
  visit(statement_, [this](const SqlExpression& e) {
    const bool is_refused = bool{wording_.refused};
    look_at(e);
    if (changes_rows()) check_texts_among_numbers(e);
    if (!is_refused && wording_.refused) doubt_markers(e);
  });
  convert_markers();
  edits_.keep_names(statement_);
  if (!wording_.refused) wording_.sql = edits_.changed_text();
  return std::move(wording_);
}

// --- What there is ------------------------------------------------------------------------------

bool names_date(std::string_view word) {
  constexpr std::string_view kWords[] = {
      "CURRENT_DATE", "CURRENT_TIMESTAMP", "date",     "datetime", "timestamp",
      "time",         "timestamptz",       "realdate", "uuid",     "string"};
  return std::ranges::any_of(kWords, [&](auto one) { return is_same_word(one, word); });
}

// Those of columns, and those that the statement itself gives.
void DatedStatement::find_names() {
  Names given(comes_before);
  const auto has_own_name = [](const SqlSelect::Item& item) {
    return !item.name.empty() || !item.value.parts.empty() || item.value.query;
  };
  for (const SqlQuery* query : queries_) {
    for (const SqlQuery::Named& named : query->named)
      for (const std::string_view name : named.columns) given.insert(unquoted(name));
    for (const auto& select : query->selects)
      for (const SqlSelect::Item& item : select->items)
        if (select->is_row || has_own_name(item)) given.insert(name_of(*select, item));
  }
  for (Tokens token(sql_); token; token.next()) {
    const std::string name = unquoted(*token);
    if (names_date(*token) || column(name) || given.contains(name))
      names_.push_back(sql_.data() + token.begin());
  }
}

bool DatedStatement::may_be_dated(std::string_view text) const {
  const auto first = std::ranges::lower_bound(names_, text.data());
  return first != names_.end() && *first < text.data() + text.size();
}

const TablesInSql::Column* DatedStatement::column(const std::string& name) const {
  for (const FoundTable& table : tables_)
    for (const TablesInSql::Column& column : dates_of(s_, table))
      if (is_same_word(column.name, name)) return &column;
  return nullptr;
}

Dated DatedStatement::dated(const SqlExpression& e) {
  if (!may_be_dated(e)) return {};
  const ExpressionType type = types_.of(e);
  if (is_text_of_date(type))
    return {GX_DATE_TYPE, is_text_of_day(type) ? GX_SIZE_DATE_ONLY : 0, true,
            is_held_as_text(type)};
  if (is_date(type.kob_type)) return {type.kob_type, type.size};
  if (type.kob_type == GX_UUID_TYPE) {
    if (has_given_uuids(type, true)) return {};  // which are compared as they stand
    return {type.kob_type, 0, false, false, has_given_uuids(type)};
  }
  Dated chosen = first_dated(choices(e));
  chosen.is_given |= chosen.is_uuid();                                     // among texts
  return chosen.is_text && has_letters(type.kob_type) ? Dated{} : chosen;  // "unknown" is none
}

// What a date of several becomes: the one that has the most of it.
Dated DatedStatement::first_dated(const Expressions& all) {
  const auto rank = [](const Dated& is) {
    return !is ? 0 : is.is_moment() ? 4 : is.is_text ? 1 : is.is_half() ? 2 : 3;
  };
  Dated found;
  for (const SqlExpression* e : all)
    if (const Dated is = dated(*e); rank(is) > rank(found)) found = is;
  return found;
}

// Is it a column of a table expression, which may have given it the name of another one?
static bool may_be_renamed(const SqlExpression& name) {
  const std::string owner = unquoted(owner_in(name.word));
  for (const SqlSelect* select = name.scope; select; select = select->query->outer)
    for (const SqlTable& table : select->tables) {
      if (!owner.empty() && !is_same_word(unquoted(table.called()), owner)) continue;
      if (!owner.empty() || is_table_expression(table, select->query))
        return is_table_expression(table, select->query);
    }
  return false;
}

// "day AS d", and in a UNION whatever stands behind the first SELECT: the columns that a name shows
// besides those that are called so. `names` are those behind WITH.
void DatedStatement::find_renamed(const SqlQuery& query,
                                  const std::vector<std::string_view>& names) {
  std::vector<std::string> called;
  for (const std::string_view name : names) called.push_back(unquoted(name));
  const bool go_by_place = query.selects.size() > 1 || !names.empty();
  for (const auto& select : query.selects) {
    size_t place = 0;
    const auto show = [&](const std::string& name, const std::string& column) {
      if (place == called.size()) called.push_back(name);
      if (!is_same_word(called[place], column)) renamed_->emplace_back(called[place], column);
      ++place;
    };
    for (const auto& item : select->items) {
      const SqlExpression& value = item.value;
      if (value.kind != Kind::kStar)
        show(name_of(*select, item),
             value.kind == Kind::kName ? unquoted(column_in(value.word)) : "");
      else if (go_by_place)
        for (const std::string& name : types_.names_of(*select, value.text)) show(name, name);
    }
  }
}

// The columns whose values a name may show. What is computed of them has no texts.
auto DatedStatement::columns_behind(const SqlExpression& name) -> Names {
  const std::string own = unquoted(column_in(name.word));
  Names found({own}, comes_before);
  if (!may_be_renamed(name) && column(own)) return found;
  if (!renamed_) {
    renamed_.emplace();
    for (const SqlQuery* query : queries_) {
      find_renamed(*query, {});
      for (const SqlQuery::Named& named : query->named) find_renamed(*named.query, named.columns);
    }
  }
  for (size_t known = 0; known < found.size();) {
    known = found.size();
    for (const auto& [called, column] : *renamed_)
      if (found.contains(called)) found.insert(column);
  }
  return found;
}

// Whoever writes dates by another program may leave texts among them. An index finds these at once,
// but not where the dates stand behind another column. Without one each row is looked at anyway.
bool DatedStatement::may_hold_text(const SqlExpression& name) {
  const Names wanted = columns_behind(name);
  // What a view computes of dates, as in coalesce(seen, day), has no declaration. It may have the
  // texts of any column: a view leaves them as they are.
  const bool may_be_any = std::ranges::any_of(tables_, [&](const FoundTable& table) {
    return std::ranges::any_of(dates_of(s_, table), [&](const TablesInSql::Column& column) {
      return has_letters(column.kob_type) && wanted.contains(column.name);
    });
  });
  std::string questions;
  for (const FoundTable& table : tables_) {
    if (is_servers(table.name)) continue;
    for (const TablesInSql::Column& date : dates_of(s_, table)) {
      if (date.kob_type != GX_DATE_TYPE || !(may_be_any || wanted.contains(date.name))) continue;
      if (date.index != date.kFirst && !reads_all_) return true;
      add_to(questions,
             "EXISTS (SELECT 1 FROM " + quoted(table) + " WHERE " + quoted(from_utf8(date.name)) +
                 " >= '')",
             " OR ");
    }
  }
  if (questions.empty()) return false;
  const std::string question = "SELECT 1 WHERE " + questions;
  if (s_.database.prepare(question).step()) return true;
  if (wording_.unless.find(questions) == wording_.unless.npos)
    wording_.unless += (wording_.unless.empty() ? "SELECT 1 WHERE " : " OR ") + questions;
  return false;
}

// Does ORDER BY or GROUP BY mean a column of the result, by its place or its name?
static bool means_item(const SqlExpression& term, const SqlSelect& select, size_t item) {
  size_t place = 0;
  if (term.kind == Kind::kNumber)
    std::from_chars(term.text.data(), term.text.data() + term.text.size(), place);
  return place == item + 1 ||
         (term.kind == Kind::kName &&
          is_same_word(unquoted(term.word), name_of(select, select.items[item])));
}

// A column that a query gives may have texts: whoever gets them takes them for dates, or makes them
// so where they are compared. But not where the query itself compares them, which UNION ALL
// doesn't.
void DatedStatement::leave_columns(const SqlQuery& query) {
  const bool are_ordered = query.selects.size() > 1 && !query.order.empty(),
             are_compared = query.outer || query.is_distinct || are_ordered;
  for (const auto& select : query.selects) {
    for (size_t i = 0; i < select->items.size(); ++i) {
      const auto is_it = [&](const SqlExpression& term) { return means_item(term, *select, i); };
      const bool is_ordered = std::ranges::any_of(query.order, is_it);
      if (!are_compared && !select->is_distinct && !is_ordered &&
          std::ranges::none_of(select->groups, is_it))
        leave(select->items[i].value);
      for (const SqlExpression& term : query.order)
        if (is_it(term)) leave(term);
    }
  }
}

}  // namespace kob::store
