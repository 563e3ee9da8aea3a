// What is in a layer, in a query, and in the cells of extents, counted shape by shape.
#ifndef KOB_PLATFORM_SQLITE_LAYER_STATISTICS_H_
#define KOB_PLATFORM_SQLITE_LAYER_STATISTICS_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void count_layer(Session& s);
void count_index(Session& s);
void count_query(Session& s);
void count_extents(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_LAYER_STATISTICS_H_
