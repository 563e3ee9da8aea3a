/*
 * Rewrites CASTs in SQL text so that a value that can't be read raises an error instead of quietly
 * becoming another one. with_checked_casts() tells views, plain statements and definitions with
 * expressions apart, and hands each piece to a CheckedCasts of its own. That walks the parsed
 * tree, picks the casts by the types of their values, and gathers edits of the text. The check
 * functions only build SQL conditions as strings. An empty result means that the text stays as it
 * was.
 */
#include "own/sql/checked_casts.h"

#include <algorithm>
#include <string_view>

#include "own/database/columns.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// How a value is looked at: `wrong` holds for one that can't be read, and never for NULL. What can
// be read stands between `before` and `behind`.
struct Check {
  std::string wrong, wanted, before, behind;
  bool is_whole = false;
};

// `v` is the value, as in all that follows. SQLite itself makes 2021-03-02 of '2021-02-30', and
// tells it only when it counts.
Check date_check(const std::string& v, const DeclaredType& type) {
  const bool is_day = type.size == GX_SIZE_DATE_ONLY, is_time = type.size == GX_SIZE_TIME_ONLY;
  const std::string text = "trim(" + v + ")", length = is_time ? "5" : "10",
                    first = "substr(" + text + ", 1, " + length + ")";
  Check check;
  // '2021-02-30' comes back as '2021-03-02' and so differs; IS NOT also catches the NULL that
  // strftime() gives for 'x'. The bound '0001' refuses the year 0000, yet lets the time '00:30'
  // pass, since ':' sorts behind '0'.
  check.wrong = "strftime('" + std::string(is_time ? "%H:%M" : "%Y-%m-%d") + "', " + first +
                ", '+0 days') IS NOT " + first + " OR " + first + " < '0001' OR julianday(" + text +
                ") IS NULL";
  // SQLite would move the time by its zone, which doesn't count here.
  if (!is_day && type.kob_type == GX_DATE_TYPE)
    check.wrong += " OR substr(" + text + ", " + length + " + 1) GLOB '*[-+]*[1-9]*'";
  // For NULL typeof() is 'null', which makes the whole condition false. The brackets are needed,
  // as AND binds tighter than OR.
  check.wrong = "typeof(" + v + ") = 'text' AND (" + check.wrong + ")";
  check.wanted = is_time ? "time like 12:30" : "date like 2021-01-31";
  check.before = is_day ? "substr(trim(" : "trim(";
  check.behind = is_day ? "), 1, 10)" : ")";
  return check;
}

// LIKE sees to the five groups of 8-4-4-4-12 characters once outer braces are gone, GLOB finds a
// character that can't belong there. The value itself goes on unchanged.
Check uuid_check(const std::string& v) {
  return {"trim(" + v + ", '{}') NOT LIKE '________-____-____-____-____________' OR " + v +
              " GLOB '*[^-0-9A-Fa-f{}]*'",
          "UUID", "", ""};
}

// Gives 1 or 0: ' Yes ' becomes 'yes', which is in the list, and 'off' is not. NULL makes both IN
// tests NULL, so it falls to ELSE and stays NULL.
Check boolean_check(const std::string& v) {
  const std::string yes = "'true', 't', 'yes', 'y', 'on', '1'";
  return {"lower(trim(" + v + ")) NOT IN (" + yes + ", 'false', 'f', 'no', 'n', 'off', '0')",
          "boolean", "(lower(trim(", ")) IN (" + yes + "))"};
}

// "n::integer" rounds, and so does each numeric(8); SQLite's own CAST drops the fraction.
Check whole_check(const std::string& v, const NumberType& type, bool rounds) {
  const std::string whole = "CAST(" + v + " AS integer)";
  // '12' equals 12, because the integer affinity of the CAST turns the text into a number for the
  // comparison. '12,5' stays a text and '12.5' becomes 12.5, so both differ from 12.
  Check check{"typeof(" + v + ") = 'text' AND " + whole + " <> " + v, "whole number", "", ""};
  if (rounds || type.is_rounded()) {
    check.before = "iif(typeof(" + v + ") = 'real', round(" + v + "), ";
    check.behind = ")";
  }
  constexpr int kMostDigits = 18;  // that all fit into 64 bits
  check.is_whole = type.is_rounded();
  // numeric(3) takes 999 and refuses 1000. This test and the next stand beside the AND above, not
  // under it, so numbers are held to the range as well as texts.
  if (type.is_rounded() && type.digits <= kMostDigits)
    check.wrong += " OR abs(" + whole + ") > " + std::string(type.digits, '9');
  const WholeNumbers all = numbers_of(type.kob_type);
  if (type.kob_type != GX_INT64_TYPE)
    check.wrong += " OR " + whole + " NOT BETWEEN " + std::to_string(all.least) + " AND " +
                   std::to_string(all.most);
  return check;
}

