#include "base/system/date.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "base/system/text.h"

namespace {

using kob::Text;

Text iso(const GX_TM& date, int32_t ms) {
  WChar text[40];
  GXS_kob_date_to_ISO8601_date(&date, ms, 0, text);
  return text;
}

TEST(Date, OleDatesOnBothSidesOfZero) {
  const struct {
    double ole;
    const WChar* text;
    int32_t weekday, day_of_year;
  } cases[] = {
      {0.0, u"1899-12-30T00:00:00.0Z", 6, 364},
      {2.5, u"1900-01-01T12:00:00.0Z", 1, 1},
      {-1.25, u"1899-12-29T06:00:00.0Z", 5, 363},
      {60.0, u"1900-02-28T00:00:00.0Z", 3, 59},
      {61.0, u"1900-03-01T00:00:00.0Z", 4, 60},
      {36526.0, u"2000-01-01T00:00:00.0Z", 6, 1},
      {2958465.0, u"9999-12-31T00:00:00.0Z", 5, 365},
      {-657434.0, u" 100-01-01T00:00:00.0Z", 5, 1},
      {45000 + 43200.9996 / 86400, u"2023-03-15T12:00:01.0Z", 3, 74},  // rounded once, not cut
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.ole);
    GX_TM date;
    int32_t ms;
    GXS_TmFromOleDate(c.ole, &ms, &date);
    EXPECT_EQ(iso(date, ms), c.text);
    EXPECT_EQ(date.tm_wday, c.weekday);
    EXPECT_EQ(date.tm_yday, c.day_of_year);
    double back;
    GXS_OleDateFromTm(&date, ms, &back);
    EXPECT_NEAR(back, c.ole, 1e-8);
  }
}

// Databases have them with microseconds.
TEST(Date, NoDayIsBehindTheLastMomentOf9999OrOfATime) {
  for (const auto& [ole, text] :
       {std::pair(std::nextafter(2958466.0, 0), u"9999-12-31T23:59:59.999Z"),
        std::pair(1 - 1e-6 / 86400, u"1899-12-30T23:59:59.999Z"),
        std::pair(1.0, u"1899-12-31T00:00:00.0Z")}) {
    GX_TM date;
    int32_t ms;
    GXS_TmFromOleDate(ole, &ms, &date);
    EXPECT_EQ(iso(date, ms), text);
  }
}

TEST(Date, EveryDayComesBackThroughOleAndJulianDays) {
  for (double day = 1757584.5; day <= 5373484.5; day += 1) {
    GX_TM date;
    int32_t ms;
    ASSERT_EQ(GXS_julian_day_to_kob_date(day, &ms, &date), 0);
    double julian, ole;
    GXS_kob_date_to_julian_day(&date, ms, &julian);
    GXS_OleDateFromTm(&date, ms, &ole);
    ASSERT_EQ(julian, day);
    ASSERT_EQ(ole, day - 2415018.5);
    ASSERT_EQ(date.tm_yday,
              GXS_get_day_of_year(date.tm_mon + 1, date.tm_mday, date.tm_year + 1900));
  }
  GX_TM date;
  int32_t ms;
  EXPECT_EQ(GXS_julian_day_to_kob_date(1757584.4, &ms, &date), GXE_INVALID_DATE);
  EXPECT_EQ(GXS_julian_day_to_kob_date(std::nan(""), &ms, &date), GXE_INVALID_DATE);
}

TEST(Date, AnyDoubleIsADate) {
  for (double value : {std::nan(""), std::numeric_limits<double>::infinity(), -1e300, 1e18}) {
    GX_TM date;
    int32_t ms;
    GXS_TmFromOleDate(value, &ms, &date);
    EXPECT_GE(date.tm_mon, 0);
  }
}

TEST(Date, AYearFarAwayIsNoneOfOurs) {
  GX_TM date{};
  date.tm_mday = 1;
  double ole = 0;
  for (int32_t year : {300'000'000, std::numeric_limits<int32_t>::max()}) {
    date.tm_year = year;
    GXS_OleDateFromTm(&date, 0, &ole);
    EXPECT_NEAR(ole, year * 365.2425, 1000);
  }
}

