/*
 * Lets threads into a connection according to its policy. enter() reads the policy, takes the lock
 * or checks the owner, and reads the policy again once it holds the lock, since set_policy() may
 * run while it waits. leave() is due only where `locked` came back true.
 */
#include "client/connection/concurrency.h"

namespace kob {

int32_t Concurrency::enter(bool* locked) {
  *locked = false;
  for (;;) {
    const uint32_t chosen = policy();
    if (chosen == GX_UNPROTECTED_POLICY) return GXE_SUCCESS;
    if (chosen == GX_ONE_THREAD_POLICY) {
      const std::lock_guard guard(owner_mutex_);
      if (owner_.is_current()) return GXE_SUCCESS;
      if (owner_.is_alive()) return GXE_CONNECTION_OF_OTHER_THREAD;
      policy_ = GX_UNPROTECTED_POLICY;  // the thread that kept it is gone
      return GXE_SUCCESS;
    }
    const OwnedLock::Taken taken = chosen == GX_TRYLOCK_POLICY ? lock_.try_lock() : lock_.lock();
    if (taken == OwnedLock::Taken::kBusy) return GXE_CONNECTION_BUSY;
    if (taken == OwnedLock::Taken::kAbandoned) policy_ = GX_UNPROTECTED_POLICY;
    *locked = true;
    // Who waited may find that the policy has changed meanwhile.
    if (policy() == chosen || taken == OwnedLock::Taken::kAbandoned) return GXE_SUCCESS;
    lock_.unlock();
    *locked = false;
  }
}

void Concurrency::wait(bool* locked) {
  *locked = policy() == GX_TRYLOCK_POLICY || policy() == GX_LOCK_POLICY;
  if (*locked) lock_.lock();
}

void Concurrency::set_policy(uint32_t chosen) {
  if (chosen == GX_ONE_THREAD_POLICY) {
    const std::lock_guard guard(owner_mutex_);
    // Stored before the policy, so that a thread that reads the new policy finds the new owner.
    owner_ = ThreadIdentity::current();
  }
  policy_.store(chosen, std::memory_order_release);
}

}  // namespace kob