Check number_check(const std::string& v, const NumberType& type) {
  constexpr int kSureDigits = 15;  // of a double
  const std::string number = "CAST(" + v + " AS numeric)";
  Check check{number + " <> " + v, "number", "", ""};
  // Sixteen characters are 15 digits and the point, once signs and outer zeros are gone.
  // '1234567890.123456' has 17 and is refused, since a double can't be relied on for 16 digits.
  if (type.digits == NumberType::kAny || type.digits > kSureDigits)
    check.wrong += " OR typeof(" + number + ") = 'real' AND length(trim(" + v + ", ' +-0')) > " +
                   std::to_string(kSureDigits + 1);
  // For numeric(4, 2) the bound is 9999.5e-2 = 99.995: 99.99 passes, while 99.995 would round to
  // 100.00, which has five digits.
  if (type.is_rounded())
    check.wrong += " OR abs(" + number + ") >= " + std::string(type.digits, '9') + ".5e-" +
                   std::to_string(type.behind_point);
  return check;
}

bool is_boolean(const SqlExpression& cast) {
  return is_same_word(cast.word, "boolean") || is_same_word(cast.word, "bool");
}

class CheckedCasts {
 public:
  // No condition of a table can have a SELECT.
  enum class For { kNow, kView, kTrigger, kTable };
  CheckedCasts(Session& s, std::string_view sql, For purpose, std::string_view rows = {})
      : statement_(sql, rows, SqlForms::kStandardToo),
        types_(s, statement_),
        edits_(sql),
        keeps_(purpose != For::kNow),
        may_select_(purpose != For::kTable) {}
  std::string text() {
    if (!statement_.is_whole()) return {};
    visit(statement_, [this](const SqlExpression& e) {
      if (e.kind != Kind::kCast) return;
      const SqlExpression& value = e.parts[0];
      if (!keeps_ && !is_boolean(e)) return keep_digits(e);
      if (is_boolean(e) && holds_numbers(types_.of(value).kob_type))
        edits_.surround(value.text, "(", ") <> 0");  // to SQLite 5 stays 5
      else if (needs_look(e))
        look_at(e);
    });
    edits_.keep_names(statement_);
    return edits_.changed_text();
  }

 private:
  // A value needs a look if, among others, its type is unknown, it is a text, or it is a 64-bit
  // number that may not fit. So a bigint cast to integer is checked, an integer cast to bigint
  // isn't.
  bool needs_look(const SqlExpression& cast) {
    const SqlExpression& value = cast.parts[0];
    const bool is_part = value.calls("extract");
    if (value.kind == Kind::kConstant || is_part) return false;
    const bool is_date = date_of_cast(cast).kob_type != 0;
    if (value.kind == Kind::kText && is_date) return false;  // which is looked at once
    const ExpressionType given = types_.of(value);
    const int32_t type = type_of(cast.word).kob_type;
    const bool is_longer =
        given.kob_type == GX_INT64_TYPE && (type == GX_INT16_TYPE || type == GX_INT32_TYPE);
    return !given.kob_type || has_letters(given.kob_type) || has_given_uuids(given) ||
           (is_longer && !is_date);
  }

  // "CAST(p AS numeric)", written directly. With "numeric(18, 2)" fractions.h sees to it.
  void keep_digits(const SqlExpression& cast) {
    // kob_new_number() is not one of SQLite's own functions, so it may not get into a definition;
    // text() comes here only when keeps_ is false.
    const NumberType type = numbers_in(cast.word);
    if (type.digits == NumberType::kAny && has_letters(types_.of(cast.parts[0]).kob_type))
      edits_.surround(cast.parts[0].text, "kob_new_number(", behind_new_number(type));
  }

