#include "base/system/date.h"

#include <algorithm>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "base/system/record_tags.h"
#include "base/system/wide_string.h"

namespace {

using kob::TextView;

constexpr int64_t kDayMs = 86400000;
// Days from 1970-01-01 back to the first day of OLE dates, and on to that of Julian days at
// midnight.
constexpr int64_t kOleEpoch = -25569;
constexpr int64_t kJulianEpoch = -2440588;
// No calendar year of 32 bits lies beyond; foreign doubles are cut here before they become
// integers.
constexpr double kMaxDays = 1e9;

constexpr int32_t kMonthDays[] = {31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
constexpr int32_t kDaysBefore[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};

int64_t floor_div(int64_t a, int64_t b) {
  return a / b - (a % b < 0);
}
int64_t floor_mod(int64_t a, int64_t b) {
  return a - floor_div(a, b) * b;
}

bool is_leap(int64_t year) {
  return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

// Days since 1970-01-01. The year is taken to begin in March, so that the leap day is its last;
// then the days of each 400 years, and the days before each month, follow one rule.
int64_t days_from_civil(int64_t year, int64_t month, int64_t day) {
  year += floor_div(month - 1, 12);
  month = floor_mod(month - 1, 12) + 1;
  year -= month <= 2;
  const int64_t era = floor_div(year, 400);
  const int64_t year_of_era = year - era * 400;
  const int64_t day_of_year = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day - 1;
  return era * 146097 + year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year -
         719468;
}

GX_TM civil_from_ms(int64_t ms, int32_t* milliseconds) {
  const int64_t days = floor_div(ms, kDayMs);
  const int64_t time = ms - days * kDayMs;
  const int64_t shifted = days + 719468;
  const int64_t era = floor_div(shifted, 146097);
  const int64_t day_of_era = shifted - era * 146097;
  const int64_t year_of_era =
      (day_of_era - day_of_era / 1460 + day_of_era / 36524 - day_of_era / 146096) / 365;
  const int64_t day_of_year =
      day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
  const int64_t month_from_march = (5 * day_of_year + 2) / 153;

  GX_TM date{};
  date.tm_mday = static_cast<int32_t>(day_of_year - (153 * month_from_march + 2) / 5 + 1);
  const int64_t month = month_from_march + (month_from_march < 10 ? 3 : -9);
  const int64_t year = year_of_era + era * 400 + (month <= 2);
  date.tm_mon = static_cast<int32_t>(month - 1);
  date.tm_year = static_cast<int32_t>(year - 1900);
  date.tm_wday = static_cast<int32_t>(floor_mod(days + 4, 7));
  date.tm_yday = static_cast<int32_t>(days - days_from_civil(year, 1, 1) + 1);
  date.tm_hour = static_cast<int32_t>(time / 3600000);
  date.tm_min = static_cast<int32_t>(time / 60000 % 60);
  date.tm_sec = static_cast<int32_t>(time / 1000 % 60);
  date.tm_isdst = -1;
  *milliseconds = static_cast<int32_t>(time % 1000);
  return date;
}

int64_t time_of_day_ms(const GX_TM& date, int32_t milliseconds) {
  return ((date.tm_hour * int64_t{60} + date.tm_min) * 60 + date.tm_sec) * 1000 + milliseconds;
}

int64_t days_of(const GX_TM& date) {
  return days_from_civil(int64_t{date.tm_year} + 1900, int64_t{date.tm_mon} + 1, date.tm_mday);
}

int64_t ms_from_ole(double ole_date) {
  const double date = std::isnan(ole_date) ? 0 : std::clamp(ole_date, -kMaxDays, kMaxDays);
  const double day = std::trunc(date), time = std::fabs(date - day) * kDayMs;
  // Rounded once: seconds and milliseconds come from the same number.
  int64_t ms = std::llround(time);
  // Behind the last moment of a time alone, or of 9999, there is no next day. Many tables have that
  // moment, with its microseconds, for what has no end.
  constexpr double kLastDay = 2958465, kUnsure = 0.0008;
  if (ms == kDayMs && kDayMs - time > kUnsure && (day == 0 || day == kLastDay)) --ms;
  return (static_cast<int64_t>(day) + kOleEpoch) * kDayMs + ms;
}

// The days and the time of day apart: together, years of 32 bits have more milliseconds than an
// integer holds.
double ole_from(int64_t days, int64_t ms) {
  const int64_t day = days + floor_div(ms, kDayMs) - kOleEpoch;
  const double time = static_cast<double>(floor_mod(ms, kDayMs)) / kDayMs;
  return day < 0 ? day - time : day + time;
}

double offset_sign(const GX_DBTIMESTAMPTZINFO& t) {
  return t.offset_hours < 0 ? -1 : 1;
}

bool parts_in_range(const GX_TM& d) {
  auto in = [](int32_t value, int32_t low, int32_t high) { return value >= low && value <= high; };
  return in(d.tm_sec, 0, 61) && in(d.tm_min, 0, 59) && in(d.tm_hour, 0, 23) &&
         in(d.tm_mday, 1, 31) && in(d.tm_mon, 0, 11) && in(d.tm_wday, 0, 6) &&
         in(d.tm_yday, 0, 366);
}

// Walks over a date text.
class Scanner {
 public:
  explicit Scanner(TextView text) : rest_(text) {}

  // A number of one to `digits` digits.
  bool number(int digits, int32_t* value) {
    int32_t result = 0;
    int count = 0;
    for (; count < digits && !rest_.empty() && rest_[0] >= u'0' && rest_[0] <= u'9'; ++count) {
      result = result * 10 + (rest_[0] - u'0');
      rest_.remove_prefix(1);
    }
    if (count) *value = result;
    return count > 0;
  }

  // Digits behind the point: any number of them, the first three count.
  bool milliseconds(int32_t* value) {
    int32_t result = 0, weight = 100;
    bool any = false;
    while (!rest_.empty() && rest_[0] >= u'0' && rest_[0] <= u'9') {
      result += (rest_[0] - u'0') * weight;
      weight /= 10;
      any = true;
      rest_.remove_prefix(1);
    }
    if (any) *value = result;
    return any;
  }

  bool take(TextView one_of) {
    if (rest_.empty() || one_of.find(rest_[0]) == TextView::npos) return false;
    rest_.remove_prefix(1);
    return true;
  }
  WChar peek() const { return rest_.empty() ? u'\0' : rest_[0]; }
  bool at_end() const { return rest_.empty(); }

 private:
  TextView rest_;
};

bool time_in_range(int32_t hour, int32_t minute, int32_t second) {
  return hour <= 23 && minute <= 59 && second <= 60;
}

// "Z", "+05:30", "+0530", "-05" or nothing, and then the end of the text.
bool scan_offset(Scanner& scanner, GX_DBTIMESTAMPTZINFO* timestamp) {
  timestamp->offset_hours = timestamp->offset_minutes = 0;
  if (scanner.at_end()) return true;
  if (scanner.take(u"Zz")) return scanner.at_end();
  const bool west = scanner.peek() == u'-';
  int32_t hours = 0, minutes = 0;
  if (!scanner.take(u"+-") || !scanner.number(2, &hours)) return false;
  if (scanner.take(u":") || !scanner.at_end()) {
    if (!scanner.number(2, &minutes)) return false;
  }
  if (!scanner.at_end() || hours > 23 || minutes > 59) return false;
  timestamp->offset_hours = static_cast<int16_t>(west ? -hours : hours);
  timestamp->offset_minutes = static_cast<int16_t>(west && hours == 0 ? -minutes : minutes);
  return true;
}

struct tm to_c_tm(const GX_TM& date) {
  struct tm c {};
  c.tm_sec = date.tm_sec, c.tm_min = date.tm_min, c.tm_hour = date.tm_hour;
  c.tm_mday = date.tm_mday, c.tm_mon = date.tm_mon, c.tm_year = date.tm_year;
  c.tm_wday = date.tm_wday, c.tm_yday = date.tm_yday - 1, c.tm_isdst = date.tm_isdst;
  return c;
}

GX_TM from_c_tm(const struct tm& c) {
  return {c.tm_sec,  c.tm_min,  c.tm_hour,     c.tm_mday, c.tm_mon,
          c.tm_year, c.tm_wday, c.tm_yday + 1, c.tm_isdst};
}

template <class Convert>
int32_t parts_of(const int64_t* seconds, GX_TM* date, Convert&& convert) {
  struct tm c {};
  const time_t wanted = *seconds;
  if (convert(&wanted, &c)) {
    *date = from_c_tm(c);
    return 0;
  }
  const time_t now = std::time(nullptr);
  if (convert(&now, &c)) *date = from_c_tm(c);
  return -1;
}

}  // namespace

void GXS_OleDateFromTm(const GX_TM* date, int32_t milliseconds, double* ole_date) {
  *ole_date = ole_from(days_of(*date), time_of_day_ms(*date, milliseconds));
}

void GXS_TmFromOleDate(double ole_date, int32_t* milliseconds, GX_TM* date) {
  *date = civil_from_ms(ms_from_ole(ole_date), milliseconds);
}

int32_t GXS_StrFromOleDate(double ole_date, int32_t size, const char* format, char* text,
                           int32_t* milliseconds) {
  static const locale_t kC = newlocale(LC_ALL_MASK, "C", nullptr);
  GX_TM date;
  GXS_TmFromOleDate(ole_date, milliseconds, &date);
  if (GXS_tm_is_valid(&date)) {
    const struct tm c = to_c_tm(date);
    return static_cast<int32_t>(strftime_l(text, std::max(size, 0), format, &c, kC));
  }
  std::snprintf(text, std::max(size, 0), "%4d-%02d-%02d %02d:%02d:%02d", date.tm_year + 1900,
                date.tm_mon + 1, date.tm_mday, date.tm_hour, date.tm_min, date.tm_sec);
  return 0;
}

int32_t GXS_TmEqual(const GX_TM* a, int32_t a_milliseconds, const GX_TM* b,
                    int32_t b_milliseconds) {
  return a_milliseconds == b_milliseconds && a->tm_sec == b->tm_sec && a->tm_min == b->tm_min &&
         a->tm_hour == b->tm_hour && a->tm_mday == b->tm_mday && a->tm_mon == b->tm_mon &&
         a->tm_year == b->tm_year;
}

int32_t GXS_tm_is_valid(const GX_TM* date) {
  return parts_in_range(*date) && date->tm_year >= -1;
}

int32_t GXS_timestamptz_info_ok(const GX_DBTIMESTAMPTZINFO* timestamp) {
  return kob::record::check(timestamp);
}

int32_t GXS_timestamptz_is_valid(const GX_DBTIMESTAMPTZINFO* timestamp) {
  if (GXS_timestamptz_info_ok(timestamp) != GXE_SUCCESS) return 0;
  if (std::abs(timestamp->offset_hours) > 23 || std::abs(timestamp->offset_minutes) > 59) return 0;
  if (!(std::fabs(timestamp->timestamp) < kMaxDays)) return 0;
  GX_TM date;
  int32_t milliseconds;
  GXS_TmFromOleDate(timestamp->timestamp, &milliseconds, &date);
  // Databases get it as a text, in which a year has four digits.
  const int32_t year = date.tm_year + 1900;
  return parts_in_range(date) && year >= 0 && year <= 9999;
}

int32_t GXS_julian_day_to_kob_date(double julian_day, int32_t* milliseconds, GX_TM* date) {
  if (!(julian_day >= 1757584.5 && julian_day <= 5373484.5)) return GXE_INVALID_DATE;
  const int64_t ms = static_cast<int64_t>(julian_day * kDayMs + 0.5) + kDayMs / 2;
  *date = civil_from_ms(ms + kJulianEpoch * kDayMs, milliseconds);
  return GXE_SUCCESS;
}

void GXS_kob_date_to_julian_day(const GX_TM* date, int32_t milliseconds, double* julian_day) {
  *julian_day = static_cast<double>(days_of(*date) - kJulianEpoch) - 0.5 +
                static_cast<double>(time_of_day_ms(*date, milliseconds)) / kDayMs;
}

int32_t GXS_get_day_of_week(int32_t month, int32_t day, int32_t year) {
  return static_cast<int32_t>(floor_mod(days_from_civil(year, month, day) + 4, 7));
}

int32_t GXS_get_day_of_year(int32_t month, int32_t day, int32_t year) {
  return kDaysBefore[std::clamp(month, 1, 12) - 1] + day + (month > 2 && is_leap(year));
}

int32_t GXS_ISO8601_date_to_timestamptz(const WChar* text, GX_DBTIMESTAMPTZINFO* timestamp) {
  Scanner s(kob::view(text));
  GX_TM date{};
  int32_t year, month, milliseconds;
  GX_DBTIMESTAMPTZINFO result{};
  if (!(s.number(4, &year) && s.take(u"-") && s.number(2, &month) && s.take(u"-") &&
        s.number(2, &date.tm_mday) && s.take(u"T ") && s.number(2, &date.tm_hour) && s.take(u":") &&
        s.number(2, &date.tm_min) && s.take(u":") && s.number(2, &date.tm_sec) && s.take(u".") &&
        s.milliseconds(&milliseconds) && scan_offset(s, &result))) {
    return GXE_INVALID_DATE;
  }
  // February may always have 29 days; in a common year the last one becomes the first of March.
  if (month < 1 || month > 12 || date.tm_mday < 1 || date.tm_mday > kMonthDays[month - 1] ||
      !time_in_range(date.tm_hour, date.tm_min, date.tm_sec) ||
      (date.tm_sec == 60 && milliseconds != 0)) {
    return GXE_INVALID_DATE;
  }
  date.tm_year = year - 1900;
  date.tm_mon = month - 1;
  GXS_OleDateFromTm(&date, milliseconds, &result.timestamp);
  kob::record::set_tag(&result);
  *timestamp = result;
  return GXE_SUCCESS;
}

// All four digits of the year: databases take 24 for 2024.
int32_t GXS_timestamptz_to_ISO8601_date(const GX_DBTIMESTAMPTZINFO* timestamp, WChar* text) {
  GX_TM date;
  int32_t milliseconds;
  GXS_TmFromOleDate(timestamp->timestamp, &milliseconds, &date);
  const bool west = timestamp->offset_hours < 0 ||
                    (timestamp->offset_hours == 0 && timestamp->offset_minutes < 0);
  return GXS_wsprintf(text, "%04d-%02d-%02dT%02d:%02d:%02d.%03d%c%02d:%02d", date.tm_year + 1900,
                      date.tm_mon + 1, date.tm_mday, date.tm_hour, date.tm_min, date.tm_sec,
                      milliseconds, west ? '-' : '+', std::abs(timestamp->offset_hours),
                      std::abs(timestamp->offset_minutes));
}

void GXS_timestamptz_to_UTC(const GX_DBTIMESTAMPTZINFO* timestamp, double* ole_date) {
  const double minutes =
      timestamp->offset_hours * 60 + offset_sign(*timestamp) * timestamp->offset_minutes;
  *ole_date =
      ole_from(0, ms_from_ole(timestamp->timestamp) - static_cast<int64_t>(minutes) * 60000);
}

int32_t GXS_ISO8601_date_to_kob_date(const WChar* text, GX_TM* date, int32_t* milliseconds) {
  *date = {};
  *milliseconds = 0;
  Scanner s(kob::view(text));
  int32_t year, month = 1, day = 1, hour = 0, minute = 0, second = 0;
  if (!s.number(4, &year) || !s.take(u"-") || !s.number(2, &month)) return GXE_INVALID_DATE;
  if (s.take(u"-") && s.number(2, &day) && !s.at_end()) {
    if (!s.take(u"T ")) return GXE_INVALID_DATE;
    if (s.number(2, &hour)) {
      // An hour without minutes is no time.
      if (!s.take(u":") || !s.number(2, &minute)) return GXE_INVALID_DATE;
      if (s.take(u":") && s.number(2, &second) && s.take(u".,") && !s.milliseconds(milliseconds)) {
        return GXE_INVALID_DATE;
      }
    }
  }
  if (month < 1 || month > 12 || day < 1 || day > 31 || !time_in_range(hour, minute, second)) {
    *milliseconds = 0;
    return GXE_INVALID_DATE;
  }
  *date = {second,
           minute,
           hour,
           day,
           month - 1,
           year - 1900,
           GXS_get_day_of_week(month, day, year),
           GXS_get_day_of_year(month, day, year),
           -1};
  return GXE_SUCCESS;
}

int32_t GXS_ISO8601_time_to_kob_date(const WChar* text, GX_TM* date, int32_t* milliseconds) {
  *date = {};
  *milliseconds = 0;
  Scanner s(kob::view(text));
  int32_t hour, minute, second = 0, ms = 0;
  if (!s.number(2, &hour) || !s.take(u":") || !s.number(2, &minute)) return GXE_INVALID_DATE;
  if (s.take(u":") && s.number(2, &second) && s.take(u".,") && !s.milliseconds(&ms)) {
    return GXE_INVALID_DATE;
  }
  if (!time_in_range(hour, minute, second)) return GXE_INVALID_DATE;
  date->tm_hour = hour;
  date->tm_min = minute;
  date->tm_sec = second;
  *milliseconds = ms;
  return GXE_SUCCESS;
}

int32_t GXS_kob_date_to_ISO8601_date(const GX_TM* date, int32_t milliseconds, int32_t date_only,
                                     WChar* text) {
  const char* pattern = date_only           ? "%4d-%02d-%02d"
                        : milliseconds != 0 ? "%4d-%02d-%02dT%02d:%02d:%02d.%03dZ"
                                            : "%4d-%02d-%02dT%02d:%02d:%02d.0Z";
  return GXS_wsprintf(text, pattern, date->tm_year + 1900, date->tm_mon + 1, date->tm_mday,
                      date->tm_hour, date->tm_min, date->tm_sec, milliseconds);
}

int32_t GXS_get_ISO8601_time_string(int32_t utc, int32_t plus_form, char* text) {
  const time_t now = std::time(nullptr);
  struct tm c {};
  utc ? gmtime_r(&now, &c) : localtime_r(&now, &c);
  int length = std::sprintf(text, "%4.4d-%2.2d-%2.2dT%2.2d:%2.2d:%2.2d", c.tm_year + 1900,
                            c.tm_mon + 1, c.tm_mday, c.tm_hour, c.tm_min, c.tm_sec);
  if (utc) {
    length += std::sprintf(text + length, "%s", plus_form ? "+00.00" : "Z");
  } else {
    const int offset = static_cast<int>(c.tm_gmtoff);
    length +=
        std::sprintf(text + length, "%+2.2d:%2.2d", offset / 3600, std::abs(offset) % 3600 / 60);
  }
  return length;
}

int32_t GXS_gmtime(const int64_t* seconds, GX_TM* date) {
  return parts_of(seconds, date, gmtime_r);
}

int32_t GXS_localtime(const int64_t* seconds, GX_TM* date) {
  return parts_of(seconds, date, localtime_r);
}
