/*
 * Writes the trace records around a traced call and masks passwords in connection texts. begin
 * writes the call record and the lines due before the call; end takes the same list afterwards and
 * writes the lines due after it, then the result and the time. Both go by the bits of the calling
 * thread's mode. A standard exception raised while tracing is swallowed, so the traced call itself
 * is not disturbed.
 */
#include "client/trace/traced.h"

#include <sys/time.h>

#include <algorithm>
#include <ctime>
#include <new>

#include "client/trace/record_lines.h"

namespace kob::trace {
namespace {

// The same list is walked before and after the call, and `after` chooses which half is written. A
// line whose writer is null, as NEW leaves it when it is given no place, is skipped.
void write_lines(std::span<const Line> lines, bool after, bool succeeded) {
  for (const Line& line : lines) {
    if (!line.write || line.is_due_after() != after) continue;
    if (after && line.only_on_success && !succeeded) continue;
    line.write(line);
  }
}

}  // namespace

Line line_opaque(const char* type, const char* name, const void* pointer, Direction direction) {
  return {
      .write =
          [](const Line& line) { write_address(line.type, line.name, line.value, line.direction); },
      .name = name,
      .value = pointer,
      .type = type,
      .direction = direction};
}

// "*ids" with index 2 gives "ids[2]".
std::string element_name(const char* array, int64_t index) {
  while (*array == '*') ++array;  // the array lies where an output argument points
  return array + ('[' + std::to_string(index) + ']');
}

// A value ends at a semicolon. In braces it may hold some, and "}}" is a brace within.
static size_t length_of_value(TextView text) {
  // For "{a}}b};X=1" the search steps over the pair at 2, stops at the brace at 5 and returns 6,
  // the place of the semicolon. Without a closing brace the whole rest counts as the value.
  size_t at = std::min(text.find_first_not_of(u' '), text.size());
  if (text.substr(at).starts_with(u'{'))
    for (++at; (at = text.find(u'}', at)) != text.npos && text.substr(at + 1).starts_with(u'}');)
      at += 2;
  return std::min(at == text.npos ? at : text.find(u';', at), text.size());
}

Text without_secrets(TextView text) {
  const auto upper = [](WChar c) { return c >= u'a' && c <= u'z' ? WChar(c - 0x20) : c; };
  const auto in_name = [&](WChar c) {
    return c == u'_' || (upper(c) >= u'A' && upper(c) <= u'Z') || (c >= u'0' && c <= u'9');
  };
  Text shown;
  while (true) {
    const size_t equals = text.find(u'=');
    if (equals == text.npos) return shown += text;
    // Blanks before the equals sign are passed over, so "PWD =x" is masked too.
    size_t end = equals;
    while (end > 0 && text[end - 1] == u' ') --end;
    size_t begin = end;
    while (begin > 0 && in_name(text[begin - 1])) --begin;
    Text name(text.substr(begin, end - begin));
    std::transform(name.begin(), name.end(), name.begin(), upper);
    shown += text.substr(0, equals + 1);
    text.remove_prefix(equals + 1);
    if (!name.ends_with(u"PASSWORD") && !name.ends_with(u"PWD")) continue;
    shown += u"*******";
    // The semicolon stays in the text and is copied by a later round. As the value is gone, an
    // equals sign inside it starts no new name.
    text.remove_prefix(length_of_value(text));
  }
}

namespace detail {

// Rethrows the exception in hand to sort it by type, so it may be called only while one is being
// handled; elsewhere `throw;` would end the program.
int32_t status_of_exception() noexcept {
  constexpr int kNoMemory = 2;  // what the buffer classes throw
  try {
    throw;
  } catch (const std::bad_alloc&) {
    return GXE_OUT_OF_MEMORY;
  } catch (int code) {
    return code == kNoMemory ? GXE_OUT_OF_MEMORY : GXE_FAILED;
  } catch (...) {
    return GXE_FAILED;
  }
}

void begin(Function function, std::span<const Line> lines) noexcept try {
  std::string_view name = function.name;
  if (function.has_ending) {
    // W goes first, because in a name ending in 64W the 64 is at the end only after that.
    if (name.ends_with('W')) name.remove_suffix(1);
    if (name.ends_with("64")) name.remove_suffix(2);
  }
  // The shortened view has no zero at its new end, so a copy is passed.
  GXS_apitrace_call(std::string(name).c_str());
  if (mode & kValues) write_lines(lines, false, true);
  if (mode & kFlush) flush();
} catch (const std::exception&) {
  // A line that there is no memory for is missing in the file, and the call goes on.
}

// The mode is read anew: the call may have switched the trace off.
void end(std::span<const Line> lines, ResultKind kind, int64_t result) noexcept try {
  if (mode & kValues) {
    // Above 0 is an answer.
    write_lines(lines, true, kind != ResultKind::kStatus || result >= GXE_SUCCESS);
    if (kind == ResultKind::kStatus) GXS_apitrace_return(static_cast<int32_t>(result));
    if (kind == ResultKind::k64Bit) GXS_apitrace_return64(result);
  }
  if (mode & kClock) GXS_apitrace_time();
  if (mode & kFlush) flush();
} catch (const std::exception&) {
}

}  // namespace detail
}  // namespace kob::trace

using namespace kob::trace;

void GXS_apitrace_call(const char* function) {
  write("\n~~Function: %s\n", function ? function : "NULL");
  if (mode & kClock) GXS_apitrace_time();
}

void GXS_apitrace_return(int32_t status) {
  write("Return:                 %d \n", status);
}
void GXS_apitrace_return64(int64_t value) {
  write("Return:                 %I64d \n", value);
}

void GXS_apitrace_time(void) {
  timeval now;
  gettimeofday(&now, nullptr);
  struct tm t {};
  localtime_r(&now.tv_sec, &t);
  const auto milliseconds = static_cast<int32_t>(now.tv_usec / 1000);
  write("\n~~Time in Sec:%.3f\n", static_cast<double>(now.tv_sec) + milliseconds / 1000.0);
  // With both clock bits set, the long form wins.
  if (mode & kLongClock) {
    write("\n[%2.2d:%2.2d:%2.2d.%3.3d]\n", t.tm_hour, t.tm_min, t.tm_sec, milliseconds);
  } else if (mode & kShortClock) {
    write("\n[%2.2d:%2.2d.%3.3d]\n", t.tm_min, t.tm_sec, milliseconds);
  }
}
