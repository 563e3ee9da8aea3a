/*
 * Converts dates between texts, the OLE dates that the GXS functions work with, and the Julian
 * days that SQL compares and calculates with. Text comes in through read_date or moment_in, mostly
 * by way of an OLE date, and held_day rounds that to a whole millisecond; ole_date_of and
 * text_of_date lead back. A size tells whether the day, the time or both count. The SQL functions
 * at the end wrap these helpers: lenient ones pass on what they can't read or give NULL, strict
 * ones fail through refuse_date. A connection needs add_date_functions before it can prepare
 * statements that use the kob_ functions or the collation.
 */
#include "own/database/dates.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <new>
#include <string>

#include "base/system/date.h"
#include "kob/column.h"
#include "own/database/sql_function.h"
#include "own/database/statement.h"
#include "own/database/store_files.h"
#include "server/store/database/columns.h"
#include "server/store/database/moments.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr double kOleEpoch = 2415018.5;                         // 1899-12-30 as a Julian day number
// Both ends are exclusive: they are the midnight that begins the year 10000, as a Julian day and
// as the OLE date 2958466.
constexpr double kEnd = 5373484.5, kOleEnd = kEnd - kOleEpoch;  // of 9999
constexpr int64_t kMilliseconds = 86'400'000;                   // of a day
// Julian days begin at noon, so this midnight is 2440587.5 days, times 86,400,000.
constexpr int64_t kMidnightOf1970 = 210'866'760'000'000;        // as a Julian day, in milliseconds
constexpr double kParts = kMilliseconds;

// What a column or a marker has of a date that it holds only half of. So equal days are equal in
// SQL, and equal times.
double half_of(double ole_date, int32_t size) {
  // Rounds toward zero, not down: in an OLE date the sign belongs to the day alone, so -1.25 is
  // day -1 at 06:00.
  const double day = std::trunc(ole_date);
  if (size == GX_SIZE_DATE_ONLY) return day;
  if (size != GX_SIZE_TIME_ONLY) return ole_date;
  // The distance from the day is the time of day on both sides of zero: -1.25 gives 0.25, or
  // 21,600,000 milliseconds.
  const double time = std::fabs(ole_date - day) * kParts;
  // A moment before midnight is the last one of the day. Only the digits of a date may be off so
  // far.
  constexpr double kUnsure = 0.0008;
  // Rounding must not reach the next midnight: 86,399,999.7 would become 86,400,000 and is held at
  // 86,399,999. Within 0.0008 of midnight the difference counts as noise, and the time is 0.
  if (time < kParts - kUnsure) return std::min(std::round(time), kParts - 1) / kParts;
  return 0;
}

}  // namespace

// Turns the fraction around for days before the epoch: -1.25 becomes -1 + 0.25 + 2415018.5 =
// 2415017.75, where simply adding the epoch would give 2415017.25.
double julian_of(double ole_date) {
  const double day = std::trunc(ole_date);
  return day + std::fabs(ole_date - day) + kOleEpoch;
}
// The inverse of julian_of: 2415017.75 is -0.75 days from the epoch, its floor is -1 and its time
// 0.25, so the result is -1.25.
double ole_of(double julian_day) {
  const double days = julian_day - kOleEpoch, day = std::floor(days);
  return day < 0 ? day - (days - day) : days;
}

// The present as a Julian day in whole milliseconds, the unit in which SQLite asks a VFS for the
// time.
int64_t clock_in_sql() {
  using namespace std::chrono;
  return kMidnightOf1970 + system_clock::now().time_since_epoch() / milliseconds(1);
}

// A NaN fails both comparisons and so counts as unknown, as does everything from the year 10000
// on.
bool is_known(double julian_day) {
  return julian_day >= 0 && julian_day < kEnd;
}

