/*
 * Dates and times. All calendar arithmetic is Gregorian, for early dates too.
 */
#ifndef KOB_DATE_H
#define KOB_DATE_H

#include "kob/types.h"

/*
 * A date and time of day in its parts. Not the C library's struct tm: all fields have 32 bits, and
 * the day of the year counts from 1. Milliseconds travel beside it. A day that its month does not
 * have is carried over: 30 February is stored as 1 or 2 March.
 */
typedef struct GX_TM {
  int32_t tm_sec;   /* 0 to 60 */
  int32_t tm_min;   /* 0 to 59 */
  int32_t tm_hour;  /* 0 to 23 */
  int32_t tm_mday;  /* 1 to 31 */
  int32_t tm_mon;   /* 0 to 11 */
  int32_t tm_year;  /* less 1900 */
  int32_t tm_wday;  /* 0 to 6, Sunday 0 */
  int32_t tm_yday;  /* 1 to 366 */
  int32_t tm_isdst; /* -1: not known */
} GX_TM;
GX_RECORD_SIZE(GX_TM, 36);

/*
 * A point in time with the offset of its time zone. The timestamp is what clocks show there, and
 * counts days since 1899-12-30; for negative ones the time of day counts away from zero: -1.25 is
 * 1899-12-29 06:00. The hours carry the sign of the offset, and the minutes do when the hours are
 * 0.
 */
typedef struct GX_DBTIMESTAMPTZINFO {
  char tag[4]; /* "TtZ" */
  double timestamp;
  int16_t offset_hours;
  int16_t offset_minutes;
} GX_DBTIMESTAMPTZINFO;
GX_RECORD_SIZE(GX_DBTIMESTAMPTZINFO, 24);

/* Values are stored unchecked; a stream refuses them when they are no point in time. */
GX_API int32_t GX_timestamptzinfo_create(GX_DBTIMESTAMPTZINFO** db_tstzinfo);
GX_API void GX_timestamptzinfo_free(GX_DBTIMESTAMPTZINFO* db_tstzinfo);
GX_API int32_t GX_timestamptzinfo_get_timestamp(const GX_DBTIMESTAMPTZINFO* db_tstzinfo,
                                                double* timestamp);
GX_API int32_t GX_timestamptzinfo_set_timestamp(GX_DBTIMESTAMPTZINFO* db_tstzinfo,
                                                double timestamp);
/* -5 and 30 is five and a half hours behind UTC; so is -5 and -30. */
GX_API int32_t GX_timestamptzinfo_get_tz_offset(const GX_DBTIMESTAMPTZINFO* db_tstzinfo,
                                                int16_t* hours, int16_t* minutes);
GX_API int32_t GX_timestamptzinfo_set_tz_offset(GX_DBTIMESTAMPTZINFO* db_tstzinfo, int16_t hours,
                                                int16_t minutes);

#endif
