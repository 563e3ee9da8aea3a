/*
 * Writes diagnostic lines to an error log or a stream, and ends the program on a failed assertion.
 * A log line is formatted first, then written behind its prefix while the log's mutex is held.
 * Debug text goes straight to its stream, without lock or prefix, and depends on an environment
 * variable.
 */
#include "base/system/error_log.h"

#include <sys/time.h>

#include <cstdlib>
#include <ctime>

#include "base/system/environment.h"
#include "base/system/format.h"

namespace {

std::string prefix(const GXS_ERRLOG& log) {
  std::string text;
  if (log.timestamps != 1) return text;
  if (log.prefixes & GXS_ERRLOG_TIME) {
    timeval now;
    gettimeofday(&now, nullptr);
    const bool utc = log.prefixes & GXS_ERRLOG_UTC;
    struct tm c {};
    utc ? gmtime_r(&now.tv_sec, &c) : localtime_r(&now.tv_sec, &c);
    text += kob::format("[%2.2d:%2.2d:%2.2d.%3.3d%s] ", c.tm_hour, c.tm_min, c.tm_sec,
                        static_cast<int32_t>(now.tv_usec / 1000), utc ? " GMT" : "");
  }
  if (log.prefixes & GXS_ERRLOG_NUMBER) text += kob::format("[%d] ", log.number);
  if ((log.prefixes & GXS_ERRLOG_NAME) && log.name[0]) text += kob::format("[%s] ", log.name);
  return text;
}

// In a pattern of the log a backslash makes the next character literal.
std::string without_backslashes(const char* pattern) {
  std::string result;
  for (; *pattern; ++pattern) {
    if (*pattern == '\\' && pattern[1]) {
      ++pattern;
      // The percent sign is doubled because the result is a pattern again: "\%d" becomes "%%d",
      // which prints "%d". Before other characters the backslash just goes, and one at the very
      // end stays.
      if (*pattern == '%') result.push_back('%');
    }
    result.push_back(*pattern);
  }
  return result;
}

}  // namespace

int32_t GXS_print_koberr(GXS_ERRLOG* log, int32_t only_verbose, const char* pattern, ...) try {
  if (!log || !log->file || (only_verbose && !log->verbose)) return GXE_SUCCESS;
  va_list arguments;
  va_start(arguments, pattern);
  const std::string line = kob::format(without_backslashes(pattern).c_str(), arguments);
  va_end(arguments);

  // A line that can't be guarded is written all the same: it may be the one that tells why.
  const int32_t locked = GXS_Mutex_Lock(log->mutex);
  // An abandoned mutex counts as taken, so it is released below like one that was locked normally.
  const bool taken = locked == GXE_SUCCESS || locked == GXS_MUTEX_ABANDONED;
  std::fseek(log->file, 0, SEEK_END);
  if (!taken) std::fprintf(log->file, "Unable to lock error log data mutex, error = %d\n", locked);
  std::fputs(prefix(*log).c_str(), log->file);
  std::fputs(line.c_str(), log->file);
  // Must come before the unlock, or buffered text could reach the file while another holder
  // writes.
  std::fflush(log->file);
  if (taken) GXS_Mutex_UnLock(log->mutex);
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_print_debug(FILE* stream, const char* pattern, ...) try {
  // Only whether it is set counts; an empty value will do.
  if (!kob::environment::get("KOBVERBOSE")) return GXE_SUCCESS;
  va_list arguments;
  va_start(arguments, pattern);
  const std::string text = kob::format(pattern, arguments);
  va_end(arguments);
  return std::fputs(text.c_str(), stream) < 0 || std::fflush(stream) != 0 ? -1 : 0;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t GXS_print_banner(FILE* stream, void*, const char* utility) {
  std::fprintf(stream, "\nGavrik %s \n%s \t Administration Utility\n%s\n", "12.1.0", utility,
               "-----------------------------------------------------");
  return std::fflush(stream);
}

void _GX_Assert(const char* expression, uint32_t line) {
  // abort() need not write out buffered streams, so all of them are flushed first.
  std::fflush(nullptr);
  std::fprintf(stderr, "\n\nAssertion failed: %s line: %u\n\n", expression, line);
  std::fflush(stderr);
  std::abort();
}