double held_day(double ole_date, int32_t size) {
  // Whole milliseconds divided by the milliseconds of a day: SQLite's julianday() forms its result
  // in the same way, so the same moment gives the same double and can be compared with "=".
  const double half = half_of(ole_date, size), held = std::round(julian_of(half) * kParts) / kParts;
  // "9999-12-31 23:59:59.999999" stands for what has no end. There is no day behind it.
  const bool is_last = !is_known(held) && half < kOleEnd && half >= kOleEnd - 1;
  // Rounding 23:59:59.999999 of the last day gives kEnd, which is_known refuses. One millisecond
  // less keeps it on 9999-12-31.
  return is_last ? (kEnd * kParts - 1) / kParts : held;
}

// A Julian day is up to 20 microseconds off: by that a full hour would lie in the one before.
double ole_date_of(double held_day, int32_t size) {
  // llround has no defined result for a NaN or for a number that doesn't fit, so days out of range
  // go without the integer arithmetic.
  if (!is_known(held_day)) return half_of(ole_of(held_day), size);
  const int64_t time = std::llround((held_day - kOleEpoch) * kParts);
  // Integer division rounds toward zero, and this makes it round down. For 2415017.75 the time is
  // -64,800,000: the quotient 0 becomes day -1, the rest is 21,600,000, and the result is -1.25.
  const int64_t day = time / kMilliseconds - (time % kMilliseconds < 0);
  const double part = static_cast<double>(time - day * kMilliseconds) / kParts;
  return half_of(static_cast<double>(day) + (day < 0 ? -part : part), size);
}

