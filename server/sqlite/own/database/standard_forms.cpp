/*
 * Turns dates, types and intervals of standard SQL into calls and casts that SQLite has. A quick
 * look for telling words comes first, so a text without them isn't parsed. A definition is then
 * worded expression by expression, anything else as one statement. Either way the parsed tree is
 * visited, and each form found puts new SQL around its operand, whose text stays in place and may
 * hold forms of its own. The first refusal is kept and takes the place of all edits.
 */
#include "own/database/standard_forms.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/sql_definitions.h"
#include "own/database/sql_edits.h"
#include "own/database/sql_tree.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// --- Parts of dates -----------------------------------------------------------------------------

struct DatePart {
  std::string_view name, before, behind;
};
// The date goes between `before` and `behind`. May gives (5 + 2) / 3 = 2 as its quarter, by
// division of integers. For isodow Sunday goes from 0 to (0 + 6) % 7 + 1 = 7, and Monday stays 1.
// For the week, three days back and on to a Thursday finds the one between the same Monday and
// Sunday: 2021-01-01 leads to 2020-12-31, day 366, and so to week 53.
constexpr DatePart kParts[] = {
    {"year", "strftime('%Y', ", ")"},
    {"quarter", "(strftime('%m', ", ") + 2) / 3"},
    {"month", "strftime('%m', ", ")"},
    {"day", "strftime('%d', ", ")"},
    {"hour", "strftime('%H', ", ")"},
    {"minute", "strftime('%M', ", ")"},
    {"second", "strftime('%f', ", ")"},
    {"doy", "strftime('%j', ", ")"},
    {"dow", "strftime('%w', ", ")"},
    {"isodow", "(strftime('%w', ", ") + 6) % 7 + 1"},
    // A week belongs to the year in which its Thursday lies.
    {"week", "(strftime('%j', ", ", '-3 days', 'weekday 4') - 1) / 7 + 1"},
    {"epoch", "round((julianday(", ") - 2440587.5) * 86400, 3)"},
};

// --- Intervals ----------------------------------------------------------------------------------

struct Interval {
  // Kept apart from the modifiers, as months have different lengths and need SQL of their own.
  int months = 0;
  // Each begins with a comma, so that it can follow the date as a further argument.
  std::string modifiers;  // ", '+2 days', '+3 hours'"
};

// "1 year 2 months", "-3 days", and a unit that stands behind the text.
std::optional<Interval> interval_of(const SqlExpression& e, bool is_taken_away) {
  // Where `months` is not 0 the unit counts as months, and `word` and `times` play no part in the
  // result.
  struct Unit {
    std::string_view name;
    int months;             // or
    std::string_view word;  // as SQLite has it
    int times = 1;
  };
  constexpr Unit kUnits[] = {{"year", 12, ""},         {"month", 1, ""},
                             {"mon", 1, ""},           {"week", 0, "days", 7},
                             {"day", 0, "days"},       {"hour", 0, "hours"},
                             {"minute", 0, "minutes"}, {"min", 0, "minutes"},
                             {"second", 0, "seconds"}, {"sec", 0, "seconds"}};
  std::string text = unquoted(e.parts[0].word);
  // INTERVAL '2' DAY is read as "2 DAY".
  if (e.parts.size() > 1) text += " " + std::string(e.parts[1].word);
  Interval all;
  const char *at = text.data(), *const end = at + text.size();
  const auto skip_blanks = [&] {
    while (at < end && *at == ' ') ++at;
  };
  for (skip_blanks(); at < end; skip_blanks()) {
    double number = 0;
    // from_chars() takes a minus but no plus.
    at += *at == '+';
    const auto read = std::from_chars(at, end, number);
    if (read.ec != std::errc()) return std::nullopt;
    at = read.ptr;
    skip_blanks();
    const char* const begin = at;
    while (at < end && *at != ' ') ++at;
    std::string_view name(begin, static_cast<size_t>(at - begin));
    // "days" is looked up as "day", "mins" as "min".
    if (name.size() > 3 && (name.back() | 0x20) == 's') name.remove_suffix(1);
    const auto* unit =
        std::ranges::find_if(kUnits, [&](const Unit& one) { return is_same_word(one.name, name); });
    if (unit == std::end(kUnits)) return std::nullopt;
    // The sign turns for each unit by itself: '1 month -2 days' taken away is one month back and
    // two days on.
    number *= is_taken_away ? -unit->times : unit->times;
    if (!unit->months) {
      // "2 weeks" becomes ", '+14 days'". The modifiers keep the order of the text, in which
      // SQLite applies them.
      all.modifiers += ", '" + std::string(number < 0 ? "" : "+") + digits_of(number) + " " +
                       std::string(unit->word) + "'";
      continue;
    }
    constexpr double kMost = 120'000;  // SQLite has no dates so far away
    const double months = number * unit->months;
    // Half a year is 6 months and passes, 1.5 months is cut to 1 and differs, so it is refused.
    // The clamp comes before the cast because a double beyond the range of int must not be cast to
    // it.
    if (months != static_cast<int>(std::clamp(months, -kMost, kMost))) return std::nullopt;
    all.months += static_cast<int>(months);
  }
  // An empty text gives nothing, and so do months that add up to 0 without another unit.
  return all.months || !all.modifiers.empty() ? std::optional(all) : std::nullopt;
}

