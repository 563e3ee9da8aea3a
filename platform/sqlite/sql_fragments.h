// Pieces of SQL for clients that write their own statements.
#ifndef KOB_PLATFORM_SQLITE_SQL_FRAGMENTS_H_
#define KOB_PLATFORM_SQLITE_SQL_FRAGMENTS_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void get_paging(Session& s);
void get_page_clause(Session& s);

// There are no words for these.
void refuse_spatial_filter(Session& s);
void refuse_entity_filter(Session& s);
void refuse_srid_filter(Session& s);
void refuse_hash(Session& s);
void refuse_analysis(Session& s);
void refuse_join(Session& s);
void refuse_calculation(Session& s);
void refuse_materializing(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_SQL_FRAGMENTS_H_
