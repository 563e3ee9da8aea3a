#include "server/store/versions/held_states.h"

#include <algorithm>

#include "server/store/versions/lock_changes.h"

namespace kob::store {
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

bool sees_locks(const Session& s) {
  return s.presence.store().empty() || s.presence.place();
}

// Nothing happens when the session doesn't hold it.
int32_t weaken(Session& s, int64_t state) {
  const int32_t status = s.locks.free({automatic_lock(state, true)});
  if (status) return status == GXE_NO_LOCKS ? GXE_SUCCESS : status;
  return s.locks.take({automatic_lock(state, false)});
}

int32_t let_go(Session& s, int64_t state) {
  const int32_t status = s.locks.free({automatic_lock(state, true)});
  return status == GXE_NO_LOCKS ? GXE_SUCCESS : status;
}

}  // namespace

std::u16string user_of(const Session& s) {
  return std::u16string(view(s.presence.user().user_name));
}

bool is_held_by_others(Session& s, int64_t state, bool by_readers) {
  Lock any;
  any.kind = LockKind::kState;
  any.row = state;
  any.is_exclusive = by_readers;
  return !sees_locks(s) || s.locks.check(any);
}

int32_t find_held_states(Session& s, HeldStates* held) {
  if (!sees_locks(s)) return GXE_READ_ONLY;
  std::vector<Lock> locks;
  if (int32_t status = s.locks.list(LockKind::kState, nullptr, &locks)) return status;
  for (const Lock& lock : locks)
    (lock.object == kAutomatic ? held->made : held->locked).insert(lock.row);
  return GXE_SUCCESS;
}

int32_t find_locks_of_others(Session& s, std::vector<Lock>* locks) {
  if (!sees_locks(s)) return GXE_READ_ONLY;
  const int32_t status = s.locks.list(LockKind::kState, nullptr, locks);
  std::erase_if(*locks, [&](const Lock& lock) { return lock.place == s.presence.place(); });
  return status;
}

int32_t hold_state(Session& s, int64_t state, bool is_new) {
  return s.locks.together([&] {
    const Lock lock = automatic_lock(state, true);
    std::vector<Lock> before;
    int32_t status = s.locks.list(LockKind::kState, &lock, &before);
    if (!status) status = s.locks.take({lock});
    // A number comes again when the transaction that had it was killed. Its process lets the store
    // go a moment before the rest, and would still seem to have this state.
    if (is_new && status == GXE_LOCK_CONFLICT) {
      status = s.locks.forget({lock});
      if (!status) status = s.locks.take({lock});
    }
    if (status) return status;
    const bool had_it = std::ranges::find(before, s.presence.place(), &Lock::place) != before.end();
    return s.lock_changes.add(
        s, nullptr, [=](Session& s) { return had_it ? weaken(s, state) : let_go(s, state); });
  });
}

int32_t share_state(Session& s, int64_t state) {
  return s.lock_changes.add(
      s, [=](Session& s) { return weaken(s, state); }, nullptr);
}

int32_t give_up_state(Session& s, int64_t state) {
  if (!sees_locks(s)) return GXE_STATE_IN_USE;
  return s.locks.together([&] {
    return is_held_by_others(s, state) ? int32_t{GXE_STATE_IN_USE}
                                       : lose_locks(s, LockKind::kState, {state});
  });
}

}  // namespace kob::store
