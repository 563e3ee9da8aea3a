// What this server says of itself.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_RELEASE_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_RELEASE_H_

#include <string>

#include "base/system/dbms.h"
#include "kob/release.h"

namespace kob::store {

// The release by which clients choose their layouts: with this one all records are the newest. The
// description names the DBMS.
GX_RELEASE server_release();
// That of the server to which the session is connected that the calling thread works for.
std::u16string dbms_version();
constexpr int32_t kDbms = kPostgresql;
// PostgreSQL has its temporary files to itself.
inline constexpr char16_t kFolderVariable[] = u"TMPDIR";

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_RELEASE_H_
