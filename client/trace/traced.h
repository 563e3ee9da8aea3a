// The traced entry point: how every exported function of the flat interface is written. It is its
// signature, the call of its implementation, and the arguments as the trace shows them:
//
//   int32_t GX_connection_get_transaction_autocommit(GX_CONNECTION* handle, int32_t* interval) {
//     return TRACED(get_autocommit(handle, interval), ADR(handle), OUT(interval));
//   }
//
// With the trace off this costs one thread-local load and one test. With it on, the call, the lines
// that are due before it, the result and the lines that are due after it go to the thread's file.
// No exception leaves the function: it becomes its status.
//
// The call record has the function's name: a wide function traces without its W, a 64-bit one under
// the plain name. TRACED_AS gives another name, for the few that readers of traces know otherwise,
// and within a lambda. Functions without W are not traced; they end in their wide twin (call_wide,
// text.h).
//
// One line each, written in the order given:
//
//   IN(x)           the value, before the call; records whole
//   ADR(x)          only the address, before the call: handles, records, output arguments
//   OUT(x)          what x points at, after the call. Texts, records and handles only when the call
//                   gave 0, since a failed call leaves them unset; numbers and errors always
//   OUT_ADR(x)      only the address, after the call
//   NEW(x)          what a create function stored in *x: address and whole, when the call gave 0
//   IN_AS(f, x), ADR_AS(f, x), OUT_AS(f, x)
//                   the same by another formatter than that of the C type: IN_AS(bool, flag) uses
//                   GXS_apitrace_bool
//   OPAQUE(type, x), OPAQUE_OUT(type, x)
//                   only the address, under a type name of its own
//
//   IN_EACH(x, n), OUT_EACH(*x, *n)
//                   the n elements of an array, as x[0], x[1] ...
//
// Each gives a Line; but for the last, .as("*handle") gives it another label than the argument's
// name. What does not fit any of them, masked texts for instance, is written by hand: before([&] {
// ... }), after([&] { ... }).
// Three families of files in this folder show records, each for other readers: *_formatters.cpp for
// this trace, *_printers.cpp for the intercept file and listings, describe_*.cpp for export tools.
#ifndef KOB_CLIENT_TRACE_TRACED_H_
#define KOB_CLIENT_TRACE_TRACED_H_

#include <span>
#include <type_traits>

#include "base/system/text.h"
#include "client/trace/formatters.h"
#include "kob/types.h"

namespace kob::trace {

// The direction word of an argument line.
enum Direction : uint32_t { kInput = 32, kOutput = 64, kInputAddress = 128, kOutputAddress = 256 };

// Bits of a thread's trace mode.
enum Mode : uint32_t {
  kLevelB = 0x01,
  kValues = 0x02,  // arguments and results
  kShortClock = 0x04,
  kLongClock = 0x08,
  kClock = kShortClock | kLongClock,
  kFlush = 0x10,
  kCalls = 0x20,  // the master switch
  kLevelA = 0x40,
};

// The calling thread's mode; 0 while its trace is off.
extern thread_local constinit uint32_t mode;

// What the call record is named after.
struct Function {
  const char* name;
  bool has_ending = false;  // W, 64 or 64W, which the record leaves out
};

struct Line {
  void (*write)(const Line& line) = nullptr;
  const char* name = nullptr;
  const void* value = nullptr;  // the value itself lies here, whatever form the argument has
  const char* type = nullptr;   // only for OPAQUE
  Direction direction = kInput;
  bool only_on_success = false;
  bool indirect = false;  // `value` is the place of the pointer, which the call fills

