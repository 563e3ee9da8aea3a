#include "platform/sqlite/held_states.h"

#include <algorithm>

namespace kob::sqlite {
namespace {

// A lock that the session has without asking for it. It is another one than the shared one that its
// client may take and give back.
constexpr int32_t kAutomatic = 5;
Lock automatic_lock(int64_t state) {
  Lock lock;
  lock.kind = LockKind::kState;
  lock.object = u"automatic";
  lock.row = state;
  lock.mode = kAutomatic;
  lock.is_exclusive = true;
  return lock;
}

std::vector<Lock> locks_on(Session& s, int64_t state) {
  std::vector<Lock> locks;
  s.locks.list(LockKind::kState, nullptr, &locks);
  std::erase_if(locks, [&](const Lock& lock) { return lock.row != state; });
  return locks;
}

}  // namespace

std::u16string user_of(const Session& s) {
  return std::u16string(view(s.presence.user().user_name));
}

bool is_held(Session& s, int64_t state) {
  return !locks_on(s, state).empty();
}
bool is_held_by_others(Session& s, int64_t state) {
  return std::ranges::any_of(locks_on(s, state),
                             [&](const Lock& lock) { return lock.place != s.presence.place(); });
}
int32_t hold_state(Session& s, int64_t state) {
  return s.locks.take({automatic_lock(state)});
}

}  // namespace kob::sqlite
