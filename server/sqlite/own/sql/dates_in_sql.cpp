#include "own/sql/dates_in_sql.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/declared_types.h"
#include "own/sql/expression_types.h"
#include "own/sql/former_rows.h"
#include "own/sql/known_tables.h"
#include "own/sql/shapes_in_sql.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/streams/client_statements.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;
using Columns = TablesWithDates::Columns;

// Of words in a text, where signs that are no letters hardly matter.
bool is_same_letter(char a, char b) {
  return (a | 0x20) == (b | 0x20);
}

bool is_null(const SqlExpression& e) {
  return e.kind == Kind::kConstant && is_same_word(e.word, "NULL");
}

// What a column of GX_TIMESTAMP_TZ holds for a date, in the words of SQLite alone.
constexpr char kMomentOfDate[] = "strftime('%Y-%m-%dT%H:%M:%f+00:00', ";

// --- A statement --------------------------------------------------------------------------------

// What an expression has of dates: a type for which is_date() holds, or none. UUIDs go along, which
// people write in several ways, too.
struct Dated {
  int32_t type = 0, size = 0;
  bool is_text = false;    // as CURRENT_DATE and date(x) are for SQLite
  bool is_column = false;  // that holds such texts
  bool is_given = false;   // of UUIDs: some may be held as somebody has written them
  explicit operator bool() const { return type != 0; }
  bool is_held() const { return type == GX_DATE_TYPE && !is_text; }  // as a Julian day
  bool is_half() const { return size == GX_SIZE_DATE_ONLY || size == GX_SIZE_TIME_ONLY; }
  bool is_moment() const { return type == GX_TIMESTAMP_TZ; }
  bool is_uuid() const { return type == GX_UUID_TYPE; }
};
using Expressions = std::vector<const SqlExpression*>;

// Types of markers, of which those at these places are dates.
std::vector<DeclaredType> with_dates(const std::set<int>& places) {
  std::vector<DeclaredType> types(places.empty() ? 0 : *places.rbegin(), {0, 0});
  for (const int place : places) types[place - 1].kob_type = GX_DATE_TYPE;
  return types;
}

class DatesInSql {
 public:
  // What the file keeps has functions that other programs know, too.
  // kReadingAll: all rows of a table are read anyway, also to see whether there are texts.
  enum class For { kNow, kKeeping, kReadingAll };
  DatesInSql(Session& s, std::string_view sql, std::vector<FoundTable> tables,
             For purpose = For::kNow, std::string_view rows_around = {},
             const std::set<int>& certain = {})
      : s_(s),
        sql_(sql),
        tables_(std::move(tables)),
        statement_(explained(sql), rows_around),
        is_kept_(purpose == For::kKeeping || statement_.makes_view()),
        reads_all_(purpose == For::kReadingAll),
        certain_(certain),
        types_(s, statement_, with_dates(certain)),
        edits_(sql) {}
  Wording word();
  // Are dates of several columns compared, as to join tables by their days?
  bool may_join() const { return may_join_; }
  // "day - ?" is another date, or a number of days: that depends on what is bound. The places of
  // such markers where it can't be a date, beside those that were known.
  const std::set<int>& doubtful() const { return doubtful_; }

 private:
  enum class Use { kComparison, kChoice, kWriting };

  // --- What there is
  void find_names();
  bool may_be_dated(std::string_view text) const;
  bool may_be_dated(const SqlExpression& e) const { return may_be_dated(e.text); }
  Dated dated(const SqlExpression& e);
  Dated first_dated(const Expressions& all);
  Dated date_of_texts(const Expressions& all);
  const TablesWithDates::Column* column(std::string_view name) const;
  bool may_hold_text(const SqlExpression& name);
  void leave(const SqlExpression& name) { left_.insert(name.text.data()); }
  void leave_columns(const SqlQuery& query);

  // --- What is compared
  void join(const SqlSelect& select);
  std::vector<std::string> shared_columns(const SqlSelect& select, const SqlJoin& join);
  void order_by_moments(const SqlSelect& select, const SqlTable& table,
                        const std::set<std::string>& moments);
  void look_at(const SqlExpression& e);
  void look_at_comparison(const SqlExpression& e);
  void look_at_function(const SqlExpression& e);
  void refuse_pattern(const SqlExpression& e);
  bool is_difference(const SqlExpression& e);  // of two dates, in days
  void refuse_difference(const SqlExpression& e);
  void meet(const SqlExpression& a, const SqlExpression& b, bool is_in);
  void refuse_texts_in(const SqlExpression& a, const SqlExpression& b);
  void meet(const Expressions& all, Use what = Use::kComparison);
  void look_at_sum(const SqlExpression& e);
  void look_at_difference(const SqlExpression& e);
  void unite(const Expressions& all);
  void unite(const SqlQuery& query);
  void narrow(const SqlExpression& e);
  bool test_texts_apart(const SqlExpression& e);

  // --- What becomes a date
  void convert(const SqlExpression& e, Dated to, Use what);
  void refuse_column(const SqlExpression& name, Use what);
  void refuse_text(const SqlExpression& e);
  bool tells_dates(const SqlExpression& e);
  void refuse_number(const SqlExpression& e);
  void refuse_uuid(std::string_view text) { refuse(why_no_uuid(text)); }
  void convert_uuid(const SqlExpression& text, Use what);
  void convert_text(const SqlExpression& e, Dated to, Use what);
  void convert_column(const SqlQuery& query, size_t column, Dated to, Use what);
  void convert_held(const SqlExpression& name);
  void convert_markers();
  void check_text(const SqlExpression& e, Dated to);
  void convert_cast(const SqlExpression& e);
  void convert_to_moment(const SqlExpression& cast);
  void convert_to_uuid(const SqlExpression& cast);
  void convert_to_text(const SqlExpression& e, int32_t size = 0);
  void wrap(const SqlExpression& e, Dated to, Use what);
  void wrap_kept(const SqlExpression& e, Dated to, Use what);
  void surround(std::string_view text, std::string before, std::string behind) {
    edits_.surround(text, std::move(before), std::move(behind));
  }

  // --- What is put in order, and written
  void order(const SqlQuery& query);
  void order_by(const SqlExpression& term, const SqlExpression& value);
  void write();
  std::vector<Dated> held_by(const std::vector<std::string_view>& names);
  void write_value(const SqlExpression& value, Dated column);
  void convert_value(const SqlExpression& value, Dated column);
  void write_text(const SqlExpression& value, int32_t size);
  void write_number(const SqlExpression& value, int32_t type);
  void write_number_kept(const SqlExpression& value, int32_t type);
  bool is_sure_number(const SqlExpression& e, int32_t type);
  bool is_decimal(const SqlExpression& e);
  void refuse_image(const SqlExpression& value);
  void refuse_image_of(const Statement& row, int column);
  void check_casts(const SqlExpression& value);
  void check_casts(const SqlQuery& rows);
  void write_rows(const SqlQuery& rows, const std::vector<Dated>& columns);
  void write_all(const SqlQuery& rows, const std::vector<Dated>& columns);

  void doubt_markers(const SqlExpression& refused);
  void refuse(const std::string& why) {
    if (!wording_.refused) wording_.refused = {kWrongSql, from_utf8(why)};
  }

  Session& s_;
  const std::string_view sql_;
  const std::vector<FoundTable> tables_;  // that have dates
  const SqlStatement statement_;
  const bool is_kept_, reads_all_;
  bool may_join_ = false;
  const std::set<int> certain_;
  std::set<int> doubtful_ = certain_;
  ExpressionTypes types_;
  std::vector<const SqlQuery*> queries_;
  std::vector<const char*> names_;  // that may be those of dates: where they begin
  SqlEdits edits_;
  std::set<const char*> texts_;  // that are dates now
  std::set<const char*> left_;   // names that may stay, even where the column has texts
  struct Marker {
    const SqlExpression* e;
    Dated to;
    Use what;
  };
  std::vector<Marker> markers_;
  Wording wording_;
};

Wording DatesInSql::word() {
  if (!statement_.is_whole()) return {};
  queries_ = queries_of(statement_);
  find_names();
  for (const SqlStatement::Set& set : statement_.sets()) leave(set.value);
  for (const SqlQuery* query : queries_) {
    leave_columns(*query);
    order(*query);
    unite(*query);
    for (const auto& select : query->selects) join(*select);
  }
  write();
  visit(statement_, [this](const SqlExpression& e) {
    const bool is_refused = bool{wording_.refused};
    look_at(e);
    if (!is_refused && wording_.refused) doubt_markers(e);
  });
  convert_markers();
  for (const SqlQuery* query : queries_) edits_.keep_names(*query);
  if (!wording_.refused && !edits_.empty()) wording_.sql = edits_.text();
  return std::move(wording_);
}

