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
#include "own/sql/named_columns.h"
#include "own/tables/whole_numbers.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// Of all columns when none are named.
std::vector<Dated> DatedStatement::held_by(const std::vector<std::string_view>& names) {
  const auto& columns = written_columns(s_, name_of(statement_.query().selects[0]->tables[0]));
  std::vector<Dated> held(names.size());
  for (const TablesWithDates::Written& column : columns) {
    Dated is{column.kob_type, column.size};
    is.behind_point = column.behind_point;
    if (names.empty()) held.push_back(is);
    for (size_t i = 0; i < names.size(); ++i)
      if (is_same_word(column.name, unquoted(names[i]))) held[i] = is;
  }
  return held;
}

void DatedStatement::write_value(const SqlExpression& value, Dated column) {
  const bool is_refused = bool{wording_.refused};
  convert_value(value, column);
  if (!is_refused && wording_.refused) doubt_markers(value);
}

void DatedStatement::convert_value(const SqlExpression& value, Dated column) {
  if (column.type == GX_DATE_TYPE || column.is_uuid()) return convert(value, column, Use::kWriting);
  if (has_letters(column.type)) return write_text(value, column.size);
  if (column.type == GX_RASTER_TYPE) return refuse_image(value);
  if (holds_numbers(column.type) && s_.dates->is_clients) return write_number(value, column);
  const bool is_sure = dated(value).is_moment() && choices(value).empty() && column.size != kInUtc;
  if (column.is_moment() && !is_sure) convert(value, column, Use::kWriting);
}

// SQLite writes "7.0" where PostgreSQL has "7".
void DatedStatement::write_text(const SqlExpression& value, int32_t size) {
  if (std::exchange(size, size == kPadded ? 0 : size) == kPadded && !is_null(value))
    surround(value.text, "rtrim(", ", ' ')");
  // As many digits as stand there, "12345678901234567890", and no "1.2e+19".
  if (value.kind == Kind::kNumber && s_.dates->is_clients && value.word.size() > 1 &&
      value.word.find_first_of("eExX") == value.word.npos &&
      (value.word[0] != '0' || value.word[1] == '.'))
    return edits_.replace(value.text, "'" + std::string(value.word) + "'");
  convert_to_text(value, size);
  const std::optional<int32_t> behind_point = digits_behind_point(types_.of(value));
  if (is_kept_ && behind_point && value.kind != Kind::kNumber)
    return put_around(value, "CASE WHEN kob_v IS NOT NULL THEN printf('%." +
                                 std::to_string(*behind_point) + "f', kob_v) END");
  if (!is_kept_ && types_.of(value).kob_type == GX_FLOAT32_TYPE)
    return surround(value.text, "kob_real_text(", ")");
  const std::optional<int32_t> digits =
      is_kept_ || !s_.dates->is_clients ? std::nullopt : digits_behind_point(types_.of(value));
  const bool has_digits = digits && (*digits > 0 || value.kind == Kind::kFunction);
  if (has_digits && value.kind != Kind::kNumber)
    return surround(value.text, "kob_amount(", ", " + std::to_string(*digits) + ")");
  const bool may_be_double = value.kind == Kind::kName || value.kind == Kind::kOperator;
  if (may_be_double && !is_kept_ && s_.dates->is_clients && !dated(value) &&
      types_.of(value).kob_type == GX_FLOAT64_TYPE)
    surround(value.text, "kob_digits(", ")");
}

// Each store counts its images by itself: the number of one in another file is that of a strange
// one here, or of none.
void DatedStatement::refuse_image_of(const Statement& row, int column) {
  const char* const from = row.ok() ? sqlite3_column_database_name(row.get(), column) : nullptr;
  const std::string schema = unquoted(statement_.query().selects[0]->tables[0].schema),
                    to = schema.empty() ? "main" : schema;
  if (from && !is_same_word(from, "temp") && !is_same_word(from, to) && !is_same_word(to, "temp"))
    refuse(to_utf8(row.column_name(column)) + " names images of the store " + from +
           ", whose numbers mean others here: read them by one stream and write them by another");
}

void DatedStatement::refuse_image(const SqlExpression& value) {
  if (value.kind == Kind::kName && value.scope)
    refuse_image_of(s_.database.prepare(with_clause(value.scope->query) + "SELECT " +
                                        std::string(value.word) + from_clause(*value.scope)),
                    0);
  for (const SqlExpression& part : value.parts) refuse_image(part);
  if (value.query)
    for (const auto& select : value.query->selects)
      for (const SqlSelect::Item& item : select->items) refuse_image(item.value);
}

