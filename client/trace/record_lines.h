// How a formatter writes its argument. A record names its type and then its lines, which follow the
// head line:
//
//   KOB_TRACED_LINES(release, GX_RELEASE) {
//     const Fields f(24, 36);  // labels from column 24, values at column 36
//     f("major", r.major);
//     f("desc", r.desc);
//   }
//
// Lines that don't stand in columns are written with line(), from their first blank to the value. A
// value looks as its type says: a double has five decimals, a wide text comes in the process code
// page, a pointer is an address.
#ifndef KOB_CLIENT_TRACE_RECORD_LINES_H_
#define KOB_CLIENT_TRACE_RECORD_LINES_H_

#include <string>

#include "base/system/text.h"
#include "client/trace/output.h"
#include "client/trace/trace_file.h"
#include "client/trace/traced.h"

// `r` is the record and `direction` the word that records within it go under.
#define KOB_TRACED_LINES(function, Record) KOB_TRACED_LINES_AS(function, Record, #Record)
#define KOB_TRACED_LINES_AS(function, Record, type)                                         \
  static void lines_of_##function(const Record& r, uint32_t direction);                     \
  void GXS_apitrace_##function(const char* name, const Record* value, uint32_t direction) { \
    if (kob::trace::begin_record(type, name, value, direction))                             \
      kob::trace::detail::guarded([&] { lines_of_##function(*value, direction); });         \
  }                                                                                         \
  static void lines_of_##function([[maybe_unused]] const Record& r, /* NOLINT */            \
                                  [[maybe_unused]] uint32_t direction)

// Some records have no head line.
#define KOB_TRACED_HEADLESS(function, Record, type)                                         \
  static void lines_of_##function(const Record& r, uint32_t direction);                     \
  void GXS_apitrace_##function(const char* name, const Record* value, uint32_t direction) { \
    if (!kob::trace::write_address(type, name, value, direction))                           \
      kob::trace::detail::guarded([&] { lines_of_##function(*value, direction); });         \
  }                                                                                         \
  static void lines_of_##function([[maybe_unused]] const Record& r, /* NOLINT */            \
                                  [[maybe_unused]] uint32_t direction)

namespace kob::trace {

// "Input Value:" and its like.
const char* label_of(uint32_t direction);

// Writes the line of an argument of which only the address is wanted, or that is null. False when
// its value is still to be written.
bool write_address(const char* type, const char* name, const void* value, uint32_t direction);

// Writes such a line, or else the head line of a record: true when its fields follow.
bool begin_record(const char* type, const char* name, const void* value, uint32_t direction);

inline const char* truth(int32_t value) {
  return value ? "TRUE" : "FALSE";
}

template <class T>
void write_value(const T& value) {
  put(stream(), value);
}
inline void write_value(TextView text) {
  put(stream(), to_ansi(text));
}
inline void write_value(const Text& text) {
  write_value(TextView(text));
}
inline void write_value(const WChar* text) {
  write_value(view(text));
}
inline void write_value(WChar* text) {
  write_value(view(text));
}
template <size_t N>
void write_value(const WChar (&field)[N]) {
  write_value(view(field));
}

// A line: what stands before the value, the value, what stands behind it.
template <class T>
void line(const char* before, const T& value, const char* after = "\n") {
  write_value(before);
  write_value(value);
  write_value(after);
}

// Lines in columns: so many blanks, the label with a colon, and the value at its column.
class Fields {
 public:
  constexpr Fields(int indent, int column) : indent_(indent), column_(column) {}

  template <class T>
  void operator()(const char* label, const T& value, const char* after = "\n") const {
    begin(label);
    write_value(value);
    write_value(after);
  }

 private:
  void begin(const char* label) const;

  const int indent_, column_;
};

// A name from a list, or "UNKNOWN".
struct NamedValue {
  int32_t value;
  const char* name;
};
template <size_t N>
const char* name_of(const NamedValue (&names)[N], int32_t value, const char* other = "UNKNOWN") {
  for (const NamedValue& known : names) {
    if (known.value == value) return known.name;
  }
  return other;
}

const char* column_type_name(int32_t type);
const char* shape_type_name(int32_t type);
const char* statistic_name(int32_t type);
const char* policy_name(int32_t policy);  // of concurrency
const char* table_lock_name(int32_t type);
const char* version_lock_name(int32_t type);

// A time in seconds since 1970 as its parts, under the line that names it.
void write_moment(const char* name, int64_t seconds, bool utc = false);

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_RECORD_LINES_H_
