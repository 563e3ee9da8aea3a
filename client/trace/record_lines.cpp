#include "client/trace/record_lines.h"

#include <cstring>

namespace kob::trace {
namespace {

constexpr uint32_t kAddresses = kInputAddress | kOutputAddress;

}  // namespace

const char* label_of(uint32_t direction) {
  switch (direction) {
    case kInput:
      return "Input Value:";
    case kOutput:
      return "Output Value:";
    case kInputAddress:
      return "Input Address:";
    case kOutputAddress:
      return "Output Address:";
    case 0:
      return " ";
    default:
      return "Unknown I/O Type:";
  }
}

bool write_address(const char* type, const char* name, const void* value, uint32_t direction) {
  if (!value) {
    write("%-23s %s %s NULL\n", label_of(direction), type, name);
    return true;
  }
  if (!(direction & kAddresses)) return false;
  write("%-23s %s %s %p\n", label_of(direction), type, name, value);
  return true;
}

bool begin_record(const char* type, const char* name, const void* value, uint32_t direction) {
  if (write_address(type, name, value, direction)) return false;
  write("%-23s %s %s\n", label_of(direction), type, name);
  return true;
}

void Fields::begin(const char* label) const {
  const int end = indent_ + static_cast<int>(std::strlen(label)) + 1;
  write("%*s%s:%*s", indent_, "", label, column_ > end ? column_ - end : 0, "");
}

}  // namespace kob::trace

using namespace kob::trace;

void GXS_apitrace_io_label(uint32_t direction, char* label) {
  std::strcpy(label, label_of(direction));
}

void GXS_apitrace_column_type_name(int32_t type, char* name) {
  std::strcpy(name, column_type_name(type));
}

void GXS_apitrace_shape_type_name(int32_t type, char* name) {
  std::strcpy(name, shape_type_name(type));
}

void GXS_apitrace_opaque(const char* name, const char* type, const void* pointer,
                         uint32_t direction) {
  if (direction == kInput) direction = kInputAddress;
  if (direction == kOutput) direction = kOutputAddress;
  if (!pointer) return GXS_apitrace_null(name, type, direction);
  write("%-23s %s %s %p\n", label_of(direction), type, name, pointer);
}

void GXS_apitrace_null(const char* name, const char* type, uint32_t direction) {
  write_address(type, name, nullptr, direction);
}
