/*
 * Dates and times. All calendar arithmetic is Gregorian, for early dates too.
 */
#ifndef KOB_DATE_H
#define KOB_DATE_H

#include "kob/types.h"

/*
 * A date and time of day in its parts. Not the C library's struct tm: all fields have 32 bits, and
 * the day of the year counts from 1. Milliseconds travel beside it.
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
 * A point in time with the offset of its time zone. The timestamp counts days since 1899-12-30; for
 * negative ones the time of day counts away from zero: -1.25 is 1899-12-29 06:00. The hours carry
 * the sign of the offset, and the minutes do when the hours are 0.
 */
typedef struct GX_DBTIMESTAMPTZINFO {
  char tag[4]; /* "TtZ" */
  double timestamp;
  int16_t offset_hours;
  int16_t offset_minutes;
} GX_DBTIMESTAMPTZINFO;
GX_RECORD_SIZE(GX_DBTIMESTAMPTZINFO, 24);

#endif