// Is it a number that a column of this type holds, whatever rows there are? Where that isn't sure
// at the first look, the value is looked at.
bool DatedStatement::is_sure_number(const SqlExpression& e, const NumberType& numbers) {
  constexpr std::string_view kArithmetic[] = {"+", "-", "*", "/", "%"};
  if (is_null(e)) return true;
  const Expressions chosen = choices(e);
  if (!chosen.empty())
    return std::ranges::all_of(chosen, [&](auto* one) { return is_sure_number(*one, numbers); });
  // Of 32 bits, as 0.1 has more.
  if (numbers.is_rounded() || numbers.kob_type == GX_FLOAT32_TYPE)
    return e.kind == Kind::kName && numbers_in(types_.declaration(e)) == numbers;
  const int32_t type = numbers.kob_type;
  if (e.kind == Kind::kNumber) return new_number(e.word, numbers).why.empty();
  if (std::ranges::any_of(kArithmetic, [&](auto sign) { return e.is(sign); }))
    return type == GX_FLOAT64_TYPE;
  if (e.kind != Kind::kName) return type == GX_FLOAT64_TYPE && holds_numbers(types_.of(e).kob_type);
  const std::string declaration = types_.declaration(e);
  if (declaration.empty()) return false;
  const int32_t is = type_of(declaration).kob_type;
  return type == GX_FLOAT64_TYPE ? holds_numbers(is)
         : type == GX_INT64_TYPE ? holds_whole_numbers(is)
                                 : is == type && !may_grow(declaration);
}

// Numbers with a point that stand in the text are no doubles to PostgreSQL: it rounds 2.5 to 3, and
// a double of 2.5 to 2.
bool DatedStatement::is_decimal(const SqlExpression& e) {
  const auto has_point = [](const SqlExpression& part) {
    return part.kind == Kind::kNumber && part.word.find_first_of(".eE") != part.word.npos;
  };
  const auto is_double = [this](const SqlExpression& part) {
    const DeclaredType type = types_.of(part);
    return part.kind == Kind::kName && type.kob_type == GX_FLOAT64_TYPE && !is_numeric(type);
  };
  const DeclaredType type = types_.of(e);
  const bool is_declared = (e.kind == Kind::kCast && is_numeric(e.word)) ||
                           (e.kind == Kind::kName && is_numeric(types_.declaration(e)));
  if (has_point(e) || is_declared || is_numeric(type) || is_part_of_date(type)) return true;
  if (e.kind == Kind::kFunction && is_same_word(e.word, "kob_quotient")) return true;
  if (e.kind == Kind::kCast && is_same_word(e.word, "real")) return is_decimal(e.parts[0]);
  return e.kind == Kind::kOperator && std::ranges::none_of(e.parts, is_double) &&
         std::ranges::any_of(e.parts, [this](const auto& part) { return is_decimal(part); });
}

// A text, or a number with its sign; else empty.
static std::string literal_in(const SqlExpression& e) {
  const bool has_sign = (e.is("-") || e.is("+")) && e.parts.size() == 1;
  if (has_sign && e.parts[0].kind == Kind::kNumber)
    return std::string(e.word) + std::string(e.parts[0].word);
  return e.kind == Kind::kText || e.kind == Kind::kNumber ? unquoted(e.word) : "";
}

void DatedStatement::write_number(const SqlExpression& value, Dated column) {
  const int32_t type = column.type;
  if (is_date(dated(value).type))
    return refuse(std::string(value.text) + " is a date, and is written into a column of " +
                  (holds_whole_numbers(type) ? "whole numbers" : "numbers: write julianday(...)"));
  if (value.kind == Kind::kMarker && !is_kept_)
    return markers_.push_back({&value, column, Use::kWriting});
  const bool is_rounded = column.numbers().is_rounded(), is_short = type == GX_FLOAT32_TYPE;
  // SQLite has less digits of a number than may stand there.
  if (const std::string literal = literal_in(value);
      value.kind == Kind::kText || ((column.size || is_short) && !literal.empty())) {
    const NewNumber number = new_number(literal, column.numbers());
    if (!number.why.empty()) refuse(number.why);
    if (is_rounded || is_short) edits_.replace(value.text, literal_of(number));
    return;
  }
  // A "real" has 0.1 there, and not the next double.
  const bool is_numeric = column.size != 0 && !is_kept_;
  if (is_numeric && types_.of(value).kob_type == GX_FLOAT32_TYPE) {
    wrap(value, column, Use::kWriting);
    return surround(value.text, "kob_real_text(", ")");
  }
  if (is_sure_number(value, column.numbers())) return;
  if (is_kept_) return write_number_kept(value, column.numbers());
  wrap(value, column, Use::kWriting);
  if (holds_whole_numbers(type) && !is_rounded && is_decimal(value))
    surround(value.text, "kob_rounded(", ", 0)");
}