namespace {

// strftime('%J') and the like give Julian days as texts. A year by itself is none.
std::optional<double> number_in(std::string_view text) {
  double day = 0;
  const auto read = std::from_chars(text.data(), text.data() + text.size(), day);
  // The number must fill the whole text, so "2021-01-31" isn't taken for 2021. from_chars also
  // reads "inf" and "nan", which is_known turns away.
  const bool is_day = read.ec == std::errc() && read.ptr == text.data() + text.size() &&
                      may_be_meant(day) && is_known(day);
  return is_day ? std::optional(day) : std::nullopt;
}

std::string_view trimmed(std::string_view text) {
  // In a text of blanks nothing is found: npos is cut to the size here, and below npos + 1 wraps
  // to 0, so the result is empty.
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

// A date without its era: SQLite's functions write "-0044-03-15" where PostgreSQL has "0045-03-15
// BC", since it counts from a year 0.
struct Era {
  bool has_minus = false, is_before_christ = false;
  // Gives the year as counted with a year 0: 45 BC is 1 - 45 = -44, the same as "-0044", and 1 BC
  // is 0.
  int count(int year) const { return is_before_christ ? 1 - year : has_minus ? -year : year; }
};
std::string_view without_era(std::string_view text, Era* era) {
  text = trimmed(text);
  constexpr std::string_view kBeforeChrist = " BC";
  // With an era at the end, a sign in front is left in the text and has_minus stays false, so the
  // year isn't negated twice.
  if (text.ends_with(kBeforeChrist) || text.ends_with(" bc")) {
    era->is_before_christ = true;
    return trimmed(text.substr(0, text.size() - kBeforeChrist.size()));
  }
  const bool has_sign = text.starts_with('-') || text.starts_with('+');
  era->has_minus = text.starts_with('-');
  return text.substr(has_sign);
}

// Has it the form "2021-01-31 12:30:07.5+02:00", or that of a part of it, and nothing else behind?
// "03:30 PM" is no 03:30.
bool is_plain(std::string_view text, bool is_time_alone) {
  // Both helpers consume from the front of text, even where they return false. So the order of the
  // calls below is the grammar, and a failed take_digits must end the check.
  const auto take_digits = [&](size_t least, size_t most) {
    const size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(count);
    return count >= least && count <= most;
  };
  const auto take = [&](std::string_view signs) {
    const bool is_there = !text.empty() && signs.find(text[0]) != signs.npos;
    text.remove_prefix(is_there);
    return is_there;
  };
  if (!is_time_alone) {
    // The year needs exactly four digits, while month and day may have one. A text may end after
    // the month or after the day.
    if (!take_digits(4, 4) || !take("-") || !take_digits(1, 2)) return false;
    if (text.empty()) return true;
    if (!take("-") || !take_digits(1, 2)) return false;
    if (text.empty()) return true;
    if (!take("T ")) return false;
  }
  if (!take_digits(1, 2) || !take(":") || !take_digits(1, 2)) return false;
  // Seconds may be missing, but a colon must be followed by them, and a point or comma by at least
  // one digit.
  if (take(":") && (!take_digits(1, 2) || (take(".,") && !take_digits(1, text.size()))))
    return false;
  text = trimmed(text);
  if (text.empty() || text == "Z" || text == "z" || text == "UTC") return true;
  // Allows "+2", "+0200" and "+02:00". Whatever is left behind the zone makes the text invalid.
  return take("+-") && take_digits(1, 4) && (!take(":") || take_digits(2, 2)) && text.empty();
}

// Reads a text as a Julian day cut to the size. With is_new it holds texts to the strict form,
// since the value is going to be written; without it, whatever the GXS parsers accept will do.
std::optional<double> read_date(std::string_view text, int32_t size, bool is_new) {
  if (const auto day = number_in(text)) return day;
  Era era;
  const std::string_view plain = without_era(text, &era);
  const std::u16string wide = from_utf8(plain);
  GX_TM date{};
  int32_t milliseconds = 0;
  // These parsers return 0 on success, hence the negation. They get the text without sign or era,
  // which is added to the year further down.
  const bool is_date = !GXS_ISO8601_date_to_kob_date(wide.c_str(), &date, &milliseconds);
  // A time alone is tried just for a time-only size, and where no sign or era was cut off: that
  // would have made plain shorter than the trimmed text, so "-03:30" is no time.
  const bool is_time = !is_date && size == GX_SIZE_TIME_ONLY &&
                       plain.size() == trimmed(text).size() &&
                       !GXS_ISO8601_time_to_kob_date(wide.c_str(), &date, &milliseconds);
  if ((!is_date && !is_time) || (is_new && !is_plain(plain, is_time))) return std::nullopt;
  const bool lacks_time = size == GX_SIZE_TIME_ONLY && plain.find(':') == plain.npos;
  if (is_new && lacks_time) return std::nullopt;  // a day alone isn't its midnight here
  // tm_year counts from 1900, so the era is applied to the full year and 1900 taken off again. A
  // time alone has no year to correct.
  if (is_date) date.tm_year = era.count(date.tm_year + 1900) - 1900;
  const std::chrono::year_month_day day{std::chrono::year(date.tm_year + 1900),
                                        std::chrono::month(static_cast<unsigned>(date.tm_mon + 1)),
                                        std::chrono::day(static_cast<unsigned>(date.tm_mday))};
  // Has to come after the era: whether February 29 exists depends on the final year. 45 BC is -44,
  // a leap year, and 45 is none.
  if (is_date && !day.ok()) return std::nullopt;  // the 30th of February
  double ole_date = 0;
  GXS_OleDateFromTm(&date, milliseconds, &ole_date);
  // For '2021-01-31 12:30' the OLE date is 44227.5208. A date-only size keeps 44227 and gives
  // 2459245.5; a time-only size keeps 0.5208, on the day of the OLE epoch.
  const double held = held_day(ole_date, size);
  return is_known(held) ? std::optional(held) : std::nullopt;
}

}  // namespace

// The lenient reading, for values that are looked at and not stored.
std::optional<double> date_in(std::string_view text, int32_t size) {
  return read_date(text, size, false);
}
// The strict reading, for values about to be stored: besides other forms, it refuses a day alone
// where a time is wanted.
std::optional<double> new_date_in(std::string_view text, int32_t size) {
  return read_date(text, size, true);
}

namespace {

// The number in a text of digits, or -1.
int part_of(std::string_view text, size_t begin, size_t length) {
  int number = 0;
  const char *start = text.data() + begin, *end = start + length;
  const auto read = std::from_chars(start, end, number);
  // A number that ends before the given length counts as failure too, so "1:" isn't 1.
  return read.ec == std::errc() && read.ptr == end ? number : -1;
}

// As the engine writes them, "2024-01-31T12:00:00.500+01:00", which sorting reads again and again.
std::optional<int64_t> read_own_moment(std::string_view text) {
  constexpr std::string_view kForm = "0000-00-00T00:00:00.000+00:00";
  // A quick check of length and a few signs. Whatever doesn't fit isn't an error: moment_in then
  // takes the slower, general way.
  if (text.size() != kForm.size() || text[10] != 'T' || text[19] != '.' || text[26] != ':')
    return std::nullopt;
  const int year = part_of(text, 0, 4), month = part_of(text, 5, 2), day = part_of(text, 8, 2),
            hour = part_of(text, 11, 2), minute = part_of(text, 14, 2),
            second = part_of(text, 17, 2), part = part_of(text, 20, 3),
            zone_hours = part_of(text, 24, 2), zone_minutes = part_of(text, 27, 2);
  // One test for all nine parts, since part_of reports a failure as -1.
  if (std::min({year, month, day, hour, minute, second, part, zone_hours, zone_minutes}) < 0)
    return std::nullopt;
  const std::chrono::year_month_day date{std::chrono::year(year),
                                         std::chrono::month(static_cast<unsigned>(month)),
                                         std::chrono::day(static_cast<unsigned>(day))};
  if (!date.ok()) return std::nullopt;
  const int64_t days = std::chrono::sys_days(date).time_since_epoch().count();
  const int64_t zone = int64_t{zone_hours} * 60 + zone_minutes;
  // A zone ahead of UTC is subtracted: 12:00+01:00 is 720 - 60 = 660 minutes, or 11:00 in UTC.
  // With a minus the zone is added.
  const int64_t minutes = int64_t{hour} * 60 + minute - (text[23] == '-' ? -zone : zone);
  return kMidnightOf1970 + days * kMilliseconds + (minutes * 60 + second) * 1000 + part;
}

}  // namespace

// Gives the Julian day in UTC, so texts of different zones can be compared. Both ways end in whole
// milliseconds over kParts, which keeps their results comparable with each other.
std::optional<double> moment_in(std::string_view text) {
  if (const auto time = read_own_moment(text)) return static_cast<double>(*time) / kParts;
  GX_DBTIMESTAMPTZINFO moment{};
  // read_moment returns something other than 0 when it fails.
  if (read_moment(from_utf8(text), &moment)) return std::nullopt;
  double ole_date = 0;
  GXS_timestamptz_to_UTC(&moment, &ole_date);
  return held_day(ole_date, 0);
}

// Brings a text into the one form in which moments are stored. new_date_in serves as a check of
// the form here and its day is dropped; the zone comes from read_moment. With kInUtc the moment is
// moved to UTC, otherwise it keeps its zone.
std::optional<std::u16string> held_moment(std::string_view text, int32_t size) {
  GX_DBTIMESTAMPTZINFO moment{};
  WChar held[41];
  if (!new_date_in(text, 0) || read_moment(from_utf8(text), &moment)) return std::nullopt;
  if (size == kInUtc) {
    double utc = 0;
    GXS_timestamptz_to_UTC(&moment, &utc);
    // The way through held_day and back rounds to milliseconds, so what is written equals what
    // moment_in reads from it later. The zone is 0 from here on.
    moment = {"TtZ", ole_date_of(held_day(utc, 0), 0), 0, 0};
  }
  if (GXS_timestamptz_to_ISO8601_date(&moment, held) <= 0) return std::nullopt;
  return std::u16string(held);
}

// --- Functions of SQL ---------------------------------------------------------------------------

namespace {

// Leaves numbers, NULL and blobs as they are. For a text that is no date no result is set, which
// SQLite takes as NULL, so a comparison with it finds nothing.
void give_date(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.type() != SQLITE_TEXT) return sqlite3_result_value(context, value.get());
  const auto day = date_in(value.bytes(), sqlite3_value_int(arguments[1]));
  if (day) sqlite3_result_double(context, *day);
}

// Whoever writes such a value has to learn it: nobody could read it afterwards.
void refuse_date(sqlite3_context* context, Cell value) {
  // A number that may be meant as a date is shown as one in the message, other values by their own
  // text.
  const bool is_day = value.is_number() && may_be_meant(value.real());
  const std::string why = why_no_date(is_day                        ? short_text_of(value.real())
                                      : value.type() == SQLITE_BLOB ? "a blob"
                                                                    : std::string(value.bytes()));
  sqlite3_result_error(context, why.data(), static_cast<int>(why.size()));
}

// The strict counterpart of give_date: NULL stays NULL, and whatever yields no day, such as a blob
// or a number out of range, ends the statement with an error.
void give_new_date(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.is_null()) return;
  const int32_t size = sqlite3_value_int(arguments[1]);
  std::optional<double> day;
  if (value.type() == SQLITE_TEXT) day = new_date_in(value.bytes(), size);
  if (value.is_number() && is_known(value.real())) {
    const bool is_half = size == GX_SIZE_DATE_ONLY || size == GX_SIZE_TIME_ONLY;
    // A whole date goes back untouched. A half is cut by way of the OLE date: 2459246.0208 with a
    // time-only size becomes 2415019.0208.
    if (!is_half) return sqlite3_result_value(context, value.get());
    day = held_day(ole_date_of(value.real(), size), size);
  }
  if (!day) return refuse_date(context, value);
  sqlite3_result_double(context, *day);
}

}  // namespace

