// Moments with their zone, which databases write as texts.
#ifndef KOB_SERVER_STORE_DATABASE_MOMENTS_H_
#define KOB_SERVER_STORE_DATABASE_MOMENTS_H_

#include <string>

#include "kob/date.h"

namespace kob::store {

// "2024-01-31 12:00:00.5+01:00", also without what SQL leaves out: the time of day, its seconds and
// their parts. Without a zone it is in UTC. GXE_INVALID_DATE for any other text.
int32_t read_moment(std::u16string text, GX_DBTIMESTAMPTZINFO* moment);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_DATABASE_MOMENTS_H_
