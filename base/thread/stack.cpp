#include "base/thread/stack.h"

#include <cxxabi.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#include <sanitizer/lsan_interface.h>
#endif
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

// void kob_change_stack(void** here, void* there): puts on the stack what a function has to keep
// for its caller, and takes the same from the other one, where it returns.
//
//   from the top: modes of SSE (4 bytes), modes of x87 (2, and 2 unused), r15, r14, r13, r12, rbx,
//   rbp, the address to return to
//
// kob_begin_stack is where a new stack "returns": r12 has the function, r13 its argument.
#ifdef __x86_64__
extern "C" void kob_change_stack(void** here, void* there);
extern "C" void kob_begin_stack();
asm(R"(
  .text
  .p2align 4
  .hidden kob_change_stack
  .globl kob_change_stack
  .type kob_change_stack, @function
kob_change_stack:
  pushq %rbp
  pushq %rbx
  pushq %r12
  pushq %r13
  pushq %r14
  pushq %r15
  subq $8, %rsp
  stmxcsr (%rsp)
  fnstcw 4(%rsp)
  movq %rsp, (%rdi)
  movq %rsi, %rsp
  ldmxcsr (%rsp)
  fldcw 4(%rsp)
  addq $8, %rsp
  popq %r15
  popq %r14
  popq %r13
  popq %r12
  popq %rbx
  popq %rbp
  ret
  .size kob_change_stack, . - kob_change_stack

  .p2align 4
  .hidden kob_begin_stack
  .globl kob_begin_stack
  .type kob_begin_stack, @function
kob_begin_stack:
  movq %r13, %rdi
  call *%r12
  ud2
  .size kob_begin_stack, . - kob_begin_stack
)");
#endif

namespace kob {
namespace {

#ifdef __x86_64__
struct Frame {
  uint32_t sse_modes;
  uint32_t x87_modes;
  void *r15, *r14, *argument, *function, *rbx, *rbp, *return_to;
  void* end;  // nobody has called
};

void* first_frame(char* memory, size_t size, void (*begin)(Stack*), Stack* stack) {
  Frame frame{};
  asm volatile("stmxcsr %0" : "=m"(frame.sse_modes));
  asm volatile("fnstcw %0" : "=m"(frame.x87_modes));
  frame.function = reinterpret_cast<void*>(begin);
  frame.argument = stack;
  frame.return_to = reinterpret_cast<void*>(kob_begin_stack);
  // A call expects a multiple of 16 in rsp, which stands at `end` then.
  const uintptr_t end = (reinterpret_cast<uintptr_t>(memory) + size - 16) & ~uintptr_t{15};
  char* top = memory + (end - reinterpret_cast<uintptr_t>(memory)) - offsetof(Frame, end);
  std::memcpy(top, &frame, sizeof frame);
  return top;
}
#endif

// What the C++ library keeps for a thread: the exceptions that are caught, and the number of those
// on their way. Its address is not asked for in change() itself: the compiler takes it for the same
// one all along the function, whatever thread it ends on.
struct Exceptions {
  void* caught;
  unsigned int uncaught;
};
[[gnu::noinline]] Exceptions take_exceptions() {
  Exceptions taken{};
  void* const place = abi::__cxa_get_globals();
  std::memcpy(&taken, place, sizeof taken);
  std::memset(place, 0, sizeof taken);
  return taken;
}
[[gnu::noinline]] void put_exceptions(const Exceptions& taken) {
  std::memcpy(static_cast<void*>(abi::__cxa_get_globals()), &taken, sizeof taken);
}

}  // namespace

#ifdef __x86_64__
Stack::Stack(size_t size, void (*run)(void*), void* argument)
    : memory_(new char[size]), run_(run), argument_(argument), bottom_(memory_.get()), size_(size) {
  top_ = first_frame(memory_.get(), size, begin, this);
#ifdef __SANITIZE_THREAD__
  fiber_ = __tsan_create_fiber(0);
#endif
}

Stack::~Stack() {
#ifdef __SANITIZE_THREAD__
  if (memory_) __tsan_destroy_fiber(fiber_);
#endif
}

void Stack::begin(Stack* self) {
  self->arrive();
  self->run_(self->argument_);
  std::abort();
}

// The first thing on a stack to which somebody has changed. Who came has left his own, whose limits
// only the sanitizer knows.
void Stack::arrive() {
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_finish_switch_fiber(fiber_, &came_from_->bottom_, &came_from_->size_);
  // What only the stack of a thread points to that has left it is no leak.
  if (!came_from_->memory_) __lsan_register_root_region(came_from_->bottom_, came_from_->size_);
#endif
}

void Stack::change(Stack& here, Stack& there) {
  const Exceptions own = take_exceptions();
  there.came_from_ = &here;
#ifdef __SANITIZE_ADDRESS__
  if (!there.memory_) __lsan_unregister_root_region(there.bottom_, there.size_);
  __sanitizer_start_switch_fiber(&here.fiber_, there.bottom_, there.size_);
#endif
#ifdef __SANITIZE_THREAD__
  here.fiber_ = __tsan_get_current_fiber();
  __tsan_switch_to_fiber(there.fiber_, 0);
#endif
  kob_change_stack(&here.top_, there.top_);
  here.arrive();
  put_exceptions(own);
}
#else
Stack::Stack(size_t, void (*)(void*), void*) {}
Stack::~Stack() = default;
void Stack::change(Stack&, Stack&) {}
#endif

}  // namespace kob
