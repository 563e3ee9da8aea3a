#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"
#include "own/tables/whole_numbers.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// Do two columns have other values for the same date or UUID? Some programs write the texts of
// these by themselves.
static bool are_written_apart(const ExpressionType& a, const ExpressionType& b) {
  if (is_date(a.kob_type) || is_date(b.kob_type)) return a.kob_type != b.kob_type;
  if (is_text_of_date(a) && is_text_of_date(b)) return is_text_of_day(a) != is_text_of_day(b);
  return a.kob_type == GX_UUID_TYPE && b.kob_type == GX_UUID_TYPE &&
         has_given_uuids(a) != has_given_uuids(b);
}

// "a JOIN b USING (t)" compares what the columns hold. Moments are compared by the collation of the
// table on the left; what is a date on one side alone needs an ON, which can say so.
void DatedStatement::join(const SqlSelect& select) {
  std::map<size_t, std::set<std::string>> moments;  // of each table
  for (const SqlJoin& join : select.joins) {
    const auto find = [&](size_t begin, size_t end, const std::string& name) {
      for (size_t i = begin; i < end; ++i)
        if (const ExpressionType type = types_.of_column(select, select.tables[i], name);
            type.kob_type)
          return std::pair(type, i);
      return std::pair(ExpressionType{0, 0}, end);
    };
    for (const std::string& name : shared_columns(select, join)) {
      const auto [left, first] = find(join.left, join.right, name);
      const auto [right, second] = find(join.right, join.end, name);
      const bool is_moment = left.kob_type == GX_TIMESTAMP_TZ;
      if (!left.kob_type || !right.kob_type) continue;
      if (are_written_apart(left, right) || (is_moment && is_kept_))
        return refuse("USING and NATURAL can't compare " + unquoted(name) + ": write ON a." + name +
                      " = b." + name);
      if (!is_moment) continue;
      for (const size_t place : {first, second}) moments[place].insert(name);
    }
  }
  for (const auto& [place, names] : moments) order_by_moments(select, select.tables[place], names);
}

