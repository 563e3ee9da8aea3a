// Metadata entries of tables and of the instance, which are rows of kob_metadata.
#ifndef KOB_PLATFORM_SQLITE_METADATA_H_
#define KOB_PLATFORM_SQLITE_METADATA_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void add_table_metadata(Session& s);
void alter_table_metadata(Session& s);
void delete_table_metadata(Session& s);
void delete_table_metadata_where(Session& s);
void list_table_metadata(Session& s);
void get_metadata_by_id(Session& s);
void list_metadata(Session& s);
void add_instance_metadata(Session& s);
void alter_instance_metadata(Session& s);
void delete_instance_metadata(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_METADATA_H_
