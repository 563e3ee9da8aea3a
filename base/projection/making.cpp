#include "base/projection/making.h"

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
std::atomic<int> num_closed{0};  // by forks and the end
thread_local constinit bool has_closed = false;

// Who has closed may need somebody who waits for that: the application's last objects may close
// their stores, where threads of servers work for them. So nobody waits longer than this.
constexpr std::chrono::seconds kPatience{3};
std::atomic<steady_clock::time_point> end_of_patience;

template <class Condition>
void wait_while(Condition&& condition) {
  while (condition() && steady_clock::now() < end_of_patience.load())
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void close_for_others() {
  end_of_patience = steady_clock::now() + kPatience;
  has_closed = true;
  ++num_closed;
  wait_while([] { return done != begun; });
}
void open_again() {
  has_closed = false;
  --num_closed;
}
void open_in_child() {
  done = begun.load();  // the others aren't there
  has_closed = false;
  num_closed = 0;
}
void close_at_exit() {
  if (!has_closed) close_for_others();
}

// What is registered last is called first, and PROJ registers some of its tables only when it needs
// them. So the first ones who come and go register this again, and later ones now and then.
void count(std::atomic<uint64_t>& number) {
  if (std::has_single_bit(++number)) std::atexit(close_at_exit);
}

}  // namespace

Making::Making() {
  // Not before somebody comes: who is at work may need locks that others hold for the fork.
  [[maybe_unused]] static const int at_fork =
      pthread_atfork(close_for_others, open_again, open_in_child);
  count(begun);
  if (!num_closed || has_closed) return;
  ++done;
  wait_while([] { return num_closed > 0; });
  ++begun;
}

Making::~Making() {
  count(done);
}

}  // namespace kob::projection
