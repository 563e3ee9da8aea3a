#include "base/system/thread.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <system_error>

void SystemThread::create(Function function, void* argument) {
  release();
  try {
    thread = std::thread(function, argument);
  } catch (const std::system_error&) {
    throw -1;
  }
}

void SystemThread::join() {
  if (thread.joinable()) thread.join();
}

int32_t Utility::getProcessorCount() {
  return static_cast<int32_t>(std::max(1u, std::thread::hardware_concurrency()));
}

const char* Utility::getTimeString() {
  thread_local char text[48];
  const time_t now = std::time(nullptr);
  struct tm local {};
  asctime_r(localtime_r(&now, &local), text);
  text[24] = '\0';  // without its line feed
  return text;
}

int32_t Utility::getElapsedTimeString(ElapsedTime* time) {
  time->elapsed = std::time(nullptr) - time->start;
  const long long days = time->elapsed / 86400, rest = time->elapsed % 86400;
  const int hours = static_cast<int>(rest / 3600), minutes = static_cast<int>(rest / 60 % 60),
            seconds = static_cast<int>(rest % 60);
  const int length =
      days > 0 ? std::snprintf(time->text, sizeof time->text, "%lld day(s), %2.2d:%2.2d:%2.2d",
                               days, hours, minutes, seconds)
               : std::snprintf(time->text, sizeof time->text, "%2.2d:%2.2d:%2.2d", hours, minutes,
                               seconds);
  return length < static_cast<int>(sizeof time->text) ? length : -1;
}