// With SQLite's own functions alone, as wrap_kept().
void DatedStatement::write_number_kept(const SqlExpression& value, const NumberType& numbers) {
  const int32_t type = numbers.kob_type;
  const std::string number = "CAST(kob_v AS numeric)";
  std::string words =
      "CASE WHEN " + number + " <> kob_v THEN RAISE(ABORT, 'a text that is no number') ";
  if (numbers.is_rounded()) {
    words += "WHEN abs(" + number + ") >= " + std::string(numbers.digits, '9') + ".5e-" +
             std::to_string(numbers.behind_point) +
             " THEN RAISE(ABORT, 'a number that is too large for its column') WHEN typeof(kob_v) = "
             "'integer' THEN kob_v ELSE round((kob_v" +
             behind_rounded(numbers) + " END";
    return put_around(value, words);
  }
  if (holds_whole_numbers(type)) {
    words += "WHEN typeof(kob_v) = 'text' AND " + number + " <> round(" + number +
             ") THEN RAISE(ABORT, 'a text that is no whole number') ";
    const WholeNumbers all = numbers_of(type);
    if (type != GX_INT64_TYPE)
      words += "WHEN " + number + " NOT BETWEEN " + std::to_string(all.least) + " AND " +
               std::to_string(all.most) +
               " THEN RAISE(ABORT, 'a number that is too large for its column: declare bigint') ";
    words += "WHEN typeof(kob_v) = 'real' THEN CAST(round(kob_v) AS integer) ";
  }
  put_around(value, words + "ELSE kob_v END");
}

// "CAST(paid AS double precision)", which PostgreSQL demands of a text: SQLite itself makes 12 of
// '12,5', and 0 of what is no number at all. So "DELETE ... WHERE CAST(paid AS integer) = 0" would
// take rows with any text.
void DatedStatement::check_cast(const SqlExpression& e) {
  const int32_t type = e.kind == Kind::kCast ? type_of(e.word).kob_type : 0;
  if (!holds_numbers(type)) return;
  const SqlExpression& given = e.parts[0];
  const int32_t widest = holds_whole_numbers(type) ? type : GX_FLOAT64_TYPE;
  if (given.kind == Kind::kText) {
    if (const NewNumber number = new_number(unquoted(given.word), widest); !number.why.empty())
      refuse(number.why);
  } else if (given.kind == Kind::kMarker ||
             (has_letters(types_.of(given).kob_type) && !dated(given)) ||
             (type != GX_INT64_TYPE && types_.of(given).kob_type == GX_INT64_TYPE)) {
    wrap(given, {widest}, Use::kWriting);
  }
}

// "RETURNING n * 2", which may be too large for its type: nobody could read it, and the row would
// have changed all the same.
void DatedStatement::check_returned(const SqlExpression& value) {
  const int32_t type = types_.of(value).kob_type;
  const bool is_counted = value.kind == Kind::kOperator && !value.parts.empty();
  if (is_counted && (type == GX_INT16_TYPE || type == GX_INT32_TYPE) && !dated(value))
    wrap(value, {type}, Use::kWriting);
}

void DatedStatement::write() {
  const std::string_view verb = statement_.verb();
  const bool writes_rows = verb == "INSERT" || verb == "UPDATE";
  if ((writes_rows || verb == "DELETE") && !is_kept_ && s_.dates->is_clients) {
    visit(statement_, [this](const SqlExpression& e) { check_cast(e); });
    for (const SqlSelect::Item& item : statement_.query().selects[0]->items)
      check_returned(item.value);
  }
  if (!writes_rows) return;
  for (const SqlStatement::Set& set : statement_.sets()) {
    const std::vector<Dated> columns = held_by(set.columns);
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
  write_rows(*statement_.source(), held_by(statement_.columns()));
}

// Rows of a query, or VALUES.
void DatedStatement::write_rows(const SqlQuery& rows, const std::vector<Dated>& columns) {
  if (has_star(rows)) return;  // only in a trigger, which has no WITH
  for (const auto& select : rows.selects)
    for (size_t i = 0; i < std::min(columns.size(), select->items.size()); ++i)
      write_value(select->items[i].value, columns[i]);
}

}  // namespace kob::store
