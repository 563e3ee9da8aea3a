#include <algorithm>
#include <optional>
#include <utility>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"
#include "own/sql/kept_names.h"
#include "own/sql/named_columns.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// Of all columns when none are named.
std::vector<Dated> DatedStatement::held_by(const std::vector<std::string_view>& names) {
  const auto& columns = written_columns(s_, name_of(statement_.target()));
  std::vector<Dated> held(names.size());
  for (const TablesInSql::Written& column : columns) {
    Dated is{column.kob_type, column.size};
    is.behind_point = column.behind_point;
    if (names.empty()) held.push_back(is);
    for (size_t i = 0; i < names.size(); ++i)
      if (is_same_word(column.name, unquoted(names[i]))) held[i] = is;
  }
  return held;
}

void DatedStatement::write_value(const SqlExpression& value, Dated column) {
  if (const SqlExpression* name = is_kept_ ? given_by(value) : nullptr)
    return convert_value(*name, column);
  const bool is_refused = bool{wording_.refused};
  convert_value(value, column);
  if (!is_refused && wording_.refused) doubt_markers(value);
}

void DatedStatement::convert_value(const SqlExpression& value, Dated column) {
  if (is_kept_ && is_given(value)) {
    if (value.text.starts_with('(')) return;
    // Behind the name may be a sum, or texts of which one is no date.
    if (is_date(column.type) || column.is_uuid()) return wrap(value, column, Use::kWriting);
  }
  if (column.type == GX_DATE_TYPE || column.is_uuid()) return convert(value, column, Use::kWriting);
  if (has_letters(column.type)) return write_text(value, column.size);
  if (column.type == GX_RASTER_TYPE) return refuse_image(value);
  if (holds_numbers(column.type) && s_.preparing.is_clients) return write_number(value, column);
  const bool is_sure = dated(value).is_moment() && choices(value).empty() && column.size != kInUtc;
  if (column.is_moment() && !is_sure) convert(value, column, Use::kWriting);
}

// SQLite writes "7.0" where PostgreSQL has "7".
void DatedStatement::write_text(const SqlExpression& value, int32_t size) {
  // Programs read these columns that know no milliseconds.
  const auto leave_now = [this](const SqlExpression& e) {
    if (is_now(e)) left_.insert(e.text.data());
  };
  leave_now(value);
  for (const SqlExpression* choice : choices(value)) leave_now(*choice);
  if (std::exchange(size, size == kPadded ? 0 : size) == kPadded && !is_null(value))
    surround(value.text, "rtrim(", ", ' ')");
  // As many digits as stand there, "12345678901234567890", and no "1.2e+19".
  if (value.kind == Kind::kNumber && s_.preparing.is_clients && value.word.size() > 1 &&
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
      is_kept_ || !s_.preparing.is_clients ? std::nullopt : digits_behind_point(types_.of(value));
  const bool has_digits = digits && (*digits > 0 || value.kind == Kind::kFunction);
  if (has_digits && value.kind != Kind::kNumber)
    return surround(value.text, "kob_amount(", ", " + std::to_string(*digits) + ")");
  const bool may_be_double = value.kind == Kind::kName || value.kind == Kind::kOperator;
  if (may_be_double && !is_kept_ && s_.preparing.is_clients && !dated(value) &&
      types_.of(value).kob_type == GX_FLOAT64_TYPE)
    surround(value.text, "kob_digits(", ")");
}

// Each store counts its images by itself: the number of one in another file is that of a strange
// one here, or of none.
void DatedStatement::refuse_image_of(const Statement& row, int column) {
  const char* const from = row.ok() ? sqlite3_column_database_name(row.get(), column) : nullptr;
  const std::string schema = unquoted(statement_.target().schema),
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
  if (changes_rows()) {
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
  if (has_star(rows)) return;  // only in a trigger, until it has names for them
  for (const auto& select : rows.selects)
    for (size_t i = 0; i < std::min(columns.size(), select->items.size()); ++i)
      write_value(select->items[i].value, columns[i]);
}

}  // namespace kob::store
