// A request of two arguments and its answer, beside what the processors need to pass a word to and
// fro: each of the four items crosses and is taken, which is a round trip.
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "base/protocol/primitives.h"
#include "bench/bench.h"
#include "tests/support/channel_pair.h"

namespace {

using namespace kob;

constexpr int kItems = 4;
const int kRequests = bench::amount(200'000);

// Some processors are neighbours and some are far apart, which makes a factor of four here. So both
// measurements use the same two.
void stay_on_processor(int which) {
  cpu_set_t allowed, one;
  sched_getaffinity(getpid(), sizeof allowed, &allowed);
  if (CPU_COUNT(&allowed) < 2) return;
  CPU_ZERO(&one);
  for (int cpu = 0, seen = 0; cpu < CPU_SETSIZE; ++cpu)
    if (CPU_ISSET(cpu, &allowed) && seen++ == which) CPU_SET(cpu, &one);
  sched_setaffinity(0, sizeof one, &one);
}

int clients_processor = 1;  // 0: the server's own, as in a small container

template <class Server, class Client>
void together(Server&& server, Client&& client) {
  std::thread server_thread([&] {
    stay_on_processor(0);
    server();
  });
  std::thread client_thread([&] {
    stay_on_processor(clients_processor);
    client();
  });
  server_thread.join();
  client_thread.join();
}

void requests() {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  const auto serve = [&] {
    for (int i = 0; i < kRequests; ++i) {
      int32_t command, first, second;
      CH_read_command(pair.server, &command);
      CH_read_long(pair.server, &first);
      CH_read_long(pair.server, &second);
      CH_write_long(pair.server, first + second);
    }
  };
  together(serve, [&] {
    for (int i = 0; i < kRequests; ++i) {
      int32_t status;
      CH_write_command(pair.client, 25);
      CH_write_long(pair.client, i);
      CH_write_long(pair.client, -i);
      CH_read_long(pair.client, &status);
      bench::keep(status);
    }
  });
}

// One side makes the word odd, the other even again.
void words() {
  alignas(64) std::atomic<uint32_t> word{0};
  const bool is_shared = clients_processor == 0;  // who waits must sleep then
  const uint32_t trips = is_shared ? kRequests : kItems * kRequests;
  const auto pass = [&](uint32_t first) {
    for (uint32_t i = first; i < 2 * trips; i += 2) {
      for (uint32_t now; (now = word.load(std::memory_order_acquire)) != i;)
        if (is_shared) word.wait(now, std::memory_order_acquire);
      word.store(i + 1, std::memory_order_release);
      if (is_shared) word.notify_one();
    }
  };
  together([&] { pass(1); }, [&] { pass(0); });
}

}  // namespace

int main() {
  bench::compare("request", "bare words", requests, words);
  clients_processor = 0;
  bench::compare("request on one processor", "one sleep and wake-up each", requests, words);
}
