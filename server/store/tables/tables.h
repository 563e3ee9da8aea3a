// The commands on whole tables.
#ifndef KOB_SERVER_STORE_TABLES_TABLES_H_
#define KOB_SERVER_STORE_TABLES_TABLES_H_

#include "server/store/tables/relations.h"

namespace kob::store {

// What the engine's own tables say of a table that has gone or that has another name.
int32_t forget_what_is_known(Session& s, std::u16string_view table);
int32_t rename_what_is_known(Session& s, std::u16string_view from, std::u16string_view to);
// Only their entries, of whatever table: another program has dropped or renamed it.
int32_t forget_entries(Session& s, std::u16string_view table);
int32_t rename_entries(Session& s, std::u16string_view from, std::u16string_view to);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_TABLES_H_