// --- A statement --------------------------------------------------------------------------------

class StandardForms {
 public:
  StandardForms(std::string_view sql, bool is_defined)
      : statement_(explained(sql), {}, SqlForms::kStandardToo),
        is_defined_(is_defined),
        edits_(sql) {}
  Wording word();

 private:
  void look_at(const SqlExpression& e);
  void cast(const SqlExpression& e);
  void extract(const SqlExpression& e);
  void add_interval(const SqlExpression& e, size_t place);
  void refuse(std::string why) {
    // The visit goes on after a refusal, but later reasons don't replace the first.
    if (!refused_) refused_ = {kWrongSql, from_utf8(why)};
  }

  const SqlStatement statement_;
  const bool is_defined_;  // within a table, an index or a trigger
  SqlEdits edits_;
  // They point into the tree of `statement_`, which is const and lives as long.
  std::vector<const SqlExpression*> added_;  // intervals
  Failure refused_;
};

Wording StandardForms::word() {
  if (!statement_.is_whole()) return {};
  // An addition has to be visited before its operands: it notes its interval in `added_`, and
  // without that the interval would be refused when its own turn comes.
  visit(statement_, [this](const SqlExpression& e) { look_at(e); });
  Wording wording;
  wording.refused = std::move(refused_);
  if (wording.refused || edits_.empty()) return wording;
  // SQLite usually calls a column without an alias by the text of its expression, which the edits
  // have changed.
  edits_.keep_names(statement_.query());
  wording.sql = edits_.text();
  return wording;
}

bool is_interval(const SqlExpression& e) {
  // The parser gives an interval as a function. One with a bracket in its text is taken for an
  // ordinary call.
  return e.kind == Kind::kFunction && is_same_word(e.word, "INTERVAL") && !e.parts.empty() &&
         e.parts[0].kind == Kind::kText && e.text.find('(') == e.text.npos;
}

void StandardForms::look_at(const SqlExpression& e) {
  if (e.kind == Kind::kCast) return cast(e);
  if (e.kind == Kind::kFunction && is_same_word(e.word, "EXTRACT")) return extract(e);
  // A sign before a single value has one part and is left alone.
  if ((e.is("+") || e.is("-")) && e.parts.size() == 2) {
    if (is_interval(e.parts[1])) return add_interval(e, 1);
    // Only a sum may begin with an interval. In "INTERVAL '1 day' - seen" it is not noted, and is
    // refused below, as is the first of two intervals that are added to each other.
    if (is_interval(e.parts[0]) && e.is("+")) return add_interval(e, 0);
  }
  if (is_interval(e) && std::ranges::find(added_, &e) == added_.end())
    refuse(std::string(e.text) + " can only be added to a date, or taken from one");
}

// A type by which SQLite would do something else than PostgreSQL is none.
std::string known_type(std::string_view type) {
  constexpr std::string_view kSame[] = {"smallint", "int2",   "int",     "int4",    "integer",
                                        "bigint",   "int8",   "real",    "float4",  "float",
                                        "double",   "float8", "numeric", "decimal", "text",
                                        "varchar",  "char",   "date",    "time",    "character"};
  Tokens word(type);
  if (word.is("timestamp") || word.is("timestamptz")) {
    bool has_zone = word.is("timestamptz");
    // "timestamp without time zone" has no token WITH and stays a plain timestamp.
    for (; word; word.next()) has_zone |= word.is("WITH");
    return has_zone ? "timestamptz" : "timestamp";
  }
  // The first word decides, and the whole text is kept: "varchar(20)" passes with its length. An
  // empty result means that the type is unknown.
  return std::ranges::any_of(kSame, [&](auto one) { return word.is(one); }) ? std::string(type)
                                                                            : "";
}

// "CAST(seen AS date)", which SQLite has, too.
bool is_plain_cast(const SqlExpression& e) {
  const std::string_view value = e.parts[0].text;
  const char* const end = value.data() + value.size();
  // In "DATE '2021-01-31'" the type stands before the value, and in "seen::date" no AS lies
  // between them. Both need rewriting.
  return e.word.data() > end && Tokens({end, static_cast<size_t>(e.word.data() - end)}).is("AS");
}

