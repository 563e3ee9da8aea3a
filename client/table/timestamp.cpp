// Timestamps with the offset of their time zone.
#include <cstdlib>

#include "base/system/record_tags.h"
#include "client/trace/traced.h"
#include "kob/date.h"

namespace kob {
namespace {

// Leaves a record alone if its tag isn't live. A struct that the caller declared and never got
// from the create function is therefore not passed on to be freed.
void release(GX_DBTIMESTAMPTZINFO* timestamp) {
  if (record::is_live(timestamp)) record::release(timestamp);
}

// The hours carry the sign, unless they are 0.
int16_t minutes_beside(int16_t hours, int16_t minutes) {
  // Hours -5 with minutes -30 give 30, which reads as 5:30 behind. Hours 0 with minutes -30 keep
  // -30, since a 0 can't show the sign.
  return static_cast<int16_t>(hours ? std::abs(minutes) : minutes);
}

// Both pointers are checked before either is written, so a failure changes neither output. The
// sign of the minutes is settled on reading as well, so fields that weren't filled by set_offset
// read the same way.
int32_t get_offset(const GX_DBTIMESTAMPTZINFO* timestamp, int16_t* hours, int16_t* minutes) {
  if (int32_t status = record::check(timestamp)) return status;
  if (!hours || !minutes) return GXE_NULL_POINTER;
  *hours = timestamp->offset_hours;
  *minutes = minutes_beside(timestamp->offset_hours, timestamp->offset_minutes);
  return GXE_SUCCESS;
}

// Hours are stored as given, and minutes lose their sign unless the hours are 0. The timestamp
// itself isn't touched.
int32_t set_offset(GX_DBTIMESTAMPTZINFO* timestamp, int16_t hours, int16_t minutes) {
  if (int32_t status = record::check(timestamp)) return status;
  timestamp->offset_hours = hours;
  timestamp->offset_minutes = minutes_beside(hours, minutes);
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;
using Timestamp = GX_DBTIMESTAMPTZINFO;

int32_t GX_timestamptzinfo_create(Timestamp** db_tstzinfo) {
  return TRACED(record::create(db_tstzinfo), NEW(db_tstzinfo));
}
void GX_timestamptzinfo_free(Timestamp* db_tstzinfo) {
  TRACED(release(db_tstzinfo), ADR(db_tstzinfo));
}
int32_t GX_timestamptzinfo_get_timestamp(const Timestamp* db_tstzinfo, double* timestamp) {
  return TRACED(record::get(db_tstzinfo, &Timestamp::timestamp, timestamp), ADR(db_tstzinfo),
                OUT(timestamp));
}
int32_t GX_timestamptzinfo_set_timestamp(Timestamp* db_tstzinfo, double timestamp) {
  return TRACED(record::set(db_tstzinfo, &Timestamp::timestamp, timestamp), ADR(db_tstzinfo),
                IN(timestamp));
}
int32_t GX_timestamptzinfo_get_tz_offset(const Timestamp* db_tstzinfo, int16_t* hours,
                                         int16_t* minutes) {
  return TRACED(get_offset(db_tstzinfo, hours, minutes), ADR(db_tstzinfo), OUT(hours),
                OUT(minutes));
}
int32_t GX_timestamptzinfo_set_tz_offset(Timestamp* db_tstzinfo, int16_t hours, int16_t minutes) {
  return TRACED(set_offset(db_tstzinfo, hours, minutes), ADR(db_tstzinfo), IN(hours), IN(minutes));
}
