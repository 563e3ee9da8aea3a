// Whose thread goes on with a server: its own, or that of the client who waits for it.
//
// Two threads that take turns are slower than one: to wake the other one takes longer than most
// requests, and with as many clients as processors there is none left for it. So a server that has
// nothing to do leaves its stack (base/thread/stack.h), and the client who waits for an answer
// carries it on by himself, until the server waits for him again. Its own thread goes on when
// somebody calls it: for what nobody waits for, and for the end.
//
// What the server keeps in variables of its thread isn't there while a client carries it on.
#ifndef KOB_BASE_PROTOCOL_TURN_H_
#define KOB_BASE_PROTOCOL_TURN_H_

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/thread/stack.h"

namespace kob {

class Slot;

// For who looks at a variable again and again.
inline void relax() {
#if defined(__x86_64__) || defined(__i386__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

class Turn {
 public:
  // Belongs to the one who reads the slot.
  explicit Turn(const Slot& in) : in_(in) {}

  // --- For the one whose turn it is ---

  // From here on its own thread may rest whenever it would have to wait; or not, in the middle of
  // its work.
  void let_rest(bool may_rest) { may_rest_.store(may_rest, std::memory_order_relaxed); }
  // Instead of waiting: lets a client go on who has carried this one, or the own thread rest. It
  // returns when there may be news. False when the calling thread has to wait by itself.
  bool leave();
  // Returns on the own thread.
  void come_home();
  bool is_at_home() const { return !carrier_; }

  // --- For others ---

  // Goes on with the work on the calling thread until there is nothing more to do. False when its
  // own thread is at it, or takes it over now.
  bool carry_on();
  // Has its own thread go on.
  void call();
  // Is it in the middle of its work, and nobody goes on with it?
  bool is_left_at_work() const { return is_left() && !may_rest_.load(std::memory_order_relaxed); }
  bool is_left() const { return (state_.load() & (kLeft | kCarried)) == kLeft; }

 private:
  enum : uint32_t {
    kLeft = 1,     // its own thread rests
    kCarried = 2,  // somebody else goes on
    kCalled = 4,   // its own thread shall, as soon as nobody else does
    kHome = 8,     // and nobody else may
    kAsleep = 16   // its own thread has to be woken
  };
  static void rest(void* turn);  // what its own thread does on a stack of its own
  void wait_for_call();

  const Slot& in_;
  std::atomic<uint32_t> state_{0};  // 0 while its own thread is at work
  std::atomic<bool> may_rest_{false};
  Stack work_;
  std::unique_ptr<Stack> bed_;
  Stack* carrier_ = nullptr;  // the stack to which it gives back control, or null at home
};

// What the trace of calls is doing on the calling thread. The folder that writes it sets this at
// start.
extern uint32_t* (*mode_of_trace)();

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_TURN_H_
