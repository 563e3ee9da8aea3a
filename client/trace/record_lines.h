// How a formatter writes its argument. All begin alike:
//
//   void GXS_apitrace_envelope(const char* name, const GX_ENVELOPE* value, uint32_t direction) {
//     if (!begin_record("GX_ENVELOPE", name, value, direction)) return;
//     Fields f(24, 33);
//     f("minx", "%.5f", value->minx);
//     ...
//   }
#ifndef KOB_CLIENT_TRACE_RECORD_LINES_H_
#define KOB_CLIENT_TRACE_RECORD_LINES_H_

#include <string>

#include "client/trace/trace_file.h"
#include "client/trace/traced.h"

namespace kob::trace {

// "Input Value:" and its like.
const char* label_of(uint32_t direction);

// Writes the line of an argument of which only the address is wanted, or that is null. False when
// its value is still to be written.
bool write_address(const char* type, const char* name, const void* value, uint32_t direction);

// The same, and else the head line of a record: true when its fields follow.
bool begin_record(const char* type, const char* name, const void* value, uint32_t direction);

inline const char* truth(int32_t value) {
  return value ? "TRUE" : "FALSE";
}

// Lines of fields: so many blanks, the label with a colon, and the value at its column.
class Fields {
 public:
  Fields(int indent, int column) : indent_(indent), column_(column) {}

  template <class Value>
  void operator()(const char* label, const char* pattern, Value value) const {
    const std::string text = std::string(label) + ':';
    write("%*s%-*s", indent_, "", column_ - indent_, text.c_str());
    write(pattern, value);
    write("\n");
  }
  void text(const char* label, const WChar* value) const {
    (*this)(label, "%s", GXS_apitrace_to_ansi(value));
  }

 private:
  const int indent_, column_;
};

// A name from a list, or "UNKNOWN".
struct NamedValue {
  int32_t value;
  const char* name;
};
template <size_t N>
const char* name_of(const NamedValue (&names)[N], int32_t value) {
  for (const NamedValue& known : names) {
    if (known.value == value) return known.name;
  }
  return "UNKNOWN";
}

const char* column_type_name(int32_t type);
const char* shape_type_name(int32_t type);
const char* statistic_name(int32_t type);

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_RECORD_LINES_H_
