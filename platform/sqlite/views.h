// The commands on views.
#ifndef KOB_PLATFORM_SQLITE_VIEWS_H_
#define KOB_PLATFORM_SQLITE_VIEWS_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void create_view(Session& s);
void get_view_definition(Session& s);
void get_base_layer(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_VIEWS_H_
