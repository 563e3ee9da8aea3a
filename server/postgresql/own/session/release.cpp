#include "own/session/release.h"

#include <algorithm>
#include <iterator>

#include "base/protocol/query_record.h"
#include "base/protocol/release.h"
#include "server/store/session/session.h"

namespace kob::store {

std::u16string dbms_version() {
  return static_cast<Session*>(Session::at_work())->dbms_version;
}

GX_RELEASE server_release() {
  GX_RELEASE release{13, 7, 0, {}, std::max(kOurServer, kValuesOfQuestions), 0};
  const std::u16string description = u"POSTGRESQL " + dbms_version();
  description.copy(release.desc, std::size(release.desc) - 1);
  return release;
}

}  // namespace kob::store