// Writes what read_date can read again, with the era behind the time. Going through ole_date_of
// first cuts the value to the size and to whole milliseconds.
std::string text_of_date(double held_day, int32_t size) {
  GX_TM date{};
  int32_t milliseconds = 0;
  GXS_TmFromOleDate(ole_date_of(held_day, size), &milliseconds, &date);
  char text[80];
  const int counted = date.tm_year + 1900;
  // The year -44 is written as 1 - -44 = 45 with " BC". A time alone shows no year, so it gets no
  // era.
  const bool is_before_christ = counted < 1 && size != GX_SIZE_TIME_ONLY;
  int length = snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d",
                        is_before_christ ? 1 - counted : counted, date.tm_mon + 1, date.tm_mday,
                        date.tm_hour, date.tm_min, date.tm_sec);
  if (milliseconds) {
    // Drops the zeros at the end: 500 becomes ".5". As milliseconds isn't 0 here, the loop stops
    // at a digit before it reaches the point.
    length += snprintf(text + length, sizeof text - length, ".%03d", milliseconds);
    while (text[length - 1] == '0') --length;
  }
  const char* const behind_day =
      std::find(text, text + length, ' ');  // the year 10000 has 5 digits
  // A time begins behind the blank and a day ends before it, so both halves are cut from the same
  // text.
  const char* const begin = size == GX_SIZE_TIME_ONLY ? behind_day + 1 : text;
  const char* const end = size == GX_SIZE_DATE_ONLY ? behind_day : text + length;
  return std::string(begin, end) + (is_before_christ ? " BC" : "");
}