// --- What there is ------------------------------------------------------------------------------

// Words by which SQL itself makes dates.
bool names_date(std::string_view word) {
  constexpr std::string_view kWords[] = {
      "CURRENT_DATE", "CURRENT_TIMESTAMP", "date",     "datetime", "timestamp",
      "time",         "timestamptz",       "realdate", "uuid",     "string"};
  return std::ranges::any_of(kWords, [&](auto one) { return is_same_word(one, word); });
}

// Those of columns, and those that the statement itself gives.
void DatesInSql::find_names() {
  std::set<std::string, decltype(&comes_before)> given(comes_before);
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

bool DatesInSql::may_be_dated(std::string_view text) const {
  const auto first = std::ranges::lower_bound(names_, text.data());
  return first != names_.end() && *first < text.data() + text.size();
}

const TablesWithDates::Column* DatesInSql::column(std::string_view name) const {
  const std::string last = unquoted(name.substr(name.rfind('.') + 1));
  for (const FoundTable& table : tables_)
    for (const TablesWithDates::Column& column : dates_of(s_, table))
      if (is_same_word(column.name, last)) return &column;
  return nullptr;
}

Dated DatesInSql::dated(const SqlExpression& e) {
  if (!may_be_dated(e)) return {};
  const DeclaredType type = types_.of(e);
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
Dated DatesInSql::first_dated(const Expressions& all) {
  const auto rank = [](const Dated& is) {
    return !is ? 0 : is.is_moment() ? 4 : is.is_text ? 1 : is.is_half() ? 2 : 3;
  };
  Dated found;
  for (const SqlExpression* e : all)
    if (const Dated is = dated(*e); rank(is) > rank(found)) found = is;
  return found;
}

bool is_table_expression(const SqlTable& table, const SqlQuery* query) {
  for (; query && table.schema.empty(); query = query->around)
    for (const SqlQuery::Named& named : query->named)
      if (is_same_word(unquoted(named.name), unquoted(table.name))) return true;
  return table.query != nullptr;
}

// Is it a column of a table expression, which may have given it the name of another one?
bool may_be_renamed(const SqlExpression& name) {
  const size_t point = name.word.rfind('.');
  const std::string owner = point == name.word.npos ? "" : unquoted(name.word.substr(0, point));
  for (const SqlSelect* select = name.scope; select; select = select->query->outer)
    for (const SqlTable& table : select->tables) {
      const std::string called = unquoted(table.alias.empty() ? table.name : table.alias);
      if (!owner.empty() && !is_same_word(called, owner)) continue;
      if (!owner.empty() || is_table_expression(table, select->query))
        return is_table_expression(table, select->query);
    }
  return false;
}

// Whoever writes dates by another program may leave texts among them. An index finds these at once,
// but not where the dates stand behind another column. Without one each row is looked at anyway.
bool DatesInSql::may_hold_text(const SqlExpression& name) {
  // What a table expression calls so may come from any of them.
  const std::string wanted = unquoted(name.word.substr(name.word.rfind('.') + 1));
  const bool is_known = !may_be_renamed(name) && column(name.word);
  std::string questions;
  for (const FoundTable& table : tables_) {
    if (is_servers(table.name)) continue;
    for (const TablesWithDates::Column& date : dates_of(s_, table)) {
      if (date.kob_type != GX_DATE_TYPE || (is_known && !is_same_word(date.name, wanted))) continue;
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
bool means_item(const SqlExpression& term, const SqlSelect& select, size_t item) {
  size_t place = 0;
  if (term.kind == Kind::kNumber)
    std::from_chars(term.text.data(), term.text.data() + term.text.size(), place);
  return place == item + 1 ||
         (term.kind == Kind::kName &&
          is_same_word(unquoted(term.word), name_of(select, select.items[item])));
}

// A column that a query gives may have texts: whoever gets them takes them for dates, or makes them
// so where they are compared. But not where the query itself compares them.
void DatesInSql::leave_columns(const SqlQuery& query) {
  const bool are_compared = query.outer || query.selects.size() > 1;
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

// --- What is compared ---------------------------------------------------------------------------

// "a JOIN b USING (t)" compares what the columns hold. Moments are compared by the collation of the
// table on the left; what is a date on one side alone needs an ON, which can say so.
void DatesInSql::join(const SqlSelect& select) {
  std::map<size_t, std::set<std::string>> moments;  // of each table
  for (const SqlJoin& join : select.joins) {
    const auto find = [&](size_t begin, size_t end, const std::string& name) {
      for (size_t i = begin; i < end; ++i)
        if (const DeclaredType type = types_.of_column(select, select.tables[i], name);
            type.kob_type)
          return std::pair(type.kob_type, i);
      return std::pair(0, end);
    };
    for (const std::string& name : shared_columns(select, join)) {
      const auto [left, first] = find(join.left, join.right, name);
      const auto [right, second] = find(join.right, join.end, name);
      if (!left || !right || !(is_date(left) || is_date(right))) continue;
      if (left != right || (left == GX_TIMESTAMP_TZ && is_kept_))
        return refuse("USING and NATURAL can't compare " + unquoted(name) + ": write ON a." + name +
                      " = b." + name);
      if (left != GX_TIMESTAMP_TZ) continue;
      for (const size_t place : {first, second}) moments[place].insert(name);
    }
  }
  for (const auto& [place, names] : moments) order_by_moments(select, select.tables[place], names);
}

// Those that may hold dates.
std::vector<std::string> DatesInSql::shared_columns(const SqlSelect& select, const SqlJoin& join) {
  std::vector<std::string> shared;
  for (const std::string_view name : join.shared)
    if (may_be_dated(name)) shared.push_back(quoted(from_utf8(unquoted(name))));
  if (!join.shared.empty()) return shared;
  std::vector<std::string> left;
  for (size_t i = join.left; i < join.right; ++i)
    std::ranges::copy(types_.columns_of(select, select.tables[i]), std::back_inserter(left));
  for (size_t i = join.right; i < join.end; ++i)
    for (const std::string& name : types_.columns_of(select, select.tables[i]))
      if (std::ranges::any_of(left, [&](const auto& one) { return is_same_quoted(one, name); }))
        shared.push_back(name);
  return shared;
}

void DatesInSql::order_by_moments(const SqlSelect& select, const SqlTable& table,
                                  const std::set<std::string>& moments) {
  std::string columns;
  for (const std::string& name : types_.columns_of(select, table)) {
    const bool is_moment = std::ranges::any_of(
        moments, [&](const std::string& one) { return is_same_quoted(one, name); });
    // What is computed may be a number, which knows no collation.
    add_to(columns,
           is_moment ? "kob_any_moment(" + name + ") COLLATE kob_moments AS " + name : name);
  }
  const bool has_name = table.query || !table.alias.empty();
  surround(table.text, "(SELECT " + columns + " FROM ",
           has_name ? ")" : ") AS " + std::string(table.name));
}

// For which the text of a date is as good as a date.
bool takes_texts(const SqlExpression& e) {
  constexpr std::string_view kNames[] = {"date",      "time",     "datetime", "julianday",
                                         "unixepoch", "strftime", "count"};
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  return e.is("ISNULL") || (e.is("IS") && is_null(e.parts[1])) ||
         (e.kind == Kind::kFunction && !e.is_distinct && std::ranges::any_of(kNames, is));
}

void DatesInSql::look_at(const SqlExpression& e) {
  if (!may_be_dated(e)) return;
  if (e.kind == Kind::kName && !left_.contains(e.text.data())) convert_held(e);
  if (takes_texts(e))
    for (const SqlExpression& part : e.parts) leave(part);
  if (e.kind == Kind::kOperator) look_at_comparison(e);
  if (e.kind == Kind::kFunction) look_at_function(e);
  if (e.kind == Kind::kCast) convert_cast(e);
  if (e.kind == Kind::kCase && e.parts[0].kind != Kind::kNone) {
    Expressions all = {&e.parts[0]};
    for (size_t i = 1; i + 1 < e.parts.size(); i += 2) all.push_back(&e.parts[i]);
    meet(all);
  }
  unite(choices(e));
}

void DatesInSql::look_at_comparison(const SqlExpression& e) {
  constexpr std::string_view kComparisons[] = {"=", "<>", "<", "<=", ">", ">=", "IS", "IN"};
  if (std::ranges::find(kComparisons, e.word) != std::end(kComparisons)) {
    narrow(e);
    if (!test_texts_apart(e)) meet(e.parts[0], e.parts[1], e.is("IN"));
  } else if (e.is("BETWEEN")) {
    if (e.parts[0].kind != Kind::kList) {
      // A text is what it is compared with, whatever the other end is.
      if (const Dated to = dated(e.parts[0]); to && !to.is_text)
        for (const size_t i : {1, 2})
          if (e.parts[i].kind == Kind::kText) convert_text(e.parts[i], to, Use::kComparison);
      return meet({&e.parts[0], &e.parts[1], &e.parts[2]});
    }
    meet(e.parts[0], e.parts[1], false);
    meet(e.parts[0], e.parts[2], false);
  } else if (e.is("LIKE") || e.is("GLOB") || e.is("REGEXP")) {
    refuse_pattern(e);
  } else if (e.is("||")) {
    for (const SqlExpression& part : e.parts) convert_to_text(part);
  } else if ((e.is("+") || e.is("-")) && e.parts.size() == 2) {
    if (e.is("-")) look_at_difference(e);
    look_at_sum(e);
  }
}

// SQLite counts with the year of a text, and "day + hour" would be twice as far from the first of
// all days.
void DatesInSql::look_at_sum(const SqlExpression& e) {
  const auto is_no_number = [&](const SqlExpression& part) {
    const Dated is = dated(part);
    return is.is_text || is.is_moment();
  };
  const Dated first = dated(e.parts[0]), second = dated(e.parts[1]);
  const bool is_turned = first.size == GX_SIZE_TIME_ONLY;
  const bool adds_time = first && second && (e.is("+") || !is_turned) &&
                         is_turned != (second.size == GX_SIZE_TIME_ONLY);
  if (!adds_time && std::ranges::none_of(e.parts, is_no_number)) return;
  // Whoever reads a view has to learn that this is a date.
  if (is_kept_ && dated(e)) surround(e.text, "CAST(", " AS realdate)");
  if (adds_time) surround(e.parts[!is_turned].text, "(", " - 2415018.5)");
  for (const SqlExpression& part : e.parts)
    if (is_no_number(part)) convert(part, dated(part), Use::kComparison);
}

void DatesInSql::doubt_markers(const SqlExpression& refused) {
  if (refused.is("-"))
    for (const SqlExpression& part : refused.parts)
      if (part.kind == Kind::kMarker) doubtful_.insert(part.place);
  for (const SqlExpression& part : refused.parts) doubt_markers(part);
}

// "day - '2021-01-31'" are days, and so is "told - DATE '2021-01-31'" where a column holds texts.
void DatesInSql::look_at_difference(const SqlExpression& e) {
  const auto is_time = [&](const SqlExpression& part) {
    return dated(part).size == GX_SIZE_TIME_ONLY;
  };
  // Whole numbers, which a division leaves whole.
  if ((dated(e.parts[0]) || dated(e.parts[1])) && types_.of(e).kob_type == GX_INT32_TYPE)
    surround(e.text, "CAST(", " AS integer)");
  if (e.parts[1].word == "2440587.5" && !e.parts[0].parts.empty()) {
    // EXTRACT(EPOCH FROM x): a difference is no moment, and a time alone has no day that lies so
    // far from 1970.
    const SqlExpression& value = e.parts[0].parts[0];
    if (is_difference(value)) edits_.rewrite(e.parts[0].text, value.text, "(", ")");
    if (is_difference(value) || is_time(value))
      edits_.replace(e.parts[1].text, is_time(value) ? "2415018.5" : "0");
  }
  for (const size_t i : {0, 1}) {
    const SqlExpression& part = e.parts[i];
    const Dated other = dated(e.parts[1 - i]);
    if (!other || dated(part)) continue;
    if (part.kind == Kind::kText) convert_text(part, other, Use::kComparison);
    if (part.kind == Kind::kMarker && certain_.contains(part.place))
      surround(part.text,
               other.is_moment() ? "kob_certain_date(kob_utc(" : "kob_certain_date(kob_date(",
               other.is_moment() ? "))" : ", 0))");
    else if (part.kind == Kind::kMarker)
      convert(part, {other.type}, Use::kComparison);
    if (part.kind != Kind::kText && has_letters(types_.of(part).kob_type))
      convert(part, other, Use::kComparison);
  }
}

// Values of which each may be the result.
void DatesInSql::unite(const Expressions& all) {
  const Dated to = first_dated(all);
  if (to && !to.is_moment()) return meet(all, Use::kChoice);
  // SQLite's own functions, as views have them, know a zone only as "+02:00".
  for (const SqlExpression* e : all)
    if (to && e->kind == Kind::kText && held_moment(unquoted(e->word)))
      convert_text(*e, to, Use::kWriting);
}

// SELECTs whose rows come together: what is a date in one of them is one in all.
void DatesInSql::unite(const SqlQuery& query) {
  const size_t count = query.selects.front()->items.size();
  const auto is_other = [&](const auto& select) {
    return select->items.size() != count ||
           std::ranges::any_of(select->items,
                               [](const auto& item) { return item.value.kind == Kind::kStar; });
  };
  if (query.selects.size() < 2 || std::ranges::any_of(query.selects, is_other)) return;
  for (size_t i = 0; i < count; ++i) {
    Expressions all;
    for (const auto& select : query.selects) all.push_back(&select->items[i].value);
    unite(all);
  }
}

void DatesInSql::look_at_function(const SqlExpression& e) {
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  for (const SqlExpression* part : texts_for(e)) convert_to_text(*part);
  // A view has numbers to compare moments, and one of them comes out.
  const bool gives_number = is_kept_ && (is("nullif") || is("min") || is("max"));
  if (gives_number && !e.parts.empty() && dated(e.parts[0]).is_moment())
    surround(e.text, "CAST(" + std::string(kMomentOfDate), ") AS timestamptz text)");
  if (is("nullif") && e.parts.size() == 2) {  // the result is the first of them
    const Expressions both = {&e.parts[0], &e.parts[1]};
    meet(both, first_dated(both).is_text ? Use::kChoice : Use::kComparison);
  }
  const bool has_order = is("min") || is("max") || (is("count") && e.is_distinct);
  if (has_order && !e.parts.empty()) order_by(e.parts[0], e.parts[0]);
  if (is("strftime") && e.parts.size() > 1) refuse_difference(e.parts[1]);
  for (const SqlExpression& term : e.others) order_by(term, term);  // of a window
}

bool DatesInSql::is_difference(const SqlExpression& e) {
  return e.is("-") && e.parts.size() == 2 && !dated(e) && (dated(e.parts[0]) || dated(e.parts[1]));
}

// SQLite would take a few days for some in the year 4714 before Christ.
void DatesInSql::refuse_difference(const SqlExpression& e) {
  if (is_difference(e))
    refuse(std::string(e.text) + " is a number of days, and no date that has parts");
}

// The digits of a Julian day are no text that anybody looks for.
void DatesInSql::refuse_pattern(const SqlExpression& e) {
  if (e.parts[0].kind != Kind::kName || !dated(e.parts[0]).is_held()) return;
  const std::string name(e.parts[0].text), word(e.word), any = e.is("GLOB") ? "*" : "%";
  refuse(name + " holds dates, and " + word + " compares texts: write date(" + name + ") " + word +
         " '2021-01-" + any + "'");
}

// "seen IN days", and "seen IN (SELECT * FROM days)": there is no name to which a date could be
// held, and without one nobody looks whether it is any.
void DatesInSql::refuse_texts_in(const SqlExpression& a, const SqlExpression& b) {
  const bool is_table = b.kind == Kind::kList && b.parts.empty();
  const bool has_star = b.kind == Kind::kSelect && !b.query->selects[0]->items.empty() &&
                        b.query->selects[0]->items[0].value.kind == Kind::kStar;
  const bool is_row = a.kind == Kind::kList;
  if (!is_table && !has_star) return;
  const std::string from =
      is_table ? " FROM " + std::string(b.text) : from_clause(*b.query->selects[0]);
  const Statement given =
      s_.database.prepare(std::string(statement_.query().with) + " SELECT *" + from);
  for (int i = 0; given.ok() &&
                  i < std::min(is_row ? static_cast<int>(a.parts.size()) : 1, given.num_columns());
       ++i) {
    const Dated is = dated(is_row ? a.parts[static_cast<size_t>(i)] : a);
    const char* declaration = given.declaration(i);
    if (is && !is.is_text && !is.is_uuid() &&
        !is_date(declaration ? type_of(declaration).kob_type : 0))
      refuse(to_utf8(given.column_name(i)) +
             " is declared as no date: name it, as in IN (SELECT CAST(" +
             to_utf8(given.column_name(i)) + " AS timestamp)" + from + ")");
  }
}

void DatesInSql::meet(const SqlExpression& a, const SqlExpression& b, bool is_in) {
  const bool is_row = a.kind == Kind::kList;
  if (is_in) refuse_texts_in(a, b);
  if (b.kind == Kind::kSelect && (is_in || is_row)) {
    for (size_t i = 0; i < (is_row ? a.parts.size() : 1); ++i) {
      const SqlExpression& part = is_row ? a.parts[i] : a;
      const Dated is = dated(part), to = is.is_text && !is_row && dated(b) ? dated(b)
                                         : is || is_row                    ? is
                                                                           : dated(b);
      if (!to || to.is_text) continue;
      convert(part, to, Use::kComparison);
      convert_column(*b.query, i, to, Use::kComparison);
    }
  } else if (is_row && is_in && b.kind == Kind::kList && !b.parts.empty() &&
             b.parts[0].kind == Kind::kList) {
    for (size_t i = 0; i < a.parts.size(); ++i) {
      Expressions all = {&a.parts[i]};
      for (const SqlExpression& row : b.parts)
        if (i < row.parts.size()) all.push_back(&row.parts[i]);
      meet(all);
    }
  } else if (is_row && b.kind == Kind::kList) {  // column by column
    for (size_t i = 0; i < std::min(a.parts.size(), b.parts.size()); ++i)
      meet(a.parts[i], b.parts[i], false);
  } else {
    Expressions all = {&a};
    if (b.kind != Kind::kList) all.push_back(&b);
    for (const SqlExpression& part : b.parts)
      if (b.kind == Kind::kList) all.push_back(&part);
    meet(all);
  }
}

// How many characters a text of a date has here: 10 for a day alone, more with a time, or 0.
size_t form_of(const SqlExpression& e) {
  const auto is = [&](std::string_view word) { return is_same_word(e.word, word); };
  if (is_written_date(e)) return is("CURRENT_DATE") || is("date") ? 10 : 19;
  const size_t length = e.kind == Kind::kText ? unquoted(e.word).size() : 0;
  return length < 10 ? 0 : length;
}

// Texts of one form are compared as they stand, which an index of date(x) helps.
bool must_be_dates(const Expressions& all) {
  size_t form = 0;
  for (const SqlExpression* e : all) {
    if (e->kind == Kind::kMarker) return true;
    const size_t is = form_of(*e);
    if (is && form && is != form) return true;
    form = std::max(form, is);
  }
  return false;
}

// "day IN ('2021-01-31 12:30', seen)": such texts are what the first one is, a day, and other
// columns don't count.
Dated DatesInSql::date_of_texts(const Expressions& all) {
  Expressions constants = {all[0]};
  for (const SqlExpression* e : all)
    if (e->kind == Kind::kCast && e->parts[0].kind == Kind::kText) constants.push_back(e);
  return first_dated(constants);
}

bool names_column(const SqlExpression& e) {
  return e.kind == Kind::kName || std::ranges::any_of(e.parts, names_column);
}

void DatesInSql::meet(const Expressions& all, Use what) {
  const Dated to = first_dated(all);
  const auto num_nulls = std::ranges::count_if(all, [](const auto* e) { return is_null(*e); });
  if (!to || num_nulls + 1 == std::ssize(all)) return;
  // Such texts are compared with others as they stand, by their indexes.
  if (std::ranges::all_of(all, [&](const auto* e) { return !dated(*e) || dated(*e).is_column; }))
    return;
  // A choice among texts is one of these texts, whatever form it has.
  if (to.is_text && (what == Use::kChoice || !must_be_dates(all))) {
    for (const SqlExpression* e : all)
      if (!dated(*e)) refuse_column(*e, Use::kWriting);
    return;
  }
  const Dated of_texts = what == Use::kComparison ? date_of_texts(all) : to;
  may_join_ |= std::ranges::count_if(all, [](const auto* e) { return names_column(*e); }) > 1;
  for (const SqlExpression* e : all)
    convert(*e, e->kind == Kind::kText && of_texts ? of_texts : to, what);
}

// A text that another program has left in a column is greater than all numbers. So "seen >
// '2021-01-31'" can stay as SQLite knows it from an index for such rows alone, and what is a text
// is tested besides.
bool DatesInSql::test_texts_apart(const SqlExpression& e) {
  const bool is_turned = e.word[0] == '<';
  if (!(is_turned || e.word[0] == '>') || e.is("<>")) return false;
  const SqlExpression &name = e.parts[is_turned], &value = e.parts[!is_turned];
  if (name.kind != Kind::kName || value.kind != Kind::kText || is_kept_) return false;
  const Dated is = dated(name);
  if (!is.is_held() || !may_hold_text(name)) return false;
  leave(name);
  const std::string word(name.word);
  surround(e.text, "(",
           " AND (" + word + " < '' OR kob_date(" + word + ", " + std::to_string(is.size) + ") " +
               (e.word.size() > 1 ? ">= " : "> ") + "kob_date(" + std::string(value.text) + ", " +
               std::to_string(is.size) + ")))");
  convert_text(value, is, Use::kComparison);
  return true;
}

// An index of texts still finds moments: their clocks are no more than a day away from UTC. Where a
// row has a number it is less than all texts.
void DatesInSql::narrow(const SqlExpression& e) {
  const bool is_turned = e.parts[0].kind != Kind::kName;
  const SqlExpression &name = e.parts[is_turned], &value = e.parts[!is_turned];
  const bool is_value = value.kind == Kind::kText || value.kind == Kind::kMarker;
  if (name.kind != Kind::kName || !is_value || is_kept_ || !dated(name).is_moment()) return;
  const TablesWithDates::Column* known = column(name.word);
  if (!known || known->index == known->kNone || e.word.find_first_of("<>=") == e.word.npos) return;
  if (e.is("<>")) return;
  const std::string column(name.word);
  const std::string moment =
      "kob_utc(" + (value.place ? "?" + std::to_string(value.place) : std::string(value.text)) +
      ")";
  const char before = is_turned ? '>' : '<';
  std::string conditions;
  if (e.is("=") || e.word[0] == before)
    conditions += " AND " + column + " < kob_day(" + moment + ", 2)";
  if (e.is("=") || e.word[0] != before)
    conditions += " AND (" + column + " >= kob_day(" + moment + ", -1) OR " + column + " < '')";
  surround(e.text, "(", conditions + ")");
}

// --- What becomes a date ------------------------------------------------------------------------

// Around a text, for SQLite alone.
constexpr const char* kIsUuid[] = {"trim(", ", '{}') LIKE '________-____-____-____-____________'"};

void DatesInSql::wrap(const SqlExpression& e, Dated to, Use what) {
  if (holds_numbers(to.type))
    return surround(e.text, "kob_new_number(", ", " + std::to_string(to.type) + ")");
  if (to.is_uuid() && !is_kept_)
    return surround(e.text, what == Use::kWriting ? "kob_new_uuid(" : "kob_uuid(", ")");
  const bool becomes_moment = to.is_moment() && what == Use::kWriting && !is_kept_;
  if (becomes_moment) surround(e.text, "kob_new_moment(", ")");
  // The text has no milliseconds: what was written just now would be later.
  const bool is_now = e.kind == Kind::kConstant && is_same_word(e.word, "CURRENT_TIMESTAMP");
  if (is_now && !to.is_half()) return surround(e.text, "coalesce(julianday('now'), ", ")");
  if (becomes_moment) return;
  if (is_kept_) {
    wrap_kept(e, to, what);
  } else if (to.is_moment()) {
    surround(e.text, "kob_utc(", ")");
  } else {
    surround(e.text, what == Use::kWriting ? "kob_new_date(" : "kob_date(",
             ", " + std::to_string(to.size) + ")");
  }
}

// Other programs run the triggers of a file, too, and know SQLite's own functions alone. These give
// NULL for what is no date, and nobody would learn that it is lost.
void DatesInSql::wrap_kept(const SqlExpression& e, Dated to, Use what) {
  const std::string value(e.text);
  const auto refuse_others = [&](const char* why) {
    return ", CASE WHEN " + value + " IS NOT NULL THEN RAISE(ABORT, '" + why + "') END)";
  };
  if (to.is_uuid()) {
    if (what != Use::kWriting) return;
    return surround(e.text,
                    "coalesce(CASE WHEN " + std::string(kIsUuid[0]) + value + kIsUuid[1] +
                        " THEN '{' || upper(trim(",
                    ", '{}')) || '}' END" + refuse_others("a text that is no UUID"));
  }
  if (to.is_moment() && what == Use::kWriting)  // which keeps its zone
    return surround(e.text, "coalesce(CASE WHEN julianday(" + value + ") IS NOT NULL THEN ",
                    " END" + refuse_others("a text that is no date"));
  std::string before = "julianday(", behind = ")";
  if (to.size == GX_SIZE_TIME_ONLY)
    before += "'1899-12-30 ' || strftime('%H:%M:%f', ", behind += ")";
  if (to.size == GX_SIZE_DATE_ONLY) before += "date(", behind += ")";
  if (what == Use::kWriting) {
    before = "coalesce(" + before;
    behind += refuse_others("a text that is no date");
  }
  surround(e.text, before, behind);
}

// SQLite would take the year for the number that it wants.
void DatesInSql::convert_cast(const SqlExpression& e) {
  const SqlExpression& value = e.parts[0];
  if (is_null(value)) return;  // as definitions have their columns (sql_definitions.cpp)
  if (is_same_word(e.word, "uuid")) return convert_to_uuid(e);
  // To SQLite this is one of numbers: '01067' would lose its zero.
  if (is_same_word(e.word, "string")) return refuse("there is no type string: write text");
  if (const DeclaredType date = date_of_cast(e); date.kob_type) {
    const Dated to{date.kob_type, date.size};
    if (to.is_moment()) return convert_to_moment(e);
    if (value.kind == Kind::kText) return convert_text(value, to, Use::kComparison);
    if (is_kept_) return wrap(value, to, Use::kComparison);
    const bool is_moment = dated(value).is_moment();
    surround(value.text, is_moment ? "kob_new_date(kob_utc(" : "kob_new_date(",
             (is_moment ? "), " : ", ") + std::to_string(to.size) + ")");
  } else if (has_letters(type_of(e.word).kob_type)) {
    convert_to_text(value);
  } else if (dated(e).size == GX_SIZE_TIME_ONLY) {
    // Behind midnight the next day begins.
    wrap(value, dated(e), is_kept_ ? Use::kComparison : Use::kWriting);
    edits_.replace(e.word, "realdate(" + std::to_string(GX_SIZE_TIME_ONLY) + ")");
  }
}

// SQLite would make a number of the first digits. With "text" in its name a type leaves texts
// alone.
void DatesInSql::convert_to_uuid(const SqlExpression& cast) {
  const SqlExpression& value = cast.parts[0];
  edits_.replace(cast.word, "uuid text");
  if (value.kind == Kind::kText) return convert_uuid(value, Use::kWriting);
  if (!is_kept_) return wrap(value, {GX_UUID_TYPE}, Use::kWriting);
  surround(value.text,
           "CASE WHEN " + std::string(kIsUuid[0]) + std::string(value.text) + kIsUuid[1] +
               " THEN '{' || upper(trim(",
           ", '{}')) || '}' END");
}

// Moments are texts, of which SQLite would make a number for this type alone.
void DatesInSql::convert_to_moment(const SqlExpression& cast) {
  const SqlExpression& value = cast.parts[0];
  const bool is_text = value.kind == Kind::kText;
  const std::string function = is_text || (is_kept_ && dated(value).is_moment()) ? "("
                               : is_kept_                                        ? kMomentOfDate
                                          : "kob_new_moment(";
  edits_.rewrite(cast.text, value.text, "CAST(" + function, ") AS timestamptz text)");
  if (is_text) convert_text(value, {GX_TIMESTAMP_TZ}, Use::kWriting);
}

// All that it has, or the half with this size.
void DatesInSql::convert_to_text(const SqlExpression& e, int32_t size) {
  // EXTRACT(YEAR FROM seen), of which SQLite would make "2021.0".
  if (e.kind == Kind::kCast && is_same_word(e.word, "double")) {
    if (is_kept_) return edits_.replace(e.word, "numeric");
    return surround(e.text, "kob_digits(", ")");
  }
  Dated is = dated(e);
  if (!is.is_held()) return;
  if (size) is.size = size;
  if (!is_kept_) return surround(e.text, "kob_date_text(", ", " + std::to_string(is.size) + ")");
  if (is.size == GX_SIZE_DATE_ONLY) return surround(e.text, "date(", ")");
  const std::string day = is.size == GX_SIZE_TIME_ONLY ? "" : "%Y-%m-%d ";
  surround(e.text, "rtrim(rtrim(strftime('" + day + "%H:%M:%f', ", "), '0'), '.')");
}

// Other columns are no dates, as in PostgreSQL: an id would be less than all of them. One that is
// declared as "timestamp" holds texts here, but these are dates; and those of imported tables,
// which are written into dates, may be.
void DatesInSql::refuse_column(const SqlExpression& name, Use what) {
  const std::string declaration = types_.declaration(name), column(name.text);
  const auto has = [&](std::string_view part) {
    return !std::ranges::search(declaration, part, is_same_letter).empty();
  };
  if (what != Use::kWriting && (has("char") || has("text")))
    refuse(column + " holds texts: write CAST(" + column + " AS timestamp)");
  if (has("int")) refuse(column + " holds whole numbers, which are no dates");
}

// Is a text made of columns that are declared as dates, though they hold texts, or by a function?
bool DatesInSql::tells_dates(const SqlExpression& e) {
  const auto tells = [this](const SqlExpression& part) { return tells_dates(part); };
  if (e.kind == Kind::kName) return names_date(*Tokens(types_.declaration(e)));
  if (e.kind == Kind::kFunction && is_same_word(e.word, "strftime")) return true;
  if (e.kind == Kind::kSelect && !e.query->selects[0]->items.empty())
    return tells(e.query->selects[0]->items[0].value);
  const Expressions chosen = choices(e);
  return chosen.empty() ? std::ranges::any_of(e.parts, tells)
                        : std::ranges::any_of(chosen, [&](auto* one) { return tells(*one); });
}

// "coalesce(seen, name || '')" is a date or a text. As a date it would lose the names.
void DatesInSql::refuse_text(const SqlExpression& e) {
  const bool is_time = e.kind == Kind::kFunction && is_same_word(e.word, "time");
  if (e.kind == Kind::kName || is_time || !has_letters(types_.of(e).kob_type) || tells_dates(e))
    return;
  refuse(std::string(e.text) +
         " is a text beside a date: write CAST(... AS text) for the date, or CAST(" +
         std::string(e.text) + " AS timestamp)");
}

// A Julian day may stand beside a date.
bool is_small_number(const SqlExpression& e) {
  if (e.kind == Kind::kNumber) {
    double day = 0;
    std::from_chars(e.word.data(), e.word.data() + e.word.size(), day);
    return !may_be_meant(day);
  }
  if (e.kind == Kind::kConstant)
    return is_same_word(e.word, "TRUE") || is_same_word(e.word, "FALSE");
  return e.kind == Kind::kOperator && !e.parts.empty() &&
         std::ranges::all_of(e.parts, is_small_number);
}

void DatesInSql::convert(const SqlExpression& e, Dated to, Use what) {
  switch (e.kind) {
    case Kind::kNumber:
      if (to.is_uuid()) refuse_uuid(e.text);
      if (is_small_number(e)) refuse_number(e);
      return;
    case Kind::kBlob:
    case Kind::kNone:
      return;
    case Kind::kText:
      return convert_text(e, to, what);
    case Kind::kMarker:
      return markers_.push_back({&e, to, what});
    case Kind::kConstant:
      if (is_null(e)) return;
      break;
    default:
      break;
  }
  // A choice is one of them as it is, and looked at where it is compared.
  if (to.is_uuid()) {
    const Dated is = dated(e);
    if (what == Use::kChoice) return convert_to_text(e);  // a date beside it
    if (!is.is_uuid() || is.is_given) wrap(e, to, what);
    return;
  }
  // What is no text for itself keeps its time where it meets a day.
  if (what != Use::kWriting && to.size == GX_SIZE_DATE_ONLY) to.size = 0;
  if (const Dated is = dated(e)) {
    if (is.is_uuid() != to.is_uuid() && what == Use::kWriting)
      return refuse(std::string(e.text) +
                    (is.is_uuid() ? " is a UUID, and no date" : " is a date, and no UUID"));
    if (to.is_moment() && what == Use::kWriting) return wrap(e, to, what);
    // "coalesce(?, day)" may be a moment.
    const bool may_have_more =
        is.size != to.size || std::ranges::count(choices(e), Kind::kMarker, &SqlExpression::kind);
    const bool is_cut = to.is_half() && may_have_more;
    // A sum may lie behind the last day that there is, and of several texts one may be no UUID.
    const bool is_unsure = e.is("+") || e.is("-") || !choices(e).empty();
    const bool is_looked_at = what == Use::kWriting && (is_cut || is_unsure);
    if (is.is_text || (is_looked_at && !is.is_moment())) return wrap(e, to, what);
    if (!is.is_moment()) return;
    if (what != Use::kWriting || is_kept_) return wrap(e, what == Use::kWriting ? to : is, what);
    return surround(e.text, "kob_new_date(kob_utc(", "), " + std::to_string(to.size) + ")");
  }
  if (e.is("+") || e.is("-"))  // "? - 30"
    for (const SqlExpression& part : e.parts)
      if (part.kind == Kind::kMarker) convert(part, {to.type}, Use::kComparison);
  refuse_column(e, what);
  if (what == Use::kChoice) refuse_text(e);
  if (is_small_number(e)) refuse_number(e);
  if (!holds_numbers(types_.of(e).kob_type)) return wrap(e, to, what);
  if (what != Use::kWriting || is_kept_) return;
  wrap(e, to, what);
  surround(e.text, "kob_certain_date(", ")");
}

void DatesInSql::refuse_number(const SqlExpression& e) {
  refuse(std::string(e.text) + " is no date: write '2021-01-31' or '2021-01-31 12:30:00'");
}

void DatesInSql::check_text(const SqlExpression& e, Dated to) {
  const std::string text = unquoted(e.word);
  const bool is_date = new_date_in(text, to.size) && (!to.is_moment() || moment_in(text));
  if (!is_date) refuse(why_no_date(text));
}

void DatesInSql::convert_uuid(const SqlExpression& text, Use what) {
  const std::string given = unquoted(text.word), uuid = uuid_in(given);
  // Other programs leave empty texts where there is none, and look for them.
  if (given.empty() && what != Use::kWriting) return;
  if (uuid.empty()) return refuse_uuid(text.text);
  if (texts_.insert(text.text.data()).second) edits_.replace(text.text, "'" + uuid + "'");
}

void DatesInSql::convert_text(const SqlExpression& e, Dated to, Use what) {
  if (to.is_uuid()) return convert_uuid(e, what);
  check_text(e, to);
  if (!texts_.insert(e.text.data()).second) return;
  const std::string text = unquoted(e.word);
  if (to.is_moment() && what == Use::kWriting) {
    if (const auto moment = held_moment(text)) edits_.replace(e.text, "'" + to_utf8(*moment) + "'");
  } else if (const auto date = to.is_moment() ? moment_in(text) : date_in(text, to.size)) {
    // In the same words as within an index, which SQLite would not use else.
    edits_.replace(e.text, julian_day_in_sql(*date));
  }
}

void DatesInSql::convert_column(const SqlQuery& query, size_t column, Dated to, Use what) {
  for (const auto& select : query.selects) {
    if (column >= select->items.size()) continue;
    const SqlExpression& value = select->items[column].value;
    if (value.kind != Kind::kStar) convert(value, to, what);
  }
}

// A text in a column of dates.
void DatesInSql::convert_held(const SqlExpression& name) {
  const Dated is = dated(name);
  if (!is.is_held() || is_kept_ || !may_hold_text(name)) return;
  const std::string word(name.word);
  surround(name.text,
           "(CASE WHEN " + word + " >= '' THEN kob_date(" + word + ", " + std::to_string(is.size) +
               ") ELSE ",
           " END)");
}

// A text that is bound becomes a date by itself, unless it also stands where it is none.
void DatesInSql::convert_markers() {
  if (markers_.empty()) return;
  std::map<int, int> others;  // how often each stands where it is something else
  visit(statement_, [&](const SqlExpression& e) { others[e.place] += e.kind == Kind::kMarker; });
  std::map<int, DateMarker> dates;
  for (const Marker& marker : markers_) {
    const int place = marker.e->place;
    const bool is_chosen = marker.what == Use::kChoice && marker.to.size == GX_SIZE_DATE_ONLY;
    const DateMarker date{place, marker.to.type, marker.to.size, marker.what == Use::kWriting,
                          is_chosen};
    const DateMarker& first = dates.try_emplace(place, date).first->second;
    others[place] -= first.kob_type == date.kob_type && first.size == date.size;
  }
  for (const Marker& marker : markers_)
    if (others[marker.e->place]) wrap(*marker.e, marker.to, marker.what);
  for (const auto& [place, date] : dates)
    if (!others[place]) wording_.dates.push_back(date);
}

// --- Orders -------------------------------------------------------------------------------------

void DatesInSql::order(const SqlQuery& query) {
  const auto order_all = [this](const std::vector<SqlExpression>& terms,
                                const std::vector<SqlSelect::Item>& items) {
    for (const SqlExpression& term : terms) {
      size_t place = 0;  // "ORDER BY 2"
      if (term.kind == Kind::kNumber)
        std::from_chars(term.text.data(), term.text.data() + term.text.size(), place);
      order_by(term, place > 0 && place <= items.size() ? items[place - 1].value : term);
    }
  };
  order_all(query.order, query.selects.front()->items);
  for (const auto& select : query.selects) {
    order_all(select->groups, select->items);
    for (const SqlExpression& term : select->conditions)  // "WINDOW w AS (ORDER BY t)"
      order_by(term, term);
    // Equal moments may have other texts. What a view shows has to stay as it is.
    const bool is_distinct =
        select->is_distinct || (query.is_distinct && &select == &query.selects[0]);
    if (is_distinct && !is_kept_)
      for (const SqlSelect::Item& item : select->items) order_by(item.value, item.value);
  }
}

void DatesInSql::order_by(const SqlExpression& term, const SqlExpression& value) {
  if (!dated(value).is_moment() || term.is("COLLATE")) return;
  if (!is_kept_) return surround(term.text, "", " COLLATE kob_moments");
  if (term.kind != Kind::kNumber) wrap(term, {GX_TIMESTAMP_TZ, 0}, Use::kComparison);
}

// --- What is written ----------------------------------------------------------------------------

// Of all columns when none are named.
std::vector<Dated> DatesInSql::held_by(const std::vector<std::string_view>& names) {
  const auto& columns = written_columns(s_, name_of(statement_.query().selects[0]->tables[0]));
  std::vector<Dated> held(names.size());
  for (const TablesWithDates::Written& column : columns) {
    if (names.empty()) held.push_back({column.kob_type, column.size});
    for (size_t i = 0; i < names.size(); ++i)
      if (is_same_word(column.name, unquoted(names[i]))) held[i] = {column.kob_type, column.size};
  }
  return held;
}

void DatesInSql::write_value(const SqlExpression& value, Dated column) {
  const bool is_refused = bool{wording_.refused};
  convert_value(value, column);
  if (!is_refused && wording_.refused) doubt_markers(value);
}

void DatesInSql::convert_value(const SqlExpression& value, Dated column) {
  if (column.type == GX_DATE_TYPE || column.is_uuid()) return convert(value, column, Use::kWriting);
  if (has_letters(column.type)) return write_text(value, column.size);
  if (column.type == GX_RASTER_TYPE) return refuse_image(value);
  if (holds_numbers(column.type) && s_.dates->is_clients) return write_number(value, column.type);
  const bool is_sure = dated(value).is_moment() && choices(value).empty();
  if (column.is_moment() && !is_sure) convert(value, column, Use::kWriting);
}

// SQLite writes "7.0" where PostgreSQL has "7".
void DatesInSql::write_text(const SqlExpression& value, int32_t size) {
  convert_to_text(value, size);
  const bool may_be_double = value.kind == Kind::kName || value.kind == Kind::kOperator;
  if (may_be_double && !is_kept_ && s_.dates->is_clients && !dated(value) &&
      types_.of(value).kob_type == GX_FLOAT64_TYPE)
    surround(value.text, "kob_digits(", ")");
}

// Each store counts its images by itself: the number of one in another file is that of a strange
// one here, or of none.
void DatesInSql::refuse_image_of(const Statement& row, int column) {
  const char* const from = row.ok() ? sqlite3_column_database_name(row.get(), column) : nullptr;
  const std::string schema = unquoted(statement_.query().selects[0]->tables[0].schema),
                    to = schema.empty() ? "main" : schema;
  if (from && !is_same_word(from, "temp") && !is_same_word(from, to) && !is_same_word(to, "temp"))
    refuse(to_utf8(row.column_name(column)) + " names images of the store " + from +
           ", whose numbers mean others here: read them by one stream and write them by another");
}

void DatesInSql::refuse_image(const SqlExpression& value) {
  if (value.kind == Kind::kName && value.scope)
    refuse_image_of(
        s_.database.prepare("SELECT " + std::string(value.word) + from_clause(*value.scope)), 0);
  for (const SqlExpression& part : value.parts) refuse_image(part);
  if (value.query)
    for (const auto& select : value.query->selects)
      for (const SqlSelect::Item& item : select->items) refuse_image(item.value);
}

// Is it a number that a column of this type holds, whatever rows there are? Where that isn't sure
// at the first look, the value is looked at.
bool DatesInSql::is_sure_number(const SqlExpression& e, int32_t type) {
  constexpr std::string_view kArithmetic[] = {"+", "-", "*", "/", "%"};
  if (is_null(e)) return true;
  if (e.kind == Kind::kNumber) return new_number(std::string(e.word), type).why.empty();
  const Expressions chosen = choices(e);
  if (!chosen.empty())
    return std::ranges::all_of(chosen, [&](auto* one) { return is_sure_number(*one, type); });
  if (std::ranges::any_of(kArithmetic, [&](auto sign) { return e.is(sign); }))
    return type == GX_FLOAT64_TYPE;
  if (e.kind != Kind::kName) return type == GX_FLOAT64_TYPE && holds_numbers(types_.of(e).kob_type);
  const std::string declaration = told_declaration(e);
  if (declaration.empty()) return false;
  const int32_t is = type_of(declaration).kob_type;
  return type == GX_FLOAT64_TYPE ? holds_numbers(is)
         : type == GX_INT64_TYPE ? holds_whole_numbers(is)
                                 : is == type && !may_grow(declaration);
}

// Numbers with a point that stand in the text are no doubles to PostgreSQL: it rounds 2.5 to 3, and
// a double of 2.5 to 2.
bool DatesInSql::is_decimal(const SqlExpression& e) {
  const auto has_point = [](const SqlExpression& part) {
    return part.kind == Kind::kNumber && part.word.find_first_of(".eE") != part.word.npos;
  };
  const auto is_double = [this](const SqlExpression& part) {
    return part.kind == Kind::kName && types_.of(part).kob_type == GX_FLOAT64_TYPE;
  };
  if (has_point(e)) return true;
  return e.kind == Kind::kOperator && std::ranges::none_of(e.parts, is_double) &&
         std::ranges::any_of(e.parts, [this](const auto& part) { return is_decimal(part); });
}

void DatesInSql::write_number(const SqlExpression& value, int32_t type) {
  if (is_date(dated(value).type))
    return refuse(std::string(value.text) + " is a date, and is written into a column of " +
                  (holds_whole_numbers(type) ? "whole numbers" : "numbers: write julianday(...)"));
  if (value.kind == Kind::kMarker && !is_kept_)
    return markers_.push_back({&value, {type}, Use::kWriting});
  if (value.kind == Kind::kText) {
    if (const NewNumber number = new_number(unquoted(value.word), type); !number.why.empty())
      refuse(number.why);
    return;
  }
  if (is_sure_number(value, type)) return;
  if (is_kept_) return write_number_kept(value, type);
  wrap(value, {type}, Use::kWriting);
  if (holds_whole_numbers(type) && is_decimal(value)) surround(value.text, "kob_rounded(", ", 0)");
}

// With SQLite's own functions alone, as wrap_kept().
void DatesInSql::write_number_kept(const SqlExpression& value, int32_t type) {
  const std::string text(value.text), number = "CAST(" + text + " AS numeric)";
  std::string before =
      "CASE WHEN " + number + " <> " + text + " THEN RAISE(ABORT, 'a text that is no number') ";
  if (holds_whole_numbers(type)) {
    const WholeNumbers all = numbers_of(type);
    if (type != GX_INT64_TYPE)
      before += "WHEN " + number + " NOT BETWEEN " + std::to_string(all.least) + " AND " +
                std::to_string(all.most) +
                " THEN RAISE(ABORT, 'a number that is too large for its column: declare bigint') ";
    before += "WHEN typeof(" + text + ") = 'real' THEN CAST(round(" + text + ") AS integer) ";
  }
  surround(value.text, before + "ELSE ", " END");
}

// "CAST(paid AS double precision)", which PostgreSQL demands of a text: SQLite itself makes 12 of
// '12,5', and 0 of what is no number at all.
void DatesInSql::check_casts(const SqlExpression& value) {
  if (is_kept_ || !s_.dates->is_clients) return;
  for (const SqlExpression& part : value.parts) check_casts(part);
  if (value.query) check_casts(*value.query);
  const int32_t type = value.kind == Kind::kCast ? type_of(value.word).kob_type : 0;
  if (!holds_numbers(type)) return;
  const SqlExpression& given = value.parts[0];
  const int32_t widest = holds_whole_numbers(type) ? GX_INT64_TYPE : GX_FLOAT64_TYPE;
  if (given.kind == Kind::kText) {
    if (const NewNumber number = new_number(unquoted(given.word), widest); !number.why.empty())
      refuse(number.why);
  } else if (has_letters(types_.of(given).kob_type) && !dated(given)) {
    wrap(given, {widest}, Use::kWriting);
  }
}

void DatesInSql::check_casts(const SqlQuery& rows) {
  for (const auto& select : rows.selects) {
    for (const SqlSelect::Item& item : select->items) check_casts(item.value);
    for (const SqlTable& table : select->tables)
      if (table.query) check_casts(*table.query);
  }
  for (const SqlQuery::Named& named : rows.named) check_casts(*named.query);
}

void DatesInSql::write() {
  if (statement_.verb() != "INSERT" && statement_.verb() != "UPDATE") return;
  for (const SqlStatement::Set& set : statement_.sets()) {
    const std::vector<Dated> columns = held_by(set.columns);
    check_casts(set.value);
    if (columns.size() == 1) {
      write_value(set.value, columns[0]);
    } else if (set.value.kind == Kind::kSelect) {
      write_rows(*set.value.query, columns);
    } else {
      for (size_t i = 0; i < std::min(columns.size(), set.value.parts.size()); ++i)
        write_value(set.value.parts[i], columns[i]);
    }
  }
  if (!statement_.source()) return;
  check_casts(*statement_.source());
  write_rows(*statement_.source(), held_by(statement_.columns()));
}

// Rows of a query, or VALUES.
void DatesInSql::write_rows(const SqlQuery& rows, const std::vector<Dated>& columns) {
  const auto has_star = [](const auto& select) {
    return std::ranges::any_of(select->items,
                               [](const auto& item) { return item.value.kind == Kind::kStar; });
  };
  if (std::ranges::any_of(rows.selects, has_star)) return write_all(rows, columns);
  for (const auto& select : rows.selects)
    for (size_t i = 0; i < std::min(columns.size(), select->items.size()); ++i)
      write_value(select->items[i].value, columns[i]);
}

// What a column takes of another one that is declared so.
std::string new_value(const std::string& name, Dated column, std::string_view declaration,
                      bool is_clients) {
  const int32_t type = declaration.empty() ? 0 : type_of(declaration).kob_type;
  if (column.type == GX_DATE_TYPE && !is_date(type))
    return "kob_new_date(" + name + ", " + std::to_string(column.size) + ")";
  if (column.is_moment() && !is_date(type)) return "kob_new_moment(" + name + ")";
  if (column.is_uuid() && !holds_uuids(type, declaration)) return "kob_new_uuid(" + name + ")";
  const bool is_same =
      holds_numbers(type) && (column.type == GX_FLOAT64_TYPE ||
                              (column.type == GX_INT64_TYPE && holds_whole_numbers(type)) ||
                              (column.type == type && !may_grow(declaration)));
  if (holds_numbers(column.type) && !is_same && is_clients)
    return "kob_new_number(" + name + ", " + std::to_string(column.type) + ")";
  return name;
}

// "SELECT * FROM imported": the columns get names, by which those of dates are found.
void DatesInSql::write_all(const SqlQuery& rows, const std::vector<Dated>& columns) {
  if (is_kept_) return;  // a trigger has no WITH
  const Statement given = s_.database.prepare(rows.text);
  std::string names, values;
  bool has_texts = false;
  for (size_t i = 0; i < columns.size(); ++i) {
    const char* declaration = given.ok() ? given.declaration(static_cast<int>(i)) : nullptr;
    const std::string name = "c" + std::to_string(i);
    const std::string value =
        new_value(name, columns[i], declaration ? declaration : "", s_.dates->is_clients);
    if (columns[i].type == GX_RASTER_TYPE) refuse_image_of(given, static_cast<int>(i));
    add_to(names, name);
    add_to(values, value);
    has_texts |= value != name;
  }
  if (has_texts)
    surround(rows.text, "WITH kob_given (" + names + ") AS (",
             ") SELECT " + values + " FROM kob_given WHERE true");
}

// --- Definitions --------------------------------------------------------------------------------

// Whatever a definition names may be a table.
std::vector<FoundTable> tables_in(Session& s, std::string_view sql) {
  std::vector<FoundTable> tables;
  for (Tokens token(sql); token; token.next()) {
    const FoundTable table{"", unquoted(*token)};
    const bool is_new = std::ranges::find(tables, table) == tables.end();
    if (is_new && !is_sqlites(table.name) && !is_servers(table.name) && !dates_of(s, table).empty())
      tables.push_back(table);
  }
  return tables;
}

// A trigger, an index, a table or a column with conditions on dates.
Wording wording_of_definition(Session& s, std::string_view sql) {
  std::optional<std::vector<FoundTable>> tables;  // looked for when there is an expression
  return word_definition(sql, [&](const DefinedExpression& e, std::string_view statement) {
    if (e.kind != DefinedExpression::kDefault) {
      if (!tables) tables = tables_in(s, sql);
      const bool is_statement = e.kind == DefinedExpression::kStatement;
      const std::string_view rows = is_statement ? std::string_view(e.rows) : "";
      return DatesInSql(s, statement, *tables, DatesInSql::For::kKeeping, rows).word();
    }
    return word_default(e.rows, e.text);
  });
}

// For "a.day = b.seen" SQLite makes an index by itself, but not for a CASE around these, where
// another program may have left texts. To make it a table is read as a whole, and so can we, to
// find none.
Wording wording_of_dates(Session& s, std::string_view sql, const std::vector<FoundTable>& tables,
                         const std::set<int>& certain = {}) {
  DatesInSql dates(s, sql, tables, DatesInSql::For::kNow, {}, certain);
  Wording wording = dates.word();
  if (wording.refused && dates.doubtful().size() > certain.size())
    return wording_of_dates(s, sql, tables, dates.doubtful());
  if (wording.refused || wording.sql.empty() || !dates.may_join()) return wording;
  Wording reading = DatesInSql(s, sql, tables, DatesInSql::For::kReadingAll, {}, certain).word();
  const std::string question =
      "EXPLAIN QUERY PLAN " + std::string(explained(reading.sql.empty() ? sql : reading.sql));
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

// --- Which statements ---------------------------------------------------------------------------

bool has_letters_of(std::string_view sql, std::string_view word) {
  return !std::ranges::search(sql, word, is_same_letter).empty();
}

// Does it make dates by itself, which need no table? Or UUIDs, of which SQLite would make numbers.
// Looked for in each statement, so that this takes no tokens.
bool makes_dates(std::string_view sql) {
  if (has_letters_of(sql, "current_")) return true;
  constexpr std::string_view kTypes[] = {"date", "time", "realdate", "uuid", "string"};
  for (size_t at = sql.find_first_of("sS"); at < sql.size(); at = sql.find_first_of("sS", at + 1)) {
    const size_t type = std::min(sql.find_first_not_of(" \t\r\n", at + 1), sql.size());
    if (at == 0 || !is_same_letter(sql[at - 1], 'a') || type == at + 1) continue;
    if (std::ranges::any_of(kTypes, [&](std::string_view word) {
          return is_same_word(sql.substr(type, word.size()), word);
        }))
      return true;
  }
  return false;
}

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
std::vector<FoundTable> joined_tables(std::string_view sql) {
  std::vector<FoundTable> tables;
  if (!has_letters_of(sql, "using") && !has_letters_of(sql, "natural")) return tables;
  const SqlStatement statement(explained(sql));
  if (!statement.is_whole()) return tables;
  for (const SqlQuery* query : queries_of(statement))
    for (const auto& select : query->selects)
      for (const SqlTable& table : select->tables)
        if (!select->joins.empty() && !table.query) tables.push_back(name_of(table));
  return tables;
}

std::vector<FoundTable> tables_of(Session& s, const Prepared& statement, std::string_view sql) {
  std::vector<FoundTable> tables;
  const bool has_text = sql.find('\'') != sql.npos;
  if (!statement.changes_everything) {
    add_tables(s, statement.tables, has_text, &tables);
    add_tables(s, joined_tables(sql), has_text, &tables);
  } else if (const SqlStatement view(sql); view.is_whole()) {
    // SQLite itself looks at the tables of a view only when it is read.
    const Statement shown = s.database.prepare(view.query().text);
    if (shown.ok()) add_tables(s, shown.prepared().tables, has_text, &tables);
  }
  return tables;
}

// Does a value that stands there as it is, fit a column that has no dates?
bool is_plain_value(Tokens* token, const TablesWithDates::Written& column) {
  std::string value;
  if (token->is("-")) value = "-", token->next();
  value += **token;
  const bool is_text = value.starts_with('\''), is_null = token->is("NULL");
  const bool is_number = !is_text && !is_null && value.find_first_of("0123456789") <= 1;
  token->next();
  if (!holds_numbers(column.kob_type))
    return is_null || (has_letters(column.kob_type) && (is_text || is_number));
  return is_null || (is_number && new_number(value, column.kob_type).why.empty());
}

// "INSERT INTO t VALUES (1, 'a', 2.5)", as programs write row after row, each with a text of its
// own. To take them all apart would take half as long as SQLite needs for them.
bool has_plain_values(Session& s, std::string_view sql) {
  Tokens token(sql);
  const auto take = [&](std::string_view word) {
    const bool is_it = token.is(word);
    if (is_it) token.next();
    return is_it;
  };
  if (!take("INSERT") || !take("INTO")) return false;
  const std::string table = unquoted(*token);
  token.next();
  if (!take("VALUES") || !token.is("(")) return false;
  const auto& columns = written_columns(s, {"", table});
  while (take("(")) {
    for (size_t i = 0; i < columns.size(); ++i)
      if (!is_plain_value(&token, columns[i]) || !take(i + 1 < columns.size() ? "," : ")"))
        return false;
    if (!take(",")) break;
  }
  return !token || (take(";") && !token);
}

}  // namespace

Statement prepare_for(Session& s, const std::string& sql, const MarkerTypes&) {
  struct ByClient {
    explicit ByClient(bool* is) : is_clients(is) { *is_clients = true; }
    ~ByClient() { *is_clients = false; }
    bool* const is_clients;
  };
  if (!s.dates) s.dates = std::make_shared<TablesWithDates>();
  const std::shared_ptr<TablesWithDates> dates = s.dates;
  const ByClient by_client(&dates->is_clients);
  return s.database.prepare(sql);
}

AsItStands::AsItStands(Session& s)
    : dates_(s.dates ? s.dates : s.dates = std::make_shared<TablesWithDates>()),
      before_(std::exchange(dates_->is_at_work, true)) {}
AsItStands::~AsItStands() {
  dates_->is_at_work = before_;
}

Wording wording_of(Session& s, const Prepared& statement) {
  if (statement.is_transaction) return {};
  if (s.dates && s.dates->is_at_work) {
    Wording as_it_stands;
    as_it_stands.is_for_once = std::ranges::any_of(statement.reads, [](const std::string& table) {
      return !is_sqlites(table) && !is_servers(table);
    });
    return as_it_stands;
  }
  const AsItStands questions(s);
  forget_old_tables(s, statement);
  Wording wording;
  wording.refused = refuse_moved_shapes(s, statement);
  if (wording.refused) return wording;
  const std::string_view sql = statement.sqlites_sql();
  const bool writes = !statement.writes.empty() && !is_servers(statement.writes.front());
  const std::string former = writes ? update_by_former_rows(s, sql) : "";
  const std::vector<FoundTable> tables = tables_of(s, statement, sql);
  if (tables.empty() && statement.changes_everything) wording = wording_of_definition(s, sql);
  if (wording.refused) return wording;
  const bool is_gated = writes && s.dates->is_clients && !statement.changes_everything;
  if (is_gated && tables.empty() && has_plain_values(s, sql)) return wording;
  if (!tables.empty() || is_gated || (wording.sql.empty() && makes_dates(sql)))
    wording = wording_of_dates(s, former.empty() ? sql : former, tables);
  if (wording.sql.empty()) wording.sql = former;
  return wording;
}

}  // namespace kob::store
