// What the trace costs while it is off: a request to a server through a traced entry point, beside
// the same request without one.
#include <thread>

#include "base/protocol/primitives.h"
#include "bench/bench.h"
#include "client/trace/traced.h"

namespace {

constexpr int32_t kCommand = 1, kEnd = 2;

// Answers each command with a status and a number.
void serve(CHANLSYS* channel) {
  int32_t command = 0;
  while (!CH_read_command(channel, &command) && command != kEnd) {
    CH_write_long(channel, 0);
    CH_write_long(channel, 7);
  }
}

[[gnu::noinline]] int32_t ask(CHANLSYS* channel, int32_t* interval) {
  int32_t status = 0;
  if (CH_write_command(channel, kCommand) || CH_read_long(channel, &status)) return GXE_NETWORK_IO;
  return status ? status : CH_read_long(channel, interval);
}

[[gnu::noinline]] int32_t traced_ask(CHANLSYS* channel, int32_t* interval) {
  return TRACED_AS("GX_ask", ask(channel, interval), OPAQUE("CHANNEL", channel), OUT(interval));
}

}  // namespace

int main() {
  const auto make = [] {
    return CH_create(CH_KIND_IN_PROCESS, 0, nullptr, kob::kClientSide, nullptr, nullptr);
  };
  CHANLSYS *client = make(), *server = make();
  CH_CMEM_readjust_chanlsys(client, server);
  std::thread thread(serve, server);

  const int kCalls = kob::bench::amount(200'000);
  int32_t interval = 0;
  kob::bench::compare(
      "traced", "bare",
      [&] {
        for (int i = 0; i < kCalls; ++i) traced_ask(client, &interval);
      },
      [&] {
        for (int i = 0; i < kCalls; ++i) ask(client, &interval);
      });
  CH_write_command(client, kEnd);
  thread.join();
  CH_destroy(client);
  CH_destroy(server);
}
