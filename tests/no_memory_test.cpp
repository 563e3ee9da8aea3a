// Sessions for which memory ends: at any of their allocations, once or for good. Every call gives a
// public status, no exception leaves one, the process goes on, and the store has what was
// committed. KOB_ALLOCATIONS says how many sessions are tried, some 40 if it is not set; with 0
// each allocation in both ways.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/auxv.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <map>
#include <memory>
#include <new>

#include "tests/support/long_session.h"
#include "tests/support/temp_folder.h"

namespace {

// The allocator of the whole process, with the libraries that it loads, is one that can fail. It
// does so only within calls of the library, on whichever thread. The loader uses it before there is
// a sanitizer to report to.
#define UNCHECKED __attribute__((no_sanitize("address", "undefined")))
bool is_within_call, fails_for_good;
long allocations, fails_at;
dl_find_object loader;

// The loader itself always gets its memory: without that for the variables of a thread, the C
// library ends the process, whoever's they are.
UNCHECKED bool has_memory(const void* caller = nullptr) {
  if (!__atomic_load_n(&is_within_call, __ATOMIC_RELAXED)) return true;
  if (caller >= loader.dlfo_map_start && caller < loader.dlfo_map_end) return true;
  const long number = __atomic_add_fetch(&allocations, 1, __ATOMIC_RELAXED);
  return !fails_at || number < fails_at || (number > fails_at && !fails_for_good);
}

}  // namespace

#define EXPORTED __attribute__((visibility("default")))
#define WEAK __attribute__((weak))

extern "C" {
// Those of the sanitizer where there is one, else those of the C library.
WEAK void* __interceptor_malloc(size_t);
WEAK void* __interceptor_calloc(size_t, size_t);
WEAK void* __interceptor_realloc(void*, size_t);
WEAK void* __libc_malloc(size_t);
WEAK void* __libc_calloc(size_t, size_t);
WEAK void* __libc_realloc(void*, size_t);

EXPORTED UNCHECKED void* malloc(size_t size) {
  if (!has_memory(__builtin_return_address(0))) return errno = ENOMEM, nullptr;
  return __interceptor_malloc ? __interceptor_malloc(size) : __libc_malloc(size);
}
EXPORTED UNCHECKED void* calloc(size_t count, size_t size) {
  if (!has_memory(__builtin_return_address(0))) return errno = ENOMEM, nullptr;
  return __interceptor_calloc ? __interceptor_calloc(count, size) : __libc_calloc(count, size);
}
EXPORTED UNCHECKED void* realloc(void* old, size_t size) {
  if (size && !has_memory(__builtin_return_address(0))) return errno = ENOMEM, nullptr;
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
  void* const memory =
      has_memory() ? aligned_alloc(step, (size + step - 1) / step * step) : nullptr;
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

namespace {

// Gives how many allocations there were.
long run_session(long failing, bool for_good) {
  SCOPED_TRACE((for_good ? "from allocation " : "allocation ") + std::to_string(failing));
  const kob::test::TempFolder folder;
  const std::string path = folder.file("city.db"), instance = "kob:sqlite:" + path;
  allocations = 0;
  fails_at = failing;
  fails_for_good = for_good;
  const auto session =
      std::make_unique<kob::test::LongSession>([](bool within) { is_within_call = within; });
  session->run(instance.c_str(), nullptr);
  const long count = allocations;
  session->check_store(path.c_str());
  if (!failing) EXPECT_EQ(session->failures(), "");
  return count;
}

TEST(Sessions, OutliveTheEndOfMemory) {
  ASSERT_EQ(_dl_find_object(reinterpret_cast<void*>(getauxval(AT_BASE)), &loader), 0);
  GX_instance_set_failed_connection_cache_timeout(0);
  run_session(0, false);  // what is made once in a process
  const long count = run_session(0, false);
  ASSERT_GT(count, 1000);
  const char* set = getenv("KOB_ALLOCATIONS");
  const long wanted = set ? std::atol(set) : 41;
  const long step = wanted ? std::max(2 * count / wanted, 1L) | 1 : 1;
  std::map<pid_t, std::string> running;
  std::string failed;  // told at the end, or each later child would inherit the failure
  const auto end_one = [&] {
    int status = 0;
    const auto ended = running.find(wait(&status));
    if (status) failed += ended->second;
    running.erase(ended);
  };
  for (long place = 0; place < 2 * count; place += step) {
    if (running.size() == 3) end_one();
    const pid_t child = fork();
    if (!child) {
      run_session(1 + place / 2, place % 2);
      fflush(stdout);
      _exit(HasFailure());
    }
    running[child] = (place % 2 ? " from " : " only ") + std::to_string(1 + place / 2);
  }
  while (!running.empty()) end_one();
  EXPECT_EQ(failed, "");
}

}  // namespace
