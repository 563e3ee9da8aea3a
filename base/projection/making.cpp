#include "base/projection/making.h"

#include <pthread.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <thread>

namespace kob::projection {
namespace {

using std::chrono::steady_clock;

std::atomic<uint64_t> begun{0}, done{0};
std::atomic<int> num_forks{0};
std::atomic<bool> has_ended{false};
thread_local constinit bool is_forking = false;

// Who forks holds locks that those at work may need. So nobody waits longer than this.
constexpr std::chrono::seconds kPatience{3};
std::atomic<steady_clock::time_point> end_of_patience;

template <class Condition>
void wait_while(Condition&& condition) {
  while (condition() && steady_clock::now() < end_of_patience.load())
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
bool others_work() {
  return done != begun;
}

void close_for_others() {
  is_forking = true;
  end_of_patience = steady_clock::now() + kPatience;
  ++num_forks;
  wait_while(others_work);
}
void open_again() {
  is_forking = false;
  --num_forks;
}
void open_in_child() {
  done = begun.load();  // the others aren't there
  is_forking = false;
  num_forks = 0;
}
void end() {
  end_of_patience = steady_clock::now() + kPatience;
  if (!has_ended.exchange(true)) wait_while(others_work);
}

// What is registered last is called first, and PROJ registers some of its tables only when it needs
// them. So the first ones who come and go register this again, and later ones now and then.
void count(std::atomic<uint64_t>& number) {
  if (std::has_single_bit(++number)) std::atexit(end);
}

}  // namespace

Making::Making() {
  // Not before somebody comes: who is at work may need locks that others hold for the fork.
  [[maybe_unused]] static const int at_fork =
      pthread_atfork(close_for_others, open_again, open_in_child);
  count(begun);
  if (num_forks && !is_forking) {
    ++done;
    wait_while([] { return num_forks > 0 && !has_ended; });
    ++begun;
  }
  if (!has_ended) return;
  ++done;
  throw std::bad_alloc();
}

Making::~Making() {
  count(done);
}

}  // namespace kob::projection
