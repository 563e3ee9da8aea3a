#include "own/session/release.h"

#include <algorithm>
#include <iterator>

#include "client/protocol/query_record.h"
#include "client/protocol/release.h"

namespace kob::store {
namespace {

thread_local std::u16string version_of_thread;

}  // namespace

void tell_dbms_version(std::u16string version) {
  version_of_thread = std::move(version);
}

std::u16string dbms_version() {
  return version_of_thread;
}

GX_RELEASE server_release() {
  GX_RELEASE release{13, 7, 0, {}, std::max(kOurServer, kValuesOfQuestions), 0};
  const std::u16string description = u"POSTGRESQL " + dbms_version();
  description.copy(release.desc, std::size(release.desc) - 1);
  return release;
}

}  // namespace kob::store
