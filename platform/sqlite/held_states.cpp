#include "platform/sqlite/held_states.h"

#include <algorithm>

namespace kob::sqlite {
namespace {

// A lock that the session has without asking for it. It is another one than the shared one that its
// client may take and give back.
Lock automatic_lock(int64_t state, bool is_open) {
  constexpr int32_t kShared = 4, kExclusive = 5;
  Lock lock;
  lock.kind = LockKind::kState;
  lock.object = u"automatic";
  lock.row = state;
  lock.mode = is_open ? kExclusive : kShared;
  lock.is_exclusive = is_open;
  return lock;
}

// Is one of the locks on a state such? Yes when they can't be read now: the state could be
// somebody's work of a day.
template <class Such>
bool may_have(Session& s, int64_t state, Such&& is_such) {
  const bool sees_locks = s.presence.store().empty() || s.presence.place();
  std::vector<Lock> locks;
  if (!sees_locks || s.locks.list(LockKind::kState, nullptr, &locks)) return true;
  return std::ranges::any_of(locks,
                             [&](const Lock& lock) { return lock.row == state && is_such(lock); });
}

}  // namespace

std::u16string user_of(const Session& s) {
  return std::u16string(view(s.presence.user().user_name));
}

bool is_held(Session& s, int64_t state) {
  return may_have(s, state, [](const Lock&) { return true; });
}
bool is_held_by_others(Session& s, int64_t state) {
  return may_have(s, state, [&](const Lock& lock) { return lock.place != s.presence.place(); });
}
int32_t hold_state(Session& s, int64_t state) {
  return s.locks.take({automatic_lock(state, true)});
}
int32_t share_state(Session& s, int64_t state) {
  const std::u16string object = automatic_lock(state, true).object;
  const bool is_mine = may_have(s, state, [&](const Lock& lock) {
    return lock.place == s.presence.place() && lock.object == object;
  });
  return is_mine ? s.locks.take({automatic_lock(state, false)}) : GXE_SUCCESS;
}

}  // namespace kob::sqlite
