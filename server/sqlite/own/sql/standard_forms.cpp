/*
 * Gives SQLite's words to forms of standard SQL and PostgreSQL, by changing the text of a
 * statement before SQLite reads it again. without_standard_forms() first looks for words that hint
 * at a form, then replaces quantifiers token by token, and at last lets StandardForms walk the
 * tree of what came out. That walk gathers edits and the first refusal, and a refusal makes the
 * edits void. Statements that run once may call kob_rounded(), which is registered here, and
 * kob_later(). Definitions get functions that SQLite has itself, at the price of repeating an
 * expression. An empty result text means that nothing had to change.
 */
#include "own/sql/standard_forms.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/columns.h"
#include "own/database/decimal_number.h"
#include "own/database/sql_function.h"
#include "own/sql/blanks.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/numbers.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// --- Parts of dates -----------------------------------------------------------------------------

struct DatePart {
  // `before` and `behind` are SQL to put around the value, whose own text stays between them.
  std::string_view name, before, behind;
};
// strftime() gives text, and arithmetic makes a number of it. Quarter: August is '08', and (8 + 2)
// / 3 is 3 in whole numbers. Isodow: Sunday is 0 and gives (0 + 6) % 7 + 1 = 7, Monday gives 1.
// Week: for 2021-01-01, a Friday, three days back and on to the next Thursday is 2020-12-31, day
// 366, and 365 / 7 + 1 is week 53.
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
  // Kept apart from the seconds, since months differ in length.
  int months = 0;
  // Weeks and days are in here, too, with 86400 seconds to a day: '1 week 2 days' is 777600.
  double seconds = 0;
  std::string modifiers() const {  // as SQLite's own functions take it
    // Has the seconds alone; add_interval() words the months itself. A negative number brings its
    // own sign, another one gets a plus: two days are ", '+172800 seconds'".
    return ", '" + std::string(seconds < 0 ? "" : "+") + digits_of(seconds) + " seconds'";
  }
};

// Counts either in months or in seconds, and the other number is 0. extend() tells the two kinds
// apart by `months`.
struct Unit {
  std::string_view name;
  int months;  // or
  int seconds = 0;
};
constexpr int kDay = 86400;
constexpr Unit kUnits[] = {
    {"year", 12},      {"month", 1},      {"mon", 1},     {"week", 0, 7 * kDay}, {"day", 0, kDay},
    {"hour", 0, 3600}, {"minute", 0, 60}, {"min", 0, 60}, {"second", 0, 1},      {"sec", 0, 1}};

// One or many; null for another word.
const Unit* unit_of(std::string_view name) {
  // "MONS" becomes "MON", as 0x20 makes the last letter small. Words of up to three letters stay
  // whole.
  if (name.size() > 3 && (name.back() | 0x20) == 's') name.remove_suffix(1);
  const auto* const unit =
      std::ranges::find_if(kUnits, [&](const Unit& one) { return is_same_word(one.name, name); });
  return unit == std::end(kUnits) ? nullptr : unit;
}

// False for a part of a month, and where SQLite has no dates so far away.
bool extend(Interval* interval, double number, const Unit& unit) {
  // Adds nothing for a unit of months, whose `seconds` are 0.
  interval->seconds += number * unit.seconds;
  if (!unit.months) return true;
  constexpr double kMost = 120'000;
  const double months = number * unit.months;
  // '1.5 years' are 18 months and pass, '0.5 months' would be cut to 0 and fail. The clamp comes
  // before the cast because a double beyond the range of int has no defined int; 200000 becomes
  // 120000 there, differs from itself, and fails as well.
  if (months != static_cast<int>(std::clamp(months, -kMost, kMost))) return false;
  interval->months += static_cast<int>(months);
  return true;
}

