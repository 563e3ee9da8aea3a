// Spatial indexes by the names of their columns. Each belongs to a layer: a column that gets an
// index becomes one.
#ifndef KOB_PLATFORM_SQLITE_SPATIAL_INDEXES_H_
#define KOB_PLATFORM_SQLITE_SPATIAL_INDEXES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void create_spatial_index(Session& s);
void create_described_spatial_index(Session& s);
void describe_spatial_index(Session& s);
void rebuild_spatial_index(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_SPATIAL_INDEXES_H_
