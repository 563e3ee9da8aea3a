/*
 * Writes text to a stream: the variadic print hands its arguments to the va_list one, which
 * formats them into a string and writes that. Numbers, reals and addresses take this path, while
 * texts and bytes go to the stream without formatting.
 */
#include "client/trace/output.h"

#include <new>

#include "base/system/format.h"

namespace kob::trace {

void print(FILE* file, const char* pattern, va_list arguments) {
  if (!file) return;
  try {
    const std::string text = format(pattern, arguments);
    // By count, so a zero byte within the text doesn't end it.
    std::fwrite(text.data(), 1, text.size(), file);
  } catch (const std::bad_alloc&) {
  }
}

void print(FILE* file, const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  print(file, pattern, arguments);
  va_end(arguments);
}

void put(FILE* file, const char* text) {
  if (file && text) std::fputs(text, file);
}
void put(FILE* file, std::string_view bytes) {
  if (file) std::fwrite(bytes.data(), 1, bytes.size(), file);
}
void put(FILE* file, int64_t value) {
  print(file, "%I64d", value);
}
void put(FILE* file, uint64_t value) {
  print(file, "%I64u", value);
}
void put(FILE* file, Real real) {
  print(file, "%*.*f", real.width, real.decimals, real.value);
}
void put(FILE* file, const void* address) {
  print(file, "%p", address);
}

}  // namespace kob::trace
