// How diagnostics write their texts and values. Nothing depends on the process's locale, nothing is
// thrown, and nothing is told to a caller: a line that can't be written is missing. Without a
// stream nothing happens.
#ifndef KOB_CLIENT_TRACE_OUTPUT_H_
#define KOB_CLIENT_TRACE_OUTPUT_H_

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace kob::trace {

// Formatted text, by the rules of format.h.
void print(FILE* file, const char* pattern, ...);
void print(FILE* file, const char* pattern, va_list arguments);

// A double as one wants it; alone it has five decimals.
struct Real {
  double value;
  int decimals;
  int width = 0;
};

// A value as its type says.
void put(FILE* file, const char* text);
void put(FILE* file, std::string_view bytes);
void put(FILE* file, int64_t value);
void put(FILE* file, uint64_t value);
void put(FILE* file, Real value);
void put(FILE* file, const void* address);
inline void put(FILE* file, const std::string& text) {
  put(file, std::string_view(text));
}
template <class T>
requires std::is_arithmetic_v<T>
void put(FILE* file, T value) {
  if constexpr (std::is_floating_point_v<T>) {
    put(file, Real{value, 5});
  } else {
    put(file, std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>{value});
  }
}

// An array as records hold it: none for a null pointer or a count below 1.
template <class T>
std::span<T> items(T* first, int64_t count) {
  return first && count > 0 ? std::span<T>(first, count) : std::span<T>();
}

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_OUTPUT_H_
