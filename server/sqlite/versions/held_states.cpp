#include "server/sqlite/versions/held_states.h"

#include <algorithm>

namespace kob::sqlite {
namespace {

// A lock that the session has without asking for it. It is another one than the shared one that its
// client may take and give back.
Lock automatic_lock(int64_t state, bool is_open) {
  constexpr int32_t kShared = 4, kExclusive = 5;
  Lock lock;
  lock.kind = LockKind::kState;
  lock.object = kAutomatic;
  lock.row = state;
  lock.mode = is_open ? kExclusive : kShared;
  lock.is_exclusive = is_open;
  return lock;
}

int32_t list_locks(Session& s, std::vector<Lock>* locks) {
  const bool sees_locks = s.presence.store().empty() || s.presence.place();
  return sees_locks ? s.locks.list(LockKind::kState, nullptr, locks) : int32_t{GXE_READ_ONLY};
}

}  // namespace

std::u16string user_of(const Session& s) {
  return std::u16string(view(s.presence.user().user_name));
}

bool is_held_by_others(Session& s, int64_t state) {
  std::vector<Lock> locks;
  if (list_locks(s, &locks)) return true;
  return std::ranges::any_of(locks, [&](const Lock& lock) {
    return lock.row == state && lock.place != s.presence.place();
  });
}
int32_t find_held_states(Session& s, HeldStates* held) {
  std::vector<Lock> locks;
  if (int32_t status = list_locks(s, &locks)) return status;
  for (const Lock& lock : locks)
    (lock.object == kAutomatic ? held->made : held->locked).insert(lock.row);
  return GXE_SUCCESS;
}
int32_t hold_state(Session& s, int64_t state) {
  return s.locks.take({automatic_lock(state, true)});
}
int32_t share_state(Session& s, int64_t state) {
  std::vector<Lock> locks;
  if (list_locks(s, &locks)) return GXE_SUCCESS;  // it stays with whoever has it
  const bool is_mine = std::ranges::any_of(locks, [&](const Lock& lock) {
    return lock.row == state && lock.place == s.presence.place() && lock.object == kAutomatic;
  });
  return is_mine ? s.locks.take({automatic_lock(state, false)}) : GXE_SUCCESS;
}

}  // namespace kob::sqlite
