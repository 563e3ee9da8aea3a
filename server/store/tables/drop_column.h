// A column goes from its table.
#ifndef KOB_SERVER_STORE_TABLES_DROP_COLUMN_H_
#define KOB_SERVER_STORE_TABLES_DROP_COLUMN_H_

#include "server/store/session/session.h"

namespace kob::store {

// With the indexes that need it. GXE_OBJECT_HAS_DEPENDENTS where a computed column, a constraint, a
// view, a trigger or another table needs it; the text says which. To be called within whole(),
// which takes back what was done until then.
int32_t drop_bare_column(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_DROP_COLUMN_H_