TEST(Date, TimestampTexts) {
  const struct {
    const WChar *text, *back;  // null: refused
  } cases[] = {
      {u"2024-03-05T07:08:09.5Z", u"2024-03-05T07:08:09.500+00:00"},
      {u"2024-03-05 07:08:09.123", u"2024-03-05T07:08:09.123+00:00"},
      {u"2024-03-05T07:08:09.5+05:30", u"2024-03-05T07:08:09.500+05:30"},
      {u"2024-03-05T07:08:09.123456Z", u"2024-03-05T07:08:09.123+00:00"},
      {u"2024-03-05T07:08:09.010-0530", u"2024-03-05T07:08:09.010-05:30"},
      {u"2024-03-05T07:08:09.010-00:05", u"2024-03-05T07:08:09.010-00:05"},
      {u"2023-02-29T00:00:00.000Z", u"2023-03-01T00:00:00.000+00:00"},
      {u"24-07-12T00:00:00.000Z", u"0024-07-12T00:00:00.000+00:00"},
      {u"2024-02-30T00:00:00.000Z", nullptr},
      {u"2024-00-01T00:00:00.000Z", nullptr},
      {u"2024-13-01T00:00:00.000Z", nullptr},
      {u"2024-03-05T07:08:60.001Z", nullptr},
      {u"2024-03-05T07:08:09Z", nullptr},
      {u"2024-03-05T07:08:09.1+24:00", nullptr},
      {u"2024-03-05T07:08:09.1Zx", nullptr},
      {u"2024-03-05x07:08:09.1Z", nullptr},
      {u"", nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(kob::narrow(c.text).value());
    GX_DBTIMESTAMPTZINFO timestamp{};
    EXPECT_EQ(GXS_ISO8601_date_to_timestamptz(c.text, &timestamp), c.back ? 0 : GXE_INVALID_DATE);
    EXPECT_EQ(GXS_timestamptz_is_valid(&timestamp), c.back != nullptr);
    if (!c.back) continue;
    WChar back[40];
    GXS_timestamptz_to_ISO8601_date(&timestamp, back);
    EXPECT_EQ(Text(back), c.back);
  }
}

TEST(Date, OffsetsShiftAcrossMidnightBeforeTheFirstDayToo) {
  const GX_DBTIMESTAMPTZINFO cases[] = {
      {"TtZ", 10.0, 1, 0}, {"TtZ", -1.0, 1, 0}, {"TtZ", 10.0, -5, 30}, {"TtZ", 10.0, 0, -30}};
  const WChar* expected[] = {u"1900-01-08T23:00:00.0Z", u"1899-12-28T23:00:00.0Z",
                             u"1900-01-09T05:30:00.0Z", u"1900-01-09T00:30:00.0Z"};
  for (size_t i = 0; i < std::size(cases); ++i) {
    double utc;
    GXS_timestamptz_to_UTC(&cases[i], &utc);
    GX_TM date;
    int32_t ms;
    GXS_TmFromOleDate(utc, &ms, &date);
    EXPECT_EQ(iso(date, ms), expected[i]);
  }
}

TEST(Date, DateAndTimeTexts) {
  const struct {
    const WChar *text, *back;
    bool time_only;
  } cases[] = {
      {u"2024-03", u"2024-03-01T00:00:00.0Z", false},
      {u"2024-03-05", u"2024-03-05T00:00:00.0Z", false},
      {u"2024-03-05T07:08", u"2024-03-05T07:08:00.0Z", false},
      {u"2024-03-05 07:08:09,25Z", u"2024-03-05T07:08:09.250Z", false},
      {u"2024-03-05T07", nullptr, false},
      {u"2024", nullptr, false},
      {u"2024-13-05", nullptr, false},
      {u"2024-03-05T07:08:09.Z", nullptr, false},
      {u"12:00:00.5Z", u"1900-01-00T12:00:00.500Z", true},
      {u"12:30", u"1900-01-00T12:30:00.0Z", true},
      {u"24:00", nullptr, true},
      {u"12", nullptr, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(kob::narrow(c.text).value());
    GX_TM date;
    int32_t ms;
    const int32_t status = c.time_only ? GXS_ISO8601_time_to_kob_date(c.text, &date, &ms)
                                       : GXS_ISO8601_date_to_kob_date(c.text, &date, &ms);
    EXPECT_EQ(status, c.back ? 0 : GXE_INVALID_DATE);
    if (c.back) {
      EXPECT_EQ(iso(date, ms), c.back);
    }
  }
}

TEST(Date, TextOfADateOutOfRange) {
  char text[64];
  int32_t ms;
  EXPECT_EQ(GXS_StrFromOleDate(1.5, 64, "%a %Y-%m-%d %H:%M:%S %p", text, &ms), 26);
  EXPECT_STREQ(text, "Sun 1899-12-31 12:00:00 PM");
  EXPECT_EQ(GXS_StrFromOleDate(-1000.0, 64, "%Y", text, &ms), 0);
  EXPECT_STREQ(text, "1897-04-04 00:00:00");
}

}  // namespace
