// What a branch is.
#include "client/version/branch_info.h"

#include "client/version/accessors.h"

namespace kob {
namespace {

// The setters below pass limits of 255 for an owner and 62 for a name. With a separator that makes
// 318, which fits here together with a terminator.
constexpr size_t kQualifiedName = 320;

// Initializes the record only when it was made, since *branch can't be relied on after a failure.
// A new branch therefore starts out public and with its moments at zero.
int32_t create(GX_BRANCHINFO** branch) {
  const int32_t status = record::create(branch, GXE_OUT_OF_SERVER_MEMORY);
  if (!status) GXS_initialize_branchinfo(*branch);
  return status;
}

// The record is checked before its fields are read, and the output only after that, so a bad
// record is reported ahead of a null name.
int32_t get_name(const GX_BRANCHINFO* b, WChar* name) {
  if (int32_t status = record::check(b)) return status;
  if (!name) return GXE_NULL_POINTER;
  // A server's names may be longer than those that can be set.
  return put_qualified<kQualifiedName>(name, view(b->owner), view(b->name));
}

// The flag goes up only once the owner has been stored; an owner that is refused leaves the flags
// as they were.
int32_t set_owner(GX_BRANCHINFO* b, const WChar* owner) {
  const int32_t status = set_name(b, &GX_BRANCHINFO::owner, owner, 255);
  if (!status) b->flags |= kHasOwner;
  return status;
}

}  // namespace
}  // namespace kob

using namespace kob;

// The branch id is not set here either. Memory that didn't start out cleared keeps whatever it
// held in the fields that are passed over, so clear it first if they matter.
void GXS_initialize_branchinfo(GX_BRANCHINFO* branch) {
  record::set_tag(branch);
  // Added to the flags instead of replacing them: bits that are already set survive.
  branch->flags |= kPublic;
  // These moments serve as lower bounds in branches.cpp. At zero they let through any moment from
  // 0 up to the limit.
  branch->creation_time = branch->ancestor_moment = 0;
  branch->branch_moment = branch->validation_moment = 0;
}
// Gives other files the check that get_name runs first. The look-ups in branches.cpp ask it before
// they let an answer overwrite a caller's record.
int32_t GXS_branch_info_ok(const GX_BRANCHINFO* branch) {
  return record::check(branch);
}

// The exported functions from here on are made by macros. Where one takes an expression, that is
// written in terms of the parameters named before it, so renaming a parameter means changing both.
// GET_FIELD and GET_MOMENT paste the field into a member pointer and need its exact name. The
// limit of 64 in the setter of the description goes with the 65 in its getter, which leaves one
// place for the terminator; change them together.
KOB_CREATE(GX_branchinfo_create, GX_BRANCHINFO, branch, create(branch))
KOB_DUPLICATE(GX_branchinfo_duplicate, GX_BRANCHINFO, src_branch, tgt_branch,
              duplicate(src_branch, tgt_branch))
KOB_FREE(GX_branchinfo_free, GX_BRANCHINFO, branch)

#define GET(function, Type, output, result) \
  KOB_GET(function, GX_BRANCHINFO, branch, Type, output, result)
#define GET_FIELD(function, Type, output, field) \
  GET(function, Type, output, record::get(branch, &GX_BRANCHINFO::field, output))
GET(GX_branchinfo_get_access, int32_t, access, get_access(branch, access))
GET_FIELD(GX_branchinfo_get_id, int32_t, id, branch_id)
GET(GX_branchinfo_get_name, WChar, name, get_name(branch, name))
GET(GX_branchinfo_get_description, WChar, description,
    get_text<65>(branch, &GX_BRANCHINFO::description, description))
GET_FIELD(GX_branchinfo_get_service_name, WChar, service_name, service_name)
GET(GX_branchinfo_get_branch_guid, WChar, branch_guid,
    get_text<40>(branch, &GX_BRANCHINFO::branch_guid, branch_guid))

#define GET_MOMENT(function, output, field)                                                      \
  int32_t function(const GX_BRANCHINFO* branch, double* output) {                                \
    return TRACED_AS(#function, record::get(branch, &GX_BRANCHINFO::field, output), ADR(branch), \
                     ADR(output), OUT_AS(oledate, output));                                      \
  }
GET_MOMENT(GX_branchinfo_get_creation_time, created_time, creation_time)
GET_MOMENT(GX_branchinfo_get_ancestor_moment, ancestor_moment, ancestor_moment)
GET_MOMENT(GX_branchinfo_get_previous_ancestor_moment, previous_ancestor_moment,
           previous_ancestor_moment)
GET_MOMENT(GX_branchinfo_get_branch_moment, branch_moment, branch_moment)
GET_MOMENT(GX_branchinfo_get_last_reconcile_moment, reconcile_moment, reconcile_moment)
GET_MOMENT(GX_branchinfo_get_validation_moment, validation_moment, validation_moment)

KOB_MVL_FLAG(GX_branchinfo_get_mvlflag, GX_branchinfo_set_mvlflag, GX_BRANCHINFO, branch)
KOB_TEST(GX_branchinfo_has_mvlflag, GX_BRANCHINFO, branch, has_flag(branch, kMvlBits))
KOB_TEST(GX_branchinfo_is_hidden, GX_BRANCHINFO, branch, has_flag(branch, kHidden))
KOB_TEST(GX_branchinfo_is_replica, GX_BRANCHINFO, branch, has_flag(branch, kReplica))

#define SET(function, Type, value, result) \
  KOB_SET(function, GX_BRANCHINFO, branch, Type, value, result)
SET(GX_branchinfo_set_access, int32_t, access, set_access(branch, access))
SET(GX_branchinfo_set_hidden, int32_t, is_hidden, set_flag(branch, kHidden, is_hidden))
SET(GX_branchinfo_set_replica, int32_t, is_replica, set_flag(branch, kReplica, is_replica))
SET(GX_branchinfo_set_name, const WChar*, name, set_name(branch, &GX_BRANCHINFO::name, name, 62))
SET(GX_branchinfo_set_owner, const WChar*, owner, set_owner(branch, owner))
SET(GX_branchinfo_set_description, const WChar*, description,
    set_text(branch, &GX_BRANCHINFO::description, description, 64))
SET(GX_branchinfo_set_service_name, const WChar*, service_name,
    set_text(branch, &GX_BRANCHINFO::service_name, service_name, 512))