// "1 year 2 months", "-3 days", and a unit that stands behind the text.
std::optional<Interval> interval_of(const SqlExpression& e, bool is_taken_away) {
  // Callers have made sure by is_interval() that the first part is a quoted text. With the unit
  // joined to it, INTERVAL '2' DAY reads as '2 DAY' does.
  std::string text = unquoted(e.parts[0].word);
  if (e.parts.size() > 1) text += " " + std::string(e.parts[1].word);
  Interval all;
  bool has_unit = false;
  const char *at = text.data(), *const end = at + text.size();
  const auto skip_blanks = [&] {
    while (at < end && *at == ' ') ++at;
  };
  // Each turn takes one number and its unit, and adds them up: '1 year 2 months' gives 12, then 14
  // months. Anything else ends it without a result, as '06:00:00' does, where ":00:00" is no unit.
  for (skip_blanks(); at < end; skip_blanks()) {
    double number = 0;
    // from_chars() reads a minus, but stops at a plus.
    at += *at == '+';
    const auto read = std::from_chars(at, end, number);
    if (read.ec != std::errc()) return std::nullopt;
    at = read.ptr;
    skip_blanks();
    // `name` gets the place where the word begins, while `at` moves on to the blank behind it. No
    // blank is needed before the word, so '3days' is read, too.
    const char* const name = std::exchange(at, std::find(at, end, ' '));
    const Unit* const unit = unit_of({name, static_cast<size_t>(at - name)});
    if (!unit) return std::nullopt;
    // The sign turns for each piece: taking away '1 month -3 days' is one month back and three
    // days on.
    if (!extend(&all, is_taken_away ? -number : number, *unit)) return std::nullopt;
    has_unit = true;
  }
  // A text of blanks is no interval of zero length, but an error for the caller.
  return has_unit ? std::optional(all) : std::nullopt;
}

// --- A statement --------------------------------------------------------------------------------

class StandardForms {
 public:
  // The object keeps a view of `sql`, so the text has to outlive it.
  StandardForms(std::string_view sql, bool is_defined, int num_repeats = 0)
      : sql_(sql),
        statement_(explained(sql), {}, SqlForms::kStandardToo),
        is_kept_(is_defined || statement_.makes_view()),
        num_repeats_(num_repeats),
        edits_(sql) {}
  Wording word();

 private:
  void look_at(const SqlExpression& e);
  void name_target();
  void end_source();
  void cast(const SqlExpression& e);
  void extract(const SqlExpression& e);
  void add_interval(const SqlExpression& e, size_t place);
  std::string again(const SqlExpression& e);
  void refuse(std::string why) {
    if (!refused_) refused_ = {kWrongSql, from_utf8(why)};
  }

  const std::string_view sql_;
  // Has to be declared before is_kept_, whose initializer asks it. Its pieces point into sql_, and
  // end_source() and cast() subtract addresses to find their places.
  const SqlStatement statement_;
  const bool is_kept_;  // for other programs, too, which don't know our functions
  // How many calls of again() lie around this text, 0 for one that is worded for itself.
  const int num_repeats_;
  SqlEdits edits_;
  // look_at() refuses an interval that isn't in here. So visit() has to come to a sum before it
  // comes to the parts of that sum.
  std::vector<const SqlExpression*> added_;  // intervals
  Failure refused_;
};

// A text whose tree isn't whole is left alone. After a refusal the edits are dropped, so that
// cast() and add_interval() may go on with an empty repetition when again() has failed.
Wording StandardForms::word() {
  if (!statement_.is_whole()) return {};
  end_source();
  visit(statement_, [this](const SqlExpression& e) { look_at(e); });
  name_target();
  Wording wording;
  wording.refused = std::move(refused_);
  if (wording.refused || edits_.empty()) return wording;
  edits_.keep_names(statement_);
  wording.sql = edits_.text();
  return wording;
}

