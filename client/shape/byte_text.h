// Texts of the shape library (well-known text, relations, units) are bytes; the interface has them
// with one byte in each unit, whatever the process code page is.
#ifndef KOB_CLIENT_SHAPE_BYTE_TEXT_H_
#define KOB_CLIENT_SHAPE_BYTE_TEXT_H_

#include <new>
#include <string>

#include "base/system/text.h"

namespace kob {

inline std::string to_bytes(TextView text) {
  std::string bytes(text.size(), '\0');
  for (size_t i = 0; i < text.size(); ++i) bytes[i] = static_cast<char>(text[i]);
  return bytes;
}

inline Text from_bytes(std::string_view bytes) {
  Text text(bytes.size(), u'\0');
  for (size_t i = 0; i < bytes.size(); ++i) text[i] = static_cast<uint8_t>(bytes[i]);
  return text;
}

// The body of a function without W that has such a text.
template <class Call>
int32_t call_with_bytes(const char* text, Call&& wide_twin) try {
  return text ? wide_twin(from_bytes(text).c_str()) : GXE_NULL_POINTER;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace kob

#endif  // KOB_CLIENT_SHAPE_BYTE_TEXT_H_