std::string why_no_date(std::string_view text) {
  return "'" + std::string(text) + "' is no date: write '2021-01-31' or '2021-01-31 12:30:00'";
}

namespace {

// "until + 1", where that is 9999-12-31: SQLite's own functions have no such day. Years are the
// same after 400 of them, to the days of the week. What lies still farther is no date to anybody.
constexpr double kDaysOf400Years = 146'097;
// The upper bound makes sure that taking off 400 years once is enough to come back before kEnd.
bool is_behind_end(Cell value) {
  return value.is_number() && value.real() >= kEnd && value.real() < kEnd + kDaysOf400Years;
}
bool may_have_parts(Cell value) {
  return is_behind_end(value) || (value.is_number() && is_known(value.real()));
}

void give_same_day(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (!is_behind_end(value)) return sqlite3_result_value(context, value.get());
  // 10000-01-01 is 5373484.5 and becomes 5227387.5, which is 9600-01-01: the same month, day and
  // weekday, but another year.
  sqlite3_result_double(context, value.real() - kDaysOf400Years);
}

// Texts are read as moments in UTC, numbers taken as they are. Unlike is_known, this lets the 400
// years behind the end through.
std::optional<double> day_with_parts(Cell value) {
  if (value.type() == SQLITE_TEXT) return moment_in(value.bytes());
  return may_have_parts(value) ? std::optional(value.real()) : std::nullopt;
}

void give_julian_day(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (const auto day = day_with_parts(arguments[0])) sqlite3_result_double(context, *day);
}

void give_year(sqlite3_context* context, int, sqlite3_value** arguments) {
  const auto day = day_with_parts(arguments[0]);
  if (!day) return;
  GX_TM date{};
  int32_t milliseconds = 0;
  // Works past 9999 as well, which give_same_day can't offer for a year. For a text the year is
  // that of UTC: "2024-01-01T00:30:00.000+01:00" gives 2023.
  GXS_TmFromOleDate(ole_date_of(*day, 0), &milliseconds, &date);
  sqlite3_result_int(context, date.tm_year + 1900);
}

// Texts, NULL and numbers that can't be dates pass unchanged, so it can be applied to a value
// whose kind isn't known beforehand.
void give_text(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (!may_have_parts(value)) return sqlite3_result_value(context, value.get());
  const std::string text = text_of_date(value.real(), sqlite3_value_int(arguments[1]));
  sqlite3_result_text(context, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
}

// Refuses just the numbers that can't be meant as dates. Texts and NULL pass unread.
void give_certain_date(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.is_number() && !may_be_meant(value.real())) return refuse_date(context, value);
  sqlite3_result_value(context, value.get());
}

// "seen + ?", where PostgreSQL takes '5' for seconds, and "ends - begins > ?".
void give_days(sqlite3_context* context, int, sqlite3_value** arguments) {
  Cell value(arguments[0]);
  const bool takes_digits = sqlite3_value_int(arguments[1]) != 0;
  // Called for its effect: SQLite converts the argument itself to a number if its text looks like
  // one, and the checks below then see 5 in place of '5'.
  if (value.type() == SQLITE_TEXT && takes_digits) sqlite3_value_numeric_type(value.get());
  // The test is the reverse of that in give_certain_date: here a number that may be meant as a
  // date is the mistake.
  if (value.is_null() || (value.is_number() && !may_be_meant(value.real())))
    return sqlite3_result_value(context, value.get());
  const std::string why = "a number of days is wanted, and bound is " +
                          (value.is_number() ? "the date " + short_text_of(value.real())
                                             : "'" + std::string(value.bytes()) + "'");
  sqlite3_result_error(context, why.data(), static_cast<int>(why.size()));
}

// What a column of GX_TIMESTAMP_TZ holds for a date, which has no zone then. It knows no years
// before Christ.
std::optional<std::u16string> moment_of(Cell value) {
  if (value.type() == SQLITE_TEXT) return held_moment(value.bytes());
  if (!value.is_number() || !is_known(value.real())) return std::nullopt;
  const GX_DBTIMESTAMPTZINFO moment{"TtZ", ole_date_of(value.real(), 0), 0, 0};
  // With no moment given back, give_any_moment leaves the number as it is, while give_new_moment
  // and give_utc_moment refuse it.
  if (!GXS_timestamptz_is_valid(&moment)) return std::nullopt;
  WChar text[41];
  GXS_timestamptz_to_ISO8601_date(&moment, text);
  return std::u16string(text);
}

// The lenient form, for values to compare: what is no moment comes back unchanged.
void give_any_moment(sqlite3_context* context, int, sqlite3_value** arguments) {
  const auto moment = moment_of(arguments[0]);
  if (!moment) return sqlite3_result_value(context, arguments[0]);
  sqlite3_result_text16(context, moment->c_str(), -1, SQLITE_TRANSIENT);
}

// The strict form, for values to store: all but NULL must become a moment, or the statement fails.
void give_new_moment(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.is_null()) return;
  const auto moment = moment_of(value);
  if (!moment) return refuse_date(context, value);
  sqlite3_result_text16(context, moment->c_str(), -1, SQLITE_TRANSIENT);
}

