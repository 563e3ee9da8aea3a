// The session in which a connection edits a branch.
#include "client/version/accessors.h"
#include "client/version/branch_info.h"

namespace kob {
namespace {

constexpr size_t kLongestUser = 255;  // with the realm, and what stands between them

// User name and realm share one limit, so each setter passes the other's field as `other`. A user
// name of 200 leaves 54 for the realm, as 200 + 1 + 54 is 255; a realm of 55 is refused. The part
// already stored counts, whichever was set first.
int32_t set_user_part(GX_BRANCHSESSION* session, WChar (GX_BRANCHSESSION::*field)[256],
                      const WChar* text, WChar (GX_BRANCHSESSION::*other)[256]) {
  if (int32_t status = record::check(session)) return status;
  const TextView part = view(text), rest = view(session->*other);
  // Only a blank at the very start is refused; later ones pass. An empty part passes too, because
  // the search then finds nothing. 255 characters and a terminator just fill the field of 256.
  if (part.find_first_of(u"\t\n ") == 0 || part.size() > kLongestUser) return GXE_INVALID_PARAMETER;
  if (!rest.empty() && part.size() + 1 + rest.size() > kLongestUser) return GXE_INVALID_PARAMETER;
  return put(session->*field, part);
}

// Zero is accepted, while negative values, NaN and anything from the limit on are not. A refused
// moment leaves the field unchanged.
int32_t set_moment(GX_BRANCHSESSION* session, double GX_BRANCHSESSION::*field, double moment) {
  if (int32_t status = record::check(session)) return status;
  return is_moment(moment, 0) ? record::set(session, field, moment) : GXE_INVALID_PARAMETER;
}

int32_t set_branch_id(GX_BRANCHSESSION* session, int32_t id) {
  if (int32_t status = record::check(session)) return status;
  // Zero is a valid id: it is the default branch.
  return id < 0 ? GXE_INVALID_PARAMETER : record::set(session, &GX_BRANCHSESSION::branch_id, id);
}

}  // namespace
}  // namespace kob

using namespace kob;

// Leaves the branch id, user name and realm as they are. set_user_part measures a new part against
// the stored one, so in memory that wasn't cleared the old text would count towards the limit.
void GXS_initialize_branchsession(GX_BRANCHSESSION* session) {
  record::set_tag(session);
  session->edit_moment = session->ancestor_moment = 0;
  session->editing = 0;
}
int32_t GXS_branch_session_ok(const GX_BRANCHSESSION* session) {
  return record::check(session);
}

// Calls record::create directly, unlike the creation of a branch record, which also runs its own
// initializer.
KOB_CREATE(GX_branchsession_create, GX_BRANCHSESSION, session,
           record::create(session, GXE_OUT_OF_SERVER_MEMORY))
KOB_FREE(GX_branchsession_free, GX_BRANCHSESSION, session)

int32_t GX_branchsession_get_edit_moment(const GX_BRANCHSESSION* session, double* edit_moment) {
  return TRACED(record::get(session, &GX_BRANCHSESSION::edit_moment, edit_moment), ADR(session),
                ADR(edit_moment), OUT_AS(oledate, edit_moment));
}

#define SET(function, Type, value, result) \
  KOB_SET(function, GX_BRANCHSESSION, session, Type, value, result)
// The setters of the id, the moments and the two user parts check their values first. The one for
// `editing` stores what it is given.
SET(GX_branchsession_set_branch_id, int32_t, branch_id, set_branch_id(session, branch_id))
SET(GX_branchsession_set_edit_moment, double, edit_moment,
    set_moment(session, &GX_BRANCHSESSION::edit_moment, edit_moment))
SET(GX_branchsession_set_ancestor_moment, double, ancestor_moment,
    set_moment(session, &GX_BRANCHSESSION::ancestor_moment, ancestor_moment))
SET(GX_branchsession_set_editing, int32_t, editing,
    record::set(session, &GX_BRANCHSESSION::editing, editing))
SET(GX_branchsession_set_user_name, const WChar*, user_name,
    set_user_part(session, &GX_BRANCHSESSION::user_name, user_name, &GX_BRANCHSESSION::realm))
SET(GX_branchsession_set_realm, const WChar*, realm,
    set_user_part(session, &GX_BRANCHSESSION::realm, realm, &GX_BRANCHSESSION::user_name))
