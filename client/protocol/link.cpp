#include "client/protocol/link.h"

#include <thread>

namespace kob {
namespace {

void relax() {
#if defined(__x86_64__) || defined(__i386__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

// How often a state is looked at before the thread sleeps: some microseconds. With one processor
// the other side cannot work meanwhile.
const int kLooks = std::thread::hardware_concurrency() > 1 ? 1000 : 0;

}  // namespace

template <class Until>
uint32_t Slot::wait(Until&& until) {
  for (int look = 0; look < kLooks; ++look) {
    const uint32_t state = state_.load(std::memory_order_acquire);
    if (until(state)) return state;
    relax();
  }
  for (;;) {
    uint32_t state = state_.load(std::memory_order_acquire);
    if (until(state)) return state;
    // Only who finds this mark spends a system call on waking.
    if (!(state & kSleeping) &&
        !state_.compare_exchange_weak(state, state | kSleeping, std::memory_order_acq_rel))
      continue;
    state_.wait(state | kSleeping, std::memory_order_acquire);
  }
}

void Slot::wake(uint32_t state) {
  if (!(state & kSleeping)) [[likely]]
    return;
  state_.fetch_and(~uint32_t{kSleeping}, std::memory_order_acq_rel);
  state_.notify_all();
}

// Adds to what the slot holds; the flags stay. Gives the state before.
uint32_t Slot::change(uint32_t difference) {
  const uint32_t before = state_.fetch_add(difference, std::memory_order_acq_rel);
  wake(before);
  return before;
}

bool Slot::post(const void* bytes, size_t size) {
  if (size == 0) return true;
  if (!bytes || is_closed()) return false;
  is_inline_ = size <= kInline;
  if (is_inline_) std::memcpy(inline_, bytes, size);
  bytes_ = is_inline_ ? inline_ : static_cast<const char*>(bytes);
  left_ = size;
  change(kPosted);
  for (;;) {
    uint32_t state = wait([](uint32_t s) {
      return !(s & kHolds) || (s & (kHolds | kClosed)) == (kPosted | kClosed);
    });
    if (!(state & kHolds)) return true;
    // Closed with bytes that nobody has taken. Those in the slot may stay there; the caller's own
    // are taken back, unless a reader was quicker.
    if (is_inline_) return false;
    if (state_.compare_exchange_strong(state, state - kPosted, std::memory_order_acq_rel))
      return false;
  }
}

const char* Slot::begin_take(size_t size) {
  for (;;) {
    uint32_t state = wait([](uint32_t s) { return s & (kPosted | kClosed); });
    if (state & kClosed) return nullptr;
    // The caller's bytes are held: the writer waits for us now, also when the slot is closed.
    if (is_inline_ || state_.compare_exchange_strong(state, state - kPosted + kReading,
                                                     std::memory_order_acq_rel))
      break;
  }
  if (size <= left_) return bytes_;
  end_take(left_);
  return nullptr;
}

void Slot::end_take(size_t size) {
  const bool is_held = !is_inline_;
  bytes_ += size;
  left_ -= size;
  if (left_ == 0) {
    change(0 - (is_held ? kReading : kPosted));
  } else if (is_held) {
    change(kPosted - kReading);
  }
}

void Slot::close() {
  wake(state_.fetch_or(kClosed, std::memory_order_acq_rel));
}

}  // namespace kob
