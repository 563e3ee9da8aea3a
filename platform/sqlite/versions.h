// States, versions, branches, archives and the locks on them. Tables are not versioned here: there
// is the base state, which nobody can change, and nothing else.
#ifndef KOB_PLATFORM_SQLITE_VERSIONS_H_
#define KOB_PLATFORM_SQLITE_VERSIONS_H_

#include "kob/branch.h"
#include "kob/lock.h"
#include "kob/registration.h"
#include "kob/state.h"
#include "platform/sqlite/session.h"

namespace kob::sqlite {

void get_state(Session& s);
void compress_states(Session& s);
void post_to_branch(Session& s);
void begin_archive_differences(Session& s);

// An argument of a command that is a text of any length.
struct DynamicText {};

template <class T>
void skip(Session& s) {
  s.read<T>();
}
template <>
void skip<DynamicText>(Session& s);
template <>
void skip<GX_STATEINFO>(Session& s);
template <>
void skip<GX_VERSIONINFO>(Session& s);
template <>
void skip<GX_BRANCHINFO>(Session& s);
template <>
void skip<GX_ARCHIVEINFO>(Session& s);
template <>
void skip<GX_OBJECTLOCKINFO>(Session& s);
template <>
void skip<GX_MULTIBRANCHTABLE>(Session& s);

// Reads arguments of these types and gives a status.
template <int32_t status, class... Arguments>
void refuse_with(Session& s) {
  (skip<Arguments>(s), ...);
  s.answer(status);
}
// The same for what is asked of a list that is empty.
template <class... Arguments>
void list_nothing(Session& s) {
  (skip<Arguments>(s), ...);
  s.answer(GXE_SUCCESS, int32_t{0});
}

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_VERSIONS_H_
