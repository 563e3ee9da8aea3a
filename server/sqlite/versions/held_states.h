// Who needs a state: states that are locked, or that a living session has made or opened, stay.
#ifndef KOB_SERVER_SQLITE_VERSIONS_HELD_STATES_H_
#define KOB_SERVER_SQLITE_VERSIONS_HELD_STATES_H_

#include <string>
#include <string_view>
#include <unordered_set>

#include "server/sqlite/session/session.h"

namespace kob::sqlite {

// The object of a lock on a state that its session has without asking for it. The one that a client
// asks for has none.
constexpr std::u16string_view kAutomatic = u"automatic";

std::u16string user_of(const Session& s);
// Yes also when nobody can know: the state could be somebody's work of a day.
bool is_held_by_others(Session& s, int64_t state);
struct HeldStates {
  std::unordered_set<int64_t> locked, made;  // somebody asked for the lock; has made or opened it
};
int32_t find_held_states(Session& s, HeldStates* held);
// Until the session ends, for it has made or opened the state.
int32_t hold_state(Session& s, int64_t state);
// A state that is closed doesn't change any more, so that others may hold it, too.
int32_t share_state(Session& s, int64_t state);

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_VERSIONS_HELD_STATES_H_