// "UPDATE visits v SET ... RETURNING v.id": SQLite wants an AS there, and knows no such name behind
// RETURNING. Within a sub-select the table's own name may mean that one's rows.
void StandardForms::name_target() {
  if (!statement_.writes()) return;
  const SqlSelect& rows = *statement_.query().selects[0];
  const SqlTable& target = statement_.target();
  if (target.alias.empty()) return;
  // What stands between the name of the table and its other name: blank for "visits v", and " AS "
  // where nothing is to be added.
  const char* const end = target.text.data() + target.text.size();
  if (!Tokens({end, static_cast<size_t>(target.alias.data() - end)}).is("AS"))
    edits_.surround(target.alias, "AS ", "");
  visit(statement_, [&](const SqlExpression& e) {
    // Tells by address whether the name lies in one of the items behind RETURNING. The scope is
    // asked as well, since a sub-select in there has names of its own.
    const bool is_told = std::ranges::any_of(rows.items, [&](const SqlSelect::Item& item) {
      return e.word.data() >= item.value.text.data() &&
             e.word.data() < item.value.text.data() + item.value.text.size();
    });
    if (!is_told || e.kind != Kind::kName || e.scope != &rows) return;
    const Tokens owner(e.word);
    // Something has to follow the first word: "v.id" becomes "visits.id", while a bare "v" stays.
    if (owner.end() < e.word.size() && is_same_word(unquoted(*owner), unquoted(target.alias)))
      edits_.replace(*owner, std::string(target.name));
  });
}

// "INSERT INTO t SELECT ... FROM finds ON CONFLICT ...": SQLite takes that ON for one of a join,
// unless a WHERE stands before it.
void StandardForms::end_source() {
  if (!statement_.source()) return;
  // Of several SELECTs joined by UNION the last one stands before the ON CONFLICT.
  const SqlSelect& last = *statement_.source()->selects.back();
  if (last.from.empty()) return;
  const std::string_view from = last.from.back();
  Tokens behind(sql_.substr(static_cast<size_t>(from.data() + from.size() - sql_.data())));
  // With a WHERE or GROUP BY the next word is another one, and nothing is added. An ON without
  // CONFLICT belongs to a join and stays.
  if (!behind.is("ON")) return;
  behind.next();
  if (behind.is("CONFLICT")) edits_.surround(from, "", " WHERE true");
}

// INTERVAL '6 hours', '6 hours'::interval, CAST('6 hours' AS interval)
bool is_interval(const SqlExpression& e) {
  // INTERVAL '6 hours' is a function without parentheses in the tree. One with them is an ordinary
  // call, and stays one.
  const bool is_function = e.kind == Kind::kFunction && e.text.find('(') == e.text.npos;
  // The value has to be a text in the statement itself, because interval_of() reads it now and not
  // when rows are there. A column cast to interval goes to cast(), which refuses it.
  return (is_function || e.kind == Kind::kCast) && is_same_word(e.word, "INTERVAL") &&
         !e.parts.empty() && e.parts[0].kind == Kind::kText;
}

void StandardForms::look_at(const SqlExpression& e) {
  if (refused_) return;
  if (e.kind == Kind::kCast && !is_interval(e)) return cast(e);
  if (e.calls("EXTRACT")) return extract(e);
  // Two parts, so a sign before a single value isn't meant. In "seen + INTERVAL '1 day' + INTERVAL
  // '2 hours'" the inner sum is the date of the outer one, and both are reworded. An interval may
  // stand first in a sum, but not in a difference.
  if ((e.is("+") || e.is("-")) && e.parts.size() == 2) {
    if (is_interval(e.parts[1])) return add_interval(e, 1);
    if (is_interval(e.parts[0]) && e.is("+")) return add_interval(e, 0);
  }
  if (is_interval(e) && std::ranges::find(added_, &e) == added_.end())
    refuse(std::string(e.text) +
           " can only be added to a date, or taken from one. What lies between two dates is "
           "compared in seconds: EXTRACT(EPOCH FROM ends - begins) > 3600");
}

// The text of an expression for a second place beside its own. Such places lie within each other,
// and each makes the text longer by a multiple.
std::string StandardForms::again(const SqlExpression& e) {
  // A rounded value stands in three places, so three casts within each other have the innermost
  // value 27 times. A fourth one within them is refused.
  constexpr int kMostRepeats = 3;
  if (num_repeats_ == kMostRepeats) {
    refuse("a definition can't have so much within " + std::string(e.text));
    return {};
  }
  // As a SELECT the expression can go through StandardForms like any statement. Edits lie between
  // the two ends, which therefore can be cut off again by their lengths.
  const std::string before = "SELECT ", behind = " AS kob_again",
                    sql = before + std::string(e.text) + behind;
  Wording wording = StandardForms(sql, true, num_repeats_ + 1).word();
  if (wording.refused) refused_ = std::move(wording.refused);
  // Nothing had to change, so the expression is repeated as it was written.
  if (wording.sql.empty()) return std::string(e.text);
  return wording.sql.substr(before.size(), wording.sql.size() - before.size() - behind.size());
}