void StandardForms::cast(const SqlExpression& e) {
  if (is_plain_cast(e)) return;
  const std::string type = known_type(e.word);
  if (type.empty()) return refuse("there is no type " + std::string(e.word));
  edits_.rewrite(e.text, e.parts[0].text, "CAST(", " AS " + type + ")");
}

void StandardForms::extract(const SqlExpression& e) {
  const std::string part = unquoted(e.parts[0].word);
  const auto* known = std::ranges::find_if(
      kParts, [&](const DatePart& one) { return is_same_word(one.name, part); });
  if (known == std::end(kParts))
    return refuse(std::string(e.text) + ": there is no part " + part +
                  ", write strftime() with what you need");
  // strftime() gives text, such as '05', and the cast makes it the number 5.0.
  edits_.rewrite(e.text, e.parts[1].text, "CAST(" + std::string(known->before),
                 std::string(known->behind) + " AS double)");
}

// Other programs read views, too, and don't know our function. SQLite itself would go on from the
// 31st of February to the 3rd of March.
void later_month_for_others(int months, std::string* before, std::string* behind) {
  // The lesser of two days is taken: the plain shift, and the last day of the month aimed at with
  // the same time of day. A month after 2021-01-31 these are March 3rd and February 28th, after
  // 2021-01-15 February 15th and 28th. The date stands in a subquery because it is needed three
  // times.
  const std::string next = std::to_string(months + 1);
  *before = "(SELECT min(julianday(kob_date, '" + std::to_string(months) +
            " months'), julianday(date(kob_date, 'start of month', '" + next +
            " months', '-1 days') || strftime(' %H:%M:%f', kob_date))) FROM (SELECT ";
  *behind = " AS kob_date))";
}

void StandardForms::add_interval(const SqlExpression& e, size_t place) {
  const SqlExpression &interval = e.parts[place], &date = e.parts[1 - place];
  // Noted before anything can be refused, so the interval isn't judged a second time by itself.
  added_.push_back(&interval);
  const std::optional<Interval> read = interval_of(interval, e.is("-"));
  if (!read)
    return refuse(std::string(interval.text) +
                  " is not understood: write years, months, days, hours, minutes and seconds, as "
                  "'1 month 2 days'");
  std::string before = "julianday(", behind = read->modifiers + ")";
  if (read->months) {
    // This comes before the wording for views, which is therefore reached only when `is_defined_`
    // is false.
    if (is_defined_)
      return refuse("a definition can't add months: write julianday(" + std::string(date.text) +
                    ", '" + std::to_string(read->months) + " months')");
    before = "kob_months_later(", behind = ", " + std::to_string(read->months) + ")";
    if (statement_.makes_view()) later_month_for_others(read->months, &before, &behind);
    // Months go first, the rest is counted from their result: '1 month 2 days' gives
    // julianday(kob_months_later(seen, 1), '+2 days').
    if (!read->modifiers.empty()) {
      before = "julianday(" + before;
      behind += read->modifiers + ")";
    }
  }
  edits_.rewrite(e.text, date.text, "CAST(" + before, behind + " AS realdate)");
}

// "DEFAULT DATE '2021-01-31'": the column has the type.
Wording default_without_type(std::string_view text) {
  // The parser takes statements, so the value is made the only column of a query.
  const std::string sql = "SELECT " + std::string(text);
  const SqlStatement statement(sql, {}, SqlForms::kStandardToo);
  Wording wording;
  if (!statement.is_whole()) return wording;
  const SqlExpression& value = statement.query().selects[0]->items[0].value;
  // Behind DEFAULT SQLite takes a literal, but a cast only in brackets. Other values are left as
  // they are.
  const bool is_typed = value.kind == Kind::kCast && value.parts[0].kind == Kind::kText;
  if (is_typed) wording.sql = value.parts[0].text;
  return wording;
}

// Looked for in each text that SQLite refuses, before any of it is taken apart.
bool may_have_forms(std::string_view sql) {
  constexpr std::string_view kWords[] = {"DATE",        "TIME",    "TIMESTAMP",
                                         "TIMESTAMPTZ", "EXTRACT", "INTERVAL"};
  // It may also stand within a string. A wrong guess here costs only the parsing.
  if (sql.find("::") != sql.npos) return true;
  for (Tokens token(sql); token; token.next())
    if (std::ranges::any_of(kWords, [&](auto word) { return token.is(word); })) return true;
  return false;
}

}  // namespace

Wording without_standard_forms(std::string_view sql) {
  if (!may_have_forms(sql)) return {};
  if (defined_expressions(sql).empty()) return StandardForms(sql, false).word();
  // A default is worded from its own text, other expressions from the statement given with them,
  // where adding months is refused.
  return word_definition(sql, [](const DefinedExpression& e, std::string_view statement) {
    return e.kind == DefinedExpression::kDefault ? default_without_type(e.text)
                                                 : StandardForms(statement, true).word();
  });
}

}  // namespace kob::store
