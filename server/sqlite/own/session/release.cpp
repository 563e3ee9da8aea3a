#include "own/session/release.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>

#include "base/protocol/query_record.h"
#include "base/protocol/release.h"

namespace kob::store {

std::u16string dbms_version() {
  const char* version = sqlite3_libversion();
  return {version, version + std::strlen(version)};
}

GX_RELEASE server_release() {
  GX_RELEASE release{13, 7, 0, {}, std::max(kOurServer, kValuesOfQuestions), 0};
  const std::u16string description = u"SQLITE " + dbms_version();
  description.copy(release.desc, std::size(release.desc) - 1);
  return release;
}

}  // namespace kob::store