  void look_at(const SqlExpression& cast) {
    const SqlExpression& value = cast.parts[0];
    // Computed once; but a sub-select has no aggregates of the rows around it, as in max(d).
    const bool is_apart = may_select_ && (value.query || value.text.find('?') != value.text.npos);
    // The check names the value several times, and a '?' written twice would ask for two bound
    // values. So it is selected once as kob_v, and the check uses that name.
    const std::string v(is_apart ? "kob_v" : value.text);
    // Both views lie in one buffer, so the distance of their pointers is the length of what
    // precedes the value: "CAST(", or nothing for "d::date".
    const std::string_view before(cast.text.data(), value.text.data() - cast.text.data());
    const bool has_sign = !has_letters_of(before, "cast");  // "::"
    const Check check = check_of(cast, v, has_sign);
    if (check.wrong.empty()) return;
    // "d::date", which would have other words for texts.
    if (has_sign)
      edits_.rewrite(cast.text, value.text, "(CAST(", " AS " + std::string(cast.word) + "))");
    // Nobody rounds it then as a double, which has fewer digits.
    if (check.is_whole) edits_.surround(value.text, "CAST(", " AS bigint)");
    // A condition that is NULL counts as not met, so NULL goes on to ELSE and the checks need no
    // test for it.
    const std::string words = "CASE WHEN " + check.wrong + " THEN json_extract('{}', 'no " +
                              check.wanted + ": ' || " + v + ") ELSE " + check.before;
    if (is_apart)
      edits_.surround(value.text, "(SELECT " + words + v + check.behind + " END FROM (SELECT ",
                      " AS kob_v))");
    else
      edits_.surround(value.text, words, check.behind + " END");
  }

  static Check check_of(const SqlExpression& cast, const std::string& v, bool has_sign) {
    if (const DeclaredType date = date_of_cast(cast); date.kob_type) return date_check(v, date);
    if (is_same_word(cast.word, "uuid")) return uuid_check(v);
    if (is_boolean(cast)) return boolean_check(v);
    const std::string rounded = rounded_type(cast.word);
    const NumberType type = numbers_in(rounded.empty() ? cast.word : std::string_view(rounded));
    if (!type.kob_type) return {};
    return holds_whole_numbers(type.kob_type) ? whole_check(v, type, has_sign)
                                              : number_check(v, type);
  }

  // Members are built in this order: types_ is given statement_, which has to exist by then.
  const SqlStatement statement_;
  ExpressionTypes types_;
  SqlEdits edits_;
  const bool keeps_, may_select_;
};

}  // namespace

std::string with_checked_casts(Session& s, const std::string& sql) {
  using For = CheckedCasts::For;
  if (!has_letters_of(sql, "cast") && sql.find("::") == sql.npos) return sql;
  const AsItStands questions(s);
  const DefinedName made(sql);
  // An index serves the queries that have its very words.
  if (made.is("INDEX")) return sql;
  std::string text;
  if (made.is("VIEW")) {
    text = CheckedCasts(s, sql, For::kView).text();
  } else if (defined_expressions(sql).empty()) {
    constexpr std::string_view kTypes[] = {"bool", "numeric", "decimal"};
    if (std::ranges::any_of(kTypes, [&](auto type) { return has_letters_of(sql, type); }))
      text = CheckedCasts(s, sql, For::kNow).text();
  } else {
    // Statements are worded with the rows they may name in e.rows, values under the rule that they
    // can't have a SELECT. Other kinds give an empty Wording.
    text = word_definition(sql, [&](const DefinedExpression& e, std::string_view statement) {
             Wording one;
             if (e.kind == DefinedExpression::kStatement)
               one.sql = CheckedCasts(s, statement, For::kTrigger, e.rows).text();
             else if (e.kind == DefinedExpression::kValue)
               one.sql = CheckedCasts(s, statement, For::kTable).text();
             return one;
           }).sql;
  }
  return text.empty() ? sql : text;
}

}  // namespace kob::store
