#include "base/thread/processors.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <thread>

namespace kob {
namespace {

// "0.20 0.18 0.12 1/80 11206": the number before the stroke is that of threads which run, or could.
int count_running() {
  char text[64] = "";
  const int file = open("/proc/loadavg", O_RDONLY | O_CLOEXEC);
  if (file < 0) return -1;
  const ssize_t size = read(file, text, sizeof text - 1);
  close(file);
  int running = -1;
  return size > 0 && std::sscanf(text, "%*s %*s %*s %d/", &running) == 1 ? running : -1;
}

int64_t milliseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec * int64_t{1000} + now.tv_nsec / 1'000'000;
}

}  // namespace

bool has_free_processor() {
  static const int all = static_cast<int>(std::thread::hardware_concurrency());
  constexpr int64_t kGoodFor = 4;
  static std::atomic<int64_t> asked{0};
  static std::atomic<bool> is_free{false};
  const int64_t now = milliseconds();
  int64_t last = asked.load(std::memory_order_relaxed);
  if (now - last >= kGoodFor && asked.compare_exchange_strong(last, now)) {
    const int running = count_running();  // with the caller
    is_free = running > 0 && 2 * running <= all;
  }
  return is_free;
}

}  // namespace kob
