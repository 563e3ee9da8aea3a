// A lock of the listing, which also chooses what is listed.
#include "client/version/lock_info.h"

#include "client/connection/record_list.h"
#include "client/version/accessors.h"

KOB_RECORD(GX_LOCKINFO, "LiO", GXE_BAD_LOCKINFO);

namespace kob {
namespace {

// A lock without a time is no error: the result is 1 and the time is zeroed, so the caller never
// sees an old value.
int32_t get_lock_time(const GX_LOCKINFO* lock, GX_TM* time) {
  if (int32_t status = record::check(lock)) return status;
  if (!time) return GXE_NULL_POINTER;
  *time = lock->has_lock_time ? lock->lock_time : GX_TM{};
  return !lock->has_lock_time;
}

// 1 for an empty text.
template <size_t N>
int32_t get_part(const GX_LOCKINFO* lock, WChar (GX_LOCKINFO::*field)[N], WChar* text) {
  // The text is looked at only after the copy has succeeded, since before that it may be null or
  // unwritten.
  const int32_t status = record::get(lock, field, text);
  return status ? status : !*text;
}
// Fetches the text through the wide function and converts it, so both variants share their checks.
// N has to match the size of the wide field, which is copied into a buffer of that size.
template <size_t N, class WideTwin>
int32_t get_narrow_part(char* text, WideTwin&& wide_twin) {
  WChar wide[N] = {};
  // A null text is handed on as null, which leaves the judgement to the wide function. Negative
  // results are errors; the 1 for an empty text goes on to the conversion and is returned after
  // it.
  const int32_t found = wide_twin(text ? wide : nullptr);
  if (found < 0) return found;
  const int32_t status = put_narrow({text, N}, view(wide));
  return status ? status : found;
}

int32_t set_type(GX_LOCKINFO* lock, int32_t type) {
  if (int32_t status = record::check(lock)) return status;
  // The check relies on UNKNOWN and VERSION being the ends of the numbering, so a new type outside
  // them needs a new bound.
  if (type < GX_LOCKINFO_OBJECT_TYPE_UNKNOWN || type > GX_LOCKINFO_OBJECT_TYPE_VERSION)
    return GXE_INVALID_PARAMETER;
  return record::set(lock, &GX_LOCKINFO::object_type, type);
}

}  // namespace
}  // namespace kob

using namespace kob;

// Sets the tag and clears nothing, which is why the memory has to be zeroed beforehand.
void GXS_initialize_lockinfo(GX_LOCKINFO* lockinfo) {
  record::set_tag(lockinfo);
}
int32_t GXS_lock_info_ok(const GX_LOCKINFO* lockinfo) {
  return record::check(lockinfo);
}

KOB_CREATE(GX_lockinfo_create, GX_LOCKINFO, lockinfo, record::create(lockinfo))
KOB_DUPLICATE(GX_lockinfo_duplicate, GX_LOCKINFO, src_lock, tgt_lock, duplicate(src_lock, tgt_lock))
KOB_FREE(GX_lockinfo_free, GX_LOCKINFO, lockinfo)
void GX_lockinfo_free_list(int32_t lockinfo_count, GX_LOCKINFO** lockinfo_list) {
  // One free releases the pointers and the records together. The void() gives both branches the
  // same type; a count of 0 or less frees nothing.
  TRACED(lockinfo_count > 0 ? std::free(lockinfo_list) : void(), IN(lockinfo_count),
         ADR(lockinfo_list));
}

// The name serves as the field and as the parameter, so the two must be spelled alike.
#define GET(function, name, Type)                      \
  KOB_GET(function, GX_LOCKINFO, lockinfo, Type, name, \
          record::get(lockinfo, &GX_LOCKINFO::name, name))
GET(GX_lockinfo_get_lock_mode, lock_mode, int32_t)
GET(GX_lockinfo_get_lock_process_id, lock_process_id, int32_t)
GET(GX_lockinfo_get_object_id, object_id, int64_t)
GET(GX_lockinfo_get_object_type, object_type, int32_t)
KOB_GET(GX_lockinfo_get_lock_time, GX_LOCKINFO, lockinfo, GX_TM, lock_time,
        get_lock_time(lockinfo, lock_time))
KOB_SET(GX_lockinfo_set_object_type, GX_LOCKINFO, lockinfo, int32_t, object_type,
        set_type(lockinfo, object_type))

#define GET_PART(function, name, size)                                                            \
  int32_t function##W(const GX_LOCKINFO* lockinfo, WChar* name) {                                 \
    return TRACED_AS(#function, get_part(lockinfo, &GX_LOCKINFO::name, name), ADR(lockinfo),      \
                     ADR(name), OUT(name));                                                       \
  }                                                                                               \
  int32_t function(const GX_LOCKINFO* lockinfo, char* name) {                                     \
    return get_narrow_part<size>(name, [&](WChar* wide) { return function##W(lockinfo, wide); }); \
  }
GET_PART(GX_lockinfo_get_lock_owner, lock_owner, 130)
GET_PART(GX_lockinfo_get_object_database, object_database, 130)
GET_PART(GX_lockinfo_get_object_owner, object_owner, 130)
GET_PART(GX_lockinfo_get_object_name, object_name, 161)
GET_PART(GX_lockinfo_get_object_column, object_column, 130)

#define SET_PART(function, name, longest)             \
  KOB_SET_TEXT(function, GX_LOCKINFO, lockinfo, name, \
               set_name(lockinfo, &GX_LOCKINFO::name, name, longest))
SET_PART(GX_lockinfo_set_lock_owner, lock_owner, 129)
SET_PART(GX_lockinfo_set_object_owner, object_owner, 129)
SET_PART(GX_lockinfo_set_object_name, object_name, 160)
