// Who needs a state: states that are locked, or that a living session has made or opened, stay.
#ifndef KOB_PLATFORM_SQLITE_HELD_STATES_H_
#define KOB_PLATFORM_SQLITE_HELD_STATES_H_

#include <string>

#include "platform/sqlite/session.h"

namespace kob::sqlite {

std::u16string user_of(const Session& s);
bool is_held(Session& s, int64_t state);
bool is_held_by_others(Session& s, int64_t state);
// Until the session ends, for it has made or opened the state.
int32_t hold_state(Session& s, int64_t state);
// A state that is closed doesn't change any more, so that others may hold it, too.
int32_t share_state(Session& s, int64_t state);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_HELD_STATES_H_