  constexpr Line as(const char* label) const {
    Line line = *this;
    line.name = label;
    return line;
  }
  constexpr bool is_due_after() const { return direction & (kOutput | kOutputAddress); }
  const void* target() const { return indirect ? *static_cast<void* const*>(value) : value; }
};

namespace detail {

// What a pointer to anything, through any number of stars, is about.
template <class T>
struct Pointee {
  using type = std::remove_cv_t<T>;
};
template <class T>
struct Pointee<T*> : Pointee<std::remove_cv_t<T>> {};

template <auto format>
void write_with(const Line& line) {
  [&]<class T>(void (*f)(const char*, const T*, uint32_t)) {
    f(line.name, static_cast<const T*>(line.target()), line.direction);
  }(format);
}

template <class T>
constexpr auto formatter_of = write_with<FormatterOf<typename Pointee<T>::type>::format>;

// A plain number is safe to show even when the call failed, and an error record is there for that;
// anything else may never have been set.
template <class T>
constexpr bool needs_success = (!std::is_arithmetic_v<typename Pointee<T>::type> &&
                                !std::is_same_v<typename Pointee<T>::type, GX_ERROR>) ||
                               std::is_same_v<typename Pointee<T>::type, WChar> ||
                               std::is_same_v<typename Pointee<T>::type, char>;

template <class T>
const void* place_of(const T& argument) {
  if constexpr (std::is_pointer_v<T>) {
    return reinterpret_cast<const void*>(argument);
  } else {
    return &argument;
  }
}

// What an exception that reached an exported function is told as.
int32_t status_of_exception() noexcept;

template <class Implementation>
[[gnu::always_inline]] inline auto guarded(Implementation&& implementation) noexcept
    -> decltype(implementation()) {
  using Result = decltype(implementation());
  try {
    return implementation();
  } catch (...) {
    const int32_t status = status_of_exception();
    if constexpr (std::is_same_v<Result, int32_t>) return status;
    if constexpr (!std::is_void_v<Result>) return Result{};
  }
}

void begin(Function function, std::span<const Line> lines) noexcept;

enum class ResultKind { kNone, kStatus, k64Bit };
void end(std::span<const Line> lines, ResultKind kind, int64_t result) noexcept;

template <class T>
constexpr ResultKind kind_of = sizeof(T) > 4 ? ResultKind::k64Bit : ResultKind::kStatus;

}  // namespace detail

template <class T>
Line line(const char* name, const T& argument, Direction direction) {
  return {.write = detail::formatter_of<T>,
          .name = name,
          .value = detail::place_of(argument),
          .direction = direction,
          .only_on_success = direction == kOutput && detail::needs_success<T>};
}

template <auto format, class T>
Line line_as(const char* name, const T& argument, Direction direction) {
  Line line{.write = detail::write_with<format>,
            .name = name,
            .value = detail::place_of(argument),
            .direction = direction};
  line.only_on_success = direction == kOutput && detail::needs_success<T>;
  return line;
}

template <class T>
Line line_new(const char* name, T* const* place, Direction direction) {
  // A caller who gave no place gets a status, and there is nothing to show.
  return {.write = place ? detail::formatter_of<T*> : nullptr,
          .name = name,
          .value = place,
          .direction = direction,
          .only_on_success = true,
          .indirect = true};
}

Line line_opaque(const char* type, const char* name, const void* pointer, Direction direction);

// Lines written by hand. `write` must outlive the call, as it does when it is written in its place.
template <class Write>
Line by_hand(const Write& write, Direction direction) {
  return {.write = [](const Line& line) { (*static_cast<const Write*>(line.value))(); },
          .value = &write,
          .direction = direction};
}
template <class Write>
Line before(const Write& write) {
  return by_hand(write, kInput);
}
// Only when the call gave 0.
template <class Write>
Line after(const Write& write) {
  Line line = by_hand(write, kOutput);
  line.only_on_success = true;
  return line;
}

std::string element_name(const char* array, int64_t index);

template <class T>
void write_each(const char* name, T* array, int64_t count, Direction direction) {
  for (int64_t i = 0; array && i < count; ++i) {
    const std::string label = element_name(name, i);
    const Line element = line(label.c_str(), array[i], direction);
    element.write(element);
  }
}

template <class Implementation, class... Lines>
auto call(Function function, Implementation&& implementation, const Lines&... lines) noexcept {
  if (!(mode & kCalls)) [[likely]]
    return detail::guarded(implementation);

  const Line all[] = {lines..., Line{}};
  const std::span due(all, sizeof...(lines));
  detail::begin(function, due);
  using Result = decltype(implementation());
  if constexpr (std::is_void_v<Result>) {
    detail::guarded(implementation);
    detail::end(due, detail::ResultKind::kNone, 0);
  } else {
    const Result result = detail::guarded(implementation);
    detail::end(due, detail::kind_of<Result>, static_cast<int64_t>(result));
    return result;
  }
}

// A connection text as the trace may show it: "kob:postgresql:h;PGPASSWORD=*******".
Text without_secrets(TextView text);

}  // namespace kob::trace

#define TRACED(implementation, ...) \
  ::kob::trace::call({__func__, true}, [&] { return implementation; } __VA_OPT__(, ) __VA_ARGS__)
#define TRACED_AS(function, implementation, ...) \
  ::kob::trace::call({function}, [&] { return implementation; } __VA_OPT__(, ) __VA_ARGS__)

#define IN(x) ::kob::trace::line(#x, x, ::kob::trace::kInput)
#define ADR(x) ::kob::trace::line(#x, x, ::kob::trace::kInputAddress)
#define OUT(x) ::kob::trace::line(#x, x, ::kob::trace::kOutput)
#define OUT_ADR(x) ::kob::trace::line(#x, x, ::kob::trace::kOutputAddress)
#define NEW(x)                                                     \
  ::kob::trace::line_new("*" #x, x, ::kob::trace::kOutputAddress), \
      ::kob::trace::line_new("*" #x, x, ::kob::trace::kOutput)
#define IN_AS(f, x) ::kob::trace::line_as<GXS_apitrace_##f>(#x, x, ::kob::trace::kInput)
#define ADR_AS(f, x) ::kob::trace::line_as<GXS_apitrace_##f>(#x, x, ::kob::trace::kInputAddress)
#define OUT_AS(f, x) ::kob::trace::line_as<GXS_apitrace_##f>(#x, x, ::kob::trace::kOutput)
#define IN_EACH(x, n) \
  ::kob::trace::before([&] { ::kob::trace::write_each(#x, x, n, ::kob::trace::kInput); })
#define OUT_EACH(x, n) \
  ::kob::trace::after([&] { ::kob::trace::write_each(#x, x, n, ::kob::trace::kOutput); })
#define OPAQUE(type, x) ::kob::trace::line_opaque(type, #x, x, ::kob::trace::kInputAddress)
#define OPAQUE_OUT(type, x) ::kob::trace::line_opaque(type, #x, x, ::kob::trace::kOutputAddress)

#endif  // KOB_CLIENT_TRACE_TRACED_H_
