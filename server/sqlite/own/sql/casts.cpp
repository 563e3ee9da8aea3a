#include <algorithm>
#include <set>
#include <string>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// SQLite would take the year for the number that it wants.
void DatedStatement::convert_cast(const SqlExpression& e) {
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
    if (may_be_number(value)) surround(value.text, "kob_certain_date(", ")");
  } else if (has_letters(type_of(e.word).kob_type)) {
    convert_to_text(value);
  } else if (dated(e).is_moment()) {  // "t + INTERVAL '1 hour'"
    surround(value.text, is_kept_ ? kMomentOfDate : "kob_new_moment(", ")");
    edits_.replace(e.word, "timestamptz text");
  } else if (dated(e).size == GX_SIZE_TIME_ONLY) {
    // Behind midnight the next day begins.
    wrap(value, dated(e), is_kept_ ? Use::kComparison : Use::kWriting);
    edits_.replace(e.word, "realdate(" + std::to_string(GX_SIZE_TIME_ONLY) + ")");
  }
}

// SQLite would make a number of the first digits. With "text" in its name a type leaves texts
// alone.
void DatedStatement::convert_to_uuid(const SqlExpression& cast) {
  const SqlExpression& value = cast.parts[0];
  edits_.replace(cast.word, "uuid text");
  if (value.kind == Kind::kText) return convert_uuid(value, Use::kWriting);
  if (!is_kept_) return wrap(value, {GX_UUID_TYPE}, Use::kWriting);
  put_around(value, kUuidOfText);
}

// Moments are texts, of which SQLite would make a number for this type alone.
void DatedStatement::convert_to_moment(const SqlExpression& cast) {
  const SqlExpression& value = cast.parts[0];
  const bool is_text = value.kind == Kind::kText;
  const std::string function = is_text || (is_kept_ && dated(value).is_moment()) ? "("
                               : is_kept_                                        ? kMomentOfDate
                                          : "kob_new_moment(";
  edits_.rewrite(cast.text, value.text, "CAST(" + function, ") AS timestamptz text)");
  if (is_text) convert_text(value, {GX_TIMESTAMP_TZ}, Use::kWriting);
}

// "CAST(paid AS double precision)", which PostgreSQL demands of a text: SQLite itself makes 12 of
// '12,5', and 0 of what is no number at all. So "DELETE ... WHERE CAST(paid AS integer) = 0" would
// take rows with any text.
void DatedStatement::check_cast(const SqlExpression& e) {
  const int32_t type = e.kind == Kind::kCast ? type_of(e.word).kob_type : 0;
  if (!holds_numbers(type)) return;
  const SqlExpression& given = e.parts[0];
  const NumberType numbers = numbers_in(e.word);
  const Dated widest{holds_whole_numbers(type) ? type : GX_FLOAT64_TYPE,
                     numbers.digits == NumberType::kAny ? NumberType::kAny : 0};
  if (given.kind == Kind::kText) {
    if (const NewNumber number = new_number(unquoted(given.word), widest.numbers());
        !number.why.empty())
      refuse(number.why);
  } else if (given.kind == Kind::kMarker ||
             (has_letters(types_.of(given).kob_type) && !dated(given)) ||
             (type != GX_INT64_TYPE && types_.of(given).kob_type == GX_INT64_TYPE)) {
    wrap(given, widest, Use::kWriting);
  }
}

// "SET total = price * amount", "fee > paid" and "fee > trim(paid)", where there are texts: SQLite
// counts with the digits in front of '12,5', takes 'none' for 0, and either for greater than all
// numbers. What changes rows is sure of them, as in a CAST.
void DatedStatement::check_texts_among_numbers(const SqlExpression& e) {
  // What stands there itself, or is bound, was looked at before (numbers_beside_texts.h).
  const auto is_text = [this](const SqlExpression& part) {
    const std::string declaration = types_.declaration(part);
    if (!declaration.empty()) return makes_texts(declaration);
    if (part.kind == Kind::kText || part.kind == Kind::kMarker || types_.holds_anything(part))
      return false;
    if (part.calls("strftime")) return false;  // others keep such texts in any column
    const ExpressionType type = types_.of(part);
    return has_letters(type.kob_type) && !is_text_of_date(type);
  };
  const auto is_number = [this](const SqlExpression& part) {
    return holds_numbers(type_of(types_.declaration(part)).kob_type);
  };
  std::set<const SqlExpression*> texts;
  if ((is_arithmetic(e) || e.is("%")) && e.parts.size() == 2) {
    for (const size_t i : {0, 1})
      if (is_text(e.parts[i]) && !dated(e.parts[1 - i])) texts.insert(&e.parts[i]);
  } else if (e.is("<") || e.is("<=") || e.is(">") || e.is(">=") || e.is("BETWEEN")) {
    visit_pairs(e, [&](const SqlExpression& a, const SqlExpression& b) {
      if (is_text(a) && is_number(b)) texts.insert(&a);
      if (is_text(b) && is_number(a)) texts.insert(&b);
    });
  }
  for (const SqlExpression* text : texts) wrap(*text, {GX_FLOAT64_TYPE}, Use::kWriting);
}

}  // namespace kob::store
