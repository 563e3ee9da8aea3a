// Dates as SQLite has them: it knows none. Columns of GX_DATE_TYPE hold Julian day numbers in whole
// milliseconds, as its function julianday() gives them, and texts where somebody else has written
// one. Columns of GX_TIMESTAMP_TZ hold texts, "2024-01-31T12:00:00.500+01:00".
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_DATES_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_DATES_H_

#include <sqlite3.h>

#include <cmath>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kob::store {

// `size` is that of the column: GX_SIZE_DATE_ONLY, GX_SIZE_TIME_ONLY, or another for both.

// Of an OLE date, and back.
double held_day(double ole_date, int32_t size);
double ole_date_of(double held_day, int32_t size);
// The clock, as a Julian day in milliseconds.
int64_t clock_in_sql();
// SQLite has no others: a function gives NULL for one, and what is no number is stored as that.
bool is_known(double julian_day);

// What a column of dates holds for a text: "2021-01-31 12:30", "12:30" for a time alone, or a
// Julian day in digits; before Christ "-0044-03-15" or "0045-03-15 BC". Nothing for any other text.
// What stands behind that is left out, since files have such texts.
std::optional<double> date_in(std::string_view text, int32_t size);
// The same for a text in SQL: behind the time it has a zone or nothing.
std::optional<double> new_date_in(std::string_view text, int32_t size);
// The moment of a GX_TIMESTAMP_TZ, in UTC.
std::optional<double> moment_in(std::string_view text);
// The `size` of a column of GX_TIMESTAMP_TZ that is a key, or refers to one. Its moments lie in
// UTC, where each is one text: SQLite compares keys as they stand.
inline constexpr int32_t kInUtc = 1;
inline constexpr char kMomentsInUtc[] = "timestamptz utc";  // as it is declared
// What a column of GX_TIMESTAMP_TZ holds for a text of a moment, whose zone it keeps otherwise.
// SQLite's own functions take no other form. Nothing for another text.
std::optional<std::u16string> held_moment(std::string_view text, int32_t size = 0);

// Why a text can't be written as a date.
std::string why_no_date(std::string_view text);
// The text that PostgreSQL makes of a date, "2021-01-31 12:30:00.5", and the one that people write:
// at midnight the day alone.
std::string text_of_date(double held_day, int32_t size);
std::string short_text_of(double held_day);
// Could it be a date that somebody means? The year 2021 would be a day in 4707 before Christ. The
// whole number 210131, which is 31 January 2021 to many, would be noon of one in 4138: functions
// give days with their half.
inline bool may_be_meant(double julian_day) {
  constexpr double kLeast = 100'000, kFirstOfOurEra = 1'721'424, kMost = 5'373'485;
  const bool is_whole = julian_day == std::floor(julian_day);
  return julian_day >= (is_whole ? kFirstOfOurEra : kLeast) && julian_day <= kMost;
}
// A date that a column holds, as SQL that other programs read, too: "julianday('2021-01-31')".
std::string julian_day_in_sql(double held_day);

// kob_date(value, size): what a column of dates holds for a value; NULL for a text that is no date.
// kob_new_date(value, size): the same for a value that is written. What is no date is an error, and
// of a date it keeps the half that the column has.
// kob_date_text(date, size): as text_of_date().
// kob_julian_day(date), kob_year(date): as SQLite's julianday() and strftime('%Y'), also for days
// that a sum has behind the year 9999. kob_same_day(date): such a day 400 years before, in which
// all but the year is the same; others as they are.
// kob_certain_date(date): as it is, but what can only be a number of days is an error.
// kob_new_moment(date): what a column of GX_TIMESTAMP_TZ holds for a date, which is in UTC, or for
// a text of a moment. Another value is an error, which kob_any_moment(date) leaves as it is.
// kob_utc_moment(date): the same for a key, in UTC.
// kob_now(): CURRENT_TIMESTAMP with its milliseconds.
// kob_later(date, months, milliseconds): as PostgreSQL counts. kob_days(value, takes_digits): a
// number of days as it is; a text or a date is an error, but '5' if it takes digits.
// kob_utc(value): the moment of a GX_TIMESTAMP_TZ, which SQL can compare. kob_day(moment, days): so
// many days later, as the beginning of such texts has it. "kob_moments" is their order, a
// collation.
void add_date_functions(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_DATES_H_