// A type by which SQLite would do something else than PostgreSQL is none.
std::string known_type(std::string_view type) {
  constexpr std::string_view kSame[] = {
      "smallint", "int2",    "int",   "int4",   "integer", "bigint",    "int8",
      "real",     "float4",  "float", "double", "float8",  "numeric",   "decimal",
      "text",     "varchar", "char",  "date",   "time",    "character", "uuid"};
  Tokens word(type);
  const size_t size = type.find('(');
  // Reads the first digit of the size: "timestamp(3)" and "timestamp(6)" pass, "timestamp(0)"
  // would have to round to seconds and is none.
  const bool has_milliseconds = size == type.npos || type[size + 1] > '2';
  if ((word.is("timestamp") || word.is("time")) && !has_milliseconds) return "";
  if (word.is("timestamp") || word.is("timestamptz")) {
    bool has_zone = word.is("timestamptz");
    // "timestamp with time zone" has the word, "without" is another one. The size and the words of
    // the zone are left out of the result.
    for (; word; word.next()) has_zone |= word.is("WITH");
    return has_zone ? "timestamptz" : "timestamp";
  }
  // The first word decides, and the type comes back whole: "double precision" and "numeric(8, 2)"
  // keep what follows.
  return std::ranges::any_of(kSame, [&](auto one) { return word.is(one); }) ? std::string(type)
                                                                            : "";
}

// "CAST(seen AS date)", which SQLite has, too.
bool is_plain_cast(const SqlExpression& e) {
  const std::string_view value = e.parts[0].text;
  const char* const end = value.data() + value.size();
  // In DATE '2021-01-31' the type stands before the value. That is asked first, as the distance
  // would be negative and make a huge size. In "seen::date" no AS stands between the two.
  return e.word.data() > end && Tokens({end, static_cast<size_t>(e.word.data() - end)}).is("AS");
}

// SQLite has no such type, and makes a number of what it doesn't know.
bool is_document(std::string_view type) {
  return is_same_word(type, "json") || is_same_word(type, "jsonb");
}

// "varchar(7)", or "character varying(7)"
bool is_short_text(std::string_view type) {
  const Tokens word(type);
  return type.ends_with(')') && (word.is("varchar") || word.is("char") || word.is("character"));
}

// SQLite leaves texts and fractions as long as they are, and of a number that is to be whole it
// drops what stands behind the point.
void StandardForms::cast(const SqlExpression& e) {
  // A CAST that SQLite can read stays as it is, but for documents, texts with a length, and
  // intervals, which go on to be refused below.
  if (is_plain_cast(e)) {
    if (is_document(e.word)) edits_.replace(e.word, "text");
    if (!is_short_text(e.word) && !is_same_word(e.word, "interval")) return;
  }
  const std::string type = known_type(e.word);
  if (type.empty()) return refuse("there is no type " + std::string(e.word));
  const SqlExpression& value = e.parts[0];
  const DeclaredType known = type_of(type);
  const Tokens word(type);
  const bool has_size = type.find('(') != type.npos;
  // "char" without a size holds one letter.
  const bool is_letter =
      !has_size && (is_same_word(type, "char") || is_same_word(type, "character"));
  const bool is_whole = holds_whole_numbers(known.kob_type);
  // Enough for types that need neither cutting nor rounding: "seen::date" becomes CAST(seen AS
  // date). The branches below build on these two.
  std::string before = "CAST(", behind = " AS " + type + ")";
  if (is_letter || (has_size && has_letters(known.kob_type))) {
    const std::string size = std::to_string(is_letter ? 1 : known.size),
                      shortened = ", 1, " + size + ")" + behind;
    // A trigger is worded anew with each change of its tables.
    const std::string_view rest = sql_.substr(e.text.data() + e.text.size() - sql_.data());
    // Leaves alone what an earlier pass has made: in CAST(substr(CAST(name AS varchar(3)), 1, 3)
    // AS varchar(3)) the first test knows the outer cast, the second the inner one by what follows
    // it. Without them the text would grow with each pass.
    if ((value.calls("substr") && e.text.ends_with(shortened)) || rest.starts_with(shortened))
      return;
    // The inner cast makes a text of the value before substr() counts its letters, the outer one
    // gives the result its type.
    before += "substr(CAST(";
    // Indexes that there are have "varchar(7)" in both places.
    behind = (is_padded(type) ? " AS text)" : behind) + shortened;
  } else if (is_whole || (has_size && (word.is("numeric") || word.is("decimal")))) {
    const std::string digits = ", " + std::to_string(known.decimal_digits) + ")";
    if (is_kept_) {
      // "n::integer" becomes CAST(CASE typeof(n) WHEN 'real' THEN round(n, 0) ELSE n END AS
      // integer). round() gives a floating number, in which large whole numbers would lose digits,
      // so these go past it, as do texts and nulls.
      const std::string same = again(value);
      before += "CASE typeof(";
      behind = ") WHEN 'real' THEN round(" + same + digits + " ELSE " + same + " END" + behind;
    } else {
      before += "kob_rounded(";
      behind = digits + behind;
    }
  }
  // Changes what stands around the value. Forms within it get edits of their own when visit()
  // comes to them.
  edits_.rewrite(e.text, value.text, std::move(before), std::move(behind));
}

