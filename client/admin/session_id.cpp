// The number by which a server knows a session (include/kob/connection_names.h).
#include <random>

#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "client/version/lock_info.h"
#include "kob/connection_names.h"
#include "kob/instance.h"

namespace kob {
namespace {

int32_t ask_session_id(GX_CONNECTION* handle) {
  return request(handle, [](Request& r) {
    constexpr int32_t kTellsSession = 101003;
    int32_t& known = r.connection().facts.session_id;
    if (known > 0) return known;
    if (int32_t status = r.needs(kTellsSession)) return status;
    int32_t answer = 0;
    if (int32_t status = r.send(Command::GetSessionId)) return status;
    if (int32_t status = r.receive(out(&answer))) return status;
    if (answer > 0) known = answer;
    return answer;
  });
}

// The list of locks tells the session of each: so a lock that nobody else can have tells ours.
int32_t find_in_locks(GX_CONNECTION* handle) {
  constexpr int32_t kLockType = 3, kEngine = 999;
  GX_OBJECTLOCKINFO lock{};
  GXS_initialize_objectlockinfo(&lock);
  lock.object_type = kLockType;
  lock.application_id = kEngine;
  std::random_device random;
  int32_t status = GXE_LOCK_CONFLICT;  // the number is another's, which happens once in a lifetime
  for (int tries = 0; status == GXE_LOCK_CONFLICT && tries < 10; ++tries) {
    lock.object_id = static_cast<int32_t>(random() & INT32_MAX);
    status = GX_objectlock_lock(handle, &lock, GX_OBJECTLOCK_EXCLUSIVE_LOCK);
  }
  if (status) return status;

  GX_OBJECTLOCKINFO** all = nullptr;
  int32_t count = 0, session = 0;
  status = GX_connection_get_instance_objectlocks(handle, &all, &count);
  const int32_t released = GX_objectlock_free_lock(handle, &lock);
  for (int32_t i = 0; !status && i < count; ++i)
    if (all[i]->object_id == lock.object_id && all[i]->object_type == kLockType &&
        all[i]->application_id == kEngine)
      session = all[i]->server_id;
  if (!status) GX_objectlock_free_list(count, all);
  if (status || released) return status ? status : released;
  return session > 0 ? session : GXE_FAILED;
}

int32_t get_session_id(GX_CONNECTION* handle) {
  const int32_t answer = ask_session_id(handle);
  if (answer != GXE_RELEASE_UNSUPPORTED) return answer;
  const int32_t found = find_in_locks(handle);
  return request(handle, [&](Request& r) {
    if (found > 0) r.connection().facts.session_id = found;
    return found;
  });
}

}  // namespace
}  // namespace kob

int32_t GX_connection_get_session_id(GX_CONNECTION* handle) {
  return TRACED(kob::get_session_id(handle), ADR(handle));
}
