// One direction of the link between two threads of a process: a slot in which one thread posts the
// address of its bytes and waits, while the other copies them straight out of its memory.
//
// Both sides look at the slot for a few microseconds before they sleep, since the answer to a
// request mostly comes that fast. A side that waits longer costs no processor time.
//
// Either side may close the slot at any moment. All posts and reads then fail at once, those that
// wait included; only a copy that is under way is waited for, as the bytes belong to the writer.
#ifndef KOB_CLIENT_PROTOCOL_LINK_H_
#define KOB_CLIENT_PROTOCOL_LINK_H_

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace kob {

class alignas(64) Slot {
 public:
  // Returns when the other side has taken all bytes, or false when the slot is closed before.
  bool post(const void* bytes, size_t size);

  // Waits for a post and hands `size` bytes of it to `use`, in the writer's own memory. One post
  // may be taken by several calls, but no call takes from two posts: when the post has less left it
  // is dropped, and the result is false.
  template <class Use>
  bool take_with(size_t size, Use&& use) {
    const char* bytes = begin_take(size);
    if (!bytes) return false;
    use(bytes);
    end_take(size);
    return true;
  }
  bool take(void* to, size_t size) {
    return take_with(size, [&](const char* bytes) { std::memcpy(to, bytes, size); });
  }

  bool has_data() const { return state_.load(std::memory_order_acquire) & kHolds; }
  // What is left of the post that waits, for the reading side; 0 for none.
  size_t size() const { return state_.load(std::memory_order_acquire) & kPosted ? left_ : 0; }
  void close();
  bool is_closed() const { return state_.load(std::memory_order_acquire) & kClosed; }

 private:
  // What the slot holds, in the two low bits, and flags.
  enum : uint32_t { kEmpty = 0, kPosted = 1, kReading = 2, kHolds = 3, kClosed = 4, kSleeping = 8 };
  static constexpr size_t kInline = 40;

  // Waits until the state is one that the caller can go on from.
  template <class Until>
  uint32_t wait(Until&& until);
  uint32_t change(uint32_t difference);
  void wake(uint32_t state);
  const char* begin_take(size_t size);
  void end_take(size_t size);

  std::atomic<uint32_t> state_{kEmpty};
  // Written by the writer while the slot is empty, and by the reader while there is a post.
  bool is_inline_ = false;
  const char* bytes_ = nullptr;
  size_t left_ = 0;
  // Numbers lie in the slot itself, in the same cache line as all else.
  char inline_[kInline];
};
static_assert(sizeof(Slot) == 64);

}  // namespace kob

#endif  // KOB_CLIENT_PROTOCOL_LINK_H_