void StandardForms::extract(const SqlExpression& e) {
  const std::string part = unquoted(e.parts[0].word);
  const auto* known = std::ranges::find_if(
      kParts, [&](const DatePart& one) { return is_same_word(one.name, part); });
  if (known == std::end(kParts))
    return refuse(std::string(e.text) + ": there is no part " + part +
                  ", write strftime() with what you need");
  // EXTRACT(MONTH FROM seen) becomes CAST(strftime('%m', seen) AS datepart double). The word
  // "double" gives the cast a REAL affinity, so '08' becomes 8.0.
  edits_.rewrite(e.text, e.parts[1].text, "CAST(" + std::string(known->before),
                 std::string(known->behind) + " AS " + kPartOfDate + ")");
}

// `place` is that of the interval among the two parts, so 1 - place is that of the date.
void StandardForms::add_interval(const SqlExpression& e, size_t place) {
  const SqlExpression &interval = e.parts[place], &date = e.parts[1 - place];
  // Noted for look_at(), which comes to the interval itself later and would refuse it.
  added_.push_back(&interval);
  const std::optional<Interval> read = interval_of(interval, e.is("-"));
  if (!read)
    return refuse(std::string(interval.text) +
                  " is not understood: write years, months, days, hours, minutes and seconds, as "
                  "'1 month 2 days'");
  constexpr double kMilliseconds = 1000;
  std::string before = "kob_later(", behind = ", " + std::to_string(read->months) + ", " +
                                              digits_of(read->seconds * kMilliseconds) + ")";
  if (is_kept_) before = "julianday(", behind = read->modifiers() + ")";
  if (is_kept_ && read->months) {
    // SQLite itself would go on from the 31st of February to the 3rd of March.
    const std::string same = again(date), next = std::to_string(read->months + 1);
    // Takes the earlier of two days. For 2021-01-31 and one month the first is March 3rd; the
    // second goes from January 1st two months on and one day back, to February 28th, and gets the
    // time of the date again. For the 15th the first is earlier and wins. The seconds are added
    // last, to the day that the months have led to.
    before = "julianday(min(julianday(";
    behind = ", '" + std::to_string(read->months) + " months'), julianday(date(" + same +
             ", 'start of month', '" + next + " months', '-1 days') || strftime(' %H:%M:%f', " +
             same + ")))" + read->modifiers() + ")";
  }
  edits_.rewrite(e.text, date.text, "CAST(" + before, behind + " AS realdate)");
}