void give_utc_moment(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.is_null()) return;
  std::optional<std::u16string> moment = moment_of(value);
  // moment_of has made one form of dates and texts alike, so this second pass has just the zone to
  // change: 12:30+02:00 becomes 10:30+00:00.
  if (moment) moment = held_moment(to_utf8(*moment), kInUtc);
  if (!moment) return refuse_date(context, value);
  sqlite3_result_text16(context, moment->c_str(), -1, SQLITE_TRANSIENT);
}

// Numbers already count as moments in UTC and pass. NULL and texts that can't be read give NULL.
void give_moment(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.is_number()) return sqlite3_result_value(context, value.get());
  const auto moment = value.is_null() ? std::nullopt : moment_in(value.bytes());
  if (moment) sqlite3_result_double(context, *moment);
}

// So many months later, on the last day of one that has no such day. Both are milliseconds.
int64_t months_later(int64_t time, int wanted) {
  using namespace std::chrono;
  // floor, since a plain cast would round a moment before 1970 up to the following day.
  const auto day = floor<days>(sys_time<milliseconds>(milliseconds(time - kMidnightOf1970)));
  year_month_day to = year_month_day{day} + months(wanted);
  // chrono leaves the day alone when it adds months: 2024-01-31 and one month is 2024-02-31, which
  // isn't ok() and becomes 2024-02-29.
  if (!to.ok()) to = to.year() / to.month() / last;
  // Adds whole days to the original time instead of building a new one, so the time of day is
  // kept.
  return time + (sys_days(to) - day) / milliseconds(1);
}

