// The commands on whole tables.
#ifndef KOB_PLATFORM_SQLITE_TABLES_H_
#define KOB_PLATFORM_SQLITE_TABLES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

// What the server keeps of tables, each by its name in `table_name`. Most stores have not all.
constexpr const char* kCatalogues[] = {"kob_layers",   "kob_registry",     "kob_comments",
                                       "kob_columns",  "kob_fulltext",     "kob_metadata",
                                       "kob_logfiles", "kob_temp_logfiles"};
// Of a table that has gone or that has another name.
int32_t forget_what_is_known(Session& s, std::u16string_view table);
int32_t rename_what_is_known(Session& s, std::u16string_view from, std::u16string_view to);

// Also a view.
bool exists(Session& s, std::u16string_view table);
// A mask of GX_SELECT_PRIVILEGE and its like; 0 for a table that is not there.
int32_t permissions_on(Session& s, std::u16string_view table);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_TABLES_H_
