// Conversions between the forms in which dates travel: the parts of GX_TM, OLE dates (days since
// 1899-12-30), Julian days (which change at noon) and ISO 8601 texts.
#ifndef KOB_BASE_SYSTEM_DATE_H_
#define KOB_BASE_SYSTEM_DATE_H_

#include "kob/date.h"

GX_API void GXS_OleDateFromTm(const GX_TM* date, int32_t milliseconds, double* ole_date);
GX_API void GXS_TmFromOleDate(double ole_date, int32_t* milliseconds, GX_TM* date);
// The date as strftime writes it, in the "C" locale; a date out of range always as 2024-01-31
// 23:59:59. Returns the length, or 0 for the latter.
GX_API int32_t GXS_StrFromOleDate(double ole_date, int32_t size, const char* format, char* text,
                                  int32_t* milliseconds);
// Weekday, day of the year and the daylight flag don't count.
GX_API int32_t GXS_TmEqual(const GX_TM* a, int32_t a_milliseconds, const GX_TM* b,
                           int32_t b_milliseconds);
GX_API int32_t GXS_tm_is_valid(const GX_TM* date);
GX_API int32_t GXS_timestamptz_is_valid(const GX_DBTIMESTAMPTZINFO* timestamp);
// 0 for a live record; the question is the other way round than in the function above.
GX_API int32_t GXS_timestamptz_info_ok(const GX_DBTIMESTAMPTZINFO* timestamp);

// From 0100-01-01 to 9999-12-31, else GXE_INVALID_DATE.
GX_API int32_t GXS_julian_day_to_kob_date(double julian_day, int32_t* milliseconds, GX_TM* date);
GX_API void GXS_kob_date_to_julian_day(const GX_TM* date, int32_t milliseconds, double* julian_day);

// Months count from 1.
GX_API int32_t GXS_get_day_of_week(int32_t month, int32_t day, int32_t year);
GX_API int32_t GXS_get_day_of_year(int32_t month, int32_t day, int32_t year);

// ISO 8601. A text that is no date gives GXE_INVALID_DATE. The written texts have at most 40 units.
GX_API int32_t GXS_ISO8601_date_to_timestamptz(const WChar* text, GX_DBTIMESTAMPTZINFO* timestamp);
GX_API int32_t GXS_timestamptz_to_ISO8601_date(const GX_DBTIMESTAMPTZINFO* timestamp, WChar* text);
GX_API void GXS_timestamptz_to_UTC(const GX_DBTIMESTAMPTZINFO* timestamp, double* ole_date);
GX_API int32_t GXS_ISO8601_date_to_kob_date(const WChar* text, GX_TM* date, int32_t* milliseconds);
GX_API int32_t GXS_ISO8601_time_to_kob_date(const WChar* text, GX_TM* date, int32_t* milliseconds);
GX_API int32_t GXS_kob_date_to_ISO8601_date(const GX_TM* date, int32_t milliseconds,
                                            int32_t date_only, WChar* text);
// The current time.
GX_API int32_t GXS_get_ISO8601_time_string(int32_t utc, int32_t plus_form, char* text);

// The parts of a time in seconds since 1970, in UTC or local time; the day of the year counts from
// 1, as in every GX_TM and unlike in the C library. For one that has no date the current time is
// taken and -1 returned.
GX_API int32_t GXS_gmtime(const int64_t* seconds, GX_TM* date);
GX_API int32_t GXS_localtime(const int64_t* seconds, GX_TM* date);

#endif  // KOB_BASE_SYSTEM_DATE_H_
