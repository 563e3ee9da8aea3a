// What this server says of itself.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_RELEASE_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_RELEASE_H_

#include <string>

#include "base/system/dbms.h"
#include "kob/release.h"

namespace kob::store {

// The release by which clients choose their layouts: with this one all records are the newest. The
// description must name the DBMS.
GX_RELEASE server_release();
std::u16string dbms_version();
constexpr int32_t kDbms = kSqlite;
// Tells the DBMS where its temporary files go.
inline constexpr char16_t kFolderVariable[] = u"SQLITE_TMPDIR";

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_RELEASE_H_