void give_now(sqlite3_context* context, int, sqlite3_value**) {
  // Looked up once, at the first call, and then shared by all connections.
  static sqlite3_vfs* const files = sqlite3_vfs_find(store_files());
  sqlite3_int64 now = 0;
  files->xCurrentTimeInt64(files, &now);
  const std::string text = text_of_date(static_cast<double>(now) / kParts, 0);
  sqlite3_result_text(context, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
}

// "9999-12-31", which stands for what has no end, may be followed by another day: that can be
// compared, and not written.
void give_later(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  std::optional<double> date;
  if (value.is_number() && is_known(value.real())) date = value.real();
  if (value.type() == SQLITE_TEXT) date = moment_in(value.bytes());
  if (!date) return;
  // Ten thousand years either way. It is checked before the cast to int, and keeps the years
  // within what chrono's year can hold.
  constexpr int64_t kMostMonths = 120'000;
  const int64_t months = sqlite3_value_int64(arguments[1]);
  const double time = sqlite3_value_double(arguments[2]);
  if (std::abs(months) > kMostMonths || std::fabs(time) > kEnd * kParts) return;
  // Months go first, then the milliseconds of the third argument. The order matters: 2024-01-30
  // plus a month and a day is 2024-03-01, but with the day first it would be 2024-02-29.
  const int64_t moved = months_later(std::llround(*date * kParts), static_cast<int>(months));
  sqlite3_result_double(context, (static_cast<double>(moved) + std::round(time)) / kParts);
}

// Years have four digits in these texts: what lies beyond is less than all of them, or greater.
void give_day(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell moment(arguments[0]);
  if (!moment.is_number()) return;
  GX_TM date{};
  int32_t milliseconds = 0;
  // The second argument is in days and may be a fraction, so it can move the moment into another
  // day before the time is dropped.
  GXS_TmFromOleDate(ole_of(moment.real() + sqlite3_value_double(arguments[1])), &milliseconds,
                    &date);
  const int year = date.tm_year + 1900;
  char text[40] = "";
  if (year > 9999) {
    // The colon follows "9" in ASCII, so it sorts behind every text that begins with a digit.
    snprintf(text, sizeof text, ":");
  } else if (year >= 0) {
    snprintf(text, sizeof text, "%04d-%02d-%02d", year, date.tm_mon + 1, date.tm_mday);
  }
  sqlite3_result_text(context, text, -1, SQLITE_TRANSIENT);
}

// Texts that are no moments come last, in the order of their bytes.
int compare_moments(std::string_view a, std::string_view b) {
  const auto first = moment_in(a), second = moment_in(b);
  // Compares the moments and not their spelling: 12:00+01:00 and 11:00+00:00 are equal to this
  // collation, and so to "=", DISTINCT and unique indexes that use it.
  if (first && second) return (*first > *second) - (*first < *second);
  if (first || second) return first ? -1 : 1;
  const int order = a.compare(b);
  return (order > 0) - (order < 0);
}

int compare_held_moments(void*, int a_bytes, const void* a, int b_bytes, const void* b) {
  // SQLite passes lengths, and the bytes need not end with a zero.
  const std::string_view first(static_cast<const char*>(a), static_cast<size_t>(a_bytes)),
      second(static_cast<const char*>(b), static_cast<size_t>(b_bytes));
  try {
    return compare_moments(first, second);
  } catch (const std::bad_alloc&) {  // must not pass through SQLite
    return first.compare(second);
  }
}

}  // namespace

