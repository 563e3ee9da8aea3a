// A column goes from its table.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DROP_COLUMN_H_
#define KOB_SERVER_POSTGRESQL_OWN_DROP_COLUMN_H_

#include "server/store/session/session.h"

namespace kob::store {

// With the indexes that need it. GXE_OBJECT_HAS_DEPENDENTS where a computed column, a view, another
// table or the registration of its own needs it; the text says which.
int32_t drop_bare_column(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DROP_COLUMN_H_