// Those that may hold dates.
std::vector<std::string> DatedStatement::shared_columns(const SqlSelect& select,
                                                        const SqlJoin& join) {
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

void DatedStatement::order_by_moments(const SqlSelect& select, const SqlTable& table,
                                      const std::set<std::string>& moments) {
  std::string columns;
  for (const std::string& name : types_.columns_of(select, table)) {
    const bool is_moment = std::ranges::any_of(
        moments, [&](const std::string& one) { return is_same_quoted(one, name); });
    if (!is_moment) {
      add_to(columns, name);
      continue;
    }
    // What is computed may be a number, which knows no collation.
    const Statement row =
        s_.database.prepare("SELECT " + name + " FROM " + std::string(table.text));
    const bool is_held = !table.query && row.ok() && row.declaration(0);
    add_to(columns,
           (is_held ? name : "kob_any_moment(" + name + ")") + " COLLATE kob_moments AS " + name);
  }
  const bool has_name = table.query || !table.alias.empty();
  surround(table.text, "(SELECT " + columns + " FROM ",
           has_name ? ")" : ") AS " + std::string(table.name));
}

// For which the text of a date is as good as a date.
static bool takes_texts(const SqlExpression& e) {
  constexpr std::string_view kNames[] = {"date",      "time",     "datetime", "julianday",
                                         "unixepoch", "strftime", "count"};
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  return e.is("ISNULL") || (e.is("IS") && is_null(e.parts[1])) ||
         (e.kind == Kind::kFunction && !e.is_distinct && std::ranges::any_of(kNames, is));
}

void DatedStatement::look_at(const SqlExpression& e) {
  if (e.kind == Kind::kCast && is_same_word(e.word, kPartOfDate)) look_at_part(e);
  // Still a text by its type, to which SQLite holds the texts of numbers.
  if (e.kind == Kind::kCast && is_padded(e.word))
    surround(e.text, "CAST(rtrim(", ", ' ') AS text)");
  if (!may_be_dated(e)) return;
  if (e.kind == Kind::kName && !left_.contains(e.text.data())) convert_held(e);
  if (e.kind == Kind::kConstant && is_now(e) && !is_kept_ && !left_.contains(e.text.data()))
    edits_.replace(e.text, "kob_now()");
  if (takes_texts(e))
    for (const SqlExpression& part : e.parts) leave(part);
  if (e.kind == Kind::kOperator) look_at_comparison(e);
  if (e.kind == Kind::kFunction) look_at_function(e);
  if (e.kind == Kind::kCast) convert_cast(e);
  if (e.kind == Kind::kCase && e.parts[0].kind != Kind::kNone) {
    Expressions all = {&e.parts[0]};
    for (size_t i = 1; i + 1 < e.parts.size(); i += 2) all.push_back(&e.parts[i]);
    keeps_time_ = true;
    meet(all);
    keeps_time_ = false;
  }
  unite(choices(e));
}

void DatedStatement::look_at_comparison(const SqlExpression& e) {
  if (is_comparison(e)) {
    narrow(e);
    narrow_day(e);
    find_by_letters(e);
    find_bound_days(e);
    keeps_time_ = e.is("IS");
    if (!test_texts_apart(e) && !compare_held_moments(e) && !compare_moments(e))
      meet(e.parts[0], e.parts[1], e.is("IN"));
    keeps_time_ = false;
  } else if (e.is("BETWEEN")) {
    if (compare_held_moments(e)) return;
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
    refuse_unit(e);
    if (e.is("-")) look_at_difference(e);
    const auto is_whole = [this](const SqlExpression& part) {
      return holds_whole_numbers(types_.of(part).kob_type);
    };
    const bool has_parts = dated(e).is_held() && std::ranges::none_of(e.parts, is_whole);
    // Whoever reads a view has to learn that this is a date.
    if (has_parts && is_kept_) surround(e.text, "CAST(", " AS realdate)");
    if (has_parts) round_to_parts(e);
    look_at_sum(e, has_parts);
    if (e.is("+")) count_bound_days(e);
  }
}

// "seen + '1 month'" would be a day later.
void DatedStatement::refuse_unit(const SqlExpression& e) {
  for (const size_t i : {0, 1}) {
    const SqlExpression &text = e.parts[i], &other = e.parts[1 - i];
    const bool has_unit = text.kind == Kind::kText && unquoted(text.word).find_first_not_of(
                                                          "0123456789.+-:T ") != std::string::npos;
    if (!is_date(dated(other).type)) continue;
    if (has_unit)
      refuse(std::string(text.text) + " beside a date: write INTERVAL " + std::string(text.text));
  }
}

// SQLite counts with the year of a text, and "day + hour" would be twice as far from the first of
// all days.
void DatedStatement::look_at_sum(const SqlExpression& e, bool is_told) {
  const auto is_no_number = [&](const SqlExpression& part) {
    const Dated is = dated(part);
    return is.is_text || is.is_moment();
  };
  const Dated first = dated(e.parts[0]), second = dated(e.parts[1]);
  const bool is_turned = first.size == GX_SIZE_TIME_ONLY;
  const bool adds_time = first && second && (e.is("+") || !is_turned) &&
                         is_turned != (second.size == GX_SIZE_TIME_ONLY);
  if (!adds_time && std::ranges::none_of(e.parts, is_no_number)) return;
  if (is_kept_ && dated(e) && !is_told) surround(e.text, "CAST(", " AS realdate)");
  if (adds_time) surround(e.parts[!is_turned].text, "(", " - 2415018.5)");
  for (const SqlExpression& part : e.parts)
    if (is_no_number(part)) convert(part, dated(part), Use::kComparison);
}

// "seen + ?", where '30 minutes' may be bound.
void DatedStatement::count_bound_days(const SqlExpression& sum) {
  for (const size_t i : {0, 1})
    if (sum.parts[i].kind == Kind::kMarker && is_date(dated(sum.parts[1 - i]).type) && !is_kept_)
      surround(sum.parts[i].text, "kob_days(", ", 0)");
}

// "seen - ?" is a date or a number of days.
bool DatedStatement::may_bind_days(const SqlExpression& e) {
  return e.is("-") && e.parts.size() == 2 && dated(e.parts[0]) &&
         e.parts[1].kind == Kind::kMarker && !certain_.contains(e.parts[1].place);
}
void DatedStatement::refuse_doubt(const SqlExpression& e) {
  if (may_bind_days(e)) refuse(std::string(e.text) + " may be a date or a number of days");
}

void DatedStatement::doubt_markers(const SqlExpression& refused) {
  if (refused.is("-"))
    for (const SqlExpression& part : refused.parts)
      if (part.kind == Kind::kMarker) doubtful_.insert(part.place);
  for (const SqlExpression& part : refused.parts) doubt_markers(part);
}

// To milliseconds, of which doubles have some more digits: "begins + (ends - begins)" would lie
// apart from "ends".
void DatedStatement::round_to_parts(const SqlExpression& e) {
  surround(e.text, "(round((", ") * 86400000) / 86400000)");
}

// "day - '2021-01-31'" are days, and so is "told - DATE '2021-01-31'" where a column holds texts.
void DatedStatement::look_at_difference(const SqlExpression& e) {
  const auto is_time = [&](const SqlExpression& part) {
    return dated(part).size == GX_SIZE_TIME_ONLY;
  };
  // Whole numbers, which a division leaves whole.
  const ExpressionType type = types_.of(e);
  if (type.kob_type == GX_INT32_TYPE && (dated(e.parts[0]) || dated(e.parts[1])))
    surround(e.text, "CAST(", " AS integer)");
  else if (is_number_of_days(type) && dated(e.parts[0]) && dated(e.parts[1]))
    round_to_parts(e);
  if (e.parts[1].word == "2440587.5" && !e.parts[0].parts.empty()) {
    // EXTRACT(EPOCH FROM x): a difference is no moment, and a time alone has no day that lies so
    // far from 1970.
    const SqlExpression& value = e.parts[0].parts[0];
    // No moment lies "seen - ?" before 1970: what is bound there is a date.
    if (may_bind_days(value)) return refuse_doubt(value);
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
void DatedStatement::unite(const Expressions& all) {
  const Dated to = first_dated(all);
  if (to && !to.is_moment()) return meet(all, Use::kChoice);
  for (const SqlExpression* e : all) {
    const Dated is = to ? dated(*e) : Dated();
    // SQLite's own functions, as views have them, know a zone only as "+02:00".
    if (to && e->kind == Kind::kText && held_moment(unquoted(e->word)))
      convert_text(*e, to, Use::kWriting);
    else if (to && e->kind == Kind::kMarker)
      convert(*e, to, Use::kWriting);
    else if (is && !is.is_moment() && !is.is_uuid())
      surround(e->text, is_kept_ ? kMomentOfDate : "kob_new_moment(", ")");
  }
}

// SELECTs whose rows come together: what is a date in one of them is one in all.
void DatedStatement::unite(const SqlQuery& query) {
  const size_t count = query.selects.front()->items.size();
  const auto is_other = [&](const auto& select) {
    return select->items.size() != count ||
           std::ranges::any_of(select->items,
                               [](const auto& item) { return item.value.kind == Kind::kStar; });
  };
  if (std::ranges::any_of(query.selects, is_other)) return;
  for (const Expressions& all : united_columns(query)) {
    unite(all);
    unite_uuids(all);
  }
}

// One UUID that is written in two ways would be two in a UNION, and none that EXCEPT takes away.
void DatedStatement::unite_uuids(const Expressions& all) {
  const auto is_held = [this](const SqlExpression* e) {
    const Dated is = dated(*e);
    return is.is_uuid() && !is.is_given;
  };
  if (is_kept_ || std::ranges::none_of(all, is_held)) return;
  for (const SqlExpression* e : all)
    if (has_given_uuids(types_.of(*e))) surround(e->text, "kob_uuid(", ")");
}

void DatedStatement::look_at_function(const SqlExpression& e) {
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  for (const SqlExpression* part : texts_for(e)) convert_to_text(*part);
  // Moments are compared as numbers here, and one of these comes out. In a view so it is with min()
  // and max().
  const bool gives_number = is("nullif") || (is_kept_ && (is("min") || is("max")));
  if (gives_number && !e.parts.empty() && dated(e.parts[0]).is_moment()) {
    const std::string before = is_kept_ ? "CAST(" + std::string(kMomentOfDate) : "kob_new_moment(";
    surround(e.text, before, is_kept_ ? ") AS timestamptz text)" : ")");
  }
  if (is("nullif") && e.parts.size() == 2) {  // the result is the first of them
    const Expressions both = {&e.parts[0], &e.parts[1]};
    const Dated to = first_dated(both);
    const bool may_lose_text = !to.is_uuid() && !dated(e.parts[0]);
    const bool has_marker = e.parts[1].kind == Kind::kMarker;  // whose moment keeps its time
    meet(both, to.is_text || may_lose_text || has_marker ? Use::kChoice : Use::kComparison);
  }
  const bool adds = is("avg") || is("sum") || is("total");
  if (adds && !e.parts.empty() && dated(e.parts[0]).size == GX_SIZE_TIME_ONLY)
    refuse(std::string(e.text) + ": write EXTRACT(EPOCH FROM " + std::string(e.parts[0].text) +
           ") there, which is a number of seconds");
  const bool has_order = is("min") || is("max") || (is("count") && e.is_distinct);
  if (has_order && !e.parts.empty()) order_by(e.parts[0], e.parts[0]);
  if (is("strftime") && e.parts.size() > 1) refuse_difference(e.parts[1]);
  for (const SqlExpression& term : e.others) order_by(term, term);  // of a window
}

bool DatedStatement::is_difference(const SqlExpression& e) {
  if (is_number_of_days(types_.of(e))) return true;
  return e.is("-") && e.parts.size() == 2 && !dated(e) && (dated(e.parts[0]) || dated(e.parts[1]));
}

// SQLite would take a few days for some in the year 4714 before Christ.
void DatedStatement::refuse_difference(const SqlExpression& e) {
  if (is_difference(e))
    refuse(std::string(e.text) +
           " is a number of days, and no date that has parts: EXTRACT(EPOCH FROM ...) has its "
           "seconds");
}

// "strftime('%Y', seen)" and its like within what EXTRACT has become; null where there is none.
static const SqlExpression* call_for_part(const SqlExpression& e) {
  if (e.calls("strftime") || e.calls("julianday")) return &e;
  for (const SqlExpression& part : e.parts)
    if (const SqlExpression* call = call_for_part(part)) return call;
  return nullptr;
}

// EXTRACT(YEAR FROM until + 1), where that may lie behind the year 9999, with which SQLite's own
// functions end. A column has no such day, and perhaps an index by its parts.
void DatedStatement::reach_behind_end(const SqlExpression& call, const SqlExpression& date) {
  const bool is_column = date.kind == Kind::kName && !types_.declaration(date).empty();
  if (is_kept_ || is_column || dated(date).is_text) return;
  if (call.calls("julianday")) return edits_.replace(call.word, "kob_julian_day");
  if (call.parts[0].text == "'%Y'") return edits_.rewrite(call.text, date.text, "kob_year(", ")");
  surround(date.text, "kob_same_day(", ")");
}

// EXTRACT(EPOCH FROM lasted), where that is 0.5: SQLite takes it for half a day in the year -4713.
void DatedStatement::look_at_part(const SqlExpression& e) {
  edits_.replace(e.word, "double");
  const SqlExpression* const call = call_for_part(e.parts[0]);
  if (!call) return;
  const SqlExpression* const date = &call->parts[call->calls("strftime")];
  refuse_doubt(*date);
  if (is_difference(*date)) return;
  if (dated(*date)) return reach_behind_end(*call, *date);
  const std::string text(date->text);
  if (holds_numbers(types_.of(*date).kob_type))
    refuse(text + " is a number, and no date that has parts. Of days, " + text +
           " * 86400 are the seconds; of a Julian day, CAST(" + text +
           " AS timestamp) is the date");
}

// The digits of a Julian day are no text that anybody looks for.
void DatedStatement::refuse_pattern(const SqlExpression& e) {
  if (e.parts[0].kind != Kind::kName || !dated(e.parts[0]).is_held()) return;
  const std::string name(e.parts[0].text), word(e.word), any = e.is("GLOB") ? "*" : "%";
  refuse(name + " holds dates, and " + word + " compares texts: write date(" + name + ") " + word +
         " '2021-01-" + any + "'");
}

// "seen IN days", and "seen IN (SELECT * FROM days)": there is no name to which a date could be
// held, and without one nobody looks whether it is any.
void DatedStatement::refuse_texts_in(const SqlExpression& a, const SqlExpression& b) {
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

void DatedStatement::meet(const SqlExpression& a, const SqlExpression& b, bool is_in) {
  const bool is_row = a.kind == Kind::kList;
  if (is_in) refuse_texts_in(a, b);
  if (b.kind == Kind::kSelect && (is_in || is_row)) {
    const std::vector<SqlSelect::Item>& items = b.query->selects[0]->items;
    for (size_t i = 0; i < std::min(is_row ? a.parts.size() : 1, items.size()); ++i) {
      const SqlExpression& part = is_row ? a.parts[i] : a;
      const Dated is = dated(part), other = dated(items[i].value),
                  to = (is.is_text && other) || !is ? other : is;
      if (!to || to.is_text) continue;
      // Of several SELECTs one gives moments, which all have become then.
      const auto has_moment = [&](const auto& select) {
        return i < select->items.size() && dated(select->items[i].value).is_moment();
      };
      if (!is_kept_ && b.query->selects.size() > 1 &&
          std::ranges::any_of(b.query->selects, has_moment)) {
        surround(part.text, is.is_moment() ? "(" : "kob_new_moment(", ") COLLATE kob_moments");
        continue;
      }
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
      if (b.kind == Kind::kList && !by_letters_.contains(part.text.data())) all.push_back(&part);
    meet(all);
  }
}

constexpr size_t kLengthOfDay = 10;
// How many characters a text of a date has here: 10 for a day alone, more with a time, or 0.
static size_t form_of(const SqlExpression& e) {
  const auto is = [&](std::string_view word) { return is_same_word(e.word, word); };
  if (is_written_date(e)) return is("CURRENT_DATE") || is("date") ? kLengthOfDay : 19;
  const size_t length = e.kind == Kind::kText ? unquoted(e.word).size() : 0;
  return length < kLengthOfDay ? 0 : length;
}

// "2021-3-1", whose letters come behind those of "2021-12-01".
static bool is_odd_date(const SqlExpression& e) {
  const std::string text = e.kind == Kind::kText ? unquoted(e.word) : "";
  const bool is_usual = text.size() >= kLengthOfDay && text[4] == '-' && text[7] == '-';
  return !is_usual && new_date_in(text, 0);
}

// Texts of one form are compared as they stand, which an index of date(x) helps.
static bool must_be_dates(const Expressions& all) {
  size_t form = 0;
  for (const SqlExpression* e : all) {
    if (e->kind == Kind::kMarker) return true;
    const size_t is = form_of(*e);
    if (is && form && is != form) return true;
    form = std::max(form, is);
  }
  return false;
}

// "a NOT IN (1)", "a NOT BETWEEN 1 AND 2"
static bool is_negated(const SqlExpression& e) {
  return Tokens({e.parts[0].text.end(), e.text.end()}).is("NOT");
}

// "told IN ('1899-12', '')", where another program keeps texts: one of them is a date, and with it
// the column. What is none is looked for besides, by its letters.
void DatedStatement::find_by_letters(const SqlExpression& e) {
  const SqlExpression &name = e.parts[0], &list = e.parts.back();
  if (!e.is("IN") || name.kind != Kind::kName || list.kind != Kind::kList) return;
  const Dated is = dated(name);
  Expressions dates, others;
  for (const SqlExpression& part : list.parts) {
    const bool is_other = part.kind == Kind::kText && !new_date_in(unquoted(part.word), 0);
    (is_other ? others : dates).push_back(&part);
  }
  const auto is_converted = [&](const SqlExpression* part) {
    return is_odd_date(*part) || (form_of(*part) == kLengthOfDay && !is.is_half());
  };
  if (!is.is_column || others.empty() || dates.empty() ||
      !(must_be_dates(dates) || std::ranges::any_of(dates, is_converted)))
    return;
  std::string texts;
  for (const SqlExpression* text : others) {
    add_to(texts, std::string(text->text));
    by_letters_.insert(text->text.data());
  }
  surround(e.text, "(",
           (is_negated(e) ? " AND " : " OR ") + std::string(name.text) +
               (is_negated(e) ? " NOT IN (" : " IN (") + texts + "))");
}

// "at IN (?, ?)", where another program keeps "2021-05-05 00:00:00", and a day is bound: as texts
// the two are apart. An index still finds the rows of that day.
void DatedStatement::find_bound_days(const SqlExpression& e) {
  const SqlExpression& name = e.parts[0];
  if (!e.is("IN") || name.kind != Kind::kName || is_kept_) return;
  const Dated is = dated(name);
  if (!is.is_column || is.is_half()) return;
  const std::string column(name.word);
  std::string rows;
  for (const SqlExpression& part : e.parts[1].parts) {
    if (part.kind != Kind::kMarker) continue;
    const std::string day = "kob_date(?" + std::to_string(part.place) + ", 0)";
    add_to(rows,
           column + " >= date(" + day + ") AND " + column + " < date(" + day +
               ", '+1 day') AND kob_date(" + column + ", 0) = " + day,
           " OR ");
  }
  if (rows.empty()) return;
  surround(e.text, "(", is_negated(e) ? " AND (" + rows + ") IS NOT TRUE)" : " OR " + rows + ")");
}

// "day IN ('2021-01-31 12:30', seen)": such texts are what the first one is, a day, and other
// columns don't count.
Dated DatedStatement::date_of_texts(const Expressions& all) {
  Expressions constants = {all[0]};
  for (const SqlExpression* e : all)
    if (e->kind == Kind::kCast && e->parts[0].kind == Kind::kText) constants.push_back(e);
  return first_dated(constants);
}

static bool names_column(const SqlExpression& e) {
  return e.kind == Kind::kName || std::ranges::any_of(e.parts, names_column);
}

// "2021-01-31" in a column of days is less than "2021-01-31 00:00:00" in one of moments.
bool DatedStatement::mix_days_and_moments(const Expressions& all) {
  const auto has = [&](bool is_day) {
    return std::ranges::any_of(all, [&](const SqlExpression* e) {
      const Dated is = dated(*e);
      return is.is_column && (is.size == GX_SIZE_DATE_ONLY) == is_day;
    });
  };
  return has(true) && has(false);
}

// "coalesce(day, ?)", where a moment may be bound. That keeps its time, and so does what it meets.
static bool may_choose_marker(const SqlExpression* e) {
  return std::ranges::any_of(choices(*e), [](const SqlExpression* one) {
    return one->kind == Kind::kMarker || may_choose_marker(one);
  });
}

// "ends - begins > '1 day'": a number is less than each text, and an interval in PostgreSQL is not.
// '5' would be five seconds there, but of two days a whole number.
void DatedStatement::count_days(const Expressions& all) {
  const auto is_it = [this](const auto* e) { return is_difference(*e); };
  const auto found = std::ranges::find_if(all, is_it);
  if (found == all.end()) return;
  const bool is_whole = holds_whole_numbers(types_.of(**found).kob_type);
  const std::string days = std::string((*found)->text) + " is a number of days";
  for (const SqlExpression* e : all) {
    if (e->kind == Kind::kMarker && !is_kept_)
      surround(e->text, "kob_days(", is_whole ? ", 1)" : ", 0)");
    if (dated(*e).size == GX_SIZE_TIME_ONLY)
      refuse(days + ", and " + std::string(e->text) + " a time");
    if (e->kind != Kind::kText) continue;
    const NewNumber number = new_number(unquoted(e->word), GX_INT32_TYPE);
    if (!is_whole || !number.why.empty())
      return refuse(days + ": write 1 for a day, and 1.0 / 24 for an hour");
    edits_.replace(e->text, literal_of(number));
  }
}

void DatedStatement::meet(const Expressions& all, Use what) {
  if (what == Use::kComparison) count_days(all);
  const Dated to = first_dated(all);
  // "told IN ('2021-05-05')", where the column has times.
  const bool has_days = std::ranges::any_of(all, [&](const SqlExpression* e) {
    return to.is_column && !to.is_half() && what == Use::kComparison && form_of(*e) == kLengthOfDay;
  });
  const auto num_nulls = std::ranges::count_if(all, [](const auto* e) { return is_null(*e); });
  if (!to || num_nulls + 1 == std::ssize(all)) return;
  // Such texts are compared with others as they stand, by their indexes.
  const bool has_odd =
      to.is_column && std::ranges::any_of(all, [](const auto* e) { return is_odd_date(*e); });
  const bool are_mixed =
      what == Use::kComparison && (has_days || has_odd || mix_days_and_moments(all));
  const auto may_stand = [&](const auto* e) { return !dated(*e) || dated(*e).is_column; };
  if (!are_mixed && std::ranges::all_of(all, may_stand)) return;
  // A choice among texts is one of these texts, whatever form it has.
  if (to.is_text && (what == Use::kChoice || (!are_mixed && !must_be_dates(all)))) {
    for (const SqlExpression* e : all)
      if (!dated(*e)) refuse_column(*e, Use::kWriting);
    return;
  }
  const bool keeps_time = keeps_time_ || std::ranges::any_of(all, may_choose_marker);
  Dated of_texts = what == Use::kComparison ? date_of_texts(all) : to;
  if (keeps_time) of_texts.size = 0;
  may_join_ |= what == Use::kComparison &&
               std::ranges::count_if(all, [](const auto* e) { return names_column(*e); }) > 1;
  for (const SqlExpression* e : all)
    convert(*e, e->kind == Kind::kText && of_texts ? of_texts : to,
            e->kind == Kind::kMarker && keeps_time ? Use::kChoice : what);
}

// A text that another program has left in a column is greater than all numbers. So "seen >
// '2021-01-31'" can stay as SQLite knows it from an index for such rows alone, and what is a text
// is tested besides.
bool DatedStatement::test_texts_apart(const SqlExpression& e) {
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

// A column of "timestamp" that another program has made holds "2021-05-05 00:00:00", and people ask
// for '2021-05-05', or bind a date. As texts the two are apart. An index still finds the day, and
// the moment is tested besides.
bool DatedStatement::compare_held_moments(const SqlExpression& e) {
  const bool is_between = e.is("BETWEEN"), is_turned = e.parts[0].kind != Kind::kName;
  const SqlExpression &name = e.parts[is_turned], &first = e.parts[is_between || !is_turned],
                      &last = is_between ? e.parts[2] : first;
  const Dated is = dated(name);
  const bool holds_moments = name.kind == Kind::kName && is.is_column && !is.is_half();
  if (!holds_moments || is_kept_ || !(is_between || e.word.find_first_of("<=>") == 0)) return false;
  const auto is_day = [](const SqlExpression& value) {
    return form_of(value) == kLengthOfDay && !is_odd_date(value);
  };
  const auto may_be_day = [&](const SqlExpression& value) {
    return value.kind == Kind::kMarker || is_day(value);
  };
  // "2021-05-05 00:00:00" comes behind "2021-05-05": some comparisons hold all the same.
  const bool is_right = is_turned ? e.is("<=") || e.is(">") : e.is(">=") || e.is("<");
  if (is_right && is_day(first)) return true;
  if (is_right || (is_between && is_negated(e)) || !may_be_day(last) || !may_be_day(first))
    return false;
  // Programs that keep seconds there bind such, which are no day for date().
  const auto day = [](const SqlExpression& value, const char* change, const char* instead) {
    if (!value.place) return "date(" + std::string(value.text) + change + ")";
    const std::string marker = "?" + std::to_string(value.place);
    return "ifnull(date(" + marker + change + "), " + marker + instead + ")";
  };
  const bool is_one = e.is("=") || is_between, is_before = e.is(is_turned ? ">=" : "<=");
  const std::string column(name.word);
  std::string narrowed;
  if (is_one || (!e.is("<>") && !is_before))
    narrowed = " AND " + column + " >= " + day(first, "", "");
  if (is_one || is_before)
    narrowed += " AND " + column + " < " + day(last, ", '+1 day'", " || '0'");
  surround(e.text, "(", narrowed + ")");
  surround(name.text, "kob_date(", ", 0)");
  convert(first, {GX_DATE_TYPE}, Use::kComparison);
  if (is_between) convert(last, {GX_DATE_TYPE}, Use::kComparison);
  return true;
}

// "a.at = b.at", for which SQLite makes an index by itself.
bool DatedStatement::compare_moments(const SqlExpression& e) {
  const auto is_column = [this](const SqlExpression& part) {
    return part.kind == Kind::kName && dated(part).is_moment() && !types_.declaration(part).empty();
  };
  if (is_kept_ || e.parts.size() != 2 || !std::ranges::all_of(e.parts, is_column)) return false;
  surround(e.parts[0].text, "", " COLLATE kob_moments");
  return true;
}

// An index of texts still finds moments: their clocks are no more than a day away from UTC. Where a
// row has a number it is less than all texts.
void DatedStatement::narrow(const SqlExpression& e) {
  const bool is_turned = e.parts[0].kind != Kind::kName;
  const SqlExpression &name = e.parts[is_turned], &value = e.parts[!is_turned];
  const bool is_value = value.kind == Kind::kText || value.kind == Kind::kMarker;
  if (name.kind != Kind::kName || !is_value || is_kept_ || !dated(name).is_moment()) return;
  const TablesInSql::Column* known = column(unquoted(column_in(name.word)));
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

// "date(seen) = ?", where a moment may be bound, which is no day. An index of date(seen) finds the
// day all the same.
void DatedStatement::narrow_day(const SqlExpression& e) {
  const bool is_turned = e.parts[0].kind == Kind::kMarker;
  const SqlExpression &day = e.parts[is_turned], &value = e.parts[!is_turned];
  // Of a column alone: it stands there twice, and other words for it only once.
  const bool is_day =
      day.calls("date") && day.parts.size() == 1 && day.parts[0].kind == Kind::kName;
  const bool has_order = e.is("=") || e.word[0] == '>' || (e.word[0] == '<' && !e.is("<>"));
  if (!is_day || value.kind != Kind::kMarker || is_kept_ || !has_order) return;
  const bool is_after = (e.word[0] == '>') != is_turned;
  surround(e.text, "(",
           " AND " + std::string(day.text) +
               (e.is("=")  ? " = "
                : is_after ? " >= "
                           : " <= ") +
               "date(?" + std::to_string(value.place) + "))");
}

// --- Orders -------------------------------------------------------------------------------------

void DatedStatement::order(const SqlQuery& query) {
  const auto order_all = [this](const std::vector<SqlExpression>& terms,
                                const std::vector<SqlSelect::Item>& items) {
    for (const SqlExpression& term : terms) {
      size_t place = 0;  // "ORDER BY 2"
      if (term.kind == Kind::kNumber)
        std::from_chars(term.text.data(), term.text.data() + term.text.size(), place);
      order_by(term, place > 0 && place <= items.size() ? items[place - 1].value : term);
    }
  };
  // SQLite groups rows of all SELECTs where a term has a collation, and takes that of the first
  // one.
  const bool is_united = query.selects.size() > 1 && !is_kept_;
  if (!is_united) order_all(query.order, query.selects.front()->items);
  for (const auto& select : query.selects) {
    order_all(select->groups, select->items);
    for (const SqlExpression& term : select->conditions)  // "WINDOW w AS (ORDER BY t)"
      order_by(term, term);
    // Equal moments may have other texts. What a view shows has to stay as it is.
    if (select->is_distinct && !is_kept_ && !query.is_distinct)
      for (const SqlSelect::Item& item : select->items) order_by(item.value, item.value);
  }
  if (is_united && (query.is_distinct || !query.order.empty())) order_united(query);
}

// SQLite goes by the order of the first SELECT, which may have dates where another has moments.
void DatedStatement::order_united(const SqlQuery& query) {
  const std::vector<SqlSelect::Item>& items = query.selects.front()->items;
  for (size_t i = 0; i < items.size(); ++i) {
    const auto has_moment = [&](const auto& select) {
      return i < select->items.size() && dated(select->items[i].value).is_moment();
    };
    const auto found = std::ranges::find_if(query.selects, has_moment);
    if (found != query.selects.end()) order_by(items[i].value, (*found)->items[i].value);
  }
}

void DatedStatement::order_by(const SqlExpression& term, const SqlExpression& value) {
  if (!dated(value).is_moment() || term.is("COLLATE")) return;
  if (!is_kept_) return surround(term.text, "", " COLLATE kob_moments");
  if (term.kind != Kind::kNumber) wrap(term, {GX_TIMESTAMP_TZ, 0}, Use::kComparison);
}

}  // namespace kob::store
