// What a version is.
#include "client/version/version_info.h"

#include "base/system/date.h"
#include "client/version/accessors.h"

namespace kob {
namespace {

constexpr size_t kLongestName = 63, kLongestOwner = 128, kLongestQualifiedName = 193;

int32_t create(GX_VERSIONINFO** version) {
  const int32_t status = record::create(version, GXE_OUT_OF_SERVER_MEMORY);
  if (!status) GXS_initialize_versioninfo(*version);
  return status;
}

int32_t get_name(const GX_VERSIONINFO* v, WChar* name) {
  if (int32_t status = record::check(v)) return status;
  if (!name) return GXE_NULL_POINTER;
  return put_qualified<kLongestQualifiedName + 1>(name, view(v->owner), view(v->name));
}

int32_t get_parent_name(const GX_VERSIONINFO* v, WChar* name) {
  if (int32_t status = record::check(v)) return status;
  if (!name) return GXE_NULL_POINTER;
  *name = 0;
  if (!v->parent_owner[0]) return GXE_SUCCESS;
  return put_qualified<kLongestQualifiedName + 1>(name, view(v->parent_owner),
                                                  view(v->parent_name));
}

int32_t set_owner(GX_VERSIONINFO* v, const WChar* owner) {
  const int32_t status =
      set_name(v, &GX_VERSIONINFO::owner, owner, std::extent_v<decltype(v->owner)> - 1);
  if (!status) v->flags |= kHasOwner;
  return status;
}

int32_t set_parent_name(GX_VERSIONINFO* v, const WChar* name) {
  if (int32_t status = record::check(v)) return status;
  if (!name) return GXE_NULL_POINTER;
  const TextView whole = view(name);
  if (whole.empty() || whole.size() > kLongestQualifiedName) return GXE_INVALID_PARAMETER;
  const size_t dot = find_last_unquoted(whole, u'.');
  const TextView owner = dot == TextView::npos ? TextView() : whole.substr(0, dot);
  const TextView part = dot == TextView::npos ? whole : whole.substr(dot + 1);
  if (dot == 0 || owner.size() > kLongestOwner || part.size() > kLongestName)
    return GXE_INVALID_PARAMETER;
  put(v->parent_owner, owner);
  return put(v->parent_name, part);
}

int32_t get_creation_time(const GX_VERSIONINFO* v, GX_TM* time) {
  if (int32_t status = record::check(v)) return status;
  if (!time) return GXE_NULL_POINTER;
  const int64_t seconds = v->creation_time;
  GXS_localtime(&seconds, time);
  return GXE_SUCCESS;
}

int32_t set_state_id(GX_VERSIONINFO* v, int64_t id) {
  if (int32_t status = record::check(v)) return status;
  return id < 0 ? GXE_INVALID_STATE_ID : record::set(v, &GX_VERSIONINFO::state_id, id);
}

}  // namespace
}  // namespace kob

using namespace kob;

void GXS_initialize_versioninfo(GX_VERSIONINFO* version) {
  record::set_tag(version);
  version->flags |= kPublic;
  version->state_id = -1;
}
int32_t GXS_version_info_ok(const GX_VERSIONINFO* version) {
  return record::check(version);
}
int32_t GXS_check_version_name(const WChar* name) {
  if (!name) return GXE_NULL_POINTER;
  const TextView whole = view(name);
  const size_t dot = find_last_unquoted(whole, u'.');
  const size_t owner = dot == TextView::npos ? 0 : dot;
  const size_t part = dot == TextView::npos ? whole.size() : whole.size() - dot - 1;
  return part > kLongestName || owner > kLongestOwner ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

KOB_CREATE(GX_versioninfo_create, GX_VERSIONINFO, version, create(version))
KOB_DUPLICATE(GX_versioninfo_duplicate, GX_VERSIONINFO, src_version, tgt_version,
              duplicate(src_version, tgt_version))
KOB_FREE(GX_versioninfo_free, GX_VERSIONINFO, version)

KOB_GET(GX_versioninfo_get_access, GX_VERSIONINFO, version, int32_t, access,
        get_access(version, access))
KOB_GET(GX_versioninfo_get_id, GX_VERSIONINFO, version, int32_t, id,
        record::get(version, &GX_VERSIONINFO::version_id, id))
KOB_GET(GX_versioninfo_get_parent_id, GX_VERSIONINFO, version, int32_t, parent_id,
        record::get(version, &GX_VERSIONINFO::parent_version_id, parent_id))
KOB_GET(GX_versioninfo_get_creation_time, GX_VERSIONINFO, version, GX_TM, created_time,
        get_creation_time(version, created_time))
KOB_GET_TEXT(GX_versioninfo_get_name, GX_VERSIONINFO, version, name, 194, get_name(version, name))
KOB_GET_TEXT(GX_versioninfo_get_parent_name, GX_VERSIONINFO, version, parent_name, 194,
             get_parent_name(version, parent_name))
KOB_GET_TEXT(GX_versioninfo_get_description, GX_VERSIONINFO, version, description, 65,
             record::get(version, &GX_VERSIONINFO::description, description))
KOB_TEST(GX_versioninfo_has_mvlflag, GX_VERSIONINFO, version, has_flag(version, kMvlBits))
KOB_TEST(GX_versioninfo_is_hidden, GX_VERSIONINFO, version, has_flag(version, kHidden))
KOB_MVL_FLAG(GX_versioninfo_get_mvlflag, GX_versioninfo_set_mvlflag, GX_VERSIONINFO, version)

int32_t GX_versioninfo_get_state_id64(const GX_VERSIONINFO* version, int64_t* state_id) {
  return TRACED(record::get(version, &GX_VERSIONINFO::state_id, state_id), ADR(version),
                ADR(state_id), OUT(state_id));
}
int32_t GX_versioninfo_get_state_id(const GX_VERSIONINFO* version, int32_t* state_id) {
  return get_low(state_id,
                 [&](int64_t* wide) { return GX_versioninfo_get_state_id64(version, wide); });
}
int32_t GX_versioninfo_set_state_id64(GX_VERSIONINFO* version, int64_t state_id) {
  return TRACED(set_state_id(version, state_id), ADR(version), IN(state_id));
}
int32_t GX_versioninfo_set_state_id(GX_VERSIONINFO* version, int32_t state_id) {
  return GX_versioninfo_set_state_id64(version, state_id);
}

KOB_SET(GX_versioninfo_set_access, GX_VERSIONINFO, version, int32_t, access,
        set_access(version, access))
KOB_SET(GX_versioninfo_set_hidden, GX_VERSIONINFO, version, int32_t, is_hidden,
        set_flag(version, kHidden, is_hidden))
KOB_SET_TEXT(GX_versioninfo_set_name, GX_VERSIONINFO, version, name,
             set_name(version, &GX_VERSIONINFO::name, name, 62))
KOB_SET_TEXT(GX_versioninfo_set_owner, GX_VERSIONINFO, version, owner, set_owner(version, owner))
KOB_SET_TEXT(GX_versioninfo_set_parent_name, GX_VERSIONINFO, version, parent_name,
             set_parent_name(version, parent_name))
KOB_SET_TEXT(GX_versioninfo_set_description, GX_VERSIONINFO, version, description,
             set_text(version, &GX_VERSIONINFO::description, description, 64))
