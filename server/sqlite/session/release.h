// What this server says of itself.
#ifndef KOB_SERVER_SQLITE_SESSION_RELEASE_H_
#define KOB_SERVER_SQLITE_SESSION_RELEASE_H_

#include <string>

#include "kob/release.h"

namespace kob::sqlite {

// The release by which clients choose their layouts: with this one all records are the newest. The
// description must name the DBMS.
GX_RELEASE server_release();
std::u16string sqlite_version();

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_SESSION_RELEASE_H_
