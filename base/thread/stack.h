// A stack that can be left, so that another thread goes on with what stands there.
//
// Who waits for another flow of the same process needs no second processor, and no help of the
// system, when he can carry that flow on by himself. The registers and the modes of arithmetic move
// with the stack, and so do the exceptions that are on their way. "thread_local" variables and
// errno don't: whoever may go on with another thread doesn't keep them, nor their addresses, over
// the change.
#ifndef KOB_BASE_THREAD_STACK_H_
#define KOB_BASE_THREAD_STACK_H_

#include <cstddef>
#include <memory>

namespace kob {

class Stack {
 public:
  // Where this is false, nothing here may be called.
#ifdef __x86_64__
  static constexpr bool kCanBeLeft = true;
#else
  static constexpr bool kCanBeLeft = false;
#endif

  // That of a thread, or of whatever goes on here: to be left first.
  Stack() = default;
  // A new one, on which `run` begins when somebody changes to it. It never returns. Throws
  // std::bad_alloc.
  Stack(size_t size, void (*run)(void*), void* argument);
  ~Stack();
  Stack(const Stack&) = delete;

  // Leaves the caller's stack in `here`, and goes on where `there` was left. It returns when
  // somebody changes to `here`, and then on his thread. Nobody may do that before this one is gone:
  // so it is for the flow on `there` to tell others that they can.
  static void change(Stack& here, Stack& there);

 private:
  static void begin(Stack* self);
  void arrive();

  void* top_ = nullptr;  // where the registers lie
  std::unique_ptr<char[]> memory_;
  void (*run_)(void*) = nullptr;
  void* argument_ = nullptr;

  // What the sanitizers want to know of a stack.
  Stack* came_from_ = nullptr;
  const void* bottom_ = nullptr;
  size_t size_ = 0;
  void* fiber_ = nullptr;
};

}  // namespace kob

#endif  // KOB_BASE_THREAD_STACK_H_
