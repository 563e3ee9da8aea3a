// Values of which a trigger, a view or a table has to be sure: other programs run these, too, and
// know SQLite's own functions alone.
#include <string>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"
#include "own/tables/whole_numbers.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// In words that other programs run, too, "kob_v" stands for the value.
constexpr std::string_view kPlaceOfValue = "kob_v";
// The value is computed once where it may have changes of its own: they are made in one place. But
// only statements can have a SELECT, and no condition of a table.
void DatedStatement::put_around(const SqlExpression& e, const std::string& words) {
  const bool may_select = statement_.verb() != "SELECT" || statement_.makes_view();
  if (may_select && !e.parts.empty())
    return surround(e.text, "(SELECT " + words + " FROM (SELECT ", " AS kob_v))");
  const size_t last = words.rfind(kPlaceOfValue);
  std::string before = words.substr(0, last);
  for (size_t at = before.find(kPlaceOfValue); at != before.npos;
       at = before.find(kPlaceOfValue, at))
    before.replace(at, kPlaceOfValue.size(), e.text), at += e.text.size();
  surround(e.text, before, words.substr(last + kPlaceOfValue.size()));
}

// Other programs run the triggers of a file, too, and know SQLite's own functions alone. These give
// NULL for what is no date, and nobody would learn that it is lost.
void DatedStatement::wrap_kept(const SqlExpression& e, Dated to, Use what) {
  const auto or_refuse = [&](const std::string& words, const char* why) {
    put_around(e, "coalesce(" + words + ", CASE WHEN kob_v IS NOT NULL THEN RAISE(ABORT, '" + why +
                      "') END)");
  };
  if (to.is_uuid()) {
    if (what == Use::kWriting) or_refuse(kUuidOfText, "a text that is no UUID");
    return;
  }
  if (to.is_moment() && what == Use::kWriting)
    return or_refuse(std::string("CASE WHEN julianday(kob_v) IS NULL THEN NULL ") +
                         (to.size == kInUtc ? "" : "WHEN typeof(kob_v) = 'text' THEN kob_v ") +
                         "ELSE " + kMomentOfDate + "kob_v) END",
                     "a text that is no date");  // a text keeps its zone
  const std::string words = to.size == GX_SIZE_TIME_ONLY
                                ? "julianday('1899-12-30 ' || strftime('%H:%M:%f', kob_v))"
                            : to.size == GX_SIZE_DATE_ONLY ? "julianday(date(kob_v))"
                                                           : "julianday(kob_v)";
  if (what == Use::kWriting) return or_refuse(words, "a text that is no date");
  const size_t at = words.find(kPlaceOfValue);
  surround(e.text, words.substr(0, at), words.substr(at + kPlaceOfValue.size()));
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
    const int32_t given = types_.of(value).kob_type;
    const bool is_double = given == GX_FLOAT64_TYPE || given == GX_FLOAT32_TYPE;
    if (is_double && !is_decimal(value))  // of which PostgreSQL rounds 2.5 to 2
      words +=
          "WHEN kob_v - CAST(kob_v AS integer) IN (0.5, -0.5) THEN CAST(2 * round(kob_v / 2) AS "
          "integer) ";
    words += "WHEN typeof(kob_v) = 'real' THEN CAST(round(kob_v) AS integer) ";
  }
  put_around(value, words + "ELSE kob_v END");
}

}  // namespace kob::store
