// What clients ask of a server's configuration, users and locks. There is no instance behind a
// file: a session tells its own settings, and refuses to change what it does not have.
#ifndef KOB_PLATFORM_SQLITE_ADMIN_H_
#define KOB_PLATFORM_SQLITE_ADMIN_H_

#include "kob/release.h"
#include "platform/sqlite/session.h"

namespace kob::sqlite {

void get_configuration(Session& s);
void alter_configuration(Session& s);
void get_session_configuration(Session& s);
void alter_session_configuration(Session& s);

// Storage parameters: SQLite has none.
void list_no_storage(Session& s);  // under any name
void list_no_storage_names(Session& s);
void refuse_storage(Session& s);
void refuse_storage_deletion(Session& s);

}  // namespace kob::sqlite

// For who wants to know the release without a connection.
GX_API void GXS_get_release(GX_RELEASE* release);

#endif  // KOB_PLATFORM_SQLITE_ADMIN_H_
