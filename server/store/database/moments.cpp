/*
 * Fills in what a text leaves out of its time of day, then has it read as an ISO 8601 date.
 */
#include "server/store/database/moments.h"

#include <algorithm>

#include "base/system/date.h"

namespace kob::store {

int32_t read_moment(std::u16string text, GX_DBTIMESTAMPTZINFO* moment) {
  text.erase(0, text.find_first_not_of(u' '));  // earlier releases filled early years with blanks
  const size_t time = text.find_first_of(u"T ");
  // The search begins at the time, or the hyphens of the date would pass for a zone. "2024-01-31
  // 12:00+01:00" has its zone at 16, where ":00.0" goes in.
  size_t zone = std::min(text.find_first_of(u"Zz+-", time), text.size());
  const auto complete = [&](std::u16string_view part) {
    text.insert(zone, part);
    zone += part.size();
  };
  if (time == text.npos) {
    complete(u"T00:00:00.0");
  } else {
    const std::u16string_view clock = std::u16string_view(text).substr(time, zone - time);
    const bool has_seconds = std::ranges::count(clock, u':') > 1,
               has_parts = clock.find(u'.') != clock.npos;
    if (!has_parts) complete(has_seconds ? u".0" : u":00.0");
  }
  return GXS_ISO8601_date_to_timestamptz(text.c_str(), moment);
}

}  // namespace kob::store
