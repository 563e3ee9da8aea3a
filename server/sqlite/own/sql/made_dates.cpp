#include <algorithm>
#include <charconv>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

void DatedStatement::wrap(const SqlExpression& e, Dated to, Use what) {
  if (holds_numbers(to.type))
    return surround(e.text, "kob_new_number(", behind_new_number(to.numbers()));
  if (to.is_uuid() && !is_kept_)
    return surround(e.text, what == Use::kWriting ? "kob_new_uuid(" : "kob_uuid(", ")");
  const bool becomes_moment = to.is_moment() && what == Use::kWriting && !is_kept_;
  if (becomes_moment)
    surround(e.text, to.size == kInUtc ? "kob_utc_moment(" : "kob_new_moment(", ")");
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

// All that it has, or the half with this size.
void DatedStatement::convert_to_text(const SqlExpression& e, int32_t size) {
  // EXTRACT(YEAR FROM seen), of which SQLite would make "2021.0".
  if (may_be_dated(e) && is_part_of_date(types_.of(e))) {
    if (is_kept_) return surround(e.text, "CAST(CAST(", " AS text) AS numeric)");
    return surround(e.text, "kob_digits(", ")");
  }
  Dated is = dated(e);
  refuse_doubt(e);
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
void DatedStatement::refuse_column(const SqlExpression& name, Use what) {
  for (const SqlExpression* one : choices(name)) refuse_column(*one, what);
  if (name.calls("nullif") && !name.parts.empty()) refuse_column(name.parts[0], what);
  const std::string declaration = types_.declaration(name), column(name.text);
  const auto has = [&](std::string_view part) { return has_letters_of(declaration, part); };
  if (what != Use::kWriting && (has("char") || has("text")))
    refuse(column + " holds texts: write CAST(" + column + " AS timestamp)");
  if (has("int")) refuse(column + " holds whole numbers, which are no dates");
}

// Is a text made of columns that are declared as dates, though they hold texts, or by a function?
bool DatedStatement::tells_dates(const SqlExpression& e) {
  const auto tells = [this](const SqlExpression& part) { return tells_dates(part); };
  if (e.kind == Kind::kName) return names_date(*Tokens(types_.declaration(e)));
  if (e.calls("strftime")) return true;
  if (e.kind == Kind::kSelect && !e.query->selects[0]->items.empty())
    return tells(e.query->selects[0]->items[0].value);
  const Expressions chosen = choices(e);
  return chosen.empty() ? std::ranges::any_of(e.parts, tells)
                        : std::ranges::any_of(chosen, [&](auto* one) { return tells(*one); });
}

// "coalesce(seen, name || '')" is a date or a text. As a date it would lose the names.
void DatedStatement::refuse_text(const SqlExpression& e) {
  if (e.kind == Kind::kName || e.calls("time") || !has_letters(types_.of(e).kob_type) ||
      tells_dates(e))
    return;
  refuse(std::string(e.text) +
         " is a text beside a date: write CAST(... AS text) for the date, or CAST(" +
         std::string(e.text) + " AS timestamp)");
}

// A Julian day may stand beside a date.
static bool is_small_number(const SqlExpression& e) {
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

// "coalesce(seen, paid)", where a few days would be some in the year 4714 before Christ.
bool DatedStatement::may_be_number(const SqlExpression& e) {
  const Expressions chosen = choices(e);
  if (e.kind == Kind::kMarker) return true;
  if (chosen.empty()) return !dated(e) && holds_numbers(types_.of(e).kob_type);
  return std::ranges::any_of(chosen, [this](auto* one) { return may_be_number(*one); });
}

void DatedStatement::convert(const SqlExpression& e, Dated to, Use what) {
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
    if (what == Use::kChoice) return convert_to_text(e);                   // a date beside it
    const bool may_have_more = what == Use::kWriting && may_be_number(e);  // "coalesce(key, ?)"
    if (!is.is_uuid() || is.is_given || may_have_more) wrap(e, to, what);
    return;
  }
  // What is no text for itself keeps its time where it meets a day.
  if (what != Use::kWriting && to.size == GX_SIZE_DATE_ONLY) to.size = 0;
  if (const Dated is = dated(e)) {
    if (is.is_uuid() != to.is_uuid() && what == Use::kWriting)
      return refuse(std::string(e.text) +
                    (is.is_uuid() ? " is a UUID, and no date" : " is a date, and no UUID"));
    if (what == Use::kWriting && is.size == GX_SIZE_DATE_ONLY && to.size == GX_SIZE_TIME_ONLY)
      return refuse(std::string(e.text) + " is a day, and has no time");
    if (to.is_moment() && what == Use::kWriting) return wrap(e, to, what);
    // "coalesce(?, day)" may be a moment.
    const bool may_have_more =
        is.size != to.size || std::ranges::count(choices(e), Kind::kMarker, &SqlExpression::kind);
    const bool is_cut = to.is_half() && may_have_more;
    // A sum may lie behind the last day that there is, and of several texts one may be no UUID.
    const bool is_unsure = e.is("+") || e.is("-") || !choices(e).empty();
    const bool is_looked_at = what == Use::kWriting && (is_cut || is_unsure);
    if (is.is_text || (is_looked_at && !is.is_moment())) {
      wrap(e, to, what);
      if (what == Use::kWriting && !is_kept_ && may_be_number(e))
        surround(e.text, "kob_certain_date(", ")");
      return;
    }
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

void DatedStatement::refuse_number(const SqlExpression& e) {
  refuse(std::string(e.text) + " is no date: write '2021-01-31' or '2021-01-31 12:30:00'");
}

void DatedStatement::check_text(const SqlExpression& e, Dated to) {
  const std::string text = unquoted(e.word);
  const bool is_date = new_date_in(text, to.size) && (!to.is_moment() || moment_in(text));
  if (!is_date) refuse(why_no_date(text));
}

void DatedStatement::convert_uuid(const SqlExpression& text, Use what) {
  const std::string given = unquoted(text.word), uuid = uuid_in(given);
  // Other programs leave empty texts where there is none, and look for them.
  if (given.empty() && what != Use::kWriting) return;
  if (uuid.empty()) return refuse_uuid(text.text);
  if (texts_.insert(text.text.data()).second) edits_.replace(text.text, "'" + uuid + "'");
}

void DatedStatement::convert_text(const SqlExpression& e, Dated to, Use what) {
  if (to.is_uuid()) return convert_uuid(e, what);
  check_text(e, to);
  if (!texts_.insert(e.text.data()).second) return;
  const std::string text = unquoted(e.word);
  if (to.is_moment() && what == Use::kWriting) {
    if (const auto moment = held_moment(text, to.size))
      edits_.replace(e.text, "'" + to_utf8(*moment) + "'");
  } else if (const auto date = to.is_moment() ? moment_in(text) : date_in(text, to.size)) {
    // In the same words as within an index, which SQLite would not use else.
    edits_.replace(e.text, julian_day_in_sql(*date));
  }
}

void DatedStatement::convert_column(const SqlQuery& query, size_t column, Dated to, Use what) {
  for (const auto& select : query.selects) {
    if (column >= select->items.size()) continue;
    const SqlExpression& value = select->items[column].value;
    if (value.kind != Kind::kStar) convert(value, to, what);
  }
}

// A text in a column of dates.
void DatedStatement::convert_held(const SqlExpression& name) {
  const Dated is = dated(name);
  if (!is.is_held() || is_kept_ || !may_hold_text(name)) return;
  const std::string word(name.word);
  surround(name.text,
           "(CASE WHEN " + word + " >= '' THEN kob_date(" + word + ", " + std::to_string(is.size) +
               ") ELSE ",
           " END)");
}

// A text that is bound becomes a date by itself, unless it also stands where it is none.
void DatedStatement::convert_markers() {
  if (markers_.empty()) return;
  std::map<int, int> others;  // how often each stands where it is something else
  visit(statement_, [&](const SqlExpression& e) { others[e.place] += e.kind == Kind::kMarker; });
  std::map<int, DateMarker> dates;
  for (const Marker& marker : markers_) {
    const int place = marker.e->place;
    const bool is_chosen = marker.what == Use::kChoice && marker.to.size == GX_SIZE_DATE_ONLY;
    const DateMarker date{place,          marker.to.type,
                          marker.to.size, marker.what == Use::kWriting,
                          is_chosen,      marker.to.behind_point};
    const DateMarker& first = dates.try_emplace(place, date).first->second;
    others[place] -= first.kob_type == date.kob_type && first.size == date.size &&
                     first.behind_point == date.behind_point;
  }
  for (const Marker& marker : markers_)
    if (others[marker.e->place]) wrap(*marker.e, marker.to, marker.what);
  for (const auto& [place, date] : dates)
    if (!others[place]) wording_.dates.push_back(date);
}

}  // namespace kob::store