// "= ANY (SELECT" and "<> ALL (SELECT", which have other words in SQLite. Empty for a text without.
std::string without_quantifiers(std::string_view sql) {
  // Goes by tokens, without a tree. "id = ANY (SELECT n" is copied up to the "=", gets " IN", and
  // goes on behind ANY.
  std::string all;
  size_t copied = 0, begin = 0;  // of the signs before a word
  std::string signs;
  for (Tokens token(sql); token; token.next()) {
    const bool is_any = token.is("ANY") || token.is("SOME");
    // Other comparisons, as "> ANY", have no such word in SQLite and stay.
    const std::string_view instead = is_any && signs == "=" ? " IN"
                                     : token.is("ALL") && (signs == "<>" || signs == "!=")
                                         ? " NOT IN"
                                         : "";
    Tokens rest(sql.substr(token.end()));
    const bool has_list = !instead.empty() && *rest == "(";
    if (has_list) rest.next();
    // A parenthesis with something else than a query in it is left as it was.
    if (has_list && (rest.is("SELECT") || rest.is("WITH") || rest.is("VALUES"))) {
      all.append(sql, copied, begin - copied).append(instead);
      copied = token.end();
    }
    // Signs may come as several tokens and are put together. Any other token clears them, so that
    // just those directly before the quantifier count.
    if (std::string_view("<>=!").find((*token)[0]) == std::string_view::npos) {
      signs.clear();
    } else {
      if (signs.empty()) begin = token.begin();
      signs += *token;
    }
  }
  return all.empty() ? all : all.append(sql, copied);
}

// "DEFAULT DATE '2021-01-31'": the column has the type.
Wording default_without_type(std::string_view text) {
  // As the one column of a SELECT the default can be read by the same parser.
  const std::string sql = "SELECT " + std::string(text);
  const SqlStatement statement(sql, {}, SqlForms::kStandardToo);
  Wording wording;
  if (!statement.is_whole()) return wording;
  const SqlExpression& value = statement.query().selects[0]->items[0].value;
  const bool is_typed = value.kind == Kind::kCast && value.parts[0].kind == Kind::kText;
  // Keeps the text with its quotes: DATE '2021-01-31' becomes '2021-01-31'.
  if (is_typed) wording.sql = value.parts[0].text;
  return wording;
}

// Looked for in each text that SQLite refuses, before any of it is taken apart.
bool may_have_forms(std::string_view sql) {
  // A hit costs no more than a closer look, so a column named "date" does no harm. A form whose
  // words are missing here would never be looked for.
  constexpr std::string_view kWords[] = {
      "DATE",    "TIME",   "TIMESTAMP", "TIMESTAMPTZ", "EXTRACT", "INTERVAL",
      "UPDATE",  "DELETE", "RETURNING", "CONFLICT",    "json",    "jsonb",
      "varchar", "char",   "character", "ANY",         "SOME",    "ALL"};
  if (sql.find("::") != sql.npos) return true;
  for (Tokens token(sql); token; token.next())
    if (std::ranges::any_of(kWords, [&](auto word) { return token.is(word); })) return true;
  return false;
}

// As PostgreSQL casts to whole numbers and numeric(p, s). It sees 15 digits of a number: 1.005 is
// 1.01, though the next number that there is lies below.
void give_rounded(sqlite3_context* context, int, sqlite3_value** arguments) {
  sqlite3_value* const value = arguments[0];
  const int digits = sqlite3_value_int(arguments[1]);
  constexpr int kMostDigits = 15;
  const int type = sqlite3_value_numeric_type(value);
  // Rounds before the point: with -2 digits 1250 becomes 12.5, then 13, then 1300. Whole numbers
  // need this as well, while further below they come back unchanged.
  if (digits < 0 && (type == SQLITE_FLOAT || type == SQLITE_INTEGER)) {
    const double tens = std::pow(10, -digits);
    return sqlite3_result_double(context, std::round(sqlite3_value_double(value) / tens) * tens);
  }
  // Nulls, whole numbers and texts that aren't numbers go back as they came. A text such as '2.5'
  // counts as a number here, since sqlite3_value_numeric_type() converts it.
  if (type != SQLITE_FLOAT || digits > kMostDigits) return sqlite3_result_value(context, value);
  const double scale = std::pow(10, digits), scaled = sqlite3_value_double(value) * scale;
  // Larger ones have no digits there.
  if (!(std::fabs(scaled) < std::pow(10, kMostDigits))) return sqlite3_result_value(context, value);
  constexpr double kDoubt = 1e-14;  // half of the last of 15 digits, and more
  const double part = std::fabs(scaled) - std::floor(std::fabs(scaled)),
               doubt = std::fabs(scaled) * kDoubt;
  // Far from a half binary numbers will do: 1.234 with 2 digits is 123.4, and gives 1.23. For
  // 1.005 the scaled number is so close to 100.5 that its error could decide, and the decimal
  // number is asked instead.
  if (std::fabs(part - 0.5) > doubt)
    return sqlite3_result_double(context, std::round(scaled) / scale);
  DecimalNumber number = DecimalNumber::of(sqlite3_value_double(value), digits);
  number.round(digits);
  sqlite3_result_double(context, number.real());
}

}  // namespace