std::string short_text_of(double held_day) {
  constexpr double kMidnight = 0.5;
  // Julian days change at noon, so midnight is the half: 2459245.5 is written "2021-01-31", while
  // 2459246.0208 keeps its time.
  const bool is_day = held_day - std::floor(held_day) == kMidnight;
  return text_of_date(held_day, is_day ? GX_SIZE_DATE_ONLY : 0);
}

// Writes a day as an SQL expression: 2459245.5 becomes julianday('2021-01-31'). Days before
// kFirstYear are written as plain numbers.
std::string julian_day_in_sql(double held_day) {
  constexpr double kFirstYear = 1721059.5;  // 0, which has four digits
  return held_day < kFirstYear ? digits_of(held_day)
                               : "julianday('" + short_text_of(held_day) + "')";
}

void add_date_functions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  // The number behind each name is the count of arguments. The functions read their arguments
  // without checking that count, so it must be no less than what they use; SQLite rejects calls
  // with another one.
  add_function<give_date>(database, "kob_date", 2, kFlags);
  add_function<give_new_date>(database, "kob_new_date", 2, kFlags);
  add_function<give_certain_date>(database, "kob_certain_date", 1, kFlags);
  add_function<give_text>(database, "kob_date_text", 2, kFlags);
  add_function<give_same_day>(database, "kob_same_day", 1, kFlags);
  add_function<give_julian_day>(database, "kob_julian_day", 1, kFlags);
  add_function<give_year>(database, "kob_year", 1, kFlags);
  add_function<give_new_moment>(database, "kob_new_moment", 1, kFlags);
  add_function<give_utc_moment>(database, "kob_utc_moment", 1, kFlags);
  add_function<give_any_moment>(database, "kob_any_moment", 1, kFlags);
  add_function<give_moment>(database, "kob_utc", 1, kFlags);
  add_function<give_day>(database, "kob_day", 2, kFlags);
  add_function<give_now>(database, "kob_now", 0, kFlags);
  add_function<give_later>(database, "kob_later", 3, kFlags);
  add_function<give_days>(database, "kob_days", 2, kFlags);
  // Indexes that use this collation are stored in its order. If compare_moments changes, they have
  // to be rebuilt with REINDEX.
  sqlite3_create_collation(database, "kob_moments", SQLITE_UTF8, nullptr, compare_held_moments);
}

}  // namespace kob::store
