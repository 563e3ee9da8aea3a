// Locks on objects that only applications know, by their numbers.
#include "base/protocol/lock_record.h"
#include "base/system/empty_list.h"
#include "client/version/accessors.h"
#include "client/version/lists.h"
#include "client/version/lock_info.h"

namespace kob {
namespace {

constexpr int32_t kUserApplication = 1;
constexpr int16_t kNoLock = 99;

int32_t create(GX_OBJECTLOCKINFO** lock) {
  const int32_t status = record::create(lock, GXE_OUT_OF_SERVER_MEMORY);
  if (!status) GXS_initialize_objectlockinfo(*lock);
  return status;
}

int32_t get_owner(const GX_OBJECTLOCKINFO* lock, WChar* owner, int32_t* process) {
  if (int32_t status = record::check(lock)) return status;
  if (!owner || !process) return GXE_NULL_POINTER;
  *process = lock->server_id;
  return record::get(lock, &GX_OBJECTLOCKINFO::owner, owner);
}

auto sent_lock(const GX_OBJECTLOCKINFO* lock) {
  return sent([lock](CHANLSYS* channel) { return CH_write_object_lock(channel, lock); });
}

int32_t take(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* lock, int16_t mode) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(lock)) return status;
    // The third kind is the server's.
    if (mode != GX_OBJECTLOCK_SHARED_LOCK && mode != GX_OBJECTLOCK_EXCLUSIVE_LOCK)
      return GXE_INVALID_PARAMETER;
    return r.call(Command::ObjectLockLock, sent_lock(lock), mode);
  });
}

int32_t give_back(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* lock) {
  return request(handle, [&](Request& r) {
    const int32_t status = record::check(lock);
    return status ? status : r.call(Command::ObjectLockUnlock, sent_lock(lock));
  });
}

int32_t get_list(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* example, GX_OBJECTLOCKINFO*** list,
                 int32_t* count) {
  constexpr RecordReader<GX_OBJECTLOCKINFO> kLocks{CH_read_object_lock_list,
                                                   GXS_initialize_objectlockinfo};
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    GX_OBJECTLOCKINFO any{};
    GXS_initialize_objectlockinfo(&any);
    if (!example) example = &any;
    if (int32_t status = record::check(example)) return status;
    return get_records(r, kLocks, list, count, Command::ObjectLockGetList, sent_lock(example));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

void GXS_initialize_objectlockinfo(GX_OBJECTLOCKINFO* objectlock) {
  record::set_tag(objectlock);
  objectlock->application_id = kUserApplication;
  objectlock->lock_mode = kNoLock;
}

KOB_CREATE(GX_objectlockinfo_create, GX_OBJECTLOCKINFO, objectlock, create(objectlock))
KOB_DUPLICATE(GX_objectlockinfo_duplicate, GX_OBJECTLOCKINFO, src_objectlock, tgt_objectlock,
              duplicate(src_objectlock, tgt_objectlock))
KOB_FREE(GX_objectlockinfo_free, GX_OBJECTLOCKINFO, objectlock)

#define GET(function, name)                                       \
  KOB_GET(function, GX_OBJECTLOCKINFO, objectlock, int32_t, name, \
          record::get(objectlock, &GX_OBJECTLOCKINFO::name, name))
#define SET(function, name)                                       \
  KOB_SET(function, GX_OBJECTLOCKINFO, objectlock, int32_t, name, \
          record::set(objectlock, &GX_OBJECTLOCKINFO::name, name))
GET(GX_objectlockinfo_get_application_id, application_id)
GET(GX_objectlockinfo_get_lock_mode, lock_mode)
GET(GX_objectlockinfo_get_object_id, object_id)
GET(GX_objectlockinfo_get_object_type, object_type)
SET(GX_objectlockinfo_set_application_id, application_id)
SET(GX_objectlockinfo_set_object_id, object_id)
SET(GX_objectlockinfo_set_object_type, object_type)

int32_t GX_objectlockinfo_get_ownerW(const GX_OBJECTLOCKINFO* objectlock, WChar* owner,
                                     int32_t* svrpid) {
  return TRACED(get_owner(objectlock, owner, svrpid), ADR(objectlock), OUT(owner), OUT(svrpid));
}
int32_t GX_objectlockinfo_get_owner(const GX_OBJECTLOCKINFO* objectlock, char* owner,
                                    int32_t* svrpid) {
  return get_narrow<129>(
      owner, [&](WChar* wide) { return GX_objectlockinfo_get_ownerW(objectlock, wide, svrpid); });
}

int32_t GX_objectlock_lock(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* objectlock,
                           int16_t lock_mode) {
  return TRACED(take(handle, objectlock, lock_mode), ADR(handle), IN(objectlock), IN(lock_mode));
}
int32_t GX_objectlock_free_lock(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* objectlock) {
  return TRACED(give_back(handle, objectlock), ADR(handle), IN(objectlock));
}
int32_t GX_objectlock_get_list(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* example,
                               GX_OBJECTLOCKINFO*** lock_list, int32_t* count) {
  return TRACED(get_list(handle, example, lock_list, count), ADR(handle), IN(example),
                ADR(lock_list), ADR(count), OUT(count), OUT_EACH(*lock_list, *count));
}
