#include "platform/projection/making.h"

#include <pthread.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <thread>

namespace kob::projection {
namespace {

using std::chrono::steady_clock;

std::atomic<uint64_t> begun{0}, done{0};
std::atomic<bool> process_ends{false};
thread_local constinit bool ends_process = false;

// The end may need somebody who waits for it: the application's last objects may close their
// stores, where threads of servers work for them. So nobody waits longer than this.
constexpr std::chrono::seconds kPatience{3};
constinit steady_clock::time_point end_of_patience;

void wait_for_others() {
  if (process_ends) return;
  end_of_patience = steady_clock::now() + kPatience;
  ends_process = true;
  process_ends = true;
  while (done != begun && steady_clock::now() < end_of_patience)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// A child has none of the other threads.
[[maybe_unused]] const int at_fork = pthread_atfork(nullptr, nullptr, [] { done = begun.load(); });

// What is registered last is called first, and PROJ registers some of its tables only when it needs
// them. So the first ones who come and go register this again, and later ones now and then.
void count(std::atomic<uint64_t>& number) {
  if (std::has_single_bit(++number)) std::atexit(wait_for_others);
}

}  // namespace

Making::Making() {
  count(begun);
  if (!process_ends || ends_process) return;
  ++done;
  std::this_thread::sleep_until(end_of_patience);
  ++begun;
}

Making::~Making() {
  count(done);
}

}  // namespace kob::projection
