// The commands on whole tables.
#ifndef KOB_PLATFORM_SQLITE_TABLES_H_
#define KOB_PLATFORM_SQLITE_TABLES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void create_table(Session& s);
void delete_table(Session& s);  // or only its rows
void delete_table_by_force(Session& s);
void rename_table(Session& s);  // with all that the server knows it by
void describe_table(Session& s);

void list_tables(Session& s);
void list_tables_with_shapes(Session& s);
void list_locators(Session& s);  // none

void get_comment(Session& s);
void set_comment(Session& s);
void clear_caches(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_TABLES_H_
