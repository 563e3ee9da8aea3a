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
    const uint32_t state = state_.load(std::memory_order_acquire);
    if (until(state)) return state;
    state_.wait(state, std::memory_order_acquire);
  }
}

// Goes from one state to another, whether the slot was closed meanwhile or not.
void Slot::leave(uint32_t from, uint32_t to) {
  state_.fetch_xor(from ^ to, std::memory_order_acq_rel);
  state_.notify_all();
}

bool Slot::post(const void* bytes, size_t size) {
  if (size == 0) return true;
  if (!bytes) return false;
  bytes_ = static_cast<const char*>(bytes);
  left_ = size;
  uint32_t state = kEmpty;
  if (!state_.compare_exchange_strong(state, kPosted, std::memory_order_acq_rel)) return false;
  state_.notify_all();
  for (;;) {
    state =
        wait([](uint32_t s) { return !(s & (kPosted | kReading)) || s == (kPosted | kClosed); });
    if (!(state & kPosted)) return left_ == 0;
    // Closed with bytes that nobody reads: take them back, unless a reader was quicker.
    if (state_.compare_exchange_strong(state, kClosed, std::memory_order_acq_rel)) return false;
  }
}

const char* Slot::begin_take(size_t size) {
  for (;;) {
    uint32_t state = wait([](uint32_t s) { return s & (kPosted | kClosed); });
    if (state & kClosed) return nullptr;
    if (state_.compare_exchange_strong(state, kReading, std::memory_order_acq_rel)) break;
  }
  if (size <= left_) return bytes_;
  left_ = 0;
  leave(kReading, kEmpty);
  return nullptr;
}

void Slot::end_take(size_t size) {
  bytes_ += size;
  left_ -= size;
  leave(kReading, left_ ? kPosted : kEmpty);
}

void Slot::close() {
  state_.fetch_or(kClosed, std::memory_order_acq_rel);
  state_.notify_all();
}

}  // namespace kob
