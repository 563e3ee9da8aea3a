// An allocator for the whole process, with the libraries that it loads, that can fail: for one
// source of a test program. It fails only within calls of the library, on whichever thread.
//
//   memory::fails_at = 7;          // the seventh allocation; 0: none
//   memory::fails_for_good = true; // and all behind it
//   memory::is_within_call = true;
#ifndef KOB_TESTS_SUPPORT_FAILING_MEMORY_H_
#define KOB_TESTS_SUPPORT_FAILING_MEMORY_H_

#include <dlfcn.h>
#include <pthread.h>
#include <sys/auxv.h>

#include <cerrno>
#include <cstdlib>
#include <new>

namespace kob::test::memory {

// The loader uses it before there is a sanitizer to report to.
#define UNCHECKED __attribute__((no_sanitize("address", "undefined", "thread")))
inline bool is_within_call, fails_for_good;
inline long allocations, fails_at;
inline dl_find_object loader;

// Without memory for the variables of a thread the C library ends the process, whoever's they are.
// So the loader, which makes them, always gets it. The sanitizer can't do without it either, where
// it looks for the stack of a new thread.
inline thread_local constinit int spared = 0;
UNCHECKED inline bool is_loader(const void* caller) {
  return caller >= loader.dlfo_map_start && caller < loader.dlfo_map_end;
}
UNCHECKED inline bool has_memory(const void* caller = nullptr) {
  if (!__atomic_load_n(&is_within_call, __ATOMIC_RELAXED) || spared) return true;
  if (is_loader(caller)) return true;
  const long number = __atomic_add_fetch(&allocations, 1, __ATOMIC_RELAXED);
  return !fails_at || number < fails_at || (number > fails_at && !fails_for_good);
}

inline decltype(&pthread_getattr_np) get_attributes;
template <class Function, class... Arguments>
UNCHECKED int spare(Function*& function, const char* name, Arguments... arguments) {
  ++spared;
  if (!function) function = reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
  const int result = function(arguments...);
  --spared;
  return result;
}

// Once, before anything fails.
inline void find_loader() {
  _dl_find_object(reinterpret_cast<void*>(getauxval(AT_BASE)), &loader);
}

}  // namespace kob::test::memory

#define EXPORTED __attribute__((visibility("default")))
#define WEAK __attribute__((weak))

extern "C" {
// Those of the sanitizer where there is one, else those of the C library.
WEAK void* __interceptor_malloc(size_t);
WEAK void* __interceptor_calloc(size_t, size_t);
WEAK void* __interceptor_realloc(void*, size_t);
WEAK void __lsan_ignore_object(const void*);
WEAK void* __libc_malloc(size_t);
WEAK void* __libc_calloc(size_t, size_t);
WEAK void* __libc_realloc(void*, size_t);

EXPORTED UNCHECKED int pthread_getattr_np(pthread_t thread, pthread_attr_t* attributes) {
  using namespace kob::test::memory;
  return spare(get_attributes, "pthread_getattr_np", thread, attributes);
}
EXPORTED UNCHECKED void* malloc(size_t size) {
  using namespace kob::test::memory;
  const void* const caller = __builtin_return_address(0);
  if (!has_memory(caller)) return errno = ENOMEM, nullptr;
  void* const memory = __interceptor_malloc ? __interceptor_malloc(size) : __libc_malloc(size);
  // What the loader has for its libraries is no leak. The sanitizer knows it by its caller, which
  // is this function here.
  if (memory && __lsan_ignore_object && is_loader(caller)) __lsan_ignore_object(memory);
  return memory;
}
EXPORTED UNCHECKED void* calloc(size_t count, size_t size) {
  if (!kob::test::memory::has_memory(__builtin_return_address(0))) return errno = ENOMEM, nullptr;
  return __interceptor_calloc ? __interceptor_calloc(count, size) : __libc_calloc(count, size);
}
EXPORTED UNCHECKED void* realloc(void* old, size_t size) {
  if (size && !kob::test::memory::has_memory(__builtin_return_address(0)))
    return errno = ENOMEM, nullptr;
  return __interceptor_realloc ? __interceptor_realloc(old, size) : __libc_realloc(old, size);
}
}

static void* allocate(size_t size) {
  void* const memory = malloc(size ? size : 1);
  if (!memory) throw std::bad_alloc();
  return memory;
}
static void* allocate(size_t size, std::align_val_t alignment) {
  const size_t step = static_cast<size_t>(alignment);
  void* const memory = kob::test::memory::has_memory()
                           ? aligned_alloc(step, (size + step - 1) / step * step)
                           : nullptr;
  if (!memory) throw std::bad_alloc();
  return memory;
}

EXPORTED void* operator new(size_t size) {
  return allocate(size);
}
EXPORTED void* operator new[](size_t size) {
  return allocate(size);
}
EXPORTED void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return malloc(size);
}
EXPORTED void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  return malloc(size);
}
EXPORTED void* operator new(size_t size, std::align_val_t a) {
  return allocate(size, a);
}
EXPORTED void* operator new[](size_t size, std::align_val_t a) {
  return allocate(size, a);
}
EXPORTED void operator delete(void* memory) noexcept {
  free(memory);
}
EXPORTED void operator delete[](void* memory) noexcept {
  free(memory);
}
EXPORTED void operator delete(void* memory, size_t) noexcept {
  free(memory);
}
EXPORTED void operator delete[](void* memory, size_t) noexcept {
  free(memory);
}
EXPORTED void operator delete(void* memory, std::align_val_t) noexcept {
  free(memory);
}
EXPORTED void operator delete[](void* memory, std::align_val_t) noexcept {
  free(memory);
}
EXPORTED void operator delete(void* memory, size_t, std::align_val_t) noexcept {
  free(memory);
}
EXPORTED void operator delete[](void* memory, size_t, std::align_val_t) noexcept {
  free(memory);
}

#undef UNCHECKED
#undef EXPORTED
#undef WEAK

#endif  // KOB_TESTS_SUPPORT_FAILING_MEMORY_H_