void add_form_functions(sqlite3* database) {
  // give_rounded() reads two arguments without counting them, so the 2 here has to stay in step
  // with it.
  add_function<give_rounded>(database, "kob_rounded", 2,
                             SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC);
}

// "CAST(told AS json)", "CAST(told AS varchar(7))", and "CAST('6 hours' AS interval)"
static bool may_cast_texts(std::string_view sql) {
  // The first letters of json, char, varchar and interval, small and large. A type that
  // is_document() or is_short_text() learns needs its letter here.
  constexpr std::string_view kFirst = "jJcCvViI";
  for (size_t at = sql.find_first_of(kFirst); at < sql.size();
       at = sql.find_first_of(kFirst, at + 1)) {
    const std::string_view before = sql.substr(0, sql.find_last_not_of(kBlanksOfSql, at - 1) + 1);
    // At 0 there is nothing before the word, and at - 1 above has wrapped around.
    if (!at || before.size() < 3 || !is_same_word(before.substr(before.size() - 2), "AS")) continue;
    // "varchar(7)" ends with its parenthesis. Where none follows, npos + 1 is 0, the length wraps
    // to a huge one, and substr() takes the rest of the text.
    const std::string_view type = sql.substr(at, sql.find(')', at) + 1 - at);
    const Tokens word(type);
    if (is_document(*word) || word.is("interval") || is_short_text(type)) return true;
  }
  return false;
}

// Asked for texts that SQLite hasn't refused, too, so it looks at letters and builds no tree. A
// hit leads to without_standard_forms(), which decides by the tree: "update '1'" ends in "date"
// and is a hit as well.
bool may_be_misread(std::string_view sql) {
  if (may_cast_texts(sql)) return true;
  constexpr std::string_view kWords[] = {"date", "time", "timestamp", "timestamptz", "interval"};
  for (size_t at = sql.find('\''); at < sql.size(); at = sql.find('\'', at + 1)) {
    const char first = at + 1 < sql.size() ? sql[at + 1] : '\0';
    // Dates, times and intervals begin with a digit or a minus; other quotes are passed over
    // without looking back.
    if (first != '-' && (first < '0' || first > '9')) continue;
    const std::string_view before =
        sql.substr(0, sql.substr(0, at).find_last_not_of(kBlanksOfSql) + 1);
    for (const std::string_view word : kWords)
      if (before.size() >= word.size() &&
          is_same_word(before.substr(before.size() - word.size()), word))
        return true;
  }
  return false;
}

Wording without_standard_forms(std::string_view sql) {
  if (!may_have_forms(sql)) return {};
  // Quantifiers go first, and the new text starts over. It has none left to replace, so this
  // happens once. If nothing else changes, that text is the result.
  if (std::string own = without_quantifiers(sql); !own.empty()) {
    Wording wording = without_standard_forms(own);
    if (wording.sql.empty()) wording.sql = std::move(own);
    return wording;
  }
  if (defined_expressions(sql).empty()) return StandardForms(sql, false).word();
  // Each expression of a definition is worded for itself. A default loses its type, a key stays as
  // it is, and the others are worded with functions that other programs have, too.
  return word_definition(sql, [](const DefinedExpression& e, std::string_view statement) {
    return e.kind == DefinedExpression::kDefault ? default_without_type(e.text)
           : e.kind == DefinedExpression::kKey   ? Wording()
                                                 : StandardForms(statement, true).word();
  });
}

}  // namespace kob::store
